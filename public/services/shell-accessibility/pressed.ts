import { finderOf } from '../../core/keep-focus.ts';
import type { Platform } from '../../platform/platform.ts';
import { isTextEntry } from '../../shared/text-entry.ts';
import { controlsOf } from './layers.ts';

/** What stays while its content is drawn anew. */
const PLACES = 'dialog, .overlay__panel, .sheet, .page, #view';
const CONTROLS = 'button, select, summary, a[href], [role="button"], [type="checkbox"], [type="radio"]';

/** Later, what looks like the control may be another one. */
const COMES_BACK_WITHIN_MS = 10_000;
/** By then whatever was to come in its place stands there. */
const QUIET_MS = 600;

interface Pressed {
  readonly control: HTMLElement;
  readonly place: Element;
  readonly find: (now: Element) => HTMLElement | undefined;
  /** Where it stood: all that is around it, and which part of that it was. */
  readonly around: readonly (readonly [part: Element, at: number])[];
  readonly since: number;
}

/**
 * Whoever presses a button goes on from there, also where the press draws the button anew, or switches it off until its work is
 * done. Where it doesn't come back, they go on at what stands there now. It ends with whatever the person does next.
 */
export function keepPressed({ clock, timers }: Pick<Platform, 'clock' | 'timers'>): void {
  let pressed: Pressed | undefined;
  let stopWaiting: (() => void) | undefined;

  const isLost = () => !document.activeElement || document.activeElement === document.body;
  const observer = new MutationObserver(() => {
    stopWaiting?.();
    if (!pressed || !isLost()) return;
    const { control, place, find, since } = pressed;
    if (clock.elapsed() - since > COMES_BACK_WITHIN_MS && !control.isConnected) return forget();
    const now = control.isConnected ? control : find(place);
    // It may be drawn more than once.
    if (now) pressed = { ...pressed, control: now };
    now?.focus({ preventScroll: true });
    if (isLost() && now !== control) stopWaiting = timers.after(QUIET_MS, goOnBeside);
  });

  /** It is gone, or there is nothing more to press: the next page of a list that has ended. */
  function goOnBeside(): void {
    if (!pressed?.place.isConnected || !isLost() || pressed.place.querySelector('[aria-busy="true"]')) return;
    const { control, around } = pressed;
    const places = control.isConnected ? aroundOf(control, pressed.place) : around;
    for (const [part, at] of places) {
      if (!part.isConnected) continue;
      const beside = part.children[Math.min(at, part.children.length - 1)];
      const next = [...(beside ? controlsOf(beside) : []), ...controlsOf(part)].find(takesNoText);
      next?.focus({ preventScroll: true });
      if (next) return;
    }
  }

  function forget(): void {
    if (pressed) observer.disconnect();
    stopWaiting?.();
    pressed = undefined;
  }

  function remember({ target, isTrusted }: Event): void {
    // A file is saved by a press of our own.
    if (!isTrusted) return;
    forget();
    const control = target instanceof Element ? target.closest<HTMLElement>(CONTROLS) : null;
    if (!control || control !== document.activeElement) return;
    const place = control.closest(PLACES) ?? document.body;
    const since = clock.elapsed();
    pressed = { control, place, find: finderOf(control, place), around: aroundOf(control, place), since };
    observer.observe(document.body, { subtree: true, childList: true, attributeFilter: ['disabled'] });
  }

  for (const press of ['click', 'change']) document.addEventListener(press, remember, { capture: true });
  for (const next of ['keydown', 'pointerdown']) document.addEventListener(next, forget, { capture: true });
  document.addEventListener('focusin', ({ target }) => {
    if (target !== pressed?.control) forget();
  });
}

/** In a field, the next barcode would become a quantity, and a phone would open its keyboard. */
const takesNoText = (control: Element) => !isTextEntry(control);

function aroundOf(control: Element, place: Element): [part: Element, at: number][] {
  const around: [Element, number][] = [];
  for (let inner = control; inner !== place && inner.parentElement; inner = inner.parentElement)
    around.push([inner.parentElement, [...inner.parentElement.children].indexOf(inner)]);
  return around;
}
