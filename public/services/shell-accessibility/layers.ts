import { byName } from '../../core/by-name.ts';

/**
 * What can lie over the page and take it over, from the highest to the lowest. The side menu is one only where it covers
 * the page.
 */
const LAYERS = [
  { names: 'dialog', layer: 'dialog[open]' },
  { names: '[data-step-up]', layer: '[data-step-up] [role="dialog"]', within: '[role="dialog"]' },
  { names: '.overlay__panel', layer: '.overlay:not([data-dialog-closed]) .overlay__panel' },
  { names: '#recoveryGuard', layer: '#recoveryGuard:not([hidden])' },
  { names: '.sheet', layer: '.sheetwrap.on .sheet' },
  { names: '#side #rside #sidebar', layer: '#rside.on, #side.on[aria-modal="true"], #sidebar.open' },
] as const;
const ANY_LAYER = LAYERS.map(({ layer }) => layer).join();

const CONTROLS = 'button, input, select, textarea, summary, a[href], [tabindex]';

/** The layer that the person is working in. */
export function topLayer(): HTMLElement | undefined {
  for (const kind of LAYERS) {
    const shown = elementsOf(kind).filter(isVisible);
    if (shown.length > 0) return shown.at(-1);
  }
  return undefined;
}

/** Asked with every key: many sheets have the role, and hardly ever is one a security prompt. */
function elementsOf(kind: (typeof LAYERS)[number]): HTMLElement[] {
  if (!('within' in kind)) return byName(kind.names, kind.layer);
  return byName(kind.names, kind.names).flatMap((prompt) => [...prompt.querySelectorAll<HTMLElement>(kind.within)]);
}

export const isOpenLayer = (element: Element): boolean => element.matches(ANY_LAYER) && isVisible(element);

/** The controls of a layer, in the order in which Tab reaches them. */
export function controlsOf(layer: Element): HTMLElement[] {
  const controls = [...layer.querySelectorAll<HTMLElement>(CONTROLS)].filter(
    (control) =>
      control.tabIndex >= 0 && !control.matches(':disabled') && !control.closest('[inert]') && isVisible(control),
  );
  const numbered = controls.filter(({ tabIndex }) => tabIndex > 0).sort((a, b) => a.tabIndex - b.tabIndex);
  return [...numbered, ...controls.filter(({ tabIndex }) => tabIndex === 0)];
}

export function isVisible(element: Element): boolean {
  if (element.getClientRects().length === 0) return false;
  // Older web views can't say whether a closed group holds it.
  return element.checkVisibility?.({ visibilityProperty: true }) ?? getComputedStyle(element).visibility === 'visible';
}
