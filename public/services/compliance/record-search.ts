import { isRecord } from '../../../packages/shared/record.ts';
import { debounce } from '../../core/debounce.ts';
import { element } from '../../core/element.ts';
import { type Phrase, tell } from '../../core/phrases.ts';
import { reasonOf } from '../../shared/reason-of.ts';
import { readSearchResults, type SearchResultRow } from '../search/header-search-records.ts';
import { labelled, type Workspace, type WorkspaceDialog } from './workspace-dialog.ts';

const LEAST_QUERY = 2;
const LONGEST_QUERY = '120';

export interface RecordSearch {
  readonly label: Phrase;
  readonly kinds: readonly SearchResultRow['kind'][];
  readonly noneFound: string;
  /** Also finds customers and suppliers who were archived. */
  readonly withArchived?: true;
  /** What tells a found record from others of its name. */
  about(row: SearchResultRow): Node | undefined;
  /** Called with nothing as soon as somebody types: a name that stands there may be another's than the record's. */
  choose(row: SearchResultRow | undefined): void;
}

/** A field that finds one of the business's records on the server. */
export function searchField(
  workspace: Workspace,
  dialog: WorkspaceDialog,
  area: HTMLElement,
  { label, kinds, noneFound, withArchived, about, choose }: RecordSearch,
): HTMLInputElement {
  const field = labelled(
    workspace,
    area,
    label,
    element('input', { type: 'search', autocomplete: 'off', dir: 'auto', maxlength: LONGEST_QUERY }),
  );
  const results = element('div', { class: 'compliance-results', role: 'status' });
  area.append(results);
  let ticket = 0;

  const find = debounce(async (own: number) => {
    const isNewest = () => own === ticket && dialog.current();
    if (!isNewest()) return;
    tell(results, 'Searching…');
    try {
      const query = `q=${encodeURIComponent(field.value.trim())}${withArchived ? '&with_archived=true' : ''}`;
      const answer = await dialog.get(`/search?${query}`);
      if (isNewest()) show(readSearchResults(isRecord(answer) && answer.results));
    } catch (error) {
      if (isNewest()) tell(results, reasonOf(error));
    }
  });

  function show(found: readonly SearchResultRow[]): void {
    const rows = found.filter(({ kind }) => kinds.includes(kind));
    if (rows.length === 0) {
      tell(results, noneFound);
      return;
    }
    results.replaceChildren(...rows.map(offer));
  }

  function offer(row: SearchResultRow): HTMLButtonElement {
    const more = about(row);
    const button = element(
      'button',
      { type: 'button', class: 'btn' },
      ownWords(row.label),
      ...(more ? [' · ', more] : []),
    );
    button.addEventListener('click', () => {
      ticket += 1;
      field.value = row.label;
      results.replaceChildren();
      choose(row);
      field.focus();
    });
    return button;
  }

  field.addEventListener('input', () => {
    ticket += 1;
    choose(undefined);
    results.replaceChildren();
    if (field.value.trim().length >= LEAST_QUERY) find(ticket);
  });
  return field;
}

/** Words of the business's own, which are never translated. */
export const ownWords = (text: string): HTMLElement => element('bdi', { 'data-no-i18n': '' }, text);
