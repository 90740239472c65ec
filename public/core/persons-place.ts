/** Where somebody was when they acted, for what comes only after a wait: an answer, a timer, a drawing. */
export interface PersonsPlace {
  /** They work elsewhere by now, or have typed on. What they type next must arrive where they see it. */
  isLeft(): boolean;
  /** Gives the control the focus if they are still there. False where they have gone on. */
  leadTo(control: HTMLElement | null | undefined, options?: FocusOptions): boolean;
}

/** How often the person has pressed something, and typed. */
const acts = { pressed: 0, typed: 0 };

/** Call it once for each page. */
export function followPerson(): void {
  const count = (act: keyof typeof acts) => (event: Event) => {
    if (event.isTrusted) acts[act] += 1;
  };
  // Ahead of everybody who may stop the event.
  for (const press of ['keydown', 'pointerdown']) window.addEventListener(press, count('pressed'), { capture: true });
  window.addEventListener('input', count('typed'), { capture: true });
}

/**
 * Call it once a dialog has opened that gives a field the focus: a number that stands there is typed over, as after a tap. Beside a
 * 1, 20 would become 201.
 */
export function typeOver(dialog: Element): void {
  const { activeElement: field } = document;
  if (field instanceof HTMLInputElement && dialog.contains(field) && field.matches(NUMBERS)) field.select();
}

export const NUMBERS = '[inputmode="decimal"], [inputmode="numeric"]';

/** Nobody works anywhere: what had the focus was switched off, drawn anew or closed. */
export function isFocusLost(): boolean {
  const { activeElement } = document;
  return !activeElement || activeElement === document.body || activeElement.getClientRects().length === 0;
}

/** Call it when the person acts. After a wait, only what it gives may move the focus. */
export function personsPlace(): PersonsPlace {
  const { activeElement: here } = document;
  const { pressed, typed } = acts;

  function isLeft(): boolean {
    const hasTyped = acts.typed !== typed;
    // A program may have moved the focus: they haven't gone on by that.
    if ((acts.pressed === pressed && !hasTyped) || isFocusLost()) return false;
    return document.activeElement !== here || hasTyped;
  }

  return {
    isLeft,
    leadTo(control, options) {
      if (isLeft()) return false;
      control?.focus(options);
      return true;
    },
  };
}

/** Gives a check that is true once the person has pressed or typed anything: from then on nothing may move away from them. */
export function personsActs(): () => boolean {
  const { pressed, typed } = acts;
  return () => acts.pressed !== pressed || acts.typed !== typed;
}

/** The press by which the person last asked for something that comes only after a wait. */
let lastAsked = 0;

/** Something that somebody has asked for, such as a dialog that reads before it is shown. */
interface PersonsWish {
  /** They have asked for something else since. Shown now, this would lie over that. */
  isOutdated(): boolean;
  /** They type meanwhile. Shown now, this would take the rest of the word. */
  isTypedOver(): boolean;
}

/** Call it when the person asks. */
export function personsWish(): PersonsWish {
  const { pressed, typed } = acts;
  lastAsked = pressed;
  return {
    isOutdated: () => lastAsked !== pressed,
    isTypedOver: () => acts.typed !== typed && !isFocusLost(),
  };
}

/** Gives the control the focus that nobody has, such as after it was switched off until its work was done. */
export function focusIfLost(control: HTMLElement | null | undefined): void {
  if (isFocusLost()) control?.focus({ preventScroll: true });
}
