/*
 * Follows corrections that one person asks for and another approves, and what happens when the
 * books change in between. A cashier or an accountant posts a correction and gets an approval_id;
 * a manager or the owner approves or rejects it, or whoever asked withdraws it. The tests slip a
 * payment, a refund, a stock count or a closed month between the two steps. Then they read the
 * balances or shelves to see that nothing was taken back twice or on grounds that no longer hold.
 */
import { expect } from 'vitest';
import { type Answer, type Client, test } from './harness.ts';
import { openShop } from './ledger/device.ts';
import { balances } from './proved.ts';

/** Somebody owes 450 for three bags of rice, and has paid 100 of it. */
async function partPaid(owner: Client) {
  const { rice, buyer } = await openShop(owner);
  const items = [{ product_id: rice, qty: '3', unit_price: '150' }];
  const { id } = await owner.post('/sales', { customer_id: buyer, currency: 'PKR', items });
  const pay = (amount: string) => owner.post(`/sales/${id}/pay`, { amount, payment_method: 'cash' });
  await pay('100');
  const path = `/sales/${id}/reverse`;
  // The ids of the payments as a dialog would show them. A caller sends them back as
  // expected_payments, to say which money it means.
  const seen = async () => (await owner.get(`/sales/${id}`)).own_payments.map((one: Answer) => one.id);
  return { rice, buyer, id, path, pay, seen };
}

test('money that comes in after somebody asked, or looked, isn’t taken back with what they saw', async ({ server }) => {
  const owner = await server.signUp();
  // The same request to reverse a sale is carried out at once for the owner, but waits for an
  // approval when the cashier sends it.
  const [manager, cashier] = [await server.hire(owner, 'manager'), await server.hire(owner, 'cashier')];
  const { id, path, pay, seen } = await partPaid(owner);
  const drawer = async () => (await balances(owner, '1000'))[0];
  const body = { reason: 'Wrong customer', with_payments: true };
  const named = { ...body, expected_payments: await seen() };
  const asked = [await cashier.post(path, named)];
  // The rest of the 450 comes in after the cashier asked for 100 to be taken back, so the sale now
  // has a payment that the request doesn't name.
  await pay('350');
  const paid = await drawer();
  // From the dialog that has been open since.
  await expect(owner.post(path, named)).rejects.toMatchObject({ code: 'PAYMENTS_CHANGED' });
  const approve = ({ approval_id }: Answer) => manager.post(`/correction-approvals/${approval_id}/approve`, {});
  // A refused approval decides nothing: the request still waits, so the cashier can withdraw it.
  // After that the answer is APPROVAL_DECIDED.
  await expect(approve(asked[0])).rejects.toMatchObject({ status: 409, code: 'PAYMENTS_CHANGED' });
  await cashier.post(`/correction-requests/${asked[0].approval_id}/withdraw`);
  await expect(approve(asked[0])).rejects.toMatchObject({ code: 'APPROVAL_DECIDED' });
  // An earlier page only says yes. What that meant is what was there.
  asked.push(await cashier.post(path, body));
  // The second payment is replaced by one of the same 350 through the bank. Number and sum of the
  // payments stay as they were, so a check of either would miss the change; it has to compare
  // which payments they are.
  await owner.post(`/payments/${(await seen())[1]}/reverse`, { reason: 'Paid by bank after all' });
  await owner.post(`/sales/${id}/pay`, { amount: '350', payment_method: 'bank' });
  await expect(approve(asked[1])).rejects.toMatchObject({ code: 'PAYMENTS_CHANGED' });
  // Neither refused approval moved any money: the drawer went from 450 to 100 through the owner's
  // own reversal of the 350, and the sale is still posted.
  expect([paid, await drawer(), (await owner.get(`/sales/${id}`)).status]).toEqual(['450.00', '100.00', 'posted']);
  await manager.post(`/correction-approvals/${asked[1].approval_id}/reject`, { reason: 'Look again' });
  const third = await cashier.post(path, { ...body, expected_payments: await seen() });
  expect(await approve(third)).toMatchObject({ id, status: 'void' });
  // Approving once more what is already approved gives the same answer, so a repeated click does
  // no harm and reverses nothing a second time.
  expect(await approve(third)).toMatchObject({ id, status: 'void' });
  // The 100 in cash and the 350 through the bank have each gone back out of the account they came
  // into.
  expect(await balances(owner, '1000', '1010')).toEqual(['0', '0']);
});

test('whoever approves reads the goods, the people, the money and the day, and nothing else is posted', async ({
  server,
}) => {
  const owner = await server.signUp();
  const [manager, cashier] = [await server.hire(owner, 'manager'), await server.hire(owner, 'cashier')];
  const { rice, id, path } = await partPaid(owner);
  // Taken from the server's clock, which the tests move, and not from that of the machine.
  const day = server.now().toISOString().slice(0, 10);
  const { id: paidAtOnce } = await owner.post('/sales', {
    payment_method: 'cash',
    currency: 'PKR',
    items: [{ product_id: rice, qty: '2', unit_price: '150' }],
  });
  const back = { sale_id: paidAtOnce, return_date: day, items: [{ product_id: rice, qty: '1' }], reason: 'Damaged' };
  await cashier.post('/returns', back);
  await cashier.post(path, { reason: 'Wrong', with_payments: true });
  const read = async () => (await manager.get('/correction-approvals')).items;
  // The requests come in the order in which they were made: first the return, then the reversal.
  const [goodsBack, reversal] = await read();
  // One of the two bags goes back, so 150 of the 300 is paid out. For the reversal below it is
  // 100, what was paid, and not the 450 of the sale.
  expect(goodsBack).toMatchObject({
    record: { kind: 'sales', id: paidAtOnce },
    goods: [{ name: expect.stringContaining('Rice'), qty: '1' }],
    money: [{ date: day, amount: '-150.00' }],
    counts_on: day,
  });
  expect(reversal).toMatchObject({
    record: { kind: 'sales', id },
    party_name: expect.any(String),
    goods: [{ qty: '3' }],
    money: [{ amount: '-100.00' }],
  });

  // The month closes before anybody decides: then the reversal counts later than everybody has read.
  for (let week = 0; week < 4; week += 1) {
    // Four weeks bring 10 March to 7 April, past the end of the month. Both send a request in each
    // week, so neither session lies unused for the whole time.
    server.pass({ days: 7 });
    await Promise.all([owner, manager].map((one) => one.get('/settings')));
  }
  const [year] = await owner.get('/fiscal-periods');
  await owner.post(`/fiscal-periods/${year.id}/months`, {});
  // Read again now that the year has months: the day lies in the year and in one month, so both of
  // them count the two waiting requests.
  const periods: Answer[] = await owner.get('/fiscal-periods');
  // Whoever closes it hears that they wait.
  expect(periods.filter(({ asked }) => asked > 0).map(({ name, asked }) => [name, asked])).toEqual(
    periods.filter(({ start_date, end_date }) => start_date <= day && day <= end_date).map(({ name }) => [name, 2]),
  );
  // The year is left out by its kind, as it could end on the same day as the month.
  const march = periods.find(({ kind, end_date }) => kind !== 'year' && end_date === '2026-03-31');
  await owner.post(`/fiscal-periods/${march?.id}/close`, {});
  // The approver sends the day that they read. If the correction would now count on another, the
  // approval is refused and has to be read again.
  const approve = (counts_on?: string) => manager.post(`/correction-approvals/${reversal.id}/approve`, { counts_on });
  await expect(approve(day)).rejects.toMatchObject({ code: 'APPROVAL_READ_AGAIN' });
  // Reading the list again isn't enough by itself: the old day is refused once more, and the
  // approval goes through with the new one.
  const [, now] = await read();
  expect(now.counts_on > day).toBe(true);
  await expect(approve(day)).rejects.toMatchObject({ code: 'APPROVAL_READ_AGAIN' });
  expect(await approve(now.counts_on)).toMatchObject({ status: 'void' });
});

test('money whose receipt waits to be taken back isn’t refunded meanwhile', async ({ server }) => {
  const owner = await server.signUp();
  const cashier = await server.hire(owner, 'cashier');
  const { buyer } = await openShop(owner);
  // Paid without a sale, so the 300 stands to the customer's credit and could be refunded.
  // Reversing the receipt as well would give the same money back twice.
  const paid = await owner.post('/payments', { party_id: buyer, amount: '300' });
  const asked = await cashier.post(`/payments/${paid.id}/reverse`, { reason: 'Typed twice' });
  const refund = () => owner.post(`/customers/${buyer}/refund`, { amount: '300', reason: 'Wants it back' });
  await expect(refund()).rejects.toMatchObject({ code: 'APPROVAL_WAITING' });
  await cashier.post(`/correction-requests/${asked.approval_id}/withdraw`);
  // Once the request is withdrawn, the same refund goes through: 300 came in and 300 went out, and
  // both accounts end at 0.
  await refund();
  expect(await balances(owner, '1000', '1100')).toEqual(['0', '0']);
});

test('goods that are counted between asking and approving aren’t put right twice', async ({ server }) => {
  const owner = await server.signUp();
  const [manager, keeper] = [await server.hire(owner, 'manager'), await server.hire(owner, 'accountant')];
  const rice = { name: 'Rice', purchase_price: '10', selling_price: '15', opening_qty: '20' };
  const { id: product_id } = await owner.post('/products', rice);
  const { id: supplier_id } = await owner.post('/suppliers', { name: 'Mills' });
  const buy = (qty: string) => owner.post('/purchases', { supplier_id, items: [{ product_id, qty, unit_cost: '10' }] });
  // 80 entered for 8. With the 20 from the opening the books now say 100 bags, while 28 are there.
  const wrong = await buy('80');
  const right = { supplier_id, items: [{ product_id, qty: '8', unit_cost: '10' }] };
  const asked = await keeper.post('/purchases', { ...right, replaces: wrong.id });
  // The count already takes the 72 surplus bags off the books. If the approval took them off
  // again, the stock would end at 28 − 72 = −44.
  await owner.post('/stock-adjustments', { reason: 'Counted', items: [{ product_id, counted_qty: '28' }] });
  const approve = ({ approval_id: id }: Answer) => manager.post(`/correction-approvals/${id}/approve`, {});
  const { items } = await manager.get('/correction-approvals');
  expect(items).toMatchObject([{ reference: wrong.bill_no }]);
  await approve(asked);
  // 28 bags at 10 are worth 280, so the correction left the counted quantity as it was.
  expect(await balances(owner, '1200', '5100')).toEqual(['280.00', '0']);
});

test('goods that go back to a supplier leave once, though they were counted before somebody approved it', async ({
  server,
}) => {
  const owner = await server.signUp();
  const keeper = await server.hire(owner, 'accountant');
  const { id: supplier_id } = await owner.post('/suppliers', { name: 'Mills' });
  // They left with the driver, or waited for the approval.
  for (const [counted_qty, left] of [
    ['3', '3'],
    ['8', '3'],
    ['0', '0'],
  ]) {
    // A product for each case, so the counts don't mix. Of 8 bought, 5 go back: a count of 3 was
    // made after they had left and stands, after a count of 8 they still have to go, which leaves
    // 3, and a count of 0 stays 0.
    const { id: product_id } = await owner.post('/products', { name: `Rice ${counted_qty}`, selling_price: '15' });
    const bill = { supplier_id, items: [{ product_id, qty: '8', unit_cost: '10' }] };
    const { id: purchase_id } = await owner.post('/purchases', bill);
    // Whoever asks can say whether a count already shows the goods as gone: true lets that count
    // stand, null leaves the question open.
    const ask = (keeps_count: boolean | null): Promise<Answer> =>
      keeper.post('/purchase-returns', { purchase_id, items: [{ product_id, qty: '5' }], keeps_count });
    const approve = ({ approval_id: id }: Answer) => owner.post(`/correction-approvals/${id}/approve`, {});
    const early = await ask(null);
    // Ten minutes before and after the count keep the request, the count and the approval apart in
    // time.
    server.pass({ minutes: 10 });
    await owner.post('/stock-adjustments', { reason: 'Counted', items: [{ product_id, counted_qty }] });
    server.pass({ minutes: 10 });
    // A count of 8 agrees with the books, so nothing is in doubt and the early request takes its
    // 5. Counts of 3 and 0 differ, and the approval is refused until somebody says what happened.
    if (counted_qty === '8') await approve(early);
    else {
      await expect(approve(early)).rejects.toMatchObject({ code: 'COUNTED_SINCE' });
      await owner.post(`/correction-approvals/${early.approval_id}/reject`, { reason: 'Had it gone?' });
      // Asked after the count and still without an answer, the server sends the question back
      // along with the quantity that would be kept.
      await expect(ask(null)).rejects.toMatchObject({ body: { asks: 'happened', counted: [{ kept: counted_qty }] } });
      await approve(await ask(true));
    }
    const shelves: Answer[] = await owner.get('/stock/by-location');
    // A product that isn't listed counts as none, which the case that ends at 0 may need.
    expect(Number(shelves.find((one) => one.product_id === product_id)?.qty ?? 0)).toBe(Number(left));
  }
});

// Of 10 bags 2 are sold, which leaves 8. The one brought back makes 9 if it can be sold again, and
// still 8 if it is spoilt.
test.for([
  { is_spoilt: false, left: '9' },
  { is_spoilt: true, left: '8' },
])('what a customer brought back is in the count that comes before its approval: $left', async (back, { server }) => {
  const { is_spoilt, left } = back;
  const owner = await server.signUp();
  const cashier = await server.hire(owner, 'cashier');
  const rice = { name: 'Rice', purchase_price: '10', selling_price: '15', opening_qty: '10' };
  const { id: product_id } = await owner.post('/products', rice);
  const items = [{ product_id, qty: '2' }];
  const sale = await owner.post('/sales', { items: [{ ...items[0], unit_price: '15' }], payment_method: 'cash' });
  const asked = { sale_id: sale.id, items: [{ product_id, qty: '1' }], is_spoilt };
  const { approval_id } = await cashier.post('/returns', asked);
  server.pass({ minutes: 10 });
  // The returned bag is already on the shelf when this is counted, though its return isn't
  // approved. Approving must not add it again, which would make 10 of the 9.
  await owner.post('/stock-adjustments', { reason: 'Counted', items: [{ product_id, counted_qty: left }] });
  server.pass({ minutes: 10 });
  await owner.post(`/correction-approvals/${approval_id}/approve`, {});
  expect(await owner.get('/stock/by-location')).toMatchObject([{ product_id, qty: left }]);
});
