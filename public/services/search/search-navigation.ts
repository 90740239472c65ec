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
import { destinationFromHash, searchDestination } from './search-destination.ts';

/** The business and sign-in for which something was noted. */
interface Stamp {
  readonly tenantId: string | undefined;
  readonly generation: number;
  readonly lease: string;
}

/** Where a search began. What was typed stays in memory: the browser's history outlives the person. */
interface SearchStart {
  readonly page: string;
  readonly query: string;
}

/** What an entry of the history shows. */
interface Visit {
  /** Null: what its address names. */
  readonly page: string | null;
}

/** What the entries of the browser's history carry. */
interface Marks {
  readonly dodevaVhellPage?: {
    readonly key: string;
    /** Another page of the shell lies behind this one. */
    readonly previous: boolean;
  };
  readonly dodevaVearchReturn?: { readonly key: string };
  readonly zarlenRecordDestination?: Stamp;
}

const RECORD_PAGE = 'selectedrecord';
const WORKSPACE = '#/workspace/';
const MOST_KEPT = 128;

const FORM = 'action=new';

/** The screen over which an address opens a form. After a reload, the lock or a step back, nobody asks for the form again. */
function withoutForm(hash: string): string {
  const page = hash.startsWith(WORKSPACE) ? pageOf(hash.slice(WORKSPACE.length)) : undefined;
  return page?.path && page.params === FORM ? `#${page.path}` : hash.replace(new RegExp(`\\?${FORM}$`), '');
}

export function createSearchNavigation(
  { random, timers, page: events }: Platform,
  { context, generation, authenticated, searchInput, show, home, initialHash }: SearchNavigationOptions,
): SearchNavigation {
  let lease = random.uuid();
  const stamp = (): Stamp => ({ tenantId: context()?.tenantId, generation: generation(), lease });
  const isOurs = (noted: Stamp | undefined) =>
    noted?.lease === lease && noted.tenantId === context()?.tenantId && noted.generation === generation();

  const searches = createMemory<SearchStart>();
  const visits = createMemory<Visit>();
  /** The address that was drawn last: a step through the history is told twice. */
  let drawn = '';
  let isInitialPending = true;
  const wasReached = marks().dodevaVhellPage?.previous ?? false;
  const wasShown = marks().dodevaVhellPage !== undefined;

  listen(events, 'popstate', draw);
  listen(events, 'hashchange', draw);
  onRelease(events, 'identity', release);

  // The entry on top of the browser's history

  function marks(): Marks {
    return history.state ?? {};
  }

  /** A spare entry that lies on top to catch a Back stays one. */
  function replace(noted: Marks, address?: string): void {
    const { zarlenDismissal } = history.state ?? {};
    // The browser takes a phone's time also for what is there already.
    const isBare = [noted, marks()].every((one) => Object.keys(one).length === 0);
    if (isBare && (address === undefined || new URL(address, location.href).href === location.href)) return;
    history.replaceState(zarlenDismissal ? { zarlenDismissal, ...noted } : noted, '', address);
  }

  const visitHere = () => visits.find(marks().dodevaVhellPage?.key);

  /** Notes what is on the screen, where the shell or a link has brought the person there. */
  function noteShown(previous: boolean, page = shownPage()): void {
    if (visitHere() || isOurs(marks().zarlenRecordDestination)) return;
    const { hash } = location;
    const isNamed = hash.startsWith('#/') && !hash.startsWith(WORKSPACE);
    if (page === RECORD_PAGE) replace({ zarlenRecordDestination: stamp() });
    else if (page) replace({ dodevaVhellPage: { key: visits.add({ page: isNamed ? null : page }), previous } });
  }

  const place = () => [location.href, lease, generation()].join('|');

  // Moving

  function draw(): void {
    if (!authenticated() || drawn === place()) return;
    drawn = place();
    const { dodevaVearchReturn, dodevaVhellPage } = marks();
    const destination = read(() => destinationFromHash(location.hash));
    const search = searches.find(dodevaVearchReturn?.key);
    const address = visitHere() ? withoutForm(location.hash) : location.hash;
    if (destination) {
      show(destination);
    } else if (address !== location.hash) {
      replace(marks(), address);
      drawn = place();
      home(null, address);
    } else {
      home(search?.page ?? visitHere()?.page ?? null, location.hash);
      if (search) searchAgain(search, dodevaVearchReturn?.key);
    }
    // Only a link leads to an entry that nobody has noted, so the page with the link lies behind it.
    noteShown(dodevaVhellPage?.previous ?? true);
    drawn = place();
  }

  function searchAgain(search: SearchStart, key: string | undefined): void {
    const field = searchInput();
    if (!field) return;
    field.value = search.query;
    // A phone would open its keyboard for nothing.
    if (!search.query) return;
    timers.after(0, () => {
      if (searches.find(key) !== search || !field.isConnected) return;
      field.focus();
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
    replace({ ...marks(), dodevaVearchReturn: { key: searches.add({ page, query: field?.value ?? '' }) } });
    history.pushState({ zarlenRecordDestination: stamp() }, '', hash);
    field?.blur();
    isInitialPending = false;
    draw();
  }

  function restoreInitial(): void {
    if (!isInitialPending || !authenticated()) return;
    isInitialPending = false;
    const command = read(() => commandRecoveryHash(initialHash));
    const destination = typeof command === 'string' ? null : (command ?? read(() => destinationFromHash(initialHash)));
    if (typeof command === 'string') {
      replace({}, command);
      home(null, command);
    } else if (destination) {
      replace({ zarlenRecordDestination: stamp() }, 'hash' in destination ? destination.hash : initialHash);
      show(destination);
    } else if (initialHash.startsWith('#/')) {
      const address = wasShown ? withoutForm(initialHash) : initialHash;
      replace({}, address);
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
    replace({}, location.pathname + location.search);
  }

  return {
    hasInitial: () => isInitialPending && authenticated() && initialHash.startsWith('#/'),
    restoreInitial,

    open(row) {
      if (!authenticated() || !context()) throw new Error('Open the current business before navigating.');
      searchDestination(row);
      const run = () => openRecord(row);
      if (!globalThis.ZarlenDismissal?.guardRoute(run)) run();
    },

    back() {
      if (isOurs(marks().zarlenRecordDestination) && stepBack()) return;
      replace({}, location.pathname + location.search);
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

    backPage: () => visitHere() !== undefined && marks().dodevaVhellPage?.previous === true && stepBack(),
  };

  /** Keeps the newest under random keys. */
  function createMemory<Kept>() {
    const kept = new Map<string, Kept & { owner: Stamp }>();
    return {
      add(value: Kept): string {
        const key = random.uuid();
        kept.set(key, { ...value, owner: stamp() });
        for (const oldest of kept.keys()) {
          if (kept.size <= MOST_KEPT) break;
          kept.delete(oldest);
        }
        return key;
      },
      /** Nothing of another business or sign-in. */
      find(key: string | undefined): Kept | undefined {
        const found = key === undefined ? undefined : kept.get(key);
        return isOurs(found?.owner) ? found : undefined;
      },
      clear: () => kept.clear(),
    };
  }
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
