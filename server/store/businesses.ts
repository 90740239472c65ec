import { randomUUID } from 'node:crypto';
import { existsSync, mkdirSync, statSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { Worker } from 'node:worker_threads';
import type { SqliteLike, SqlValue } from '../../packages/database/sqlite-like.ts';
import { businessDay } from '../../packages/shared/business-day.ts';
import { BEING_WRITTEN, faultyBook, refuseForNow } from '../http/refusal.ts';
import { type BackupLink, type BackupOrder, takeBackup } from '../ledger/backup/backup.ts';
import { hasLedger, startLedger } from '../ledger/new-ledger.ts';
import { isFull, openSqlite } from '../sqlite.ts';
import { isSuspect } from './damaged-book.ts';
import { openLastBook } from './last-book.ts';
import type { Migration } from './migrations.ts';
import { createRenewals } from './renewals.ts';
import { hasRoom, needBytes } from './room.ts';
import { OWN_MIGRATIONS, type Renewal } from './up-to-date.ts';
import { placesIn, workplaceOf } from './workplace.ts';
import { openWorks, type Work, type Works } from './works.ts';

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
  /** The file of its book. */
  fileOf(tenantId: string): string;
  /** What servers that share the books do one by one. */
  readonly works: Works;
  /** Where the copy for new devices lies, or will lie. */
  copyOf(tenantId: string): string;
  /** Where a backup that the server keeps lies, or will lie. */
  backupOf(tenantId: string, backupId: string): string;
  /** A name for a temporary file, which the next start deletes. */
  newPassingFile(): string;
  /** A name for a packed backup that is about to be sent. */
  newParcel(tenantId: string): string;
  /** Tries a backup, or replaces the business's books with it. */
  takeBackup(order: BackupOrder): object;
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
/** The most of a book's size that its packed backup takes: mostly it is a twentieth. */
const PACKED = 0.25;

export interface BusinessTerms {
  /** The name of this server, if it shares the books with others. */
  readonly server?: string | undefined;
  /** Starts a thread for a large book that is to be brought up to date. */
  readonly renewApart?: ((renewal: Renewal) => Worker) | undefined;
}

export function createBusinesses(
  folder: string,
  migrations: readonly Migration[],
  now: () => number = Date.now,
  { server = 'alone', renewApart }: BusinessTerms = {},
): Businesses {
  const passing = workplaceOf(folder, server);
  const books = new Map<string, { book: SqliteLike; inode: Inode; log: Inode; usedAt: number }>();
  const lastBook = openLastBook(join(passing, 'last-book'));
  const works = openWorks(placesIn(folder), server, now);
  const steps = [...OWN_MIGRATIONS, ...migrations];
  const fileOf = (tenantId: string) => {
    if (!/^[0-9a-f-]{36}$/.test(tenantId)) throw new Error('A business id is a UUID');
    return join(folder, `${tenantId}.sqlite`);
  };

  const renewals = createRenewals({ fileOf, steps, works, renewApart });

  const openBook = (tenantId: string) => {
    renewals.refuseUnready(tenantId);
    closeUnused();
    const book = openSqlite(fileOf(tenantId), () => lastBook.enter(tenantId));
    try {
      renewals.makeReady(tenantId, book);
    } catch (error) {
      book.close();
      throw error;
    }
    const file = fileOf(tenantId);
    books.set(tenantId, { book, inode: inodeOf(file), log: inodeOf(`${file}-wal`), usedAt: now() });
    return book;
  };

  /**
   * The book, if it is open here and still the one. Another server may have ended over it since, and somebody put another file in its
   * place.
   */
  const openedBook = (tenantId: string) => {
    const known = books.get(tenantId);
    const file = fileOf(tenantId);
    if (!known) return undefined;
    const [isSame, hasLog] = [known.inode === inodeOf(file), known.log === inodeOf(`${file}-wal`)];
    if (isSame && hasLog && !isSuspect(file)) return known;
    if (isSame && !hasLog) saveLog(known.book);
    known.book.close();
    books.delete(tenantId);
    return undefined;
  };

  /** Once too many are open, closes those unused for half an hour. No request keeps a book in hand for so long. */
  const closeUnused = () => {
    if (books.size < MOST_OPEN) return;
    for (const [tenantId, { book, usedAt }] of books) {
      if (now() - usedAt < UNUSED_MS) continue;
      book.close();
      books.delete(tenantId);
    }
  };

  const newPassingFile = () => {
    mkdirSync(passing, { recursive: true, mode: 0o700 });
    return join(passing, randomUUID());
  };

  const fill = (tenant: Tenant) => {
    const moment = new Date(now());
    const today = businessDay(moment, tenant.timezone);
    startLedger({ book: tenant.book, tenant, now: moment, today });
  };

  return {
    openBusiness(tenantId) {
      const restored = works.doneOf(`restore ${tenantId}`);
      if (restored !== undefined) refuseForNow(BEING_RESTORED, restored);
      const known = openedBook(tenantId);
      if (!known && !existsSync(fileOf(tenantId))) throw faultyBook('BOOK_MISSING', 'is missing');
      if (known) known.usedAt = now();
      const book = known?.book ?? openBook(tenantId);
      const tenant = { id: tenantId, book, ...readProfile(book) };
      if (!known && !hasLedger(tenant)) book.transaction(() => hasLedger(tenant) || fill(tenant));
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
    fileOf,
    works,
    copyOf: (tenantId) => fileOf(tenantId).replace(/sqlite$/, 'devices'),
    backupOf: (tenantId, backupId) => fileOf(tenantId).replace(/sqlite$/, `backup-${backupId}`),
    newPassingFile,
    newParcel(tenantId) {
      const file = newPassingFile();
      const size = statSync(fileOf(tenantId)).size * PACKED;
      if (hasRoom(passing, size)) return file;
      // On a full disk people need a backup most. The system's folder for temporary files often lies on another disk.
      const other = join(tmpdir(), `zarlen-${randomUUID()}`);
      needBytes(other, size);
      return other;
    },
    takeBackup(order) {
      const { id } = order.tenant;
      const restore = `restore ${id}` as const;
      let work: Work = `backup ${id}`;
      const link: BackupLink = {
        tell: (done) => works.tell(work, done),
        takeBook(done) {
          if (!works.take(restore, done)) refuseForNow(BEING_RESTORED, works.doneOf(restore) ?? 0);
          works.end(work);
          work = restore;
        },
      };
      try {
        return takeBackup(order, steps, link);
      } finally {
        works.end(work);
      }
    },
    close() {
      for (const { book } of books.values()) book.close();
      books.clear();
      lastBook.close();
      works.close();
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

type Inode = number | undefined;
const inodeOf = (file: string): Inode => statSync(file, { throwIfNoEntry: false })?.ino;

/**
 * Somebody has deleted the log of an open book. Whoever has that open still has it, with the latest sales: they go into the book
 * before a new log is begun.
 */
function saveLog(book: SqliteLike): void {
  let isBusy = false;
  try {
    isBusy = book.get('PRAGMA wal_checkpoint(TRUNCATE)')?.busy !== 0;
  } catch (error) {
    // On a full disk the log stays open until there is room. Otherwise another server has saved it, and writes to a new one.
    if (isFull(error)) throw error;
  }
  if (isBusy) throw BEING_WRITTEN;
}

const BEING_RESTORED = 'The backup is being brought back: {percent}% is done. Wait until the books are there again.';

function readProfile(book: SqliteLike): BusinessProfile {
  const row = book.get('SELECT * FROM server_business');
  if (!row) throw faultyBook('BOOK_MISSING', 'is empty');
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
