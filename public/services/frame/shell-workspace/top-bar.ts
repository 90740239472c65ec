import { setAttribute } from '../../../core/attributes.ts';
import type { WorkspaceNeeds } from '../../../shared/workspace.ts';
import { glyph, productIcon } from './icons.ts';
import { named } from './words.ts';

const QUICK_ADD_FITS = '(min-width: 1025px)';

/** Adds the product, the open business and the way forward to the shell's top bar. Gives back the business's button. */
export function extendTopBar(bar: Element): HTMLButtonElement | null {
  const back = bar.querySelector('#backBtn');
  if (back) back.innerHTML = glyph('back', { kind: 'icon--directed' });
  back?.insertAdjacentHTML('beforebegin', productAndBusiness());
  back?.insertAdjacentHTML('afterend', forward());
  bar.querySelector('#forwardBtn')?.addEventListener('click', () => history.forward());
  return bar.querySelector<HTMLButtonElement>('#workspaceBusiness');
}

const productAndBusiness = () => `
  <img class="workspace-logo" src="${productIcon()}" alt="Zarlen">
  <button type="button" class="workspace-business" id="workspaceBusiness" aria-haspopup="dialog" data-no-i18n>${glyph('store')}<span></span></button>`;

const forward = () => `
  <button type="button" class="tb-btn" id="forwardBtn" ${named('Go forward')}>
    ${glyph('chevron', { kind: 'icon--directed' })}
  </button>`;

export function nameBusiness(button: HTMLElement | null, { context }: WorkspaceNeeds): void {
  const name = context()?.businessName || 'Choose business';
  const text = button?.querySelector('span');
  if (!button || !text || text.textContent === name) return;
  text.textContent = name;
  button.title = name;
}

/** A wide top bar has room for the button that makes a new record; its place is in the bar at the bottom. */
export function dockQuickAdd(root: Element): void {
  const button = root.querySelector<HTMLElement>('#zarlenFab');
  const cluster = root.querySelector('.topbar .tb-right');
  if (!button || !cluster) return;
  const home = markPlace(button);
  const wide = matchMedia(QUICK_ADD_FITS);

  const dock = () => {
    if (wide.matches) cluster.prepend(button);
    else home.after(button);
    setAttribute(button, 'data-header-action', wide.matches ? '' : null);
  };
  wide.addEventListener('change', dock);
  dock();
}

/** Remembers where an element stands, for the time that it is elsewhere. */
export function markPlace(element: Element): Comment {
  const place = document.createComment('');
  element.before(place);
  return place;
}
