/*
 * Checks the steps that bring a book from any earlier version to the present one. An old book is
 * made by running only the first step and filling it with a day of trade; it is then upgraded step
 * by step and in one go, and both results must equal a newly made book in schema and keep their
 * figures. Other tests stop at a chosen version, damage the book and check that a failed upgrade
 * leaves its schema untouched. A snapshot ties the stored description of a new book to what the
 * steps make.
 */
import { expect, test } from 'vitest';
import { insert } from '../../packages/database/insert.ts';
import { LocalDatabase } from '../../packages/database/local-database.ts';
import { applyMigrations, LOCAL_MIGRATIONS, LOCAL_SCHEMA_VERSION } from '../../packages/database/migrations.ts';
import type { SqliteLike } from '../../packages/database/sqlite-like.ts';
import { layStatistics } from '../../packages/database/statistics.ts';
import { identity, openBook, openSql, SHOP } from './book.ts';

/**
 * Counts on the steps being listed in order from version 1, so the first `version` of them lead to
 * exactly that version.
 */
const upTo = (version: number) => LOCAL_MIGRATIONS.slice(0, version);
const at = '2020-01-01T00:00:00.000Z';

const money = { currency: 'PKR' };

/** What a shop wrote while its book was of the first version, when quantities were floating-point numbers. */
// biome-ignore format: one row a line
const FIRST_DAY: [table: string, row: Parameters<typeof insert>[2]][] = [
  ['accounts', { id: 'cash', code: '1000', name: 'Cash', type: 'Asset' }],
  ['accounts', { id: 'income', code: '4000', name: 'Sales', type: 'Income' }],
  ['warehouses', { id: 'store', code: 'MAIN', name: 'Main store' }],
  ['parties', { id: 'buyer', party_type: 'customer', display_name: 'Ayesha', ...money }],
  ['products', { id: 'rice', sku: 'RICE', name: 'Rice', reorder_level: 1.5, ...money }],
  ['products', { id: 'salt', sku: 'SALT', name: 'Salt', ...money }],
  ['sales', { id: 'sale', invoice_no: '1', warehouse_id: 'store', sale_date: '2020-01-01', created_at: at, ...money }],
  ['sale_items', { id: 'item', sale_id: 'sale', line_no: 1, product_id: 'rice', qty: 1.23456, unit_price_minor: 900, line_total_minor: 1111, ...money }],
  ['stock_movements', { id: 'out', product_id: 'rice', warehouse_id: 'store', movement_date: '2020-01-01', movement_type: 'sale', qty_delta: -3, source_type: 'sale', ...money }],
  ['journal_entries', { id: 'entry', entry_date: '2020-01-01', state: 'final', created_at: at, ...money }],
  ['journal_lines', { id: 'debit', journal_entry_id: 'entry', line_no: 1, account_id: 'cash', party_id: 'buyer', debit_minor: 1111, ...money }],
  ['journal_lines', { id: 'credit', journal_entry_id: 'entry', line_no: 2, account_id: 'income', credit_minor: 1111, ...money }],
  ['journal_entries', { id: 'replaced', entry_date: '2020-01-01', state: 'superseded', created_at: at, ...money }],
  ['journal_lines', { id: 'gone', journal_entry_id: 'replaced', line_no: 1, account_id: 'cash', party_id: 'buyer', debit_minor: 9, ...money }],
  ['sync_state', { tenant_id: SHOP, last_pulled_seq: 40 }],
];

/** A book of the first version, with one day of trade in it. */
function oldBook() {
  const db = openSql();
  applyMigrations(db, SHOP, upTo(1));
  // The trade rows name no business, and the upgrade must assign them to SHOP. The posted entry
  // goes in before its lines, an order that the present guards would refuse.
  for (const [table, row] of FIRST_DAY) insert(db, table, row);
  return db;
}

/**
 * Sorted by type and name, so two books count as equal whatever order their tables were made in,
 * while any difference in the SQL text shows.
 */
const schemaOf = (db: SqliteLike) => db.all('SELECT type, name, sql FROM sqlite_schema ORDER BY type, name');

test('a new book starts with what the steps leave', async () => {
  const db = openSql();
  applyMigrations(db, SHOP, LOCAL_MIGRATIONS);
  // Keeps the order of creation, so that the statements can be run again from the top. Indexes
  // that SQLite makes by itself have no SQL and are left out.
  const made = db.all('SELECT name, sql FROM sqlite_schema WHERE sql IS NOT NULL ORDER BY rowid');
  // Comes after the schema has been read, so the schema part holds only what the steps made.
  layStatistics(db);
  const newBook = {
    version: LOCAL_SCHEMA_VERSION,
    schema: Object.fromEntries(made.map(({ name, sql }) => [name, sql])),
    statistics: db.all('SELECT * FROM sqlite_stat1 ORDER BY rowid'),
  };
  // `vitest -u` writes the file anew after a change of the steps.
  await expect(`${JSON.stringify(newBook, null, 2)}\n`).toMatchFileSnapshot('../../packages/database/new-book.json');
});

test('a book of every earlier version becomes the same book, with its trade in it', () => {
  const first = oldBook().getDb().export();
  let image = first;
  const evidence = { entry_id: 'entry', tenant_id: SHOP, context: '{}' };
  for (const { version, sql: script } of LOCAL_MIGRATIONS.slice(1)) {
    // Each step starts from an exported image, as if the shop had closed the book on that version
    // and opened it with the next.
    const sql = openSql(image);
    const { db } = new LocalDatabase(sql, identity);
    expect(applyMigrations(db, SHOP, upTo(version))).toEqual({ from: version - 1, to: version, applied: [version] });
    // The table appears partway through the steps. Its row is written as soon as it exists, so
    // that all later steps have to carry it along.
    if (script.includes('CREATE TABLE journal_cash_flow_evidence')) insert(db, 'journal_cash_flow_evidence', evidence);
    image = sql.getDb().export();
  }

  expect(openSql(image).all('SELECT * FROM journal_cash_flow_evidence')).toEqual([evidence]);

  const schema = schemaOf(openBook().db);
  // The first book went through every version one at a time, the second goes from version 1 to the
  // present in a single call. Both must end the same.
  for (const book of [openBook(image), openBook(first)]) {
    const { db } = book;
    book.assertUsable();
    expect(schemaOf(db)).toEqual(schema);
    // Quantities turn into ten-thousandths, rounded: 1.23456 becomes 12,345.6 and then 12,346.
    expect(db.get('SELECT tenant_id, qty_scaled, tax_minor FROM sale_items')).toEqual({
      tenant_id: SHOP,
      qty_scaled: 12_346,
      tax_minor: 0,
    });
    expect(db.get('SELECT qty_delta_scaled FROM stock_movements')).toEqual({ qty_delta_scaled: -30_000 });
    // The reorder level of 1.5 becomes 15,000. Salt never had one and keeps null, which must not
    // turn into a level of zero.
    expect(db.all('SELECT reorder_level_scaled AS level FROM products ORDER BY id')).toEqual([
      { level: 15_000 },
      { level: null },
    ]);
    expect(db.get('SELECT COUNT(*) AS n FROM sales WHERE tenant_id = ?', [SHOP])).toEqual({ n: 1 });
    // The sums are built from the old lines. The superseded entry's debit of 9 is left out, so
    // cash shows 1,111 and not 1,120.
    expect(db.all('SELECT account_id, lines, debit_minor, credit_minor FROM account_days')).toEqual([
      { account_id: 'cash', lines: 1, debit_minor: 1111, credit_minor: 0 },
      { account_id: 'income', lines: 1, debit_minor: 0, credit_minor: 1111 },
    ]);
    expect(db.all('SELECT * FROM party_sums')).toEqual([
      { account_id: 'cash', party_id: 'buyer', lines: 1, net_minor: 1111 },
    ]);
    expect(db.all('SELECT qty_scaled FROM stock_sums')).toEqual([{ qty_scaled: -30_000 }]);
    // Each line has an id that is made of its entry's and its number.
    expect(
      db.all("SELECT id, line_no, memo FROM journal_lines WHERE journal_entry_id = 'entry' ORDER BY line_no"),
    ).toMatchObject([
      { id: '00000001', line_no: 1 },
      { id: '00000002', line_no: 2 },
    ]);
    // Tables that are rebuilt could leave rows pointing at nothing, and this lists any such row.
    expect(db.all('PRAGMA foreign_key_check')).toEqual([]);
    // The server's changes are read again, for what the new columns keep of them.
    expect(book.cursor()).toBe(0);
  }
});

test('a book with a broken line stays as it was, says so, and opens once the line is mended', () => {
  const db = oldBook();
  // Stops before the later steps, so the damage is met in the middle of an upgrade. The deleted
  // product is still named by a sale line and a stock movement.
  applyMigrations(db, SHOP, upTo(15));
  db.run("DELETE FROM products WHERE id = 'rice'");
  const before = schemaOf(db);

  const book = new LocalDatabase(db, identity);
  expect(() => book.migrate()).toThrow(/CHECK constraint failed/);
  // The steps that ran before the failing one must be undone too, or the book would be stuck
  // between two versions.
  expect(schemaOf(db)).toEqual(before);
  expect(() => book.assertUsable()).toThrow(expect.objectContaining({ code: 'SCHEMA_BEHIND' }));

  // Puts the product back under its old id, so the sale line and the movement find it again. The
  // same `book` can then be migrated without being opened anew.
  insert(db, 'products', { id: 'rice', tenant_id: SHOP, sku: 'RICE', name: 'Rice', currency: 'PKR' });
  expect(book.migrate().to).toBe(LOCAL_SCHEMA_VERSION);
});

test('a book of a newer release is left alone', () => {
  const db = openSql();
  const book = new LocalDatabase(db, identity);
  book.migrate();
  // Pretends that a later release has been here by recording a version one above the newest known.
  insert(db, 'local_schema_version', { version: LOCAL_SCHEMA_VERSION + 1, name: 'tomorrow', applied_at: at });
  expect(book.migrate()).toMatchObject({ to: LOCAL_SCHEMA_VERSION + 1, applied: [] });
  // Migrating such a book is quietly a no-op, so it is `assertUsable` that keeps this build from
  // working with it.
  expect(() => book.assertUsable()).toThrow(`but this build understands ${LOCAL_SCHEMA_VERSION}.`);
});

test('a sale table that this release does not know stops the rebuild before anything is touched', () => {
  const db = openSql();
  applyMigrations(db, SHOP, upTo(24));
  // Takes away one of the guards on sales. The rebuild looks for them first and stops with an
  // error, so a missing guard is not silently lost in the new tables.
  db.exec('DROP TRIGGER sale_relations_update');
  const before = schemaOf(db);
  expect(() => new LocalDatabase(db, identity).migrate()).toThrow('Required sale relationship guards are missing');
  expect(schemaOf(db)).toEqual(before);
});
