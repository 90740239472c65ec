import { browserPlatform } from '../platform/browser-platform.ts';
import { searchedPhone, searchedText } from '../shared/search-text.ts';
import { element } from './element.ts';
import { say, tell } from './phrases.ts';

/** The search field of a list that doesn't stand on the page whole, where the browser's own would miss most of it. */
export interface ListSearch<Row> {
  /** Sets the rows that are searched from now on. With `inSteps`, taps are answered in between. `isPart`: others are on their way. */
  of(
    rows: readonly Row[],
    textsOf: (rows: readonly Row[]) => readonly string[],
    inSteps?: boolean,
    isPart?: boolean,
  ): void;
  /** The rows that hold every word. Until a search in steps is over, what stood there before: then `changed` is called. */
  find(): readonly Row[];
  end(): void;
}

interface Searched<Row> {
  readonly rows: readonly Row[];
  readonly textsOf: (rows: readonly Row[]) => readonly string[];
  /** The texts of the rows, as many in each as are searched at once. */
  readonly texts: (readonly string[])[];
  readonly isInSteps: boolean;
  readonly isPart: boolean;
}

/** How far it has come with what is typed. */
interface Found<Row> {
  readonly typed: string;
  readonly list: Searched<Row>;
  readonly isFound: (text?: string) => boolean;
  readonly rows: Row[];
  searched: number;
}

/** How long a step takes. */
const SEARCH_MS = 50;
const ROWS_AT_ONCE = 200;
/** How long it rests before it looks whether somebody has come back to the list. */
const LEFT_MS = 1_000;

export function openListSearch<Row>(frame: Element, view: { typed?: string }, changed: () => void): ListSearch<Row> {
  let latest: Searched<Row> = { rows: [], textsOf: () => [], texts: [], isInSteps: false, isPart: false };
  let running: Found<Row> | undefined;
  /** What stands there. */
  let shown: Found<Row> | undefined;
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

  function begin(typed: string): Found<Row> {
    const [words, phone] = [typed.split(/\s+/), searchedPhone(typed)];
    const isFound = (text = '') => text.includes(phone) || words.every((word) => text.includes(word));
    return { typed, list: latest, isFound, rows: [], searched: 0 };
  }

  /** False while it goes on. */
  function search(found: Found<Row>): boolean {
    const { rows, texts, textsOf, isInSteps } = found.list;
    const end = isInSteps ? clock.elapsed() + SEARCH_MS : Number.POSITIVE_INFINITY;
    for (; found.searched < rows.length; found.searched += ROWS_AT_ONCE) {
      if (clock.elapsed() > end) {
        searchOn(found);
        return false;
      }
      const next = rows.slice(found.searched, found.searched + ROWS_AT_ONCE);
      const part = found.searched / ROWS_AT_ONCE;
      texts[part] ??= textsOf(next).map(searchedText);
      found.rows.push(...next.filter((_, at) => found.isFound(texts[part]?.[at])));
    }
    return true;
  }

  /** Who has left the list for the till isn't held up there. */
  function searchOn(found: Found<Row>, wait = 0): void {
    stopSearching = timers.after(wait, () => {
      if (!field.isConnected) return;
      if (field.checkVisibility?.() === false) searchOn(found, LEFT_MS);
      else if (search(found)) changed();
    });
  }

  function find(): readonly Row[] {
    stopSearching();
    const typed = searchedText(field.value);
    if (!typed) {
      running = shown = undefined;
      tell(count, '');
      return latest.rows;
    }
    // A busy shop has other rows before a phone is through with these, so it finishes them first.
    const isOver = running === shown;
    if (running?.typed !== typed || (isOver && running.list !== latest)) running = begin(typed);
    if (search(running)) {
      shown = running;
      if (running.list !== latest) return find();
    }
    if (shown?.typed !== typed || shown.list.isPart) tell(count, 'Searching…');
    else tell(count, ['{found} of {count} found', { found: shown.rows.length, count: shown.list.rows.length }]);
    return shown?.rows ?? latest.rows;
  }

  return {
    of(rows, textsOf, isInSteps = false, isPart = false) {
      latest = { rows, textsOf, texts: [], isInSteps, isPart };
    },
    find,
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
