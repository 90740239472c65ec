/** Null takes the attribute away. Writes only what changes, because others watch these attributes. */
export function setAttribute(element: Element, name: string, value: string | null): void {
  if (element.getAttribute(name) === value) return;
  if (value === null) element.removeAttribute(name);
  else element.setAttribute(name, value);
}

export const setHidden = (element: Element | null, isHidden: boolean) =>
  element && setAttribute(element, 'hidden', isHidden ? '' : null);
