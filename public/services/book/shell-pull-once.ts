import type { SyncPullPage } from '../../../packages/sync/wire.ts';
import { say } from '../../core/phrases.ts';
import { countWithin, portionAfter } from '../../local/sync/portions.ts';
import { isFinal } from '../../local/sync/transfer.ts';
import { nextTurn } from '../../platform/next-turn.ts';
import type { Platform } from '../../platform/platform.ts';
import { ApiError } from '../../shared/api-error.ts';
import { isBookOpening, isLargeBook } from '../../shared/device-book.ts';
import { businessOwner } from '../../shared/owner-snapshot.ts';
import { publish } from '../../shared/publish.ts';
import type { PullOptions } from '../../shared/pull-book/apply.ts';
import { applyFirstGoods } from '../../shared/pull-book/first-goods.ts';
import { linesOf } from '../../shared/pull-book/lines-of.ts';
import { type ListsState, readListsState, takeLists } from '../../shared/pull-book/ready-lists.ts';
import { messageOf } from '../../shared/reason-of.ts';
import { type ShellFunctionModule, shellFunctionModule } from '../../shared/shell-function-module.ts';
import type { PullState, ShellBook, StoreState } from '../../shared/shell-records.ts';
import { fieldsOf } from '../answers/answer-reading.ts';

interface PullNeeds {
  readonly D: ShellBook;
  readonly PULL_STATE: PullState;
  readonly STORE_STATE: StoreState;
  bookIsEmpty(): boolean;
  clearedDeliberately(): boolean;
  /** The till can sell all there is. */
  firstGoodsCame(): void;
  headHasActivity(code: string): boolean;
  /** Does what may give items other codes; nothing on a bill becomes something else by it. */
  keepBillItems<Result>(change: () => Result): Result;
  persistNow(current?: () => boolean, changed?: Iterable<unknown>): Promise<boolean>;
  prepareSave(current: () => boolean): Promise<void>;
  pullCursor(): number;
  pullNow(): Promise<number>;
  redrawPage(id: string): void;
  renderAll(): void;
  setPullCursor(position: number): void;
  syncUI(): void;
  unmarkCleared(): void;
  unsavedRows(): Set<unknown>;
}

/** Gives the number of records that changed; never fails. */
export type PullOnce = (onStatus?: (message: string) => void) => Promise<number>;

declare global {
  /**
   * Brings the server's changes into the shell's book, and moves its position only once the book that holds them is stored.
   * Only one may run at a time: call the shell's `pullNow`.
   */
  var DodevaVhellPullOnce: ShellFunctionModule<PullNeeds, PullOnce> | undefined;
}
declare module '../../shared/shell-records.ts' {
  interface PullState {
    /** Why the last pull brought nothing; null after one that went well. */
    pullError?: string | null;
  }
}

const USES = {
  D: true,
  PULL_STATE: true,
  STORE_STATE: true,
  bookIsEmpty: true,
  clearedDeliberately: true,
  firstGoodsCame: true,
  headHasActivity: true,
  keepBillItems: true,
  persistNow: true,
  prepareSave: true,
  pullCursor: true,
  pullNow: true,
  redrawPage: true,
  renderAll: true,
  setPullCursor: true,
  syncUI: true,
  unmarkCleared: true,
  unsavedRows: true,
} as const;

const PAGE_SIZE = 500;
/** Then the book is saved, so that a stop in a long download costs little. */
const PAGES_BETWEEN_SAVES = 50;
/** Changes or lines of documents. Each portion looks whether others have changed the lists, so none is small. */
const LEAST_PORTION = 250;
const LONGEST_TAKE_MS = 10;
const LONGEST_RETRY_MS = 60_000;
const STEP_MS = 25;
/** A run that fails begins again where it began, so on a bad line a page is asked for more than once. */
const PAGE_RETRIES_MS = [1_000, 2_000, 5_000, 15_000, 30_000];

type Time = Pick<Platform, 'clock' | 'timers'>;

const pullModule = (time: Time) =>
  shellFunctionModule(
    USES,
    (needs: PullNeeds) =>
      function pullOnce(onStatus: (message: string) => void = () => {}) {
        const { PULL_STATE, STORE_STATE } = needs;
        const uploader = globalThis.ZarlenUploader;
        const mayPull = uploader?.isAuthenticated() && !uploader.isRebuilding() && !PULL_STATE.pullInFlight;
        if (!mayPull || !STORE_STATE.STORE_KEY || !globalThis.ZarlenPullBook) return Promise.resolve(0);
        const run = pull(needs, time, onStatus).finally(() => {
          PULL_STATE.pullInFlight = null;
        });
        PULL_STATE.pullInFlight = run;
        return run;
      },
  );

export const installPullOnce = (time: Time) => publish('DodevaVhellPullOnce', pullModule(time));

async function pull(needs: PullNeeds, time: Time, onStatus: (message: string) => void) {
  const { clock, timers } = time;
  const { PULL_STATE, STORE_STATE } = needs;
  const owner = businessOwner(() => [STORE_STATE.STORE_KEY]);
  const hadFailed = Boolean(PULL_STATE.pullError);
  try {
    if (hasLostItsCopy(needs)) {
      needs.setPullCursor(0);
      PULL_STATE.bookCursor = null;
      onStatus(say('Rebuilding this device’s copy from the server…'));
    }
    const from = needs.pullCursor();
    const hasGoods = from === 0 && (await takeFirstGoods(needs, clock, owner.holds));
    if (hasGoods) needs.firstGoodsCame();
    globalThis.ZarlenFirstGoods?.finish();
    // Whoever clears a list meanwhile sets the position back, to get all of it again.
    const goesOn = () => owner.holds() && needs.pullCursor() >= from;
    const ready = hasGoods ? await takeReadyLists(needs, clock, goesOn) : { upto: from, count: 0, last: undefined };
    if (ready.count > 0) await needs.prepareSave(goesOn);
    const { changed: later, position, isBehind } = await download(needs, time, ready, goesOn, onStatus);
    const changed = ready.count + later;
    if (changed > 0) {
      // To save what has come takes a turn of its own, too.
      await nextTurn();
      if (!goesOn()) throw new Error('Session changed during pull');
    }
    const isStored = changed === 0 ? notePosition(needs, position) : await store(needs, position, owner.holds);
    // To compare so large a book and to draw its page each take long enough for a tap to wait.
    if (ready.count > 0) await nextTurn();
    // Another business's book is open by now. The next pull of this one goes on from what was stored.
    if (!owner.holds()) return 0;
    PULL_STATE.pullError = null;
    if (changed > 0) redraw(needs);
    else if (hadFailed) needs.syncUI();
    // It keeps a position of its own, so it asks also when there was nothing new here.
    globalThis.ZarlenDB?.sync?.triggerManualSync({ byItself: true, upTo: position }).catch(() => {});
    if (isStored && isBehind && position > from) timers.after(0, needs.pullNow);
    return changed;
  } catch (error) {
    console.warn('[pull] download failed:', messageOf(error));
    if (owner.holds()) noteFailure(needs, error);
    retryWhenAllowed(needs, timers, error);
    return 0;
  }
}

/** The position says that there were records, and neither the book nor the owner explains why there are none. */
function hasLostItsCopy({ PULL_STATE, bookIsEmpty, clearedDeliberately, pullCursor }: PullNeeds): boolean {
  return pullCursor() > 0 && bookIsEmpty() && !PULL_STATE.bookCursor && !clearedDeliberately();
}

/** A shop sells before the download has come to its last item. What fails here costs nothing but time. */
export async function takeFirstGoods(
  { D, keepBillItems, redrawPage, unsavedRows }: Pick<PullNeeds, 'D' | 'keepBillItems' | 'redrawPage' | 'unsavedRows'>,
  clock: Platform['clock'],
  isCurrent: () => boolean,
): Promise<boolean> {
  try {
    const goods = await globalThis.ZarlenFirstGoods?.take();
    if (!goods) return false;
    // To enter the shell takes long enough for a tap to wait.
    await nextTurn();
    let taken = 0;
    let began = clock.elapsed();
    for await (const products of goods.portions) {
      if (!isCurrent()) return false;
      keepBillItems(() => applyFirstGoods(goods, products, D, taken, unsavedRows()));
      const isFirst = taken === 0;
      taken += products.length;
      if (isFirst) {
        // Whoever has come to the till already sees them at once. To draw them takes long enough for a tap to wait.
        await nextTurn();
        if (isCurrent()) redrawPage('pos');
        globalThis.ZarlenFirstGoods?.show();
      }
      if (clock.elapsed() - began < LONGEST_TAKE_MS) continue;
      // A slow phone is still drawing the pages that lead to the till.
      await nextTurn('background');
      began = clock.elapsed();
    }
    return isCurrent() && taken > 0;
  } catch (error) {
    console.info('[pull] the goods come with the other records:', messageOf(error));
    return false;
  }
}

/** From where the feed goes on, how many records there are by then, and the latest change in them. */
interface Ready {
  readonly upto: number;
  readonly count: number;
  readonly last: string | undefined;
}

/**
 * Most of a long first download at once. What was taken before a fault does no harm: the feed, which begins at its first change
 * then, tells of the same records.
 */
export async function takeReadyLists(
  {
    D,
    headHasActivity,
    keepBillItems,
    unsavedRows,
  }: Pick<PullNeeds, 'D' | 'headHasActivity' | 'keepBillItems' | 'unsavedRows'>,
  clock: Platform['clock'],
  isCurrent: () => boolean,
  asked = globalThis.ZarlenUploader?.readyLists(),
): Promise<Ready> {
  const nothing = { upto: 0, count: 0, last: undefined };
  try {
    const file = await asked;
    if (!file || !isCurrent()) return nothing;
    const take = takeLists(D, headHasActivity);
    let state: ListsState | undefined;
    let count = 0;
    let began = clock.elapsed();
    for await (const line of linesOf(file)) {
      if (!isCurrent()) return nothing;
      if (state) count += keepBillItems(() => take(line, unsavedRows()));
      else state = readListsState(line);
      if (state?.tenant_id !== globalThis.ZarlenTenantSession?.context()?.tenantId) return nothing;
      if (clock.elapsed() - began < LONGEST_TAKE_MS) continue;
      await nextTurn();
      began = clock.elapsed();
    }
    // The next page that is drawn would do it for thousands of customers at once.
    await globalThis.ZarlenCanonicalProjections?.refreshInTurns();
    return state ? { upto: state.upto, count, last: state.last_change } : nothing;
  } catch (error) {
    console.info('[pull] the lists come change by change:', messageOf(error));
    return nothing;
  }
}

async function download(
  needs: PullNeeds,
  { clock, timers }: Time,
  { upto: from, last }: Ready,
  isCurrent: () => boolean,
  onStatus: (message: string) => void,
) {
  const merging = { clock, known: new Map(), portion: LEAST_PORTION };
  let position = from;
  let changed = 0;
  for (let pages = 1; ; pages += 1) {
    if (pages > 1) await keepStep(position, timers, isCurrent);
    // Whoever waits for news after a single entry hears of a bad line at once.
    const ask = () => globalThis.ZarlenUploader?.pull(position, PAGE_SIZE, pages > 1 ? undefined : last);
    const page = await fetchPage(ask, pages > 1 ? PAGE_RETRIES_MS : [], timers, isCurrent);
    if (!isCurrent()) throw new Error('Session changed during pull');
    if (!page) throw new Error('The sync module did not load.');
    checkPage(page, position);
    if (page.changes.length > 0) {
      changed += await merge(page.changes, needs, merging, isCurrent);
      onStatus(changed === 1 ? say('Downloaded 1 record…') : say(['Downloaded {count} records…', { count: changed }]));
    }
    position = page.cursor;
    if (!page.has_more || pages === PAGES_BETWEEN_SAVES) return { changed, position, isBehind: page.has_more };
  }
}

/**
 * The device book reads the same feed and takes longer for it. Side by side, both need each page only once; far ahead of it,
 * the pages would come twice.
 */
async function keepStep(position: number, timers: Platform['timers'], isCurrent: () => boolean): Promise<void> {
  const isAhead = () => {
    const { db, pull } = globalThis.ZarlenDB ?? {};
    return isBookOpening() || (db && pull?.status === 'pulling' && !pull.takesCopy && db.cursor() < position);
  };
  while (isAhead() && isCurrent()) await timers.wait(STEP_MS);
}

async function fetchPage(
  ask: () => Promise<SyncPullPage> | undefined,
  pauses: readonly number[],
  timers: Platform['timers'],
  isCurrent: () => boolean,
): Promise<SyncPullPage | undefined> {
  try {
    return await ask();
  } catch (error) {
    const [pause, ...later] = pauses;
    if (pause === undefined || isFinal(error) || !isCurrent()) throw error;
    await timers.wait(pause);
    if (!isCurrent()) throw error;
    return fetchPage(ask, later, timers, isCurrent);
  }
}

function checkPage({ changes, cursor, has_more }: SyncPullPage, since: number): void {
  const tenantId = globalThis.ZarlenTenantSession?.context()?.tenantId;
  if (changes.some((change) => change.tenant_id !== tenantId)) throw new Error('Foreign tenant in sync response');
  if (has_more && cursor <= since) throw new Error('Sync page made no cursor progress');
  if (changes.some(({ server_seq }) => server_seq > cursor)) throw new Error('Sync row exceeds the page cursor');
}

/** What the portions of one download have in common. */
interface Merging extends Pick<Time, 'clock'> {
  readonly known: NonNullable<PullOptions['known']>;
  /** How many lines this device takes in before a tap has waited too long. */
  portion: number;
}

/** What it can't finish comes again with its page, and changes nothing then where it has been taken over already. */
async function merge(
  changes: SyncPullPage['changes'],
  { D, headHasActivity: accountInUse, keepBillItems, unsavedRows }: PullNeeds,
  merging: Merging,
  isCurrent: () => boolean,
): Promise<number> {
  const book = globalThis.ZarlenPullBook;
  if (!book) throw new Error('The sync module did not load.');
  const { clock, known } = merging;
  let changed = 0;
  // To read this page of changes has taken a while. Taps come first, and then the merge.
  if (isLargeBook(D)) await nextTurn();
  for (let rest = book.categoriesFirst(changes); rest.length > 0; ) {
    if (!isCurrent()) throw new Error('Session changed during pull');
    const began = clock.elapsed();
    const portion = rest.slice(0, countWithin(rest, merging.portion));
    const options = { accountInUse, known, touched: unsavedRows() };
    const { cursor: _, skipped, ...counts } = keepBillItems(() => book.apply(portion, D, options));
    merging.portion = portionAfter(merging.portion, clock.elapsed() - began, LEAST_PORTION);
    changed += Object.values(counts).reduce((sum, count) => sum + count, 0);
    rest = rest.slice(portion.length);
    if (rest.length > 0) await nextTurn();
  }
  return changed;
}

/** Nothing in the book changed, so it needn't be saved for this. */
function notePosition({ PULL_STATE, pullCursor, setPullCursor }: PullNeeds, position: number): true {
  if (position > pullCursor()) {
    if (typeof PULL_STATE.bookCursor === 'number') PULL_STATE.bookCursor = position;
    setPullCursor(position);
  }
  return true;
}

/**
 * Saves the book with the position that it has reached, and only then tells the device. A position ahead of the stored book
 * would leave changes out for good; one behind it only fetches them again. What has changed has its names already.
 */
async function store(needs: PullNeeds, position: number, isCurrent: () => boolean): Promise<boolean> {
  const { PULL_STATE, persistNow, pullCursor, setPullCursor, unmarkCleared } = needs;
  const before = PULL_STATE.bookCursor ?? null;
  PULL_STATE.bookCursor = position;
  const isSaved = await persistNow(isCurrent, []);
  if (!isCurrent()) return false;
  if (isSaved) {
    setPullCursor(position);
    unmarkCleared();
  } else {
    PULL_STATE.bookCursor = before;
    console.warn('[pull] book not saved; cursor held at', pullCursor());
  }
  return isSaved;
}

function redraw({ renderAll }: PullNeeds): void {
  try {
    renderAll();
  } catch {
    // The list that can't be drawn has said so, and takes nothing back of what was downloaded.
  }
}

function noteFailure({ PULL_STATE, syncUI }: PullNeeds, error: unknown): void {
  // A book that waits for its rebuild is told of in its own words.
  if (globalThis.ZarlenUploader?.isEpochBlocked()) return;
  PULL_STATE.pullError = messageOf(error);
  syncUI();
}

function retryWhenAllowed({ PULL_STATE, pullNow }: PullNeeds, timers: Platform['timers'], error: unknown): void {
  if (!(error instanceof ApiError) || error.status !== 429 || PULL_STATE.pullRetryTimer) return;
  const seconds = Number(fieldsOf(error.body).retry_after) || 2;
  PULL_STATE.pullRetryTimer = timers.after(Math.min(LONGEST_RETRY_MS, seconds * 1_000 + 250), () => {
    PULL_STATE.pullRetryTimer = null;
    void pullNow();
  });
}
