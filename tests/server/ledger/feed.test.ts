/*
 * Runs the change feed of the ledger from end to end: what devices pull and what the manifest says
 * of it, how epochs, receipt series and invoice numbers go on when books were put back, what the
 * event stream tells, and how files of other releases are opened. Most tests sign up an owner of
 * their own on one shared server; those about files make their own folder or server. Three test
 * routes call ledger functions inside a request. The expected manifest is counted from the pulled
 * changes alone, so the server is checked against what a device can know.
 */
import { randomUUID } from 'node:crypto';
import { EventEmitter } from 'node:events';
import { mkdtemp, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { Worker } from 'node:worker_threads';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { DEFAULT_CHART } from '../../../packages/accounting-core/chart.ts';
import { stockLine } from '../../../packages/sync/manifest.ts';
import { RESET_CONFIRMATION } from '../../../public/shared/reset-confirmation.ts';
import { refuse } from '../../../server/http/refusal.ts';
import { defineRoutes, post } from '../../../server/http/route.ts';
import { publishChange } from '../../../server/ledger/feed.ts';
import { raiseEpoch } from '../../../server/ledger/sync/epoch.ts';
import { type Voidable, voidDocument } from '../../../server/ledger/voids.ts';
import { openSqlite } from '../../../server/sqlite.ts';
import { type Businesses, createBusinesses } from '../../../server/store/businesses.ts';
import { type Renewal, renewBook } from '../../../server/store/up-to-date.ts';
import { type Answer, startTestServer, type TestServer } from '../harness.ts';
import { openShop, purchaseOf } from './device.ts';
import { digestOf } from './digest.ts';

/** What families of routes will do with the ledger. */
const family = {
  default: defineRoutes(
    post('/test/restore', { who: 'session' }, (call) => ({ epoch: raiseEpoch(call) })),
    post('/test/void/:kind/:id', { who: 'session' }, (call) =>
      voidDocument(call, call.params.kind as Voidable, call.params.id),
    ),
    post('/test/undone', { who: 'session' }, (call) => {
      // The change is published before the refusal is thrown, so it would stay in the feed if the
      // writes of a failed request were kept. The test of failing writes looks for that in
      // /sync/status.
      publishChange(call, 'warehouse', 'UPDATE', String(call.book.get('SELECT id FROM warehouses')?.id));
      refuse(409, 'CHANGED_MIND', 'Not after all.');
    }),
  ),
};

/**
 * The last test declares a server of the same name inside itself, because it restarts it and must
 * not disturb this one.
 */
let server: TestServer;
beforeAll(async () => {
  server = await startTestServer({ families: [family] });
});
afterAll(() => server.close());

/** What brings or takes stock, and which way. */
const STOCK: Readonly<Record<string, number>> = { opening_stock: 1, purchase: 1, sale: -1 };

/** What the manifest says of a device that has taken these changes over. */
function manifestOf(changes: readonly Answer[]) {
  // A later change of a record replaces the earlier one under the same key, so the changes must be
  // given in the order of the feed.
  const latest = new Map(changes.map((change) => [`${change.entity_type} ${change.entity_id}`, change]));
  // Deletions are dropped after the latest change is known: a record that was deleted and then
  // written again counts as live.
  const live = [...latest.values()].filter(({ op_type }) => !op_type.endsWith(':DELETE'));
  // Kinds come from all the changes, not from the live ones, so a kind whose records are all
  // deleted still has an entry, with a count of 0.
  const kinds = [...new Set(changes.map(({ entity_type }) => entity_type))];
  const onHand = new Map<string, number>();
  for (const { entity_type, payload } of live) {
    // A void document moves no stock, yet it remains among the live records and its id goes into
    // the digest of its kind.
    if (!STOCK[entity_type] || payload.status === 'void') continue;
    for (const { product_id, qty } of payload.items) {
      // Quantities are summed in ten-thousandths: a purchase of '5' adds 1 × 5 × 10 000 = 50 000
      // and a sale of '3' adds -30 000.
      onHand.set(product_id, (onHand.get(product_id) ?? 0) + STOCK[entity_type] * Number(qty) * 10_000);
    }
  }
  const entry = (ids: readonly string[]) => ({ count: ids.length, digest: digestOf(ids) });
  // A product whose movements cancel out is left out of both the number of products and the
  // digest, the same as one that never had stock.
  const stock = [...onHand].filter(([, qty]) => qty !== 0).map(([product, qty]) => stockLine(product, qty));
  return {
    entities: Object.fromEntries(
      kinds.map((kind) => [kind, entry(live.filter((one) => one.entity_type === kind).map((one) => one.entity_id))]),
    ),
    stock: { products: stock.length, digest: digestOf(stock) },
  };
}

test('a device that follows the feed holds what the manifest says, also after a restore', async () => {
  const owner = await server.signUp();
  const { till, sale, rice, buyer } = await openShop(owner);
  const [first, second, bought] = [sale('2'), sale('3'), purchaseOf(rice, '5')];
  const payment = { id: randomUUID(), direction: 'receipt', party_id: buyer, amount_minor: 40_000 };
  await till.do(['sale', first], ['sale', second], ['purchase', bought], ['payment', payment]);
  const expense = { id: randomUUID(), amount_minor: 5_000, expense_date: '2026-03-10' };
  await till.do(['expense', expense]);
  // The sale of 2 no longer counts for stock after this. Of the three documents above, +5 from the
  // purchase and -3 from the second sale remain.
  for (const path of [`sale/${first.id}`, `expense/${expense.id}`]) await owner.post(`/test/void/${path}`, {});

  const changes = await till.pull();
  const seqs = changes.map(({ server_seq }) => server_seq);
  // The copy is needed because sort works in place, and the list would otherwise be compared with
  // itself. The comparison by number is needed because the default one sorts as text and puts 10
  // before 9.
  expect(seqs).toEqual([...seqs].sort((a, b) => a - b));
  // The manifest is asked for up to the last change pulled, so both sides speak of the same
  // changes. An equal head_seq shows that nothing was added in the meantime.
  const manifest = await owner.get(`/sync/manifest?data_epoch=0&upto=${seqs.at(-1)}`);
  expect(manifest).toMatchObject({ ...manifestOf(changes), upto: seqs.at(-1), head_seq: seqs.at(-1), data_epoch: 0 });
  expect(await till.pull()).toEqual(changes);

  const balance = await owner.get('/ledger/trial-balance');
  expect(await owner.post('/test/restore', {})).toEqual({ epoch: 1 });
  // A cursor of epoch 0 is refused once the epoch is 1, even though its number was right before.
  // The device has to start again from 0 in the new epoch.
  await expect(till.pull(seqs.at(-1))).rejects.toMatchObject({ code: 'DATA_EPOCH_CHANGED' });
  const rebuilt = await till.pull(0, 1);
  // The new life goes on counting above the old one, so a sequence number of epoch 0 never names
  // another change in epoch 1.
  expect(rebuilt[0].server_seq).toBeGreaterThan(seqs.at(-1));
  const head = rebuilt.at(-1).server_seq;
  expect(await owner.get(`/sync/manifest?data_epoch=1&upto=${head}`)).toMatchObject(manifestOf(rebuilt));
  // The stock is compared between both lives as well, since a feed that was rebuilt wrongly could
  // still agree with a manifest made from the same books.
  expect(manifestOf(rebuilt).stock).toEqual(manifestOf(changes).stock);
  expect(await owner.get('/ledger/trial-balance')).toEqual(balance);
});

test('books that were put back begin a new life, whether the first device that comes uploads or asks for news', async () => {
  const owner = await server.signUp();
  const epoch = async () => (await owner.post('/sync/handshake', {})).data_epoch;
  // A place in the feed that the books of a new owner do not have, as a device would hold it from
  // before they were put back.
  const gone = { data_epoch: 0, last_change: '900:0190aaaa' };
  for (const ask of [
    () => owner.post('/sync/push', { ...gone, device_id: 'till', operations: [] }),
    async () => owner.get(`/sync/pull?data_epoch=${await epoch()}&last_change=${gone.last_change}`),
  ]) {
    // The epoch is read anew in each round, because the push of the first round has raised it. The
    // pull then names the present epoch, so only its last_change can be the ground for refusal.
    const before = await epoch();
    await expect(ask()).rejects.toMatchObject({ code: 'DATA_EPOCH_CHANGED' });
    // The request was refused and the epoch has risen all the same, so this write has to outlast
    // the refusal, unlike the change in /test/undone.
    expect(await epoch()).toBeGreaterThan(before);
  }
});

test('each till numbers its receipts in a series of its own, also after the server’s files were put back to a day before it', async () => {
  const shop = async () => {
    const owner = await server.signUp();
    return {
      owner,
      // A till that sends number 0 claims no series and is given one; any other number is a claim
      // to the series it has used so far.
      ask: async (id: string, number = 0, told = 0) =>
        (await owner.post('/sync/handshake', { till: { id, number, told } })).till.number,
    };
  };
  const { ask } = await shop();
  // The calls run one after another, from left to right. Counter gets 1 and phone 2, and both keep
  // their number when they come again, with or without a claim.
  expect([await ask('counter'), await ask('phone'), await ask('counter'), await ask('phone', 2)]).toEqual([1, 2, 1, 2]);

  // These books know none of the tills. Somebody new came before one that had the same series.
  const back = await shop();
  // Phone claims 2 and keeps it, so new gets the next one, 3. Office claims 3 as well, but that
  // now belongs to new, and it gets 4.
  expect([await back.ask('phone', 2), await back.ask('new'), await back.ask('office', 3)]).toEqual([2, 3, 4]);

  // An earlier release has numbered the receipts of all tills in one series: the till that knows it goes on with it. And these books
  // came from another server, where somebody had another series.
  const old = await shop();
  const { sale, till } = await openShop(old.owner);
  await till.do(
    ['sale', { ...sale('1'), notes: 'Receipt INV-5000' }],
    ['sale', { ...sale('1'), notes: 'Receipt INVB-7' }],
  );
  // Both series in the notes count as taken, so a new till gets 3, while the counter may go on
  // with series 1 because it claims it.
  expect([await old.ask('new'), await old.ask('counter', 1)]).toEqual([3, 1]);
  // The claim of 300 000 is not granted, nor does it raise the count: the till gets 4, the next
  // after 3.
  expect(await old.ask('broken', 300_000), 'no claim takes the others far').toBe(4);
});

test('a phone that was set up from the backup of another one gets a series of its own once both are in use', async () => {
  const owner = await server.signUp();
  // Each phone sends the same id, so number and told are all that can tell two of them apart. The
  // answer is written back into the phone, unless it is lost: then the next handshake repeats the
  // old values although the server has already answered.
  const start = async (phone: { number: number; told: number }, isAnswerLost = false) => {
    const { till } = await owner.post('/sync/handshake', { till: { id: 'phone', ...phone } });
    if (!isAnswerLost) Object.assign(phone, till);
  };
  const phone = { number: 0, told: 0 };
  // Lost answers, even two in a row, leave one phone behind what the server last said. That must
  // not look like a second phone, so the number stays 1.
  for (const isAnswerLost of [true, false, false, true, true, false]) await start(phone, isAnswerLost);
  expect(phone.number).toBe(1);
  // A copy of the values, not the same object, so from here each phone remembers only its own
  // answers.
  const copy = { ...phone };
  for (const one of [phone, copy, phone, copy, phone]) await start(one);
  // Sorted, because it does not matter which of the two keeps series 1, just that they end up with
  // different ones.
  expect([phone.number, copy.number].sort()).toEqual([1, 2]);
});

test('a till that knows a later sale than the books shows that they were put back, and no number comes again', async () => {
  const owner = await server.signUp();
  const { rice } = await openShop(owner);
  const items = [{ product_id: rice, qty: '1', unit_price: '150' }];
  const sell = async (last?: string) =>
    (await owner.post('/sales', { items }, last ? { 'X-Last-Invoice': last } : {})).invoice_no;
  const numbers: string[] = [];
  // SHP-000070 has another prefix and changes nothing, so 3 follows 2. INV-000050 is ahead of the
  // books, and the next number is 50 + 1000 + 1 = 1051, which leaves room for sales the books no
  // longer know. INV-000060 is behind 1051 by then, and INV-999999 does not move the count either.
  for (const last of [undefined, 'INV-000001', 'SHP-000070', 'INV-000050', 'INV-000060', undefined, 'INV-999999']) {
    numbers.push(await sell(last));
  }
  const expected = [1, 2, 3, 1051, 1052, 1053, 1054].map((number) => `INV-${String(number).padStart(6, '0')}`);
  expect(numbers).toEqual(expected);

  // The sales of a trial are gone on purpose, and the shop begins with its first number.
  await owner.post('/tenant/reset', { confirm: RESET_CONFIRMATION });
  const { id } = await owner.post('/products', { name: 'Rice', opening_qty: '9', purchase_price: '100' });
  // The reset took the old product away, and sell reads this list at each call, so the new product
  // is put in its place.
  items[0] = { product_id: id, qty: '1', unit_price: '150' };
  expect(await sell('INV-001054')).toBe('INV-000001');
});

test('a voided sale leaves nothing but its trace, and its payment becomes credit', async () => {
  const owner = await server.signUp();
  const { till, sale, buyer } = await openShop(owner);
  const terms = sale('2');
  const before = await owner.get('/ledger/trial-balance');
  const payment = { id: randomUUID(), direction: 'receipt', party_id: buyer, amount_minor: 30_000 };
  await till.do(['sale', terms], ['payment', payment]);
  // The cursor is taken after the sale and its payment, so the later pull holds nothing but what
  // voiding the sale wrote.
  const cursor = (await till.pull()).at(-1).server_seq;

  const voided = await owner.post(`/test/void/sale/${terms.id}`, {});
  expect(voided).toMatchObject({ id: terms.id, replayed: false });
  expect(voided.reversalIds).toHaveLength(2);
  // Voiding again gives the same reversal ids and says it is a replay, so a repeated request
  // reverses nothing twice.
  expect(await owner.post(`/test/void/sale/${terms.id}`, {})).toMatchObject({ ...voided, replayed: true });
  const changes = await till.pull(cursor);
  // The order counts: the payment is freed from the sale first, then the two reversals are told,
  // one for each reversal id, and the sale itself comes last.
  expect(changes.map(({ op_type }) => op_type)).toEqual([
    'payment:UPDATE',
    'journal_entry:CREATE',
    'journal_entry:CREATE',
    'sale:UPDATE',
  ]);
  expect(changes[0].payload.allocations).toEqual([]);
  expect(changes[1].payload.aging_context).toMatchObject({ reversal_of: expect.any(String) });
  expect(changes[3].payload.status).toBe('void');

  await owner.post(`/test/void/payment/${payment.id}`, {});
  // Entries and their reversals raise both the debit and the credit total of an account, so only
  // net figures are compared, and accounts whose totals are equal are left out.
  const netOf = ({ rows }: Answer) =>
    rows.filter((row: Answer) => row.d !== row.c).map((row: Answer) => [row.code, row.net_debit, row.net_credit]);
  expect(netOf(await owner.get('/ledger/trial-balance'))).toEqual(netOf(before));
});

test('a ticket opens the stream of events once, and a change is told when it is committed', async () => {
  const owner = await server.signUp();
  const { till, sale } = await openShop(owner);
  await owner.post('/modules/enable', { modules: ['services', 'restaurant'] });
  const { ticket } = await owner.post('/sync/events/ticket', {});
  const open = () => fetch(`${server.url}/api/sync/events?ticket=${ticket}`);
  const stream = await open();
  expect(stream.headers.get('content-type')).toContain('text/event-stream');
  // The ticket was used up by the stream that is open already, so the same address is refused the
  // second time.
  expect((await open()).status).toBe(403);

  const reader = stream.body?.pipeThrough(new TextDecoderStream()).getReader();
  /** All that comes up to these words, or to the end. */
  const hear = async (words = '') => {
    // What is heard starts empty at each call, and a chunk is returned whole with whatever follows
    // the words. An event that came in the same chunk is therefore gone for the next call.
    for (let heard = ''; ; ) {
      const { value, done } = (await reader?.read()) ?? { done: true };
      heard += value ?? '';
      // Without words the loop ends just when the server closes the stream. The last check relies
      // on this: if signing out left the stream open, the test would hang.
      if (done || (words && heard.includes(words))) return heard;
    }
  };
  expect(await hear('event: alive')).toBe('event: alive\ndata: {}\n\n');
  await till.do(['sale', sale('1')]);
  await hear('event: change\n');
  // No change of the feed tells it, and an open till goes by it.
  await owner.post('/tax/rates', { tax_code: 'STD', rate_percent: '15', valid_from: '2026-03-10' });
  expect(await hear('event: tax')).not.toContain('event: change');
  // Nor does it tell what a service costs now.
  await owner.post('/services', { name: 'Home delivery', price: '50' });
  await hear('event: tax');
  // Nor is a till to sell on a day that was closed.
  const [year] = await owner.get('/fiscal-periods');
  await owner.post(`/fiscal-periods/${year.id}/close`, {});
  await hear('event: tax');
  // What no device has in its book is told to the pages that show it.
  await owner.post('/tables', { name: 'Window', seats: 4 });
  await hear('event: work');

  // Whoever is signed out hears nothing more.
  const other = server.visitor();
  // A second session of the same owner is opened before the first one is signed out, so that
  // somebody can still write a change afterwards.
  await other.post('/auth/login', owner);
  await owner.post('/auth/logout');
  await other.post('/categories', { name: 'Food' });
  expect(await hear()).not.toContain('event: change');
});

test('a change of a write that fails is never told', async () => {
  const owner = await server.signUp();
  const before = await owner.get('/sync/status');
  await expect(owner.post('/test/undone', {})).rejects.toMatchObject({ code: 'CHANGED_MIND' });
  expect(await owner.get('/sync/status')).toEqual(before);
});

test('the file of an earlier release becomes a book when it is opened', async () => {
  const folder = await mkdtemp(join(tmpdir(), 'zarlen-'));
  const id = randomUUID();
  const old = openSqlite(join(folder, `${id}.sqlite`));
  // The file has one migration noted and just the table of the business, so everything else a book
  // needs has to be made when it is opened.
  old.exec(`
    CREATE TABLE server_migrations (id TEXT PRIMARY KEY, taken_at TEXT NOT NULL);
    INSERT INTO server_migrations VALUES ('0000 business', '2026-01-01');
    CREATE TABLE server_business (only_row INTEGER PRIMARY KEY, name TEXT, currency TEXT, timezone TEXT,
      country_code TEXT, subdivision TEXT, registration_status TEXT);
    INSERT INTO server_business VALUES (1, 'Old shop', 'PKR', 'Asia/Karachi', 'PK', NULL, NULL);`);
  old.close();
  const businesses = createBusinesses(folder, []);
  const { name, book } = businesses.openBusiness(id);
  expect(name).toBe('Old shop');
  // The old table holds no tenant id: it comes from the id the book is opened by, while the
  // currency is taken over from the old row.
  expect(book.get("SELECT tenant_id, currency FROM accounts WHERE code = '1100'")).toEqual({
    tenant_id: id,
    currency: 'PKR',
  });
  // The accounts made on opening are told in the feed as well: one change for each account of the
  // chart, and one more.
  expect(book.get('SELECT COUNT(*) AS n FROM server_feed')?.n).toBe(DEFAULT_CHART.length + 1);
  businesses.close();
  await rm(folder, { recursive: true });
});

test('after an update a few large books are made ready at a time, beside all servers together, and open whole', async () => {
  const folder = await mkdtemp(join(tmpdir(), 'zarlen-'));
  const profile = { name: 'Shop', currency: 'PKR', timezone: 'Asia/Karachi' } as never;
  const ids = Array.from({ length: 4 }, () => randomUUID());
  const first = createBusinesses(folder, []);
  for (const id of ids) {
    const { book } = first.createBusiness(id, profile);
    // The blob adds 17 MiB, which makes the book a large one. Without the column and its last
    // schema version it is a step behind, so opening it calls for a renewal.
    book.exec(`CREATE TABLE years AS SELECT zeroblob(${17 * 2 ** 20}) AS content; ALTER TABLE parties DROP COLUMN payment_terms_days;
      DELETE FROM local_schema_version WHERE version = (SELECT MAX(version) FROM local_schema_version)`);
  }
  first.close();

  const begun: { renewal: Renewal; thread: EventEmitter }[] = [];
  // No thread is started: the renewal is noted, and the test does the work and sends the exit
  // itself, so it decides when each one ends.
  const renewApart = (renewal: Renewal) => {
    const thread = new EventEmitter();
    begun.push({ renewal, thread });
    return thread as Worker;
  };
  // Two stores over one folder stand for two servers. Both note their renewals in the same list,
  // so the limit can be checked across them.
  const [businesses, others] = ['one', 'other'].map((server) =>
    createBusinesses(folder, [], Date.now, { server, renewApart }),
  ) as [Businesses, Businesses];
  const wait = expect.objectContaining({ status: 503, code: 'BOOK_RENEWED' });
  for (const id of ids) for (const server of [businesses, others]) expect(() => server.openBusiness(id)).toThrow(wait);
  expect(() => others.openBusiness(String(ids[3]))).toThrow(wait);
  // Nine requests for four books have begun three renewals in all: none twice, none for each
  // server separately, and the fourth book waits.
  expect(begun.map(({ renewal }) => renewal.tenantId)).toEqual(ids.slice(0, 3));
  // The copy keeps the loop to these three, even if a fourth is added while it runs. The book is
  // renewed before the exit is sent, since it must be ready to open right after it.
  for (const { renewal, thread } of [...begun]) {
    renewBook(renewal, []);
    thread.emit('exit', 0);
    expect(businesses.openBusiness(renewal.tenantId).name).toBe('Shop');
  }
  // The fourth book is still refused, but now there is room, and this request begins its renewal.
  expect(() => businesses.openBusiness(String(ids[3]))).toThrow(wait);
  expect(begun).toHaveLength(4);

  // Nor does one of a later release take the steps of this one, if a server ended over it.
  const [later] = ids;
  businesses.openBusiness(String(later)).book.exec("INSERT INTO local_schema_version VALUES (10000, 'later', '')");
  await writeFile(join(folder, `${later}.sqlite.damaged`), '');
  expect(() => businesses.openBusiness(String(later))).toThrow('a later release');
  expect(begun).toHaveLength(4);
  for (const server of [businesses, others]) server.close();
  await rm(folder, { recursive: true });
});

test('a device that an earlier release told of changes goes on from its place, and a new one hears the same', async () => {
  const server = await startTestServer();
  const owner = await server.signUp();
  const { till, sale, buyer } = await openShop(owner);
  const payment = { id: randomUUID(), direction: 'receipt', party_id: buyer, amount_minor: 30_000 };
  await till.do(['sale', sale('2')], ['payment', payment], ['sale', sale('1')]);
  // The ids are replaced by full UUIDs, as the earlier release gave them. The device remembers
  // these, while the book will keep a shorter form.
  const told = (await till.pull()).map((change) => ({ ...change, op_id: randomUUID() }));
  const authored = await owner.get('/reports/director-controls?days=7&threshold=1');

  const path = await server.bookOf(owner);
  await server.restart(async () => {
    const book = openSqlite(path);
    // Puts the book back to the state before that migration, so that it runs again at the next
    // start. The old table has to be filled before the two it is read from are dropped. Dividing
    // by 1000.0 keeps the milliseconds, which whole-number division would cut off.
    book.exec(`
      DELETE FROM server_migrations WHERE id = '2026-12-30 years in half the room';
      CREATE TABLE server_entry_authors AS SELECT entry_id, strftime('%FT%R:%fZ', posted_ms / 1000.0, 'unixepoch') AS posted_at,
        person_id, email FROM server_posted_entries JOIN server_authors a ON a.id = author_id;
      DROP TABLE server_posted_entries; DROP TABLE server_authors; DROP INDEX feed_of_record;`);
    for (const { server_seq, op_id, payload, received_at } of told) {
      book.run('UPDATE server_feed SET op_id = ?, payload = ?, received_at = ? WHERE seq = ?', [
        ...[op_id, JSON.stringify(payload), received_at, server_seq],
      ]);
    }
    book.close();
  });

  // The third change from the end, so exactly two are left to hear.
  const before = told[told.length - 3];
  // The place names the full id, although the book now has only its first eight characters. It
  // must still be recognised, or each device would have to begin again after the update.
  const place = `since=${before.server_seq}&last_change=${before.server_seq}:${before.op_id}`;
  const shortened = told.map((change) => ({ ...change, op_id: change.op_id.slice(0, 8) }));
  expect((await owner.get(`/sync/pull?${place}`)).changes).toEqual(shortened.slice(-2));
  expect(await till.pull()).toEqual(shortened);
  // The number exists but belongs to a change with another id, so this place comes from another
  // life of the books and is refused.
  await expect(owner.get(`/sync/pull?since=1&last_change=${before.server_seq}:another`)).rejects.toMatchObject({
    code: 'DATA_EPOCH_CHANGED',
  });
  expect(await owner.get('/reports/director-controls?days=7&threshold=1')).toEqual(authored);
  await server.close();
});
