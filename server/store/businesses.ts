import { randomUUID } from 'node:crypto';
import { existsSync, mkdirSync, rmSync, statSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import type { Worker } from 'node:worker_threads';
import type { SqliteLike, SqlValue } from '../../packages/database/sqlite-like.ts';
import { businessDay } from '../../packages/shared/business-day.ts';
import { openLines } from '../http/apart.ts';
import { refuse } from '../http/refusal.ts';
import { type BackupLink, type BackupOrder, takeBackup } from '../ledger/backup/backup.ts';
import { hearThread } from '../ledger/backup/thread.ts';
import { hasLedger, startLedger } from '../ledger/new-ledger.ts';
import { BUSY_MS, openSqlite } from '../sqlite.ts';
import { openLastBook } from './last-book.ts';
import type { Migration } from './migrations.ts';
import { noteProgress, progressOf } from './progress.ts';
import { isReadable, mendIndexes } from './readable.ts';
import { needRoom } from './room.ts';
import { bringUpToDate, isUpToDate, nameOf, OWN_MIGRATIONS, type Renewal, type RenewalNews } from './up-to-date.ts';

/** What a business said about itself at sign-up. Its book is the only place that keeps it. */
export interface BusinessProfile {
  readonly name: string;
  /** The functional currency; it never changes. */
  readonly currency: string;
  readonly timezone: string;
  readonly countryCode: string | null;
  readonly subdivision: string | null;
  readonly registrationStatus: string | null;
}

/** A business with its open book. */
export interface Tenant extends BusinessProfile {
  readonly id: string;
  readonly book: SqliteLike;
}

/**
 * The businesses' files: one each, opened when first asked for, open while it is in use. A file is the book that
 * the engine keeps on a device, with tables of the server's own (`server_…`) beside it.
 */
export interface Businesses {
  openBusiness(tenantId: string): Tenant;
  createBusiness(tenantId: string, profile: BusinessProfile): Tenant;
  /** The file of an open book, which another thread is going to read. */
  fileToRead(tenantId: string): string;
  /** Where the copy for new devices lies, or will lie. */
  copyOf(tenantId: string): string;
  /** Where a backup that the server keeps lies, or will lie. */
  backupOf(tenantId: string, backupId: string): string;
  /** A name for a file that nobody needs after the next start. */
  newPassingFile(): string;
  /** Tries a backup, or puts its books in the place of those of now, beside the other shops. */
  takeBackup(order: BackupOrder): Promise<object>;
  close(): void;
}

/** How far a business's file has come: the version of the engine's tables, and the steps that the server took in it. */
export interface BookForm {
  readonly schema: number;
  readonly steps: readonly string[];
}

/** Each open book takes up to 32 MB of memory. */
const MOST_OPEN = 50;
const UNUSED_MS = 30 * 60_000;
/** In bytes: what takes a smaller book past its release keeps nobody waiting. */
const LARGE = 16 * 1024 * 1024;
/** After an update all shops come at once, and each thread takes as much memory as a server. */
const MOST_RENEWED = 3;
/** In bytes: a thread takes longer to start than this to be restored. */
const SMALL_BACKUP = 1024 * 1024;
/** Whatever was in the way of a renewal may be gone by then. */
const REST_MS = 60_000;

export function createBusinesses(
  folder: string,
  migrations: readonly Migration[],
  now: () => number = Date.now,
  renewApart?: (renewal: Renewal) => Worker,
  takeApart?: (order: BackupOrder) => Worker,
): Businesses {
  const passing = join(folder, 'passing');
  rmSync(passing, { recursive: true, force: true });
  const books = new Map<string, { book: SqliteLike; usedAt: number }>();
  const lastBook = openLastBook(join(folder, 'last-book'));
  /** Books that would end the server once more, with the names of their businesses. */
  const damaged = new Map<string, string>();
  /** Books that a thread brings up to date, and how far it is. */
  const renewed = new Map<string, number>();
  let threads = 0;
  /** Books whose tables another thread replaces. */
  const replaced = new Set<string>();
  const inLine = openLines(1);
  const proved = new Set<string>();
  const steps = [...OWN_MIGRATIONS, ...migrations];
  const fileOf = (tenantId: string) => {
    if (!/^[0-9a-f-]{36}$/.test(tenantId)) throw new Error('A business id is a UUID');
    return join(folder, `${tenantId}.sqlite`);
  };

  /** Another thread writes to the book, and whoever would wait for it here would hold up all shops. */
  const lend = (tenantId: string) => {
    replaced.add(tenantId);
    lastBook.enterApart(tenantId);
    books.get(tenantId)?.book.exec('PRAGMA busy_timeout = 0');
  };
  const takeBack = (tenantId: string) => {
    if (replaced.delete(tenantId)) books.get(tenantId)?.book.exec(`PRAGMA busy_timeout = ${BUSY_MS}`);
  };

  /** Stands beside a damaged book, so that it doesn't end the server once more after each start. */
  const markOf = (tenantId: string) => `${fileOf(tenantId)}.damaged`;

  const openBook = (tenantId: string) => {
    const known = damaged.get(tenantId);
    if (known !== undefined) refuseDamaged(known);
    const done = renewed.get(tenantId);
    if (done !== undefined) refuseForNow(done);
    closeUnused();
    const book = openSqlite(fileOf(tenantId), () => lastBook.enter(tenantId));
    try {
      const isSuspect = !proved.has(tenantId) && (lastBook.before.includes(tenantId) || existsSync(markOf(tenantId)));
      const isLarge = renewApart && statSync(fileOf(tenantId)).size > LARGE;
      const isBehind = isLarge && !isUpToDate(book, steps);
      if (isBehind) needRoom(fileOf(tenantId), 0.5);
      if (isBehind || (isLarge && isSuspect)) renew(tenantId, isSuspect);
      if (isSuspect) checkBook(tenantId, book);
      bringUpToDate(book, tenantId, steps);
    } catch (error) {
      book.close();
      throw error;
    }
    books.set(tenantId, { book, usedAt: now() });
    return book;
  };

  /** The books of years take minutes for it. The other shops work on meanwhile, and their own reads how far it is. */
  const renew = (tenantId: string, isSuspect: boolean) => {
    if (threads === MOST_RENEWED) refuseForNow(0);
    const thread = renewApart?.({ file: fileOf(tenantId), tenantId, isSuspect });
    threads += 1;
    lastBook.enterApart(tenantId);
    renewed.set(tenantId, 0);
    thread?.on('message', (news: RenewalNews) => {
      if ('done' in news) renewed.set(tenantId, news.done);
      else setAside(tenantId, news.damaged);
    });
    thread?.once('error', (error) => {
      console.error(`The book ${fileOf(tenantId)} can't be brought up to date:`, error);
      setTimeout(() => renewed.delete(tenantId), REST_MS).unref();
    });
    thread?.once('exit', (code) => {
      threads -= 1;
      if (code !== 0) return;
      renewed.delete(tenantId);
      if (damaged.has(tenantId)) return;
      proved.add(tenantId);
      rmSync(markOf(tenantId), { force: true });
    });
    refuseForNow(0);
  };

  /** After a sudden end of the server, which this book may have brought about. */
  const checkBook = (tenantId: string, book: SqliteLike) => {
    if (isReadable(book)) {
      rmSync(markOf(tenantId), { force: true });
      return mendIndexes(book);
    }
    const name = nameOf(book);
    setAside(tenantId, name);
    refuseDamaged(name);
  };

  const setAside = (tenantId: string, name: string) => {
    damaged.set(tenantId, name);
    try {
      writeFileSync(markOf(tenantId), '');
    } catch {
      // On a full disk it is found out anew after the next start.
    }
    console.error(`The book ${fileOf(tenantId)} is damaged and stays closed. Put it back from a copy.`);
  };

  /** A request may wait for something with its book in hand, but not for as long as this. */
  const closeUnused = () => {
    if (books.size < MOST_OPEN) return;
    for (const [tenantId, { book, usedAt }] of books) {
      if (now() - usedAt < UNUSED_MS) continue;
      book.close();
      books.delete(tenantId);
    }
  };

  const fill = (tenant: Tenant) => {
    const moment = new Date(now());
    const today = businessDay(moment, tenant.timezone);
    startLedger({ book: tenant.book, tenant, now: moment, today });
  };

  return {
    openBusiness(tenantId) {
      if (replaced.has(tenantId)) refuseForNow(progressOf(tenantId) ?? 0, BEING_RESTORED);
      const known = books.get(tenantId);
      if (!known && !existsSync(fileOf(tenantId))) refuseBook('is missing');
      if (known) known.usedAt = now();
      const book = known?.book ?? openBook(tenantId);
      const tenant = { id: tenantId, book, ...readProfile(book) };
      if (!known && !hasLedger(tenant)) book.transaction(() => fill(tenant));
      return tenant;
    },
    createBusiness(tenantId, profile) {
      const book = openBook(tenantId);
      const tenant = { id: tenantId, book, ...profile };
      book.transaction(() => {
        book.run('INSERT INTO server_business (only_row) VALUES (1)');
        saveProfile(book, profile);
        fill(tenant);
      });
      return tenant;
    },
    fileToRead(tenantId) {
      lastBook.enterApart(tenantId);
      return fileOf(tenantId);
    },
    copyOf: (tenantId) => fileOf(tenantId).replace(/sqlite$/, 'devices'),
    backupOf: (tenantId, backupId) => fileOf(tenantId).replace(/sqlite$/, `backup-${backupId}`),
    newPassingFile() {
      mkdirSync(passing, { recursive: true, mode: 0o700 });
      return join(passing, randomUUID());
    },
    takeBackup: (order) =>
      inLine(order.tenant.id, async () => {
        const { id } = order.tenant;
        const link: BackupLink = {
          tell: (done) => noteProgress(id, done),
          takeBook: async () => lend(id),
        };
        try {
          return await (takeApart && statSync(order.sent).size > SMALL_BACKUP
            ? hearThread(takeApart(order), link)
            : takeBackup(order, steps, link));
        } finally {
          takeBack(id);
          noteProgress(id);
        }
      }),
    close() {
      for (const { book } of books.values()) book.close();
      books.clear();
      lastBook.close();
    },
  };
}

/** Changes what a business says about itself; the settings family calls it. */
export function saveProfile(book: SqliteLike, changes: Partial<BusinessProfile>): void {
  for (const [field, column] of Object.entries(PROFILE_COLUMNS)) {
    const value = changes[field as keyof BusinessProfile];
    if (value !== undefined) book.run(`UPDATE server_business SET ${column} = ?`, [value]);
  }
}

const PROFILE_COLUMNS: Readonly<Record<keyof BusinessProfile, string>> = {
  name: 'name',
  currency: 'currency',
  timezone: 'timezone',
  countryCode: 'country_code',
  subdivision: 'subdivision',
  registrationStatus: 'registration_status',
};

function refuseBook(state: string): never {
  const sentence = "The book of this business {state} on the server. Put the server's data folder back from a copy.";
  refuse(503, 'BOOK_MISSING', [sentence, { state: [state] }]);
}

const BEING_RENEWED =
  'The books are being made ready after an update: {percent}% is done. The till goes on without them, and nothing is lost.';
const BEING_RESTORED = 'The backup is being brought back: {percent}% is done. Wait until the books are there again.';

function refuseForNow(done: number, sentence = BEING_RENEWED): never {
  refuse(503, 'BOOK_RENEWED', [sentence, { percent: Math.floor(done * 100) }]);
}

function refuseDamaged(name: string): never {
  refuse(503, 'BOOK_DAMAGED', [
    'The book of "{name}" is damaged on the server and was set aside. Put the server\'s data folder back from a copy.',
    { name },
  ]);
}

function readProfile(book: SqliteLike): BusinessProfile {
  const row = book.get('SELECT * FROM server_business');
  if (!row) refuseBook('is empty');
  const text = (value: SqlValue | undefined) => (value == null ? null : String(value));
  return {
    name: text(row.name) ?? '',
    currency: text(row.currency) ?? '',
    timezone: text(row.timezone) ?? 'UTC',
    countryCode: text(row.country_code),
    subdivision: text(row.subdivision),
    registrationStatus: text(row.registration_status),
  };
}
