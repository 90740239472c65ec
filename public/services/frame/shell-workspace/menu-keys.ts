/*
 * Gives the menu and the page their keyboard control through three independent listeners: arrows
 * on the menu, the slash on the document, and scrolling on the main area. The search field links
 * the first two, as the slash leads into it and the up arrow returns to it from the top row. Rows
 * are worked out afresh at each key press, since searching and folding change what can be reached.
 */
import { isShown } from './entries.ts';
import { searchField } from './menu-search.ts';
import { isRare, type OpenableGroup } from './open-groups.ts';

const TYPED_INTO =
  'input:not([type="checkbox"], [type="radio"]), textarea, select, [contenteditable]:not([contenteditable="false"])';
const IN_THE_WAY =
  '#dodevaVhell.locked, .sheetwrap.on, dialog[open], .overlay:not([data-dialog-closed]), .workspace-popover:not([hidden])';

/** What of the last screenful stays in sight. */
const OVERLAP_PX = 48;

export function addMenuKeys(
  root: HTMLElement,
  side: HTMLElement,
  groups: readonly OpenableGroup[],
  openMenu: () => void,
): void {
  const field = searchField(side);
  const main = root.querySelector<HTMLElement>('#main');
  walkByArrows(side, field, groups);
  openBySlash(root, side, field, openMenu);
  if (main) scrollByKeys(main);
}

/** The arrow keys go through the menu row by row. */
function walkByArrows(side: HTMLElement, field: HTMLElement, groups: readonly OpenableGroup[]): void {
  // Follows the order on the screen: tiles, then for each group its heading and, if open, the
  // everyday pages, the button for the rest, and the rare pages.
  function rows(): HTMLElement[] {
    const tiles = side.querySelectorAll<HTMLElement>('[data-pin]');
    const inGroups = groups.flatMap(({ element, entries, more }) => {
      const heading = element.querySelector('summary');
      const shown = entries.flatMap(([id, entry]) => (isShown(entry) ? [{ id, entry }] : []));
      const often = shown.filter(({ id }) => !isRare(id)).map(({ entry }) => entry);
      const rare = shown.filter(({ id }) => isRare(id)).map(({ entry }) => entry);
      return [...(heading ? [heading] : []), ...(element.open ? [...often, more, ...rare] : [])];
    });
    // An element can lack the hidden attribute and still not be drawn; without a box it couldn't
    // take the focus, and the arrows would stick there.
    return [...tiles, ...inGroups].filter((row) => !row.closest('[hidden]') && row.getClientRects().length > 0);
  }

  side.addEventListener('keydown', (event) => {
    if (event.altKey || event.ctrlKey || event.metaKey || event.target === field) return;
    if (!['ArrowDown', 'ArrowUp', 'Home', 'End'].includes(event.key)) return;
    const stops = rows();
    const at = event.target instanceof HTMLElement ? stops.indexOf(event.target) : -1;
    if (at < 0) return;
    // From the top row the way up leads back to the search field.
    const above = at === 0 ? field : stops[at - 1];
    const targets: Record<string, HTMLElement | undefined> = {
      ArrowDown: stops[at + 1],
      ArrowUp: above,
      Home: stops[0],
      End: stops.at(-1),
    };
    const target = targets[event.key];
    if (!target) return;
    event.preventDefault();
    target.focus();
  });
}

/** The slash opens the menu at its search, wherever the person is. */
function openBySlash(root: Element, side: Element, field: HTMLInputElement, openMenu: () => void): void {
  document.addEventListener('keydown', (event) => {
    if (event.key !== '/' || event.ctrlKey || event.metaKey || event.altKey || event.defaultPrevented) return;
    if (event.target instanceof Element && event.target.closest(TYPED_INTO)) return;
    // The listener sits on the document and outlives the root, so a detached root must stay quiet.
    if (!root.isConnected || document.querySelector(IN_THE_WAY)) return;
    // Otherwise the slash itself would be typed into the field that gets the focus below.
    event.preventDefault();
    if (!side.classList.contains('on')) openMenu();
    field.focus();
    field.select();
  });
}

/** The page on the screen scrolls by the keys that scroll a document. */
function scrollByKeys(main: HTMLElement): void {
  main.tabIndex = 0;
  main.addEventListener('keydown', (event) => {
    if (event.target !== main || event.altKey) return;
    // With 600 px in view a step is 552 px; the floor of 1 keeps a very low area from scrolling
    // backwards.
    const step = Math.max(1, main.clientHeight - OVERLAP_PX);
    const places: Record<string, number> = {
      PageDown: main.scrollTop + step,
      PageUp: main.scrollTop - step,
      Home: 0,
      End: main.scrollHeight,
    };
    const place = places[event.key];
    // Home gives 0, so a plain falsy check would ignore it.
    if (place === undefined) return;
    event.preventDefault();
    main.scrollTop = place;
  });
}
