import type { TrustedMarkup } from '../core/markup.ts';
import { inMarkup, marksOf, type Phrase, say } from '../core/phrases.ts';
import { isNarrow } from '../core/widths.ts';
import { debounce, html, icons, safeHtml } from '../core.ts';
import { keptChoices } from './kept-choices.ts';

/** What the person asked for, by the names of the fields. Texts come trimmed. */
export type Filters = Readonly<Record<string, string>>;

/**
 * The filters above a list:
 *
 *   const toolbar = filterBar(
 *     searchField('Search bills', 'Search supplier or reference…'),
 *     filterChoice('status', 'Bill status', [['', 'All statuses'], ...BILL_STATES]),
 *   );
 *
 * The list asks the server for them by their names. One that isn't in the `filters` of the server's list narrows nothing.
 */
export const filterBar = (...fields: readonly string[]): string =>
  // `data-no-draft`: nobody is asked whether to leave a page because of its filters.
  html`<form class="toolbar" role="search" data-no-draft>${safeHtml(fields.join(''))}</form>`;

/** Those that few people need: they open below the others, and stand open while one of them is in use. */
export const moreFilters = (...fields: readonly string[]): string => foldedFilters(fields, '');

/** Days and the like above figures: there is room for both, but a phone shows the figures first. */
export const phoneFilters = (...fields: readonly string[]): string => foldedFilters(fields, isNarrow() ? '' : 'open');

const foldedFilters = (fields: readonly string[], open: '' | 'open') =>
  html`<details class="more-filters" ${safeHtml(open && 'open data-wide')}><summary class="btn">${inMarkup('More filters')}</summary><div class="toolbar">${safeHtml(fields.join(''))}</div></details>`;

/** Its name is `q`. */
export const searchField = (label: string, hint: string, typed = ''): string =>
  html`<div class="search">${safeHtml(icons.search)}<input type="search" name="q" autocomplete="off" dir="auto"
    aria-label="${label}" placeholder="${hint}" value="${typed}"></div>`;

/** The value alone, where it is a word that people read. */
type FilterOption = string | readonly [value: string, label: Phrase];

export const filterChoice = (name: string, label: string, choices: readonly FilterOption[], chosen = ''): string =>
  html`<select name="${name}" aria-label="${label}">${wordOptions(choices, chosen)}</select>`;

/** What a list of words offers, for markup. */
export function wordOptions(choices: readonly FilterOption[], chosen = ''): TrustedMarkup {
  const options = choices.map((choice) => {
    const [value, text] = typeof choice === 'string' ? [choice, choice] : choice;
    const isChosen = safeHtml(value === chosen ? 'selected' : '');
    return html`<option value="${value}" ${marksOf(text)} ${isChosen}>${say(text)}</option>`;
  });
  return safeHtml(options.join(''));
}

/** Their names are `from` and `to`. */
export const dateRange = (): string =>
  html`<span class="date-range"><input type="date" name="from" aria-label="From date">
    ${inMarkup('to')} <input type="date" name="to" aria-label="To date"></span>`;

/**
 * Calls back when the person asks for something else: at once, or after a word has been typed. Gives what reads them. They
 * begin as the person left them, so the list is read after this.
 */
export function watchFilters(toolbar: HTMLFormElement, changed: () => unknown): () => Filters {
  const { take, keep } = keptChoices(toolbar);
  for (const field of toolbar.querySelectorAll<HTMLInputElement | HTMLSelectElement>('[name]')) {
    const { name, value } = field;
    const left = take(name) ?? value;
    field.value = left;
    // The kept choice is no longer in the list.
    if (field.value !== left) field.value = value;
    const fold = field.closest('details');
    if (fold && field.value !== unusedValue(field)) fold.open = true;
  }

  const filters = () =>
    Object.fromEntries([...new FormData(toolbar)].map(([name, value]) => [name, String(value).trim()]));
  const note = () => {
    const now = filters();
    for (const [name, value] of Object.entries(now)) keep(name, value);
    return JSON.stringify(now);
  };
  let asked = note();
  const ask = () => {
    const now = note();
    if (now === asked) return;
    asked = now;
    changed();
  };

  toolbar.addEventListener('input', debounce(ask));
  toolbar.addEventListener('change', ask);
  toolbar.addEventListener('submit', (event) => {
    event.preventDefault();
    ask();
  });
  return filters;
}

const unusedValue = (field: HTMLInputElement | HTMLSelectElement) =>
  field instanceof HTMLSelectElement ? field.options[0]?.value : '';
