import type { BookAdapter, BookRows } from '../../../../packages/database/open-book.ts';
import { say } from '../../../core/phrases.ts';
import { areUploadsHeld } from '../../../local/unconfirmed-saves.ts';
import { listen } from '../../../shared/events.ts';
import { fullBookAllowed } from '../../../shared/offline-access.ts';
import { makerOf } from '../../../shared/put-off.ts';
import { messageOf } from '../../../shared/reason-of.ts';
import type { Shell } from '../context.ts';

/** Taking into the shell's lists what the device book received: sales made offline, and what came from the server. */
export interface DeviceMergeFunctions {
  /** `isAnew`: the lists have been replaced, or the device book has. */
  refreshOfflineSalesBook(isAnew?: boolean): void;
  runSyncRefresh(): void;
  /** Somebody has just used the page, and is likely to go on. */
  isAtWork(): boolean;
  /** For what nobody waits for: ends in the next pause of whoever uses the page, or after half a minute without one. */
  untilPause(): Promise<void>;
}

declare module '../context.ts' {
  interface ShellFunctions extends DeviceMergeFunctions {}
}

/** The way of the lists to what the device book holds. */
interface Following {
  readonly db: BookAdapter;
  /** What is still to be merged; undefined stands for the whole book at once. */
  readonly portions: (BookRows | undefined)[];
  /** What gets the lists ready for the first of them. */
  steps?: Iterator<void> | undefined;
  /** The book is read from its beginning. */
  readonly isWhole: boolean;
  readonly listeners: Listener[];
  /** Still being read from its beginning, while these are its news. */
  readonly besides?: Following;
  /** The next portion has its turn. */
  isRunning: boolean;
  total: number;
  news: number;
  /** How often it has stood back behind a person at work. */
  waits: number;
}

interface Listener {
  /** All is merged: how many records, and how many of them are news; null when the book was read from its beginning. */
  merged(total: number, news: number | null): void;
  failed(error: unknown): void;
}

const newFollowing = (db: BookAdapter, portions: Following['portions'], isWhole = false): Following => ({
  db,
  portions,
  isWhole,
  listeners: [],
  isRunning: false,
  total: 0,
  news: 0,
  waits: 0,
});

/** Merges these portions before those that wait. They may need other lists. */
function putFirst(own: Following, portions: Following['portions']): void {
  own.portions.unshift(...portions);
  own.steps = undefined;
}

/** A book that was read from its beginning, and takes a while. */
const isLong = ({ isWhole, portions }: Following) => isWhole && portions.length >= LONG_WAY;

const LONGEST_TURN_MS = 10;
/** How many times as long as a turn took the next one waits. */
const REST = 3;
/** Portions that keep a laptop busy for half a second. */
const LONG_WAY = 300;
const SERVED_MS = 2_000;
/** How long after a key or a tap the next one is likely. */
const AT_WORK_MS = 1_500;
/** How often the merge waits for a pause: for five minutes in all. */
const MOST_WAITS = 200;
const LONGEST_WORK_MS = 30_000;
const LOOK_EVERY_MS = 250;
const LONGEST_WAIT_MS = 10_000;

export function installDeviceMerge(shell: Shell): DeviceMergeFunctions {
  const { D, PULL_STATE, platform, callIfThere } = shell;
  const { clock, page, timers } = platform;
  /** When the first page arrived that isn't in the lists yet. */
  let waitingSince: number | null = null;

  /** When somebody last used the page. */
  let usedAt = Number.NEGATIVE_INFINITY;
  // A screen reader only clicks, and who scrolls on may not touch the page again.
  for (const input of ['pointerdown', 'keydown', 'click', 'scroll']) {
    page.window.addEventListener(input, () => (usedAt = clock.elapsed()), { capture: true, passive: true });
  }

  const isAtWork = () => clock.elapsed() - usedAt < AT_WORK_MS;

  async function untilPause(): Promise<void> {
    const end = clock.elapsed() + LONGEST_WORK_MS;
    while (isAtWork() && clock.elapsed() < end) await timers.wait(LOOK_EVERY_MS);
  }

  /** What the lists still lack of the book from which they are made. */
  let following: Following | null = null;

  /** Null while there is nothing to merge, or nothing into which it may be merged. */
  function readableBook() {
    const { ZarlenDB: device, ZarlenHydrate: hydration, __ZARLEN_V6_LOCAL__: book } = globalThis;
    const person = globalThis.ZarlenTenantSession?.context();
    if (!device?.db || !hydration || !book || !person || !fullBookAllowed(person.role)) return null;
    if (!shell.bookIsOpen() || shell.bookLocked()) return null;
    // The lists must never know a document that this device may still lose.
    if (areUploadsHeld(book)) return null;
    // During a rebuild the two hold books of different generations.
    if (globalThis.ZarlenUploader?.isEpochBlocked()) return null;
    const { tenantId, userId } = book.identity;
    if (tenantId !== person.tenantId || userId !== person.userId) return null;
    return { db: device.db, hydration };
  }

  /**
   * Merges what was written into the device book since the last time; with `isAnew`, and at first, all of it. The page answers
   * in between. The listener hears nothing while the book can't be read: whoever makes it readable asks again.
   */
  function mergeDeviceBook(listener: Listener, isAnew = false): void {
    const open = readableBook();
    if (!open) return;
    const { db, hydration } = open;
    try {
      const written = db.writtenRows?.();
      const isFirst = isAnew || following?.db !== db;
      if (!written) following = newFollowing(db, [undefined]);
      else if (isFirst) following = newFollowing(db, hydration.allPortions(db), true);
      else if (following && isLong(following)) {
        // What was written a moment ago is shown at once, not behind all that was there before.
        const news = { ...newFollowing(db, hydration.portionsOf(db, written)), besides: following };
        news.listeners.push(listener);
        mergeOn(news);
        return;
      } else if (following) putFirst(following, hydration.portionsOf(db, written));
    } catch (error) {
      listener.failed(error);
      return;
    }
    const own = following;
    own?.listeners.push(listener);
    if (!own || own.isRunning) return;
    if (!isLong(own)) return void mergeOn(own);
    // The lists were saved, too, so there is little to come: whoever has just entered the PIN is served first.
    own.isRunning = true;
    timers.after(SERVED_MS, () => mergeBeside(own));
  }

  /** The lists were saved, too, so a long way has time: whoever fills a bill waits for none of its steps. */
  function mergeBeside(own: Following): void {
    // Documents that are still being read would be read at once.
    if ((isAtWork() || makerOf(D, 'invoices')) && own.waits < MOST_WAITS) {
      own.waits += 1;
      timers.after(AT_WORK_MS, () => mergeBeside(own));
    } else mergeOn(own);
  }

  function mergeOn(own: Following): void {
    own.isRunning = callIfThere('areDocumentsComing') === true;
    if (own.isRunning) return void shell.bookRead().then(() => mergeOn(own));
    const open = readableBook();
    const { db, portions, listeners, besides } = own;
    if (!following || open?.db !== db || following.db !== db) return;
    if (besides && besides !== following) {
      // The long way has ended meanwhile: the rest goes with what comes now.
      putFirst(following, portions);
      following.listeners.push(...listeners);
      if (!following.isRunning) mergeOn(following);
      return;
    }
    if (!besides && own !== following) return;
    const began = clock.elapsed();
    try {
      while (portions.length > 0) {
        const [portion] = portions;
        own.steps ??= open.hydration.index(D, portion);
        if (own.steps.next().done) {
          own.steps = undefined;
          const hydrate = () => open.hydration.hydrate(db, D, portion, shell.unsavedRows());
          const counts = shell.offers('keepBillItems') ? shell.keepBillItems(hydrate) : hydrate();
          portions.shift();
          const total = Object.values(counts).reduce((sum, count) => sum + count, 0);
          own.total += total;
          own.news += counts.changed ?? total;
        }
        if (clock.elapsed() - began >= LONGEST_TURN_MS) break;
      }
    } catch (error) {
      following = null;
      for (const { failed } of listeners) failed(error);
      return;
    }
    own.isRunning = portions.length > 0;
    if (own.isRunning) {
      const rest = REST * (clock.elapsed() - began);
      if (isLong(own)) timers.after(rest, () => mergeBeside(own));
      else timers.after(isAtWork() ? rest : 0, () => mergeOn(own));
      return;
    }
    if (!besides) following = newFollowing(db, []);
    const tell = () => {
      for (const { merged } of listeners) merged(own.total, own.isWhole ? null : own.news);
    };
    // To draw what has come may take as long again.
    if (clock.elapsed() - began < LONGEST_TURN_MS) tell();
    else timers.after(0, () => readableBook()?.db === db && tell());
  }

  const refreshOfflineSalesBook = (isAnew = false) =>
    mergeDeviceBook(
      {
        merged: () => shell.persist([]),
        failed(error) {
          console.error('[shell] local sale refresh failed:', error);
          shell.toast('The sale is saved. Open the app again to see it on the lists.');
        },
      },
      isAnew,
    );

  const runSyncRefresh = () =>
    mergeDeviceBook({
      merged(total, news) {
        if (total > 0) shell.persist([]);
        // Balances come from the device book itself.
        else shell.bookChanged();
        // What comes back of this device's own sales has lowered the stock already.
        if (news !== 0) callIfThere('refreshStockAfterPull');
        callIfThere('refreshCounterPolicy');
        if (total === 0 || !news) return;
        shell.toast(
          news === 1
            ? say('1 record synced from your other devices')
            : say(['{count} records synced from your other devices', { count: news }]),
        );
      },
      failed: (error) => console.error('[shell] hydrate after sync failed:', messageOf(error)),
    });

  /** One refresh for a run of pages, in a pause of whoever uses the page; a long one is shown every ten seconds. */
  function refreshWhenQuiet(): void {
    const since = waitingSince ?? clock.elapsed();
    waitingSince = since;
    timers.after(LOOK_EVERY_MS, () => {
      // A first download comes into the lists by itself: reading it back would only hold it up.
      if (PULL_STATE.pullInFlight) return refreshWhenQuiet();
      const isBusy = globalThis.ZarlenDB?.pull?.status === 'pulling';
      if (isBusy && clock.elapsed() - since < LONGEST_WAIT_MS) return refreshWhenQuiet();
      void untilPause().then(() => {
        waitingSince = null;
        runSyncRefresh();
      });
    });
  }

  listen(page, 'sync:applied', () => {
    if (waitingSince === null) refreshWhenQuiet();
  });
  for (const event of ['zarlen:offline-sale-saved', 'zarlen:offline-purchase-saved'] as const) {
    listen(page, event, ({ id, tenantId }) => {
      if (tenantId !== globalThis.ZarlenTenantSession?.context()?.tenantId) return;
      callIfThere('moveStockOf', id);
      refreshOfflineSalesBook();
      callIfThere('autoUpload');
    });
  }
  // The shell's book is usually read before the device book is open.
  listen(page, 'zarlen:book-ready', () => refreshOfflineSalesBook(true));

  return { refreshOfflineSalesBook, runSyncRefresh, isAtWork, untilPause };
}
