interface Tap {
  readonly at: number;
  readonly x: number;
  readonly y: number;
  readonly control: Element;
  /** In which it was; null for the page. */
  readonly dialog: Element | null;
  /** What tells a control that was drawn anew. */
  readonly marks: string;
}

/** The second of two quick taps comes within this time. One press of a label is two clicks at one moment. */
const QUICK_MS = { from: 20, to: 500 };
const FINGER_PX = 24;
const TILL = '#p-pos.on, .till';
const CONTROLS = 'button, a, input, select, textarea, [tabindex]';
/** What is shaded around it belongs to it, and closes it. */
const DIALOG = 'dialog, [role="dialog"], [role="alertdialog"], .sheetwrap, .overlay';

/**
 * At a till the things under the finger change: a sale ends, a line goes, a receipt closes. Who taps twice must not reach
 * what has come to stand there meanwhile, such as an item for the next customer's bill. Nor, on any page, what lies behind a dialog
 * that the first tap saved and closed, which on a phone is the way to enter the same once more, or in one that it opened.
 */
export function installSecondTap(): void {
  let last: Tap | undefined;
  // Before whoever hears a tap.
  window.addEventListener(
    'click',
    (event) => {
      const { target, timeStamp: at, clientX: x, clientY: y } = event;
      // Keys and scripts press without a place.
      if (!event.isTrusted || event.detail === 0 || !(target instanceof Element)) return;
      const control = target.closest(CONTROLS) ?? target;
      const tap: Tap = { at, x, y, control, dialog: control.closest(DIALOG), marks: marksOf(control) };
      const isStray = (first: Tap) =>
        (event.detail > 1 && isElsewhere(first, tap)) || (isSecondOf(first, tap) && isAtTill());
      if (last && isStray(last) && !isSame(last, tap)) {
        event.preventDefault();
        event.stopImmediatePropagation();
        return;
      }
      last = tap;
    },
    { capture: true },
  );
  // If the person did something else in between, the second tap is meant as one.
  for (const type of ['keydown', 'input', 'change', 'wheel']) {
    window.addEventListener(
      type,
      () => {
        last = undefined;
      },
      { capture: true, passive: true },
    );
  }
}

/** A till that was left stays in the document, out of sight. */
const isAtTill = () => [...document.querySelectorAll(TILL)].some((till) => till.checkVisibility());

const isNear = (first: Tap, { x, y }: Tap) => Math.hypot(x - first.x, y - first.y) < FINGER_PX;

function isSecondOf(first: Tap, tap: Tap): boolean {
  const gap = tap.at - first.at;
  return gap > QUICK_MS.from && gap < QUICK_MS.to && isNear(first, tap);
}

/** A dialog has opened or closed since the first. */
const isElsewhere = (first: Tap, tap: Tap) => first.dialog !== tap.dialog && isNear(first, tap);

const isSame = (first: Tap, { control, marks }: Tap) =>
  first.control === control || (!first.control.isConnected && first.marks === marks);

function marksOf(control: Element): string {
  const line = control.closest('[data-line]');
  return JSON.stringify([control, line].map((part) => part instanceof HTMLElement && [part.id, { ...part.dataset }]));
}
