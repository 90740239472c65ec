import { isReadFromRight } from './phrases.ts';

const CONTROLS = ':is(button, a[href]):not(:disabled, [tabindex="-1"])';

/**
 * Makes the many tiles in `host` one stop on the way of the Tab key: the arrow keys go from one to the next, Tab goes on behind
 * them. The tiles stay ordinary buttons, and may be drawn anew at any time.
 */
export function oneStop(host: HTMLElement): void {
  host.addEventListener('keydown', (event) => {
    const { key, target, shiftKey, ctrlKey, metaKey, altKey, defaultPrevented } = event;
    if (ctrlKey || metaKey || altKey || defaultPrevented || !(target instanceof HTMLElement)) return;
    const all = [...host.querySelectorAll<HTMLElement>(CONTROLS)].filter((one) => one.getClientRects().length > 0);
    if (!all.includes(target)) return;
    // Moves the focus to the last control, or the first. From there the browser's own Tab leaves the group.
    if (key === 'Tab') return all.at(shiftKey ? 0 : -1)?.focus({ preventScroll: true });
    const next = STEPS[key]?.(all, target);
    if (next === undefined) return;
    event.preventDefault();
    next?.focus();
  });
}

type Step = (all: readonly HTMLElement[], from: HTMLElement) => HTMLElement | null;

const along = (all: readonly HTMLElement[], from: HTMLElement, by: number) => all[all.indexOf(from) + by] ?? null;

/** The nearest one in the next row. */
function across(all: readonly HTMLElement[], from: HTMLElement, isBelow: boolean): HTMLElement | null {
  const here = from.getBoundingClientRect();
  let nearest: { readonly one: HTMLElement; readonly far: number } | undefined;
  for (const one of all) {
    const { left, top, bottom } = one.getBoundingClientRect();
    const gap = isBelow ? top - here.bottom : here.top - bottom;
    // Rows lie further apart than any two tiles of one.
    const far = gap * 10_000 + Math.abs(left - here.left);
    if (gap > -1 && (!nearest || far < nearest.far)) nearest = { one, far };
  }
  return nearest?.one ?? null;
}

const STEPS: Readonly<Record<string, Step>> = {
  ArrowRight: (all, from) => along(all, from, isReadFromRight() ? -1 : 1),
  ArrowLeft: (all, from) => along(all, from, isReadFromRight() ? 1 : -1),
  ArrowDown: (all, from) => across(all, from, true),
  ArrowUp: (all, from) => across(all, from, false),
  Home: ([first = null]) => first,
  End: (all) => all.at(-1) ?? null,
};
