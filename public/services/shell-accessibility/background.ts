/** The mark by which this file knows what it made inert itself. */
const OURS = 'zarlen-dialog';

/** What is inert by this file. */
const ours = new Set<Element>();

/** What shows above every dialog, or closes it at a press. */
const STAYS_IN_USE = 'script, style, link, dialog[open], .sheetbg, .scrim, #sidebarBackdrop, #toasts, #toast';
/** A drawer lies below the top bar, whose button closes it again. */
const ABOVE_DRAWERS = '.topbar, .workspace-more, .workspace-popover';

const inUseBeside = (layer: Element) =>
  layer.matches('.side, .rside, .hosted-side') ? `${STAYS_IN_USE}, ${ABOVE_DRAWERS}` : STAYS_IN_USE;

/** Whether somebody who works in the layer may also use this element outside it. */
export const staysInUse = (element: Element, layer: Element) => element.closest(inUseBeside(layer)) !== null;

/** Makes all that lies outside the layer inert, and releases what an earlier layer had blocked. */
export function isolate(layer: Element | undefined): void {
  const blocked = new Set(layer && outsideOf(layer));
  for (const element of ours) {
    if (blocked.has(element)) continue;
    ours.delete(element);
    if (element.getAttribute('inert') === OURS) element.removeAttribute('inert');
  }
  for (const element of blocked) {
    if (element.hasAttribute('inert')) continue;
    element.setAttribute('inert', OURS);
    ours.add(element);
  }
}

/** The neighbours of the layer and of each element around it. */
function outsideOf(layer: Element): Element[] {
  const outside: Element[] = [];
  for (let inner = layer; inner !== document.body && inner.parentElement; inner = inner.parentElement) {
    outside.push(...[...inner.parentElement.children].filter((element) => element !== inner));
  }
  return outside.filter((element) => !element.matches(inUseBeside(layer)));
}
