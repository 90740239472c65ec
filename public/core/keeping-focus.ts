/**
 * Draws a part of the page anew, and somebody who works with the keyboard doesn't notice: the focus goes to the control that
 * has the same id or the same `data-` marks.
 */
export function keepingFocus(place: Element, draw: () => void): void {
  const { activeElement: had } = document;
  const control = had && place.contains(had) ? selectorOf(had) : undefined;
  draw();
  if (!control || had?.isConnected) return;
  place.querySelector<HTMLElement>(control)?.focus({ preventScroll: true });
}

/** Undefined when nothing tells it from its neighbours. */
function selectorOf({ id, attributes }: Element): string | undefined {
  if (id) return `#${CSS.escape(id)}`;
  const marks = [...attributes].filter(({ name }) => name.startsWith('data-'));
  return marks.map(({ name, value }) => `[${name}="${CSS.escape(value)}"]`).join('') || undefined;
}
