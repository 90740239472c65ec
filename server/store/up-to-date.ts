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
import { accountGroups, mastersMigration, otherTaxRates } from '../ledger/masters-migration.ts';
import { ledgerMigration, refusalCodes } from '../ledger/migration.ts';
import { goodsAheadMigration } from '../ledger/stock/far-ahead.ts';
import { firstCountsMigration } from '../ledger/stock/first-counts.ts';
import { foundUncosted } from '../ledger/stock/found-uncosted.ts';
import { pastCostsMigration } from '../ledger/stock/past-costs.ts';
import {
  costsPutRightMigration,
  lateCostsMigration,
  movedCostsMigration,
  stockLayersMigration,
} from '../ledger/stock/stock-layers.ts';
import { leanBooks } from '../ledger/sync/lean-feed.ts';
import { resumedRatesMigration } from '../ledger/tax/tax-rates.ts';
import { namedEndsMigration } from '../ledger/withdrawn-terms.ts';
import { openPassing, openSqlite } from '../sqlite.ts';
import type { BookForm } from './businesses.ts';
import { type Migration, migrate } from './migrations.ts';
import { isReadable, mendIndexes } from './readable.ts';

/** Work on a book that takes a thread of its own. */
export interface Renewal {
  readonly file: string;
  readonly tenantId: string;
  /** The server may have ended over it, so every record is tried first. */
  readonly isSuspect: boolean;
}

/** How far it is, up to 1; or the name of a business whose book can't be read. */
export type RenewalNews = { readonly done: number } | { readonly damaged: string };

/** What the thread of a renewal does: it brings one book up to date. */
export function renewBook({ file, tenantId, isSuspect }: Renewal, families: readonly Migration[]): void {
  const tell = (news: RenewalNews) => parentPort?.postMessage(news);
  // To read a book through is half of the work.
  const tellRead = (done: number) => tell({ done: done / 2 });
  const tellRenewed = (done: number) => tell({ done: isSuspect ? (1 + done) / 2 : done });
  const book = openSqlite(file);
  try {
    if (isSuspect && !isReadable(book, tellRead)) {
      tell({ damaged: nameOf(book) });
      return;
    }
    if (isSuspect) mendIndexes(book);
    bringUpToDate(book, tenantId, [...OWN_MIGRATIONS, ...families], tellRenewed);
  } finally {
    book.close();
  }
}

export function bringUpToDate(
  book: SqliteLike,
  tenantId: string,
  steps: readonly Migration[],
  tell: (done: number) => void = () => {},
): void {
  openReady(book);
  migrateBook(book, tenantId, (done) => tell(done / 2));
  book.transaction(() => {
    migrate(book, steps, (done) => tell((1 + done) / 2));
    layStatistics(book);
  });
}

/** What every connection to a book needs, also where its tables are as they should be. */
export function openReady(book: SqliteLike): void {
  // Without it, a REPLACE deletes posted rows and skips the triggers that guard them.
  book.exec('PRAGMA recursive_triggers = ON');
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
    book.exec('PRAGMA cache_size = -128000');
    const taken = LOCAL_MIGRATIONS.filter(({ version }) => version <= form.schema);
    if (taken.length < LOCAL_MIGRATIONS.length) applyMigrations(book, tenantId, taken);
    else migrateBook(book, tenantId);
    migrate(
      book,
      steps.filter(({ id }) => form.steps.includes(id)),
    );
    fill(book);
    bringUpToDate(book, tenantId, steps);
    return book;
  } catch (error) {
    book.close();
    throw error;
  }
}

const isBegun = (book: SqliteLike): boolean =>
  book.get("SELECT COUNT(*) AS n FROM sqlite_schema WHERE name IN ('local_schema_version', 'server_migrations')")?.n ===
  2;

/** Whether a later release has written the book. What this one adds to it could lack sums that the later one relies on. */
export const isOfLaterRelease = (book: SqliteLike): boolean =>
  isBegun(book) && schemaVersion(book) > LOCAL_SCHEMA_VERSION;

export function isUpToDate(book: SqliteLike, steps: readonly Migration[]): boolean {
  if (!isBegun(book) || schemaVersion(book) < LOCAL_SCHEMA_VERSION) return false;
  const taken = new Set(book.all('SELECT id FROM server_migrations').map(({ id }) => id));
  return steps.every(({ id }) => taken.has(id));
}

/** The name of the business, as far as it can be read. */
export const nameOf = (book: SqliteLike): string =>
  Buffer.from(
    (book.get('SELECT CAST(name AS BLOB) AS name FROM server_business')?.name ?? []) as Uint8Array,
  ).toString();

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
  ledgerMigration,
  mastersMigration,
  accountGroups,
  otherTaxRates,
  moneyUnderParents,
  budgetsMigration,
  accountMonthsMigration,
  documentsMigration,
  wholeSigns,
  stockLayersMigration,
  movedCostsMigration,
  namedEndsMigration,
  resumedRatesMigration,
  lateCostsMigration,
  costsPutRightMigration,
  firstCountsMigration,
  importedEntriesMigration,
  entryAuthors,
  leanBooks,
  goodsTextsMigration,
  refusalCodes,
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
  goodsAheadMigration,
  foundUncosted,
];
