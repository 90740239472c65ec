/*
 * Mounts the top bar's search box and decides where a found row is shown: on a party's page, as a
 * few fields held on the device, or on the server's screen. A chosen row goes to openRecord, which
 * hands it to the navigation when the device doesn't answer for it. The navigation is given show
 * and home as callbacks. Both can set the shared record before they change page, and
 * selectedRecord turns that into the description of the page to draw. Without a search box neither
 * the search nor its navigation is installed.
 */
import { element } from '../../../core/element.ts';
import { fmt, withCode } from '../../../core/fmt.ts';
import { say } from '../../../core/phrases.ts';
import { reachesServer } from '../../../services/api/network-manager.ts';
import { markSection } from '../../../services/frame/shell-navigation.ts';
import type { Field } from '../../../services/header-search.ts';
import type { SearchGroup, SearchKind, SearchResultRow } from '../../../services/search/header-search-records.ts';
import { searchDestination } from '../../../services/search-destination.ts';
import { documentMoney } from '../../../services/values/shell-document-money.ts';
import { listen } from '../../../shared/events.ts';
import type { ModulePage } from '../../../shared/module-page.ts';
import { businessOwner } from '../../../shared/owner-snapshot.ts';
import { MODULE_PAGES } from '../../../shared/pages.ts';
import { reasonOf } from '../../../shared/reason-of.ts';
import type { SearchDestination, UnreadableDestination } from '../../../shared/search-navigation.ts';
import type { StoredDecimal } from '../../../shared/shell-records.ts';
import type { Shell } from '../context.ts';

/** The search box of the top bar, and the page that shows a record from it. */
export interface SearchFunctions {
  /** The screen of the record that a search or an address opened. */
  selectedRecord(): ModulePage | null;
  /**
   * Routing calls this when it opens a page other than the record's own, so selectedRecord gives
   * null until show or home sets a record again.
   */
  forgetSelectedRecord(): void;
  /** Shows a record on its screen; without one, by itself. */
  openRecord(row: SearchResultRow): Promise<void>;
}

declare module '../context.ts' {
  interface ShellFunctions extends SearchFunctions {}
}

/**
 * A null path marks the unreadable kind, which carries an error to show in place of a screen.
 */
type Destination = SearchDestination | UnreadableDestination;

const RECORD_PAGE = 'selectedrecord';
/**
 * Kinds whose rows need the device's documents loaded before openRecord can answer from them.
 */
const DOCUMENTS: ReadonlySet<SearchKind> = new Set(['sales', 'invoices', 'purchases', 'bills']);
const CANNOT_OPEN = 'This record cannot be opened from here.';

export function installSearch(shell: Shell): SearchFunctions {
  const { $, D, S } = shell;
  const field =
    $<HTMLInputElement>('.topbar .search input') ??
    $<HTMLInputElement>('header .search input') ??
    $<HTMLInputElement>('.search input');
  // Handed over through a function, so a hash that changes while the search code is still loading
  // is the one the navigation reads.
  let linked = location.hash;
  // A link that is followed while the page still starts. The session begins with an address of its own.
  listen(shell.platform.page, 'hashchange', () => (linked = location.hash));
  let record: Destination | null = null;

  const identity = () => globalThis.ZarlenTenantSession?.context() ?? null;
  const generation = () => globalThis.ZarlenTenantSession?.generation() ?? 0;
  // Being async, it gives a promise even without an uploader; that promise then holds undefined.
  const get = async (path: string, options: { signal: AbortSignal }) => globalThis.ZarlenUploader?.get(path, options);
  const isShellPage = (id: string) => $(`#p-${id}`) !== null;

  // Loaded on first use; later calls get the same module from the import cache.
  const searchUnits = () => import('../../../services/header-search.ts');

  // Catches its own failures, so the caller can drop the promise and the rest of the shell starts
  // without search.
  async function install(search: HTMLInputElement): Promise<void> {
    try {
      const { mountHeaderSearch, cachedSearchResults, canShowRecord } = await searchUnits();
      const navigation = shell.callIfThere('installSearchNavigation', {
        context: identity,
        generation,
        authenticated: () => (S.authed || S.offlineSession) && !shell.bookLocked(),
        searchInput: () => field,
        show,
        home,
        linked: () => linked,
      });
      // The page may have changed during the import, so the one on screen now is reported.
      navigation?.navigate(shell.shownPage() ?? 'dashboard');
      mountHeaderSearch(search, {
        get,
        context: identity,
        // The session and the figures are checked after the wait for the documents, because either
        // may have changed by then. Not ready means no results, not an error.
        async local(query) {
          if (!(await shell.documentsForTap())) return [];
          const isOpen = (S.authed || S.offlineSession) && shell.canonicalFiguresReady();
          const { items, customers, suppliers, invoices, bills } = D;
          const groups = Object.entries({ products: items, customers, suppliers, invoices, bills });
          const found = isOpen ? cachedSearchResults(query, groups as SearchGroup[], identity()?.role) : [];
          return found.map(withOwnKind);
        },
        screens: (text) => globalThis.ZarlenWorkspaceUI?.find(text) ?? [],
        canOpen: (row) => hasScreen(row) || canShowRecord(row.kind),
        open: openRecord,
      });
    } catch (error) {
      console.warn('[search] did not start:', reasonOf(error, String(error)));
      const sentence = 'Search unavailable; reload to retry';
      // The untranslated sentence is kept as the key, while the placeholder and the label get the
      // translated one.
      search.dataset.i18nPlaceholder = sentence;
      search.placeholder = shell.syncWord(sentence);
      search.setAttribute('aria-label', shell.syncWord(sentence));
    }
  }
  if (field) void install(field);

  /** The shell lists sales among the invoices and purchases among the bills, but each has a screen of its own. */
  function withOwnKind(row: SearchResultRow): SearchResultRow {
    // An invoice row whose stored document has res 'sale' becomes a copy with kind 'sales'. A row
    // without a matching document keeps its kind.
    const { id, kind } = row;
    const isIt = ({ uid }: { uid?: string }) => uid === id;
    if (kind === 'invoices' && D.invoices.find(isIt)?.res === 'sale') return { ...row, kind: 'sales' };
    if (kind === 'bills' && D.bills.find(isIt)?.res === 'purchase') return { ...row, kind: 'purchases' };
    return row;
  }

  // A missing button becomes an empty list and drops out: undefined and one button give a list of
  // one.
  const actionsOf = (row: SearchResultRow) => [printOf(row), returnOf(row)].flatMap((button) => button ?? []);

  /** A customer asks for the receipt again. */
  function printOf({ id, kind, source }: SearchResultRow): HTMLButtonElement | undefined {
    // A sale that the device doesn't hold still gets the button, since an unknown state isn't
    // 'void'.
    if (kind !== 'sales' || source === 'local' || shell.invByUid(id)?.st === 'void') return undefined;
    const text = 'Print receipt';
    const button = element('button', { type: 'button', class: 'btn', 'data-i18n': text }, say(text));
    button.addEventListener('click', () => void print(id));
    return button;
  }

  async function print(id: string): Promise<void> {
    // Taken before the first wait, so a change of business while the paper is prepared is noticed
    // at each later check.
    const owner = businessOwner();
    const place = {
      active: () => owner.holds(),
      assertActive() {
        if (!owner.holds()) throw new Error('Business changed during export');
      },
      get: async (path: string) => globalThis.ZarlenUploader?.get(path),
    };
    try {
      const { savedSalePapers } = await import('../../../services/papers/saved-sale-papers.ts');
      await savedSalePapers(place, { id, noun: 'receipt' }).print('thermal');
    } catch (error) {
      // The failure belongs to a business that is no longer open, so nothing is said about it.
      if (!owner.holds()) return;
      shell.toast(['Receipt unavailable: {reason}', { reason: reasonOf(error, say('it could not be prepared')) }]);
    }
  }

  /** Goods come back to the sale that they were sold with. */
  function returnOf({ id, label }: SearchResultRow): HTMLButtonElement | undefined {
    // Needs the sale on the device, with at least one entry in either of its two line lists. The
    // button gets no listener here; its data attributes name the sale.
    const sale = shell.invByUid(id);
    const hasGoods = sale && [sale.ln, sale.sln].some((lines) => lines?.length);
    if (!hasGoods || sale.st === 'void' || !shell.mayReturn()) return undefined;
    const text = 'Return goods';
    const marks = { 'data-return': label, 'data-return-uid': id, 'data-i18n': text };
    return element('button', { type: 'button', class: 'btn', ...marks }, say(text));
  }

  // A missing uploader counts as not connected, because only a plain true passes.
  const isConnected = () =>
    S.online && reachesServer(shell.platform) && globalThis.ZarlenUploader?.isAuthenticated() === true;

  /** What the device itself has of a record whose screen is the server's: the page of a party, or a few fields. */
  function knownHere({ kind, id }: SearchResultRow): { party?: string; fields?: Field[] } | undefined {
    const isIt = ({ uid }: { uid?: string }) => uid === id;
    if (kind === 'customers' || kind === 'suppliers') {
      const party = shell.dailyParties(kind === 'suppliers').find((one) => isIt(one.party))?.key;
      return party ? { party } : undefined;
    }
    if (kind === 'products') {
      const item = D.items.find(isIt);
      return item && { fields: fieldsOf({ Code: item.c, Price: amountOf(shell.toMinor(item.p)), 'On hand': item.s }) };
    }
    // Invoices are looked through before bills, so an invoice wins if both hold the id.
    const document = D.invoices.find(isIt) ?? D.bills.find(isIt);
    if (!document) return undefined;
    const { party, dt, amt, amtm } = document;
    // An amtm that is missing or zero is worked out from amt instead. Both are in minor units by
    // the time they reach amountOf.
    const total = amountOf(amtm || shell.toMinor(amt));
    return { fields: fieldsOf({ Date: dt && fmt.date(dt), Party: party, Total: total }) };
  }

  // A null amount becomes undefined, which fieldsOf leaves out.
  const amountOf = (minor: number | string | null) =>
    minor === null ? undefined : withCode(S.cur, documentMoney.amount(shell.majorOf(minor)));

  // Anything but a plain false counts as a screen, so a shell without hasRoute doesn't lose its
  // rows.
  const hasScreen = (row: object) => shell.callIfThere('hasRoute', searchDestination(row).path) !== false;

  async function openRecord(row: SearchResultRow): Promise<void> {
    try {
      // Documents are waited for unless the server can show the row. An invoice opened offline
      // waits here; a product doesn't.
      const isAskedHere = DOCUMENTS.has(row.kind) && !(isConnected() && hasScreen(row));
      if (isAskedHere && !(await shell.documentsForTap())) return;
      // Asked afresh after the wait. While connected nothing local is looked up, so a row with a
      // server screen goes on to the navigation.
      const known = isConnected() ? undefined : knownHere(row);
      if (known?.party) {
        shell.openParty(known.party);
        return;
      }
      if (known || !hasScreen(row)) {
        const { openSearchRecord } = await searchUnits();
        // Marked as local, the row gets no receipt button, since printOf refuses that source.
        const shown = known ? { ...row, source: 'local' as const } : row;
        const fields = known?.fields ?? [];
        openSearchRecord(shown, { get, context: identity, generation, actions: actionsOf(shown), known: fields });
        return;
      }
      const navigation = globalThis.DodevaVearchNavigation;
      if (!navigation) throw new Error(CANNOT_OPEN);
      navigation.open(row);
    } catch (error) {
      shell.toast(reasonOf(error, CANNOT_OPEN));
    }
  }

  function home(page: string | null, hash = ''): void {
    shell.closeSheets();
    // Splits at the first question mark and keeps the rest whole: '#/a?x=1?y' gives path '/a' and
    // query 'x=1?y'.
    const [path = '', query = ''] = hash.replace(/^#/, '').split(/\?(.*)/s);
    // Staff sell on a page of the server, and begin there. Who keeps the books has both on the device.
    const named = page ?? /^\/(pos|dashboard)$/.exec(path)?.[1] ?? /^\/workspace\/([a-z]+)$/.exec(path)?.[1];
    // An own-property test, so a path such as 'constructor' isn't taken for a route.
    const isRoute = Object.hasOwn(globalThis.ZarlenModules?.routes ?? {}, path);
    if (page || (named && isShellPage(named)) || !isRoute) {
      // An empty hash is passed on too: routing then clears the query that an earlier opening left
      // for this page.
      shell.go(named && isShellPage(named) ? named : 'dashboard', false, hash);
      return;
    }
    // A page that is there for one report would show another under its name.
    const screen = MODULE_PAGES.find((row) => row.path === path && !row.params);
    // A route without a page of its own is shown on the record page, with its query carried in
    // params.
    if (!screen) record = { path, params: query, label: 'Current workspace' };
    const id = screen?.id ?? RECORD_PAGE;
    // What was typed into such a screen is still there, unless it was opened for one record.
    const isKept = screen?.redraw === 'never' && !query && !shell.routeParameters(id);
    // Must come before go, which would otherwise find the screen marked as drawn.
    if (!isKept) shell.forgetMountedModules(id);
    // For the record page no hash is passed, so routing leaves its stored queries alone.
    shell.go(id, false, screen && hash);
  }

  function show(destination: Destination): void {
    shell.closeSheets();
    // Set before go, because the page is described from it while it is being opened.
    record = destination;
    shell.forgetMountedModules(RECORD_PAGE);
    const host = $(`#mh-${RECORD_PAGE}`);
    // Clears the previous record at once, so it isn't seen under the new one's name.
    host?.replaceChildren();
    shell.go(RECORD_PAGE);
    if (destination.path === null) {
      // Written after go, so the error replaces whatever opening the page has put there.
      host?.replaceChildren(element('div', { class: 'note', role: 'alert' }, destination.error));
    } else if (destination.section && shell.shownPage() === RECORD_PAGE) {
      // Opening can be refused or put off, for instance by role; then another page is still on
      // screen and must not be marked.
      markSection(shell, destination.section);
    }
  }

  return {
    openRecord,
    selectedRecord() {
      if (!record) return null;
      const { path, label } = record;
      // An unreadable address keeps its label but gets an empty path.
      if (path === null) return { id: RECORD_PAGE, path: '', label };
      const { params, module } = record;
      return { id: RECORD_PAGE, path, label, params, ...(module && { module }) };
    },
    forgetSelectedRecord() {
      record = null;
    },
  };
}

/** The fields that have a value. */
const fieldsOf = (values: Readonly<Record<string, StoredDecimal | undefined>>): Field[] =>
  Object.entries(values).flatMap(([label, value]) =>
    value === undefined || value === '' ? [] : [[label, String(value)] as const],
  );
