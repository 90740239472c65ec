/*
 * Follows customer orders through the server's API: goods leave on delivery challans, invoices
 * bill what has left, and returns or reversals bring it back. Tests sign up a shop, mostly stock
 * it through openShop, and then compare order quantities, stock, ledger balances and tax reports
 * after the steps. The rule behind most of the numbers is that a delivery for an order lowers what
 * can be sold at once, while the stock in the book falls with the invoice. The order of calls
 * therefore matters: deliver, invoice, and for undoing first the invoice and then the challan.
 */
import { randomUUID } from 'node:crypto';
import { expect } from 'vitest';
import { type Answer, type Client, test } from './harness.ts';
import { balances, expectAgreement, proved } from './proved.ts';
import { reviewAll } from './register.ts';

const TAXES = { currency: 'PKR', country_code: 'PK', registration_status: 'registered' };

/**
 * Both products start with 20 pieces that cost 60 and sell for 100, and the expected quantities
 * below count from there. The awaits run in turn, so Rice exists before Tea.
 */
async function openShop(owner: Client) {
  const { id: customer_id } = await owner.post('/customers', { name: 'Ali & Sons' });
  const add = async (name: string) =>
    (await owner.post('/products', { name, opening_qty: '20', purchase_price: '60', selling_price: '100' })).id;
  return { customer_id, rice: await add('Rice'), tea: await add('Tea') };
}

/**
 * This is the quantity in the book. Goods delivered for an order and not yet invoiced are still in
 * it, unlike in sellable_qty.
 */
const stockOf = async (owner: Client, id: string) => (await owner.get(`/products/${id}`)).stock_qty_exact;
/**
 * Gives one triple for each order line, in line order. The third number is the first less the
 * second: 8 delivered and 3 invoiced leave 5.
 */
const quantities = (order: Answer) =>
  order.items.map((line: Answer) => [line.delivered_qty, line.invoiced_qty, line.uninvoiced_qty]);

test('a wrong delivery challan is taken back, and what it sent can leave again, until it is invoiced', async ({
  server,
}) => {
  const owner = await server.signUp(TAXES);
  const { customer_id, rice } = await openShop(owner);
  const items = [{ product_id: rice, qty: '3' }];
  const gift = await owner.post('/delivery-challans', { id: randomUUID(), reason: 'Samples', items });
  // A challan without an order has no invoice to follow it, so it takes its 3 pieces out of the
  // book at once: 20 becomes 17.
  expect(await stockOf(owner, rice)).toBe('17');
  const undo = { id: randomUUID(), reason: 'Never left' };
  const back = await proved(owner, `/delivery-challans/${gift.id}/reverse`, undo);
  expect(back).toMatchObject({ status: 'void', reversal_entry_id: undo.id });
  expect(await stockOf(owner, rice)).toBe('20');
  // Taking the challan back must undo the cost along with the goods, which leaves account 5000 at
  // nothing.
  expect(await balances(owner, '5000')).toEqual(['0']);

  const order = await owner.post('/customer-pos', {
    customer_id,
    items: [{ product_id: rice, ordered_qty: '3', unit_price: '100' }],
  });
  const path = `/customer-pos/${order.id}`;
  const deliver = () => owner.post(`${path}/deliver`, { items });
  const wrong = await deliver();
  // The first challan has used up the 3 that were ordered. The same call succeeds further down
  // because the reversal gives that quantity back to the order.
  await expect(deliver()).rejects.toMatchObject({ code: 'DELIVERY_EXCEEDS_ORDER' });
  await owner.post(`/delivery-challans/${wrong.id}/reverse`, { reason: 'Wrong customer' });
  expect(await owner.get(path)).toMatchObject({ status: 'Confirmed', total_delivered: '0' });
  const right = await deliver();
  const billed = [{ line_id: order.items[0].id, qty: '1' }];
  const invoice = await owner.post(`${path}/invoice`, { payment_method: 'Credit', items: billed });
  const reverse = () => owner.post(`/delivery-challans/${right.id}/reverse`, { reason: 'Wrong day' });
  // One piece of this challan is billed, and that is enough to hold the whole challan. Once the
  // sale is reversed, the same reversal goes through.
  await expect(reverse()).rejects.toMatchObject({ code: 'DELIVERY_INVOICED' });
  await owner.post(`/sales/${invoice.id}/reverse`, { reason: 'Wrong day' });
  await reverse();
  expect(await stockOf(owner, rice)).toBe('20');
  await expectAgreement(owner);
});

test('an order is delivered and invoiced in parts that come to its total, and moves goods and money once', async ({
  server,
}) => {
  const owner = await server.signUp(TAXES);
  const { customer_id, rice, tea } = await openShop(owner);
  // 300.00 less 10.00 taxed with 17 per cent, and 99.99; 25.00 off the whole.
  const sent = {
    id: randomUUID(),
    customer_id,
    discount: '25',
    items: [
      { product_id: rice, ordered_qty: '3', unit_price: '100', discount: '10', tax_percent: '17' },
      { product_id: tea, ordered_qty: '3', unit_price: '33.33' },
    ],
  };
  // The line with tax is 290.00 and 49.30, which is 339.30; with 99.99 that makes the subtotal of
  // 439.29. The 25.00 comes off after tax, leaving 414.29.
  const order = await proved(owner, '/customer-pos', sent);
  expect(order).toMatchObject({ order_no: 'CPO-000001', subtotal: '439.29', total: '414.29', status: 'Confirmed' });
  // The id is the same but the content differs, so this is a conflict and not a repeat that could
  // be answered with the first order.
  await expect(owner.post('/customer-pos', { ...sent, discount: '0' })).rejects.toMatchObject({ status: 409 });
  const path = `/customer-pos/${order.id}`;
  const [first, second] = order.items.map(({ id }: Answer) => id);
  const deliver = (line_id: string, product_id: string, qty: string) => ({
    id: randomUUID(),
    vehicle_no: 'KHI-1234',
    items: [{ line_id, product_id, qty }],
  });

  await expect(owner.post(`${path}/deliver`, deliver(first, rice, '3.5'))).rejects.toMatchObject({
    code: 'DELIVERY_EXCEEDS_ORDER',
    message: 'Of Rice no more than 3 is left to deliver.',
  });
  const challan = await proved(owner, `${path}/deliver`, deliver(first, rice, '1.5'));
  // The cost is nothing here because the goods stay in the book until they are invoiced; the stock
  // is still 20 a few lines down.
  expect(challan).toMatchObject({ customer_order_id: order.id, cost: '0.00', total_qty: '1.5', item_count: 1 });
  expect((await owner.get('/delivery-challans?q=khi-1234&page=1')).rows).toMatchObject([{ so_no: order.order_no }]);
  // The remainder runs over both lines: 6 ordered less 1.5 delivered is 4.5.
  expect(await owner.get(path)).toMatchObject({ status: 'Partially Delivered', total_remaining: '4.5' });
  expect(await stockOf(owner, rice)).toBe('20');

  const bill = (line_id: string, qty: string, more = {}) => ({
    id: randomUUID(),
    payment_method: 'Credit',
    amount_received: '0',
    items: [{ line_id, qty }],
    ...more,
  });
  // Three are ordered but 1.5 have left, and an invoice is measured against what has left.
  await expect(owner.post(`${path}/invoice`, bill(first, '2'))).rejects.toMatchObject({
    code: 'INVOICE_EXCEEDS_DELIVERY',
  });
  const half = bill(first, '1.5', { payment_method: 'Cash', amount_received: '100' });
  const invoices = [await proved(owner, `${path}/invoice`, half)];
  expect(invoices[0]).toMatchObject({ id: half.id, payment_method: 'cash', item_count: 1, paid: '100.00' });
  // Now the book moves, by the 1.5 that were invoiced and not a second time for the delivery.
  expect(await stockOf(owner, rice)).toBe('18.5');
  // Its goods have left with the order.
  const anew = owner.post('/delivery-challans', { sale_id: half.id, items: [{ product_id: rice, qty: '1' }] });
  await expect(anew).rejects.toMatchObject({ code: 'DELIVERY_EXCEEDS_SALE' });
  await proved(owner, `${path}/deliver`, deliver(first, rice, '1.5'));
  await proved(owner, `${path}/deliver`, deliver(second, tea, '3'));
  expect(await owner.get(path)).toMatchObject({ status: 'Fully Delivered', total_remaining: '0' });
  invoices.push(await proved(owner, `${path}/invoice`, bill(first, '1.5')));
  const last = await proved(owner, `${path}/invoice`, bill(second, '3'));
  // The three invoices have to share out the 25.00 discount without losing or gaining a paisa. The
  // sum is made with floating-point numbers, hence the comparison to five decimals.
  expect([...invoices, last].reduce((total, { total: one }) => total + Number(one), 0)).toBeCloseTo(414.29, 5);
  // Of 414.29 the customer paid 100 in cash with the first invoice, so 314.29 is still owed.
  expect(await balances(owner, '1100')).toEqual(['314.29']);
  await expectAgreement(owner);

  // What was taken back can be invoiced anew.
  expect(quantities(await owner.get(path))).toEqual([
    ['3', '3', '0'],
    ['3', '3', '0'],
  ]);
  // Reversing the sale leaves the delivery standing: the tea line goes from 3 invoiced to 3
  // waiting, two invoices remain on the order, and the book has its 20 back.
  await owner.post(`/sales/${last.id}/reverse`, { reason: 'Wrong day' });
  const open = await owner.get(path);
  expect([quantities(open)[1], open.invoices.length]).toEqual([['3', '0', '3'], 2]);
  expect(await stockOf(owner, tea)).toBe('20');
});

test('goods that were delivered from another location are taken out of its stock', async ({ server }) => {
  const owner = await server.signUp(TAXES);
  const { customer_id, rice } = await openShop(owner);
  const [main] = await owner.get('/locations');
  const { id: godown } = await owner.post('/locations', { name: 'Godown', code: 'GD' });
  // All the rice moves away from the first location, so an invoice that took its goods from there
  // by default would find nothing.
  await owner.post('/stock-transfers', {
    from_warehouse_id: main.id,
    to_warehouse_id: godown,
    reason: 'Room',
    items: [{ product_id: rice, qty: '20' }],
  });
  const line = { product_id: rice, ordered_qty: '40', unit_price: '100' };
  const order = await owner.post('/customer-pos', { customer_id, items: [line] });
  const path = `/customer-pos/${order.id}`;
  const deliver = (warehouse: string, qty: string) =>
    owner.post(`${path}/deliver`, { warehouse, items: [{ product_id: rice, qty }] });
  // Invoices 'qty' of the order's one line and gives back the location that the sale was booked
  // to. The request names no location, so the answer must come from the deliveries.
  const invoicedFrom = async (qty: string) => {
    const items = [{ line_id: order.items[0].id, qty }];
    return (await owner.post(`${path}/invoice`, { payment_method: 'Credit', items })).warehouse_id;
  };
  // The name is matched without regard to capitals or a space at its end.
  await deliver('godown ', '2');
  expect(await invoicedFrom('2')).toBe(godown);
  // The first location was emptied by the transfer; these 3 are what the next delivery takes from
  // it.
  await owner.post('/stock-adjustments', { reason: 'Count', items: [{ product_id: rice, qty_delta: '3' }] });
  await deliver(main.name, '3');
  // After the first invoice the book has 18 left in Godown, yet 19 may leave, since what is on the
  // lorry counts for more than the book. The invoice is where the shortage is noticed.
  await deliver('Godown', '19');
  expect(await invoicedFrom('3'), 'what left first').toBe(main.id);
  await expect(invoicedFrom('19')).rejects.toThrow('There is not enough of Rice in Godown: 19 were delivered');
  // A new count knows that they are gone: on its shelves there is nothing.
  const count = { warehouse_id: godown, items: [{ product_id: rice, counted_qty: '0', expected_qty: '-1' }] };
  // The book's 18 less the 19 that left make the expected -1. Counting 0 adds one piece, so the
  // book reaches 19 and the same invoice now goes through.
  await owner.post('/stock-adjustments', { reason: 'Count', ...count });
  expect(await invoicedFrom('19')).toBe(godown);
  await expectAgreement(owner);
});

test('a count that is entered for an earlier day knows what had left with orders by then', async ({ server }) => {
  const owner = await server.signUp(TAXES);
  const { customer_id, rice } = await openShop(owner);
  const items = [{ product_id: rice, ordered_qty: '4', unit_price: '100' }];
  const order = await owner.post('/customer-pos', { customer_id, items });
  // Collects the day of the order, of the delivery and of the invoice, in that order, so that the
  // index in the loop below picks the day to count for.
  const days = [server.now().toISOString().slice(0, 10)];
  for (const step of ['deliver', 'invoice']) {
    server.pass({ days: 1 });
    const sent = [{ line_id: order.items[0].id, product_id: rice, qty: '4' }];
    // One body serves both steps: the delivery reads the product and quantity, the invoice the
    // line and the payment method.
    await owner.post(`/customer-pos/${order.id}/${step}`, { payment_method: 'Credit', items: sent });
    days.push(server.now().toISOString().slice(0, 10));
  }
  server.pass({ days: 1 });
  // On the first day nothing had left, so 20 is right; from the delivery on it is 16, although the
  // invoice came a day later. Each count equals what was expected and must change nothing. Were
  // the delivery overlooked on the second day, the count would take the 4 out twice.
  for (const [at, counted_qty] of ['20', '16', '16'].entries()) {
    const adjustment_date = days[at];
    const stock: Answer[] = await owner.get(`/products?fields=stock&as_of=${adjustment_date}`);
    expect(stock.find(({ id }) => id === rice)).toMatchObject({ sellable_qty_exact: counted_qty });
    const count = { product_id: rice, counted_qty, expected_qty: counted_qty };
    await owner.post('/stock-adjustments', { reason: 'Count', adjustment_date, items: [count] });
    expect(await stockOf(owner, rice)).toBe('16');
  }
  await expectAgreement(owner);
});

test('what was delivered from several locations is invoiced from them, and comes back to them', async ({ server }) => {
  const owner = await server.signUp(TAXES);
  const { customer_id, rice, tea } = await openShop(owner);
  const [main] = await owner.get('/locations');
  const { id: godown } = await owner.post('/locations', { name: 'Godown', code: 'GD' });
  const items = [rice, tea].map((product_id) => ({ product_id, qty: '5' }));
  await owner.post('/stock-transfers', { from_warehouse_id: main.id, to_warehouse_id: godown, reason: 'Room', items });
  // What can still be sold of a product, first at the main location and then in Godown. After the
  // transfer that is 15 and 5 for both products.
  const lying = async (id: string) =>
    Promise.all(
      [main.id, godown].map(async (place) => {
        const rows: Answer[] = await owner.get(`/products?location=${place}`);
        return rows.find((row) => row.id === id)?.sellable_qty;
      }),
    );
  const line = { unit_price: '100', ordered_qty: '7' };
  const order = await owner.post('/customer-pos', {
    customer_id,
    items: [rice, tea].map((product_id) => ({ ...line, product_id })),
  });
  const path = `/customer-pos/${order.id}`;
  const deliver = (warehouse: string, product_id: string, qty: string) =>
    owner.post(`${path}/deliver`, { warehouse, items: [{ product_id, qty }] });
  // Rice leaves from two places: 15 less 4 is 11 at the main location, and 5 less 3 is 2 in
  // Godown. Tea leaves Godown alone, which has 3 left.
  await deliver(main.name, rice, '4');
  await deliver('Godown', rice, '3');
  await deliver('Godown', tea, '2');

  // What has left is there for nobody else, and a count doesn't find it.
  expect([await lying(rice), await lying(tea)]).toEqual([
    ['11', '2'],
    ['15', '3'],
  ]);
  const sell = { items: [{ product_id: rice, qty: '12', unit_price: '100' }], amount_received: '1200' };
  // The sale is for 12 and the main location can spare 11. The message names the 4 that left from
  // there and not the 3 from Godown.
  await expect(owner.post('/sales', sell)).rejects.toThrow('Delivered to customers and not invoiced yet: 4.');
  const count = { product_id: rice, counted_qty: '11', expected_qty: '11' };
  // A refusal is caught and kept as a value, so that the next line shows its message in place of
  // the expected '0'.
  const counted = await owner.post('/stock-adjustments', { reason: 'Count', items: [count] }).catch((error) => error);
  expect(counted.net_qty ?? counted.message).toBe('0');

  // One invoice takes the 7 rice from both locations, 4 and 3, as they were delivered. What can be
  // sold stays the same, because the book falls by just what no longer waits for an invoice.
  const sale = await proved(owner, `${path}/invoice`, {
    id: randomUUID(),
    payment_method: 'Credit',
    amount_received: '0',
    items: order.items.map(({ id }: Answer, at: number) => ({ line_id: id, qty: ['7', '2'][at] })),
  });
  expect([await lying(rice), await lying(tea)]).toEqual([
    ['11', '2'],
    ['15', '3'],
  ]);
  await expectAgreement(owner);
  // Of the 4 rice that come back, Godown gets its 3 and the main location the remaining 1, which
  // makes 12 and 5. The tea goes back to Godown, where it came from.
  const back = await owner.post('/returns', {
    sale_id: sale.id,
    reason: 'Wet',
    items: [
      { product_id: rice, qty: '4' },
      { product_id: tea, qty: '1' },
    ],
  });
  expect([await lying(rice), await lying(tea)]).toEqual([
    ['12', '5'],
    ['15', '4'],
  ]);
  // The return is undone before its sale, which sends the goods out to the customer again and
  // leaves the sale whole for its own reversal.
  await owner.post(`/returns/${back.id}/reverse`, { reason: 'Not wet' });
  await owner.post(`/sales/${sale.id}/reverse`, { reason: 'Wrong customer' });
  // They are with the customer again, and can be invoiced anew.
  expect([await lying(rice), await lying(tea)]).toEqual([
    ['11', '2'],
    ['15', '3'],
  ]);
  // With the invoice gone the book is at 20 again, while the 7 delivered pieces are still held
  // back from sale.
  expect((await owner.get(`/products/${rice}`)).stock_qty).toBe('20');
  await expectAgreement(owner);
});

test('delivered goods that a sale of its own has billed are charged once, and wait no longer', async ({ server }) => {
  const owner = await server.signUp(TAXES);
  const { customer_id, rice, tea } = await openShop(owner);
  const [main] = await owner.get('/locations');
  const { id: godown } = await owner.post('/locations', { name: 'Godown', code: 'GD' });
  const moved = [{ product_id: rice, qty: '8' }];
  await owner.post('/stock-transfers', {
    from_warehouse_id: main.id,
    to_warehouse_id: godown,
    reason: 'Room',
    items: moved,
  });
  const lying = async () =>
    Promise.all(
      [main.id, godown].map(async (place) => {
        const rows: Answer[] = await owner.get(`/products?location=${place}`);
        return rows.find((row) => row.id === rice)?.sellable_qty;
      }),
    );
  const line = { product_id: rice, ordered_qty: '8', unit_price: '100' };
  const order = await owner.post('/customer-pos', { customer_id, discount: '80', items: [line] });
  const path = `/customer-pos/${order.id}`;
  const deliver = (warehouse: string, qty: string) =>
    owner.post(`${path}/deliver`, { warehouse, items: [{ product_id: rice, qty }] });
  // Godown has 8 and sends 5, so 3 can still be sold there.
  await deliver('Godown', '5');
  const sell = (product_id: string, qty: string, buyer: string | undefined = customer_id) =>
    owner.post('/sales', { customer_id: buyer, items: [{ product_id, qty, unit_price: '90' }], amount_received: '0' });
  const { id: other } = await owner.post('/customers', { name: 'Bilal' });
  // Two of these sales must not be offered for the order: tea is not on it, and the single rice
  // went to another customer. The 7 rice are taken from the main location's 12, which leaves 5.
  await sell(tea, '5');
  await sell(rice, '1', other);
  const sale = await sell(rice, '6');
  expect(await lying()).toEqual(['5', '3']);

  // The sale is for 6 pieces but 5 are offered, as no more than that were delivered and not
  // invoiced.
  const [found, ...others] = (await owner.get(path)).sales_apart;
  expect([found, others]).toMatchObject([{ id: sale.id, items: [{ product_name: 'Rice', qty: '5' }] }, []]);
  // Linking the sale marks the 5 delivered pieces as invoiced. They had left from Godown, so the
  // main location, which the sale had charged with them, gets them back: 5 becomes 10.
  const linked = await proved(owner, `${path}/billed`, { sale_id: sale.id });
  expect([quantities(linked), linked.sales_apart]).toEqual([[['5', '5', '0']], []]);
  // One of the six was from the shelf.
  expect(await lying()).toEqual(['10', '3']);
  await deliver('Godown', '3');
  const rest = { payment_method: 'Credit', items: [{ line_id: order.items[0].id, qty: '3' }] };
  // Three of the eight ordered pieces bear three eighths of the 80 discount: 300 less 30 is
  // 270.00.
  expect((await owner.post(`${path}/invoice`, rest)).total, 'less its share of the discount').toBe('270.00');
  await expectAgreement(owner);

  // The linked sale falls away, so its 5 pieces wait for an invoice again beside the 3 billed by
  // the order. The sixth returns to the shelf, which brings the main location from 10 to 11, and
  // Godown has nothing free.
  await owner.post(`/sales/${sale.id}/reverse`, { reason: 'Wrong price' });
  expect([await lying(), quantities(await owner.get(path))]).toEqual([['11', '0'], [['8', '3', '5']]]);
  await expectAgreement(owner);
});

test('an invoice follows the rate of its day where the tax was agreed as one amount, and says how its goods are taxed', async ({
  server,
}) => {
  const owner = await server.signUp(TAXES);
  const { customer_id, rice } = await openShop(owner);
  const untaxedGoods = {
    name: 'Flour',
    opening_qty: '20',
    purchase_price: '60',
    selling_price: '100',
    tax_class: 'zero',
  };
  const { id: flour } = await owner.post('/products', untaxedGoods);
  await owner.post('/tax/rates', { tax_code: 'STD', rate_percent: '18', valid_from: '2026-01-01' });
  // Orders and delivers one piece at 100 with the tax given as an amount, and returns a function
  // that invoices it later. Splitting it this way lets the rate change between delivery and
  // invoice. The delivery dated a day before the order is refused on the way.
  const orderOf = async (product_id: string, tax_amount: string) => {
    const line = { product_id, ordered_qty: '1', unit_price: '100' };
    const order = await owner.post('/customer-pos', { customer_id, tax_amount, items: [line] });
    await expect(
      owner.post(`/customer-pos/${order.id}/deliver`, {
        dispatch_date: '2026-03-09',
        items: [{ product_id, qty: '1' }],
      }),
    ).rejects.toMatchObject({ code: 'ORDER_DATE' });
    await owner.post(`/customer-pos/${order.id}/deliver`, { items: [{ product_id, qty: '1' }] });
    return (more = {}) =>
      owner.post(`/customer-pos/${order.id}/invoice`, {
        payment_method: 'Credit',
        items: [{ line_id: order.items[0].id, qty: '1' }],
        ...more,
      });
  };
  // At 18 per cent a tax of 18 on 100 is the usual one, so it follows the rate. A tax of 5 fits no
  // rate and stays as typed. Flour is in the zero class.
  const [usual, typed, untaxed] = [await orderOf(rice, '18'), await orderOf(rice, '5'), await orderOf(flour, '0')];
  server.pass({ days: 1 });
  await owner.post('/tax/rates', { tax_code: 'STD', rate_percent: '17', valid_from: '2026-03-11' });
  // A new rate blocks invoices until it has been reviewed, so reviewAll has to come before the
  // calls that should succeed.
  await expect(usual()).rejects.toMatchObject({ code: 'TAX_RULE_REVIEW_REQUIRED' });
  await reviewAll(owner, '2026-03-11');
  // The total from the order day, 118, no longer holds. The caller gets an error rather than an
  // invoice over another amount, and 117 is accepted.
  await expect(usual({ expected_total: '118' })).rejects.toMatchObject({ code: 'AMOUNT_CHANGED' });
  expect(await usual({ expected_total: '117' })).toMatchObject({ total: '117.00' });
  expect((await typed()).total).toBe('105.00');
  expect((await untaxed()).tax_snapshot.lines).toEqual([{ code: 'ZERO', classification: 'zero' }]);
});

test('a cashier sends no goods out without a manager, and a wrong order is cancelled', async ({ server }) => {
  const owner = await server.signUp(TAXES);
  const { customer_id, rice } = await openShop(owner);
  const cashier = await server.hire(owner, 'cashier');
  const order = await cashier.post('/customer-pos', {
    customer_id,
    items: [{ product_id: rice, ordered_qty: '5', unit_price: '150' }],
  });
  const path = `/customer-pos/${order.id}`;
  const delivery = { id: randomUUID(), items: [{ product_id: rice, qty: '5' }] };
  // The cashier gets an approval to wait for, and the order itself is untouched. Its revision is
  // also unchanged, which is why the cancellation below can still send the one from the order's
  // creation.
  const { approval_id } = await cashier.post(`${path}/deliver`, delivery);
  expect(await owner.get(path)).toMatchObject({ status: 'Confirmed', total_delivered: '0' });
  await owner.put(`${path}/status`, { status: 'Cancelled', expected_revision: order.revision });
  const approve = owner.post(`/correction-approvals/${approval_id}/approve`);
  // The order's state is checked again at approval, so goods that were asked for earlier can't
  // leave for an order cancelled since.
  await expect(approve).rejects.toMatchObject({ code: 'ORDER_ENDED' });

  const items = [{ product_id: rice, ordered_qty: '5', unit_price: '90' }];
  const other = await owner.post('/customer-pos', { customer_id, items });
  // Whoever sends goods out sees that they are sold for less than usual.
  expect([order, other].map((one) => one.items[0].usual_price)).toEqual([null, '100.00']);
  // The held delivery keeps its id, so this one needs its own.
  const again = { ...delivery, id: randomUUID() };
  const held = await cashier.post(`/customer-pos/${other.id}/deliver`, again);
  const waiting = (await owner.get('/correction-approvals')).items.map((one: Answer) => one.sold_low);
  // The first request is still in the list, as its approval failed. It sells at 150, above the
  // usual 100, and so has nothing to warn of; the second sells at 90.
  expect(waiting).toEqual([[], [{ name: 'Rice', price: '90.00', usual_price: '100.00' }]]);
  await owner.post(`/correction-approvals/${held.approval_id}/approve`);
  expect(await owner.get(`/customer-pos/${other.id}`)).toMatchObject({ status: 'Fully Delivered' });
  const end = (client: Client, status: string) => client.put(`/customer-pos/${other.id}/status`, { status });
  // Once goods have left, an order can be closed but not cancelled, and closing is not for a
  // cashier.
  await expect(end(owner, 'Cancelled')).rejects.toMatchObject({ code: 'ORDER_DELIVERED' });
  await expect(end(cashier, 'Closed')).rejects.toMatchObject({ status: 403 });
  const free = async () => (await owner.get(`/products/${rice}`)).sellable_qty;
  expect(await free()).toBe('15');
  expect(await end(owner, 'Closed')).toMatchObject({ status: 'Closed' });
  // Closing gives up the wait for an invoice, so the 5 delivered pieces no longer reduce what can
  // be sold.
  expect(await free()).toBe('20');
});

test('the invoices of an order come to its total, also after one in the middle was taken back', async ({ server }) => {
  const owner = await server.signUp(TAXES);
  const { customer_id, rice } = await openShop(owner);
  // The amounts are chosen not to divide evenly: 70.07 less 0.11 is 69.96, with 11.89 tax and 0.10
  // off 81.75, and a seventh of that is no whole number of paisas.
  const line = { product_id: rice, ordered_qty: '7', unit_price: '10.01', discount: '0.11', tax_percent: '17' };
  const order = await owner.post('/customer-pos', { customer_id, discount: '0.10', items: [line] });
  await owner.post(`/customer-pos/${order.id}/deliver`, { items: [{ product_id: rice, qty: '7' }] });
  const bill = (qty: string) =>
    owner.post(`/customer-pos/${order.id}/invoice`, {
      payment_method: 'Credit',
      items: [{ line_id: order.items[0].id, qty }],
    });
  const sales = [await bill('1'), await bill('2'), await bill('3')];
  await owner.post(`/sales/${sales[1].id}/reverse`, { reason: 'Wrong day' });
  // Pieces 1 and 3 stand, and the 2 taken back with the 1 never billed are invoiced singly. These
  // last ones must absorb the rounding of the earlier invoices. The sum is made in whole paisas to
  // keep floating-point errors out.
  const standing = [sales[0], sales[2], await bill('1'), await bill('1'), await bill('1')];
  const total = standing.reduce((sum, sale) => sum + Math.round(Number(sale.total) * 100), 0);
  expect((total / 100).toFixed(2)).toBe(order.total);
});

test.for(['exclusive', 'inclusive'])(
  'what was ordered before a business left the tax register is invoiced without tax, at %s prices',
  async (price_mode, { server }) => {
    const owner = await server.signUp(TAXES);
    const { customer_id, rice } = await openShop(owner);
    await owner.post('/tax/rates', { tax_code: 'STD', rate_percent: '18', mode: price_mode, valid_from: '2026-03-10' });
    const line = { product_id: rice, ordered_qty: '1', unit_price: '100', tax_percent: '18', price_mode };
    const order = await owner.post('/customer-pos', { customer_id, items: [line] });
    await owner.post(`/customer-pos/${order.id}/deliver`, { items: [{ product_id: rice, qty: '1' }] });
    // The change of registration has to name the revision it is based on, here that of the first
    // entry in the history.
    const { history } = await owner.get('/tax/location');
    await owner.post('/tax/location', {
      country_code: 'PK',
      subdivision: 'Punjab',
      reason: 'Too small',
      registration_status: 'not_registered',
      effective_from: '2026-03-11',
      revision: history[0].revision,
    });
    server.pass({ days: 1 });
    const items = [{ line_id: order.items[0].id, qty: '1' }];
    const sale = await owner.post(`/customer-pos/${order.id}/invoice`, { payment_method: 'Credit', items });
    // Both ways of pricing end at 100.00: an exclusive price no longer gets 18 on top, and an
    // inclusive one is no longer split into sales and tax. Sales stand as a credit, hence the
    // minus, and the tax account stays empty.
    expect([sale.total, ...(await balances(owner, '4000', '2100'))]).toEqual(['100.00', '-100.00', '0']);
  },
);

test('where prices hold their tax, an order and its invoices come to just those prices', async ({ server }) => {
  const owner = await server.signUp(TAXES);
  const { customer_id, rice } = await openShop(owner);
  const line = { product_id: rice, unit_price: '100', tax_percent: '18', price_mode: 'inclusive' };
  const order = await owner.post('/customer-pos', { customer_id, items: [{ ...line, ordered_qty: '10' }] });
  // The tax inside 1000 is 1000 × 18 / 118, or 152.54. The line shows it, while the order's own
  // tax_amount is nothing because no tax is added to the price.
  expect(order).toMatchObject({ total: '1000.00', tax_amount: '0.00', items: [{ tax_amount: '152.54' }] });
  const [{ id: line_id }] = order.items;
  await owner.post(`/customer-pos/${order.id}/deliver`, { items: [{ product_id: rice, qty: '10' }] });
  const bill = async (qty: string) =>
    (
      await owner.post(`/customer-pos/${order.id}/invoice`, {
        payment_method: 'Credit',
        items: [{ line_id, qty }],
      })
    ).total;
  // The parts hold 45.76 and 106.78 of tax, which add up to the 152.54 of the order, so the report
  // below has no rounding difference.
  expect([await bill('3'), await bill('7')]).toEqual(['300.00', '700.00']);
  const { output } = await owner.get('/reports/tax?from=2026-03-01&to=2026-03-31');
  expect(output).toMatchObject({ tax: '152.54', taxable: '847.46' });
});

test('what comes back of an order brings what was agreed for its own line', async ({ server }) => {
  const owner = await server.signUp(TAXES);
  const { customer_id, rice, tea } = await openShop(owner);
  const order = await owner.post('/customer-pos', {
    customer_id,
    items: [
      { product_id: rice, ordered_qty: '2', unit_price: '100', discount: '20', tax_percent: '17' },
      { product_id: tea, ordered_qty: '2', unit_price: '100' },
    ],
  });
  const path = `/customer-pos/${order.id}`;
  await owner.post(`${path}/deliver`, {
    items: [rice, tea].map((product_id) => ({ product_id, qty: '2' })),
  });
  // This discount is given on the invoice and comes off before tax: 38 of 380 is a tenth of each
  // line.
  const sale = await owner.post(`${path}/invoice`, {
    payment_method: 'Credit',
    discount: '38',
    items: order.items.map(({ id }: Answer) => ({ line_id: id, qty: '2' })),
  });
  // 180.00 with 17 per cent and 200.00, both less a tenth.
  expect(sale.total).toBe('369.54');
  const { output } = await owner.get('/reports/tax?from=2026-03-01&to=2026-03-31');
  expect(output.rates.map(({ taxable, tax }: Answer) => [taxable, tax])).toEqual([
    ['162.00', '27.54'],
    ['180.00', '0.00'],
  ]);
  const back = (product_id: string) =>
    owner.post('/returns', { sale_id: sale.id, reason: 'Wet', items: [{ product_id, qty: '1' }] });
  // One piece is half a line: tea brings 90.00, and rice 81.00 with 13.77 tax. Both had the same
  // list price, so a return that went by it would mix up the two.
  expect([(await back(tea)).total, (await back(rice)).total]).toEqual(['90.00', '94.77']);
});

test('a discount on a whole order leaves the tax report at the rate that was charged, also for what comes back', async ({
  server,
}) => {
  const owner = await server.signUp(TAXES);
  const { customer_id, rice, tea } = await openShop(owner);
  const line = { ordered_qty: '2', unit_price: '100' };
  const items = [
    { ...line, product_id: rice, tax_percent: '17' },
    { ...line, product_id: tea },
  ];
  // Here the discount belongs to the order and comes off after tax: 234 and 200 less 40 is 394.00.
  const order = await owner.post('/customer-pos', { customer_id, discount: '40', items });
  const path = `/customer-pos/${order.id}`;
  await owner.post(`${path}/deliver`, { items: [rice, tea].map((product_id) => ({ product_id, qty: '2' })) });
  const sale = await owner.post(`${path}/invoice`, {
    payment_method: 'Credit',
    items: order.items.map(({ id }: Answer) => ({ line_id: id, qty: '2' })),
  });
  expect(sale.total).toBe('394.00');
  const rates = async () => {
    const { output } = await owner.get('/reports/tax?from=2026-03-01&to=2026-03-31');
    return output.rates.map(({ rate, taxable, tax }: Answer) => [rate, taxable, tax]);
  };
  // The taxed row stays at 200.00, the amount on which 34.00 is 17 per cent. The untaxed line
  // shows its half of the discount and stands at 180.00.
  expect(await rates()).toEqual([
    ['17%', '200.00', '34.00'],
    ['0%', '180.00', '0.00'],
  ]);
  // One of two pieces comes back, so the taxed row is halved at the same rate and the other row
  // doesn't move.
  await owner.post('/returns', { sale_id: sale.id, reason: 'Wet', items: [{ product_id: rice, qty: '1' }] });
  expect(await rates()).toEqual([
    ['17%', '100.00', '17.00'],
    ['0%', '180.00', '0.00'],
  ]);
});

test('a sales order goes by the word that was last chosen, and not by one that was chosen unseen', async ({
  server,
}) => {
  const owner = await server.signUp(TAXES);
  const { customer_id, rice } = await openShop(owner);
  const line = { product_id: rice, unit_price: '100' };
  const order = await proved(owner, '/sales-orders', {
    id: randomUUID(),
    customer_id,
    items: [
      { ...line, qty: '2' },
      { ...line, qty: '3' },
    ],
  });
  const path = `/sales-orders/${order.id}`;
  // Uses send to look at the bare response, since a conflict is an expected answer here and its
  // status and code are both compared.
  const confirmed = await owner.send('PUT', `${path}/status`, {
    status: 'Confirmed',
    expected_revision: order.revision,
  });
  expect(confirmed.status).toBe(200);
  // This request still carries the revision from before the confirmation, so it was made without
  // seeing it and must not override it.
  const late = await owner.send('PUT', `${path}/status`, { status: 'Cancelled', expected_revision: order.revision });
  expect([late.status, (await late.json()).code]).toEqual([409, 'RECORD_CHANGED']);
  // The form names products; they fill the lines in turn.
  await proved(owner, `${path}/deliver`, { id: randomUUID(), items: [{ product_id: rice, qty: '4' }] });
  expect(await owner.get(path)).toMatchObject({
    status: 'Confirmed',
    items: [{ qty_delivered: '2' }, { qty_delivered: '2' }],
  });
  // The first line is full with 2 and the second has 2 of 3, so this last piece completes the
  // order and moves it to Delivered.
  await proved(owner, `${path}/deliver`, { id: randomUUID(), items: [{ product_id: rice, qty: '1' }] });
  expect((await owner.get('/sales-orders?status=Delivered')).rows).toMatchObject([{ so_no: 'SO-000001' }]);
});

test('an order may be in another currency, but its invoice stands in the book', async ({ server }) => {
  const owner = await server.signUp(TAXES);
  const { customer_id, rice } = await openShop(owner);
  const items = [{ product_id: rice, ordered_qty: '2', unit_price: '1.25' }];
  const order = await owner.post('/customer-pos', { customer_id, currency: 'USD', items });
  expect(order).toMatchObject({ currency: 'USD', total: '2.50' });
  const [{ id: line_id }] = order.items;
  await owner.post(`/customer-pos/${order.id}/deliver`, { items: [{ line_id, product_id: rice, qty: '2' }] });
  const bill = { payment_method: 'Credit', items: [{ line_id, qty: '2' }] };
  // Ordering and delivering in USD are allowed, but the book is in PKR and the invoice would have
  // to be entered there, so it is refused.
  await expect(owner.post(`/customer-pos/${order.id}/invoice`, bill)).rejects.toMatchObject({
    code: 'CURRENCY_MISMATCH',
  });
  const viewer = await server.hire(owner, 'viewer');
  await expect(viewer.post('/customer-pos', { customer_id, items })).rejects.toMatchObject({ status: 403 });
});

test("an order gets no number that a customer's own order has already", async ({ server }) => {
  const owner = await server.signUp(TAXES);
  const { customer_id, rice } = await openShop(owner);
  const items = [{ product_id: rice, ordered_qty: '1', unit_price: '100' }];
  // An empty po_no leaves the numbering to the server. The calls run one after another, and the
  // first takes CPO-000001 as the customer's own number, so the server's count has to step over
  // it.
  const add = async (po_no = '') => (await owner.post('/customer-pos', { customer_id, items, po_no })).order_no;
  expect([await add('CPO-000001'), await add(), await add()]).toEqual(['CPO-000001', 'CPO-000002', 'CPO-000003']);
});
