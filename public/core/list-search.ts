import { normalizeSearch, searchedPhone, textFinder } from '../shared/search-text.ts';
import { element } from './element.ts';
import { say, tell } from './phrases.ts';

/** The search field of a list that doesn't stand on the page whole, where the browser's own would miss most of it. */
export interface ListSearch<Row> {
  /** Sets the rows that are searched from now on. */
  of(rows: readonly Row[], textsOf: (rows: readonly Row[]) => readonly string[]): void;
  /** The rows that hold every word. */
  find(): readonly Row[];
  end(): void;
}

export function openListSearch<Row>(frame: Element, view: { typed?: string }, changed: () => void): ListSearch<Row> {
  let rows: readonly Row[] = [];
  let readTexts: () => readonly string[] = () => [];
  let texts: readonly string[] | undefined;

  const field = element('input', {
    type: 'search',
    class: 'list-search',
    'data-list-search': '',
    dir: 'auto',
    autocomplete: 'off',
    placeholder: say('Search this list'),
    'data-i18n-placeholder': 'Search this list',
    'aria-label': say('Search this list'),
    'data-i18n-aria-label': 'Search this list',
  });
  const count = element('p', { class: 'list-found', role: 'status' });
  field.value = view.typed ?? '';
  frame.before(field, count);
  field.addEventListener('input', () => {
    view.typed = field.value;
    changed();
  });
  leadThere();

  return {
    of(list, textsOf) {
      rows = list;
      texts = undefined;
      readTexts = () => textsOf(list);
    },
    find() {
      const typed = normalizeSearch(field.value);
      if (!typed) {
        tell(count, '');
        return rows;
      }
      texts ??= readTexts();
      const [words, holdsPhone] = [typed.split(/\s+/).map(textFinder), textFinder(searchedPhone(typed))];
      const isFound = (text = '') => holdsPhone(text) || words.every((holds) => holds(text));
      const found = rows.filter((_, at) => isFound(texts?.[at]));
      tell(count, ['{found} of {count} found', { found: found.length, count: rows.length }]);
      return found;
    },
    end() {
      field.remove();
      count.remove();
      view.typed = '';
    },
  };
}

let isLeading = false;

/** Ctrl+F leads to the field in sight; pressed there again, it opens the browser's own search. */
function leadThere(): void {
  if (isLeading) return;
  isLeading = true;
  document.addEventListener('keydown', (event) => {
    // `code` names the key itself, whatever letter the keyboard has there.
    const isFind = (event.ctrlKey || event.metaKey) && !event.altKey && !event.shiftKey && event.code === 'KeyF';
    if (!isFind || event.defaultPrevented) return;
    const fields = [...document.querySelectorAll<HTMLInputElement>('[data-list-search]')];
    const field = fields.findLast((one) => one.getClientRects().length > 0 && !one.closest('[inert]'));
    if (!field || field === document.activeElement) return;
    event.preventDefault();
    field.focus();
    field.select();
  });
}
