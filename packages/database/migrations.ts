import { accountDays, countAccountDays, openingsTakenBack } from './migrations/account-days.ts';
import { sumsByAccount } from './migrations/account-sums.ts';
import { controlTables } from './migrations/controls.ts';
import { coreTables, TABLES_WITHOUT_TENANT, tenantColumns } from './migrations/core.ts';
import { documentsByParty, linesByDocument, linesByParty } from './migrations/documents-by-party.ts';
import {
  baseVersions,
  exactLineQuantities,
  exactQuantities,
  taxRatesInPartsPerMillion,
} from './migrations/exact-quantities.ts';
import { goodsSoldByIndex } from './migrations/goods-sold.ts';
import { journalByDay } from './migrations/journal-by-day.ts';
import { indexesWithoutTenant, layTablesAnew, supersededEntries } from './migrations/lean-tables.ts';
import { appendOnlyLedger, balancedPostedEntries, immutablePostedLines } from './migrations/ledger-guards.ts';
import { manufacturingTables, planningTables, routingTables } from './migrations/manufacturing.ts';
import { dropRepeatedGuards } from './migrations/one-guard.ts';
import { outboxOperationFormat, SYNC_SCHEMA } from './migrations/outbox.ts';
import { countPartySums, partySums } from './migrations/party-sums.ts';
import { payrollPaymentTables, payrollTables, payrollTaxTables } from './migrations/payroll.ts';
import { lineDiscountAndTax, serviceLines } from './migrations/sale-lines.ts';
import { allowServiceSaleWarehouse } from './migrations/service-sale-warehouse.ts';
import { settledByDocument } from './migrations/settled-documents.ts';
import {
  accountCurrency,
  ageingContext,
  allocationHistory,
  cashFlowPurpose,
  documentAllocations,
} from './migrations/settlements.ts';
import { countSold, goodsBought, goodsWithoutCost, sold } from './migrations/sold.ts';
import { dropSpareIndexes } from './migrations/spare-indexes.ts';
import { countStock, stockSums } from './migrations/stock-sums.ts';
import { completeTenantGuards, tenantRelationships } from './migrations/tenant-guards.ts';
import newBook from './new-book.json';
import type { MigrationReport } from './open-book.ts';
import type { SqliteLike, SqlStatements } from './sqlite-like.ts';
import { layStatistics, writeStatistics } from './statistics.ts';

export interface Migration {
  version: number;
  name: string;
  sql: string;
  /** Runs after the script, in the same transaction. */
  after?: (db: SqlStatements) => void;
  /** Fills what the script has made, little by little, in the same transaction. It tells how far it is, up to 1. */
  fill?: (db: SqlStatements) => Iterable<number>;
}

/**
 * Each step of the schema, for good: books in the field stand at every one of them, so a change is a new step. After one,
 * `npx vitest run tests/database/migrations.test.ts -u` writes `new-book.json` anew.
 */
export const LOCAL_MIGRATIONS: readonly Migration[] = [
  { version: 1, name: 'initial_local_schema', sql: coreTables },
  { version: 2, name: 'outbox_operation_format', sql: outboxOperationFormat },
  { version: 3, name: 'add_tenant_id_for_multi_device_sync', sql: tenantColumns },
  { version: 4, name: 'accounting_excellence_controls', sql: controlTables },
  { version: 5, name: 'manufacturing_mrp_and_payroll', sql: manufacturingTables + payrollTables },
  { version: 6, name: 'manufacturing_payroll_hardening', sql: planningTables + payrollPaymentTables },
  { version: 7, name: 'enterprise_manufacturing_payroll', sql: routingTables + payrollTaxTables },
  { version: 8, name: 'tax_rate_parts_per_million', sql: taxRatesInPartsPerMillion },
  { version: 9, name: 'base_version_for_optimistic_concurrency', sql: baseVersions },
  { version: 10, name: 'quantities_are_scaled_integers', sql: exactLineQuantities },
  { version: 11, name: 'mirrored_quantities_are_scaled_integers', sql: exactQuantities },
  { version: 12, name: 'posted_ledger_is_append_only', sql: appendOnlyLedger },
  { version: 13, name: 'a_posted_entry_cannot_be_altered_or_unbalanced', sql: balancedPostedEntries },
  { version: 14, name: 'a_final_line_is_immutable_in_every_column', sql: immutablePostedLines },
  { version: 15, name: 'accounting_relationships_are_tenant_consistent', sql: tenantRelationships },
  { version: 16, name: 'restore_complete_tenant_relationship_guards', sql: completeTenantGuards },
  { version: 17, name: 'lines_and_allocations_found_by_their_document', sql: linesByDocument },
  { version: 18, name: 'lines_found_by_their_party', sql: linesByParty },
  { version: 19, name: 'server_managed_document_allocations', sql: documentAllocations },
  { version: 20, name: 'ledger_ageing_context', sql: ageingContext },
  { version: 21, name: 'allocation_history', sql: allocationHistory },
  { version: 22, name: 'local_cash_flow_purpose', sql: cashFlowPurpose },
  { version: 23, name: 'account_currency_for_offline_settlement', sql: accountCurrency },
  { version: 24, name: 'service_sale_details_and_reviewed_headers', sql: serviceLines },
  {
    version: 25,
    name: 'sale_line_discount_and_tax_evidence',
    sql: lineDiscountAndTax,
    after: allowServiceSaleWarehouse,
  },
  { version: 26, name: 'one_index_for_each_lookup', sql: dropSpareIndexes },
  { version: 27, name: 'sums_by_account_from_their_index', sql: sumsByAccount },
  { version: 28, name: 'one_guard_for_each_relationship', sql: dropRepeatedGuards },
  { version: 29, name: 'journal_by_day', sql: journalByDay },
  { version: 30, name: 'goods_sold_from_their_index', sql: goodsSoldByIndex },
  { version: 31, name: 'sums_by_account_and_day', sql: accountDays, fill: countAccountDays },
  { version: 32, name: 'settled_documents_from_their_index', sql: settledByDocument },
  { version: 33, name: 'documents_by_party', sql: documentsByParty },
  { version: 34, name: 'lines_with_their_document', sql: '', fill: layTablesAnew },
  { version: 35, name: 'indexes_without_tenant', sql: indexesWithoutTenant },
  { version: 36, name: 'superseded_entries_from_their_index', sql: supersededEntries },
  { version: 37, name: 'sums_of_what_was_sold', sql: sold, fill: countSold },
  { version: 38, name: 'opening_balances_taken_back', sql: openingsTakenBack },
  { version: 39, name: 'goods_without_cost_from_their_index', sql: goodsWithoutCost },
  { version: 40, name: 'what_was_paid_for_goods_from_its_index', sql: goodsBought },
  { version: 41, name: 'sums_by_party', sql: partySums, fill: countPartySums },
  { version: 42, name: 'stock_on_hand', sql: stockSums, fill: countStock },
  {
    version: 43,
    name: 'payment_terms_of_parties',
    sql: 'ALTER TABLE parties ADD COLUMN payment_terms_days INTEGER',
  },
];

/** The schema version that this release reads and writes. */
export const LOCAL_SCHEMA_VERSION = Math.max(...LOCAL_MIGRATIONS.map(({ version }) => version));

const VERSION_TABLE = `
CREATE TABLE IF NOT EXISTS local_schema_version (
  version INTEGER PRIMARY KEY,
  name TEXT NOT NULL,
  applied_at TEXT NOT NULL
)`;

// Tables that nothing here uses are named at the head of their file. They stay: stored books have them, and the phone application
// relies on them.

/** The tables whose rows may have no tenant before their relationships are guarded. */
const TENANT_TABLES = [
  ...TABLES_WITHOUT_TENANT,
  ...[controlTables, manufacturingTables, payrollTables, planningTables, payrollPaymentTables]
    .concat(routingTables, payrollTaxTables)
    .flatMap((script) => Array.from(script.matchAll(/CREATE TABLE IF NOT EXISTS (\w+)/g), ([, table = '']) => table))
    .filter((table) => table !== 'cash_flow_categories'),
];

/** Brings a book up to date; in a database that holds nothing of a book yet, it starts one. */
export function migrateBook(db: SqliteLike, tenantId: string, tell?: (done: number) => void): MigrationReport {
  const started = startNewBook(db);
  const { from, to, applied } = applyMigrations(db, tenantId, LOCAL_MIGRATIONS, tell);
  db.transaction(() => layStatistics(db));
  return { from: started.length ? 0 : from, to, applied: [...started, ...applied] };
}

/** Gives a new book at once what the steps leave together: one by one they keep a browser busy for a second or two. */
function startNewBook(db: SqliteLike): number[] {
  return db.transaction(() => Array.from(layOutNewBook(db)).flat());
}

/**
 * Lays out a new book little by little, for a page that has to answer meanwhile. The transaction is the caller's. Does nothing
 * where there is a book; at last it gives the steps that need not be taken any more.
 */
export function* layOutNewBook(db: SqlStatements): Generator<number[]> {
  const isBook = db.all('SELECT name FROM sqlite_schema').some(({ name }) => String(name) in newBook.schema);
  if (isBook) return;
  for (const sql of Object.values(newBook.schema)) {
    db.exec(sql);
    yield [];
  }
  writeStatistics(db, newBook.statistics);
  const taken = LOCAL_MIGRATIONS.filter(({ version }) => version <= newBook.version);
  for (const migration of taken) record(db, migration);
  yield taken.map(({ version }) => version);
}

/** Each step and its record are committed together, so a failed one is tried again. */
export function applyMigrations(
  db: SqliteLike,
  tenantId: string,
  migrations: readonly Migration[],
  tell: (done: number) => void = () => {},
): MigrationReport {
  const { from, due } = migrationsDue(db, migrations);
  const putBack = setReferencesAside(db);
  try {
    for (const [at, migration] of due.entries()) {
      tell(at / due.length);
      db.transaction(() => {
        // Another server may have taken it until now.
        if (schemaVersion(db) >= migration.version) return;
        for (const done of apply(db, tenantId, migration)) tell((at + done) / due.length);
      });
    }
  } finally {
    putBack();
  }
  return { from, to: schemaVersion(db), applied: due.map(({ version }) => version) };
}

/** Takes the open steps little by little, for a page that has to answer meanwhile. Nobody else may use the book until then. */
export function* bringUpToDate(db: SqlStatements, tenantId: string): Generator<unknown> {
  const { due } = migrationsDue(db, LOCAL_MIGRATIONS);
  const putBack = setReferencesAside(db);
  for (const migration of due) {
    db.exec('BEGIN');
    yield* apply(db, tenantId, migration);
    db.exec('COMMIT');
    yield;
  }
  putBack();
}

/**
 * A step that lays a table anew drops the old one, and with it would go whatever refers to its rows. Within a transaction SQLite
 * changes nothing in this. Gives what puts it back.
 */
function setReferencesAside(db: SqlStatements): () => void {
  const { foreign_keys: before = 0 } = db.get('PRAGMA foreign_keys') ?? {};
  db.exec('PRAGMA foreign_keys = OFF');
  return () => db.exec(`PRAGMA foreign_keys = ${before}`);
}

function migrationsDue(db: SqlStatements, migrations: readonly Migration[]) {
  db.exec(VERSION_TABLE);
  db.exec(SYNC_SCHEMA);
  const from = schemaVersion(db);
  return { from, due: migrations.filter(({ version }) => version > from) };
}

function* apply(db: SqlStatements, tenantId: string, migration: Migration): Generator<number> {
  const { version, sql, after, fill } = migration;
  if (version === 15) adoptRowsWithoutTenant(db, TENANT_TABLES, tenantId);
  db.exec(sql);
  after?.(db);
  if (fill) yield* fill(db);
  if (version === 3) adoptRowsWithoutTenant(db, TABLES_WITHOUT_TENANT, tenantId);
  record(db, migration);
}

function record(db: SqlStatements, { version, name }: Migration): void {
  db.run('INSERT INTO local_schema_version (version, name, applied_at) VALUES (?, ?, ?)', [
    version,
    name,
    new Date().toISOString(),
  ]);
}

export function schemaVersion(db: SqlStatements): number {
  return Number(db.get('SELECT COALESCE(MAX(version), 0) AS version FROM local_schema_version')?.version ?? 0);
}

function adoptRowsWithoutTenant(db: SqlStatements, tables: readonly string[], tenantId: string): void {
  for (const table of tables) db.run(`UPDATE ${table} SET tenant_id = ? WHERE tenant_id = ''`, [tenantId]);
}
