/*
 * Drives sales through the server's HTTP API and checks what the books, reports, devices and
 * approvals say afterwards. Each test signs up its own owner, so no two tests share books, and
 * hires a cashier or a manager where the rights of a role matter. Several answers are also passed
 * through functions of the public folder, which holds the server and the pages to the same shapes.
 * Limits are tested in pairs, with one value just at the limit and one a hundredth beyond it.
 * Within a test the order of calls matters, because later figures rest on the stock, settings and
 * documents that earlier calls left.
 */
import { createHash, randomUUID } from 'node:crypto';
import { expect } from 'vitest';
import { validateCartReceipt } from '../../public/services/pos-cart-values.ts';
import { receivablePaymentOptions } from '../../public/services/receivable-payment-options.ts';
import { confirmResult } from '../../public/services/recovery/submission-results/confirm-result.ts';
import { searchRecordFields } from '../../public/services/search/search-record.ts';
import { paymentConfirmation } from '../../public/services/split-payment.ts';
import { savedTaxLabel } from '../../public/services/tax-review-policy.ts';
import { receiptIdOf, receiptSeed } from '../../public/shared/receipt-ids.ts';
import { installPageMoney } from '../shared/money/fixture.ts';
import { type Answer, test } from './harness.ts';
import { openShop } from './ledger/device.ts';

installPageMoney('PKR');

/**
 * Reads one account from the trial balance as "debit/credit", or '0' if the account has no row. It
 * also expects the whole trial balance to balance, so each look at an account proves the books as
 * well.
 */
const balanceOf = async (client: Answer, code: string) => {
  const { rows, balanced } = await client.get('/ledger/trial-balance');
  expect(balanced).toBe(true);
  const row = rows.find((one: Answer) => one.code === code);
  return row ? `${row.net_debit}/${row.net_credit}` : '0';
};

test('the till sells, once, and the papers say what was sold', async ({ server }) => {
  const owner = await server.signUp({ country_code: 'PK', registration_status: 'not_registered' });
  const { rice, buyer, till } = await openShop(owner);
  // Two at 150 make 300, less 10 is 290, which is exactly what is received. The id is chosen here
  // and not by the server, and that is what lets the same body be sent again below.
  const body = {
    id: randomUUID(),
    currency: 'PKR',
    customer_id: null,
    sale_date: '2026-03-10',
    due_date: null,
    items: [{ product_id: rice, qty: '2', unit_price: '150', rate: '150', price: '150' }],
    discount: '10',
    tax_rate_ppm: 0,
    tax_code: 'STD',
    payment_method: 'cash',
    amount_received: '290',
    payment_id: randomUUID(),
    notes: 'POS',
  };
  const saved = await owner.post('/sales', body);
  // Neither function's result is looked at, so a mismatch can show only as an error thrown here.
  validateCartReceipt(confirmResult(saved, { path: '/sales', body }), body.id, 'PKR', '2026-03-10', '290');
  // The same id with the same content is answered as a replay and posts nothing new.
  expect(await owner.post('/sales', body)).toMatchObject({ id: body.id, replayed: true });
  // As much money, but another sale.
  await expect(owner.post('/sales', { ...body, sale_date: '2026-03-09' })).rejects.toMatchObject({
    status: 409,
    code: 'IDEMPOTENCY_CONFLICT',
  });
  // Without the discount the total is 300, but 290 is still what is received, and there is no
  // customer to owe the other 10. The new id is needed, or the request would clash with the first
  // sale before its payment was looked at.
  const unpaid = { ...body, id: randomUUID(), discount: '0' };
  await expect(owner.post('/sales', unpaid)).rejects.toMatchObject({ code: 'PAYMENT_INCOMPLETE' });

  const sale = await owner.get(`/sales/${body.id}/print`);
  expect(sale).toMatchObject({
    subtotal_exact: '300.00',
    discount_exact: '10.00',
    paid_exact: '290.00',
    balance: '0.00',
  });
  expect(sale.items).toMatchObject([
    { product_name: 'Rice', qty_exact: '2', rate_exact: '150.00', amount_exact: '300.00' },
  ]);
  // The owner signed up as not registered for tax, and the label comes from the snapshot kept with
  // the sale, although the body named the tax code STD.
  expect(savedTaxLabel(sale.tax_snapshot)).toBe('Not tax registered');

  // On account, with a part paid from two places.
  const credit = {
    ...body,
    id: randomUUID(),
    customer_id: buyer,
    discount: '0',
    payment_method: 'other',
    amount_received: '0',
  };
  await owner.post('/sales', credit);
  // The list holds both sales, but the first is paid in full, so the one on account is the only
  // one left to choose. toMatchObject compares the length of arrays, so a second entry would fail
  // here.
  expect(receivablePaymentOptions(await owner.get('/sales?limit=100'))).toMatchObject([
    { id: credit.id, due: '300.00' },
  ]);
  // The splits add up to the amount: 100 + 20.50 = 120.50.
  const payment = {
    id: randomUUID(),
    amount: '120.50',
    currency: 'PKR',
    payment_date: '2026-03-10',
    splits: [
      { amount: '100', payment_method: 'cash', bank_account_id: null },
      { amount: '20.50', payment_method: 'bank', bank_account_id: null },
    ],
  };
  // The first round posts the payment and the second sends the same id again. Both answers must
  // pass as a confirmation, and only the second may call itself replayed.
  for (const replayed of [false, true]) {
    const answer = await owner.post(`/sales/${credit.id}/pay`, payment);
    paymentConfirmation(answer, payment.id, payment.amount, 'PKR', payment.payment_date);
    expect(answer.replayed).toBe(replayed);
  }
  expect(await owner.get(`/sales/${credit.id}`)).toMatchObject({ paid: '120.50', balance_due: '179.50' });
  // 300 - 120.50 leaves 179.50 owed, and 20.50 is the bank's part of the split. Had the replay
  // been posted too, these would read 59.00 and 41.00.
  expect([await balanceOf(owner, '1100'), await balanceOf(owner, '1010')]).toEqual(['179.50/0.00', '20.50/0.00']);
  // 200 is more than the 179.50 still due. The payment needs an id of its own to count as a new
  // one, and the splits are dropped because they add up to 120.50 and not to 200.
  await expect(
    owner.post(`/sales/${credit.id}/pay`, { ...payment, id: randomUUID(), amount: '200', splits: undefined }),
  ).rejects.toMatchObject({
    code: 'OVER_ALLOCATED_DOCUMENT',
  });

  const reversal = { reason: 'Wrong customer', with_payments: true, expected_reversal_date: '2026-03-10' };
  const path = `/sales/${credit.id}/reverse`;
  // A sale with payments isn't reversed unless the request says that the payments go with it. This
  // refusal must leave the sale as it was, since the full request follows on the same path.
  await expect(owner.post(path, { reason: 'Wrong customer' })).rejects.toMatchObject({ code: 'HAS_PAYMENTS' });
  confirmResult(await owner.post(path, reversal), { path, body: reversal });
  expect(await owner.post(path, reversal)).toMatchObject({ replayed: true, already_reversed: true });
  expect(await owner.get('/sales?status=void')).toMatchObject([{ id: credit.id }]);
  // Three changes match two sales and one reversal. The replays and refusals above must leave
  // nothing for a device to fetch.
  expect((await till.pull()).filter((change) => change.entity_type === 'sale')).toHaveLength(3);
});

// The limit is measured on the price with its tax inside. A tenth of 118 is 11.80, which leaves
// 106.20, while a tenth of the net 100 would be 10 and would refuse the first sale. The purchase
// price of 60 keeps the cost well below both.
test('a cashier may give a tenth of prices that hold their tax, and no more', async ({ server }) => {
  const owner = await server.signUp();
  await owner.post('/tax/rates', { tax_code: 'STD', rate_percent: '18', mode: 'inclusive', valid_from: '2026-03-10' });
  const { id: product_id } = await owner.post('/products', { name: 'Tea', purchase_price: '60', opening_qty: '9' });
  const cashier = await server.hire(owner, 'cashier');
  const sell = (discount: string) =>
    cashier.post('/sales', { items: [{ product_id, qty: '1', unit_price: '118' }], payment_method: 'Cash', discount });
  expect(await sell('11.8')).toMatchObject({ total_exact: '106.20' });
  await expect(sell('11.81')).rejects.toMatchObject({ code: 'DISCOUNT_LIMIT' });
});

test('a price counts as a discount only where a cashier types it lower than it was on that day', async ({ server }) => {
  const owner = await server.signUp();
  const { rice } = await openShop(owner);
  const cashier = await server.hire(owner, 'cashier');
  // The owner agrees on 120, a fifth below the 150 that the rice costs in the shop. A cashier
  // could not type that price, and the last step of this test needs it.
  const order = await owner.post('/customer-pos', {
    items: [{ product_id: rice, ordered_qty: '1', unit_price: '120' }],
  });
  await owner.post(`/customer-pos/${order.id}/deliver`, { items: [{ product_id: rice, qty: '1' }] });
  // Without a date the sale falls on the server's current day. With one it is judged by the prices
  // of that day, which is what the late resend below depends on.
  const sell = (sale_date?: string) => {
    const items = [{ product_id: rice, qty: '1', unit_price: '150' }];
    return cashier.post('/sales', { items, payment_method: 'Cash', sale_date });
  };
  server.pass({ days: 3 });
  // The price rises to 200 three days in. On this same day 150 still passes, because it was a
  // price of the day too.
  await owner.put(`/products/${rice}`, { name: 'Rice', selling_price: '200' });
  // The till shows the old price.
  const { sale_date } = await sell();
  server.pass({ days: 2 });
  // Two days on, 200 is the only price of the day. A tenth off allows 180, so 150 is now a
  // discount of a quarter.
  await expect(sell()).rejects.toMatchObject({ code: 'DISCOUNT_LIMIT' });
  // Its answer was lost, and the till sends it again two days later.
  await sell(sale_date);
  // The owner has agreed on this one.
  const items = [{ line_id: order.items[0].id, qty: '1' }];
  // 120 is far below both 150 and 200, yet it passes, because the price comes from the order's
  // line and isn't typed by the cashier.
  const invoice = await cashier.post(`/customer-pos/${order.id}/invoice`, {
    items,
    payment_method: 'Cash',
    amount_received: '120',
  });
  expect(invoice).toMatchObject({ total_exact: '120.00' });
});

test('a cashier gives no more off by another door', async ({ server }) => {
  const owner = await server.signUp();
  const { buyer: customer_id, rice: product_id } = await openShop(owner);
  await owner.post('/modules/enable', { modules: ['services'] });
  const { id: service_id } = await owner.post('/services', { name: 'Repair', price: '150' });
  const { id: account_id } = (await owner.get('/accounts')).find((one: Answer) => one.code === '4000');
  const cashier = await server.hire(owner, 'cashier');
  const work = { description: 'Repair', quantity: '1', unit_price: '150' };
  const dates = { issue_date: '2026-03-10', due_date: '2026-03-31' };
  // Each entry enters the same work at 150 by another route. The first three take a lowered price,
  // and the last two keep the price of 150 and take a discount in percent, so each ignores the
  // argument that it has no use for.
  const doors: Record<string, (price: string, discount_percent: string) => Promise<Answer>> = {
    service: (unit_price) =>
      cashier.post('/sales', { service_items: [{ service_id, qty: '1', unit_price }], payment_method: 'Cash' }),
    'order of a customer': (unit_price) =>
      cashier.post('/customer-pos', { customer_id, items: [{ product_id, ordered_qty: '1', unit_price }] }),
    'sales order': (unit_price) =>
      cashier.post('/sales-orders', { customer_id, items: [{ product_id, qty: '1', unit_price }] }),
    invoice: (_, discount_percent) =>
      cashier.post('/invoices', {
        id: randomUUID(),
        party_id: customer_id,
        ...dates,
        items: [{ ...work, account_id, discount_percent }],
      }),
    offer: (_, discount_percent) =>
      cashier.post('/quotations', {
        id: randomUUID(),
        party_id: customer_id,
        lines: [{ ...work, discount_percent }],
      }),
  };
  for (const [door, enter] of Object.entries(doors)) {
    // 134.99 is just over a tenth below 150, as is 10.01 percent. The name of the door is passed
    // as the message, so that a failure tells which route let it through.
    await expect(enter('134.99', '10.01'), door).rejects.toMatchObject({ code: 'DISCOUNT_LIMIT' });
    // Exactly a tenth off must pass on each route, which also shows that the refusal before it
    // came from the discount and not from some other fault in the request.
    await enter('135', '10');
  }
  // What a manager agreed on, a cashier bills as it stands, and takes no more off.
  const sellOrder = async (writer: typeof owner, unit_price: string) => {
    const items = [{ product_id, ordered_qty: '1', unit_price }];
    const order = await writer.post('/customer-pos', { customer_id, items });
    await owner.post(`/customer-pos/${order.id}/deliver`, { items: [{ product_id, qty: '1' }] });
    return (discount: string) =>
      cashier.post(`/customer-pos/${order.id}/invoice`, {
        items: [{ line_id: order.items[0].id, qty: '1' }],
        payment_method: 'Cash',
        discount,
        amount_received: String(Number(unit_price) - Number(discount)),
      });
  };
  const agreed = await sellOrder(owner, '110');
  // 110 is already more than a tenth below 150. The cashier may bill it, but even 1 more is
  // refused.
  await expect(agreed('1')).rejects.toMatchObject({ code: 'DISCOUNT_LIMIT' });
  expect(await agreed('0')).toMatchObject({ total_exact: '110.00' });
  const own = await sellOrder(cashier, '140');
  // The cashier's own order at 140 has used up 10 of the 15 that a tenth of 150 allows. A further
  // 5.01 makes 15.01 and is refused, and 5 makes exactly 15, for a total of 135.
  await expect(own('5.01'), 'the limit once for the order and once for its invoice').rejects.toMatchObject({
    code: 'DISCOUNT_LIMIT',
  });
  expect(await own('5')).toMatchObject({ total_exact: '135.00' });
});

test('at the counter the limits of the business hold', async ({ server }) => {
  const owner = await server.signUp();
  const { rice, till } = await openShop(owner);
  const cashier = await server.hire(owner, 'cashier');
  const sell = (more: object) =>
    cashier.post('/sales', {
      items: [{ product_id: rice, qty: '1', unit_price: '150' }],
      payment_method: 'Cash',
      ...more,
    });
  await expect(sell({ discount: '15.01' })).rejects.toMatchObject({ status: 409, code: 'DISCOUNT_LIMIT' });
  const sellAt = (unit_price: string, more?: object) =>
    sell({ items: [{ product_id: rice, qty: '1', unit_price }], ...more });
  await expect(sellAt('134.99')).rejects.toMatchObject({ code: 'DISCOUNT_LIMIT' });
  // A lowered price and a discount on the bill count together: 10 + 5.01 is more than 15, and 10 +
  // 5 on the next line is not.
  await expect(sellAt('140', { discount: '5.01' })).rejects.toMatchObject({ code: 'DISCOUNT_LIMIT' });
  await sellAt('140', { discount: '5' });
  // 4000 basis points are 40 percent, so prices down to 90 pass the discount limit. 99 therefore
  // gets as far as the check against cost, which has a refusal of its own.
  await owner.put('/settings', { counter_max_discount_bps: '4000' });
  await expect(sell({ items: [{ product_id: rice, qty: '1', unit_price: '99' }] })).rejects.toMatchObject({
    code: 'BELOW_COST',
  });
  // Nor under the cover of a service that costs nothing.
  await owner.post('/modules/enable', { modules: ['services'] });
  const { id: service_id } = await owner.post('/services', { name: 'Delivery', pricing_model: 'quote' });
  const cheap = {
    items: [{ product_id: rice, qty: '1', unit_price: '100' }],
    service_items: [{ service_id, qty: '1', unit_price: '0' }],
    discount: '10',
  };
  // Rice at 100 less 10 brings in 90, and the service adds nothing. With the service at 10 the
  // bill comes to 100 + 10 - 10 = 100, which is enough.
  await expect(sell(cheap)).rejects.toMatchObject({ code: 'BELOW_COST' });
  await sell({ ...cheap, service_items: [{ service_id, qty: '1', unit_price: '10' }] });
  // The price is the full one, so the stock is the only thing in the way. The quantity must come
  // back in the message as it was typed, while the pattern leaves open how much is left.
  await expect(sell({ items: [{ product_id: rice, qty: '1000.5', unit_price: '150' }] })).rejects.toMatchObject({
    message: expect.stringMatching(/^There is not enough of Rice.* at this location\. Needed: 1000\.5, left: \d+\.$/),
  });
  // Back to a tenth. The discount of 15 on 150 is then just allowed, and gives the total of 135.00
  // that the manager sees further down.
  await owner.put('/settings', { counter_max_discount_bps: '1000' });
  const { id } = await sell({ discount: '15', notes: null });

  // A cashier asks for a reversal; a manager posts it. What isn't there keeps no manager busy.
  await expect(cashier.post(`/sales/${rice}/reverse`, { reason: 'None' })).rejects.toMatchObject({ status: 404 });
  const reversal = { reason: 'Customer left', expected_reversal_date: '2026-03-10' };
  const held = await cashier.post(`/sales/${id}/reverse`, reversal);
  // The same request sent again gets the very same answer, with the same approval id. Another
  // reason while the first still waits is refused, so a sale has one open request at a time.
  expect(await cashier.post(`/sales/${id}/reverse`, reversal)).toEqual(held);
  expect(held).toMatchObject({ pending_approval: true, approval_id: expect.any(String) });
  await expect(cashier.post(`/sales/${id}/reverse`, { reason: 'Again' })).rejects.toThrow('waits for approval already');
  // The instruction that led to it knows that it waits.
  const asked = { method: 'POST', path: `/sales/${id}/reverse`, body: reversal };
  const reviews = '/ai-entry/commands/reviews';
  const { id: review } = await cashier.post(reviews, { operation: 'sale.reverse', ...asked });
  // The key confirmed here must be the one sent as idempotency key with the reversal. Together
  // with the review id in the header, it ties the request to its review, which then shows the
  // approval id.
  await cashier.post(`${reviews}/${review}/confirm`, { ...asked, submission_key: 'held' });
  await cashier.post(asked.path, reversal, { 'x-command-review-id': review, 'idempotency-key': 'held' });
  expect(await cashier.get(`${reviews}/${review}`)).toMatchObject({
    state: 'saved',
    status: 'pending_approval',
    record_ids: { approval_id: held.approval_id },
  });
  // Asking changes nothing in the books: the sale stays posted until somebody approves.
  expect(await owner.get(`/sales/${id}`)).toMatchObject({ status: 'posted' });
  const manager = await server.hire(owner, 'manager');
  await expect(cashier.get('/correction-approvals')).rejects.toMatchObject({ status: 403 });
  expect(await manager.get('/correction-approvals')).toMatchObject({
    items: [{ id: held.approval_id, path: `/sales/${id}/reverse`, body: reversal, own: false, total: '135.00' }],
  });
  // The approval comes a day after the date that the cashier expected, and must still go through.
  server.pass({ days: 1 });
  const approve = () => manager.post(`/correction-approvals/${held.approval_id}/approve`, {});
  expect(await approve()).toMatchObject({ id, status: 'void' });
  // Approving twice gives the same answer as approving once.
  expect(await approve()).toMatchObject({ id, status: 'void' });
  // Whoever never heard that it waited hears now what became of it.
  const sent = { 'idempotency-key': 'held' };
  // The first answer to this key was that the request waits. Sent again after the approval, it
  // returns the sale as void and not the old answer.
  expect(await cashier.post(asked.path, reversal, sent)).toMatchObject({ id, status: 'void' });
  expect(await cashier.get(`${reviews}/${review}`)).toMatchObject({ status: 'void' });
  const { id: other } = await sell({ notes: null });
  const again = { method: 'POST', path: `/sales/${other}/reverse`, body: { reason: 'Paid twice' } };
  // The key is the same as before, but the path is another, so this counts as a new request with
  // its own approval.
  const { approval_id } = await cashier.post(again.path, again.body, sent);
  // The braces must reach the cashier unchanged as part of the reason.
  await manager.post(`/correction-approvals/${approval_id}/reject`, { reason: 'He has paid {twice}' });
  const refusal = 'This was rejected, and nothing was posted: He has paid {twice}';
  await expect(cashier.post(again.path, again.body, sent)).rejects.toMatchObject({
    status: 409,
    code: 'APPROVAL_REJECTED',
    message: refusal,
  });
  // A rejection ends the submission: its state is completed, and the refusal is kept as its
  // answer.
  expect(await cashier.post('/submission-status', { ...again, key: 'held' })).toMatchObject({
    state: 'completed',
    response_status: 409,
    response_body: { error: refusal, code: 'APPROVAL_REJECTED' },
  });
  // The latest request comes first.
  expect((await cashier.get('/correction-requests')).items).toMatchObject([
    { id: approval_id, status: 'rejected' },
    { id: held.approval_id, status: 'approved' },
  ]);
  // A sale that is void already needs no approval, so the cashier is answered at once and the
  // manager's list stays empty.
  expect(await cashier.post(`/sales/${id}/reverse`, { reason: 'Again' })).toMatchObject({ already_reversed: true });
  expect((await manager.get('/correction-approvals')).items).toEqual([]);
  expect(till).toBeDefined();
});

test('a sale names who owes it, and its receipts have the ids that a device gives them', async ({ server }) => {
  const owner = await server.signUp();
  const { rice, buyer } = await openShop(owner);
  const items = [{ product_id: rice, qty: '1', unit_price: '118' }];
  // Both methods leave the sale unpaid, so without a customer nobody would owe the 118.
  for (const payment_method of ['Credit', 'other']) {
    await expect(owner.post('/sales', { items, payment_method })).rejects.toMatchObject({ code: 'CUSTOMER_REQUIRED' });
  }
  const payment_id = randomUUID();
  const payment_splits = [
    { payment_method: 'cash', amount: '60' },
    { payment_method: 'bank', amount: '40' },
  ];
  // The splits of 60 and 40 make up the 100 received, and 118 - 100 leaves the 18.00 due.
  const paid = { payment_id, payment_splits, payment_method: 'cash', amount_received: '100' };
  const { id, invoice_no: label } = await owner.post('/sales', { customer_id: buyer, items, ...paid });
  const found = searchRecordFields(await owner.get(`/sales/${id}`), { id, kind: 'sales', label });
  expect(found).toEqual(
    expect.arrayContaining([
      ['Recorded paid', '100.00'],
      ['Due', '18.00'],
    ]),
  );
  // One payment in two parts makes two receipts. The first keeps the id that was sent, and the
  // second takes its id from a hash over that id and the number 1, so a device can work it out
  // without asking. Both lists are sorted because the order of receipts isn't what is tested.
  const further = receiptIdOf(createHash('sha256').update(receiptSeed(payment_id, 1)).digest('hex'));
  expect((await owner.get('/payments')).map(({ id }: Answer) => id).sort()).toEqual([payment_id, further].sort());
});

test('what a product has brought is without its tax, whether prices held it or not', async ({ server }) => {
  const owner = await server.signUp();
  await owner.post('/tax/rates', { tax_code: 'STD', rate_percent: '18', valid_from: '2026-03-09' });
  // The same rate of 18 percent is added to the price on the 9th and lies within it from the 10th.
  // Thus 100 on the first day and 118 on the second both bring 100 a piece.
  await owner.post('/tax/rates', { tax_code: 'STD', rate_percent: '18', mode: 'inclusive', valid_from: '2026-03-10' });
  const tea = { name: 'Tea', purchase_price: '60', opening_qty: '9', opening_date: '2026-03-09' };
  const { id: product_id } = await owner.post('/products', tea);
  for (const [sale_date, unit_price] of [
    ['2026-03-09', '100'],
    ['2026-03-10', '118'],
  ]) {
    await owner.post('/sales', { sale_date, items: [{ product_id, qty: '2', unit_price }] });
  }
  const brought = (from: string) => owner.get(`/reports/products?from=${from}&to=2026-03-10`);
  // Two pieces bring 200 and cost 120, which leaves 80. Over both days each figure doubles.
  expect(await brought('2026-03-10')).toMatchObject([{ qty: '2', revenue: '200.00', profit: '80.00' }]);
  expect(await brought('2026-03-09')).toMatchObject([{ qty: '4', revenue: '400.00', profit: '160.00' }]);

  // The price of a service holds a tax of its own, and stands on one bill with goods whose price doesn't.
  await owner.post('/modules/enable', { modules: ['services'] });
  await owner.post('/tax/codes', { code: 'SVC', tax_type: 'sales' });
  await owner.post('/tax/rates', { tax_code: 'SVC', rate_percent: '5', mode: 'inclusive', valid_from: '2026-03-09' });
  const { id: service_id } = await owner.post('/services', { name: 'Delivery', price: '105' });
  // Dated the 9th, so the tax on the tea comes on top of its 100, while the service's 105 holds
  // its 5. Each brings 100: the tea goes from 400 to 500, and the service appears with 100.
  await owner.post('/sales', {
    sale_date: '2026-03-09',
    items: [{ product_id, qty: '1', unit_price: '100', tax_code: 'STD' }],
    service_items: [{ service_id, qty: '1', unit_price: '105', tax_code: 'SVC' }],
  });
  expect(await brought('2026-03-09')).toMatchObject([{ revenue: '500.00' }, { revenue: '100.00' }]);
});

test('what sold best is told after discounts on whole bills, and customers by how often they bought', async ({
  server,
}) => {
  const owner = await server.signUp();
  const { rice, buyer } = await openShop(owner);
  const { id: tea } = await owner.post('/products', { name: 'Tea', opening_qty: '9', purchase_price: '5' });
  const line = (product_id: string, unit_price: string) => ({ product_id, qty: '1', unit_price });
  const { id: other } = await owner.post('/customers', { name: 'Bilal' });
  // The discount of 40 is a tenth of the bill of 400, and is spread by value: 300 becomes 270 and
  // 100 becomes 90.
  const sell = (customer_id: string) =>
    owner.post('/sales', { customer_id, discount: '40', items: [line(rice, '300'), line(tea, '100')] });
  // Both customers get a sale that is reversed, and then one of them buys again. The report must
  // count one sale of 360 for that customer and leave the other out altogether.
  for (const customer of [buyer, other]) {
    const wrong = await sell(customer);
    await owner.post(`/sales/${wrong.id}/reverse`, { reason: 'Entered twice' });
  }
  await sell(buyer);
  const days = 'from=2026-03-10&to=2026-03-10';
  expect(await owner.get(`/reports/products?${days}`)).toMatchObject([{ revenue: '270.00' }, { revenue: '90.00' }]);
  expect(await owner.get(`/reports/customers?${days}`)).toMatchObject([{ sales: 1, revenue: '360.00' }]);
});
