import { html } from '../../core/markup.ts';
import { normalizeSearch } from '../../shared/search-text.ts';

/** A list that is longer than this is searched, not read. */
export const LONG_LIST = 40;
const MOST_IN_SIGHT = 8;

/** Markup of the field that searches the choices of the `<select>` below it. */
export const narrowingField = (selectId: string, name = 'Search…'): string =>
  html`<input type="search" data-narrows="${selectId}" autocomplete="off" dir="auto" placeholder="Search…" data-i18n-placeholder="Search…" aria-label="${name}">`;

/** Serves all such fields, whichever screen draws them. */
export function installNarrowChoices(): void {
  document.addEventListener('input', ({ target }) => {
    if (!(target instanceof HTMLInputElement) || !target.dataset.narrows) return;
    const select = document.getElementById(target.dataset.narrows);
    if (select instanceof HTMLSelectElement) narrow(select, target.value);
  });
  document.addEventListener('change', ({ target }) => {
    if (!(target instanceof HTMLSelectElement) || !target.id) return;
    const field = document.querySelector<HTMLInputElement>(`[data-narrows="${CSS.escape(target.id)}"]`);
    // The one that was found while somebody types there was chosen by us.
    if (!field || field === document.activeElement) return;
    field.value = '';
    showAll(target);
  });
}

function showAll(select: HTMLSelectElement): void {
  for (const option of select.options) option.hidden = false;
  select.removeAttribute('size');
}

/** Leaves the choices whose name holds every word, or one of whose codes holds them together. The only one is chosen. */
function narrow(select: HTMLSelectElement, typed: string): void {
  const query = normalizeSearch(typed);
  if (!query) {
    showAll(select);
    return;
  }
  const words = query.split(/\s+/);
  const code = codeText(query);
  const found: HTMLOptionElement[] = [];
  let named: HTMLOptionElement | undefined;
  for (const option of select.options) {
    const name = normalizeSearch(option.text);
    const codes = [option.value, option.dataset.codes].map(codeText);
    const fits = words.every((word) => name.includes(word)) || (code && codes.some((one) => one.includes(code)));
    option.hidden = option.value === '' || !fits;
    if (!option.hidden) found.push(option);
    if (code && codes.includes(code)) named = option;
  }
  const [only, another] = found;
  const chosen = named ?? (another ? found.find(({ selected }) => selected) : only);
  if (another && !named) select.size = Math.min(found.length, MOST_IN_SIGHT);
  else select.removeAttribute('size');
  const value = chosen?.value ?? '';
  if (select.value === value) return;
  select.value = value;
  select.dispatchEvent(new Event('change', { bubbles: true }));
}

/** Telephone numbers and barcodes are written with all sorts of gaps. */
const codeText = (text: string | undefined) => normalizeSearch(text).replace(/[\s()-]/g, '');
