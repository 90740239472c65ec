/**
 * Gives a control the focus back when what it opened has closed. Where the control lies in a menu that has closed itself
 * meanwhile, the menu's own button stands in. False when there is no place to return to.
 */
export function focusBack(control: Element | null | undefined): boolean {
  const hidden = control?.closest('[hidden]');
  const place = hidden?.id ? document.querySelector(`[aria-controls="${CSS.escape(hidden.id)}"]`) : control;
  if (!(place instanceof HTMLElement) || place.getClientRects().length === 0) return false;
  place.focus({ preventScroll: true });
  return true;
}
