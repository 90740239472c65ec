import { element } from '../../../core/element.ts';
import { type Areas, titleOf } from './groups.ts';

const FINDABLE = 'label, h2, h3, .lbl, button, a';
/** The PIN, the copies and the sign-in codes have a page of their own, but are settings to whoever looks for them. */
const OTHER_PAGE = { page: 'sync', title: 'Sync & Backup', findable: '.standing b, button' };
const LONGEST_TEXT = 240;
const MOST_RESULTS = 20;

/** Lists the settings that contain what is typed. Each leads to its place. */
export function findSettings(typed: string, areas: Areas, results: HTMLElement): void {
  const query = typed.trim().toLowerCase();
  results.replaceChildren();
  if (!query) return;
  const found = [...areas].flatMap(([id, area]) =>
    [...area.querySelectorAll<HTMLElement>(FINDABLE)]
      .filter((setting) => isFound(setting, query))
      .map((setting) => resultFor(setting, titleOf(id))),
  );
  const other = document.querySelector(`#zarlenRoot #p-${OTHER_PAGE.page}`);
  for (const setting of other?.querySelectorAll<HTMLElement>(OTHER_PAGE.findable) ?? []) {
    if (isFound(setting, query)) found.push(resultFor(setting, OTHER_PAGE.title, OTHER_PAGE.page));
  }
  const none = 'No matching setting. Open a section to browse all controls.';
  results.append(...(found.length > 0 ? found.slice(0, MOST_RESULTS) : [element('p', { class: 'muted' }, none)]));
}

function isFound(setting: HTMLElement, query: string): boolean {
  const text = textOf(setting);
  if (!text || text.length > LONGEST_TEXT || setting.closest('[hidden], .hide')) return false;
  // A way to a screen that this version lacks. What lies in a closed section has a display all the same.
  if (getComputedStyle(setting).display === 'none') return false;
  const choices = [...setting.querySelectorAll('option')].map((choice) => choice.textContent);
  return [text, ...choices].join(' ').toLowerCase().includes(query);
}

function resultFor(setting: HTMLElement, title: string, page?: string): HTMLElement {
  const place = element('span', { class: 'muted', 'data-i18n-auto': '' }, title);
  const arrow = element('span', { class: 'icon--directed' }, '→');
  const result = element('button', { type: 'button' }, place, ' ', arrow, ' ', element('b', {}, textOf(setting)));
  result.addEventListener('click', () => {
    if (page) globalThis.ZarlenOpeningBooks?.go?.(page);
    show(setting);
  });
  return result;
}

/**
 * A setting and the line about it stand in elements of their own, without a blank between them. What can be chosen is no
 * part of its name: a list of time zones would make that too long.
 */
function textOf(setting: HTMLElement): string {
  const walker = document.createTreeWalker(setting, NodeFilter.SHOW_TEXT);
  const texts: string[] = [];
  while (walker.nextNode()) {
    const { parentElement, textContent } = walker.currentNode;
    if (!parentElement?.closest('select, .chev')) texts.push(textContent?.trim() ?? '');
  }
  return texts.filter(Boolean).join(' ');
}

function show(setting: HTMLElement): void {
  for (let around = setting.closest('details'); around; around = around.parentElement?.closest('details') ?? null) {
    around.open = true;
  }
  setting.scrollIntoView({ block: 'center' });
  const control = setting instanceof HTMLLabelElement ? controlOf(setting) : null;
  const target = control ?? setting;
  if (target.tabIndex < 0) target.tabIndex = -1;
  target.focus({ preventScroll: true });
}

const controlOf = (label: HTMLLabelElement): HTMLElement | null =>
  label.control ?? label.querySelector<HTMLElement>('input, select, textarea');
