/*
 * Gives a text field a panel of search results and handles its typing, keys and focus. Typing goes
 * through `queue`, which waits, then `run`, which asks the server or this device, then `paint`,
 * which fills the panel and places it. `hide` aborts the current search, so a new one begins by
 * hiding the old and making a fresh controller. The painted rows, the marked index and the
 * business they belong to are shared by these steps, and a choice is refused once that business is
 * no longer the open one.
 */
import { isRecord } from '../../../packages/shared/record.ts';
import { element } from '../../core/element.ts';
import { listen } from '../../shared/events.ts';
import { onRelease } from '../../shared/release-events.ts';
import { normalizeSearch } from '../../shared/search-text.ts';
import { placeBeside } from './header-search-place.ts';
import {
  MAX_QUERY,
  MIN_QUERY,
  readSearchAnswer,
  readSearchResults,
  SEARCH_KINDS,
  type SearchResultRow,
} from './header-search-records.ts';

export {
  cachedSearchResults,
  localSearchKinds,
  readSearchResults,
  type SearchGroup,
  type SearchKind,
  type SearchResultRow,
} from './header-search-records.ts';

export { canShowRecord, type Field, openSearchRecord } from './search-record.ts';
export { normalizeSearch };

export interface HeaderSearchOptions {
  /**
   * A rejection with status 401, 403 or 404 asks for a new sign-in; other failures, except a
   * cancellation, lead to the local search.
   */
  get(path: string, options: { signal: AbortSignal }): Promise<unknown>;
  /** The business that is open; always the same object for the same business. */
  context(): object | null | undefined;
  /** Searches the records of this device for a folded text. */
  local(query: string): unknown;
  /**
   * Called with the chosen row after the results are hidden; the text stays in the field.
   */
  open(row: SearchResultRow): void;
  /** The entries of the menu that the text may mean. They stand below the records. */
  screens?(text: string): readonly HTMLElement[];
  /** What can't be opened isn't offered. */
  canOpen?(row: SearchResultRow): boolean;
  /**
   * True keeps the id that the field already has; otherwise it is replaced.
   */
  preserveInputId?: boolean;
  /** Where the results are drawn. */
  container?: Element;
  /** What the ids of the results begin with. */
  prefix?: string;
}

export interface HeaderSearch {
  /** Empties the field. */
  reset(): void;
  /** Closes the results and keeps the text. */
  hide(): void;
}

/** What is painted below the field: the records found, and a line about them. */
interface Finding {
  /**
   * An empty list also goes with the lines shown while waiting or searching, so it doesn't by
   * itself mean that nothing was found.
   */
  rows: SearchResultRow[];
  message: string;
  /**
   * Makes the line an alert for screen readers, and keeps Enter from taking an empty list as a
   * reason to open a screen.
   */
  isFailure?: boolean;
}

/**
 * Each input starts the wait anew: keys at 0, 100 and 200 ms lead to one search, at 420 ms.
 */
const PAUSE_MS = 220;
const MOST_SCREENS = 4;
const ACCESS_CHANGED: readonly unknown[] = [401, 403, 404];

/** Makes a field of the top bar find the business's records: on the server, or on this device when that can't answer. */
export function mountHeaderSearch(field: HTMLInputElement, options: HeaderSearchOptions): HeaderSearch {
  const { get, context, local, open, canOpen = () => true, preserveInputId = false, prefix = 'zarlen' } = options;
  const { screens = () => [] } = options;
  const container = options.container ?? document.getElementById('zarlenRoot') ?? document.body;
  const bar = field.closest<HTMLElement>('.search') ?? field;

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
  const clear = element(
    'button',
    { type: 'button', class: 'zarlen-search-clear', 'aria-label': 'Clear search', hidden: '' },
    '×',
  );

  /** Aborts when the results are closed; whatever still arrives for them is dropped. */
  let search = new AbortController();
  // Same order as the options in the list, so one index serves for both. A `selected` of -1 means
  // that none is marked.
  let rows: readonly SearchResultRow[] = [];
  let selected = -1;
  /** The search has ended, and no record is called so. */
  let hasFoundNone = false;
  // The business for which the panel was painted. It is compared by identity when a record or
  // screen is chosen.
  let owner: object | null | undefined;

  // The field's attributes name the list and its dressing toggles the clear button, so both have
  // to exist by now.
  dressField();
  container.append(panel);
  field.after(clear);
  listenToField();
  listenToPage();
  return { reset, hide };

  function dressField(): void {
    if (!preserveInputId) field.id = 'zarlenHeaderSearch';
    field.type = 'search';
    field.maxLength = MAX_QUERY;
    field.autocomplete = 'off';
    field.dir = 'auto';
    const names = { role: 'combobox', 'aria-autocomplete': 'list', 'aria-label': 'Search records' };
    for (const [name, value] of Object.entries({ ...names, 'aria-controls': list.id, 'aria-expanded': 'false' })) {
      field.setAttribute(name, value);
    }
    bar.dataset.noVoice = '';
    showText(false);
  }

  function listenToField(): void {
    // What is typed first takes the place of the last search, also where the field has got the focus back from a dialog.
    let isLast = false;
    field.addEventListener('input', () => {
      isLast = false;
      showText(true);
      queue();
    });
    // The mouseup of the click that gave the focus would undo the selection made on focus, so it
    // is suppressed once; a second click places the cursor as usual.
    field.addEventListener('mouseup', (event) => {
      if (isLast) event.preventDefault();
      isLast = false;
    });
    // Closing emptied the list but kept the text, so coming back searches again at once, without
    // the pause.
    field.addEventListener('focus', () => {
      isLast = true;
      field.select();
      showText(false);
      if (normalizeSearch(field.value).length >= MIN_QUERY) void run();
    });
    // Browsers that fire this event do so for their own clear control and also for Enter, hence
    // the look at the value.
    field.addEventListener('search', () => {
      if (!field.value) reset();
    });
    field.addEventListener('keydown', press);
    clear.addEventListener('click', () => {
      reset();
      field.focus();
    });
    // Focus that moves within the bar, as to the clear button, leaves its look alone.
    bar.addEventListener('focusout', ({ relatedTarget }) => {
      if (!(relatedTarget instanceof Node && bar.contains(relatedTarget))) showText(false);
    });
  }

  function listenToPage(): void {
    // A record may lead on to a form, which the results must not cover.
    for (const event of ['pointerdown', 'focusin']) {
      document.addEventListener(event, ({ target }) => {
        if (target instanceof Node && !panel.contains(target) && !bar.contains(target)) hide();
      });
    }
    // Empties the text too, whereas the page events below keep it.
    onRelease(window, 'identity', reset);
    for (const event of ['zarlen:route-change', 'hashchange', 'pagehide', 'zarlen:voice-open'] as const) {
      listen(window, event, () => {
        hide();
        showText(false);
      });
    }
    for (const event of ['online', 'offline'] as const) {
      // An open panel is searched anew, so that its rows and its line fit the connection; a closed
      // one stays closed.
      listen(window, event, () => {
        if (!panel.hidden) void run();
      });
    }
    listen(window, 'visibilitychange', () => {
      if (document.visibilityState === 'hidden') hide();
    });
    window.addEventListener('resize', place);
    for (const event of ['resize', 'scroll']) visualViewport?.addEventListener(event, place);
  }

  /** Makes room for the text: the clear button only beside one, and no microphone while somebody types. */
  function showText(isTyping: boolean): void {
    const hasText = field.value !== '';
    clear.hidden = !hasText;
    bar.classList.toggle('has-query', hasText);
    bar.classList.toggle('is-typing', isTyping && hasText);
  }

  function hide(): void {
    // Comes before the check for a hidden panel: an offline search paints nothing until it has
    // ended, and must be stopped all the same.
    search.abort();
    // Every tap on the page asks for it. To hide it again would count as a change of the page.
    if (panel.hidden) return;
    panel.hidden = true;
    hasFoundNone = false;
    field.setAttribute('aria-expanded', 'false');
    field.removeAttribute('aria-activedescendant');
    rows = [];
    selected = -1;
    list.replaceChildren();
    ways.replaceChildren();
    status.textContent = '';
  }

  // Setting the value from code fires no input event, so the clear button and the classes are
  // brought up to date here.
  function reset(): void {
    hide();
    field.value = '';
    owner = undefined;
    showText(false);
  }

  function queue(): void {
    // Stops the pause or request of the text before this one, also when the new text is too short
    // to search.
    hide();
    if (normalizeSearch(field.value).length < MIN_QUERY) return;
    // Set before painting, because the screens offered during the wait can already be chosen and
    // compare against it.
    owner = context();
    paint({ rows: [], message: 'Waiting to search…' });
    search = new AbortController();
    const pause = setTimeout(run, PAUSE_MS);
    // Without this a closed panel would open again when the pause ends.
    search.signal.addEventListener('abort', () => clearTimeout(pause));
  }

  async function run(): Promise<void> {
    // Read when the search starts, not when it was queued. `hide` leaves the field's value alone.
    const query = normalizeSearch(field.value);
    hide();
    if (query.length < MIN_QUERY || !field.isConnected) return;
    // `maxLength` limits what is typed, not what code writes into the field, so the length is
    // checked here as well.
    if (query.length > MAX_QUERY) {
      paint({ rows: [], message: 'Search supports at most 120 characters.', isFailure: true });
      return;
    }
    // Kept in a local variable for the comparison after the wait, because a later search may
    // change `owner` meanwhile.
    const asked = context();
    owner = asked;
    if (!asked) {
      paint({ rows: [], message: 'Sign in to search this business.' });
      return;
    }
    // The earlier controller was aborted by `hide` above, and an aborted signal can't be used
    // again.
    search = new AbortController();
    const { signal } = search;
    if (navigator.onLine) paint({ rows: [], message: 'Searching online…' });
    // On a small phone the keyboard may leave no room for results.
    if (signal.aborted) return;
    const finding = navigator.onLine ? await findOnline(query, signal) : await findOffline(query);
    // Much can change during the wait: the panel closed, another search begun, another business
    // opened, or the field or panel taken out of the page. In each case the finding is dropped.
    if (signal.aborted || context() !== asked || !field.isConnected || !panel.isConnected) return;
    paint(finding);
    // Has to follow `paint`, which sets it to false. So an empty list that only says "Searching
    // online…" never lets Enter open a screen.
    hasFoundNone = finding.rows.length === 0 && !finding.isFailure;
  }

  async function findOnline(query: string, signal: AbortSignal): Promise<Finding> {
    try {
      const answer = await get(`/search?q=${encodeURIComponent(query)}`, { signal });
      // The throw lands in the catch below and so ends in the local search, like an answer with
      // invalid rows.
      if (!isRecord(answer) || answer.source !== 'online') throw new Error('Online search source is unconfirmed');
      const found = readSearchAnswer(answer).filter(canOpen);
      return { rows: found, message: found.length > 0 ? 'Online results' : 'No matching online records.' };
    } catch (error) {
      // A value that isn't an object is read as an empty one, which matches neither case below and
      // goes on to the local search.
      const { status: code, name, code: reason } = (error instanceof Object ? error : {}) as Record<string, unknown>;
      // These answers show no local records, since they may mean that the access to them has
      // changed.
      if (ACCESS_CHANGED.includes(code)) {
        const message = 'Sign in again to search.';
        return { rows: [], message, isFailure: true };
      }
      // A cancellation is no failure: it is told politely and starts no local search.
      if (name === 'AbortError' || reason === 'REQUEST_CANCELLED') {
        return { rows: [], message: 'Search canceled. Edit the search to retry.' };
      }
      return findInstead(query);
    }
  }

  /** The server gave no answer that can be used. */
  async function findInstead(query: string): Promise<Finding> {
    const found = await findLocal(query);
    if (!found) {
      return { rows: [], message: 'Nothing can be searched now. Connect and try again.', isFailure: true };
    }
    const what = found.length > 0 ? 'Showing local records; may be outdated.' : 'No local results available.';
    return { rows: found, message: `Online search failed. ${what} Retry by editing the search.`, isFailure: true };
  }

  // The same local search as after a failed request, but finding nothing, or old records, counts
  // as no failure here.
  async function findOffline(query: string): Promise<Finding> {
    const found = await findLocal(query);
    if (!found) {
      return { rows: [], message: 'Nothing can be searched offline now. Connect and try again.', isFailure: true };
    }
    if (found.length > 0) return { rows: found, message: 'Offline · local records on this device; may be outdated.' };
    return { rows: [], message: 'Offline: nothing found on this device.' };
  }

  /** Nothing when this device can't be searched. */
  async function findLocal(query: string): Promise<SearchResultRow[] | undefined> {
    try {
      // Awaiting takes a plain value as well as a promise, and a throw from either the search or
      // the check of its rows ends in the catch.
      return readSearchResults(await local(query), 'local');
    } catch {
      return undefined;
    }
  }

  // Replaces the whole content of the panel, for progress lines as well as for findings, and drops
  // the mark with it.
  function paint({ rows: found, message, isFailure = false }: Finding): void {
    rows = found;
    selected = -1;
    hasFoundNone = false;
    status.setAttribute('role', isFailure ? 'alert' : 'status');
    status.textContent = message;
    panel.hidden = false;
    field.setAttribute('aria-expanded', 'true');
    // Two customers with the same name and no phone number share one key with a count of 2, so
    // both options show their ids; a count of 1 shows none.
    const alike = countAlike(found);
    list.replaceChildren(
      ...found.map((row, index) => {
        const isAlike = (alike.get(looksOf(row)) ?? 0) > 1;
        const option = optionOf(row, `${prefix}SearchResult${index}`, isAlike);
        option.addEventListener('click', () => choose(index));
        return option;
      }),
    );
    // The screens are given the text as typed, not the folded query, and are offered even while
    // the search still runs.
    ways.replaceChildren(...screens(field.value).slice(0, MOST_SCREENS).map(wayTo));
    // Last, since the panel must be visible to be placed. Where there is no room this hides it
    // again and aborts the search.
    place();
  }

  function wayTo(entry: HTMLElement): HTMLElement {
    // The label inside the entry is preferred, so that other text in it, where there is any, stays
    // out of the button.
    const name = (entry.querySelector('.nl') ?? entry).textContent.trim();
    const way = element('button', { type: 'button', class: 'btn' }, name);
    way.addEventListener('click', () => {
      // The business may have changed since the button was painted; the click then does nothing.
      if (context() !== owner) return;
      reset();
      entry.click();
    });
    return way;
  }

  function place(): void {
    // Runs on each resize and scroll of the visible area, so a keyboard that leaves too little
    // height closes the results.
    if (!panel.hidden && !placeBeside(bar, panel)) hide();
  }

  function press(event: KeyboardEvent): void {
    const { key } = event;
    // The default action isn't prevented, so Tab still moves the focus on.
    if (key === 'Escape' || key === 'Tab') {
      hide();
    } else if ((key === 'ArrowDown' || key === 'ArrowUp') && rows.length > 0) {
      event.preventDefault();
      const last = rows.length - 1;
      // Wraps at both ends. With three rows ArrowDown goes from -1 to 0, 1, 2 and back to 0, and
      // ArrowUp goes from -1 or 0 to 2.
      if (key === 'ArrowDown') select(selected === last ? 0 : selected + 1);
      else select(selected <= 0 ? last : selected - 1);
    } else if (key === 'Enter' && !event.isComposing) {
      event.preventDefault();
      // Enter takes the marked row, else the only one, else the first screen once the search has
      // ended without records. With none of these it searches at once, which also cuts short a
      // running pause.
      const only = rows.length === 1 ? 0 : -1;
      const index = selected >= 0 ? selected : only;
      const screen = hasFoundNone ? ways.querySelector('button') : null;
      if (index >= 0) choose(index);
      else if (screen) screen.click();
      else void run();
    }
  }

  // The focus stays in the field; `aria-activedescendant` tells a screen reader which option is
  // marked.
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

  function choose(index: number): void {
    // Read before `hide`, which empties the rows.
    const row = rows[index];
    if (!row || panel.hidden || context() !== owner) return;
    hide();
    showText(false);
    // A dialog gives the focus back to the field.
    open(row);
    // Done only where the focus is still in the field, so focus that `open` has moved elsewhere
    // stays there. Once blurred, the field searches again on its next focus.
    if (document.activeElement === field) field.blur();
  }
}

/** Two records that look the same here are told apart by their ids. */
const looksOf = ({ kind, label, secondary }: SearchResultRow) =>
  JSON.stringify([kind, normalizeSearch(label), normalizeSearch(secondary)]);

/**
 * Counts by what the user sees, kind, label and secondary text after folding, so differences that
 * folding removes still count as alike.
 */
function countAlike(rows: readonly SearchResultRow[]): Map<string, number> {
  const counts = new Map<string, number>();
  for (const row of rows) counts.set(looksOf(row), (counts.get(looksOf(row)) ?? 0) + 1);
  return counts;
}

/**
 * Builds the option without a listener; `paint` adds the click, because only there the row's index
 * is known.
 */
function optionOf({ id, kind, label, secondary }: SearchResultRow, optionId: string, isAlike: boolean): HTMLElement {
  const title = SEARCH_KINDS[kind];
  const name = element('b', { dir: 'auto', 'data-no-i18n': '' }, label);
  const details = element(
    'span',
    {},
    element('span', { 'data-i18n': title }, globalThis.ZarlenI18n?.translate(title) ?? title),
  );
  // Null and an empty text are both left out, and the separator with them.
  if (secondary) details.append(' · ', element('bdi', { 'data-no-i18n': '' }, secondary));
  if (isAlike)
    details.append(' · ', element('bdi', { dir: 'ltr', 'data-no-i18n': '', 'data-search-identity': '' }, id));
  // The tabindex keeps the options out of the Tab order; they are reached with the arrow keys or a
  // pointer.
  const attributes = { type: 'button', role: 'option', 'aria-selected': 'false', tabindex: '-1' };
  return element('button', { ...attributes, id: optionId, class: 'zarlen-search-result' }, name, details);
}
