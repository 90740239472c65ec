/*
 * Sets up a shell that pulls changes from a fake server through the real uploader, together with
 * the helpers that play the server. newCustomer makes changes, feedOf answers pull requests from a
 * list of them page by page, and FakeLine takes the place of the browser's EventSource. The book
 * around the pull is a set of spies over the shell's own lists. Each save notes the cursor next to
 * the number of customers, so a test can tell whether the position ran ahead of the rows.
 */
import { Window } from 'happy-dom';
import { vi } from 'vitest';
import type { SyncChange } from '../../../packages/sync/wire.ts';
import { installPull } from '../../../public/modules/offline-app/sync/pull.ts';
import { pullBook } from '../../../public/services/book/pull-book.ts';
import { installPullOnce } from '../../../public/services/book/shell-pull-once.ts';
import { listen } from '../../../public/shared/events.ts';
import type { FakeRequest } from '../../fakes/network.ts';
import { identity, openPage } from '../../services/session/uploader/page.ts';
import { openShell } from './shell.ts';

/** The browser's end of the server's line of events. */
export class FakeLine extends EventTarget {
  /**
   * The shell creates its lines itself, so this list is how a test gets hold of them. openPuller
   * starts it afresh.
   */
  static lines: FakeLine[] = [];
  readonly url: string;
  isClosed = false;

  constructor(url: string | URL) {
    super();
    this.url = String(url);
    FakeLine.lines.push(this);
  }
  /**
   * Sets just the flag. Events told after closing are still dispatched, so a listener that was not
   * removed would show.
   */
  close() {
    this.isClosed = true;
  }
  tell(event: 'open' | 'alive' | 'change' | 'work' | 'tax' | 'error') {
    this.dispatchEvent(new Event(event));
  }
}

/**
 * The number alone decides id and name: 7 gives customer-7, called "Customer 7". What is in more
 * comes last, so a payload given there replaces the whole payload and is not merged.
 */
export const newCustomer = (server_seq: number, more: Partial<SyncChange> = {}): SyncChange => ({
  server_seq,
  op_type: 'party:CREATE',
  tenant_id: identity.tenantId,
  hlc: '',
  payload: { id: `customer-${server_seq}`, display_name: `Customer ${server_seq}`, currency: 'PKR' },
  ...more,
});

/** Answers pulls from these changes, `size` in a page. */
export const feedOf =
  (changes: readonly SyncChange[], size = 500) =>
  ({ query }: FakeRequest) => {
    // The changes must be in rising order, as the last one counts as the head. With changes 1 to 5
    // and a size of 2, since 0 gives 1 and 2, cursor 2 and has_more true; since 4 gives 5, cursor
    // 5 and has_more false. A since of 9, beyond the head, comes back as cursor 9 with nothing
    // more to fetch.
    const since = Number(query.get('since'));
    const left = changes.filter(({ server_seq }) => server_seq > since);
    const page = left.slice(0, size);
    const head = changes.at(-1)?.server_seq ?? 0;
    const cursor = page.length < left.length ? (page.at(-1)?.server_seq ?? since) : Math.max(head, since);
    return { body: { changes: page, cursor, head: Math.max(head, since), has_more: cursor < head } };
  };

/**
 * A shell that pulls, with the real uploader below it; Karim is signed in. What was saved of the book stands in `saves`.
 * End the test with `vi.unstubAllGlobals()`.
 */
export async function openPuller() {
  vi.stubGlobal('document', new Window().document);
  const page = openPage({ now: '2026-03-10T07:00:00.000Z' });
  const { platform, uploader } = page;
  for (const name of ['DodevaVhellPullOnce', '__zarlenDeviceHoldsBook']) Reflect.deleteProperty(globalThis, name);
  installPullOnce(platform);
  vi.stubGlobal('ZarlenUploader', uploader);
  vi.stubGlobal('ZarlenPullBook', pullBook);
  FakeLine.lines = [];

  const saves: { position: unknown; customers: number }[] = [];
  // Moves with each zarlen:remote-change event, so the pull can notice that the book changed while
  // it was waiting.
  let version = 0;
  listen(platform.page, 'zarlen:remote-change', () => {
    version += 1;
  });
  const book = {
    bookVersion: () => version,
    bookIsOpen: vi.fn(() => true),
    bookIsEmpty: () => shell.D.customers.length === 0,
    clearedDeliberately: vi.fn(() => false),
    unmarkCleared: vi.fn(),
    persistNow: vi.fn(async () => {
      saves.push({ position: shell.PULL_STATE.bookCursor, customers: shell.D.customers.length });
      return true;
    }),
    prepareSave: vi.fn(async () => {}),
    unsavedRows: () => new Set(),
    renderAll: vi.fn(),
    syncUI: vi.fn(),
    shownPage: () => 'dashboard',
    untilPause: vi.fn(async () => {}),
    refreshFromLedger: vi.fn(),
    autoUpload: vi.fn(),
    learnTaxAfresh: vi.fn(),
  };
  // The cast is needed because FakeLine offers only the part of EventSource that is used here.
  const pull = (context: Parameters<typeof installPull>[0]) =>
    installPull(context, FakeLine as unknown as typeof EventSource);
  const shell = openShell('', [pull, () => book], platform);
  await page.signIn();
  shell.STORE_STATE.STORE_KEY = 'dodevav_book_v1:shop';
  // Requests made up to this point, sign-in included, are left out of pulls().
  const from = page.network.requests.length;
  return {
    ...page,
    shell,
    book,
    saves,
    /** After which changes the server was asked for more. */
    pulls: () =>
      page.network.requests
        .slice(from)
        .flatMap(({ path, query }) => (path === '/api/sync/pull' ? Number(query.get('since')) : [])),
  };
}

export type Puller = Awaited<ReturnType<typeof openPuller>>;
