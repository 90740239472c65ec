import type { BookAdapter, BookRows } from '../../../../packages/database/open-book.ts';
import { areUploadsHeld } from '../../../local/unconfirmed-saves.ts';
import { AT_WORK_MS } from '../../../platform/page-use.ts';
import { fullBookAllowed } from '../../../shared/offline-access.ts';
import { makerOf } from '../../../shared/put-off.ts';
import type { Shell } from '../context.ts';

/** The way of the lists to what the device book holds. */
interface Following {
  readonly db: BookAdapter;
  /** What is still to be merged; undefined stands for the whole book at once. */
  readonly portions: (BookRows | undefined)[];
  /** Gets the lists ready for the first portion, step by step. */
  steps?: Iterator<void> | undefined;
  /** The book is read from its beginning. */
  readonly isWhole: boolean;
  readonly listeners: Listener[];
  /** The whole book, which is still being read from its beginning: these portions are its news. */
  readonly besides?: Following;
  /** The next portion has its turn. */
  isRunning: boolean;
  total: number;
  news: number;
  /** How often the merge has stood back behind a person at work. */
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

const DOCUMENTS = ['sales', 'purchases', 'payments'];
const isOfDocuments = (rows: BookRows | undefined) => !rows || DOCUMENTS.some((table) => rows.get(table)?.size);
const LONGEST_TURN_MS = 10;
/** How many times as long as a turn took the next one waits. */
const REST = 3;
/** Portions that keep a laptop busy for half a second. */
const LONG_WAY = 300;
const SERVED_MS = 2_000;
/** How often the merge waits for a pause: for five minutes in all. */
const MOST_WAITS = 200;

/**
 * Merges what was written into the device book since the last time; with `isAnew`, and at first, all of it. The page answers
 * in between. The listener hears nothing while the book can't be read: whoever makes it readable asks again.
 */
type MergeDeviceBook = (listener: Listener, isAnew?: boolean) => void;

/** Null while there is nothing to merge, or nothing into which it may be merged. */
export function readableBook(shell: Shell) {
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

export function followDeviceBook(shell: Shell, isAtWork: () => boolean): MergeDeviceBook {
  const { D, platform } = shell;
  const { clock, timers } = platform;
  /** What the lists still lack of the book from which they are made. */
  let following: Following | null = null;

  function mergeDeviceBook(listener: Listener, isAnew = false): void {
    const open = readableBook(shell);
    if (!open) return;
    const { db, hydration } = open;
    try {
      const written = db.writtenRows?.();
      const isFirst = isAnew || following?.db !== db;
      if (!written) following = newFollowing(db, [undefined]);
      else if (isFirst) following = newFollowing(db, hydration.allPortions(db), true);
      else if (following && (isLong(following) || (following.isRunning && areDocumentsComing()))) {
        // What was written a moment ago is shown at once, not behind all that was there before.
        const besides = following;
        for (const portions of inTurns(hydration.portionsOf(db, written))) {
          const news = { ...newFollowing(db, portions), besides };
          news.listeners.push(listener);
          mergeOn(news);
        }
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

  const areDocumentsComing = () => shell.callIfThere('areDocumentsComing') === true;

  /** New goods and prices don't wait with the sales among the news until the documents of all years are read. */
  function inTurns(portions: Following['portions']): Following['portions'][] {
    const documents = areDocumentsComing() ? portions.filter(isOfDocuments) : [];
    const others = portions.filter((rows) => !documents.includes(rows));
    return documents.length > 0 && others.length > 0 ? [others, documents] : [portions];
  }

  /** A document is on its way to the disk. Nobody asks again then for what was written before it. */
  function isStoring(): boolean {
    const book = globalThis.__ZARLEN_V6_LOCAL__;
    return Boolean(book && areUploadsHeld(book));
  }

  function mergeOn(own: Following): void {
    own.isRunning = areDocumentsComing() && own.portions.some(isOfDocuments);
    if (own.isRunning) return void shell.documentsRead().then(() => mergeOn(own));
    // The goods are read long before the documents.
    own.isRunning = isStoring() || (areDocumentsComing() && makerOf(D, 'items') !== undefined);
    if (own.isRunning) return void timers.after(AT_WORK_MS, () => mergeOn(own));
    const open = readableBook(shell);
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
    else timers.after(0, () => readableBook(shell)?.db === db && tell());
  }

  return mergeDeviceBook;
}
