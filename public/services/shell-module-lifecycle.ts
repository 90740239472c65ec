import { element } from '../core/element.ts';
import { type Phrase, say, tell } from '../core/phrases.ts';
import type { ModulePage } from '../shared/module-page.ts';
import type { PageRoute } from '../shared/page.ts';
import { publish } from '../shared/publish.ts';

/** For whom and in which circumstances a screen is drawn. One that changes meanwhile is drawn again. */
export interface ModuleState {
  online: boolean;
  /** There is a live session with the server. */
  authenticated: boolean;
  generation: number;
  tenantId: string | undefined;
  session: object | undefined;
  /** The identity's record, a new one at every sign-in. */
  context: object | null | undefined;
  userId: string | undefined;
  role: string | undefined;
  /** The open device book. */
  book: object | null | undefined;
  locked: boolean;
}

/** What the shell lends to the drawing of a page. */
export interface ModuleLifecycleNeeds {
  modulePage(id: string): ModulePage | null;
  /** Where the page is drawn, and the section of the shell around it. */
  host(id: string): HTMLElement | null;
  section(id: string): HTMLElement | null;
  state(): ModuleState;
  /** Ends when New Sale may be drawn without a live session; fails with the reason otherwise. */
  authorizeOffline?(): Promise<unknown>;
  /** Nothing until the page's last script has run. */
  routes(): Readonly<Record<string, PageRoute>> | undefined;
  /** True when the looks of these screens are in place. */
  installStyle(): boolean;
  params(id: string): URLSearchParams;
  /** What another screen handed over to this one is not to be used any more. */
  clearHandoff(id: string): void;
  /** Whether what is drawn still counts. */
  mounted(id: string, value: boolean): void;
  ready(id: string): void;
  schedule(work: () => void, delay: number): void;
}

/**
 * Draws the book server's screens inside the shell. Such a screen may take seconds, and until it is done the person may have
 * left, signed out or lost the connection: what comes too late is dropped or drawn afresh.
 */
export interface ModuleLifecycle {
  /** Ends, and never fails, when the drawing has ended in any way. Gives nothing when there was nothing to wait for. */
  mount(needs: ModuleLifecycleNeeds, id: string): Promise<void> | undefined;
}

declare global {
  var ZarlenModuleLifecycle: ModuleLifecycle | undefined;
}

/** Where a page is drawn. */
interface Place {
  page: ModulePage;
  host: HTMLElement;
  section: HTMLElement;
}

type ViewState = 'loading' | 'offline' | 'unauthorized' | 'restricted' | 'unavailable';

const AGAIN_AFTER_MS = 150;

export function createModuleLifecycle(): ModuleLifecycle {
  /** The newest drawing of each host: all others are given up. */
  const newest = new WeakMap<HTMLElement, object>();

  function mount(needs: ModuleLifecycleNeeds, id: string): Promise<void> | undefined {
    const page = needs.modulePage(id);
    const host = needs.host(id);
    const section = needs.section(id);
    return page && host && section ? start(needs, id, { page, host, section }) : undefined;
  }

  function start(needs: ModuleLifecycleNeeds, id: string, { page, host, section }: Place): Promise<void> | undefined {
    const token = {};
    newest.set(host, token);
    const before = needs.state();
    const isOfflineSale = id === 'salesnew' && page.path === '/sales/new' && page.offlineCapability === 'sale.create';
    const hasOfflineSide = Boolean(page.offlineCopy || page.offlineLocal);
    const isCopy = !before.online && hasOfflineSide && Boolean(before.tenantId && before.userId) && !before.locked;

    const isNewest = () => host.isConnected && newest.get(host) === token && needs.host(id) === host;
    const isShown = () => section.classList.contains('on');
    const isFor = (state: ModuleState) =>
      isNewest() && needs.section(id) === section && isSameState(before, state, isOfflineSale);
    const isCurrent = () => isFor(needs.state());
    /** Somebody may have typed on a screen that is complete: a connection that went meanwhile doesn't begin it anew. */
    const isComplete = () => isCurrent() || (!needs.state().online && isFor({ ...needs.state(), online: true }));

    if (isOfflineSale && (!before.online || !before.authenticated || before.locked)) {
      show('loading', 'Preparing New Sale', 'Getting the books on this device ready.');
      return drawOfflineSale();
    }
    if (!before.online && !isCopy) {
      const detail: Phrase = ['{screen} needs a connection.', { screen: say(page.label) }];
      refuse('offline', 'This screen needs a connection', detail, ...(page.offline ? [page.offline.instead] : []));
      return;
    }
    if (!before.authenticated && !isCopy) {
      const detail = 'Use Sync & Backup to connect this device to your business first.';
      refuse('unauthorized', 'Sign in to open this screen', detail);
      return;
    }
    return draw();

    async function drawOfflineSale(): Promise<void> {
      // The shell finishes its change of page first.
      await undefined;
      if (!isCurrent()) return;
      try {
        if (!needs.authorizeOffline) {
          throw new Error(
            'Offline sales controls are unavailable. Reopen online to update and synchronize this business.',
          );
        }
        await needs.authorizeOffline();
        if (!isCurrent()) return drawAgain();
        if (isShown()) await draw();
        else needs.mounted(id, false);
      } catch (error) {
        fail(error);
      }
    }

    function draw(): Promise<void> | undefined {
      const routes = needs.routes();
      if (!routes) {
        show('loading', 'Loading…', ['Preparing {screen}.', { screen: say(page.label) }]);
        needs.schedule(() => {
          if (isCurrent() && isShown()) mount(needs, id);
        }, AGAIN_AFTER_MS);
        return;
      }
      const open = page.path && Object.hasOwn(routes, page.path) ? routes[page.path] : undefined;
      if (!open) {
        needs.mounted(id, false);
        if (page.path) {
          const detail = 'This screen ({path}) is not available in this version of Zarlen.';
          show('unavailable', 'Not available', [detail, { path: page.path }]);
        } else {
          show('unavailable', 'No record selected', 'Open a record from a list or from search to see it here.');
        }
        return;
      }
      return drawWith(open);
    }

    async function drawWith(open: PageRoute): Promise<void> {
      let uncover = () => {};
      try {
        host.replaceChildren();
        const body = element('div', needs.installStyle() ? { class: 'mod-body' } : {});
        if (page.offline && !before.online && hasOfflineSide) host.append(offlineNote(page.offline));
        host.append(body);
        // Its figures may follow much later than its heading.
        uncover = cover(host, body, { label: page.label, onContent: markTitle });
        needs.mounted(id, true);
        const drawing = open(body, needs.params(id), () => isCurrent() && isShown());
        if (body.hasChildNodes()) uncover();
        if (isCurrent()) markTitle();
        await drawing;
        uncover();
        if (!isComplete()) return drawAgain();
        if (!isShown()) return needs.mounted(id, false);
        markTitle();
        needs.ready(id);
      } catch (error) {
        uncover();
        fail(error);
      }
    }

    /** The screen's own heading takes the place of the shell's. */
    function markTitle(): void {
      section.classList.toggle('mod-titled', host.querySelector('.mod-body .page-head') !== null);
    }

    /** Something changed while the screen was drawn, and the person still looks at it. */
    function drawAgain(): void {
      if (!isNewest() || !isShown()) return;
      needs.mounted(id, false);
      needs.schedule(() => {
        if (isNewest() && isShown()) mount(needs, id);
      }, AGAIN_AFTER_MS);
    }

    function fail(error: unknown): void {
      // A connection that went away fails the reading, too: the next drawing says so.
      if (!isCurrent()) {
        drawAgain();
        return;
      }
      needs.mounted(id, false);
      if (!isShown()) return;
      if (!isOfflineSale) needs.clearHandoff(id);
      const { message, status } = (error instanceof Object ? error : {}) as Record<string, unknown>;
      const reason = typeof message === 'string' && message ? message : 'The server did not answer.';
      const state = stateOf(status);
      show(state, ['Could not load {screen}', { screen: say(page.label) }], reason);
      if (state !== 'unavailable') return;
      const retry = element('button', { type: 'button', class: 'btn', 'data-i18n': 'Retry' }, say('Retry'));
      retry.addEventListener('click', () => mount(needs, id));
      host.firstElementChild?.append(' ', retry);
    }

    function refuse(state: ViewState, title: Phrase, ...details: Phrase[]): void {
      needs.clearHandoff(id);
      needs.mounted(id, false);
      show(state, title, ...details);
    }

    function show(state: ViewState, title: Phrase, ...details: Phrase[]): void {
      const isLoading = state === 'loading';
      const heading = element('b', {});
      const text = element('span', {});
      tell(heading, title);
      tell(text, ...details);
      const role = isLoading ? 'status' : 'alert';
      const panel = element('div', { class: 'note', role, 'data-view-state': state }, heading, element('br', {}), text);
      if (page.offline) panel.append(offlineButton(page.offline));
      section.classList.remove('mod-titled');
      host.replaceChildren(panel);
      host.setAttribute('aria-busy', String(isLoading));
    }
  }

  return { mount };
}

export const installModuleLifecycle = () => publish('ZarlenModuleLifecycle', createModuleLifecycle());

/**
 * New Sale goes on when the connection comes or goes: it works either way. All others read the server, and go on when the book of a new
 * device opens behind them.
 */
function isSameState(before: ModuleState, now: ModuleState, worksOffline: boolean): boolean {
  const { online, authenticated, book, ...owner } = before;
  const isSameOwner = Object.entries(owner).every(([name, value]) => Reflect.get(now, name) === value);
  if (worksOffline) return isSameOwner && now.book === book;
  const isSameBook = now.book === book || (online && !book);
  return isSameOwner && isSameBook && now.online === online && now.authenticated === authenticated;
}

function stateOf(status: unknown): ViewState {
  if (status === 401) return 'unauthorized';
  return status === 403 ? 'restricted' : 'unavailable';
}

type OfflineSide = NonNullable<ModulePage['offline']>;

function offlineNote(offline: OfflineSide): HTMLElement {
  const title = element('b', {});
  const text = element('span', {});
  tell(title, 'Changes need a connection');
  tell(text, offline.instead);
  const attributes = { class: 'note', role: 'status', 'data-offline-instead': '' };
  return element('div', attributes, title, element('br', {}), text, offlineButton(offline));
}

/** The shell's click delegation serves it. */
const offlineButton = ({ go, label }: OfflineSide) =>
  element('button', { type: 'button', class: 'btn', 'data-go': go, 'data-i18n': label }, say(label));

interface Covered {
  label: string;
  /** The screen shows something by itself. */
  onContent(): void;
}

/** Lies over a screen until it shows something. Gives back what takes it away. */
function cover(host: HTMLElement, body: HTMLElement, { label, onContent }: Covered): () => void {
  const text = element('span', { class: 'sr-only', 'data-module-loading': '' });
  tell(text, ['Loading {page}', { page: say(label) }]);
  const bars = element('div', { 'data-module-skeleton': '', 'aria-hidden': 'true' });
  for (const width of [62, 88, 74]) {
    bars.append(element('span', { class: 'skeleton', style: `width: ${width}%; height: 14px; margin-block: 12px` }));
  }
  body.before(bars, text);
  host.setAttribute('aria-busy', 'true');
  const watch = new MutationObserver(() => {
    uncover();
    onContent();
  });
  watch.observe(body, { childList: true });
  return uncover;

  function uncover(): void {
    watch.disconnect();
    if (!bars.isConnected) return;
    bars.remove();
    text.remove();
    host.setAttribute('aria-busy', 'false');
  }
}
