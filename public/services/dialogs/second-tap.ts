import type { Platform } from '../../platform/platform.ts';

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
/** Who taps on in the same place hasn't noticed sooner that a dialog has come or gone. */
const NOTICED_MS = 300;
const TILL = '#p-pos.on, .till';
const CONTROLS = 'button, a, input, select, textarea, [tabindex]';
/** What is shaded around it belongs to it, and closes it. */
const DIALOG = 'dialog, [role="dialog"], [role="alertdialog"], .sheetwrap, .overlay, #scrim, #sidebarBackdrop';

/** A page that shows nothing for so long must be usable all the same. */
const LONGEST_FRAME_MS = 1_000;
/** No device hears a tap so late: the browser tells its time by a clock that isn't the page's. */
const OTHER_CLOCK_MS = 10_000;

interface Change {
  /** When the person could see it. */
  shownAt: number;
  /** They have closed something, and know what lies behind it before they see it. */
  readonly isExpected: boolean;
}

/** What came last: to a page, or with a dialog that opened or closed to all there is. */
const changes = new WeakMap<Element, Change>();
let isLeaving = false;

/** Call it when a page or a dialog has come or gone. */
export function screenChanged({ timers }: Platform, place: Element = document.body): void {
  const change = { shownAt: performance.now() + LONGEST_FRAME_MS, isExpected: isLeaving };
  changes.set(place, change);
  timers.nextFrame(() => {
    change.shownAt = performance.now();
  });
}

/** Closes a dialog because the person wishes so. */
export function leave(close: () => void): void {
  isLeaving = true;
  try {
    close();
  } finally {
    // Whoever watches the page hears of it before that.
    queueMicrotask(() => {
      isLeaving = false;
    });
  }
}

/** When it was made, by the page's clock. */
function timeOf({ timeStamp }: Event): number {
  const now = performance.now();
  return now - timeStamp < OTHER_CLOCK_MS ? timeStamp : now;
}

/** What came to where the target is, and wasn't on the screen at that time. */
const unseenAt = (target: Element, at: number): Change[] =>
  [document.body, target.closest('.page')].flatMap((place) => {
    const change = place && changes.get(place);
    return change && at < change.shownAt ? [change] : [];
  });

/**
 * At a till the things under the finger change: a sale ends, a line goes, a receipt closes. Who taps twice must not reach
 * what has come to stand there meanwhile, such as an item for the next customer's bill. Nor, on any page, what lies behind a dialog
 * that the first tap saved and closed, which on a phone is the way to enter the same once more, or in one that it opened. A slow
 * device hears a tap only later: what wasn't on the screen yet when it was made, it doesn't mean either, unless the person had closed
 * what lay over it and taps in another place.
 */
export function installSecondTap(): void {
  let last: Tap | undefined;

  function follow(event: MouseEvent): void {
    const { target, clientX: x, clientY: y } = event;
    // Keys and scripts press without a place.
    if (!event.isTrusted || event.detail === 0 || !(target instanceof Element)) return;
    const at = timeOf(event);
    const control = target.closest(CONTROLS) ?? target;
    const tap: Tap = { at, x, y, control, dialog: control.closest(DIALOG), marks: marksOf(control) };
    const isRepeated = last !== undefined && isElsewhere(last, tap);
    // In a dialog that has come, the next button often stands there, and whoever is quick means it.
    const isBeside = !tap.dialog || tap.dialog === target;
    const isStray = (first: Tap) =>
      (isRepeated && (event.detail > 1 || (isBeside && unseenAt(target, at - NOTICED_MS).length > 0))) ||
      (isSecondOf(first, tap) && isAtTill());
    const isBlind = unseenAt(target, at).some(({ isExpected }) => isRepeated || !isExpected);
    if (isBlind || (last && isStray(last) && !isSame(last, tap))) {
      event.preventDefault();
      event.stopImmediatePropagation();
    } else if (event.type === 'click') {
      last = tap;
    }
  }

  // Before whoever hears a tap. The button's way down gives the focus, and what is typed next would go there.
  for (const type of ['mousedown', 'click'] as const) window.addEventListener(type, follow, { capture: true });
  // If the person did something else in between, the second tap is meant as one. A form may fill its own fields.
  for (const type of ['keydown', 'input', 'change', 'wheel']) {
    window.addEventListener(
      type,
      ({ isTrusted }) => {
        if (isTrusted) last = undefined;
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
