const CONTROLS = 'a[href], button, input, select, textarea, [tabindex]';

/** What says which one of its kind an element is. */
const isName = ({ name }: Attr) => /^(id|name|href)$|^data-(?!i18n|no-)/.test(name);

/**
 * Belongs after a part has been drawn anew: gives the focus to the control that stands for the old one now, or, where that
 * has gone, to the next one that is still there.
 */
export function focusAgain(old: Element, before: Element, now: Element): void {
  const controls = [...before.querySelectorAll(CONTROLS)];
  const at = controls.indexOf(old);
  if (at < 0) return;
  for (const control of [...controls.slice(at), ...controls.slice(0, at).reverse()]) {
    const same = now.querySelector<HTMLElement>(wayTo(control, before));
    same?.focus({ preventScroll: true });
    if (same && same === document.activeElement) return;
  }
}

/** Draws a part anew in its place: the focus stays on the control that has it. */
export function keepingFocus(place: Element, draw: () => void): void {
  const { activeElement: had } = document;
  const way = had && had !== place && place.contains(had) ? wayTo(had, place) : undefined;
  draw();
  if (way && !had?.isConnected) place.querySelector<HTMLElement>(way)?.focus({ preventScroll: true });
}

/** By the names of the element and of all around it: the second button of a row has a row of its own name. */
function wayTo(element: Element, host: Element): string {
  const names = [...element.attributes].filter(isName).map(({ name, value }) => `[${name}="${CSS.escape(value)}"]`);
  const own = element.localName + names.join('');
  const parent = element.parentElement;
  return parent && parent !== host ? `${wayTo(parent, host)} > ${own}` : own;
}
