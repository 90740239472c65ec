import { randomUUID } from 'node:crypto';
import { existsSync, mkdirSync, statSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { Worker } from 'node:worker_threads';
import type { SqliteLike, SqlValue } from '../../packages/database/sqlite-like.ts';
import { businessDay } from '../../packages/shared/business-day.ts';
import { openLines } from '../http/apart.ts';
import { BEING_WRITTEN, refuse, refuseForNow } from '../http/refusal.ts';
import { type BackupLink, type BackupOrder, takeBackup } from '../ledger/backup/backup.ts';
import { hasLedger, startLedger } from '../ledger/new-ledger.ts';
import { wakeAll } from '../ledger/sync/listeners.ts';
import { BUSY_MS, openSqlite } from '../sqlite.ts';
import { flushAlong } from './flush-along.ts';
import { openLastBook } from './last-book.ts';
import type { Migration } from './migrations.ts';
import { createRenewals } from './renewals.ts';
import { hasRoom, needBytes } from './room.ts';
import { OWN_MIGRATIONS, type Renewal } from './up-to-date.ts';
import { ALONE, markOf, placesIn, workplaceOf } from './workplace.ts';
import { openWorks, type Works } from './works.ts';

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
  /** What servers that share the books do one by one. */
  readonly works: Works;
  /** How many bytes the book of a business has. */
  sizeOf(tenantId: string): number;
  /** Where the copy for new devices lies, or will lie. */
  copyOf(tenantId: string): string;
  /** Where a backup that the server keeps lies, or will lie. */
  backupOf(tenantId: string, backupId: string): string;
  /** A name for a temporary file, which the next start deletes. */
  newPassingFile(): string;
  /** A name for a packed backup that is about to be sent. */
  newParcel(tenantId: string): string;
  /** Tries a backup, or replaces the business's books with it, while the other shops work on. */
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
  { server = ALONE, renewApart }: BusinessTerms = {},
): Businesses {
  const passing = workplaceOf(folder, server);
  const books = new Map<string, { book: SqliteLike; inode: number | undefined; usedAt: number }>();
  const lastBook = openLastBook(join(passing, 'last-book'));
  const works = openWorks(placesIn(folder), server, now);
  /** Books to which another thread writes, each with the function that stops flushing it. */
  const lent = new Map<string, () => void>();
  const inLine = openLines(1);
  const steps = [...OWN_MIGRATIONS, ...migrations];
  const fileOf = (tenantId: string) => {
    if (!/^[0-9a-f-]{36}$/.test(tenantId)) throw new Error('A business id is a UUID');
    return join(folder, `${tenantId}.sqlite`);
  };

  const renewals = createRenewals({ fileOf, steps, lastBook, works, renewApart });

  /** Lends a book to another thread. Until it is back, nobody here waits for its lock: that would hold up all shops. */
  const lend = (tenantId: string) => {
    lent.set(tenantId, flushAlong(fileOf(tenantId)));
    lastBook.enterApart(tenantId);
    books.get(tenantId)?.book.exec('PRAGMA busy_timeout = 0');
  };
  const takeBack = (tenantId: string) => {
    lent.get(tenantId)?.();
    lent.delete(tenantId);
    books.get(tenantId)?.book.exec(`PRAGMA busy_timeout = ${BUSY_MS}`);
    wakeAll(tenantId);
  };

  const refuseReplaced = (tenantId: string) => {
    const done = works.doneOf(`restore ${tenantId}`);
    if (done !== undefined) refuseForNow(BEING_RESTORED, done);
  };
  const refuseLent = (tenantId: string) => {
    if (!lent.has(tenantId)) return;
    refuseReplaced(tenantId);
    throw BEING_WRITTEN;
  };

  const openBook = (tenantId: string) => {
    renewals.refuseUnready(tenantId);
    closeUnused();
    const file = openSqlite(fileOf(tenantId), () => lastBook.enter(tenantId));
    const book: SqliteLike = {
      ...file,
      // Also asked here, for a request that began before the book was lent. If its statement met the lock of the other thread,
      // no later one could write any more.
      run(sql, params) {
        refuseLent(tenantId);
        file.run(sql, params);
      },
      transaction(body) {
        refuseLent(tenantId);
        return file.transaction(body);
      },
    };
    try {
      renewals.makeReady(tenantId, book);
    } catch (error) {
      book.close();
      throw error;
    }
    books.set(tenantId, { book, inode: inodeOf(fileOf(tenantId)), usedAt: now() });
    return book;
  };

  /**
   * The book, if it is open here and still the one. Another server may have ended over it since, and somebody put another file in its
   * place.
   */
  const openedBook = (tenantId: string) => {
    const known = books.get(tenantId);
    const file = fileOf(tenantId);
    if (!known || (known.inode === inodeOf(file) && !existsSync(markOf(file)))) return known;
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
      refuseReplaced(tenantId);
      const known = openedBook(tenantId);
      if (!known && !existsSync(fileOf(tenantId))) refuseBook('is missing');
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
    fileToRead(tenantId) {
      lastBook.enterApart(tenantId);
      return fileOf(tenantId);
    },
    works,
    sizeOf: (tenantId) => statSync(fileOf(tenantId)).size,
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
    takeBackup: (order) =>
      inLine(order.tenant.id, async () => {
        const { id } = order.tenant;
        const [backup, restore] = [`backup ${id}`, `restore ${id}`] as const;
        let isTaken = false;
        const link: BackupLink = {
          tell(done) {
            works.tell(backup, done);
            if (isTaken) works.tell(restore, done);
          },
          async takeBook() {
            if (!works.take(restore)) refuseForNow(BEING_RESTORED, works.doneOf(restore) ?? 0);
            isTaken = true;
            works.tell(restore, works.doneOf(backup) ?? 0);
            lend(id);
          },
        };
        try {
          return await takeBackup(order, steps, link);
        } finally {
          if (isTaken) works.end(restore);
          if (isTaken) takeBack(id);
          works.end(backup);
        }
      }),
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

const inodeOf = (file: string) => statSync(file, { throwIfNoEntry: false })?.ino;

function refuseBook(state: string): never {
  const sentence = 'The book of this business {state} on the server. Put its files back from a copy.';
  refuse(503, 'BOOK_MISSING', [sentence, { state: [state] }]);
}

const BEING_RESTORED = 'The backup is being brought back: {percent}% is done. Wait until the books are there again.';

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
