import type { Dismissal } from '../../shared/dismissal.ts';

interface Gestures {
  /** Presses a control without taking that for a wish of the person. */
  press(control: HTMLElement | null): void;
}

interface Asked extends Pick<Dismissal, 'dismiss' | 'guardRoute'> {
  top(): HTMLElement | undefined;
  /** The question before leaving is on the screen. */
  isAsking(): boolean;
}

const NAVIGATES = 'a[href^="#"], [data-go], [data-sheet], [data-daily="go"], [data-daily="form"]';
const CLOSES = '[data-close], [data-c="0"], #voiceCancel, #stepUpCancel, [data-daily="reminder-close"]';
/** Buttons that say so close as well, in every language. */
const CLOSING_WORDS = ['Cancel', 'Close'];

const HANDLE = '.sheet-h, .grab, .qv-head, .sheet-handle, [data-sheet-handle]';
const IN_HANDLE = 'button, input, select, textarea, a';
const SWIPE_DOWN_PX = 64;
const SWIPE_ASIDE_PX = 48;

/**
 * Hears what the person does on the page: keys, taps and swipes. In the capture phase, so that a press that closes
 * something or waits for an answer reaches no screen.
 */
export function watchGestures({ top, dismiss, guardRoute, isAsking }: Asked): Gestures {
  let isPressing = false;
  let pressed: EventTarget | null = null;
  let swipe: { readonly sheet: Element; readonly id: number; readonly x: number; readonly y: number } | undefined;

  document.addEventListener('keydown', key, { capture: true });
  document.addEventListener('cancel', cancel, { capture: true });
  document.addEventListener('click', click, { capture: true });
  document.addEventListener('pointerdown', press, { capture: true });
  document.addEventListener('pointerdown', startSwipe);
  document.addEventListener('pointerup', endSwipe);
  document.addEventListener('pointercancel', () => {
    swipe = undefined;
  });

  function key(event: KeyboardEvent): void {
    if (event.key !== 'Escape' || event.isComposing) return;
    const { target } = event;
    // The field clears its own text first.
    if (target instanceof HTMLInputElement && target.type === 'search' && target.value && !isAsking()) return;
    if (!isAsking() && !top()) return;
    stop(event);
    dismiss();
  }

  /** The browser's own wish to close a dialog, such as the back gesture of a phone. */
  function cancel(event: Event): void {
    const { target } = event;
    if (!event.isTrusted || !(target instanceof HTMLDialogElement) || target.matches('[data-dismiss-guard]')) return;
    stop(event);
    dismiss(target);
  }

  function press({ target }: Event): void {
    pressed = target;
  }

  function click(event: MouseEvent): void {
    const { target } = event;
    const start = pressed;
    pressed = null;
    if (isPressing || isAsking() || !(target instanceof Element)) return;

    const way = target.closest<HTMLElement>(NAVIGATES);
    const opensTab = event.ctrlKey || event.metaKey || event.shiftKey;
    const to = { isPage: way?.dataset.go !== undefined, isForm: way?.dataset.sheet !== undefined };
    if (way && !opensTab && !staysHere(way) && guardRoute(() => way.click(), to)) {
      stop(event);
      return;
    }

    const layer = top();
    if (!layer) return;
    // Text that is marked with the mouse may end outside the panel; the browser calls that a click on the backdrop.
    const isBeside = target === layer && layer.matches('.overlay, .sheetwrap') && (!start || start === target);
    if (!isBeside && target.id !== 'scrim' && !(layer.contains(target) && isCloser(target))) return;
    stop(event);
    dismiss(layer);
  }

  /**
   * The menu's entry of the counter that is shown leaves its bill, and a form that the counter itself opens leads back to
   * it. Other pages may be drawn anew, without what was typed.
   */
  const staysHere = (way: HTMLElement) =>
    (way.dataset.go === 'pos' && !top() && document.querySelector('#p-pos.on') !== null) ||
    way.matches('#p-pos.on [data-sheet]');

  function startSwipe({ target, isPrimary, pointerId: id, clientX: x, clientY: y }: PointerEvent): void {
    if (!isPrimary || !(target instanceof Element) || target.closest(IN_HANDLE)) return;
    const handle = target.closest(HANDLE);
    const sheet = handle?.closest('.sheetwrap.on');
    if (!handle || !sheet || sheet !== top()) return;
    handle.setPointerCapture(id);
    swipe = { sheet, id, x, y };
  }

  function endSwipe({ pointerId, clientX, clientY }: PointerEvent): void {
    if (pointerId !== swipe?.id) return;
    const { sheet, x, y } = swipe;
    swipe = undefined;
    if (clientY - y >= SWIPE_DOWN_PX && Math.abs(clientX - x) < SWIPE_ASIDE_PX) dismiss(sheet);
  }

  return {
    press(control) {
      isPressing = true;
      control?.click();
      isPressing = false;
    },
  };
}

function isCloser(target: Element): boolean {
  if (target.closest(CLOSES)) return true;
  // A button that ends what the dialog is doing, such as a recording, and not the dialog.
  if (target.closest('[data-stays]')) return false;
  // The "yes" of a question. It may read "Close", as for a month, and doesn't mean the dialog.
  if (target.closest('[data-c="1"]')) return false;
  const text = target.closest('button, [role="button"]')?.textContent.trim().toLowerCase();
  return CLOSING_WORDS.some((word) => {
    const said = globalThis.ZarlenI18n?.translate(word) ?? word;
    return text === word.toLowerCase() || text === said.toLowerCase();
  });
}

function stop(event: Event): void {
  event.preventDefault();
  event.stopImmediatePropagation();
}
