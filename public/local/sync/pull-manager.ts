import type { BookAdapter } from '../../../packages/database/open-book.ts';
import { leaveOutAgain } from '../../../packages/database/posting/instead.ts';
import type { SyncAppliers } from '../../../packages/sync/appliers/change.ts';
import { applyHeldChanges, applyPage, MAX_WAITING } from '../../../packages/sync/appliers/sync-appliers.ts';
import { MAX_PULL_CHANGES, type SyncChange, type SyncPullPage } from '../../../packages/sync/wire.ts';
import { nextTurn } from '../../platform/next-turn.ts';
import { useOf } from '../../platform/page-use.ts';
import type { Platform } from '../../platform/platform.ts';
import { ApiError } from '../../shared/api-error.ts';
import { type BookDownload, isLargeBook } from '../../shared/device-book.ts';
import { send } from '../../shared/events.ts';
import { type CompletedPullRecord, completedPullKey, countEntries } from '../book-readiness.ts';
import { BookCopy } from './book-copy.ts';
import { lastChangeIn, noteLastChange } from './last-change.ts';
import { countWithin, linesIn, portionAfter } from './portions.ts';
import { validatePage } from './pull-page.ts';
import { readSetting, writeSetting } from './settings.ts';
import { Transfer } from './transfer.ts';

export interface PullStatus {
  status: SyncPullManager['status'];
  retryAt: number | null;
  offline: boolean;
  cursor: number;
  head: number;
  percent: number;
  pagesFetched: number;
  rowsApplied: number;
  error: string | null;
}

/** What comes first of a download is light, and says little of how long the sales behind it take. */
const FIRST_PORTION = 10;

/**
 * Brings the server's changes into one open book. Changes and the cursor behind them are written together, so a pull that
 * ends anywhere goes on from there, and nothing is left out.
 */
export class SyncPullManager extends Transfer<'pulling', PullStatus> implements BookDownload {
  /** Up to here the server was asked, and this far it is. */
  currentCursor = 0;
  headSeq = 0;
  pagesFetched = 0;
  rowsApplied = 0;
  /** How many changes, or lines of documents, this device takes in before a tap has waited too long. */
  #portion = FIRST_PORTION;
  /**
   * Whoever sells isn't held up by what comes back of their many earlier sales. What comes first is there at once, as the
   * balance behind an entry that was just saved. A first download others may wait for.
   */
  #behindKeys: (() => Promise<void>) | undefined;
  #isNeeded = false;
  readonly #db: BookAdapter;
  readonly #appliers: SyncAppliers;
  readonly #copy: BookCopy;

  constructor(platform: Platform, db: BookAdapter, appliers: SyncAppliers) {
    super(platform, 'pulling');
    this.#db = db;
    this.#copy = new BookCopy(platform, db);
    this.#appliers = appliers;
  }

  get takesCopy(): boolean {
    return this.#copy.isUnderWay;
  }

  /** `givesWay`: nobody waits for it. Whoever does, as a sale to somebody new, also has a run go on that gave way until now. */
  startPull({ givesWay = false } = {}): Promise<void> {
    this.#isNeeded ||= !givesWay;
    return this.run(() =>
      this.#pullAll().finally(() => {
        this.#copy.drop();
        this.#isNeeded = false;
      }),
    );
  }

  getStatus(): PullStatus {
    const { status, retryAt, offline, currentCursor, headSeq, pagesFetched, rowsApplied, lastError } = this;
    return {
      status,
      retryAt,
      offline,
      cursor: currentCursor,
      head: headSeq,
      percent: headSeq ? Math.min(100, Math.round((currentCursor / headSeq) * 100)) : 0,
      pagesFetched,
      rowsApplied,
      error: lastError?.message ?? null,
    };
  }

  async #pullAll(): Promise<void> {
    const { clock, page } = this.platform;
    Object.assign(this, { pagesFetched: 0, rowsApplied: 0, currentCursor: this.#db.cursor() });
    this.#portion = FIRST_PORTION;
    // One that is told to stop keeps nobody waiting, either.
    const mayNotWait = () => this.#isNeeded || this.offline;
    this.#behindKeys = this.currentCursor > 0 ? useOf(this.platform).behindKeys(undefined, mayNotWait) : undefined;
    let storedAt = clock.elapsed();
    this.progress();
    let asked: Promise<SyncPullPage> | undefined;
    for (let waiting: SyncChange[] = [], isMore = true; isMore; ) {
      this.verifyOwner();
      if (this.offline) {
        this.isCutShort = true;
        return;
      }
      const fetched = await (asked ?? this.#ask(this.currentCursor));
      validatePage(fetched, this.currentCursor, this.#db.localDb.identity.tenantId);
      const mayCopy = this.pagesFetched === 0 && this.#copy.saves(fetched.head - fetched.cursor);
      // The next page is on its way while this one is written, unless a copy of the book comes in its place.
      if (fetched.has_more && !mayCopy) asked = this.#ask(fetched.cursor);
      const changes = [...waiting, ...fetched.changes];
      waiting = await this.#apply(changes, fetched);

      const { cursor, head, has_more } = fetched;
      const rows = changes.length - waiting.length;
      Object.assign(this, { currentCursor: cursor, headSeq: head });
      this.pagesFetched += 1;
      this.rowsApplied += rows;
      if (rows > 0) send(page, 'sync:applied', { cursor, head, rows });
      this.progress();
      if (clock.elapsed() - storedAt > STORE_EVERY_MS) {
        await this.#db.flush();
        storedAt = clock.elapsed();
      }
      // Told to stop, it may have left something of this page.
      isMore = has_more || this.offline;
      // The first page has what a sale needs, so people can work while the rest comes at once.
      const isCopied = mayCopy && (await this.#copy.take());
      const goesOn = !isCopied && (isMore || (await this.#copy.settle()));
      this.verifyOwner();
      if (goesOn) continue;
      this.currentCursor = this.#copy.into.cursor();
      [asked, waiting, isMore] = [undefined, [], true];
      this.#portion = FIRST_PORTION;
    }
    this.#applyHeld();
    await this.#confirm();
    globalThis.DodevaVtartup?.mark('sync-pull-complete');
  }

  #ask(since: number): Promise<SyncPullPage> {
    const page = this.retry(() => fetchPage(since, this.takesCopy ? lastChangeIn(this.#copy.into) : undefined));
    // Whoever waits for it hears of its failure; nobody may any more.
    page.catch(() => {});
    return page;
  }

  /**
   * Applies a page in portions, each with its place in the feed, so that the page answers taps in between. What a change
   * needs may come behind it, in the next portion or the next page: gives back what has to wait for that page. Once it is
   * told to stop, it writes nothing more: another download may have begun in the same book.
   */
  async #apply(changes: SyncChange[], { cursor, has_more }: SyncPullPage): Promise<SyncChange[]> {
    const { clock } = this.platform;
    let rest = changes;
    let size = this.#portion;
    while (!this.offline) {
      const began = clock.elapsed();
      const [piece, ...others] = piecesOf(rest[0], size);
      const part = piece ? [piece] : rest.slice(0, countWithin(rest, size));
      const isLast = part.length === rest.length && others.length === 0;
      // Broken off within a document, the download goes on at its beginning.
      const reached = others.length > 0 ? this.#copy.into.cursor() : Number(part.at(-1)?.server_seq);
      try {
        this.applyPage(part, isLast ? cursor : reached);
        if (isLast) return [];
        rest = [...others, ...rest.slice(part.length)];
        size = this.#portion = portionAfter(size, clock.elapsed() - began);
      } catch (error) {
        if (isLast && has_more && rest.length < MAX_WAITING) return rest;
        if (isLast) throw error;
        size = 2 * Math.max(size, ...part.map(linesIn));
      }
      await nextTurn();
      await this.#behindKeys?.();
      this.verifyOwner();
    }
    return rest;
  }

  applyPage(changes: readonly SyncChange[], cursor: number): void {
    const { into } = this.#copy;
    applyPage(into, changes, cursor, this.#appliers);
    noteLastChange(into, changes.at(-1));
  }

  #applyHeld(): void {
    const book = this.#db.localDb;
    const applyAll = this.#db.transaction(() => {
      applyHeldChanges(book.raw(), book.identity.tenantId);
      leaveOutAgain(book);
    });
    applyAll();
  }

  /** Notes that the book holds all that the server had, once that is stored on this device. */
  async #confirm(): Promise<void> {
    const context = globalThis.ZarlenTenantSession?.context();
    const book = this.#db.localDb;
    if (!context || book !== globalThis.__ZARLEN_V6_LOCAL__ || book.identity.userId !== context.userId) return;
    const { tenantId, userId, role, currency } = context;
    const key = completedPullKey(tenantId);
    const proof = { version: 1, tenantId, userId, role, currency, cursor: this.currentCursor, head: this.headSeq };
    const isProved = readSetting(this.#db, key)?.startsWith(JSON.stringify(proof).slice(0, -1));
    if (isProved) return;

    await this.#store('The downloaded book is not durably saved. Retry synchronization; existing work is kept.');
    const completed = {
      ...proof,
      version: 1,
      journalEntries: countEntries(this.#db),
      completedAt: this.platform.clock.iso(),
    } satisfies CompletedPullRecord;
    writeSetting(this.#db, key, JSON.stringify(completed));
    await this.#store('Synchronization evidence could not be saved. Retry synchronization; existing work is kept.');
    send(this.platform.page, 'zarlen:device-copy-ready');
  }

  async #store(failure: string): Promise<void> {
    const isStored = await this.#db.flush();
    this.verifyOwner('Session changed before confirming the downloaded book');
    if (!isStored) throw new Error(failure);
  }
}

/** What a page that is closed during a long download may have to fetch again. */
const STORE_EVERY_MS = 60_000;

/** Changes that may be written in pieces: their lines don't depend on each other, and a repeat writes none of them twice. */
const DIVISIBLE: ReadonlySet<string> = new Set(['opening_stock:CREATE', 'stock_adjustment:CREATE']);

/** Two pieces of a document with more lines than that, the first of which is short enough; none of any other change. */
function piecesOf(change: SyncChange | undefined, most: number): SyncChange[] {
  if (!change || !DIVISIBLE.has(change.op_type) || linesIn(change) <= most) return [];
  const [from, to] = change.piece ?? [0, linesIn(change)];
  return [
    { ...change, piece: [from, from + most] },
    { ...change, piece: [from + most, to] },
  ];
}

/** A business begins with fewer. Of a large one, a ready-made copy brings all else right behind, and to read more would hold up a phone. */
const BEGINNING = 100;

async function fetchPage(since: number, own: string | undefined): Promise<SyncPullPage> {
  const uploader = globalThis.ZarlenUploader;
  if (!uploader?.isAuthenticated()) {
    throw new ApiError('Not authenticated; sign in to sync', { status: 401, code: 'AUTH_REQUIRED' });
  }
  const isCopied = since === 0 && globalThis.D !== undefined && isLargeBook(globalThis.D);
  return uploader.pull(since, isCopied ? BEGINNING : MAX_PULL_CHANGES, own);
}
