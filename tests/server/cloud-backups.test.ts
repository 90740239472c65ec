/*
 * Checks the backups that the server keeps and the lists that it hands out as CSV. The backup
 * tests move the server's clock, since a daily backup hangs on the first call of a day, and they
 * poll because it is made beside that call. A trigger in the business's own database stands in for
 * a full disk. The last test reads the exported lists with the same heading finder that imports
 * use, so that export and import can't drift apart.
 */
import { readdir } from 'node:fs/promises';
import { join } from 'node:path';
import { expect } from 'vitest';
import { parseCSV } from '../../public/services/files/shell-csv.ts';
import { CUSTOMERS, findHeadings, GOODS, SUPPLIERS } from '../../public/services/imports/list-headings.ts';
import { RESET_CONFIRMATION } from '../../public/shared/reset-confirmation.ts';
import { openSqlite } from '../../server/sqlite.ts';
import { type Answer, test } from './harness.ts';
import { openShop } from './ledger/device.ts';

test('a backup that the server keeps outlives a fresh start, and can be restored', async ({ server }) => {
  const owner = await server.signUp();
  await owner.post('/customers', { name: 'Ali' });
  const stored = await owner.post('/cloud-backups', {});
  // The minute makes the first backup older than the six that follow, so in a list that runs from
  // new to old it has to stand last.
  server.pass({ minutes: 1 });
  for (let again = 0; again < 6; again += 1) await owner.post('/cloud-backups', {});
  const { backups } = await owner.get('/cloud-backups');
  expect(backups).toHaveLength(7);
  expect(backups.at(-1)).toEqual({ ...stored, expired: false });

  // The reset empties the customers but must leave the stored backup readable and valid.
  await owner.post('/tenant/reset', { confirm: RESET_CONFIRMATION });
  expect(await owner.get('/customers')).toEqual([]);
  const backup = await owner.get(`/cloud-backups/${stored.id}`);
  expect(await owner.post('/backup/verify', backup)).toMatchObject({ valid: true });
  const cashier = await server.hire(owner, 'cashier');
  await expect(cashier.get(`/cloud-backups/${stored.id}`)).rejects.toMatchObject({ status: 403 });
});

test('with daily backups on, the server keeps one with the first call of each day', async ({ server }) => {
  const owner = await server.signUp();
  const originsOf = async () => {
    const { backups } = await owner.get('/backup/history');
    return backups.map(({ origin }: Answer) => origin);
  };
  server.pass({ days: 1 });
  // A day has begun, but auto_backup isn't on yet, so nothing was made.
  expect(await originsOf()).toEqual([]);
  await owner.put('/settings', { auto_backup: '1' });
  await owner.post('/customers', { name: 'Ali' });
  server.pass({ days: 1 });
  // Two calls on the same new day may lead to one backup, not two.
  await owner.get('/settings');
  await owner.get('/settings');
  // It is made beside the call that began the day.
  await expect.poll(originsOf).toEqual(['automatic']);
  expect(await owner.post('/backup/snapshot', {})).toMatchObject({
    filename: expect.stringMatching(/^backup-.*json$/),
  });
  await server.restart();
  // The newest stands first, so the automatic one is at index 1, where it is fetched below. Asking
  // after the restart shows that the history isn't just held in memory.
  expect(await originsOf()).toEqual(['manual', 'automatic']);
  const { backups } = await owner.get('/backup/history');
  const daily = await owner.get(`/cloud-backups/${backups[1].id}`);
  expect(JSON.stringify(daily.data.parties)).toContain('Ali');
});

test('the owner reads on how many days the daily backup has failed, until the server has made up for it', async ({
  server,
}) => {
  const owner = await server.signUp();
  await owner.put('/settings', { auto_backup: '1' });
  const missed = async (list: string) => (await owner.get(list)).missed_days;
  expect(await missed('/backup/history')).toBe(0);
  const book = openSqlite(await server.bookOf(owner));
  // From here on, each insert of a backup aborts, until the trigger is dropped.
  book.exec(`CREATE TRIGGER full BEFORE INSERT ON server_cloud_backups BEGIN SELECT RAISE(ABORT, 'no room'); END`);
  for (const days of [1, 2]) {
    server.pass({ days: 1 });
    // The poll is itself the call that begins the day and sets off the failing backup.
    await expect.poll(() => missed('/backup/history')).toBe(days);
  }
  // A further try on the same day fails as well, but days are counted and not tries, so it stays
  // at 2.
  server.pass({ minutes: 15 });
  expect(await missed('/backup/history'), 'while it tries again').toBe(2);
  book.exec('DROP TRIGGER full');
  book.close();
  server.pass({ minutes: 15 });
  await expect.poll(() => missed('/cloud-backups')).toBe(0);
  // One backup makes up for both days; they aren't made good one by one.
  expect((await owner.get('/cloud-backups')).backups).toHaveLength(1);
  // Neither the failed tries nor the good one may leave a name ending in twelve hex digits in the
  // passing folder.
  const passing = await readdir(join(server.dataDir, 'businesses', 'passing'), { recursive: true });
  expect(passing.filter((name) => /[\da-f]{12}$/.test(name))).toEqual([]);
});

test('lists leave for a spreadsheet as they are, and when they come back nobody owes more', async ({ server }) => {
  const owner = await server.signUp();
  const { till, sale } = await openShop(owner);
  await till.do(['sale', sale('2')]);
  await owner.post('/customers', { name: 'عائشہ, "Lahore"', phone: '0300 1234567' });
  const fileOf = async (table: string) => {
    const answer = await owner.send('GET', `/backup/csv/${table}`);
    expect(answer.headers.get('content-type')).toBe('text/csv; charset=utf-8');
    return Buffer.from(await answer.arrayBuffer()).toString();
  };
  // A name with a comma and quotes is put in quotes, with its own quotes doubled. The phone keeps
  // its leading zero.
  expect(await fileOf('customers')).toContain('\r\n"عائشہ, ""Lahore""",0300 1234567,');
  const sales = await fileOf('sales');
  // Two pieces are the heading and the one sale, so no line end follows the last row.
  expect(sales.split('\r\n')).toHaveLength(2);
  expect(sales).toMatch(/^\uFEFFinvoice_no,sale_date,.*\r\nINV/);
  expect(await fileOf('products')).toMatch(/^\uFEFFsku,name,barcode,category,/);
  expect(await fileOf('suppliers')).toMatch(/^\uFEFFname,phone,/);
  for (const [table, known] of Object.entries({ products: GOODS, customers: CUSTOMERS, suppliers: SUPPLIERS })) {
    const rows = parseCSV(await fileOf(table));
    // Columns maps what an import knows to positions in the heading row. Whatever heading is left
    // over must be one that tells a present state, the currency or whether the row is active.
    const { columns } = findHeadings<string>(rows, known);
    const left = rows[0]?.filter((_, at) => !Object.values(columns).includes(at));
    expect(
      left?.filter((name) => !/_now$|^currency$|^active$/.test(name)),
      `not taken back of ${table}`,
    ).toEqual([]);
    // Goods go by sku and opening_qty, parties by code and opening_balance, and the defaults bring
    // both under the same two names. A position of -1 means that the column wasn't found. That is
    // required of the opening figure: were it found, importing the list again could add to what is
    // owed or in stock.
    const { sku, code = sku, opening_qty, opening_balance = opening_qty } = columns;
    // By its code each is known again, whatever was put right.
    expect([table, code === -1, opening_balance]).toEqual([table, false, -1]);
  }
  const cashier = await server.hire(owner, 'cashier');
  expect((await cashier.send('GET', '/backup/csv/sales')).status).toBe(403);
});
