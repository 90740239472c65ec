interface Tap {
  readonly at: number;
  readonly x: number;
  readonly y: number;
  readonly control: Element;
  /** What tells a control that was drawn anew. */
  readonly marks: string;
}

/** The second of two quick taps comes within this time. One press of a label is two clicks at one moment. */
const QUICK_MS = { from: 20, to: 500 };
const FINGER_PX = 24;
const TILL = '#p-pos.on, .till';
const CONTROLS = 'button, a, input, select, textarea, [tabindex]';

/**
 * At a till the things under the finger change: a sale ends, a line goes, a receipt closes. Who taps twice must not reach
 * what has come to stand there meanwhile, such as an item for the next customer's bill.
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
      const tap: Tap = { at, x, y, control, marks: marksOf(control) };
      if (last && isSecondOf(last, tap) && !isSame(last, tap) && isAtTill()) {
        event.preventDefault();
        event.stopImmediatePropagation();
        return;
      }
      last = tap;
    },
    { capture: true },
  );
  // Who did something else meanwhile means the second tap.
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

function isSecondOf(first: Tap, { at, x, y }: Tap): boolean {
  const gap = at - first.at;
  return gap > QUICK_MS.from && gap < QUICK_MS.to && Math.hypot(x - first.x, y - first.y) < FINGER_PX;
}

const isSame = (first: Tap, { control, marks }: Tap) =>
  first.control === control || (!first.control.isConnected && first.marks === marks);

function marksOf(control: Element): string {
  const line = control.closest('[data-line]');
  return JSON.stringify([control, line].map((part) => part instanceof HTMLElement && [part.id, { ...part.dataset }]));
}
