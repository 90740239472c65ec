import { browserPlatform } from '../platform/browser-platform.ts';
import { listen } from '../shared/events.ts';
import { onRelease } from '../shared/release-events.ts';
import { normalizeSearch } from '../shared/search-text.ts';
import { dressSearchBar } from './search/header-search-bar.ts';
import { type Finding, findRecords } from './search/header-search-find.ts';
import { placeBeside } from './search/header-search-place.ts';
import { MAX_QUERY, MIN_QUERY, type SearchResultRow } from './search/header-search-records.ts';
import { createResults } from './search/header-search-results.ts';
import { helpFor } from './settings/help-link.ts';

export {
  cachedSearchResults,
  localSearchKinds,
  readSearchResults,
  type SearchGroup,
  type SearchKind,
  type SearchResultRow,
} from './search/header-search-records.ts';

export { canShowRecord, type Field, openSearchRecord } from './search/search-record.ts';
export { normalizeSearch };

export interface HeaderSearchOptions {
  get(path: string, options: { signal: AbortSignal }): Promise<unknown>;
  /** The business that is open; always the same object for the same business. */
  context(): object | null | undefined;
  /** Searches the records of this device for a folded text. */
  local(query: string): unknown;
  open(row: SearchResultRow): void;
  /** The entries of the menu that the text may mean. They stand below the records. */
  screens?(text: string): readonly HTMLElement[];
  /** What can't be opened isn't offered. */
  canOpen?(row: SearchResultRow): boolean;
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

const PAUSE_MS = 220;

/** Makes a field of the top bar find the business's records: on the server, or on this device when that can't answer. */
export function mountHeaderSearch(field: HTMLInputElement, options: HeaderSearchOptions): HeaderSearch {
  const { get, context, local, open, canOpen = () => true, preserveInputId = false, prefix = 'zarlen' } = options;
  const { screens = () => [] } = options;
  const container = options.container ?? document.getElementById('zarlenRoot') ?? document.body;
  const bar = field.closest<HTMLElement>('.search') ?? field;

  const ways = () => [...helpFor(field.value), ...screens(field.value)];
  const results = createResults(field, { prefix, choose, go, screens: ways });
  const { panel } = results;
  const { clear, showText } = dressSearchBar(bar, field, results.listId);

  /** Aborts when the results are closed; whatever still arrives for them is dropped. */
  let search = new AbortController();
  let owner: object | null | undefined;

  if (!preserveInputId) field.id = 'zarlenHeaderSearch';
  container.append(panel);
  field.after(clear);
  listenToField();
  listenToPage();
  return { reset, hide };

  function listenToField(): void {
    // What is typed first takes the place of the last search, also where the field has got the focus back from a dialog.
    let isLast = false;
    field.addEventListener('input', () => {
      isLast = false;
      showText(true);
      queue();
    });
    field.addEventListener('mouseup', (event) => {
      if (isLast) event.preventDefault();
      isLast = false;
    });
    field.addEventListener('focus', () => {
      isLast = true;
      field.select();
      showText(false);
      if (normalizeSearch(field.value).length >= MIN_QUERY) void run();
    });
    field.addEventListener('search', () => {
      if (!field.value) reset();
    });
    field.addEventListener('keydown', press);
    clear.addEventListener('click', () => {
      reset();
      field.focus();
    });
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
    onRelease(window, 'identity', reset);
    for (const event of ['zarlen:route-change', 'hashchange', 'pagehide', 'zarlen:voice-open'] as const) {
      listen(window, event, () => {
        hide();
        showText(false);
      });
    }
    for (const event of ['online', 'offline'] as const) {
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

  function hide(): void {
    search.abort();
    // Every tap on the page asks for it. To hide it again would count as a change of the page.
    if (panel.hidden) return;
    results.close();
  }

  function reset(): void {
    hide();
    field.value = '';
    owner = undefined;
    showText(false);
  }

  function queue(): void {
    hide();
    if (normalizeSearch(field.value).length < MIN_QUERY) return;
    owner = context();
    paint({ rows: [], message: 'Waiting to search…' });
    search = new AbortController();
    const pause = setTimeout(run, PAUSE_MS);
    search.signal.addEventListener('abort', () => clearTimeout(pause));
  }

  async function run(): Promise<void> {
    const query = normalizeSearch(field.value);
    hide();
    if (query.length < MIN_QUERY || !field.isConnected) return;
    if (query.length > MAX_QUERY) {
      paint({ rows: [], message: 'Search supports at most 120 characters.', isFailure: true });
      return;
    }
    const asked = context();
    owner = asked;
    if (!asked) {
      paint({ rows: [], message: 'Sign in to search this business.' });
      return;
    }
    search = new AbortController();
    const { signal } = search;
    if (browserPlatform().network.online()) paint({ rows: [], message: 'Searching online…' });
    // On a small phone the keyboard may leave no room for results.
    if (signal.aborted) return;
    const finding = await findRecords(query, signal, { get, local, canOpen });
    if (signal.aborted || context() !== asked || !field.isConnected || !panel.isConnected) return;
    paint(finding, true);
  }

  function paint(finding: Finding, hasEnded = false): void {
    results.show(finding, hasEnded);
    place();
  }

  function place(): void {
    if (!panel.hidden && !placeBeside(bar, panel)) hide();
  }

  function press(event: KeyboardEvent): void {
    const { key } = event;
    if (key === 'Escape' || key === 'Tab') {
      hide();
    } else if ((key === 'ArrowDown' || key === 'ArrowUp') && results.move(key === 'ArrowDown' ? 1 : -1)) {
      event.preventDefault();
    } else if (key === 'Enter' && !event.isComposing) {
      event.preventDefault();
      if (!results.take()) void run();
    }
  }

  function choose(row: SearchResultRow): void {
    if (panel.hidden || context() !== owner) return;
    hide();
    showText(false);
    // A dialog gives the focus back to the field.
    open(row);
    if (document.activeElement === field) field.blur();
  }

  function go(entry: HTMLElement): void {
    if (context() !== owner) return;
    reset();
    entry.click();
  }
}
