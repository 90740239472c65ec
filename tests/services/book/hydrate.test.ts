/*
 * Posts trades into a device book without a server, or feeds it changes as the server would send
 * them, and checks what hydration then makes of the shell's lists. Hydration writes into the shell
 * book it is given, so a second run meets what the first one left, and `changed` tells how much of
 * it was news. Acknowledging an operation and receiving the server's record are separate steps,
 * and the tests go through the states between them. A portion maps table names to row numbers and
 * limits a run to those rows.
 */
import { afterEach, expect, test, vi } from 'vitest';
import { REFUSED } from '../../../packages/database/held-operations.ts';
import type { BookRows } from '../../../packages/database/open-book.ts';
import { offlinePayment } from '../../../packages/database/posting/payment.ts';
import { offlinePurchase } from '../../../packages/database/posting/purchase.ts';
import { offlineSale } from '../../../packages/database/posting/sale.ts';
import { uploadBatch } from '../../../public/local/outbox-upload.ts';
import { refusedGoods } from '../../../public/services/book/hydrate/items.ts';
import { hydration } from '../../../public/services/book/hydrate.ts';
import { lacksDocuments } from '../../../public/shared/device-book.ts';
import { putOff } from '../../../public/shared/put-off.ts';
import type { ShellBook } from '../../../public/shared/shell-records.ts';
import { idOf } from '../../database/book.ts';
import { hydrate, openShellBook } from '../../shared/pull-book/shell-book.ts';
import { change, entry, openDevice, product, sale, saleLine } from '../../sync/appliers/feed.ts';

afterEach(() => void vi.unstubAllGlobals());

/** A device book with a sale, a purchase and a payment that the server doesn't know yet. */
function openTrading() {
  const device = openDevice();
  const { db } = device;
  db.run("UPDATE products SET negative_stock = 'allow', cost_price_minor = 1000");
  // Both documents share these goods: the purchase replaces the quantity by 0.7 and the sale keeps
  // 0.5, which leaves the stock of 0.2 that the tests expect.
  const items = [{ productId: idOf('rice'), qty: '0.5' }];
  offlinePurchase(device, {
    supplierId: idOf('mill'),
    purchaseDate: '2026-03-09',
    taxMinor: 0,
    taxCode: 'ZERO',
    taxRatePpm: 0,
    items: items.map((item) => ({ ...item, qty: '0.7', unitCostMinor: 1000 })),
  });
  offlineSale(device, {
    id: idOf('sale'),
    customerId: idOf('buyer'),
    saleDate: '2026-03-09',
    items: items.map((item) => ({ ...item, unitPriceMinor: 3001 })),
  });
  offlinePayment(device, { partyId: idOf('buyer'), amountMinor: 500, paymentDate: '2026-03-09' });
  return device;
}

/** The documents of the device book, as the lists have what was entered here. */
const listedIn = ({ db }: ReturnType<typeof openTrading>): Pick<ShellBook, 'invoices' | 'bills'> => ({
  invoices: db.all('SELECT id FROM sales').map(({ id }) => ({ no: 'INV-1043', uid: String(id) })),
  bills: db.all('SELECT id FROM purchases').map(({ id }) => ({ no: 'GRN-207', uid: String(id) })),
});

const named = (name: string) => expect.objectContaining({ uid: idOf(name) });

test('what was posted without the server shows at once, and only what the server has is marked so', () => {
  const device = openTrading();
  const book = openShellBook({ journal: [] });
  const counts = hydrate(device.db, book);
  const one = { items: 1, customers: 1, suppliers: 1, invoices: 1, bills: 1, payments: 1 };
  // `changed` isn't listed here, and `toEqual` passes all the same, as it also does for the second
  // run below, where that count is 0 instead of 3. So it has to stay out of the answer's own
  // enumerable properties.
  expect(counts).toEqual({ ...one, journal: book.journal?.length });
  // The journal is read anew after every start, and then it is no news. Nor is what was posted here.
  expect(counts.changed).toBe(3);
  expect(book.items).toMatchObject([{ uid: idOf('rice'), c: 'RICE-5', p: 1500, s: '0.2', so: 'server' }]);
  // Half a unit at 3001 is 1500.5 minor units, which is rounded up to 1501 and shown as 15.01.
  expect(book.invoices).toMatchObject([{ party: 'Ayesha Traders', amt: 15.01, amtm: '1501', res: 'sale', v6: true }]);
  expect(book.payments).toMatchObject([{ dir: 1, amtm: '500', sourceId: idOf('1000'), v6: true }]);
  expect(book.bills).toMatchObject([{ party: 'Ravi Mills', res: 'purchase', v6: true }]);
  // `sy` marks what the server has. These three were posted here and not acknowledged, so the mark
  // has to be absent, not merely empty.
  for (const document of [book.invoices, book.bills, book.payments].flat()) expect(document).not.toHaveProperty('sy');

  const again = hydrate(device.db, book);
  expect(again).toEqual(counts);
  expect(again.changed).toBe(0);
});

test('what the last visit left and this page has sent is no news from another device', async () => {
  const device = openTrading();
  // The sender answers every operation as applied, so nothing is pending when the lists are filled
  // for the first time.
  await uploadBatch(device, async (operations) => operations.map(({ op_id }) => ({ op_id, status: 'applied' })));
  // The goods and the two names are new here, the three documents aren't.
  expect(hydrate(device.db, openShellBook()).changed).toBe(3);
});

test('a new item comes into the lists without the documents that are still to be read', () => {
  const { db } = openTrading();
  const book = openShellBook();
  // The three document lists are put off, each with a reader of its own. Hydrating a product must
  // not set these readers going, which `lacksDocuments` confirms afterwards.
  for (const name of ['invoices', 'bills', 'payments'] as const) putOff(book, name, () => []);
  hydration.hydrate(db, book, new Map([['products', new Set([1])]]));
  expect([book.items.length, lacksDocuments(book)]).toEqual([1, true]);
});

test('an item that the device book knows first has its group and its tax at once', () => {
  const device = openDevice();
  // The product has only the id of its category; the name comes from the shell's own categories.
  // The tax class 'zero' becomes 0, while the rice beside it has General and 1.
  device.receive(
    change('product:CREATE', product('flour', { category_id: idOf('grain'), tax_class: 'zero', unit: 'kg' })),
  );
  const book = openShellBook({ categories: [{ c: idOf('grain'), n: 'Grain' }] });
  hydrate(device.db, book);
  expect(book.items).toMatchObject([
    { c: 'RICE-5', g: 'General', t: 1 },
    { c: 'FLOUR', g: 'Grain', t: 0 },
  ]);
});

test('a sale waits under its own number until the device book has heard of it from the server', () => {
  const device = openTrading();
  const own = { uid: idOf('sale'), no: 'INV-1043', cust: 'CUST-1', amt: '15.01', v6: true, fresh: true };
  const invoices = [{ ...own, ln: [{ c: 'RICE-5', q: '0.5' }] }];
  const book = openShellBook({ invoices });
  hydrate(device.db, book);
  // As long as the sale is unsent, its number, its customer code and even its amount as text stay
  // as the shell wrote them.
  expect(invoices).toEqual([{ ...own, ln: expect.anything() }]);

  const [operation] = device.pending().filter(({ entity_type }) => entity_type === 'sale');
  // An acknowledgement says only that the sale has arrived. It ends `fresh` and brings `sy`, but
  // the number stays INV-1043 until the server's own record is received.
  device.acknowledge(String(operation?.op_id));
  // What comes back of the person's own sale is no news.
  expect(hydrate(device.db, book).changed).toBe(0);
  expect(invoices).toMatchObject([{ no: 'INV-1043', fresh: false, sy: expect.any(String) }]);

  // The shell may have heard of the upload first.
  const settled = { ...book, invoices: [{ ...own, fresh: false }] };
  expect(hydrate(device.db, settled).changed).toBe(0);

  // Now the server's number and amount replace the shell's, 30 instead of 15.01, while the
  // customer code is kept. It is the person's own sale, so even this isn't counted as a change.
  device.receive(change('sale:CREATE', sale()));
  expect(hydrate(device.db, book).changed).toBe(0);
  expect(invoices).toMatchObject([{ no: 'INV-000001', cust: 'CUST-1', amt: 30, ln: [{ c: 'RICE-5' }] }]);
});

test('a sale that the lists lack has its receipt’s number and its goods, which may come back, before the server has it', () => {
  const device = openDevice();
  // No purchase comes before this sale, so the stock has to be allowed to fall below zero.
  device.db.run("UPDATE products SET negative_stock = 'allow'");
  const items = ['0.5', '2'].map((qty) => ({ productId: idOf('rice'), qty, unitPriceMinor: 1500 }));
  // The receipt's number is held in the notes alone, and the list has to take it from there. The
  // same product is sold twice and has to stay two lines, 0.5 and 2, not one of 2.5.
  offlineSale(device, { id: idOf('sale'), saleDate: '2026-03-09', notes: 'Receipt INV-1043', items });
  const book = openShellBook();
  hydrate(device.db, book);
  const goods = ['0.5', '2'].map((qText) => ({ c: 'RICE-5', n: 'Rice 5 kg', q: Number(qText), qText }));
  expect(book.invoices).toMatchObject([{ no: 'INV-1043', ref: 'INV-1043', sln: goods }]);

  // The shell may hear of its upload first, and then knows what the goods have cost.
  const told = { no: 'INV-000001', sln: goods.map((line) => ({ ...line, cogsm: '1000' })) };
  // This is what the shell would know after an upload: the server's number and the cost of each
  // line. The device book still has neither, and hydrating from it must not take them away.
  Object.assign(book.invoices[0] ?? {}, told);
  for (const { op_id } of device.pending()) device.acknowledge(String(op_id));
  expect(hydrate(device.db, book).changed).toBe(0);
  expect(book.invoices).toMatchObject([told]);
});

test('a refused sale that somebody has settled on the server is counted there alone, also before the next upload', () => {
  const device = openDevice();
  const D = openShellBook();
  device.db.run("UPDATE products SET negative_stock = 'allow'");
  const items = [{ productId: idOf('rice'), qty: '2', unitPriceMinor: 1500 }];
  offlineSale(device, { saleDate: '2026-03-09', items });
  const [{ op_id, entity_id: id } = {}] = device.pending();
  // The prefix `REFUSED` is what makes this failure a refusal. The operation remains in the queue.
  device.recordFailure(String(op_id), `${REFUSED}Too little in stock`);
  // No answer at all is shown as 'unknown', so it can't be mistaken for an empty answer.
  const refused = () => [...(refusedGoods(device.db, D, device.pendingCount()) ?? ['unknown'])];
  // Quantities are counted in ten-thousandths here: 2 sold gives -20,000.
  expect(refused()).toEqual([[idOf('rice'), -20_000n]]);
  device.receive(change('sale:CREATE', sale({ id })));
  // The operation still waits, so the count stays 1. But the server has a sale of the same id by
  // now, and taking its goods into account here too would count them twice.
  expect([device.pendingCount(), refused()]).toEqual([1, []]);
});

test('a document that was taken back before the list heard of its upload leaves it', () => {
  const device = openTrading();
  const payment = String(device.db.get('SELECT id FROM payments')?.id);
  const book = openShellBook({
    invoices: [{ no: 'INV-1043', uid: idOf('sale'), v6: true, fresh: true }],
    payments: [{ no: 'RCT-907', uid: payment, dir: 1, v6: true, fresh: true }],
  });
  // `fresh` otherwise protects an entry from the device book. A record that is marked as deleted
  // there is the exception and leaves the list.
  for (const table of ['sales', 'payments']) device.db.run(`UPDATE ${table} SET sync_state = 'deleted'`);
  hydrate(device.db, book);
  expect([book.invoices, book.payments]).toEqual([[], []]);
});

test('what the shell knows better stays: quantities, codes and unsent edits', () => {
  const device = openTrading();
  // The sale and the purchase are listed already, so their goods are in the stock of 7 and must
  // not move it again.
  const book = openShellBook({
    ...listedIn(device),
    items: [{ c: 'OLD-CODE', uid: idOf('rice'), n: 'Rice', s: 7 }],
    customers: [{ c: 'CUST-1', uid: idOf('buyer'), n: 'Ayesha' }],
    suppliers: [{ c: 'SUPP-1', uid: idOf('mill'), n: 'Edited here', fresh: true }],
  });
  hydrate(device.db, book);
  // The item is found by its `uid` and takes the device book's code and name, whereas the customer
  // keeps its own code. The supplier has an unsent edit and isn't touched at all.
  expect(book.items).toMatchObject([{ c: 'RICE-5', n: 'Rice 5 kg', s: 7 }]);
  expect(book.customers).toMatchObject([{ c: 'CUST-1', n: 'Ayesha Traders', obm: '0' }]);
  expect(book.suppliers).toEqual([{ c: 'SUPP-1', uid: idOf('mill'), n: 'Edited here', fresh: true }]);
});

test.for([
  ['the list has read the server’s stock since', { s: '38.5', fed: '39' }, '38.5'],
  ['the list has not', { s: '39', fed: '39' }, '38.5'],
  ['the item comes with it', undefined, '0.2'],
] as const)('what was sold and sent before a reload leaves the stock once: %s', ([, stock, left]) => {
  const device = openTrading();
  for (const { op_id } of device.pending()) device.acknowledge(String(op_id));
  // `fed` is the server's stock as last told, `s` what the list shows. If both are 39, the sale of
  // 0.5 is still to be taken off, which gives 38.5. If `s` is 38.5 already, it stays. An item that
  // is read together with the sale has 0.7 - 0.5 = 0.2, which includes it.
  const items = stock ? [{ uid: idOf('rice'), c: 'RICE-5', n: 'Rice', upto: 1, sy: 'then', ...stock }] : [];
  // The purchase is listed and the sale isn't, so the sale alone is new to the lists and can move
  // the stock.
  const book = openShellBook({ bills: listedIn(device).bills, items } as unknown as Partial<ShellBook>);
  // The portions come one after another into the same book, so the sale has to be taken off once
  // however the item and its sale are spread over them.
  for (const portion of hydration.allPortions(device.db)) hydrate(device.db, book, portion);
  expect(book).toMatchObject({ invoices: [{ uid: idOf('sale') }], items: [{ s: left }] });
});

test('an item that was entered here is no news when it comes back, though its cost stands as it was typed', () => {
  const { db } = openTrading();
  const book = openShellBook();
  hydrate(db, book);
  // The cost is now text, as typed. '10.00' and 10 are the same amount, so this is no change,
  // though the list has the number afterwards.
  book.items = book.items.map((item) => ({ ...item, k: '10.00' }));
  expect(hydrate(db, book).changed).toBe(0);
  expect(book.items).toMatchObject([{ k: 10 }]);
});

test('an item that was made here hears of what others sold, also when this device sold of it before', () => {
  const device = openTrading();
  const items = [{ uid: idOf('rice'), c: 'RICE-5', n: 'Rice', p: 30.01, k: 10, bc: '', g: 'General', t: 1, s: '20' }];
  const book = openShellBook({ ...listedIn(device), items } as unknown as Partial<ShellBook>);
  hydrate(device.db, book);
  // Nothing about this item has come from the server yet, so there is no server stock to tell.
  expect(book.items[0]).not.toHaveProperty('fed');

  for (const { op_id } of device.pending()) device.acknowledge(String(op_id));
  device.db.run('UPDATE purchases SET bill_no_provisional = 0');
  device.receive(change('sale:CREATE', sale({ items: [saleLine('0.5')] })));
  // The server's stock is now 0.7 bought, less 0.5 of the own sale and 3 of another one: -2.8. It
  // is put beside the shown stock as `fed`, and the shown 20 stays until the counter reads it.
  device.receive(change('sale:CREATE', sale({ id: idOf('other'), items: [saleLine('3', { id: idOf('line-2') })] })));
  // From then on the counter knows that it has to read the server's stock.
  hydrate(device.db, book);
  expect(book.items).toMatchObject([{ s: '20', fed: '-2.8' }]);
});

test('an unsent item makes room for another one that got its code first', () => {
  const device = openTrading();
  device.db.run("UPDATE products SET sku = 'SKU-1001'");
  // Salt has no `uid`, so the device book can't know it. Its code is still free to change, and it
  // moves on to SKU-1002.
  const book = openShellBook({ items: [{ c: 'SKU-1001', n: 'Salt', s: '5', oq: '5' }] });
  hydrate(device.db, book);
  expect(book.items.map(({ c, n }) => `${c} ${n}`)).toEqual(['SKU-1002 Salt', 'SKU-1001 Rice 5 kg']);
});

test('what the server deleted or replaced leaves the lists', () => {
  const device = openTrading();
  const book = openShellBook({ journal: [] });
  hydrate(device.db, book);
  const provisional = book.journal?.length ?? 0;
  // Creation, journal entry and deletion of the sale arrive in one go, so hydration sees only the
  // result and has to take the invoice off by itself.
  device.receive(
    change('sale:CREATE', sale()),
    change('journal_entry:CREATE', entry()),
    change('sale:DELETE', { id: idOf('sale') }),
  );
  expect(hydrate(device.db, book).changed).toBeGreaterThan(0);
  expect(book.invoices).toEqual([]);
  expect(book.journal).toContainEqual(named('entry'));
  // The length is the same as before although the server's entry was added, so that entry took the
  // place of a provisional one instead of standing beside it.
  expect(book.journal).toHaveLength(provisional);
});

test('amounts are read in the currency of their record', () => {
  const { db } = openTrading();
  db.run("UPDATE products SET currency = 'JPY'");
  const book = openShellBook();
  hydrate(db, book);
  // The yen has no smaller unit, so 150,000 minor units are 150,000 and not 1,500.
  expect(book.items[0]?.p).toBe(150_000);
  // The amount lies above 2 ** 53, where a number no longer holds every integer. It is refused
  // instead of rounded, and a null is refused instead of read as zero.
  expect(() => hydration.fromMinor('90071992547409931')).toThrow('cannot be represented exactly');
  expect(() => hydration.fromMinor(null)).toThrow('A required exact hydration amount is unavailable');
});

test('a table that the book does not have yet costs nothing else', () => {
  const warn = vi.spyOn(console, 'warn').mockImplementation(() => {});
  const { db } = openTrading();
  // Only the query for payments is led to a table that doesn't exist; the other queries run as
  // they are.
  const all = (sql: string, params: []) => db.all(sql.replace('FROM payments', 'FROM missing'), params);
  const book: ShellBook = openShellBook();
  expect(hydrate({ all }, book)).toMatchObject({ invoices: 1, payments: 0 });
  expect(warn).toHaveBeenCalledExactlyOnceWith('[hydrate] skipped a query:', expect.any(String));
});

test.for([
  ['a few times', 0],
  ['every day', 1_000],
] as const)(
  'goods that sold %s are worth what was paid for them last, also where their record has no purchase price',
  ([, more]) => {
    const { db } = openTrading();
    const columns = db.all("SELECT name FROM pragma_table_info('stock_movements')").map(({ name }) => String(name));
    // Every column is copied as it stands except the id, which is made from the day's number so
    // that the copies don't collide.
    const values = columns.map((name) => (name === 'id' ? "'sold ' || value" : name)).join();
    // With 0 the list is empty and nothing is inserted; with 1,000 the one sale of the goods is
    // joined by a thousand more movements, among which the purchase has to be found.
    const days = JSON.stringify(Array.from({ length: more }, (_, at) => at));
    db.run(
      `INSERT INTO stock_movements (${columns}) SELECT ${values} FROM stock_movements, json_each(?) WHERE source_type = 'sale'`,
      [days],
    );
    // Without a cost of its own the item has to get it from its last purchase: 1000 minor units,
    // shown as 10.
    db.run('UPDATE products SET cost_price_minor = 0');
    const goods = new Map([
      ['products', new Set(db.all('SELECT rowid AS row FROM products').map(({ row }) => Number(row)))],
    ]);
    const book = openShellBook();
    // The whole book comes first and then the goods alone, since both ways have to find the same
    // cost. A void purchase no longer counts, which gives 0 at the end.
    const costs = [undefined, goods].map((portion) => {
      hydrate(db, book, portion);
      return book.items[0]?.k;
    });
    db.run("UPDATE purchases SET status = 'void'");
    hydrate(db, book, goods);
    expect([...costs, book.items[0]?.k]).toEqual([10, 10, 0]);
  },
);

test('portion by portion the lists become the same, and later need only what was written', () => {
  const device = openTrading();
  const { db } = device;
  const inPortions = (book: ShellBook, portions: readonly BookRows[]) => {
    for (const portion of portions) hydrate(db, book, portion);
    return book;
  };
  // Only what is named here counts as written. `portionsOf` turns it into portions, which may take
  // in rows of other tables that depend on it.
  const written = (rows: Record<string, string>) =>
    hydration.portionsOf(
      db,
      new Map(Object.entries(rows).map(([table, id]) => [table, new Set([Number(rowOf(table, id))])])),
    );
  const rowOf = (table: string, id: string) => db.get(`SELECT rowid AS row FROM ${table} WHERE id = ?`, [id])?.row;
  const whole = openShellBook({ journal: [] });
  hydrate(db, whole);
  const book = inPortions(openShellBook({ journal: [] }), hydration.allPortions(db));
  // The time of reading differs between the two runs. The matcher accepts anything, also
  // undefined, which `expect.anything()` would not.
  const times = { sy: expect.toSatisfy(() => true) };
  expect(book.invoices).toEqual(whole.invoices);
  expect(book.items).toEqual(whole.items.map((item) => ({ ...item, ...times })));
  // Portions leave the journal alone, so the empty list that was given stays empty.
  expect(book.journal).toEqual([]);

  // The price that was paid belongs to the goods, whose own record says nothing new.
  db.run("UPDATE purchases SET status = 'void'");
  // The customer is renamed too, but isn't named as written below. So the old name is still
  // expected there, while the purchase shows as void.
  db.run("UPDATE parties SET display_name = 'Sana Traders' WHERE party_type = 'customer'");
  const purchase = String(db.get('SELECT id FROM purchases')?.id);
  inPortions(book, written({ purchases: purchase }));
  expect([book.items[0]?.k, book.bills[0]?.st, book.customers[0]?.n]).toEqual([10, 'void', 'Ayesha Traders']);

  // Met by an unsent edit, it comes once that is settled, though nobody writes it again.
  const [customer] = book.customers;
  Object.assign(customer ?? {}, { fresh: true });
  inPortions(book, written({ parties: idOf('buyer') }));
  expect(customer?.n).toBe('Ayesha Traders');
  Object.assign(customer ?? {}, { fresh: false });
  // Nothing is named as written here. The new name comes because the row that the unsent edit held
  // back is remembered.
  inPortions(book, written({}));
  expect(customer?.n).toBe('Sana Traders');
});

test('the latest sales are told before the lists have them, just as these will: whole days, and none where there are few', () => {
  const device = openTrading();
  const items = [{ productId: idOf('rice'), qty: '0.1', unitPriceMinor: 3001 }];
  // With the sale of 9 March from `openTrading` there are four, on three days.
  for (const saleDate of ['2026-03-08', '2026-03-07', '2026-03-08']) offlineSale(device, { saleDate, items });
  const book = openShellBook();
  hydrate(device.db, book);
  const withoutTime = (sales: readonly object[]) => sales.map((one) => ({ ...one, sy: undefined }));
  const expected = book.invoices.filter(({ dt = '' }) => dt >= '2026-03-08');
  const latest = hydration.latestSales(device.db, 2);
  // Two were asked for, one of the 9th and one of the 8th, but the 8th has two sales and isn't
  // cut, which makes three. Asked for five, the four there are give none.
  expect(latest).toHaveLength(3);
  expect(withoutTime(latest)).toEqual(expect.arrayContaining(withoutTime(expected)));
  expect(hydration.latestSales(device.db, 5)).toEqual([]);
  // An invoice of the same days is in the lists alone.
  device.db.run("UPDATE journal_entries SET source_type = 'invoice' WHERE source_type = 'sale'");
  expect(hydration.latestSales(device.db, 2)).toEqual([]);
});

test('getting the lists ready ends, also where one is missing or a value equals nothing', () => {
  // The journal is missing, and a customer's code is NaN, which isn't equal to itself. A step that
  // waits for such a value to settle would go on forever.
  const { journal: _, ...lists } = openShellBook({ customers: [{ c: Number.NaN, n: 'Ayesha' }] as never });
  const portion = new Map(['parties', 'journal_entries'].map((table) => [table, new Set([1])]));
  const steps = hydration.index(lists, portion);
  let count = 0;
  // The limit of 10 makes an endless preparation fail the test instead of hanging it; it has to
  // end after six steps.
  while (!steps.next().done && count < 10) count += 1;
  expect(count).toBe(6);
});
