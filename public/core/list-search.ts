import { browserPlatform } from '../platform/browser-platform.ts';
import { searchedPhone, searchedText } from '../shared/search-text.ts';
import { element } from './element.ts';
import { say, tell } from './phrases.ts';

/** The search field of a list that doesn't stand on the page whole, where the browser's own would miss most of it. */
export interface ListSearch<Row> {
  /** Sets the rows that are searched from now on. With `inSteps`, taps are answered in between. */
  of(rows: readonly Row[], textsOf: (rows: readonly Row[]) => readonly string[], inSteps?: boolean): void;
  /** The rows that hold every word. All of them until a search in steps is over: then `changed` is called. */
  find(): readonly Row[];
  end(): void;
}

/** How far it has come with what is typed. */
interface Found<Row> {
  readonly typed: string;
  readonly isFound: (text?: string) => boolean;
  readonly rows: Row[];
  searched: number;
}

/** How long a step takes. */
const SEARCH_MS = 50;
const ROWS_AT_ONCE = 200;

export function openListSearch<Row>(frame: Element, view: { typed?: string }, changed: () => void): ListSearch<Row> {
  let rows: readonly Row[] = [];
  let readTexts: (rows: readonly Row[]) => readonly string[] = () => [];
  /** The texts of the rows, as many in each as are searched at once. */
  let texts: (readonly string[])[] = [];
  let found: Found<Row> | undefined;
  let isInSteps = false;
  let stopSearching = () => {};
  const { clock, timers } = browserPlatform();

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

  /** False while it goes on. */
  function search(found: Found<Row>): boolean {
    const end = isInSteps ? clock.elapsed() + SEARCH_MS : Number.POSITIVE_INFINITY;
    for (; found.searched < rows.length; found.searched += ROWS_AT_ONCE) {
      if (clock.elapsed() > end) {
        stopSearching = timers.after(0, () => search(found) && changed());
        return false;
      }
      const next = rows.slice(found.searched, found.searched + ROWS_AT_ONCE);
      const part = found.searched / ROWS_AT_ONCE;
      texts[part] ??= readTexts(next).map(searchedText);
      found.rows.push(...next.filter((_, at) => found.isFound(texts[part]?.[at])));
    }
    return true;
  }

  return {
    of(list, textsOf, inSteps = false) {
      stopSearching();
      rows = list;
      isInSteps = inSteps;
      readTexts = textsOf;
      texts = [];
      found = undefined;
    },
    find() {
      stopSearching();
      const typed = searchedText(field.value);
      if (!typed) {
        tell(count, '');
        return rows;
      }
      if (found?.typed !== typed) {
        const [words, phone] = [typed.split(/\s+/), searchedPhone(typed)];
        const isFound = (text = '') => text.includes(phone) || words.every((word) => text.includes(word));
        found = { typed, isFound, rows: [], searched: 0 };
      }
      if (!search(found)) {
        tell(count, 'Searching…');
        return rows;
      }
      tell(count, ['{found} of {count} found', { found: found.rows.length, count: rows.length }]);
      return found.rows;
    },
    end() {
      stopSearching();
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
