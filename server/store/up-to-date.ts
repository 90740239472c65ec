/*
 * Brings one business's book, an SQLite database, to the schema and steps that this release knows.
 * A renewal opens the book, reads it through if it is suspect, and hands it to the updating
 * function, which runs the shared schema migrations first and then the server's steps. The
 * drafting function starts from an older form, lets its caller fill the book, and ends in the same
 * update, so new steps also meet data written before them. The checks look at two records inside
 * the book, its schema version and the ids in server_migrations. Progress runs from 0 to 1 across
 * all stages.
 */
import { parentPort } from 'node:worker_threads';
import {
  applyMigrations,
  LOCAL_MIGRATIONS,
  LOCAL_SCHEMA_VERSION,
  migrateBook,
  schemaVersion,
} from '../../packages/database/migrations.ts';
import type { SqliteLike } from '../../packages/database/sqlite-like.ts';
import { layStatistics } from '../../packages/database/statistics.ts';
import { moneyUnderParents } from '../ledger/accounts/cash-and-bank.ts';
import { entryAuthors } from '../ledger/accounts/entry-authors.ts';
import { accountMonthsMigration, budgetsMigration } from '../ledger/budgets/budgets-migration.ts';
import { documentsMigration, wholeSigns } from '../ledger/documents-migration.ts';
import { goodsTextsMigration } from '../ledger/goods-texts.ts';
import { importedEntriesMigration } from '../ledger/imports/journal.ts';
import { accountGroups, mastersMigration, otherTaxRates, partyTerms } from '../ledger/masters-migration.ts';
import { ledgerMigration, refusalCodes, refusalQuestions } from '../ledger/migration.ts';
import { namedEndsMigration } from '../ledger/named-ends.ts';
import { statesOfOldBooks } from '../ledger/stock/old-books.ts';
import {
  countsMigration,
  EARLIER_STOCK_STEPS,
  firstCountsMigration,
  momentsMigration,
  pastCostsMigration,
  statesMigration,
  typedPricesMigration,
} from '../ledger/stock/tables.ts';
import { leanBooks } from '../ledger/sync/lean-feed.ts';
import { resumedRatesMigration } from '../ledger/tax/tax-rates.ts';
import { openPassing, openSqlite } from '../sqlite.ts';
import type { BookForm } from './businesses.ts';
import { isSuspect, readThrough } from './damaged-book.ts';
import { type Migration, migrate } from './migrations.ts';

/** Work on a book that takes a thread of its own. */
export interface Renewal {
  readonly file: string;
  readonly tenantId: string;
}

/** What the thread of a renewal does: it brings one book up to date, and says how far it is, up to 1. */
export function renewBook({ file, tenantId }: Renewal, families: readonly Migration[]): void {
  // On the main thread parentPort is null, and then the progress is dropped while the work goes
  // on.
  const tell = (done: number) => parentPort?.postMessage(done);
  const book = openSqlite(file);
  try {
    // To read a book through is half of the work.
    const begin = isSuspect(file) ? 0.5 : 0;
    // A reading that is half through is told as 0.25, since 0.5 * 0.5 is sent. When readThrough
    // gives false, no migration touches the book, and the finally below still closes it.
    if (begin > 0 && !readThrough(file, book, (done) => tell(done * begin))) return;
    // What is left of the scale belongs to the update: half of it done is told as 0.75 after a
    // reading, and as 0.5 without one.
    bringUpToDate(book, tenantId, [...OWN_MIGRATIONS, ...families], (done) => tell(begin + done * (1 - begin)));
  } finally {
    book.close();
  }
}

/**
 * The shared migrations go first and outside the transaction below. The server's steps and the
 * statistics share that transaction, so a failure in either leaves neither behind.
 */
export function bringUpToDate(
  book: SqliteLike,
  tenantId: string,
  steps: readonly Migration[],
  tell: (done: number) => void = () => {},
): void {
  migrateBook(book, tenantId, (done) => tell(done / 2));
  book.transaction(() => {
    // Carries on where migrateBook stopped: 0 becomes 0.5, and 0.5 becomes 0.75.
    migrate(book, steps, (done) => tell((1 + done) / 2));
    layStatistics(book);
  });
}

/** Makes a book in a file of its own: `fill` writes it in the form of an earlier release, and then it is brought up to date. */
export function draftBook(
  file: string,
  tenantId: string,
  form: BookForm,
  steps: readonly Migration[],
  fill: (book: SqliteLike) => void,
): SqliteLike {
  const book = openPassing(file);
  try {
    // A negative size is counted in KiB, so this allows the connection a page cache of about 131
    // MB.
    book.exec('PRAGMA cache_size = -128000');
    // With a form.schema of 5, the migrations up to and including version 5 are taken. If that is
    // all of them, the book goes the ordinary way through migrateBook.
    const taken = LOCAL_MIGRATIONS.filter(({ version }) => version <= form.schema);
    if (taken.length < LOCAL_MIGRATIONS.length) applyMigrations(book, tenantId, taken);
    else migrateBook(book, tenantId);
    // The order comes from `steps`, not from the form. Steps that the form doesn't name wait for
    // bringUpToDate below, which runs them on a filled book.
    migrate(
      book,
      steps.filter(({ id }) => form.steps.includes(id)),
    );
    fill(book);
    bringUpToDate(book, tenantId, steps);
    // The book is handed over open, so closing it is up to the caller. After a failure the caller
    // has nothing to close, which is why the catch does it.
    return book;
  } catch (error) {
    book.close();
    throw error;
  }
}

/**
 * Both tables have to be there. With one of them missing, the queries of the two checks below
 * could fail instead of answering no.
 */
const isBegun = (book: SqliteLike): boolean =>
  book.get("SELECT COUNT(*) AS n FROM sqlite_schema WHERE name IN ('local_schema_version', 'server_migrations')")?.n ===
  2;

/** Whether a later release has written the book. What this one adds to it could lack sums that the later one relies on. */
export const isOfLaterRelease = (book: SqliteLike): boolean =>
  isBegun(book) && schemaVersion(book) > LOCAL_SCHEMA_VERSION;

/** Reads no text: the book may be damaged. */
export function isUpToDate(book: SqliteLike, steps: readonly Migration[]): boolean {
  // A schema newer than ours passes here; isOfLaterRelease is what tells such a book apart.
  if (!isBegun(book) || schemaVersion(book) < LOCAL_SCHEMA_VERSION) return false;
  // The ids travel as one JSON array in a single parameter, however many steps there are.
  const taken = book.get('SELECT COUNT(*) AS n FROM server_migrations WHERE id IN (SELECT value FROM json_each(?))', [
    JSON.stringify(steps.map(({ id }) => id)),
  ]);
  // Ids in the table that `steps` lacks aren't counted, so they do no harm. The ids in `steps`
  // must differ from each other: one listed twice is found once, and the book would never count as
  // up to date.
  return taken?.n === steps.length;
}

/**
 * A book remembers a step by its id, so a changed id makes isUpToDate say no for books that took
 * the step under the old one. The list isn't sorted by id; what alters a table stands after what
 * creates it, as with server_refusals.
 */
export const OWN_MIGRATIONS: readonly Migration[] = [
  {
    id: '2026-12-27 refusals',
    sql: `
      CREATE TABLE server_refusals (
        seq INTEGER PRIMARY KEY,
        person_id TEXT NOT NULL,
        key TEXT NOT NULL,
        method TEXT NOT NULL,
        path TEXT NOT NULL,
        body_digest TEXT NOT NULL,
        status INTEGER NOT NULL,
        answer TEXT NOT NULL,
        UNIQUE (person_id, key, method, path)
      );`,
  },
  { id: '2027-01-02 refused requests', sql: 'ALTER TABLE server_refusals ADD COLUMN request_id TEXT' },
  ledgerMigration,
  mastersMigration,
  accountGroups,
  otherTaxRates,
  partyTerms,
  moneyUnderParents,
  budgetsMigration,
  accountMonthsMigration,
  documentsMigration,
  wholeSigns,
  ...EARLIER_STOCK_STEPS,
  namedEndsMigration,
  resumedRatesMigration,
  firstCountsMigration,
  importedEntriesMigration,
  entryAuthors,
  leanBooks,
  goodsTextsMigration,
  refusalCodes,
  refusalQuestions,
  {
    id: '0000 business',
    sql: `
      CREATE TABLE server_business (
        only_row INTEGER PRIMARY KEY CHECK (only_row = 1),
        name TEXT NOT NULL DEFAULT '',
        currency TEXT NOT NULL DEFAULT '',
        timezone TEXT NOT NULL DEFAULT 'UTC',
        country_code TEXT,
        subdivision TEXT,
        registration_status TEXT
      );
      CREATE TABLE server_submissions (
        person_id TEXT NOT NULL,
        key TEXT NOT NULL,
        method TEXT NOT NULL,
        path TEXT NOT NULL,
        body_digest TEXT NOT NULL,
        status INTEGER NOT NULL,
        answer TEXT NOT NULL,
        accepted_at TEXT NOT NULL,
        PRIMARY KEY (person_id, key, method, path)
      ) WITHOUT ROWID;`,
  },
  pastCostsMigration,
  momentsMigration,
  countsMigration,
  statesMigration,
  typedPricesMigration,
  statesOfOldBooks,
];
