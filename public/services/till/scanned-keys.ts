import { browserPlatform } from '../../platform/browser-platform.ts';

/** Between two keys of a scanner. A hand takes longer, but for a slip of two fingers. */
const SCANNER_MS = 35;

/**
 * Writes what a scanner types into a field in one go: drawn digit by digit, a barcode would take a slow phone longer than all
 * that follows. Gives what hears each key of the field, before anybody else reads it.
 */
export function takeTogether(field: HTMLInputElement): (event: KeyboardEvent) => void {
  const { timers } = browserPlatform();
  let lastAt = Number.NEGATIVE_INFINITY;
  let waiting = '';
  let stopTimer = () => {};

  function write(): void {
    stopTimer();
    const text = waiting;
    waiting = '';
    if (!text) return;
    const end = field.value.length;
    field.setRangeText(text, field.selectionStart ?? end, field.selectionEnd ?? end, 'end');
    field.dispatchEvent(new InputEvent('input', { bubbles: true, inputType: 'insertText', data: text }));
  }

  return (event) => {
    const { key, timeStamp, isComposing, ctrlKey, metaKey, altKey } = event;
    const isQuick = timeStamp - lastAt < SCANNER_MS;
    lastAt = timeStamp;
    if (!isQuick || key.length !== 1 || isComposing || ctrlKey || metaKey || altKey) return write();
    event.preventDefault();
    waiting += key;
    stopTimer();
    stopTimer = timers.after(SCANNER_MS, write);
  };
}
