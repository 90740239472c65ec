import { NUMBERS } from './persons-place.ts';

/**
 * What is typed on a button that is still reading what its dialog needs belongs in the field with which that begins: else the
 * first digits of an amount would be missing. Call it once for each page.
 */
export function keepTypedAhead(): void {
  /** Undefined once a key has led on from the first field: nothing is entered half. */
  let typed: string | undefined = '';

  function follow({ target, key, ctrlKey, metaKey, altKey }: KeyboardEvent): void {
    if (!(target instanceof Element) || !target.matches('button[aria-busy="true"]')) typed = '';
    else if (key === 'Backspace') typed = typed?.slice(0, -1);
    else if (ctrlKey || metaKey || altKey || key === 'Enter') typed = undefined;
    else if (key.length === 1 && typed !== undefined) typed += key;
  }

  function enter({ target }: FocusEvent): void {
    const text = typed;
    typed = '';
    const isField = target instanceof HTMLInputElement || target instanceof HTMLTextAreaElement;
    // A number that stands there is typed over.
    const isFree = isField && (target.value === '' || target.matches(NUMBERS));
    if (!text || !isFree || !target.closest('[role="dialog"]')) return;
    queueMicrotask(() => {
      if (document.activeElement !== target) return;
      target.select();
      document.execCommand('insertText', false, text);
    });
  }

  function forget(): void {
    typed = '';
  }

  window.addEventListener('keydown', follow, { capture: true });
  window.addEventListener('focusin', enter, { capture: true });
  window.addEventListener('pointerdown', forget, { capture: true });
}
