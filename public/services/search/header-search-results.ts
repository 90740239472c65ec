import { element } from '../../core/element.ts';
import { normalizeSearch } from '../../shared/search-text.ts';
import type { Finding } from './header-search-find.ts';
import { SEARCH_KINDS, type SearchResultRow } from './header-search-records.ts';

interface ResultsOptions {
  /** What the ids begin with. */
  readonly prefix: string;
  choose(row: SearchResultRow): void;
  /** The entries of the menu that the text may mean. They stand below the records. */
  screens(): readonly HTMLElement[];
  /** Somebody wants the screen of that entry. */
  go(entry: HTMLElement): void;
}

/** What was found, as the list of a search field: the focus stays in the field, and its keys mark a record. */
export interface SearchResults {
  readonly panel: HTMLElement;
  readonly listId: string;
  /** `hasEnded`: nothing more comes, so without records the first screen is what was meant. */
  show(finding: Finding, hasEnded: boolean): void;
  /** Hides and empties the panel. */
  close(): void;
  /** Marks the next record or the one before. False when there are none. */
  move(by: 1 | -1): boolean;
  /** Opens the marked record, the only one, or the screen that was meant. False when there is none of these. */
  take(): boolean;
}

const MOST_SCREENS = 4;

export function createResults(field: HTMLInputElement, options: ResultsOptions): SearchResults {
  const { prefix, choose, screens, go } = options;
  const status = element('p', { role: 'status', 'aria-live': 'polite' });
  const list = element('div', { id: `${prefix}SearchOptions`, role: 'listbox', 'aria-label': 'Matching records' });
  const ways = element('nav', { class: 'search-screens', 'aria-label': 'Screens' });
  const panel = element(
    'section',
    { id: `${prefix}SearchResults`, class: 'zarlen-search-results', 'aria-label': 'Search results', hidden: '' },
    status,
    list,
    ways,
  );

  let rows: readonly SearchResultRow[] = [];
  let selected = -1;
  let hasFoundNone = false;

  function wayTo(entry: HTMLElement): HTMLElement {
    const name = (entry.querySelector('.nl') ?? entry).textContent.trim();
    const way = element('button', { type: 'button', class: 'btn' }, name);
    way.addEventListener('click', () => go(entry));
    return way;
  }

  function select(index: number): void {
    selected = index;
    for (const [at, option] of [...list.children].entries()) {
      option.classList.toggle('selected', at === index);
      option.setAttribute('aria-selected', String(at === index));
    }
    const option = list.children[index];
    if (!option) return;
    option.scrollIntoView({ block: 'nearest' });
    field.setAttribute('aria-activedescendant', option.id);
  }

  return {
    panel,
    listId: list.id,
    show({ rows: found, message, isFailure = false }, hasEnded) {
      rows = found;
      selected = -1;
      hasFoundNone = hasEnded && found.length === 0 && !isFailure;
      status.setAttribute('role', isFailure ? 'alert' : 'status');
      status.textContent = message;
      panel.hidden = false;
      field.setAttribute('aria-expanded', 'true');
      const alike = countAlike(found);
      list.replaceChildren(
        ...found.map((row, index) => {
          const isAlike = (alike.get(looksOf(row)) ?? 0) > 1;
          const option = optionOf(row, `${prefix}SearchResult${index}`, isAlike);
          option.addEventListener('click', () => choose(row));
          return option;
        }),
      );
      ways.replaceChildren(...screens().slice(0, MOST_SCREENS).map(wayTo));
    },
    close() {
      panel.hidden = true;
      hasFoundNone = false;
      field.setAttribute('aria-expanded', 'false');
      field.removeAttribute('aria-activedescendant');
      rows = [];
      selected = -1;
      list.replaceChildren();
      ways.replaceChildren();
      status.textContent = '';
    },
    move(by) {
      if (rows.length === 0) return false;
      const last = rows.length - 1;
      if (by > 0) select(selected === last ? 0 : selected + 1);
      else select(selected <= 0 ? last : selected - 1);
      return true;
    },
    take() {
      const row = rows[selected] ?? (rows.length === 1 ? rows[0] : undefined);
      const screen = hasFoundNone ? ways.querySelector('button') : null;
      if (row) choose(row);
      else screen?.click();
      return Boolean(row ?? screen);
    },
  };
}

/** Two records that look the same here are told apart by their ids. */
const looksOf = ({ kind, label, secondary }: SearchResultRow) =>
  JSON.stringify([kind, normalizeSearch(label), normalizeSearch(secondary)]);

function countAlike(rows: readonly SearchResultRow[]): Map<string, number> {
  const counts = new Map<string, number>();
  for (const row of rows) counts.set(looksOf(row), (counts.get(looksOf(row)) ?? 0) + 1);
  return counts;
}

function optionOf({ id, kind, label, secondary }: SearchResultRow, optionId: string, isAlike: boolean): HTMLElement {
  const title = SEARCH_KINDS[kind];
  const name = element('b', { dir: 'auto', 'data-no-i18n': '' }, label);
  const details = element(
    'span',
    {},
    element('span', { 'data-i18n': title }, globalThis.ZarlenI18n?.translate(title) ?? title),
  );
  if (secondary) details.append(' · ', element('bdi', { 'data-no-i18n': '' }, secondary));
  if (isAlike) {
    details.append(' · ', element('bdi', { dir: 'ltr', 'data-no-i18n': '', 'data-search-identity': '' }, id));
  }
  const attributes = { type: 'button', role: 'option', 'aria-selected': 'false', tabindex: '-1' };
  return element('button', { ...attributes, id: optionId, class: 'zarlen-search-result' }, name, details);
}
