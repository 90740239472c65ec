const CONTROLS = 'a[href], button, input, select, textarea, [tabindex]';

/** Attributes that tell an element from others of its kind. */
const isName = ({ name }: Attr) => /^(id|name|href)$|^data-(?!i18n|no-|voice-)/.test(name);

const namesOf = ({ attributes }: Element) =>
  [...attributes].filter(isName).map(({ name, value }) => `[${name}="${CSS.escape(value)}"]`);

/** Whether two elements stand for the same thing, such as a row before and after it was drawn anew. */
export const haveSameNames = (one: Element, other: Element): boolean => String(namesOf(one)) === String(namesOf(other));

/**
 * Call it after a part has been drawn anew: it gives the focus to the control that stands for the old one now, or, where that
 * has gone, to the next one that is still there.
 */
export function focusAgain(old: Element, before: Element, now: Element): void {
  const controls = [...before.querySelectorAll(CONTROLS)];
  const at = controls.indexOf(old);
  if (at < 0) return;
  for (const control of [...controls.slice(at), ...controls.slice(0, at).reverse()]) {
    const same = finderOf(control, before)(now);
    const fold = same?.closest('details');
    if (fold && control.closest('details')?.open) fold.open = true;
    same?.focus({ preventScroll: true });
    if (same && same === document.activeElement) return;
  }
}

/** Draws a part anew in its place: the focus stays on the control that has it. */
export function keepingFocus(place: Element, draw: () => void): void {
  const { activeElement: had } = document;
  const find = had && had !== place && place.contains(had) ? finderOf(had, place) : undefined;
  draw();
  if (!had?.isConnected) find?.(place)?.focus({ preventScroll: true });
}

/**
 * Finds the control that replaces this one once its part has been drawn anew. Among several that look alike it is the one in
 * the same place. If their number has changed it is none of them, so that Enter never presses the wrong one.
 */
export function finderOf(control: Element, before: Element): (now: Element) => HTMLElement | undefined {
  const way = wayTo(control, before);
  const alike = [...before.querySelectorAll(way)];
  const at = alike.indexOf(control);
  const own = control.closest(ROWS) ? '' : ownName(control);
  const isOnly = own !== '' && before.querySelectorAll(own).length === 1;
  return (now) => {
    const found = now.querySelectorAll<HTMLElement>(way);
    if (found.length === alike.length) return found[at];
    // A tab may have changed what is around it.
    const [only, another] = isOnly ? now.querySelectorAll<HTMLElement>(own) : [];
    return another ? undefined : only;
  };
}

/** Each row has its own "Edit", for instance: when a row goes, the focus must not move to the same button of another record. */
const ROWS = 'tr, li, [role="row"], [data-id]';

const ownName = (control: Element) => {
  const names = namesOf(control);
  return names.length > 0 ? control.localName + names.join('') : '';
};

const WRAPS = '.voice-wrap, .date-field';

/** A selector from the names of the element and of all around it, so that a button is found in the row of the same name. */
function wayTo(element: Element, host: Element): string {
  const own = element.localName + namesOf(element).join('');
  let parent = element.parentElement;
  // A field that has just been drawn has no microphone and no words over it yet, and nothing around it.
  const isWrapped = parent?.matches(WRAPS);
  while (parent?.matches(WRAPS)) parent = parent.parentElement;
  return parent && parent !== host ? `${wayTo(parent, host)} ${isWrapped ? '' : '> '}${own}` : own;
}
