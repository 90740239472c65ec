/*
 * Runs a real server and device through a whole trade and checks that the shell's book agrees with
 * them, whichever way the data arrived. `trade` fills the server, and then a book is filled by the
 * feed in pages, from the device's database, from the first goods or from ready-made lists. The
 * results are compared with the server's manifest, stock and ledger, or with each other. Order
 * matters throughout: a change made on the server after a file was fetched is missing from that
 * file and must come through the feed.
 */
import { randomUUID } from 'node:crypto';
import { afterEach, expect, test, vi } from 'vitest';
import { sum } from '../../../packages/shared/decimal.ts';
import { syncAppliers } from '../../../packages/sync/appliers/sync-appliers.ts';
import type { EntityName } from '../../../packages/sync/entity-kinds.ts';
import type { SyncPullPage } from '../../../packages/sync/wire.ts';
import { createFirstGoodsRequest } from '../../../public/services/book/first-goods.ts';
import { applyFirstGoods, type FirstGoods, readFirstGoods } from '../../../public/shared/pull-book/first-goods.ts';
import { createLists, readListsState, takeLists } from '../../../public/shared/pull-book/ready-lists.ts';
import type { ShellBook, SyncMarks } from '../../../public/shared/shell-records.ts';
import { fakePlatform } from '../../fakes/platform.ts';
import type { Answer, Client } from '../../server/harness.ts';
import { digestOf } from '../../server/ledger/digest.ts';
import { openBusiness } from '../../sync/appliers/devices.ts';
import { apply, contentOf, hydrate, naming, openShellBook } from './shell-book.ts';

afterEach(() => void vi.unstubAllGlobals());

/** Everything that the screens of the server can do to a book, with something taken back of each kind. */
async function trade(owner: Client): Promise<void> {
  // The category has to exist before the products, because salt is filed under its id.
  const { id: spices } = await owner.post('/categories', { name: 'Spices' });
  const product = (name: string, more: object) =>
    owner.post('/products', { name, sku: name.toUpperCase(), purchase_price: '100', selling_price: '150.50', ...more });
  const rice = await product('Rice', { opening_qty: '40' });
  const salt = await product('Salt', { opening_qty: '0.1', category_id: spices, tax_class: 'zero' });
  // One product is deleted and another only made inactive. The feed tells these in different ways,
  // and neither may show among the goods for sale.
  await owner.delete(`/products/${(await product('Mistake', {})).id}`);
  await owner.patch(`/products/${(await product('Old stock', {})).id}/status`, { active: false });

  const buyer = await owner.post('/customers', { name: 'Ayesha Traders', opening_balance: '1250.50' });
  // This name differs from the first customer's in case and spacing alone, so the books have two
  // customers of one name to mark.
  await owner.post('/customers', { name: 'Ayesha  traders' });
  const mill = await owner.post('/suppliers', { name: 'Ravi Mills', phone: '0300 1234567' });

  const adjust = (qty_delta: string) =>
    owner.post('/stock-adjustments', { reason: 'Counted', items: [{ product_id: salt.id, qty_delta }] });
  // 0.1 and 0.2 make a sum that floating point would miss. The second adjustment is taken back,
  // which leaves 0.3.
  await adjust('0.2');
  await owner.post(`/stock-adjustments/${(await adjust('-0.3')).id}/reverse`, {});

  // A new id is made for each line at each call, so repeated documents never share line ids.
  const items = (qty: string, price: object) => [{ id: randomUUID(), product_id: rice.id, qty, ...price }];
  const sell = (qty: string) =>
    owner.post('/sales', { customer_id: buyer.id, items: items(qty, { unit_price: '150.50' }) });
  const sale = await sell('2.5');
  await owner.post(`/sales/${(await sell('1')).id}/reverse`, {});
  const cost = { unit_cost: '90' };
  // Both lines name the same product, so a purchase of 4 brings 5. Stock must be summed over lines
  // and not taken from the first one found.
  const buy = (qty: string) =>
    owner.post('/purchases', { supplier_id: mill.id, items: [...items(qty, cost), ...items('1', cost)] });
  const purchase = await buy('4');
  await owner.post(`/purchases/${(await buy('3')).id}/reverse`, {});
  const goods = (qty: string) => ({ items: [{ product_id: rice.id, qty }] });
  // Of 2.5 sold, 0.5 comes back and stays, while the return of 1 is reversed. Returns refer to the
  // sale that still stands, not to the reversed one.
  await owner.post('/returns', { sale_id: sale.id, ...goods('0.5') });
  await owner.post(`/returns/${(await owner.post('/returns', { sale_id: sale.id, ...goods('1') })).id}/reverse`, {});
  await owner.post('/purchase-returns', { purchase_id: purchase.id, ...goods('0.75') });

  await owner.post('/delivery-challans', {
    party_id: buyer.id,
    reason: 'Sample',
    items: [{ product_id: rice.id, qty: '1.25' }],
  });
  // The account's id differs for each business, so it is looked up by its code.
  const [income]: Answer[] = (await owner.get('/accounts')).filter(({ code }: Answer) => code === '4900');
  const line = { description: 'Milling', quantity: '3', unit_price: '400', account_id: income.id };
  const terms = { party_id: buyer.id, issue_date: '2026-03-10', due_date: '2026-04-09', items: [line] };
  // The invoice is drawn up first and posted in a second step. It has a service line on account
  // 4900 and no goods, so it moves no stock and adds nothing to the sales revenue on 4000.
  await owner.post(`/invoices/${(await owner.post('/invoices', terms)).id}/post`, {});
  const spend = () => owner.post('/expenses', { category: 'Tea', amount: '75' });
  await owner.post(`/expenses/${(await spend()).id}/reverse`, {});
  await spend();

  // The party decides nothing about the direction, which is passed on its own: money comes in from
  // the buyer and goes out to the mill.
  const pay = (party: Answer, direction: string) =>
    owner.post('/payments', { party_id: party.id, direction, amount: '100' });
  await pay(buyer, 'receipt');
  await owner.post(`/payments/${(await pay(mill, 'disbursement')).id}/reverse`, {});
  await pay(mill, 'disbursement');
}

const goodsFile = async (owner: Client) => (await owner.send('GET', '/sync/goods')).blob();

async function takeGoods(goods: FirstGoods | undefined, book: ShellBook): Promise<void> {
  if (!goods) throw new Error('The server gave no goods');
  let taken = 0;
  // The portions come one after another, and `taken` tells how many products came before the
  // present one. It must grow by the length of the portion after that is applied, not before.
  for await (const products of goods.portions) {
    naming(book, (touched) => applyFirstGoods(goods, products, book, taken, touched));
    taken += products.length;
  }
}

/** Takes over everything that the server tells, in pages of this size. */
async function pull(owner: Client, book: ShellBook, size = 500): Promise<number> {
  for (let since = 0; ; ) {
    const page: SyncPullPage = await owner.get(`/sync/pull?since=${since}&limit=${size}`);
    // The book has to reach exactly the cursor of the page. If a change stopped or fell short, the
    // next request would begin at the wrong place. With `accountInUse` answering no, retired
    // accounts leave the book.
    expect(apply(page.changes, book, { accountInUse: () => false }).cursor).toBe(page.cursor);
    since = page.cursor;
    if (!page.has_more) return since;
  }
}

/**
 * `res` and `drm` are needed because several kinds share a list and are told apart by these
 * fields.
 */
type Rows = readonly (SyncMarks & { res?: string; drm?: string })[] | undefined;

/**
 * The record type asks for an entry for every entity name, so a new kind doesn't compile until its
 * list is given. Sales and invoices share one list, purchases and bills another. In the journal, a
 * row without `drm` is an expense and one with it an entry.
 */
const LISTS: Readonly<Record<EntityName, (book: ShellBook) => Rows>> = {
  account: ({ accounts }) => accounts,
  warehouse: ({ warehouses }) => warehouses,
  fiscal_period: ({ periods }) => periods,
  category: ({ categories }) => categories,
  bank_account: ({ banks }) => banks,
  party: ({ customers, suppliers }) => [...customers, ...suppliers],
  product: ({ items }) => items,
  employee: ({ employees }) => employees,
  fixed_asset: ({ assets }) => assets,
  purchase: ({ bills }) => bills.filter(({ res }) => res === 'purchase'),
  sale: ({ invoices }) => invoices.filter(({ res }) => res === 'sale'),
  invoice: ({ invoices }) => invoices.filter(({ res }) => res === 'invoice'),
  bill: ({ bills }) => bills.filter(({ res }) => res === 'bill'),
  payment: ({ payments }) => payments,
  expense: ({ journal }) => journal?.filter(({ drm }) => drm === undefined),
  return: ({ returns }) => returns,
  delivery_challan: ({ gdns }) => gdns,
  credit_note: ({ creditNotes }) => creditNotes,
  customer_order: ({ salesOrders = [], purchaseOrders = [] }) => [...salesOrders, ...purchaseOrders],
  stock_adjustment: ({ adjustments }) => adjustments,
  attendance: ({ attendance }) => attendance,
  journal_entry: ({ journal }) => journal?.filter(({ drm }) => drm !== undefined),
  stock_movement: ({ stockMoves }) => stockMoves,
  opening_stock: ({ openingStock }) => openingStock,
};

/** The shell's records of these kinds, as the server's manifest counts its own. */
const manifestOf = (book: ShellBook, kinds: object) =>
  Object.fromEntries(
    Object.keys(kinds).map((kind) => {
      // Rows without a `uid` drop out here, as the server can't know them.
      const ids = (LISTS[kind as EntityName](book) ?? []).flatMap(({ uid }) => uid ?? []);
      // Count and digest cover ids alone. Equal manifests show that the same records are held, not
      // that their contents agree, which is why stock, revenue and rows are compared separately.
      return [kind, { count: ids.length, digest: digestOf(ids) }];
    }),
  );

/** What people read in the lists that the device book fills too. It has no invoices without goods. */
const shownIn = ({ items, customers, suppliers, invoices, bills, payments }: ShellBook) => {
  const documents = [...invoices.filter(({ res }) => res === 'sale'), ...bills, ...payments].map(
    ({ uid, no, dt, party, amt, amtm }) => [uid, no, dt, party, amt, amtm],
  );
  const parties = [...customers, ...suppliers].map(({ uid, n, p, a, obm, nameDup }) => [uid, n, p, a, obm, nameDup]);
  // Archived goods are left out, since the comparison is about what people see.
  const goods = items.filter(({ arch }) => !arch).map(({ uid, c, n, p, k }) => [uid, c, n, p, k]);
  // As sorted strings, the rows can be compared without regard to the order in which two ways of
  // filling a book put them.
  return [...documents, ...parties, ...goods].map((row) => JSON.stringify(row)).sort();
};

test('the shell holds what the server holds, however the feed is cut and however often it comes', async () => {
  const { owner, device } = await openBusiness();
  await trade(owner);
  const book = openShellBook();
  const upto = await pull(owner, book);
  // The manifest is asked for up to the cursor that the book has reached, so both sides count the
  // same stretch of the feed.
  const { entities } = await owner.get(`/sync/manifest?upto=${upto}`);
  expect(manifestOf(book, entities)).toEqual(entities);

  const products: Answer[] = await owner.get('/products');
  const stock = Object.fromEntries(products.map(({ id, stock_qty }) => [id, stock_qty]));
  const stockOf = ({ items }: ShellBook) =>
    Object.fromEntries(items.flatMap(({ uid, s, arch }) => (arch ? [] : [[uid, s]])));
  // The quantities must equal the server's as strings, so a rounding difference in the last
  // decimal fails, too.
  expect(stockOf(book)).toEqual(stock);
  const salt = products.find(({ sku }) => sku === 'SALT');
  expect(book.items.find(({ uid }) => uid === salt.id)).toMatchObject({ s: salt.stock_qty, g: 'Spices', t: 0 });
  const { rows, totD } = await owner.get('/ledger/trial-balance');
  // Void sales keep their lines in the list, and adding them would give more revenue than the
  // ledger shows.
  const sold = book.invoices.filter(({ st }) => st !== 'void').flatMap(({ sln = [] }) => sln);
  const revenue = rows.find(({ code }: Answer) => code === '4000');
  expect(globalThis.Money?.format(sum(sold.map(({ revm }) => BigInt(revm ?? 0))))).toBe(revenue.net_credit);
  // Expenses have no `drm` and add zero here, so the sum is that of the journal entries alone. It
  // must match the debit total of the trial balance.
  expect(globalThis.Money?.format(sum((book.journal ?? []).map(({ drm }) => BigInt(drm ?? 0))))).toBe(totD);

  const before = contentOf(book);
  const cut = openShellBook();
  // Pages of 7 cut between changes that belong together, and the book must come out the same as
  // from one large page.
  await pull(owner, cut, 7);
  expect(contentOf(cut)).toEqual(before);
  // Both pulls begin at zero again with a full book, so every change comes to it a second and a
  // third time.
  for (const size of [500, 7]) await pull(owner, book, size);
  expect(contentOf(book)).toEqual(before);

  const till = device('till-1');
  await till.pull();
  const hydrated = openShellBook();
  hydrate(till.db, hydrated);
  // The device's database doesn't fill every list, so only what `shownIn` picks can be compared,
  // not the whole content.
  expect(shownIn(hydrated)).toEqual(shownIn(book));
  expect(stockOf(hydrated)).toEqual(stock);
  // What the device book counted already isn't added when the shell's own pull gets there.
  await pull(owner, hydrated);
  expect(stockOf(hydrated)).toEqual(stock);
  expect(shownIn(hydrated)).toEqual(shownIn(book));

  // Now the other order: the book is full from the feed and is then filled from the device. The
  // first time may still add something, so the content is recorded after it. The second time must
  // report no change at all.
  hydrate(till.db, book);
  const complete = contentOf(book);
  expect(hydrate(till.db, book).changed).toBe(0);
  expect(contentOf(book)).toEqual(complete);
  expect(manifestOf(book, entities)).toEqual(entities);

  // Earlier releases kept nothing beside the quantity.
  const older = { ...structuredClone(book), items: book.items.map(({ fed, upto, ...item }) => item) };
  hydrate(till.db, older);
  // Others missed a change.
  const behind = { ...structuredClone(book), items: book.items.map((item) => ({ ...item, fed: '0.5' })) };
  hydrate(till.db, behind);

  const rice = products.find(({ sku }) => sku === 'RICE');
  await owner.post('/sales', { items: [{ product_id: rice.id, qty: '5', unit_price: '150.50' }] });
  for (const shell of [book, hydrated, older, behind]) {
    // All four books read the feed from the beginning, with the new sale at its end. Whatever
    // their marks say, the old changes may not count again, and the new sale must take off exactly
    // 5.
    await pull(owner, shell);
    expect(stockOf(shell)).toEqual({ ...stock, [rice.id]: String(Number(rice.stock_qty) - 5) });
  }
});

test('a till has its goods as they are now, whatever the feed still tells of their past', async () => {
  const { owner, device } = await openBusiness();
  await trade(owner);
  // The version is sent along with the edit, which names the state of the product that it was
  // based on.
  const [{ id, version }]: Answer[] = (await owner.get('/products')).filter(({ sku }: Answer) => sku === 'RICE');
  await owner.put(`/products/${id}`, { name: 'Basmati', selling_price: '175', expected_version: version });
  const [{ id: supplier_id }]: Answer[] = await owner.get('/suppliers');
  // One bought and one sold leave the quantity as it was, but they add history that comes after
  // the rename.
  const items = [{ product_id: id, qty: '1', unit_cost: '70' }];
  await owner.post('/purchases', { supplier_id, due_date: '2026-04-09', items });
  await owner.post('/sales', { items: [{ product_id: id, qty: '1', unit_price: '175' }] });

  const { tenant_id: tenantId } = await owner.get('/auth/me');
  // The file is fetched once and read several times below. It knows nothing of the sale of 5 that
  // follows.
  const file = await goodsFile(owner);
  const goods = await readFirstGoods(file, tenantId);
  // Goods of one business must not enter the book of another, so a different tenant gets nothing.
  expect(await readFirstGoods(file, 'another-shop')).toBeUndefined();
  if (!goods) throw new Error('The server gave no goods');
  // Sold elsewhere before the download begins.
  await owner.post('/sales', { items: [{ product_id: id, qty: '5', unit_price: '175' }] });

  const forSale = ({ items }: ShellBook) =>
    items.filter(({ arch }) => !arch).map(({ uid, n, p, s, g, k }) => [uid, n, p, s, g, k]);
  const whole = openShellBook();
  await pull(owner, whole);
  expect(whole.bills.map(({ due }) => due)).toContain('2026-04-09');
  const book = openShellBook();
  await takeGoods(goods, book);
  const before = forSale(book);
  // The empty place in the pattern drops the quantity, the one column in which the two books may
  // differ at this point.
  expect(before.map(([uid, n, p, , ...more]) => [uid, n, p, ...more])).toEqual(
    forSale(whole).map(([uid, n, p, , ...more]) => [uid, n, p, ...more]),
  );
  // The file is older than the sale of 5, so the book filled from it has 5 more of this product
  // than the one that read the whole feed.
  expect(before.map(([, , , s]) => s)).toEqual(
    forSale(whole).map(([uid, , , s]) => (uid === id ? String(Number(s) + 5) : s)),
  );

  // The device book is behind all the while: what it tells of the goods is their past, too.
  const till = device('till-1');
  for (let since = 0; since < goods.upto; ) {
    const page: SyncPullPage = await owner.get(`/sync/pull?since=${since}&limit=7`);
    // The device's database gets the same page as the shell, one applier for each kind of
    // operation. It is then as far behind as the feed itself, and hydrating from it may not set
    // the goods back either.
    till.applyServerPage(page.changes, page.cursor, (db, change) => syncAppliers[change.op_type]?.(db, change));
    hydrate(till.db, book);
    apply(page.changes, book, { accountInUse: () => false });
    since = page.cursor;
    // A page may end beyond the state of the file and bring the later sale. The goods have to
    // stand still only up to that point.
    if (since <= goods.upto) expect(forSale(book)).toEqual(before);
  }
  await pull(owner, book);
  // Once the rest of the feed is read, the difference of 5 is gone and both books agree in
  // everything.
  expect(forSale(book)).toEqual(forSale(whole));

  const cutOff = await readFirstGoods(file.slice(0, -3), tenantId);
  // A file that lacks its last bytes must fail, or a device would take a shortened list for the
  // full one.
  await expect(takeGoods(cutOff, openShellBook())).rejects.toThrow();
});

test('the first goods are those of the books that the device has taken over, and no older than its lists', async () => {
  const { owner } = await openBusiness();
  await owner.post('/products', { name: 'Rice', sku: 'RICE', selling_price: '150' });
  await owner.delete(`/products/${(await owner.post('/products', { name: 'Mistake', selling_price: '1' })).id}`);
  const backup = await owner.get('/backup');
  // Restoring the backup gives the server a new `data_epoch`, which the device has yet to take
  // over.
  await owner.post('/backup/restore', { backup, confirm: true, reopen_closed_periods: false, reason: '' });
  const { data_epoch } = await owner.get('/sync/status');

  let held = 0;
  const { tenant_id: tenantId, id: userId } = await owner.get('/auth/me');
  // `deviceEpoch` reads the variable at each call, so the later assignment to `held` is all it
  // takes to move the device on.
  vi.stubGlobal('ZarlenUploader', { get: () => goodsFile(owner), deviceEpoch: () => held });
  vi.stubGlobal('ZarlenTenantSession', { context: () => ({ tenantId, userId }) });
  const request = createFirstGoodsRequest(fakePlatform());
  request.askEarly({ tenantId, userId, role: 'owner' });
  // With goods in its lists it would not take over restored books any more, but need a rebuild.
  expect(await request.take()).toBeUndefined();
  held = data_epoch;
  // The device's epoch now equals the server's, and the same request gives its goods.
  const goods = await request.take();
  const taken = openShellBook();
  await takeGoods(goods, taken);
  // The deleted product is not among them, so of the two made before the backup one is left.
  expect(taken.items).toHaveLength(1);

  // Asked before Tea exists. By the time the goods are taken, the device's own list has Tea, and
  // an answer from before it would be older than what is held.
  request.askEarly({ tenantId, userId, role: 'owner' });
  await owner.post('/products', { name: 'Tea', sku: 'TEA', selling_price: '90' });
  const D = openShellBook({ items: [{ c: 'TEA', n: 'Tea' }] });
  vi.stubGlobal('ZarlenOpeningBooks', { book: () => ({ D }) });
  // A higher `upto` than that of the earlier goods shows that the answer includes what was made
  // since.
  expect((await request.take())?.upto).toBeGreaterThan(Number(goods?.upto));
});

test('ready-made lists are those that the feed makes, also beside what was entered a moment ago', async () => {
  const { owner } = await openBusiness();
  await trade(owner);
  const { tenant_id } = await owner.get('/auth/me');
  const file = await goodsFile(owner);
  const newDevice = async (more: Partial<ShellBook> = {}) => {
    // Each device gets a copy of the rows. With shared objects, filling one book would change the
    // other and the comparison would prove nothing.
    const book = openShellBook(structuredClone(more));
    await takeGoods(await readFirstGoods(file, tenant_id), book);
    return book;
  };

  openShellBook();
  const lists = createLists();
  const feed: SyncPullPage = await owner.get('/sync/pull?since=0');
  // The changes are handed over one at a time, so the lists may not depend on seeing a page as a
  // whole.
  for (const change of feed.changes) lists.add([change]);
  // The first line holds the business and the cursor, and the lines after it hold the content. A
  // reader can thus check whose lists these are and how far they go before taking any of them.
  const [state = '', ...lines] = lists.lines({ tenant_id, upto: feed.cursor });
  expect(readListsState(state)).toEqual({ tenant_id, upto: feed.cursor });
  // There must be enough lines for the interrupted run below to stop in the middle of them.
  expect(lines.length).toBeGreaterThan(9);

  const [sold] = feed.changes.filter(({ op_type }) => op_type === 'sale:CREATE');
  // This payment was deleted on the server. A held row with its id has to end up as it does when
  // the feed tells of the deletion, although finished lists have no such step to replay.
  const [takenBack] = feed.changes.filter(({ op_type }) => op_type === 'payment:DELETE');
  const own = { party: 'Ayesha', dt: '2026-03-10', amt: 10, st: 'Open' };
  const entered = {
    customers: [{ c: 'CUST-1', n: 'Ayesha', p: '—', a: [0, 0, 0, 0], fresh: true }],
    // The server has the second one already.
    invoices: [
      { ...own, no: 'T-1', uid: 'own', fresh: true, v6: true },
      { ...own, no: 'T-2', uid: sold?.entity_id, v6: true },
    ],
    payments: [{ ...own, no: 'P-1', uid: takenBack?.entity_id }],
  } as unknown as Partial<ShellBook>;
  // Run once with an empty device and once with entries of its own, as taking over lists must not
  // treat what is held differently from the feed.
  for (const more of [{}, entered]) {
    const [told, ready] = [await newDevice(more), await newDevice(more)];
    await pull(owner, told);
    // Interrupted once, it begins again.
    const half = takeLists(ready, () => false);
    for (const line of lines.slice(0, lines.length / 2)) half(line);
    const whole = takeLists(ready, () => false);
    for (const line of lines) naming(ready, (touched) => whole(line, touched));
    // It is read in the device book alone.
    for (const { journal } of [told, ready]) journal?.splice(0);
    expect(contentOf(ready)).toEqual(contentOf(told));
    // The feed from zero has nothing new to say after the lists, and the book must not change by
    // it. It does fill the journal again, which is emptied once more before the comparison.
    await pull(owner, ready);
    ready.journal?.splice(0);
    expect(contentOf(ready)).toEqual(contentOf(told));
  }
});
