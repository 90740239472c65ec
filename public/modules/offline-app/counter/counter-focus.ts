/** What marks a control of the counter, with its item, category, way to pay or amount. */
const MARKS = ['data-add', 'data-inc', 'data-dec', 'data-quantity', 'data-pcat', 'data-pay', 'data-tender'] as const;

/**
 * Draws a part of the counter. The control that has the focus may be drawn anew, and somebody who works with the keyboard must
 * not notice: where it has gone with its line, the item's tile or the search gets the focus.
 */
export function keepingCounterFocus(counter: HTMLElement | null, draw: () => void): void {
  const had = counter?.contains(document.activeElement) ? document.activeElement : null;
  const mark = MARKS.find((name) => had?.hasAttribute(name));
  draw();
  if (!had || !mark || had.isConnected) return;
  const name = CSS.escape(had.getAttribute(mark) ?? '');
  const places = [`[${mark}="${name}"]`, `[data-add="${name}"]:not([aria-disabled])`, '#posQ'];
  for (const place of places) {
    const control = counter?.querySelector<HTMLElement>(place);
    control?.focus({ preventScroll: true });
    if (control && document.activeElement === control) return;
  }
}
