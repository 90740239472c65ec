/*
 * Checks that a medicine's stock is kept in lots, and that sales, returns, transfers, write-offs
 * and their reversals move the right ones. Each test opens its own shop with openPharmacy, acts
 * through the helpers that it returns, and compares what lotsOf reads back with the lots it
 * expects. A country review has to come before the first receipt, and a dispenser's attestation
 * before that person's first sale. Time moves only through server.pass, while the constant for
 * today stays at the first day.
 */
import { randomUUID } from 'node:crypto';
import { expect } from 'vitest';
import { readHistory, readLots, readPharmacy } from '../../public/modules/pharmacy/lot-rows.ts';
import { readProducts } from '../../public/modules/pos/products.ts';
import { type Answer, type Client, type TestServer, test } from './harness.ts';
import { balances, expectAgreement, proved } from './proved.ts';

/** The harness's clock. */
const today = '2026-03-10';
/**
 * The span covers the first day and the latest one a test moves on to, 15 March, so no review here
 * runs out midway.
 */
const reviewed = { country_code: 'PK', effective_from: '2026-03-01', valid_until: '2026-12-31' };
/**
 * A SHA-256 digest written in hex has 64 digits, so this has the right form without any document
 * behind it.
 */
const evidence = { evidence_sha256: 'a'.repeat(64) };
const reason = 'Seen and checked by the pharmacist';

/** A pharmacy with one medicine, which its owner may dispense. */
async function openPharmacy(server: TestServer) {
  const owner = await server.signUp({ currency: 'PKR', country_code: 'PK' });
  await owner.post('/modules/enable', { modules: ['pharmacy'] });
  const [{ id: warehouse_id }] = await owner.get('/warehouses');
  const { id: supplier_id } = await owner.post('/suppliers', { name: 'Medico' });
  const { id: product_id } = await owner.post('/products', { name: 'Paracetamol', sku: 'PCM', selling_price: '5' });
  const { id: medicine_id } = await proved(owner, '/pharmacy/medicines', {
    id: randomUUID(),
    ...reviewed,
    product_id,
    regulatory_class: 'otc',
    additional_sale_restrictions: false,
    registration_reference: 'DRAP 1',
    classification_reference: 'OTC list',
  });
  // Not called in here, so that a test can first see a sale refused. It holds for the one user
  // named: a cashier needs an attestation apart from the owner's.
  const attest = async (user_id: string, review_state = 'operator_review_recorded') =>
    proved(owner, '/pharmacy/dispensers', {
      id: randomUUID(),
      ...reviewed,
      user_id,
      review_state,
      license_reference: 'L-1',
      ...evidence,
      reason,
    });
  // Left to the caller as well, since receipts are refused until it is recorded. The policies set
  // here are what the tests rely on: first expired, first out, and no sale on the day of expiry
  // itself.
  const review = async () =>
    proved(owner, '/pharmacy/country-reviews', {
      id: randomUUID(),
      ...reviewed,
      review_state: 'operator_review_recorded',
      dispensing_scope: 'reviewed_otc_only',
      expiry_policy: 'before_expiry_day',
      allocation_policy: 'fefo',
      source_reference: 'Gazette',
      ...evidence,
      reviewer_reference: 'Dr Khan',
      notes: reason,
    });
  // Answers with the id of the new lot. Passing 'opening' as the supplier enters stock from before
  // the books began. The movement date stays the first day unless given, even after the clock has
  // moved. The expected total is worked out here, such as 10 × 2.50 = '25'.
  const receive = async (
    batch_no: string,
    expires_on: string,
    quantity: string,
    unit_cost: string,
    from = supplier_id,
    movement_date = today,
  ) =>
    proved(owner, '/pharmacy/receipts', {
      id: randomUUID(),
      medicine_id,
      supplier_id: from,
      warehouse_id,
      movement_date,
      batch_no,
      expires_on,
      quantity,
      unit_cost,
      tax_code: 'STD',
      tax_amount: '0',
      expected_total: String(Number(quantity) * Number(unit_cost)),
    });
  // Names the batch and not a lot, so one call reaches the lots of that batch wherever they lie.
  const judge = async (batch_no: string, status: string) =>
    proved(owner, '/pharmacy/batch-events', { id: randomUUID(), medicine_id, batch_no, status, reason });
  const sell = (qty: string, client: Client = owner) =>
    client.post('/sales', { payment_method: 'cash', items: [{ product_id, qty, unit_price: '5' }] });
  const { id: owner_id } = await owner.get('/auth/me');
  return { owner, owner_id, product_id, supplier_id, warehouse_id, attest, review, receive, judge, sell };
}

/** What the lots hold, which must be what the stock says, as the ledger values it. */
async function lotsOf(owner: Client): Promise<string[]> {
  // Emptied lots stay in the list. The expected orders below have lots that still hold something
  // first, by expiry, and the empty ones last.
  const { rows: lots } = readLots(await owner.get('/batches'));
  const { medicines } = readPharmacy(await owner.get('/pharmacy'));
  expect(medicines.map(({ name }) => name)).toEqual(['Paracetamol · PCM']);
  // Takes the first product unseen, so this helper suits only shops where the medicine is the sole
  // product. The test that adds soap does without it.
  const [{ stock_qty }] = await owner.get('/products');
  // Quarantined, recalled and expired lots count too: they may not be sold, but they are still
  // stock.
  const held = lots.reduce((sum, { quantity }) => sum + Number(quantity), 0);
  expect(held).toBe(Number(stock_qty));
  await expectAgreement(owner);
  return lots.map(({ batch_no, quantity, status }) => `${batch_no} ${quantity} ${status}`);
}

test('what expires first is sold first, and a recalled batch never again', async ({ server }) => {
  const { owner, owner_id, product_id: medicine, attest, review, receive, judge, sell } = await openPharmacy(server);
  // Nothing has been received yet: being registered as a medicine is enough to keep the product
  // from being deleted.
  await expect(owner.delete(`/products/${medicine}`)).rejects.toMatchObject({ code: 'PRODUCT_IN_USE' });
  await expect(receive('A', '2027-01-01', '10', '2')).rejects.toMatchObject({ code: 'PHARMACY_REVIEW_REQUIRED' });
  await review();
  await receive('LATE', '2027-01-01', '10', '2');
  await receive('SOON', '2026-03-12', '4', '3');
  expect(await lotsOf(owner)).toEqual(['SOON 4 available', 'LATE 10 available']);
  expect((await owner.get('/expiry')).lots[0].batch_no).toBe('SOON');

  await expect(sell('1')).rejects.toMatchObject({ code: 'DISPENSER_REVIEW_REQUIRED' });
  await attest(owner_id);
  // Takes all 4 of SOON and 1 of LATE, which leaves LATE 9. The emptied lot moves to the end of
  // the list.
  const sale = await sell('5');
  expect(await lotsOf(owner)).toEqual(['LATE 9 available', 'SOON 0 available']);
  const cashier = await server.hire(owner, 'cashier');
  await expect(sell('1', cashier)).rejects.toMatchObject({ code: 'DISPENSER_REVIEW_REQUIRED' });

  // What a customer brings back waits until somebody has looked at it. The last goods of a sale come back first.
  const [{ product_id }] = (await owner.get(`/sales/${sale.id}`)).items;
  // Of the 4 from SOON and 1 from LATE, the one from LATE comes back first, then one from SOON.
  // Each goes into a quarantined lot of its own and not back into the lot it was sold from.
  await owner.post('/returns', { sale_id: sale.id, items: [{ product_id, qty: '2' }] });
  expect(await lotsOf(owner)).toEqual([
    'SOON 1 quarantined',
    'LATE 9 available',
    'LATE 1 quarantined',
    'SOON 0 available',
  ]);
  // Small letters find the batch too. The one that came back can be sold again but stays apart
  // from the 9.
  await judge('late', 'released');
  expect(await lotsOf(owner)).toContain('LATE 1 available');

  // Devices would sell it as any other goods.
  await expect(owner.post('/modules/pharmacy/disable')).rejects.toMatchObject({ code: 'MODULE_NEEDED' });

  // This shuts both lots of LATE. SOON has one piece, but in quarantine, so nothing is left to
  // sell.
  await judge('LATE', 'recalled');
  await expect(sell('1')).rejects.toMatchObject({ code: 'MEDICINE_LOT_UNAVAILABLE' });
  // A recall is final: no later release lifts it.
  await expect(judge('LATE', 'released')).rejects.toMatchObject({ code: 'BATCH_RECALLED' });
  // The same batch that comes again is recalled as well, however its number is typed.
  await receive('late', '2027-01-01', '5', '2');
  await expect(sell('1')).rejects.toMatchObject({ code: 'MEDICINE_LOT_UNAVAILABLE' });
  // Makes the one piece of SOON sellable, so that the refusal below can come only from its expiry.
  await judge('SOON', 'released');
  // From the 10th to the 12th, the day on which SOON expires. Its last day of sale was the 11th.
  server.pass({ days: 2 });
  await expect(sell('1'), 'on the day of expiry').rejects.toMatchObject({ code: 'MEDICINE_LOT_UNAVAILABLE' });
  // Two lots of SOON, with 1 and 0, and three of LATE, with 9, 1 and the 5 received after the
  // recall.
  expect(await lotsOf(owner)).toHaveLength(5);
});

test('a sale that is entered with an earlier day got no lot that came later', async ({ server }) => {
  const { owner, owner_id, product_id, attest, review, receive } = await openPharmacy(server);
  await review();
  await attest(owner_id);
  await receive('THERE', '2027-01-01', '10', '2');
  server.pass({ days: 2 });
  // Expires before THERE, so by expiry alone it would be sold first. Only its day of receipt keeps
  // it out of the earlier sale.
  await receive('LATER', '2026-12-01', '10', '2', undefined, '2026-03-12');
  const sell = (sale_date: string) =>
    owner.post('/sales', { sale_date, payment_method: 'cash', items: [{ product_id, qty: '4', unit_price: '5' }] });
  // The clock stands at the 12th, but the sale is dated the 10th. LATER had not come by then, so
  // all 4 are taken from THERE.
  await sell(today);
  expect(await lotsOf(owner)).toEqual(['LATER 10 available', 'THERE 6 available']);
  // On this day both lots were there, and the one that expires first gives the 4.
  await sell('2026-03-12');
  expect(await lotsOf(owner)).toEqual(['LATER 6 available', 'THERE 6 available']);
});

test('whose sale is entered rightly still has the lots that went with it, whatever became of them since', async ({
  server,
}) => {
  const { owner, owner_id, product_id, attest, review, receive, judge } = await openPharmacy(server);
  await review();
  await attest(owner_id);
  await receive('LATE', '2027-01-01', '10', '2');
  await receive('SOON', '2026-03-12', '4', '3');
  await receive('MID', '2026-06-12', '10', '3');
  const sell = (qty: string, replaces?: string) =>
    owner.post('/sales', { payment_method: 'cash', replaces, items: [{ product_id, qty, unit_price: '5' }] });
  // Takes SOON 4 and MID 1, the two that expire first.
  const wrong = await sell('5');
  // SOON is now past its day, and MID is recalled next. A new sale could have neither.
  server.pass({ days: 5 });
  await judge('MID', 'recalled');
  // Keeps the SOON 4 and MID 1 of the sale it replaces, and only the sixth piece is chosen anew.
  // That one comes from LATE, the one lot still sellable.
  const { id } = await sell('6', wrong.id);
  expect(await lotsOf(owner)).toEqual(['MID 9 recalled', 'LATE 9 available', 'SOON 0 available']);
  // Replaces the corrected sale, not the first one. Four pieces are covered by SOON, so MID and
  // LATE each get their one back, and MID stays recalled.
  await sell('4', id);
  expect(await lotsOf(owner)).toEqual(['MID 10 recalled', 'LATE 10 available', 'SOON 0 available']);
});

test('medicine that was moved wrongly is moved rightly, though some of it has left there since', async ({ server }) => {
  const { owner, owner_id, product_id, warehouse_id, attest, review, receive } = await openPharmacy(server);
  await review();
  await attest(owner_id);
  await receive('A', '2026-12-01', '10', '2');
  const { id: godown } = await owner.post('/locations', { name: 'Godown', code: 'GDN' });
  const move = (qty: string, replaces?: string) =>
    owner.post('/stock-transfers', {
      ...{
        from_warehouse_id: warehouse_id,
        to_warehouse_id: godown,
        reason: 'Full',
        items: [{ product_id, qty }],
        replaces,
      },
    });
  // Lot A leaves the first warehouse whole, so the 4 found there at the end can only have come
  // back through the correction.
  const all = await move('10');
  // What came since expires first.
  await receive('B', '2026-11-01', '10', '2');
  const items = [{ product_id, qty: '5', unit_price: '5' }];
  await owner.post('/sales', { payment_method: 'cash', warehouse_id: godown, items });
  // Five have been sold from the godown, so a transfer of 4 could not have supplied them.
  await expect(move('4', all.id)).rejects.toThrow('More of these goods has left since');
  // Moves 6 of A again and not of B, although B expires first and now lies in the same warehouse.
  // So 4 of A are back there, and the godown keeps 6 - 5 = 1.
  await move('6', all.id);
  expect(await lotsOf(owner)).toEqual(['B 10 available', 'A 4 available', 'A 1 available']);
});

test('the till offers only the lots of a medicine that may be sold; lists go on with all that lies there', async ({
  server,
}) => {
  const { owner, owner_id, product_id, warehouse_id, attest, review, receive, judge, sell } =
    await openPharmacy(server);
  await review();
  await attest(owner_id);
  // A second product in the same lists, so the medicine has to be picked out by its id.
  await owner.post('/products', { name: 'Soap', selling_price: '5' });
  await receive('GOOD', '2027-01-01', '28', '2');
  await receive('HELD', '2027-01-01', '4', '2');
  await receive('SOON', '2026-03-11', '3', '2');
  // Asks for the medicine in three ways, as the till's search, as a location's list and by itself,
  // and expects the same stock from each.
  const offered = async () => {
    const answers = [
      await owner.get('/products?q=&sort=sold&pageSize=60'),
      await owner.get(`/products?location=${warehouse_id}`),
      [await owner.get(`/products/${product_id}`)],
    ];
    const [few, ...others] = answers.map((answer) => {
      const [medicine] = answer.filter(({ id }: { id: string }) => id === product_id);
      // These two figures stay at 28 + 4 + 3 = 35 whatever is held back or expired. What falls is
      // the stock that readProducts makes of the answer.
      expect(medicine).toMatchObject({ stock_qty: '35', sellable_qty: '35' });
      return readProducts([medicine])[0]?.stock;
    });
    expect(others).toEqual([few, few]);
    return few;
  };
  expect(await offered()).toBe('35');
  await judge('HELD', 'quarantined');
  // 35 less the 4 in quarantine.
  expect(await offered()).toBe('31');
  server.pass({ days: 1 });
  // SOON expires on the 11th, which is now today, so its 3 go as well: 31 - 3 = 28.
  expect(await offered(), 'on the day of expiry').toBe('28');
  // The other side of the same sum: 4 held and 3 expired.
  expect(await owner.get('/products?fields=set-aside')).toEqual([{ id: product_id, quantity: '7' }]);
  // There are 35 on the shelf, but only 28 of them may be sold.
  await expect(sell('29')).rejects.toMatchObject({ code: 'MEDICINE_LOT_UNAVAILABLE' });
  await sell('28');
  const [left] = readProducts([await owner.get(`/products/${product_id}`)]);
  // Seven pieces still lie there, yet the till has to show the medicine as sold out.
  expect(left).toMatchObject({ stock: '0', isInStock: false });
});

test('a lot is written off at its cost in the books, and its receipt goes back whole', async ({ server }) => {
  const { owner, owner_id, product_id, warehouse_id, attest, review, receive, sell } = await openPharmacy(server);
  await review();
  await attest(owner_id);
  // The id serves for the lot and for its bill: the purchase is reversed by it further down.
  const { id: lot_id } = await receive('A', '2027-01-01', '10', '2.50');
  const terms = { lot_id, movement_date: today, quantity: '2.5' };
  // The day before the lot came: it cannot lose anything before it was there.
  const tooEarly = { ...terms, movement_date: '2026-03-09' };
  await expect(owner.post('/pharmacy/writeoff-quote', tooEarly)).rejects.toMatchObject({ code: 'BAD_EVENT_DATE' });
  const quote = await owner.post('/pharmacy/writeoff-quote', terms);
  // 2.5 × 2.50 = 6.25, given in minor units as 625.
  expect(quote).toEqual({ ...terms, cost_minor: '625', currency: 'PKR' });
  const writeOff = (expected_cost: string) =>
    proved(owner, '/pharmacy/writeoffs', { id: randomUUID(), ...terms, expected_cost, reason });
  // The cost that was agreed to must be the cost at posting. 6 is not 6.25, so nothing is written
  // off.
  await expect(writeOff('6')).rejects.toMatchObject({ code: 'AMOUNT_CHANGED' });
  const { id } = await writeOff('6.25');
  // The receipt brought 10 × 2.50 = 25.00. Of that, 6.25 moves from 1200 to 5100, while 2000 keeps
  // the full 25.00; credits are shown as negative.
  expect(await balances(owner, '1200', '5100', '2000')).toEqual(['18.75', '6.25', '-25.00']);
  expect(await lotsOf(owner)).toEqual(['A 7.5 available']);

  // Nothing else changes what no lot accounts for.
  const adjusted = { id: randomUUID(), delta: '1', note: 'Found', date: today };
  await expect(owner.post(`/products/${product_id}/adjust`, adjusted)).rejects.toMatchObject({
    code: 'MEDICINE_LOT_REQUIRED',
  });
  const bought = { items: [{ product_id, qty: '1', unit_cost: '2' }] };
  await expect(owner.post('/purchases', bought)).rejects.toMatchObject({ code: 'MEDICINE_LOT_REQUIRED' });

  const { id: to } = await owner.post('/locations', { name: 'Branch', code: 'BR' });
  const moved = { from_warehouse_id: warehouse_id, to_warehouse_id: to, reason, items: [{ product_id, qty: '3' }] };
  // Takes 3 of the 7.5 left and makes a second lot at the branch, under the same batch number.
  const transfer = await owner.post('/stock-transfers', moved);
  expect(await lotsOf(owner)).toEqual(['A 4.5 available', 'A 3 available']);
  // A lot's bill has no "Enter it rightly".
  const gone = /^Some of these goods are gone already. If too many were entered, return the others/;
  await expect(owner.post(`/purchases/${lot_id}/reverse`, { reason })).rejects.toThrow(gone);
  // The transfer, the sale and the write-off have to be undone before the receipt can go back
  // whole. The branch's lot remains, empty.
  await owner.post(`/stock-transfers/${transfer.id}/reverse`, { reason });
  const sale = await sell('7.5');
  await owner.post(`/sales/${sale.id}/reverse`, { reason });
  await owner.post(`/stock-adjustments/${id}/reverse`, { reason });
  expect(await lotsOf(owner)).toEqual(['A 10 available', 'A 0 available']);
  // The supplier takes back what a customer has brought back, too.
  const { id: sale_id } = await sell('1');
  await owner.post('/returns', { sale_id, items: [{ product_id, qty: '1' }] });
  // The ten are now 9 in the first lot and 1 in quarantine, and the reversal takes both.
  await owner.post(`/purchases/${lot_id}/reverse`, { reason });
  expect(await lotsOf(owner)).toEqual(['A 0 available', 'A 0 available', 'A 0 quarantined']);
  expect(await balances(owner, '1200', '5100', '2000')).toEqual(['0', '0', '0']);
  const history = readHistory(await owner.get(`/batches/${lot_id}`));
  // Receipt, write-off, transfer out and back, sale and its reversal, write-off undone, sale of
  // one, and receipt undone. It ends in -9 and not -10 because the piece a customer brought back
  // lies in a lot with its own history.
  expect(history.map(({ change }) => change).join(' ')).toBe('10 -2.5 -3 3 -7.5 7.5 2.5 -1 -9');
});

test('what a customer brought back goes to the supplier before anything that can still be sold', async ({ server }) => {
  const { owner, owner_id, product_id, attest, review, receive, sell } = await openPharmacy(server);
  await review();
  await attest(owner_id);
  const { id: purchase_id } = await receive('A', '2027-01-01', '10', '2');
  const { id: sale_id } = await sell('4');
  await owner.post('/returns', { sale_id, items: [{ product_id, qty: '2' }] });
  expect(await lotsOf(owner)).toEqual(['A 6 available', 'A 2 quarantined']);
  const sendBack = (qty: string) => owner.post('/purchase-returns', { purchase_id, items: [{ product_id, qty }] });
  // The 2 in quarantine go, and the 6 that can be sold stay untouched.
  const { id } = await sendBack('2');
  expect(await lotsOf(owner)).toEqual(['A 6 available', 'A 0 quarantined']);
  // Puts the 2 back into quarantine, not among the goods for sale.
  await owner.post(`/returns/${id}/reverse`, { reason });
  expect(await lotsOf(owner)).toEqual(['A 6 available', 'A 2 quarantined']);
  // More than quarantine holds: its 2 go first, then 1 of the 6 available.
  await sendBack('3');
  expect(await lotsOf(owner)).toEqual(['A 5 available', 'A 0 quarantined']);
  // Two of the 4 sold are still with the customer, so one more can come back. Being spoilt, it
  // adds to no lot.
  await owner.post('/returns', { sale_id, is_spoilt: true, items: [{ product_id, qty: '1' }] });
  expect(await lotsOf(owner), 'thrown away at once').toEqual(['A 5 available', 'A 0 quarantined']);
});

test('bonus units are a lot of their own that costs nothing, and can be taken back', async ({ server }) => {
  const { owner, owner_id, attest, review, receive, sell } = await openPharmacy(server);
  await review();
  await attest(owner_id);
  const { id: bought } = await receive('A', '2027-01-01', '10', '2');
  // Same batch and same expiry as the lot before, but the cost of zero keeps it apart.
  const { id } = await receive('A', '2027-01-01', '1', '0');
  const billOf = async (lot: string) => (await owner.get(`/batches/${lot}`)).purchase_id;
  // A bought lot names its bill, which has the lot's own id. The free one has none, and so is
  // undone as a stock adjustment and not as a purchase.
  expect([await billOf(bought), await billOf(id)], 'no supplier gives money back for a gift').toEqual([bought, null]);
  expect(await lotsOf(owner)).toEqual(['A 10 available', 'A 1 available']);
  await sell('11');
  // 10 × 2 + 1 × 0 = 20.00: the bonus piece adds nothing to the cost of the sale.
  expect(await balances(owner, '1200', '5000', '5100', '2000')).toEqual(['0', '20.00', '0', '-20.00']);

  const { id: wrong } = await receive('B', '2027-01-01', '100', '0');
  await owner.post(`/stock-adjustments/${wrong}/reverse`, { reason });
  expect(await lotsOf(owner)).toEqual(['A 0 available', 'A 0 available', 'B 0 available']);
  // The bonus piece was sold among the 11, so there is nothing left to take back.
  await expect(owner.post(`/stock-adjustments/${id}/reverse`, { reason })).rejects.toMatchObject({ status: 409 });
});

test('what was on the shelf before the books began comes in by its lots, and nobody is owed for it', async ({
  server,
}) => {
  const { owner, product_id, review, receive } = await openPharmacy(server);
  await review();
  await receive('A', '2027-01-01', '10', '2', 'opening');
  await receive('B', '2027-06-01', '5', '3', 'opening');
  expect(await lotsOf(owner)).toEqual(['A 10 available', 'B 5 available']);
  // 10 × 2 + 5 × 3 = 35.00, set against 3900. Account 2000 stays at zero because no supplier is
  // involved.
  expect(await balances(owner, '1200', '2000', '3900')).toEqual(['35.00', '0', '-35.00']);

  // Corrects the opening count twice, down from the 15 received. Each time the stock has to follow
  // and the inventory report has to agree with the books.
  for (const opening_qty of ['14', '12']) {
    await owner.put(`/products/${product_id}`, { name: 'Paracetamol', opening_qty });
    expect((await owner.get(`/products/${product_id}`)).stock_qty).toBe(opening_qty);
    expect((await owner.get('/reports/inventory')).reconciliation.difference).toBe('0.00');
  }
});

test('a medicine that was ordered has come once its lots are received, and is suggested again when it runs out', async ({
  server,
}) => {
  const { owner, product_id, supplier_id, review, receive } = await openPharmacy(server);
  await review();
  await owner.put(`/products/${product_id}`, { name: 'Paracetamol', min_stock: '30' });
  const order = async (qty: string) =>
    owner.post('/purchase-orders', { supplier_id, items: [{ product_id, qty, unit_price: '2' }] });
  // Awaited one after the other, so the first order is surely the older. Receipts fill it before
  // the second.
  const [first, second] = [await order('20'), await order('20')];
  const stateOf = async ({ id }: { id: string }) => {
    const { status, total_received } = await owner.get(`/purchase-orders/${id}`);
    return `${status} ${total_received}`;
  };
  const suggested = async () => (await owner.get('/reorder')).map((row: Answer) => [row.on_order, row.suggest]);
  const { id: lot } = await receive('A', '2027-01-01', '25', '2');
  // Of the 25, the first order gets its 20 and the second the 5 that are left.
  expect([await stateOf(first), await stateOf(second)]).toEqual(['fulfilled 20', 'partial 5']);
  // The second order still awaits 15. With the 25 in stock that makes 40, above the minimum of 30,
  // so nothing is suggested.
  expect(await suggested()).toEqual([['15', '0']]);
  // Takes the 25 out of both orders again, which reopens the one that was fulfilled.
  await owner.post(`/purchases/${lot}/reverse`, { reason });
  expect([await stateOf(first), await stateOf(second)]).toEqual(['pending 0', 'pending 0']);
  await receive('B', '2027-01-01', '20', '2');
  // The 20 of B went to the first order. Without the second, nothing is on its way and the stock
  // of 20 lies below the minimum.
  await owner.post(`/purchase-orders/${second.id}/cancel`, { reason });
  expect(await suggested()).toEqual([['0', '40']]);
});

test('what is entered rightly moves the very lots of the wrong one, whatever became of them since', async ({
  server,
}) => {
  const { owner, owner_id, product_id, warehouse_id, attest, review, receive, judge } = await openPharmacy(server);
  await review();
  await attest(owner_id);
  await receive('SOON', '2026-03-12', '10', '2');
  await receive('HELD', '2026-04-01', '10', '2');
  const { id: branch } = await owner.post('/locations', { name: 'Branch', code: 'BR' });
  const move = (qty: string, replaces?: string) =>
    owner.post('/stock-transfers', {
      ...{ from_warehouse_id: warehouse_id, to_warehouse_id: branch, reason, replaces },
      items: [{ product_id, qty }],
    });
  const sell = (qty: string, place: string, replaces?: string) =>
    owner.post('/sales', {
      ...{ payment_method: 'cash', sale_date: today, warehouse_id: place, replaces },
      items: [{ product_id, qty, unit_price: '5' }],
    });

  // All 6 come from SOON, which expires first. The sale then leaves 1 of them at the branch.
  const transfer = await move('6');
  await sell('5', branch);
  // Five is just what the branch has sold, so its lot ends at zero and 5 of SOON remain in the
  // warehouse. The 4 tried next would be too few.
  const { id: moved } = await move('5', transfer.id);
  await expect(move('4', moved)).rejects.toMatchObject({ status: 409 });
  // Takes the 5 left of SOON and 2 of HELD.
  const sale = await sell('7', warehouse_id);
  expect(await lotsOf(owner)).toEqual(['HELD 8 available', 'SOON 0 available', 'SOON 0 available']);

  await judge('HELD', 'recalled');
  await receive('NEW', '2027-01-01', '10', '2');
  // It is now the 13th: SOON has expired, HELD is recalled, and NEW is the only lot open to a new
  // sale.
  server.pass({ days: 3 });
  // The corrected sale keeps SOON 5 and HELD 1 and gives one back to HELD, which stays recalled.
  // NEW is not touched, though it alone could be sold.
  await sell('6', warehouse_id, sale.id);
  expect(await lotsOf(owner)).toEqual(['HELD 9 recalled', 'NEW 10 available', 'SOON 0 available', 'SOON 0 available']);
});

test('a recalled lot in a branch goes back to the supplier from there', async ({ server }) => {
  const { owner, product_id, warehouse_id, review, receive, judge } = await openPharmacy(server);
  await review();
  const { id: purchase_id } = await receive('A', '2027-01-01', '10', '2');
  const { id: branch } = await owner.post('/locations', { name: 'Branch', code: 'BR' });
  const places = { from_warehouse_id: warehouse_id, to_warehouse_id: branch };
  await owner.post('/stock-transfers', { ...places, reason, items: [{ product_id, qty: '3' }] });
  await judge('A', 'recalled');
  const { lots } = await owner.get('/batches');
  const { id: lot } = lots.find((one: Answer) => one.warehouse_name === 'Branch');
  const trace = await owner.get(`/batches/${lot}`);
  // The branch's lot still names the bill it was bought on, though its own history starts with the
  // transfer. That link is what lets it go back to the supplier from the branch.
  expect(trace).toMatchObject({ purchase_id, warehouse_id: branch, history: [{ source_no: 'TRF-000001' }] });
  const sent = { purchase_id, warehouse_id: branch, items: [{ product_id, qty: '3' }] };
  // A recall stops sales, but not the way back to the supplier.
  const { id } = await owner.post('/purchase-returns', sent);
  expect(await lotsOf(owner)).toEqual(['A 7 recalled', 'A 0 recalled']);
  // Seven pieces at 2 remain, and what is owed falls by the same 3 × 2 = 6.00.
  expect(await balances(owner, '1200', '2000')).toEqual(['14.00', '-14.00']);
  await owner.post(`/returns/${id}/reverse`, { reason });
  expect(await lotsOf(owner)).toEqual(['A 7 recalled', 'A 3 recalled']);
});
