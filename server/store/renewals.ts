import { statSync } from 'node:fs';
import type { Worker } from 'node:worker_threads';
import type { SqliteLike } from '../../packages/database/sqlite-like.ts';
import { refuse, refuseForNow } from '../http/refusal.ts';
import { isSuspect, nameOf, readThrough, setAsideOf } from './damaged-book.ts';
import { flushAlong } from './flush-along.ts';
import type { Migration } from './migrations.ts';
import { needRoom } from './room.ts';
import { bringUpToDate, isOfLaterRelease, isUpToDate, type Renewal } from './up-to-date.ts';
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
  readonly works: Works;
  /** Starts the thread for a large book. Without it all is done here. */
  readonly renewApart: ((renewal: Renewal) => Worker) | undefined;
}

/** Books with more bytes than these are renewed in a thread: with a smaller one nobody has to wait. */
const LARGE = 16 * 1024 * 1024;
/** How many threads of all servers renew books at once. After an update all shops come, and each takes as much memory as a server. */
const MOST_RENEWED = 3;
/** When a renewal that failed is tried again: what was in its way may be gone by then. */
const REST_MS = 60_000;

export function createRenewals({ fileOf, steps, works, renewApart }: RenewalTerms): Renewals {
  /** Renews a large book in a thread, as that may take minutes. Meanwhile its shop is told how far it is. */
  function renew(start: (renewal: Renewal) => Worker, renewal: Renewal): never {
    const { tenantId, file } = renewal;
    const work = `renewal ${tenantId}` as const;
    if (works.count('renewal') >= MOST_RENEWED || !works.take(work, 0)) refuseForNow(BEING_RENEWED, 0);
    const thread = start(renewal);
    const stopFlushing = flushAlong(file);
    let rest = 0;
    thread.on('message', (done: number) => works.tell(work, done));
    thread.once('error', (error) => {
      console.error(`The book ${file} can't be brought up to date:`, error);
      rest = REST_MS;
    });
    thread.once('exit', () => {
      stopFlushing();
      works.end(work, rest);
    });
    refuseForNow(BEING_RENEWED, 0);
  }

  return {
    refuseUnready(tenantId) {
      const name = setAsideOf(fileOf(tenantId));
      if (name !== undefined) refuseDamaged(name);
      const done = works.doneOf(`renewal ${tenantId}`);
      if (done !== undefined) refuseForNow(BEING_RENEWED, done);
    },
    makeReady(tenantId, book) {
      refuseLater(book);
      const file = fileOf(tenantId);
      const isBehind = !isUpToDate(book, steps);
      if (!isBehind && !isSuspect(file)) return;
      if (renewApart && statSync(file).size > LARGE) {
        if (isBehind) needRoom(file, 0.5);
        renew(renewApart, { file, tenantId });
      }
      if (isSuspect(file) && !readThrough(file, book)) refuseDamaged(nameOf(book));
      if (isBehind) bringUpToDate(book, tenantId, steps);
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

const BEING_RENEWED =
  'The books are being made ready: {percent}% is done. The till goes on without them, and nothing is lost.';

function refuseDamaged(name: string): never {
  refuse(503, 'BOOK_DAMAGED', [
    'The book of "{name}" is damaged on the server and was set aside. Put its files back from a copy.',
    { name },
  ]);
}
