/*
 * Checks that the database itself refuses bad bookkeeping, whichever code writes it, and lets
 * ordinary work through. Small builders return writes that run later against a given database;
 * cases combine them into a scenario and name the answer expected. Both lists run on two SQLite
 * engines, so the page and the server are held to the same rules. Each engine has one book, filled
 * once with two businesses, a locked January and a posted entry. Every case runs in a transaction
 * that is rolled back, which is why the cases do not depend on each other or their order.
 */
import { beforeAll, describe, expect, test } from 'vitest';
import { insert } from '../../packages/database/insert.ts';
import { LocalDatabase } from '../../packages/database/local-database.ts';
import type { SqliteLike, SqlValue } from '../../packages/database/sqlite-like.ts';
import { openSqlite } from '../../server/sqlite.ts';
import { identity, idOf, NEXT_DOOR, openShop, openSql, SHOP } from './book.ts';

type Row = Record<string, SqlValue>;
/**
 * A write that waits for its database, because the cases are listed before any book is open.
 */
type Write = (db: SqliteLike) => void;

const at = '2026-03-02T09:00:00.000Z';
/**
 * The row is spread last, so a case can override the tenant as well as any default of the builders
 * below.
 */
const put =
  (table: string, row: Row): Write =>
  (db) =>
    insert(db, table, { tenant_id: SHOP, ...row });
const run =
  (sql: string, ...params: SqlValue[]): Write =>
  (db) =>
    db.run(sql, params);
/**
 * Runs the writes in the order given, and the first that throws ends the scenario. The order
 * matters: an entry must exist before its lines, and its lines before it is posted.
 */
const all =
  (...writes: Write[]): Write =>
  (db) => {
    for (const write of writes) write(db);
  };

/**
 * Gives no state, so the entry starts unposted and can still take lines. Cases post it afterwards
 * with `promote` or an update of their own.
 */
const entry = (row: Row = {}) =>
  put('journal_entries', { id: idOf('new'), entry_date: '2026-03-02', currency: 'PKR', created_at: at, ...row });
const line = (no: string, row: Row) =>
  put('journal_lines', {
    journal_entry_id: idOf('new'),
    line_no: Number(no),
    account_id: idOf('1000'),
    currency: 'PKR',
    ...row,
  });
/**
 * Posting is a change of state, and this is when the whole entry is judged: its balance, its
 * number of lines, its period and its currency. The WHERE keeps the entry that is already posted
 * out of it.
 */
const promote = run("UPDATE journal_entries SET state = 'final' WHERE id = ?", idOf('new'));
/**
 * Debits of 100 against credits of 90. Writing this is accepted, and the refusal comes only when
 * the entry is posted, since an entry cannot balance while its lines are still being added.
 */
const unbalanced = all(entry(), line('1', { debit_minor: 100 }), line('2', { credit_minor: 90 }));
/**
 * Also the start of cases that must fail for another reason, such as a closed period, so that the
 * balance cannot be what refuses them.
 */
const balanced = all(entry(), line('1', { debit_minor: 100 }), line('2', { credit_minor: 100 }));

/**
 * Has the shop's own warehouse but no customer. Cases swap in the neighbour's warehouse or a
 * supplier as customer, or take the warehouse away, which is allowed for services and refused once
 * the sale has a product line.
 */
const sale = (row: Row = {}) =>
  put('sales', {
    id: idOf('new'),
    invoice_no: 'INV-2',
    warehouse_id: idOf('store'),
    sale_date: '2026-03-02',
    currency: 'PKR',
    created_at: at,
    ...row,
  });
/**
 * Quantities are whole numbers of ten-thousandths, so 25,000 is 2.5 units. The price of zero is
 * valid, which lets the same line serve for a product given away.
 */
const saleLine = (row: Row = {}) =>
  put('sale_items', {
    id: idOf('item'),
    sale_id: idOf('new'),
    line_no: 1,
    product_id: idOf('rice'),
    qty_scaled: 25_000,
    unit_price_minor: 0,
    line_total_minor: 0,
    currency: 'PKR',
    ...row,
  });
/**
 * Stock that leaves is negative: -25,000 takes out the 2.5 units of `saleLine`. A movement of zero
 * is refused.
 */
const movement = (row: Row = {}) =>
  put('stock_movements', {
    id: idOf('new'),
    product_id: idOf('rice'),
    warehouse_id: idOf('store'),
    movement_date: '2026-03-02',
    movement_type: 'sale',
    qty_delta_scaled: -25_000,
    currency: 'PKR',
    source_type: 'sale',
    ...row,
  });
const payment = (row: Row = {}) =>
  put('payments', {
    id: idOf('new'),
    payment_no: 'RCP-2',
    direction: 'receipt',
    payment_date: '2026-03-02',
    amount_minor: 100,
    currency: 'PKR',
    created_at: at,
    ...row,
  });
/**
 * Names no document by default, because an allocation must point to exactly one. Passing an empty
 * row is itself the case that is refused.
 */
const allocation = (row: Row) =>
  put('payment_allocations', {
    id: idOf('alloc'),
    payment_id: idOf('new'),
    amount_minor: 100,
    currency: 'PKR',
    ...row,
  });
/**
 * One unit, 10,000 ten-thousandths, at 500 makes a total of 500. The revenue account must be an
 * Income account, so the case that puts an expense head in its place is refused.
 */
const service = (row: Row = {}) =>
  put('sale_service_items', {
    id: idOf('item'),
    sale_id: idOf('new'),
    line_no: 1,
    service_id: idOf('repair'),
    revenue_account_id: idOf('4000'),
    currency: 'PKR',
    qty_scaled: 10_000,
    unit_price_minor: 500,
    line_total_minor: 500,
    ...row,
  });

/**
 * This answer also meets a changed amount in an entry that is not posted yet. Such an entry may
 * have its memo reworded or its lines deleted, but not its amounts edited in place.
 */
const APPEND_ONLY = /Posted ledger is append-only/;

/** What no code may write, and what the book answers. The book holds one posted entry, `posted`, with two lines. */
// biome-ignore format: one case a line
const FORBIDDEN: [what: string, write: Write, answer: RegExp][] = [
  ['post an entry that does not balance', all(unbalanced, promote), /debits do not equal credits/],
  ['replace it by a posted one', all(unbalanced, run("REPLACE INTO journal_entries (id, tenant_id, entry_date, currency, state, created_at) VALUES (?, ?, '2026-03-02', 'PKR', 'final', '')", idOf('new'), SHOP)), /debits do not equal credits/],
  ['post an entry of one line', all(entry(), line('1', { debit_minor: 100 }), promote), /at least two lines/],
  ['post into a closed period', all(balanced, run("UPDATE journal_entries SET state = 'final', entry_date = '2026-01-31' WHERE id = ?", idOf('new'))), /fiscal period is closed/],
  ['post in a currency that the lines lack', all(balanced, run("UPDATE journal_entries SET state = 'final', currency = 'USD' WHERE id = ?", idOf('new'))), /another tenant or currency/],
  ['change a posted amount', run('UPDATE journal_lines SET debit_minor = 5 WHERE debit_minor > 0'), APPEND_ONLY],
  ['change an amount before posting', all(balanced, run('UPDATE journal_lines SET debit_minor = 5 WHERE journal_entry_id = ?', idOf('new'))), APPEND_ONLY],
  ['change the memo of a posted line', run("UPDATE journal_lines SET memo = 'x'"), APPEND_ONLY],
  ['change the sync state of a posted entry', run("UPDATE journal_entries SET sync_state = 'synced'"), APPEND_ONLY],
  ['unpost an entry', run("UPDATE journal_entries SET state = 'provisional'"), APPEND_ONLY],
  ['delete a posted line', run('DELETE FROM journal_lines'), APPEND_ONLY],
  ['delete a posted entry', run('DELETE FROM journal_entries'), APPEND_ONLY],
  ['replace a posted entry', run("REPLACE INTO journal_entries (id, entry_date, currency, created_at) VALUES (?, '2026-03-02', 'PKR', '')", idOf('posted')), APPEND_ONLY],
  ['add a line to a posted entry', line('3', { journal_entry_id: idOf('posted'), debit_minor: 1 }), APPEND_ONLY],
  ['book half a paisa', all(entry(), line('1', { debit_minor: 10.5 })), /exact minor units/],
  ['book both sides in one line', all(entry(), line('1', { debit_minor: 5, credit_minor: 5 })), /exactly one/],
  ["book on next door's account", all(entry(), line('1', { debit_minor: 5, account_id: idOf('1000', NEXT_DOOR) })), /account/i],
  ["book for next door's customer", all(entry(), line('1', { debit_minor: 5, party_id: idOf('buyer', NEXT_DOOR) })), /party/i],
  ['give two lines one number', all(balanced, line('1', { debit_minor: 5 })), /UNIQUE/],
  ["sell next door's product", all(sale(), saleLine({ product_id: idOf('rice', NEXT_DOOR) })), /product/i],
  ['sell from the store next door', sale({ warehouse_id: idOf('store', NEXT_DOOR) }), /warehouse is missing/],
  ['sell to a supplier', sale({ customer_id: idOf('mill') }), /customer is missing, wrong type/],
  ['sell an inexact quantity', all(sale(), saleLine({ qty_scaled: 2.5 })), /exact positive integers/],
  ['sell in two currencies', all(sale(), saleLine({ currency: 'USD' })), /currency/],
  ['sell products without a warehouse', all(sale({ warehouse_id: null }), saleLine()), /requires its own warehouse/],
  ['take the warehouse from a product sale', all(sale(), saleLine(), run('UPDATE sales SET warehouse_id = NULL')), /requires its own warehouse/],
  ['delete a sale with lines', all(sale(), saleLine(), run('DELETE FROM sales')), /sale with lines cannot be deleted/],
  ['credit a service to an expense head', all(sale(), service({ revenue_account_id: idOf('6900') })), /Income account/],
  ['move no stock', movement({ qty_delta_scaled: 0 }), /zero/],
  ["move next door's stock", movement({ warehouse_id: idOf('store', NEXT_DOOR) }), /warehouse/i],
  ['receive nothing', payment({ amount_minor: 0 }), /positive exact minor units/],
  ['allocate to no document', all(payment(), allocation({})), /exactly one/],
  ["allocate to next door's sale", all(payment(), allocation({ sale_id: idOf('new', NEXT_DOOR) })), /sale/i],
  ['spend from nowhere', put('expenses', { id: idOf('new'), expense_no: 'EXP-1', expense_date: '2026-03-02', expense_account_id: idOf('6900'), amount_minor: 5, currency: 'PKR', created_at: at }), /Expense accounts are missing/],
];

// biome-ignore format: one case a line
const ALLOWED: [what: string, write: Write][] = [
  ['post a balanced entry', all(balanced, promote)],
  ['reword a line before posting', all(balanced, run("UPDATE journal_lines SET memo = 'Rent' WHERE journal_entry_id = ?", idOf('new')))],
  ['write a posted entry as it stands', run('UPDATE journal_entries SET memo = memo')],
  ['take a posted entry that is there already', run('INSERT INTO journal_entries SELECT * FROM journal_entries WHERE TRUE ON CONFLICT DO NOTHING')],
  ['drop the lines of an entry before posting', all(balanced, run('DELETE FROM journal_lines WHERE journal_entry_id = ?', idOf('new')))],
  ['give a product away', all(sale({ customer_id: idOf('buyer') }), saleLine(), movement())],
  ['sell a service without a warehouse', all(sale({ warehouse_id: null }), service())],
  ['mark a sale as deleted', all(sale(), saleLine(), run("UPDATE sales SET sync_state = 'deleted'"))],
];

/**
 * Functions rather than open databases, so each engine is opened by the setup of its own group.
 */
const ENGINES: [name: string, open: () => SqliteLike][] = [
  ['in the page', () => openSql()],
  ['on the server', () => openSqlite(':memory:')],
];

describe.each(ENGINES)('the book %s', (_, open) => {
  let db: SqliteLike;

  beforeAll(() => {
    db = open();
    new LocalDatabase(db, identity).migrate();
    // Both businesses get the same names for their records, and the ids differ only by the
    // tenant's part. A case can thus reach for the neighbour's account, product or warehouse with
    // the same `idOf` name.
    openShop(db);
    openShop(db, NEXT_DOOR);
    // Locks January. The usual date of the cases, 2 March, lies outside it, and the case of the
    // closed period moves its entry to 31 January.
    put('fiscal_periods', {
      id: idOf('jan'),
      name: 'January',
      start_date: '2026-01-01',
      end_date: '2026-01-31',
      status: 'locked',
    })(db);
    const posted = { journal_entry_id: idOf('posted') };
    entry({ id: idOf('posted') })(db);
    // The lines go in while the entry is still unposted, since a posted one takes no more. The
    // update that follows needs no WHERE, as this is the only entry in the book.
    line('8', { ...posted, debit_minor: 100 })(db);
    line('9', { ...posted, credit_minor: 100 })(db);
    run("UPDATE journal_entries SET state = 'final'")(db);
  });

  /** Leaves the book as it was, whatever the case has written. */
  const attempt = (write: Write) => {
    // A marker made for this one call and compared by identity, so that no error of the database
    // can be mistaken for it.
    const undone = new Error('undone');
    try {
      db.transaction(() => {
        write(db);
        // Reached only when the write was accepted. Throwing makes the transaction roll back what
        // was written.
        throw undone;
      });
    } catch (error) {
      // Any other error is the database's refusal and goes on to the test: a forbidden case
      // matches its message, an allowed case fails with it.
      if (error !== undone) throw error;
    }
  };

  test.each(FORBIDDEN)('refuses to %s', (_, write, answer) => expect(() => attempt(write)).toThrow(answer));
  // There is no expectation to state: the case passes when `attempt` returns without throwing.
  test.each(ALLOWED)('lets people %s', (_, write) => attempt(write));
});
