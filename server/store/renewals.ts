import { existsSync, readFileSync, rmSync, statSync, writeFileSync } from 'node:fs';
import type { Worker } from 'node:worker_threads';
import type { SqliteLike } from '../../packages/database/sqlite-like.ts';
import { refuse, refuseForNow } from '../http/refusal.ts';
import { BUSY_MS } from '../sqlite.ts';
import { flushAlong } from './flush-along.ts';
import type { LastBook } from './last-book.ts';
import type { Migration } from './migrations.ts';
import { isReadable, mendIndexes } from './readable.ts';
import { needRoom } from './room.ts';
import {
  bringUpToDate,
  isOfLaterRelease,
  isUpToDate,
  nameOf,
  openReady,
  type Renewal,
  type RenewalNews,
} from './up-to-date.ts';
import { markOf } from './workplace.ts';
import type { Works } from './works.ts';

/**
 * Makes books ready before anybody works with them: a book of an earlier release takes its steps, and one that may have ended the
 * server is read through first. Large books do so in a thread of their own, and refuse requests until they are done.
 */
export interface Renewals {
  /** Refuses a book that is damaged, or that a thread is working on. */
  refuseUnready(tenantId: string): void;
  /** Brings a book that was just opened up to date, or refuses it. */
  makeReady(tenantId: string, book: SqliteLike): void;
}

interface RenewalTerms {
  readonly fileOf: (tenantId: string) => string;
  readonly steps: readonly Migration[];
  readonly lastBook: LastBook;
  readonly works: Works;
  /** Starts the thread for a large book. Without it all is done here. */
  readonly renewApart: ((renewal: Renewal) => Worker) | undefined;
}

/** Books with more bytes than these are renewed in a thread: with a smaller one nobody has to wait. */
const LARGE = 16 * 1024 * 1024;
/** How many threads renew books at once. After an update all shops come, and each thread takes as much memory as a server. */
const MOST_RENEWED = 3;
/** When a renewal that failed is tried again: what was in its way may be gone by then. */
const REST_MS = 60_000;

/** How often a server looks whether another is done. */
const LOOK_MS = 10;
const NOBODY = new Int32Array(new SharedArrayBuffer(4));

export function createRenewals({ fileOf, steps, lastBook, works, renewApart }: RenewalTerms): Renewals {
  let threads = 0;

  /** Renews a large book in a thread, as that may take minutes. Meanwhile its shop is told how far it is. */
  function renew(tenantId: string, isSuspect: boolean): never {
    const work = `renewal ${tenantId}` as const;
    if (threads === MOST_RENEWED || !works.take(work)) refuseForNow(BEING_RENEWED, 0);
    works.tell(work, 0);
    const thread = renewApart?.({ file: fileOf(tenantId), tenantId, isSuspect });
    threads += 1;
    lastBook.enterApart(tenantId);
    const stopFlushing = flushAlong(fileOf(tenantId));
    let [isDamaged, rest] = [false, 0];
    thread?.on('message', (news: RenewalNews) => {
      if ('done' in news) works.tell(work, news.done);
      else {
        isDamaged = true;
        setAside(tenantId, news.damaged);
      }
    });
    thread?.once('error', (error) => {
      console.error(`The book ${fileOf(tenantId)} can't be brought up to date:`, error);
      rest = REST_MS;
    });
    thread?.once('exit', (code) => {
      threads -= 1;
      stopFlushing();
      if (code === 0 && !isDamaged) rmSync(markOf(fileOf(tenantId)), { force: true });
      works.end(work, rest);
    });
    refuseForNow(BEING_RENEWED, 0);
  }

  /** Renews a book while those who ask for it wait, also at other servers: two at once would take the same step twice. */
  function renewHere(tenantId: string, book: SqliteLike): void {
    const work = `renewal ${tenantId}` as const;
    const file = fileOf(tenantId);
    const tell = statSync(file).size > LARGE ? (done: number) => works.tell(work, done) : undefined;
    for (const begun = performance.now(); !works.take(work); Atomics.wait(NOBODY, 0, 0, LOOK_MS)) {
      if (performance.now() - begun > BUSY_MS) refuseForNow(BEING_RENEWED, works.doneOf(work) ?? 0);
    }
    try {
      if (existsSync(markOf(file))) checkBook(tenantId, book, tell);
      refuseLater(book);
      bringUpToDate(book, tenantId, steps, tell);
    } finally {
      works.end(work);
    }
  }

  /** Reads a book through that may have crashed the server. */
  function checkBook(tenantId: string, book: SqliteLike, tell?: (done: number) => void): void {
    if (isReadable(book, tell)) {
      mendIndexes(book);
      rmSync(markOf(fileOf(tenantId)), { force: true });
      return;
    }
    const name = nameOf(book);
    setAside(tenantId, name);
    refuseDamaged(name);
  }

  function setAside(tenantId: string, name: string): void {
    const file = fileOf(tenantId);
    try {
      writeFileSync(markOf(file), JSON.stringify({ name, state: stateOf(file) } satisfies Verdict));
    } catch {
      // On a full disk it is found out anew at the next opening.
    }
    console.error(
      `The book ${file} is damaged and stays closed. Delete its files, the -wal one too, and put those of a copy there.`,
    );
  }

  return {
    refuseUnready(tenantId) {
      const verdict = readVerdict(fileOf(tenantId));
      if (verdict) refuseDamaged(verdict.name);
      const done = works.doneOf(`renewal ${tenantId}`);
      if (done !== undefined) refuseForNow(BEING_RENEWED, done);
    },
    makeReady(tenantId, book) {
      const file = fileOf(tenantId);
      const isSuspect = existsSync(markOf(file));
      const isLarge = renewApart && statSync(file).size > LARGE;
      const isBehind = isLarge && !isUpToDate(book, steps);
      if (isBehind) needRoom(file, 0.5);
      if (isBehind || (isLarge && isSuspect)) renew(tenantId, isSuspect);
      if (isSuspect || !isUpToDate(book, steps)) renewHere(tenantId, book);
      refuseLater(book);
      openReady(book);
    },
  };
}

function refuseLater(book: SqliteLike): void {
  if (!isOfLaterRelease(book)) return;
  refuse(503, 'BOOK_OF_LATER_RELEASE', [
    'The books of "{name}" were written by a later release of Zarlen. Start that one again, or put back the copy from before it.',
    { name: nameOf(book) },
  ]);
}

/** What the mark beside a book says once it was read through: whose it is, and of which state of the file that holds. */
interface Verdict {
  readonly name: string;
  readonly state: string;
}

/** Changes when somebody puts another file in its place. */
function stateOf(file: string): string {
  const { ino, size, mtimeMs } = statSync(file);
  return `${ino} ${size} ${mtimeMs}`;
}

function readVerdict(file: string): Verdict | undefined {
  try {
    const verdict: Verdict = JSON.parse(readFileSync(markOf(file), 'utf8'));
    return verdict.state === stateOf(file) ? verdict : undefined;
  } catch {
    // Mostly there is no mark. One without a verdict says that the book is still to be read through.
    return undefined;
  }
}

const BEING_RENEWED =
  'The books are being made ready: {percent}% is done. The till goes on without them, and nothing is lost.';

function refuseDamaged(name: string): never {
  refuse(503, 'BOOK_DAMAGED', [
    'The book of "{name}" is damaged on the server and was set aside. Put its files back from a copy.',
    { name },
  ]);
}
