import { named } from '../../core/by-name.ts';
import { isRendered } from './financial-display-lines.ts';
import { keepingFocus } from './financial-display-voice.ts';

export const SCROLL_HINT = '[data-financial-scroll-hint]';

const OWN_BOX = 'financial-table-scroll';
const BOX = `:is(.scroll, .table-wrap, .table-responsive, .${OWN_BOX})`;
const HINT = 'Scroll horizontally for all columns.';

/** What a box needs to be scrolled with the keyboard, and the mark that says that it was given here. */
const REGION = [
  { name: 'tabindex', value: '0', mark: 'data-financial-tabstop' },
  { name: 'role', value: 'region', mark: 'data-financial-region' },
  { name: 'aria-label', value: 'Scrollable accounting table', mark: 'data-financial-label' },
] as const;

const MARKED = REGION.map(({ mark }) => `[${mark}]`).join();

/** On phones, lets tables that are wider than the screen be pushed sideways, and says so. */
export function fitTables(root: Element, { isPhone, isBlocked }: { isPhone: boolean; isBlocked: boolean }): void {
  if (!isPhone) for (const box of root.querySelectorAll(`.${OWN_BOX}`)) unwrap(box);
  if (!isPhone || isBlocked) {
    // Nothing is measured: the browser would lay out each change twice.
    for (const box of root.querySelectorAll(MARKED)) endRegion(box);
    for (const hint of root.querySelectorAll(SCROLL_HINT)) hint.remove();
    return;
  }
  // Each frame in which something changes comes by here, and to ask the browser about the tables of all pages costs it more.
  const tables = named('table').filter((table) => root.contains(table) && !table.closest('.page:not(.on)'));
  for (const table of tables) {
    const isTooWide = isLaidOut(table) && table.getBoundingClientRect().width > innerWidth;
    if (isTooWide && !table.parentElement?.matches(BOX)) wrap(table);
  }
  for (const hint of named(SCROLL_HINT)) {
    if (!hint.nextElementSibling?.matches(`${BOX}:has(> table)`)) hint.remove();
  }
  for (const box of new Set(tables.map(({ parentElement }) => parentElement))) {
    if (!box?.matches(BOX) || !isLaidOut(box)) continue;
    if (box.scrollWidth > box.clientWidth + 1) makeRegion(box);
    else endRegion(box);
  }
}

/** What the browser leaves for later, as it is still below the screen, it would lay out now, only to be measured. */
const isLaidOut = (element: Element): boolean =>
  element.checkVisibility?.({ contentVisibilityAuto: true }) ?? isRendered(element);

function wrap(table: Element): void {
  const box = document.createElement('div');
  box.className = OWN_BOX;
  keepingFocus(table, () => {
    table.before(box);
    box.append(table);
  });
}

function unwrap(box: Element): void {
  hintOf(box)?.remove();
  keepingFocus(box, () => box.replaceWith(...box.childNodes));
}

function makeRegion(box: Element): void {
  if (!hintOf(box)) {
    const hint = document.createElement('p');
    hint.className = 'financial-scroll-hint';
    hint.setAttribute('data-financial-scroll-hint', '');
    hint.setAttribute('data-i18n', HINT);
    hint.textContent = HINT;
    box.before(hint);
    globalThis.ZarlenI18n?.applyTo(hint);
  }
  for (const { name, value, mark } of REGION) {
    if (box.hasAttribute(name)) continue;
    box.setAttribute(name, value);
    box.setAttribute(mark, '');
  }
}

/** What the page itself had set stays. */
function endRegion(box: Element): void {
  hintOf(box)?.remove();
  for (const { name, mark } of REGION) {
    if (!box.hasAttribute(mark)) continue;
    box.removeAttribute(name);
    box.removeAttribute(mark);
  }
}

function hintOf(box: Element): Element | undefined {
  const before = box.previousElementSibling;
  return before?.matches(SCROLL_HINT) ? before : undefined;
}
