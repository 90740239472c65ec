/*
 * Sends the page's uploads to a real test server and compares the ledger with the device's book
 * afterwards. Records are put straight into `shell.D`; `uploadNow` pushes them over a fake
 * network, and `connect` hands each push on to the server through the owner's client. The upload
 * writes into the same record objects, so later steps use the `uid` they got there. Where an
 * answer is lost, the server has posted already, and the next upload must not post again.
 */
import { afterEach, expect, vi } from 'vitest';
import type { SyncOperation } from '../../../packages/sync/wire.ts';
import type { AccountHead, Party, StockItem } from '../../../public/shared/shell-records.ts';
import { idOf } from '../../database/book.ts';
import type { FakeRequest } from '../../fakes/network.ts';
import { type Answer, type Client, test } from '../../server/harness.ts';
import { openSender, type Sender } from './sender.ts';

afterEach(() => void vi.unstubAllGlobals());

const DAY = '2026-03-10';

/** Puts the real server behind the page's uploads; gives what was sent in each. */
function connect(owner: Client) {
  // One entry for each push in the order of arrival, so that a retry can be compared with the
  // first attempt.
  const sent: SyncOperation[][] = [];
  const forward = async ({ body }: FakeRequest) => {
    sent.push((body as { operations: SyncOperation[] }).operations);
    return { body: await owner.post('/sync/push', body) };
  };
  // The order matters: the server posts first, and then the page hears of a failure. A retry thus
  // meets books that have changed already.
  const unheard = async (request: FakeRequest) => {
    await forward(request);
    return { status: 400, body: { error: 'The answer got lost' } };
  };
  return { sent, forward, unheard };
}

const isOpening = ({ entity_type }: SyncOperation) => entity_type === 'opening_stock';

/**
 * Gives debit less credit for each account code, so a debit balance is positive and a credit
 * balance negative. Each reading also checks that the trial balance is level.
 */
async function balances(owner: Client): Promise<Record<string, string>> {
  const { balanced, rows } = await owner.get('/ledger/trial-balance');
  expect(balanced).toBe(true);
  return Object.fromEntries(rows.map(({ code, net_debit, net_credit }: Answer) => [code, net_debit - net_credit]));
}

test('every kind of record is posted once, also when an answer is lost', async ({ server }) => {
  const owner = await server.signUp();
  const sender = await openSender();
  const { shell, network } = sender;
  const { sent, forward, unheard } = connect(owner);
  network.answer('POST /api/sync/push', unheard, forward);
  fillBook(shell);

  const lost = await shell.uploadNow();
  // Fourteen records of `fillBook` make 16 operations, because the opening stock of Rice and of
  // Salt is sent on its own. Oil opens with a quantity of 0 and adds none.
  expect(lost).toMatchObject({ applied: 0, failed: 16, reasons: Array(16).fill('The answer got lost') });
  expect(lost.unanswered).toBe(true);
  // A pull that comes now must not count them a second time.
  const openings = shell.D.openingStock?.map(({ no }) => no);
  expect(openings).toEqual(sent[0]?.filter(isOpening).map(({ entity_id }) => entity_id));
  const posted = await balances(owner);
  // Account 1100, for example, is 100.50 brought forward, plus 354 for INV-1, less 120 received,
  // less 177 for the returned rice.
  expect(posted).toEqual({
    1000: 50 + 401,
    1010: 120 - 1000,
    1100: 100.5 + 354 - 120 - 177,
    1200: 2000 + 250 + 1000 - 400 - 50 + 100 - 100,
    2000: -250 - 1000 + 1000,
    2100: -54 - 61 - 10 + 27,
    3900: -2250 - 100.5 + 250,
    4000: -300 - 340 - 40,
    4100: 150,
    5000: 400 + 50 - 100 + 100,
  });

  // The retry carries the same `op_id`s, by which the server knows all 16 as duplicates. With new
  // ids it would post everything twice.
  expect(await shell.uploadNow()).toMatchObject({ applied: 0, duplicate: 16, rejected: 0, failed: 0, reasons: [] });
  expect(sent[1]?.map(({ op_id }) => op_id)).toEqual(sent[0]?.map(({ op_id }) => op_id));
  expect(await balances(owner)).toEqual(posted);
  expect(shell.D.openingStock).toMatchObject(openings?.map((no) => ({ no, sy: expect.any(String) })) ?? []);
  expect(shell.pendingCount()).toBe(0);
});

test('what the server doesn’t take stays, with its reason', async ({ server }) => {
  const owner = await server.signUp();
  const sender = await openSender();
  const { shell, network } = sender;
  network.answer('POST /api/sync/push', connect(owner).forward);
  shell.D.assets.push({ c: 'FA-1', n: 'Scale', dt: DAY, cost: '9000', life: 2.5 });
  shell.D.employees.push({ c: 'EMP-1', n: 'Bilal', b: '30000', dt: DAY });
  const { applied, rejected, reasons } = await shell.uploadNow();
  // However the two records fare, the counts must agree: a refused one gives a reason and stays
  // pending, an applied one leaves the queue.
  expect(applied + rejected).toBe(2);
  expect(reasons).toHaveLength(rejected);
  expect(shell.pendingCount()).toBe(rejected);
});

test('a new account that the server refuses leaves the device once a person drops it', async ({ server }) => {
  const owner = await server.signUp();
  const { shell, network } = await openSender();
  network.answer('POST /api/sync/push', connect(owner).forward);
  const { length } = shell.D.accounts;
  // But for its name of 220 letters this is an account that the next test gets accepted, so the
  // length is what the server refuses.
  shell.D.accounts.push({ c: '6050', n: 'T'.repeat(220), k: 'expense', s: 'Operating Expense', b: 0 });
  expect(await shell.uploadNow()).toMatchObject({ rejected: 1 });
  expect(shell.pendingCount()).toBe(1);
  const { conflicts } = await owner.get('/sync/conflicts');
  await owner.post(`/sync/conflicts/${conflicts[0].id}/resolve`, { resolution: 'ignored' });
  await shell.uploadNow();
  expect([shell.pendingCount(), shell.D.accounts.length]).toEqual([0, length]);
});

test('a renamed account keeps its place, and a deletion that the server refuses is taken back', async ({ server }) => {
  const owner = await server.signUp();
  const sender = await openSender();
  const { shell, network } = sender;
  const { D } = shell;
  network.answer('POST /api/sync/push', connect(owner).forward);
  const tea: AccountHead = { c: '6050', n: 'Tea', k: 'expense', s: 'Operating Expense', b: 0 };
  const snacks = { ...tea, c: '6060', n: 'Snacks' };
  const heads = [{ ...tea }, { ...snacks }, { ...tea, c: '6070', n: 'Cups' }];
  D.accounts.push(...heads);
  await shell.uploadNow();

  const [kept, deleted, deletedTwice] = heads;
  if (!kept || !deleted || !deletedTwice) throw new Error();
  // Cups is gone from the server before the device asks for its deletion, which makes that request
  // the one duplicate below.
  await owner.delete(`/accounts/${deletedTwice.uid}`);
  shell.editRecord(kept, { n: 'Tea and sugar' });
  const cash = (await owner.get('/accounts')).find(({ code }: Answer) => code === '1000');
  const cashHead = D.accounts.find(({ c }) => c === '1000');
  // A deletion on the device is a head missing from `accounts` plus an entry in `acctTombs`. Its
  // `was` holds the head to put back if the server refuses.
  D.accounts = D.accounts.filter((head) => ![deleted, deletedTwice, cashHead].includes(head));
  D.acctTombs = [
    { c: '6060', uid: String(deleted.uid), was: deleted },
    { c: '6070', uid: String(deletedTwice.uid), was: deletedTwice },
    { c: '1000', uid: cash.id, ...(cashHead && { was: cashHead }) },
  ];
  // Four operations: the new name of Tea and the deletion of Snacks are applied, Cups is the
  // duplicate, and Cash is rejected.
  expect(await shell.uploadNow()).toMatchObject({ applied: 2, duplicate: 1, rejected: 1 });
  expect(D.acctTombs).toEqual([]);
  // `toContain` compares by identity, so the very head from `was` must be back, not a copy of it.
  expect(D.accounts).toContain(cashHead);
  expect((await owner.get('/sync/conflicts')).conflicts).toEqual([]);
  expect(D.accounts).not.toContain(deletedTwice);
  expect(shell.$('#toast')?.textContent).toMatch(/^1000 Cash.* is back, the server did not delete it: \w/);
  const names = (await owner.get('/accounts')).map(({ name }: Answer) => name);
  expect(names).toContain('Tea and sugar');
  expect(names).not.toContain('Snacks');
  expect(names).not.toContain('Tea');
});

test('the balance with which an account begins is posted with it, once', async ({ server }) => {
  const owner = await server.signUp();
  const sender = await openSender();
  const { shell, network } = sender;
  const { forward, unheard } = connect(owner);
  network.answer('POST /api/sync/push', unheard, forward);
  const safe: AccountHead = { c: '1020', n: 'Safe', k: 'asset', s: 'Bank & Cash', b: '5000.00' };
  // A liability stands in credit as a rule, so -20.50 is a debit here: 2010 shows +20.5, and 3900
  // takes the other side of both accounts, -(5000 + 20.5).
  shell.D.accounts.push(safe, { ...safe, c: '2010', n: 'Loan', k: 'liability', b: '-20.50' });
  await shell.uploadNow();
  const heads = await owner.get('/sync/pull?since=0&limit=500&data_epoch=0');
  const safeHead = heads.changes.findLast(({ payload }: Answer) => payload.code === '1020').payload;
  expect(safeHead).toMatchObject({ name: 'Safe', sub_classification: 'Bank & Cash' });
  // With another name it is another operation.
  shell.editRecord(safe, { n: 'Safe at home' });
  await shell.uploadNow();
  expect(await balances(owner)).toEqual({ 1020: 5000, 2010: 20.5, 3900: -5020.5 });
});

test('a balance that is mended before the server’s answer is here is posted as mended', async ({ server }) => {
  const owner = await server.signUp();
  const { shell, network } = await openSender();
  const { forward, unheard } = connect(owner);
  // `obm` counts in hundredths: '50000' is 500.00 and '7000' is 70.00.
  const ali: Party = { c: 'CUST-001', n: 'Ali', p: '—', obm: '50000' };
  const ravi: Party = { c: 'SUP-001', n: 'Ravi Mills', p: '—', obm: '7000' };
  shell.D.customers.push(ali);
  shell.D.suppliers.push(ravi);
  // This edit falls while a push is under way. The request still carries 7000, so its answer must
  // not pass for a confirmation of 9000.
  network.answer('POST /api/sync/push', unheard, async (request: FakeRequest) => {
    shell.editRecord(ravi, { obm: '9000' });
    return forward(request);
  });
  await shell.uploadNow();
  shell.editRecord(ali, { obm: '80000' });
  await shell.uploadNow();
  // What is left to send is Ravi's correction from 70 to 90, made during the push before.
  expect(await shell.uploadNow()).toMatchObject({ applied: 1, rejected: 0, failed: 0 });
  expect(await balances(owner)).toEqual({ 1100: 800, 2000: -90, 3900: -710 });
  // What the office has changed since is nobody's to undo with another edit.
  shell.editRecord(ali, { n: 'Ali Traders' });
  await shell.uploadNow();
  expect(await balances(owner)).toEqual({ 1100: 800, 2000: -90, 3900: -710 });
  expect(shell.pendingCount()).toBe(0);
});

test('an edit made offline changes what was edited, and no price that the office set meanwhile', async ({ server }) => {
  const owner = await server.signUp();
  const sender = await openSender();
  const { shell, network } = sender;
  network.answer('POST /api/sync/push', connect(owner).forward);
  const rice: StockItem = { c: 'RICE', n: 'Rice', p: '1500.00', k: '0', t: 1 };
  const ali: Party = { c: 'CUST-001', n: 'Ali', p: '—', clm: '100000' };
  shell.D.items.push(rice);
  shell.D.customers.push(ali);
  await shell.uploadNow();

  // '1500' is the same amount as '1500.00', so the name alone has changed. A price sent along
  // would overwrite the 1800 that the office sets next.
  shell.editRecord(rice, { n: 'Rice 5 kg', p: '1500' });
  shell.editRecord(ali, { p: '0300 1234567' });
  await owner.put(`/products/${rice.uid}`, { name: 'Rice', selling_price: '1800', tax_class: 'zero' });
  await owner.put(`/customers/${ali.uid}`, { name: 'Ali Traders', credit_limit: '5000' });
  expect(await shell.uploadNow()).toMatchObject({ applied: 2 });
  expect(await owner.get(`/products/${rice.uid}`)).toMatchObject({
    name: 'Rice 5 kg',
    selling_price: '1800.00',
    tax_class: 'zero',
  });
  const party = await owner.get(`/customers/${ali.uid}/profile`);
  expect(party).toMatchObject({ name: 'Ali Traders', phone: '0300 1234567', credit_limit: '5000.00' });
});

test('a list that came without a connection brings its barcodes, and means what another till has sold by its name', async ({
  server,
}) => {
  const owner = await server.signUp();
  const { shell, network } = await openSender();
  network.answer('POST /api/sync/push', connect(owner).forward);
  const sold = { name: 'Chai', selling_price: '50', negative_stock: 'allow' };
  const [chai, cola] = [await owner.post('/products', sold), await owner.post('/products', { ...sold, name: 'Cola' })];
  const items: StockItem[] = [
    { c: 'TEA-1', n: 'Chai', p: '55', k: '30', s: '50', oq: '50' },
    { c: 'COLA-1', n: 'Cola', bc: '5449000000996', p: '80', k: '50', s: '10', oq: '10' },
  ];
  // A pull has brought one of them already.
  shell.D.items.push({ c: chai.sku, n: 'Chai', uid: chai.id, p: '50', s: '0', sy: DAY, so: 'server' }, ...items);
  expect(await shell.uploadNow()).toMatchObject({ rejected: 0, failed: 0 });
  // The matcher checks the length too, so no third product may appear. Chai has no `bc`, and its
  // code TEA-1 becomes the barcode; Cola brings its own.
  expect(await owner.get('/products')).toMatchObject([
    { id: chai.id, barcode: 'TEA-1', stock_qty: '50' },
    { id: cola.id, barcode: '5449000000996', stock_qty: '10' },
  ]);
  // Chai was in the book twice, so the row from the list is archived without stock in favour of
  // the pulled one. Cola had no such row and takes the server's id.
  expect(items).toMatchObject([{ arch: 1, s: '0' }, { uid: cola.id }]);
  expect(shell.pendingCount()).toBe(0);
});

test('a renamed account keeps the code that the server or somebody else gave it', async ({ server }) => {
  const owner = await server.signUp();
  const sender = await openSender();
  const { shell, network } = sender;
  const { forward, unheard } = connect(owner);
  network.answer('POST /api/sync/push', unheard, forward);
  const heads = async () =>
    (await owner.get('/accounts'))
      .filter(({ code }: Answer) => /^10[2-9]0$/.test(code))
      .map(({ code, name }: Answer) => `${code} ${name}`);
  // Safe holds 1020 before the device sends its Loan with that code. The server gives Loan 1030,
  // and the lost answer keeps this from the device.
  await owner.post('/accounts', { code: '1020', name: 'Safe', type: 'Asset' });
  const loan: AccountHead = { c: '1020', n: 'Loan', k: 'asset', s: '', b: '70' };
  const wallet: AccountHead = { c: '1040', n: 'Wallet', k: 'asset', s: '', b: 0 };
  shell.D.accounts.push(loan, wallet);
  await shell.uploadNow();
  // Nothing was heard of it, and nothing pulled since.
  shell.editRecord(loan, { n: 'Loan to Ali' });
  await shell.uploadNow();
  await owner.put(`/accounts/${wallet.uid}`, { code: '1050', name: 'Wallet', type: 'Asset' });
  // The device still has the code 1040 from before the office's change. An edit of the name must
  // not carry it back over 1050.
  shell.editRecord(wallet, { n: 'JazzCash' });
  expect(await shell.uploadNow()).toMatchObject({ rejected: 0, failed: 0 });
  expect(await heads()).toEqual(['1020 Safe', '1030 Loan to Ali', '1050 JazzCash']);
  // Its code is its own to edit.
  shell.editRecord(wallet, { c: '1060' });
  await shell.uploadNow();
  expect(await heads()).toEqual(['1020 Safe', '1030 Loan to Ali', '1060 JazzCash']);
});

/**
 * The sums expected in the first test follow from these numbers, so change both together.
 */
function fillBook({ D }: Sender['shell']): void {
  D.accounts.push({ c: '6050', n: 'Tea', k: 'expense', s: 'Operating Expense', b: 0 });
  // `a[0]` is a balance in whole currency, 100.50, while `obm` on the supplier below is in
  // hundredths, 250.00.
  D.customers.push({ c: 'CUST-001', n: 'Ayesha Traders', p: '—', a: ['100.50', 0, 0, 0], clm: '500000' });
  D.suppliers.push({ c: 'SUP-001', n: 'Ravi Mills', p: '0300 1234567', obm: '25000' });
  // Opening stock is worth cost times opening quantity: 100 × 20 = 2000 for Rice and 25 × 10 = 250
  // for Salt.
  D.items.push(
    { c: 'RICE', n: 'Rice', p: '150', k: '100', oq: '20' },
    { c: 'SALT', n: 'Salt', p: 40, k: 25, oq: 10, t: 0 },
    { c: 'OIL', n: 'Oil', p: '500', k: '', oq: 0 },
  );
  const rice = { c: 'RICE', q: 2, r: '150', rate: '18' };
  const salt = { c: 'SALT', q: '1', r: '40', rate: 17.5 };
  // INV-1 is 300 + 54 tax = 354, owed by the customer. INV-2 adds salt at 40 + 7 and takes 401 in
  // cash. INV-3 states its tax as a sum, so it comes to 40 + 10 = 50 whatever rate its line has.
  D.invoices.push(
    { no: 'INV-1', uid: idOf('sale'), cust: 'CUST-001', party: 'Ayesha Traders', dt: DAY, rate: 18, ln: [rice] },
    { no: 'INV-2', party: 'Walk-in', dt: DAY, rate: 18, mixed: true, ln: [rice, salt] },
    { no: 'INV-3', party: 'Walk-in', dt: DAY, tax: '10', ln: [salt] },
  );
  // `saleUid` must equal the `uid` of INV-1. One Rice takes back 150 of sales and 27 of tax, and
  // returns 100 of cost to the stock.
  D.returns.push({ no: 'RET-1', saleUid: idOf('sale'), dt: DAY, ln: [{ c: 'RICE', q: 1 }] });
  D.bills.push({ no: 'BILL-1', sup: 'SUP-001', dt: DAY, ln: [{ c: 'OIL', q: '2.5', r: '400' }] });
  // Both modes move account 1010: 120 in, 1000 out. The comma in the second amount must not cut it
  // short.
  D.payments.push(
    { no: 'R-1', dir: 1, cust: 'CUST-001', dt: DAY, amt: '120', mode: 'Online' },
    { no: 'P-1', dir: -1, party: 'Ravi Mills', dt: DAY, amt: '1,000.00', mode: 'Cheque' },
  );
  D.gdns = [{ no: 'GDN-1', party: '—', ic: 'RICE', q: '1', dt: DAY }];
}
