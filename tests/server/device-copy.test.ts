/*
 * Compares the ready-made copy of a book that the server hands to devices with the book that a
 * device builds for itself from the feed of changes. `beforeEach` starts a new server with one
 * owner for each test and sets the paths that the tests use to damage or replace files. `nextCopy`
 * waits until the server gives a copy that is up to date, while `newDevice` and `pullPage` build
 * the other side; `expectSameBook` sets the two against each other. The later tests cover when a
 * copy must be withheld, who may have it, and when it is made again.
 */
import { copyFile, mkdir, readdir, readFile, rm, writeFile } from 'node:fs/promises';
import { dirname } from 'node:path';
import { beforeEach, expect, onTestFinished, test, vi } from 'vitest';
import { LocalDatabase } from '../../packages/database/local-database.ts';
import type { SqliteLike } from '../../packages/database/sqlite-like.ts';
import { COPY_TABLES } from '../../packages/sync/copy.ts';
import { readListsState } from '../../public/shared/pull-book/ready-lists.ts';
import { RESET_CONFIRMATION } from '../../public/shared/reset-confirmation.ts';
import { id, record } from '../../server/http/read.ts';
import { defineRoutes, post } from '../../server/http/route.ts';
import { eraseContact } from '../../server/ledger/compliance/erase-contact.ts';
import { makeCopy } from '../../server/ledger/sync/make-copy.ts';
import { openSql } from '../database/book.ts';
import { readsWhole } from '../growing-book.ts';
import { applyPage } from '../sync/appliers/feed.ts';
import { openFullShop } from './full-shop.ts';
import { type Answer, type Client, startTestServer, type TestServer } from './harness.ts';
import { openUsualShop } from './usual-shop.ts';

/**
 * A route that exists only in these tests, so that `eraseContact` runs inside a real call with a
 * session and a book. The id from the body is looked up first, and the row found is what gets
 * erased.
 */
const erasing = {
  default: defineRoutes(
    post('/test/erase', { who: 'session', body: record({ id }) }, (call) =>
      eraseContact(call, call.book.get('SELECT * FROM parties WHERE id = ?', [call.body.id]) ?? {}),
    ),
  ),
};

let server: TestServer;
let owner: Client;
let book: string;
let copy: string;

beforeEach(async () => {
  server = await startTestServer({ copies: { after: 20 }, families: [erasing] });
  onTestFinished(() => server.close());
  owner = await server.signUp();
  book = await server.bookOf(owner);
  // The copy lies beside the book under the same name, with `devices` in place of the ending
  // `sqlite`.
  copy = book.replace(/sqlite$/, 'devices');
});

/**
 * Uses `send` because the tests read the status themselves: 200 comes with a copy, 204 says that
 * there is none to give.
 */
const ask = (epoch = 0) => owner.send('GET', `/sync/copy?data_epoch=${epoch}`);

/** The copy that the server makes when it looks again. */
async function nextCopy(epoch = 0) {
  // The sequence number is read once, before the waiting. Each try moves the server's clock on by
  // two minutes and asks again; a 204, or a copy that ends before or after this number, fails the
  // try and leads to the next one.
  const { server_seq } = await owner.get('/sync/status');
  return vi.waitFor(
    async () => {
      server.pass({ minutes: 2 });
      const answer = await ask(epoch);
      expect(answer.status).toBe(200);
      const rows = openSql(new Uint8Array(await answer.arrayBuffer()));
      expect(rows.get('SELECT upto FROM copy_state')).toEqual({ upto: server_seq });
      return rows;
    },
    { interval: 100 },
  );
}

test('a copy has every row that a new device would make of the feed', async () => {
  await openFullShop(owner);
  const godown = (await owner.get('/locations')).find(({ code }: Answer) => code === 'GD').id;
  const { id: oil } = await owner.post('/products', { name: 'Oil' });
  const accounts = await owner.get('/accounts');
  const [goods, equity] = ['1200', '3900'].map((code) => accounts.find((one: Answer) => one.code === code).id);
  // Two pieces at 30 make the debit of 60, which the credit to the second account balances.
  const stock = { account_id: goods, debit: '60', items: [{ product_id: oil, qty: '2', unit_cost: '30' }] };
  await owner.post('/opening-balances', { warehouse_id: godown, lines: [stock, { account_id: equity, credit: '60' }] });
  const copy = await nextCopy();

  const { device, sql, tenant_id } = await newDevice();
  // Records the text of each SQL statement that the device prepares while it takes in the feed.
  // The spy is set after `newDevice`, so the statements of the migration are not among them, and
  // is removed before `readsWhole` examines what was gathered.
  const prepare = vi.spyOn(Reflect.getPrototypeOf(sql.getDb()) as { prepare(sql: string): unknown }, 'prepare');
  while (await pullPage(device));
  const statements = new Set(prepare.mock.calls.map(([text]) => text));
  prepare.mockRestore();
  const slower = [...statements].flatMap((text) => readsWhole(sql, text));
  expect(slower, 'a change takes a device no longer after years').toEqual([]);

  const opened = device.db.get('SELECT warehouse_id FROM stock_movements WHERE product_id = ?', [oil]);
  expect(opened, 'goods lie where the business had them').toEqual({ warehouse_id: godown });
  expectSameBook(copy, device);
  // Copy and device must have stopped at the same change; otherwise equal rows would be a
  // coincidence.
  expect(copy.get('SELECT * FROM copy_state')).toMatchObject({ tenant_id, data_epoch: 0, upto: device.cursor() });
  const lists = await owner.send('GET', '/sync/copy/lists?data_epoch=0');
  // The answer is text by lines: the first tells the state, the lists follow, and it ends in two
  // line breaks, which the split turns into two empty strings.
  const [first = '', ...lines] = (await lists.text()).split('\n');
  expect(readListsState(first)).toMatchObject({ tenant_id, upto: device.cursor() });
  expect(lines.join()).toContain('"list":"invoices"');
  expect(lines.slice(-2)).toEqual(['', '']);
  // Any table that the feed fills on a device must be named in `COPY_TABLES`, which may name more.
  expect(COPY_TABLES).toEqual(expect.arrayContaining(filledTables(device.db)));
});

test('a copy of a usual shop, and one who was away meanwhile, have the same book', async () => {
  ({ server, owner } = await openUsualShop());
  const { device, tenant_id } = await newDevice();
  // The device takes ten pages and then stops, as if it were away. The sale and its reversal
  // happen in between, and only afterwards does it take the rest.
  for (let page = 0; page < 10; page += 1) await pullPage(device);
  const goods: Answer[] = await owner.get('/products?limit=60');
  const items = goods.map(({ id }) => ({ product_id: id, qty: '1', unit_price: '9' }));
  const { id } = await owner.post('/sales', { items });
  await owner.post(`/sales/${id}/reverse`, {});
  while (await pullPage(device));
  const file = await server.bookOf(owner);
  const tenant = { id: tenant_id, currency: 'PKR', timezone: 'Asia/Karachi' };
  // Makes the copy directly, at the path where the server looks for it, rather than waiting for
  // the server to do so.
  await makeCopy({ file, copy: file.replace(/sqlite$/, 'devices'), tenant });
  expectSameBook(await nextCopy(), device);
});

/** A device of the owner that holds nothing yet. */
async function newDevice() {
  const { tenant_id } = await owner.get('/auth/me');
  const sql = openSql();
  const identity = { tenantId: tenant_id, userId: 'owner', deviceId: 'phone', functionalCurrency: 'PKR' };
  const device = new LocalDatabase(sql, identity);
  device.migrate();
  return { device, sql, tenant_id };
}

/** Takes the next changes, and says whether there are more. */
async function pullPage(device: LocalDatabase): Promise<boolean> {
  // Asks from the device's own cursor, which `applyPage` is handed anew with each page. This is
  // how the loops that call it move forward and come to an end.
  const { changes, cursor, has_more } = await owner.get(`/sync/pull?since=${device.cursor()}`);
  applyPage(device, changes, cursor);
  return has_more;
}

function expectSameBook(copy: SqliteLike, { db }: LocalDatabase): void {
  // The copy has one table more, `copy_state`. Empty tables are left out on both sides, so a table
  // that exists in only one of them matters only once it has rows.
  expect(filledTables(copy)).toEqual([...filledTables(db), 'copy_state'].sort());
  for (const table of filledTables(db)) {
    // The table's name is compared along with its rows, so a failure tells which one differs. `NOT
    // INDEXED` keeps an index from deciding the order in which `rowsOf` reads them.
    expect([table, rowsOf(copy, table)]).toEqual([table, rowsOf(db, table)]);
  }
}

/** Without those that every book has of its own. */
const filledTables = (db: SqliteLike) =>
  db
    .all("SELECT name FROM sqlite_schema WHERE type = 'table' ORDER BY name")
    .map(({ name }) => String(name))
    .filter(
      (name) => !/^(local_schema_version|sync_state|sqlite_stat1)$/.test(name) && db.get(`SELECT 1 FROM ${name}`),
    );

/** In their order, without what each book stamps for itself. */
const rowsOf = (db: SqliteLike, table: string) =>
  db.all(`SELECT * FROM ${table} NOT INDEXED`).map(({ created_at: _, ...row }) => {
    // In these two tables each book gives out its own ids, so the id is blanked and the other
    // columns are still compared.
    const hasOwnId = ['payment_allocations', 'sync_conflicts'].includes(table);
    return hasOwnId ? { ...row, id: null } : row;
  });

test.each<[what: string, happens: () => Promise<unknown>, epoch?: number]>([
  [
    'the books were cleared',
    async () => {
      // The reset is asked for after the password has been given again. It begins a new epoch,
      // hence the 1 at the end of this case, with which the copy is then requested.
      await owner.post('/auth/step-up', { password: owner.password });
      await owner.post('/tenant/reset', { confirm: RESET_CONFIRMATION });
    },
    1,
  ],
  [
    "somebody's contact details were erased",
    async () => {
      const { id } = await owner.post('/customers', { name: 'Ayesha', phone: '0300 1234567' });
      await owner.post('/test/erase', { id });
    },
  ],
  [
    'the data folder was put back to an earlier day',
    async () => {
      await server.restart(() => copyFile(book, `${book}.earlier`));
      // These 21 customers exist only in the later state. Once the earlier file is back, the copy
      // reaches further than the book it was made from.
      for (const name of 'ABCDEFGHIJKLMNOPQRSTU') await owner.post('/customers', { name });
      await nextCopy();
      await server.restart(() => copyFile(`${book}.earlier`, book));
    },
  ],
  [
    'a release with other tables was installed',
    async () => {
      // `latin1` maps each byte to one character and back, so the binary file survives being
      // edited as text and only the version number changes.
      const content = await readFile(copy, 'latin1');
      await writeFile(copy, content.replace(/"schema_version":\d+/, '"schema_version":1'), 'latin1');
    },
  ],
  ['its file was damaged', () => writeFile(copy, 'nothing that the server wrote')],
])('a copy is not given any more, and made anew, once %s', async (_what, happens, epoch = 0) => {
  // A copy must exist before the event, or the 204 after it would prove nothing.
  await nextCopy();
  await happens();
  expect((await ask(epoch)).status).toBe(204);
  await nextCopy(epoch);
});

test('once the books begin anew, the copy is made at the first question of a device', async () => {
  await openFullShop(owner);
  await nextCopy();
  await owner.post('/auth/step-up', { password: owner.password });
  await owner.post('/backup/restore', { backup: await owner.get('/backup'), confirm: true });
  const { data_epoch } = await owner.post('/sync/handshake', {});
  // The clock is not moved here, unlike in `nextCopy`: asking must be enough to have the copy
  // made.
  await vi.waitFor(async () => expect((await ask(data_epoch)).status).toBe(200), { interval: 100 });
});

test('only who may keep the whole book gets its copy, and only while the account is open', async () => {
  await openFullShop(owner);
  await nextCopy();
  const answers = (client: Client) =>
    Promise.all(
      ['/sync/copy', '/sync/copy/lists'].map(async (path) => {
        const answer = await client.send('GET', `${path}?data_epoch=0`);
        // The body is read to its end even though only the status counts.
        await answer.arrayBuffer();
        return answer.status;
      }),
    );
  const accountant = await server.hire(owner, 'accountant');
  expect(await answers(accountant)).toEqual([200, 200]);
  expect(await answers(await server.hire(owner, 'manager'))).toEqual([403, 403]);
  // The owner of another shop may have a copy, but only of their own book, and none has been made
  // of that yet. That is why the answer is 204 and not 403.
  expect(await answers(await server.signUp({ shop_name: 'Other shop' }))).toEqual([204, 204]);

  const { id } = (await owner.get('/users')).find(({ role }: Answer) => role === 'accountant');
  await owner.put(`/users/${id}`, { role: 'accountant', active: 0 });
  expect(await answers(accountant)).toEqual([401, 401]);
});

test('a copy in the middle of which the server ended is not tried again before the next day', async () => {
  const said = vi.spyOn(console, 'error').mockReturnValue();
  // While the server is down, the copy is removed and a `.making` entry is put beside its path, as
  // an interrupted attempt would leave it.
  await server.restart(async () => {
    await rm(copy, { force: true });
    await mkdir(`${copy}.making`);
  });
  await owner.get('/sync/status');
  await vi.waitFor(() => expect(said).toHaveBeenCalledOnce());
  // After 23 hours there is still no copy; the one hour more completes the day, and from then on
  // it is made again.
  server.pass({ hours: 23 });
  expect((await ask()).status).toBe(204);
  server.pass({ hours: 1 });
  await nextCopy();
  expect(await readdir(dirname(copy))).not.toContain(expect.stringContaining('making'));
});
