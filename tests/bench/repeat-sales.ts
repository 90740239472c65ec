/*
 * Multiplies the sales and payments in a shop's SQLite file by copying their rows directly. It
 * reads the rows first, drops triggers and indexes, inserts the copies with shifted ids, numbers
 * and days, then rebuilds the monthly sums, the indexes and the triggers, all in one transaction.
 * After that it opens the file a second time to count the other sums and go through the stock of
 * each product, which needs the finished rows.
 */
import Database from 'libsql';
import { countAccountDays } from '../../packages/database/migrations/account-days.ts';
import { countPartySums } from '../../packages/database/migrations/party-sums.ts';
import { countSold } from '../../packages/database/migrations/sold.ts';
import { countStock } from '../../packages/database/migrations/stock-sums.ts';
import { relive } from '../../server/ledger/stock/settling.ts';
import { keepTold, readTold } from '../../server/ledger/sync/told.ts';
import { openSqlite } from '../../server/sqlite.ts';

type Row = (string | number | bigint | Uint8Array | null)[];

/**
 * Entries with another source, such as opening stock, match neither of these two queries and so
 * are not repeated.
 */
const DOCUMENTS = '(SELECT id FROM sales UNION ALL SELECT id FROM payments)';
const ENTRIES = `(SELECT id FROM journal_entries WHERE source_id IN ${DOCUMENTS})`;

/** The rows that selling and being paid writes, by their table. */
const WRITTEN = {
  sales: 'TRUE',
  sale_items: 'TRUE',
  payments: 'TRUE',
  payment_allocations: 'TRUE',
  payment_allocation_history: 'TRUE',
  journal_aging_context: `entry_id IN ${ENTRIES}`,
  journal_cash_flow_evidence: `entry_id IN ${ENTRIES}`,
  journal_lines: `journal_entry_id IN ${ENTRIES}`,
  stock_movements: `source_id IN ${DOCUMENTS}`,
  server_document_details: `id IN ${DOCUMENTS}`,
  server_posted_entries: `entry_id IN ${ENTRIES}`,
  server_operations: `entity_id = '' OR entity_id IN ${DOCUMENTS}`,
  server_feed: `entity_id IN ${DOCUMENTS} OR entity_id IN ${ENTRIES}`,
  journal_entries: `source_id IN ${DOCUMENTS}`,
};

/** These stay what they are in every document. */
const MASTERS = ['products', 'parties', 'accounts', 'warehouses', 'categories'];

const ROWS_AT_ONCE = 40;

/**
 * Lets a shop sell again what it has sold, so many times in all, each time `days` later: every row that posting has written is
 * written again, with other ids, numbers and days. The server would need a quarter of an hour for it.
 */
export function repeatSales(path: string, times: number, days: number): void {
  const file = new Database(path);
  // Tables are filled one after another, so a row can come before the one it refers to. SQLite
  // ignores a change of foreign_keys inside a transaction, so this has to stand before BEGIN.
  file.exec('PRAGMA synchronous = OFF; PRAGMA foreign_keys = OFF; PRAGMA cache_size = -500000');
  const none = { book: openSqlite(':memory:'), tenant: { id: '' } };
  const all = (sql: string) => file.prepare(sql).raw().all() as Row[];
  const one = (sql: string) => all(sql)[0] ?? [];

  // Ids in this set are the same in all copies: a copied sale still names the same product,
  // customer, device and tenant.
  const kept = new Set(MASTERS.flatMap((table) => (tableIs(table) ? all(`SELECT id FROM ${table}`) : [])).flat());
  for (const row of all('SELECT person_id, device_id FROM server_uploaders')) for (const id of row) kept.add(id);
  for (const id of one('SELECT tenant_id FROM sales')) kept.add(id);
  const numbers = new Map(all('SELECT prefix, last FROM server_numbers') as [string, number][]);
  const [first = 0, last = 0] = one(`SELECT MIN(seq), MAX(seq) FROM server_feed WHERE ${WRITTEN.server_feed}`).map(
    Number,
  );

  function tableIs(name: string): boolean {
    return one(`SELECT COUNT(*) FROM sqlite_schema WHERE type = 'table' AND name = '${name}'`)[0] === 1;
  }

  /** The same text in the copy of this number. */
  function wordsOf(copy: number): (text: string) => string {
    const later = new Map<string, string>();
    const dayOf = (day: string) => {
      const known = later.get(day) ?? new Date(Date.parse(day) + copy * days * 86_400_000).toISOString().slice(0, 10);
      later.set(day, known);
      return known;
    };
    // One id gives the same result in whichever table it stands, so copied rows still refer to
    // each other. Copy 1 turns a leading 00000001 into 00008001. XOR with one number per copy
    // keeps different endings different.
    const idOf = (id: string) => {
      if (kept.has(id)) return id;
      // Ids keep their order, and what is chance in them is another one.
      const time = ((Number.parseInt(id.slice(0, 8), 16) + copy * 0x8000) % 2 ** 32).toString(16).padStart(8, '0');
      const chance = [24, 30].map((at) => Number.parseInt(id.slice(at, at + 6), 16) ^ ((copy * 0x9e3779) & 0xffffff));
      return `${time}${id.slice(8, 24)}${chance.map((part) => part.toString(16).padStart(6, '0')).join('')}`;
    };
    // Each copy moves on by the last number given. With INV at 1000, INV-0007 becomes INV-2007 in
    // copy 2, and no two copies overlap.
    const numberOf = (prefix: string, number: string) =>
      `${prefix}-${String(Number(number) + copy * Number(numbers.get(prefix))).padStart(number.length, '0')}`;
    return (text) =>
      text.replace(CHANGES, (found, id, prefix, number) =>
        id ? idOf(id) : prefix ? numberOf(prefix, number) : dayOf(found),
      );
  }

  file.exec('BEGIN');
  const guards = all("SELECT name, sql FROM sqlite_schema WHERE type = 'trigger' ORDER BY rowid");
  // Indexes without SQL belong to PRIMARY KEY or UNIQUE constraints, and SQLite doesn't let them
  // be dropped.
  const indexes = all(
    "SELECT name, sql, tbl_name FROM sqlite_schema WHERE type = 'index' AND sql IS NOT NULL ORDER BY rowid",
  );
  const tables = Object.entries(WRITTEN).filter(([table]) => tableIs(table));
  // All rows are read before the first insert, so each copy is made from the original rows and not
  // from another copy.
  const rows = new Map(tables.map(([table, where]) => [table, rowsOf(table, where)]));
  // Otherwise they would fire for the copied rows. Their SQL is already in `guards`, from which
  // they are made again.
  for (const [name] of guards) file.exec(`DROP TRIGGER ${name}`);
  const ofTables = indexes.filter(([, , table]) => rows.has(String(table)));
  for (const [name] of ofTables) file.exec(`DROP INDEX ${name}`);

  /** Without the number that a table gives each row by itself. */
  function rowsOf(table: string, where: string): { columns: string[]; rows: Row[] } {
    const info = all(`SELECT name, pk, type FROM pragma_table_info('${table}')`);
    const [own, ...more] = info.filter(([, pk]) => pk !== 0);
    // A single INTEGER primary key is SQLite's own row number; copied as it is, it would collide,
    // so it is left out and given anew. The feed keeps its key, which is shifted with the copy
    // instead.
    const isGiven = table !== 'server_feed' && more.length === 0 && own?.[2] === 'INTEGER';
    const columns = info.map(([name]) => String(name)).filter((name) => !isGiven || name !== own?.[0]);
    return { columns, rows: all(`SELECT ${columns} FROM ${table} WHERE ${where}`) };
  }

  for (const [table, { columns, rows: found }] of rows) {
    const into = (count: number) =>
      file.prepare(`INSERT INTO ${table} (${columns}) VALUES ${Array(count).fill(`(${columns.map(() => '?')})`)}`);
    const places = columns.map((column) => /^(server_)?seq$/.test(column));
    const moment = columns.indexOf('server_moment');
    const many = into(ROWS_AT_ONCE);
    // Copy 0 is what the file already holds, so 100 times means 99 new copies.
    for (let copy = 1; copy < times; copy += 1) {
      const said = wordsOf(copy);
      // If the feed's rows run from 101 to 400, the step is 300 and copy 1 takes 401 to 700.
      const next = copy * (last - first + 1);
      for (let at = 0; at < found.length; at += ROWS_AT_ONCE) {
        const some = found.slice(at, at + ROWS_AT_ONCE);
        const values = some.flatMap((row) =>
          row.map((value, column) => {
            if (typeof value === 'string') return said(value);
            // Ids, numbers and days inside a payload have to change as well, so it is read,
            // changed as JSON text and packed again.
            if (value instanceof Uint8Array)
              return keepTold('', '', JSON.parse(said(JSON.stringify(readTold(none, { payload: value })))));
            if (value === null || !Number.isInteger(value)) return value;
            // Of the same day, each copy is ten seconds later.
            const later = column === moment ? copy * (days * 86_400 + 10) * 1_000_000 : places[column] ? next : 0;
            return BigInt(value) + BigInt(later);
          }),
        );
        // The prepared statement fits only a full batch; a shorter rest gets one of its own size.
        (some.length === ROWS_AT_ONCE ? many : into(some.length)).run(values);
      }
    }
    // Lets go of these rows before the next table. A Map allows this while it is being walked.
    rows.delete(table);
  }

  // The counters must match the copies: 1000 times 100 is 100,000, just what copy 99 gives to its
  // last document. The months are summed afresh from final entries, old and new.
  file.exec(`
    UPDATE server_numbers SET last = last * ${times};
    DELETE FROM server_stock_states;
    DELETE FROM server_account_months;
    INSERT INTO server_account_months
      SELECT l.account_id, substr(e.entry_date, 1, 7), SUM(l.debit_minor - l.credit_minor)
      FROM journal_entries e CROSS JOIN journal_lines l ON l.journal_entry_id = e.id
      WHERE e.state = 'final' GROUP BY 1, 2`);
  // Indexes and triggers return only after the sums are written, so no trigger fires for those
  // either.
  for (const [, sql] of [...ofTables, ...guards]) file.exec(String(sql));
  file.exec('COMMIT');
  file.close();
  none.book.close();

  const book = openSqlite(path);
  // Spreading the results runs each count to its end inside the transaction.
  book.transaction(() => [...countAccountDays(book), ...countPartySums(book), ...countSold(book), ...countStock(book)]);
  book.transaction(() => {
    for (const { id } of book.all('SELECT id FROM products')) Array.from(relive(book, String(id)));
  });
  book.close();
}

/**
 * A day followed by T is part of a timestamp and stays as it is.
 */
const CHANGES =
  /([0-9a-f]{8}-[0-9a-f]{4}-[0-9a-f]{4}-[0-9a-f]{4}-[0-9a-f]{12})|\b(INV|RCP)-(\d+)\b|\b20\d\d-\d\d-\d\d\b(?!T)/g;
