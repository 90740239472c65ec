import { personsPlace } from '../../core/persons-place.ts';
import { onceShown } from '../../platform/once-shown.ts';
import type { Platform } from '../../platform/platform.ts';
import { listen } from '../../shared/events.ts';
import { pageOf } from '../../shared/pages.ts';
import { publish } from '../../shared/publish.ts';
import { reasonOf } from '../../shared/reason-of.ts';
import { onRelease, type ReleaseEvent } from '../../shared/release-events.ts';
import type {
  SearchNavigation,
  SearchNavigationOptions,
  UnreadableDestination,
} from '../../shared/search-navigation.ts';
import { commandRecoveryHash } from '../recovery/command-drafts-route.ts';
import { destinationFromHash, searchDestination } from '../search-destination.ts';
import { historyMarks, type Marks, markHistory, type Stamp } from './history-marks.ts';
import { createMemory } from './owned-memory.ts';

/** Where a search began. What was typed stays in memory: the browser's history outlives the person. */
interface SearchStart {
  readonly page: string;
  readonly query: string;
}

/** What an entry of the history shows. */
interface Visit {
  /** The shell's page; null where the address names what is shown. */
  readonly page: string | null;
}

const RECORD_PAGE = 'selectedrecord';
const WORKSPACE = '#/workspace/';
const FORM = 'action=new';

/** The screen over which an address opens a form. After a reload, the lock or a step back, nobody asks for the form again. */
function withoutForm(hash: string): string {
  const page = hash.startsWith(WORKSPACE) ? pageOf(hash.slice(WORKSPACE.length)) : undefined;
  return page?.path && page.params === FORM ? `#${page.path}` : hash.replace(new RegExp(`\\?${FORM}$`), '');
}

export function createSearchNavigation(
  { random, timers, page: events }: Platform,
  { context, generation, authenticated, searchInput, show, home, linked }: SearchNavigationOptions,
): SearchNavigation {
  let lease = random.uuid();
  const stamp = (): Stamp => ({ tenantId: context()?.tenantId, generation: generation(), lease });
  const isOurs = (noted: Stamp | undefined) =>
    noted?.lease === lease && noted.tenantId === context()?.tenantId && noted.generation === generation();

  const searches = createMemory<SearchStart>(random, stamp, isOurs);
  const visits = createMemory<Visit>(random, stamp, isOurs);
  /** The address that was drawn last: a step through the history is told twice. */
  let drawn = '';
  let isInitialPending = true;
  const wasReached = historyMarks().dodevaVhellPage?.previous ?? false;
  const wasShown = historyMarks().dodevaVhellPage !== undefined;

  listen(events, 'popstate', draw);
  listen(events, 'hashchange', draw);
  onRelease(events, 'identity', release);

  const visitHere = () => visits.find(historyMarks().dodevaVhellPage?.key);

  /** Notes what is on the screen, where the shell or a link has brought the person there. */
  function noteShown(previous: boolean, page = shownPage()): void {
    if (visitHere() || isOurs(historyMarks().zarlenRecordDestination)) return;
    const { hash } = location;
    const isNamed = hash.startsWith('#/') && !hash.startsWith(WORKSPACE);
    if (page === RECORD_PAGE) markHistory({ zarlenRecordDestination: stamp() });
    else if (page) markHistory({ dodevaVhellPage: { key: visits.add({ page: isNamed ? null : page }), previous } });
  }

  const place = () => [location.href, lease, generation()].join('|');

  // Moving

  function draw(): void {
    if (!authenticated() || drawn === place()) return;
    drawn = place();
    const { dodevaVearchReturn, dodevaVhellPage } = historyMarks();
    const destination = read(() => destinationFromHash(location.hash));
    const search = searches.find(dodevaVearchReturn?.key);
    const address = visitHere() ? withoutForm(location.hash) : location.hash;
    if (destination) {
      show(destination);
    } else if (address !== location.hash) {
      markHistory(historyMarks(), address);
      drawn = place();
      home(null, address);
    } else {
      home(search?.page ?? visitHere()?.page ?? null, location.hash);
      if (search) searchAgain(search);
    }
    // Only a link leads to an entry that nobody has noted, so the page with the link lies behind it.
    noteShown(dodevaVhellPage?.previous ?? true);
    drawn = place();
  }

  function searchAgain(search: SearchStart): void {
    const field = searchInput();
    if (!field) return;
    field.value = search.query;
    // A phone would open its keyboard for nothing.
    if (!search.query) return;
    const at = personsPlace();
    // The page takes the focus with its first frame, which would close the results.
    onceShown(timers, () => {
      // Whoever has gone on by then isn't taken back to the search.
      const isThere = searches.find(historyMarks().dodevaVearchReturn?.key) === search && field.isConnected;
      if (!isThere || !at.leadTo(field)) return;
      field.dispatchEvent(new Event('input', { bubbles: true }));
    });
  }

  function stepBack(): boolean {
    const dismissal = globalThis.ZarlenDismissal;
    if (dismissal) return dismissal.traverseBack();
    history.back();
    return true;
  }

  function openRecord(row: object): void {
    // The person may have been asked something first.
    if (!authenticated() || !context()) return;
    const { hash } = searchDestination(row);
    const page = shownPage() ?? 'dashboard';
    const field = searchInput();
    noteShown(false, page);
    markHistory({ ...historyMarks(), dodevaVearchReturn: { key: searches.add({ page, query: field?.value ?? '' }) } });
    history.pushState({ zarlenRecordDestination: stamp() }, '', hash);
    field?.blur();
    isInitialPending = false;
    draw();
  }

  function restoreInitial(): void {
    if (!isInitialPending || !authenticated()) return;
    isInitialPending = false;
    const initialHash = linked();
    const command = read(() => commandRecoveryHash(initialHash));
    const destination = typeof command === 'string' ? null : (command ?? read(() => destinationFromHash(initialHash)));
    if (typeof command === 'string') {
      markHistory({}, command);
      home(null, command);
    } else if (destination) {
      markHistory({ zarlenRecordDestination: stamp() }, 'hash' in destination ? destination.hash : initialHash);
      show(destination);
    } else if (initialHash.startsWith('#/')) {
      const address = wasShown ? withoutForm(initialHash) : initialHash;
      markHistory({}, address);
      home(null, address);
    }
    noteShown(wasReached);
    drawn = place();
  }

  function release(event: ReleaseEvent): void {
    // The same person goes on, perhaps after entering the PIN.
    if (event === 'zarlen:book-lock' && authenticated()) {
      restoreInitial();
      return;
    }
    lease = random.uuid();
    searches.clear();
    visits.clear();
    drawn = '';
    markHistory({}, location.pathname + location.search);
  }

  return {
    hasInitial: () => isInitialPending && authenticated() && linked().startsWith('#/'),
    restoreInitial,

    open(row) {
      if (!authenticated() || !context()) throw new Error('Open the current business before navigating.');
      searchDestination(row);
      const run = () => openRecord(row);
      if (!globalThis.ZarlenDismissal?.guardRoute(run)) run();
    },

    back() {
      if (isOurs(historyMarks().zarlenRecordDestination) && stepBack()) return;
      markHistory({}, location.pathname + location.search);
      drawn = '';
      home('parties');
    },

    navigate(page) {
      if (!authenticated() || !context() || page === RECORD_PAGE) return;
      noteShown(false, shownPage() ?? page);
      if (visitHere()?.page === page) return;
      const { pathname, search } = location;
      const address = `${pathname}${search}${WORKSPACE}${encodeURIComponent(page)}`;
      const noted: Marks = { dodevaVhellPage: { key: visits.add({ page }), previous: true } };
      // A spare entry that was left there gives its place.
      if (history.state?.zarlenDismissal) history.replaceState(noted, '', address);
      else history.pushState(noted, '', address);
      drawn = place();
    },

    backPage: () => visitHere() !== undefined && historyMarks().dodevaVhellPage?.previous === true && stepBack(),
  };
}

export function installSearchNavigation(platform: Platform, options: SearchNavigationOptions): SearchNavigation {
  const navigation = publish('DodevaVearchNavigation', createSearchNavigation(platform, options));
  navigation.restoreInitial();
  return navigation;
}

const shownPage = () => document.querySelector('#zarlenRoot .page.on')?.id.slice('p-'.length);

/** An address that can't be read is shown as such. */
function read<Found>(find: () => Found): Found | UnreadableDestination {
  try {
    return find();
  } catch (error) {
    const reason = reasonOf(error);
    return { path: null, label: 'Selected record', error: reason };
  }
}
