import { setAttribute } from '../../core/attributes.ts';
import { writeText } from '../../core/write-list.ts';
import type { Platform } from '../../platform/platform.ts';
import { topLayer } from './layers.ts';

/** The place of all pages, for owners and for staff. */
const PLACES = '#main, #view';

/** Whoever has chosen a page goes on in it, not behind the dozens of entries of a menu. */
export function enterPage(place: HTMLElement, page: Element = place): void {
  const { activeElement } = document;
  if (topLayer() || (page.contains(activeElement) && activeElement !== place)) return;
  // A tap beside its controls is no choice of the page. Whoever goes from page to page may leave the focus where it is.
  if (!place.hasAttribute('tabindex')) {
    place.tabIndex = -1;
    place.addEventListener('blur', () => place.removeAttribute('tabindex'), { once: true });
  }
  place.focus({ preventScroll: true });
}

/** For the top of each frame: after a reload the menu comes first. */
export const SKIP_BUTTON =
  '<button type="button" class="skip" data-skip data-i18n="Skip to the page">Skip to the page</button>';

export function bindSkipButtons(): void {
  document.addEventListener('click', ({ target }) => {
    if (!(target instanceof Element) || !target.matches('[data-skip]')) return;
    for (const place of document.querySelectorAll<HTMLElement>(PLACES))
      if (place.getClientRects().length > 0) enterPage(place);
  });
}

interface Named {
  readonly place: Element;
  /** Says the name where nobody goes into the page by a key. */
  readonly line: Element;
  /** What the page on screen is called; undefined while somebody else has the screen. */
  readonly nameNow: () => string | undefined;
}

/** Tells which page is on the screen: to who can't see it, and in the browser's title and history. Call what it gives after a change of page. */
export function namePages({ timers }: Platform, { place, line, nameNow }: Named): () => void {
  let isDue = false;

  function paint(): void {
    isDue = false;
    const name = nameNow();
    if (name === undefined) return;
    writeText(line, name);
    setAttribute(place, 'aria-label', name || null);
    const title = name ? `${name} · Zarlen` : 'Zarlen';
    if (document.title !== title) document.title = title;
  }

  const paintSoon = () => {
    if (isDue) return;
    isDue = true;
    timers.nextFrame(paint);
  };
  paint();
  const options = { subtree: true, childList: true, characterData: true, attributeFilter: ['class'] };
  new MutationObserver(paintSoon).observe(place, options);
  return paintSoon;
}

export const textOf = (part: Element | null | undefined): string => part?.textContent.replace(/\s+/g, ' ').trim() ?? '';
