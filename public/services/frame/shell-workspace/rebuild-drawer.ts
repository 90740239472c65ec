import { drawerMarkup } from './drawer-markup.ts';
import { productIcon } from './icons.ts';

/** Puts the menu's own frame in the place of the plain list, and into it what the shell keeps writing to. */
export function rebuildDrawer(side: HTMLElement): void {
  const brand = side.querySelector('.brand');
  const business = side.querySelector('#bizName')?.parentElement;
  side.innerHTML = drawerMarkup();
  if (brand) side.querySelector('.workspace-head')?.prepend(brand);
  if (business) side.querySelector('.workspace-biz-switch > .icon')?.after(business);

  const mark = brand?.querySelector('.brand-mark');
  const image = document.createElement('img');
  image.src = productIcon();
  image.alt = '';
  mark?.replaceChildren(image);
}
