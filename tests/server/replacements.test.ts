/*
 * Drives the server through its API to see what happens when a posted sale, purchase, stock
 * adjustment or transfer is replaced by a corrected one that names it in replaces. Taking the old
 * paper back and entering the new one is one step, so a refusal must leave the old one posted.
 * Each test signs up its own owner, builds a small stock, moves the clock with server.pass where a
 * count has to come later, and then reads documents, quantities and ledger balances back. Debits
 * read as positive balances and credits as negative ones.
 */
import { randomUUID } from 'node:crypto';
import { expect } from 'vitest';
import { type Answer, type Client, test } from './harness.ts';
import { balances } from './proved.ts';

/** Ten bags were bought and three sold; then somebody counted seven. Both papers had a wrong price. */
async function openShop(owner: Client) {
  const { id: product_id } = await owner.post('/products', { name: 'Rice', selling_price: '20' });
  const { id: supplier_id } = await owner.post('/suppliers', { name: 'Mills' });
  const { id: customer_id } = await owner.post('/customers', { name: 'Bilal' });
  // Supplier, product and quantity stay fixed while the price varies, so a replacement made with
  // these helpers differs from the wrong paper in its price alone. Ten bought at 100 come to 1000;
  // three sold at 2 come to 6, of which 5 is received at once.
  const bill = (unit_cost: string) => ({ supplier_id, items: [{ product_id, qty: '10', unit_cost }] });
  const sale = (unit_price: string) => ({ customer_id, items: [{ product_id, qty: '3', unit_price }] });
  const bought = await owner.post('/purchases', bill('100'));
  const sold = await owner.post('/sales', { ...sale('2'), amount_received: '5', payment_method: 'cash' });
  return { product_id, bill, sale, bought, sold };
}

const stockOf = async (owner: Client, id: string) => Number((await owner.get(`/products/${id}`)).stock_qty);

test('who enters a sale or a purchase rightly has it once, in the place of the wrong one, with what was paid since', async ({
  server,
}) => {
  const owner = await server.signUp({ currency: 'PKR' });
  const { product_id, bill, sale, bought, sold } = await openShop(owner);
  // The count has to lie after the purchase and the sale, so that replacing either of them reaches
  // back behind it.
  server.pass({ minutes: 10 });
  await owner.post('/stock-adjustments', { reason: 'Counted', items: [{ product_id, counted_qty: '7' }] });
  server.pass({ minutes: 10 });
  await owner.post(`/purchases/${bought.id}/pay`, { amount: '60', payment_method: 'cash' });
  await owner.post(`/sales/${sold.id}/pay`, { amount: '1', payment_method: 'cash', payment_date: sold.sale_date });

  const { own_payments } = await owner.get(`/sales/${sold.id}`);
  const [came] = own_payments;
  const right = { ...sale('20'), id: randomUUID(), amount_received: '50', payment_method: 'cash' };
  // The new sale states 50 as received and takes over the later payment of 1 by its id. The 5
  // received with the old sale is not added: 50 + 1 gives the 51.00 expected below, and 3 x 20 =
  // 60 leaves 9.00 due.
  const instead = { ...right, replaces: sold.id, replaced_payments: [{ id: came.id }] };
  // Nothing is taken back without the right one, nor is that saved without taking the wrong one back.
  const free = { ...instead, items: [{ product_id, qty: '3', unit_price: '0' }], amount_received: '0' };
  // This refused attempt bears the same id as the good one that follows, so it must not use that
  // id up.
  await expect(owner.post('/sales', free)).rejects.toMatchObject({ code: 'TOO_FEW_LINES' });
  expect(await owner.get(`/sales/${sold.id}`)).toMatchObject({ status: 'posted', paid_exact: '6.00' });
  expect(await owner.post('/sales', instead)).toMatchObject({ paid: '51.00', balance_due: '9.00' });
  expect(await owner.post('/sales', instead)).toMatchObject({ replayed: true });
  // The same id is the same request and is answered as a replay. A new id against the same old
  // sale is a second replacement, which a void document refuses.
  const second = { ...instead, id: randomUUID() };
  await expect(owner.post('/sales', second)).rejects.toMatchObject({ code: 'DOCUMENT_VOID' });
  // A document names its successor by the printed number, not by the id, so the number has to be
  // read first.
  const { invoice_no: replaced_by } = await owner.get(`/sales/${right.id}`);
  expect(await owner.get(`/sales/${sold.id}`)).toMatchObject({ status: 'void', replaced_by });

  const papers = { due_date: bought.purchase_date, notes: 'At the back door' };
  // Replacements can be chained: this one takes the place of the first bill and is itself replaced
  // next. The next one sends no due date and no supplier bill number, so both have to come from
  // here, and the 60 paid on the first bill has to travel through both steps.
  const half = { ...bill('11'), id: randomUUID(), replaces: bought.id, ...papers, supplier_bill_no: 'M-7' };
  await owner.post('/purchases', half);
  // What is left out stays as it was, what is left empty goes.
  const { id } = await owner.post('/purchases', { ...bill('10'), replaces: half.id, notes: '' });
  const kept = { ...papers, notes: null, supplier_bill_no: 'M-7', own_payments: [{ amount: '60.00' }] };
  expect(await owner.get(`/purchases/${id}`)).toMatchObject({ paid: '60.00', outstanding: '40.00', ...kept });
  // Ten bought less three sold is seven, so the count finds no difference once the prices are
  // right. In the ledger below, cash is 51 - 60 = -9, receivables are 60 - 51 = 9, stock is 7 x 10
  // = 70, payables are 60 - 100 = -40 and cost of sales is 3 x 10 = 30.
  expect(await stockOf(owner, product_id), 'as it was counted').toBe(7);
  // Cash, receivables, stock, payables, cost of sales, and what counts have found.
  expect(await balances(owner, '1000', '1100', '1200', '2000', '5000', '5100')).toEqual([
    ...['-9.00', '9.00', '70.00', '-40.00', '30.00', '0'],
  ]);

  const { id: customer_id } = await owner.post('/customers', { name: 'Sana' });
  // No replaced_payments are named here and the customer is another one, so no money moves along.
  // The sale starts at 0.00, and the warning has two matches, as many as there were payments on
  // the sale it replaces: 50 and 1.
  const { warnings, paid } = await owner.post('/sales', { ...sale('20'), customer_id, replaces: right.id });
  expect([paid, warnings], 'Bilal has paid').toMatchObject(['0.00', [{ matches: [{}, {}] }]]);
});

test('what was returned, comes from an order or needs a manager is entered rightly only as it may be taken back', async ({
  server,
}) => {
  const owner = await server.signUp({ currency: 'PKR' });
  const { product_id, bill, sale, bought, sold } = await openShop(owner);
  await owner.post('/returns', { sale_id: sold.id, items: [{ product_id, qty: '1' }] });
  const replaced = owner.post('/sales', { ...sale('20'), replaces: sold.id });
  // A return hangs on the old sale, which therefore can't be taken back.
  await expect(replaced).rejects.toMatchObject({ code: 'DOCUMENT_IN_USE' });
  expect(await owner.get(`/sales/${sold.id}`)).toMatchObject({ status: 'posted' });

  const few = { ...bill('10'), items: [{ product_id, qty: '1', unit_cost: '10' }], replaces: bought.id };
  // Three were sold and one came back, so eight are left. Taking ten back and entering one would
  // end at 8 - 10 + 1 = -1.
  await expect(owner.post('/purchases', few)).rejects.toThrow('More of these goods has left since');

  const order = await owner.post('/purchase-orders', bill('100'));
  const items = [{ order_line_id: order.items[0].id, qty_receiving: '10' }];
  const received = await owner.post(`/purchase-orders/${order.id}/receive`, { items });
  // Goods received on an order make a purchase too, but one that belongs to the order, so it can't
  // be replaced like a bill entered by hand.
  const ordered = owner.post('/purchases', { ...bill('10'), replaces: received.id });
  await expect(ordered).rejects.toMatchObject({ code: 'DOCUMENT_IN_USE' });
  // This takes the received goods out of the books again, so that the payables below show the
  // first purchase alone.
  await owner.post(`/purchases/${received.id}/reverse`, {});

  const keeper = await server.hire(owner, 'accountant');
  // An accountant's replacement is held for approval instead of being posted. While it waits, a
  // second one for the same purchase is refused, and payables stay at 10 x 100 = 1000. Approval
  // then swaps the bills in one go, which leaves 10 x 10 = 100.
  const asked = await keeper.post('/purchases', { ...bill('10'), replaces: bought.id });
  expect(asked).toMatchObject({ pending_approval: true });
  const again = keeper.post('/purchases', { ...bill('11'), replaces: bought.id });
  await expect(again).rejects.toMatchObject({ code: 'APPROVAL_WAITING' });
  expect(await balances(owner, '2000')).toEqual(['-1000.00']);
  await owner.post(`/correction-approvals/${asked.approval_id}/approve`);
  expect(await balances(owner, '2000')).toEqual(['-100.00']);
  const lost = await server.hire(owner, 'viewer');
  // The purchase has been replaced by now, yet the answer is 403 and not that the document is
  // void: permission comes before the state of the paper.
  await expect(lost.post('/purchases', { ...bill('10'), replaces: bought.id })).rejects.toMatchObject({ status: 403 });
});

test('a change of the stock is entered rightly in the place of the wrong one, also where the goods are gone by now', async ({
  server,
}) => {
  const owner = await server.signUp({ currency: 'PKR' });
  const stock = { purchase_price: '10', selling_price: '20', opening_qty: '10' };
  const { id: product_id } = await owner.post('/products', { name: 'Rice', ...stock });
  // A change is relative, unlike a count, which states what is there. Without a second argument,
  // replaces is undefined and drops out of the JSON body, which makes it an ordinary adjustment.
  const change = (qty_delta: string, replaces?: string) =>
    owner.post('/stock-adjustments', { reason: 'Looked', items: [{ product_id, qty_delta }], replaces });
  const read = (id: string) => owner.get(`/stock-adjustments/${id}`);

  const broken = await change('-10');
  server.pass({ minutes: 10 });
  const { id: counted } = await owner.post('/stock-adjustments', {
    reason: 'Counted',
    items: [{ product_id, counted_qty: '9' }],
  });
  // Taking back the -10 and entering -1 would turn the counted 9 into 18 if the later count were
  // simply added to. The count holds instead: 10 - 1 is the 9 that was counted, so its own
  // difference shrinks from nine to none.
  const right = await change('-1', broken.id);
  expect(await read(broken.id)).toMatchObject({ status: 'void', replaced_by: right.adjustment_no });
  await expect(change('-1', broken.id)).rejects.toMatchObject({ code: 'DOCUMENT_VOID' });
  expect(await stockOf(owner, product_id), 'as it was counted').toBe(9);
  // Nine are there, and one was lost: the count has found nothing.
  expect(await balances(owner, '1200', '5100')).toEqual(['90.00', '10.00']);

  const found = await change('3');
  await owner.post('/sales', { items: [{ product_id, qty: '11', unit_price: '20' }], payment_method: 'cash' });
  // Nine and three found make twelve, and eleven are sold, so one is left. Finding one instead of
  // three would end at 1 - 3 + 1 = -1, while two ends at exactly 0, which is allowed.
  await expect(change('1', found.id)).rejects.toThrow('More of these goods has left since');
  expect(await read(found.id)).toMatchObject({ status: 'posted', stands_alone: true });
  await change('2', found.id);
  expect(await stockOf(owner, product_id)).toBe(0);
  // Eleven sold at a cost of 10 make 110. Account 5100 had 10 for the lost bag and gets 2 x 10
  // back for those found, which gives -10.
  expect(await balances(owner, '1200', '5000', '5100')).toEqual(['0', '110.00', '-10.00']);

  // Nobody has entered what a till sold by its name: what is found of it lay there from the beginning.
  const { id: jam } = await owner.post('/products', { name: 'Jam', selling_price: '5', negative_stock: 'allow' });
  await owner.post('/sales', { items: [{ product_id: jam, qty: '5', unit_price: '5' }], payment_method: 'cash' });
  const jars = (qty_delta: string, unit_cost: string) => {
    return { reason: 'Found', items: [{ product_id: jam, qty_delta, unit_cost }] };
  };
  const few = await owner.post('/stock-adjustments', jars('3', '20'));
  server.pass({ days: 1 });
  // What one cost was typed wrongly, too.
  await owner.post('/stock-adjustments', { ...jars('8', '2'), replaces: few.id });
  // Five jars were sold before any were entered, so of the eight found at 2, three remain for 6.
  // The five sold add 5 x 2 to the 110 in cost of sales. Account 5100 stays as it was, so these
  // finds are not booked there.
  expect(await balances(owner, '1200', '5000', '5100')).toEqual(['6.00', '120.00', '-10.00']);

  // What was on record holds, whatever was typed beside it.
  const bag = { reason: 'Found', items: [{ product_id, qty_delta: '1', unit_cost: '10' }] };
  const one = await owner.post('/stock-adjustments', bag);
  // Rice was created with a purchase price of 10, and Jam with none. The cost typed here, first 10
  // and then 1, must not overwrite that price.
  await owner.post('/stock-adjustments', { ...bag, items: [{ ...bag.items[0], unit_cost: '1' }], replaces: one.id });
  expect(await owner.get(`/products/${product_id}`)).toMatchObject({ purchase_price: '10.00' });

  // A wrong count is put right by the next one.
  expect(await read(counted)).toMatchObject({ stands_alone: false });
  await expect(change('2', counted)).rejects.toMatchObject({ code: 'DOCUMENT_IN_USE' });
  const lost = await server.hire(owner, 'viewer');
  const asked = { reason: 'Looked', items: [{ product_id, qty_delta: '1' }], replaces: found.id };
  await expect(lost.post('/stock-adjustments', asked)).rejects.toMatchObject({ status: 403 });
});

test('goods that were moved wrongly are moved rightly, whatever has happened since in either place', async ({
  server,
}) => {
  const owner = await server.signUp({ currency: 'PKR' });
  const { id: godown } = await owner.post('/locations', { name: 'Godown', code: 'GDN' });
  const [{ id: shop }] = (await owner.get('/locations')).filter(({ is_default }: Answer) => is_default);
  const enter = async (name: string, more: object = {}) =>
    String((await owner.post('/products', { name, purchase_price: '10', opening_qty: '20', ...more })).id);
  const [rice, tea, jam] = [await enter('Rice'), await enter('Tea'), await enter('Jam', { negative_stock: 'allow' })];
  // Goods go from the shop to the godown unless the last argument turns the way round.
  const move = (product_id: string, qty: string, replaces?: string, [from, to] = [shop, godown]) =>
    owner.post('/stock-transfers', {
      ...{ from_warehouse_id: from, to_warehouse_id: to, reason: 'Full', items: [{ product_id, qty }], replaces },
    });
  const sell = (product_id: string, qty: string) =>
    owner.post('/sales', {
      ...{ warehouse_id: godown, payment_method: 'cash', items: [{ product_id, qty, unit_price: '20' }] },
    });
  const count = (product_id: string, counted_qty: string, warehouse_id: string) =>
    owner.post('/stock-adjustments', { reason: 'Counted', warehouse_id, items: [{ product_id, counted_qty }] });
  // Gives the shop first and the godown second. A place without a row for the product counts as 0.
  const held = async (product: string): Promise<number[]> => {
    const all: Answer[] = await owner.get('/stock/by-location');
    const at = (place: string) => all.find((one) => one.product_id === product && one.warehouse_id === place);
    return [shop, godown].map((place) => Number(at(place)?.qty ?? 0));
  };

  const ten = await move(rice, '10');
  await sell(rice, '5');
  // Five of the ten moved were sold in the godown. Moving one instead would leave 5 - 10 + 1 = -4
  // there, and a plain reversal 5 - 10 = -5.
  await expect(move(rice, '1', ten.id)).rejects.toThrow('More of these goods has left since');
  await expect(owner.post(`/stock-transfers/${ten.id}/reverse`, {})).rejects.toMatchObject({
    code: 'INSUFFICIENT_STOCK',
  });
  expect(await held(rice), 'nothing was taken back').toEqual([10, 5]);
  // Only the outcome has to hold: the shop gets 10 back and gives 6, which is 14, and the godown
  // keeps 5 - 10 + 6 = 1.
  const six = await move(rice, '6', ten.id);
  expect(await held(rice)).toEqual([14, 1]);
  expect(await owner.get(`/stock-transfers/${ten.id}`)).toMatchObject({ status: 'void', replaced_by: six.transfer_no });
  await expect(move(rice, '6', ten.id)).rejects.toMatchObject({ code: 'DOCUMENT_VOID' });
  // The first place wouldn't have enough for both.
  const all = await move(rice, '20', six.id);
  // The shop held 14, too few for another 20 until the 6 are back, while taking the 6 back alone
  // would have left the godown at -5. The end is 14 + 6 - 20 = 0 and 1 - 6 + 20 = 15.
  expect(await held(rice)).toEqual([0, 15]);
  server.pass({ minutes: 10 });
  await count(rice, '3', shop);
  await count(rice, '12', godown);
  const instead = {
    id: randomUUID(),
    replaces: all.id,
    from_warehouse_id: shop,
    to_warehouse_id: godown,
    reason: 'Full',
  };
  // With 17 moved, the shop has 20 - 17 = 3 and the godown 17 - 5 = 12, just what was counted in
  // each. The fixed id in the body makes the second call a replay.
  const again = () => owner.post('/stock-transfers', { ...instead, items: [{ product_id: rice, qty: '17' }] });
  await again();
  expect(await again()).toMatchObject({ replayed: true });
  expect(await held(rice), 'as it was counted').toEqual([3, 12]);
  expect(await balances(owner, '5100'), 'what both counts have found').toEqual(['0']);

  const wrongGoods = await move(rice, '2');
  // A replacement may name other goods: the two bags of rice go back and four of the tea go out.
  const wrongWay = await move(tea, '4', wrongGoods.id);
  expect([await held(rice), await held(tea)]).toEqual([
    [3, 12],
    [16, 4],
  ]);
  // The four in the godown came with the transfer that is being replaced. Once they are taken
  // back, none are there to send the other way.
  await expect(move(tea, '4', wrongWay.id, [godown, shop])).rejects.toThrow('There is not enough of Tea in Godown.');
  // What may be sold before it comes may be missing.
  const jars = await move(jam, '10');
  await sell(jam, '5');
  await move(jam, '1', jars.id);
  // The shop has 10 + 10 - 1 = 19 and the godown 5 - 10 + 1 = -4, which this product allows.
  expect(await held(jam)).toEqual([19, -4]);
  const { policy } = await owner.get('/capabilities');
  await owner.put('/capabilities', { ...policy, role_denied: { manager: ['inventory.transfers.reverse'] } });
  const manager = await server.hire(owner, 'manager');
  const asked = { ...instead, items: [{ product_id: tea, qty: '1' }] };
  // The manager may still transfer, since the right withheld is that to reverse. Replacing needs
  // both, so the next request fails. The undefined replaces clears the one that comes with the
  // spread.
  await manager.post('/stock-transfers', { ...asked, id: randomUUID(), replaces: undefined });
  const reversing = manager.post('/stock-transfers', { ...asked, id: randomUUID(), replaces: wrongWay.id });
  await expect(reversing).rejects.toMatchObject({ status: 403 });
});

test('who takes a transfer back and enters it anew, after the stock was counted, is asked whether it is the same', async ({
  server,
}) => {
  const owner = await server.signUp({ currency: 'PKR' });
  const { id: to_warehouse_id } = await owner.post('/locations', { name: 'Godown', code: 'GDN' });
  const [{ id: shop }] = (await owner.get('/locations')).filter(({ is_default }: Answer) => is_default);
  const { id: product_id } = await owner.post('/products', { name: 'Rice', purchase_price: '10', opening_qty: '20' });
  // Null leaves the question of the count unanswered, so the server may ask it; true answers that
  // the count already includes this transfer.
  const move = (qty: string, keeps_count: boolean | null = null) =>
    owner.post('/stock-transfers', {
      ...{ from_warehouse_id: shop, to_warehouse_id, reason: 'Full', keeps_count, items: [{ product_id, qty }] },
    });
  const wrong = await move('10');
  server.pass({ minutes: 10 });
  const items = [{ product_id, counted_qty: '12' }];
  await owner.post('/stock-adjustments', { reason: 'Counted', warehouse_id: shop, items });
  server.pass({ minutes: 10 });
  await owner.post(`/stock-transfers/${wrong.id}/reverse`, {});
  // A sale of the same goods is something else.
  const sold = { items: [{ product_id, qty: '1', unit_price: '20' }], payment_method: 'cash', keeps_count: null };
  await owner.post('/sales', sold);
  const of = { number: wrong.transfer_no };
  // The new transfer resembles the reversed one, and the shop was counted in between. The server
  // can't tell which is meant, so it refuses and names the old transfer in the answer.
  await expect(move('8')).rejects.toMatchObject({ code: 'COUNTED_SINCE', body: { asks: 'instead', of } });
  await move('8', true);
  // The question is settled by the transfer before, so this one passes with null as an ordinary
  // move.
  await move('1');
  const held: Answer[] = await owner.get('/stock/by-location');
  // The shop's count of 12 stands, less one sold and one moved, which is 10. The eight moved were
  // confirmed as part of the count and don't reduce it again; the godown has 8 + 1 = 9.
  expect(held.map(({ qty }) => qty)).toEqual(['10', '9']);
});
