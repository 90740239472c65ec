/*
 * Runs one book through everything that can happen to it and checks after each step that its kept
 * totals still equal the sums of the rows beneath them. The same check reads three kinds of
 * database: the server's own book, local databases that devices fill by pulling pages, and a copy
 * the server hands out ready-made. The steps build on each other, so their order matters: the
 * backup is taken early and restored at the end, and the device goes on selling on top of what it
 * has downloaded.
 */
import { randomUUID } from 'node:crypto';
import { expect, onTestFinished, test, vi } from 'vitest';
import { LocalDatabase } from '../../../packages/database/local-database.ts';
import { openingsTakenBack } from '../../../packages/database/migrations/account-days.ts';
import { offlineSale } from '../../../packages/database/posting/sale.ts';
import type { SqliteLike } from '../../../packages/database/sqlite-like.ts';
import { takeBack } from '../../../packages/database/take-back.ts';
import { openSqlite } from '../../../server/sqlite.ts';
import { openSql } from '../../database/book.ts';
import { applyPage } from '../../sync/appliers/feed.ts';
import { openFullShop } from '../full-shop.ts';
import { startTestServer } from '../harness.ts';

const DAY = '2026-03-10';

/** What the book keeps of each account and day, and of what was sold, beside the sums of their lines. */
function expectKept(db: SqliteLike, after: string): void {
  // Voided and deleted sales drop out of the sums, so the kept tables must have taken them back
  // out when their status changed.
  const standing = "status <> 'void' AND sync_state <> 'deleted'";
  for (const [table, count, all] of [
    [
      'goods_sold',
      'lines',
      `SELECT product_id, COUNT(*) AS lines, COUNT(cogs_minor) AS costed_lines, SUM(qty_scaled) AS qty_scaled,
         SUM(line_total_minor) AS line_total_minor, SUM(discount_minor) AS discount_minor, SUM(tax_minor) AS tax_minor,
         COALESCE(SUM(cogs_minor), 0) AS cogs_minor
       FROM sale_items WHERE sale_id IN (SELECT id FROM sales WHERE ${standing}) GROUP BY 1 ORDER BY 1`,
    ],
    [
      'sales_days',
      'sales',
      `SELECT sale_date, COUNT(*) AS sales, SUM(subtotal_minor) AS subtotal_minor, SUM(discount_minor) AS discount_minor,
         SUM(tax_minor) AS tax_minor
       FROM sales WHERE ${standing} GROUP BY 1 ORDER BY 1`,
    ],
  ]) {
    // The label stands on both sides, so a failed comparison names the step that broke it. The
    // kept rows are read without ORDER BY and must still come in the order of their key, as the
    // sums do.
    expect([after, db.all(`SELECT * FROM ${table} WHERE ${count} <> 0`)]).toEqual([after, db.all(String(all))]);
    // A row whose count fell back to zero may stay, but then each column after its key has to be
    // empty too: a sale of 900 that was voided must not leave 900 behind.
    const left = db.all(`SELECT * FROM ${table} WHERE ${count} = 0`).flatMap((row) => Object.values(row).slice(1));
    expect([after, left.filter(Boolean)]).toEqual([after, []]);
  }
  const parties = `SELECT l.account_id, l.party_id, COUNT(*) AS lines, SUM(l.debit_minor - l.credit_minor) AS net_minor
    FROM journal_lines l JOIN journal_entries e ON e.id = l.journal_entry_id
    WHERE l.party_id IS NOT NULL AND e.state <> 'superseded' GROUP BY 1, 2 ORDER BY 1, 2`;
  expect([after, db.all('SELECT * FROM party_sums WHERE lines <> 0')]).toEqual([after, db.all(parties)]);
  expect([after, db.all('SELECT * FROM party_sums WHERE lines = 0 AND net_minor <> 0')]).toEqual([after, []]);
  // Sums of zero are left out on both sides, so a product that is sold out may have a row at zero
  // or none at all.
  const stock = `SELECT product_id, warehouse_id, SUM(qty_delta_scaled) AS qty_scaled FROM stock_movements
    WHERE sync_state <> 'deleted' GROUP BY 1, 2 HAVING SUM(qty_delta_scaled) <> 0 ORDER BY 1, 2`;
  expect([after, db.all('SELECT * FROM stock_sums WHERE qty_scaled <> 0')]).toEqual([after, db.all(stock)]);
  const kept = db.all('SELECT * FROM account_days WHERE lines <> 0');
  // A reversal is joined to the entry it takes back and counts as an opening when that entry was
  // one. An opening debit of 20 and its reversal therefore meet in one row, with 20 on each side,
  // as long as day and currency agree.
  const sums = db.all(
    `SELECT l.account_id, e.entry_date, e.currency, COALESCE(o.source_type, e.source_type) IS 'opening_balance' AS is_opening, COUNT(*) AS lines,
       SUM(l.debit_minor <> 0) AS debit_lines, SUM(l.credit_minor <> 0) AS credit_lines,
       SUM(l.debit_minor) AS debit_minor, SUM(l.credit_minor) AS credit_minor
     FROM journal_lines l JOIN journal_entries e ON e.id = l.journal_entry_id
     LEFT JOIN journal_entries o ON e.source_type = 'reversal' AND o.id = e.source_id WHERE e.state <> 'superseded'
     GROUP BY 1, 2, 3, 4 ORDER BY 1, 2, 3, 4`,
  );
  expect([after, kept]).toEqual([after, sums]);
  const gone =
    'SELECT * FROM account_days WHERE lines = 0 AND (debit_minor <> 0 OR credit_minor <> 0 OR debit_lines <> 0)';
  expect([after, db.all(gone)]).toEqual([after, []]);
}

test('what a book keeps of each account, day and product is the sum of its lines, whatever happened to it', async () => {
  const server = await startTestServer({ copies: { after: 20 } });
  onTestFinished(() => server.close());
  const owner = await server.signUp();
  const { tenant_id: tenantId } = await owner.get('/auth/me');
  const record = openSqlite(await server.bookOf(owner));
  onTestFinished(() => record.close());

  const shop = await openFullShop(owner);
  expectKept(record, 'sales, purchases, returns and all else');
  // Taken before the sale, the import and the opening balance below, so the restore at the end has
  // something to undo.
  const backup = await owner.get('/backup');
  const { id: sold } = await owner.post('/sales', {
    items: [{ product_id: shop['/products'], qty: '1', unit_price: '9' }],
  });
  await owner.post(`/sales/${sold}/reverse`, { reason: 'Wrong price' });
  const rent = { date: DAY, debit_account: '6000', credit_account: '1000', amount_minor: 7000, narration: 'Rent' };
  expect(await owner.post('/import/journal', { rows: [{ ...rent, id: randomUUID() }] })).toMatchObject({ created: 1 });
  const lines = [
    { account_code: '1010', debit: '20' },
    { account_code: '4000', credit: '20' },
  ];
  const { id: broughtIn } = await owner.post('/opening-balances', { lines });
  await owner.post(`/journal/${broughtIn}/reverse`, {});
  expectKept(record, 'a void, an import and an opening balance that was wrong');

  const identity = { tenantId, userId: 'owner', deviceId: 'till', functionalCurrency: 'PKR' };
  const openDevice = async (epoch = 0) => {
    const device = new LocalDatabase(openSql(), identity);
    device.migrate();
    await pull(device, epoch);
    return device;
  };
  async function pull(device: LocalDatabase, epoch = 0) {
    // The cursor is read anew for each page and has to be moved on by applyPage, or the same page
    // would be fetched again.
    for (let isMore = true; isMore; ) {
      const page = await owner.get(`/sync/pull?since=${device.cursor()}&data_epoch=${epoch}`);
      applyPage(device, page.changes, page.cursor);
      isMore = page.has_more;
    }
  }
  const till = await openDevice();
  expectKept(till.db, 'a first download');
  const older = (await openDevice()).db;
  // Fills the table by the older rule, which looks at the entry's own source type alone: the
  // reversal of an opening balance lands among the ordinary days.
  older.exec(`DELETE FROM account_days;
    INSERT INTO account_days
    SELECT l.account_id, e.entry_date, e.currency, e.source_type IS 'opening_balance', COUNT(*), SUM(l.debit_minor <> 0),
      SUM(l.credit_minor <> 0), SUM(l.debit_minor), SUM(l.credit_minor)
    FROM journal_lines l JOIN journal_entries e ON e.id = l.journal_entry_id GROUP BY 1, 2, 3, 4`);
  // Shows that the older rule really gives other rows. Without this, the step below could do
  // nothing and still pass.
  expect(() => expectKept(older, 'as it was')).toThrow();
  older.exec(openingsTakenBack);
  expectKept(older, 'a release that counts what was taken back with its opening balance');
  const sell = () =>
    offlineSale(till, {
      id: randomUUID(),
      saleDate: DAY,
      items: [{ productId: shop['/products'] ?? '', qty: 1, unitPriceMinor: 900 }],
    });
  const sale = sell();
  expectKept(till.db, 'a sale on the device');
  // The device stores each payload as JSON text, while the push takes it as an object.
  const operations = till.pending().map((row) => ({ ...row, payload: JSON.parse(String(row.payload)) }));
  const { results } = await owner.post('/sync/push', { device_id: 'till', data_epoch: 0, operations });
  expect(results).toMatchObject([{ status: 'applied' }]);
  till.acknowledge(sale.op_id);
  await pull(till);
  // Proves that the pull has replaced an entry of the device, so the check below really meets
  // lines that must no longer count.
  expect(till.db.get("SELECT 1 AS found FROM journal_entries WHERE state = 'superseded'")).toEqual({ found: 1 });
  expectKept(till.db, "the server's posting of it");
  takeBack(till, sell().op_id);
  expectKept(till.db, 'a sale that was refused and taken back');
  // The error leaves the transaction after the sale was written, so the kept sums have to be
  // undone together with the lines.
  expect(() =>
    till.db.transaction(() => {
      sell();
      throw new Error('The device is full');
    }),
  ).toThrow('full');
  expectKept(till.db, 'a sale that was rolled back');

  const own = "WHERE state = 'provisional'";
  sell();
  // From here on the tables are changed directly, without the posting code, and the sums must
  // follow all the same. This one moves lines to another key twice over: from 10 to 9 March, and
  // from ordinary to opening.
  till.db.run(`UPDATE journal_entries SET entry_date = '2026-03-09', source_type = 'opening_balance' ${own}`);
  expectKept(till.db, 'another day');
  till.db.run(
    `DELETE FROM journal_lines WHERE line_no = 1 AND journal_entry_id IN (SELECT id FROM journal_entries ${own})`,
  );
  expectKept(till.db, 'a line less');
  // The expected sums join lines to their entries, so once the entry is gone nothing of it may
  // count, whichever lines it still had.
  till.db.run(`DELETE FROM journal_entries ${own}`);
  expectKept(till.db, 'an entry less');

  const { server_seq: latest } = await owner.get('/sync/status');
  // The copy isn't there at once. Each try lets two more minutes pass on the server, and a failed
  // expectation inside leads to the next try.
  await vi.waitFor(
    async () => {
      server.pass({ minutes: 2 });
      const copy = openSql(new Uint8Array(await (await owner.send('GET', '/sync/copy?data_epoch=0')).arrayBuffer()));
      // A copy that ends before the latest change is turned down here and asked for again, so the
      // sums are checked on a current one.
      expect(copy.get('SELECT upto FROM copy_state')).toEqual({ upto: latest });
      expectKept(copy, 'a ready-made copy');
    },
    { interval: 100 },
  );

  await owner.post('/auth/step-up', { password: owner.password });
  await owner.post('/backup/restore', { backup, confirm: true, reopen_closed_periods: false, reason: '' });
  // This is the connection opened at the start, so the restored data must show through it as well.
  expectKept(record, 'a restore');
  // After the restore the server's data has epoch 1, and a new device pulls everything under that
  // number.
  expectKept((await openDevice(1)).db, 'a device that is built anew');
});
