/*
 * Drives quotations, payment requests and the receipts that settle them through a signed-up
 * client, checking answers, statuses and ledger balances. Each test signs up its own owner, so no
 * records carry over between tests. The first follows one quotation from draft through acceptance
 * to an invoice, then reverses that invoice and converts again. The others start from a shared
 * helper that makes a customer and opens payment requests, then post money in different ways and
 * ask for reconciliation to see which requests become paid. Order matters in them, since whether
 * money came before or after a request decides if it counts.
 */
import { randomUUID } from 'node:crypto';
import { expect } from 'vitest';
import { readInvoiceDetail } from '../../public/services/invoice-values.ts';
import { quotationContent } from '../../public/services/papers/quotation-document.ts';
import { type Answer, type Client, test } from './harness.ts';
import { device } from './ledger/device.ts';
import { balances, proved } from './proved.ts';

/**
 * Dates the invoices and payments here, and is also expected as the issue date of a converted
 * quotation, so it has to agree with the day on the test server's clock.
 */
const day = '2026-03-10';

test('an accepted quotation becomes one draft invoice with the same figures', async ({ server }) => {
  const owner = await server.signUp();
  const { id: party_id } = await owner.post('/customers', { name: 'Ayesha' });
  // The seven days are what the due date is later checked against: 2026-03-10 plus 7 gives
  // 2026-03-17.
  await owner.put(`/customers/${party_id}`, { name: 'Ayesha', payment_terms_days: '7' });
  const body = {
    id: randomUUID(),
    party_id,
    lines: [
      { description: 'Shelf', quantity: '3', unit_price: '33.35', discount_percent: '12.5', tax_percent: '17.5' },
      { description: 'Fitting', quantity: '0.5', unit_price: '1250.50', discount_percent: '0', tax_percent: '0' },
    ],
    valid_until: '2026-03-31',
    notes: 'Delivered free',
  };
  const path = `/quotations/${body.id}`;
  const saved = await owner.post('/quotations', body);
  expect(saved).toMatchObject({ id: body.id, party_id, currency: 'PKR', status: 'draft', valid_until: '2026-03-31' });
  // Shelf: 3 × 33.35 = 100.05, less 12.5% is 87.54. Fitting: 0.5 × 1250.50 = 625.25. Together they
  // make 712.79; tax is 17.5% of 87.54, or 15.32, and the total 728.11.
  expect([saved.subtotal, saved.tax, saved.total]).toEqual(['712.79', '15.32', '728.11']);
  const paper = quotationContent(await owner.get(path), { id: body.id, partyId: party_id, party: 'Ayesha' });
  expect(paper.rows[0]).toEqual(['Shelf (discount 12.5%)', '3', '33.35', '17.5', '87.54']);
  expect(paper.notes).toBe('Valid until 2026-03-31.\nDelivered free\nThis is an offer, not an invoice.');
  // Sending the same id with the same body again gives back the first answer, while the next line
  // shows that the same id with other notes is refused.
  expect(await owner.post('/quotations', body)).toEqual(saved);
  await expect(owner.post('/quotations', { ...body, notes: 'Now' })).rejects.toMatchObject({ status: 409 });
  await expect(owner.post(`${path}/convert`, {})).rejects.toMatchObject({ code: 'QUOTATION_NOT_ACCEPTED' });

  await owner.post(`${path}/status`, { status: 'sent' });
  expect(await owner.post(`${path}/status`, { status: 'accepted' })).toMatchObject({ status: 'accepted' });
  await expect(owner.post(`${path}/status`, { status: 'declined' })).rejects.toMatchObject({
    code: 'QUOTATION_CLOSED',
  });
  // Both conversions are under way at once, and both have to name the same invoice. The list read
  // below then holds exactly one row, because matching against an array also compares its length.
  const [one, other] = await Promise.all([owner.post(`${path}/convert`, {}), owner.post(`${path}/convert`, {})]);
  expect(other).toEqual(one);
  expect(one.quotation).toMatchObject({ id: body.id, status: 'converted' });
  const { rows } = await owner.get(`/invoices?partyId=${party_id}`);
  const asAgreed = { issue_date: day, due_date: '2026-03-17' };
  expect(rows).toMatchObject([{ id: one.invoice_id, status: 'draft', total_exact: '728.11', ...asAgreed }]);
  // The screen of invoices, where somebody reviews it, must be able to read it.
  expect(readInvoiceDetail(await owner.get(`/invoices/${one.invoice_id}`), one.invoice_id).lines).toHaveLength(2);
  // A draft leaves the receivable at zero; only posting moves the ledger. Debits read as positive
  // and credits as negative, so the three balances after posting add up to nothing: 728.11 −
  // 712.79 − 15.32.
  expect(await balances(owner, '1100')).toEqual(['0']);
  await proved(owner, `/invoices/${one.invoice_id}/post`, {});
  expect(await balances(owner, '1100', '4000', '2100')).toEqual(['728.11', '-712.79', '-15.32']);
  expect((await owner.get(`/quotations?party_id=${party_id}`)).rows).toMatchObject([{ id: body.id, total: '728.11' }]);

  // The offer still holds after its invoice was taken back.
  await owner.post(`/invoices/${one.invoice_id}/reverse`, { reason: 'Wrong day' });
  // Reversing the invoice moves the quotation from converted back to accepted, which is what lets
  // the next conversion through, and that one has to make a new invoice instead of returning the
  // reversed one.
  expect(await owner.get(path)).toMatchObject({ status: 'accepted' });
  const anew = await owner.post(`${path}/convert`, {});
  expect(anew.invoice_id).not.toBe(one.invoice_id);
  expect(await owner.get(`/invoices/${anew.invoice_id}`)).toMatchObject({ status: 'draft', total_exact: '728.11' });
});

/**
 * Makes the customer and finds the cash account, then hands back a receipt body without an amount,
 * so that each test adds its own, and a function that asks for money.
 */
async function requests(owner: Client) {
  const { id: party_id } = await owner.post('/customers', { name: 'Ayesha' });
  const accounts = await owner.get('/payment-sources');
  const cash = accounts.find((one: Answer) => one.method === 'cash').id;
  const received = { method: 'cash', cash_account_id: cash, payment_date: day, reference: '', currency: 'PKR' };
  // Creates a request and opens it at once, giving back its path so that callers can append an
  // action such as /receive or /reconcile. The terms are spread last, so they can replace the
  // defaults.
  const ask = async (terms: object) => {
    const { id } = await owner.post('/payment-requests', { id: randomUUID(), party_id, note: '', ...terms });
    await owner.post(`/payment-requests/${id}/open`, {});
    return `/payment-requests/${id}`;
  };
  return { party_id, cash, received, ask };
}

test('money that was asked for is received once, on the invoice that it was asked for', async ({ server }) => {
  const owner = await server.signUp();
  const { party_id, received, ask } = await requests(owner);
  const account_id = (await owner.get('/accounts')).find((one: Answer) => one.code === '4000').id;
  const items = [{ description: 'Repair', quantity: '1', unit_price: '500', account_id }];
  // Two invoices of equal amount and date, with the request naming the second. Money that went to
  // the first instead would show in the amount due checked below.
  const [older, invoice] = [randomUUID(), randomUUID()];
  for (const id of [older, invoice]) {
    await owner.post('/invoices', { id, party_id, issue_date: day, items });
    await owner.post(`/invoices/${id}/post`, {});
  }
  const path = await ask({ amount: '500', invoice_id: invoice });
  await expect(owner.post(`${path}/receive`, { ...received, amount: '400' })).rejects.toMatchObject({ status: 409 });
  const answer = await proved(owner, `${path}/receive`, { ...received, amount: '500.00' });
  expect(answer).toMatchObject({ replayed: false, request: { status: 'paid' }, receipt: { status: 'posted' } });
  const other = { ...received, amount: '500.00', reference: 'Another' };
  // Receiving again with another reference is a conflict, not a second receipt. The balances after
  // it show one payment: of 1000 invoiced, 500.00 is still owed and 500.00 is in cash.
  await expect(owner.post(`${path}/receive`, other)).rejects.toMatchObject({ code: 'IDEMPOTENCY_CONFLICT' });
  await expect(owner.post(`${path}/cancel`, {})).rejects.toMatchObject({ code: 'REQUEST_CLOSED' });
  expect(await balances(owner, '1100', '1000')).toEqual(['500.00', '500.00']);
  expect((await owner.get(`/invoices/${invoice}`)).amount_due).toBe('0.00');

  await owner.post(`/payments/${answer.receipt.id}/reverse`, {});
  expect(await owner.get(path)).toMatchObject({ status: 'reversed' });
});

test('a receipt that was posted otherwise pays one request at most', async ({ server }) => {
  const owner = await server.signUp();
  const { party_id, cash, received, ask } = await requests(owner);
  const pay = (reference = '') =>
    owner.post('/payments', { party_id, amount: '250', cash_account_id: cash, payment_date: day, reference });
  // Posted before there is a request, so although the amount fits, the first check below has to
  // find its request still open.
  await pay();
  const [first, second, third] = [
    await ask({ amount: '250' }),
    await ask({ amount: '250' }),
    await ask({ amount: '90' }),
  ];
  const check = async (path: string) => (await owner.post(`${path}/reconcile`, {})).status;
  expect(await check(first)).toBe('open');
  const { payment_reference } = await owner.get(second);
  await pay();
  // Carries the second request's reference in lower case and behind other words, while the payment
  // before it has none. Two receipts of 250 now stand against two requests of 250.
  await pay(`bank, ${payment_reference.toLowerCase()}`);
  // The same money isn't written down a second time.
  const again = owner.post(`${first}/receive`, { ...received, amount: '250.00' });
  await expect(again).rejects.toMatchObject({ code: 'RECEIPT_POSTED' });
  // Each of the two later receipts can pay just one request, so both requests of 250 are paid, and
  // the one of 90 stays open for want of a matching amount.
  expect([await check(second), await check(first), await check(third)]).toEqual(['paid', 'paid', 'open']);
  // Asked for after all three receipts: one came before the requests and the other two are used
  // up, so nothing is left to pay it.
  const fourth = await ask({ amount: '250' });
  expect(await check(fourth)).toBe('open');
});

test('money that a device took before it was asked for pays no request, however fast its clock is', async ({
  server,
}) => {
  const owner = await server.signUp();
  const { party_id, ask } = await requests(owner);
  const phone = device(owner);
  const paid = { id: randomUUID(), direction: 'receipt', party_id, payment_date: day, method: 'cash' };
  const payment = phone.operation('payment', { ...paid, amount_minor: 25_000, allocation_policy: 'oldest-first' });
  // Twelve hours ahead of the server, in milliseconds, written as twelve hexadecimal digits to
  // form the first part of the operation's hlc. Going by that stamp alone, the payment would seem
  // later than the request made next.
  const tonight = (server.now().getTime() + 12 * 3_600_000).toString(16).padStart(12, '0');
  expect((await phone.push([{ ...payment, hlc: `${tonight}:0000:phone` }])).results).toMatchObject([
    { status: 'applied' },
  ]);
  const path = await ask({ amount: '250' });
  const check = async () => (await owner.post(`${path}/reconcile`, {})).status;
  expect(await check()).toBe('open');

  // Nor is it missed where the clock is slow: it would be received once more.
  server.pass({ minutes: 2 });
  // Two minutes after the request, a clock five minutes slow reads three minutes before it. The
  // push gives the same slow reading as sent_at, so the lag can be told from the server's own
  // time, and the payment has to count.
  const slow = server.now().getTime() - 5 * 60_000;
  const later = phone.operation('payment', { ...payment.payload, id: randomUUID() });
  const operations = [{ ...later, hlc: `${slow.toString(16).padStart(12, '0')}:0000:phone` }];
  await owner.post('/sync/push', { device_id: phone.id, data_epoch: 0, sent_at: slow, operations });
  expect(await check()).toBe('paid');
});

test('an invoice that was asked for is paid by whatever settled it, and by no money for something else', async ({
  server,
}) => {
  const owner = await server.signUp();
  const { party_id, cash, ask } = await requests(owner);
  const account_id = (await owner.get('/accounts')).find((one: Answer) => one.code === '4000').id;
  const items = [{ description: 'Repair', quantity: '1', unit_price: '500', account_id }];
  const invoices = [randomUUID(), randomUUID(), randomUUID()];
  const paths: string[] = [];
  for (const id of invoices) {
    await owner.post('/invoices', { id, party_id, issue_date: day, items });
    await owner.post(`/invoices/${id}/post`, {});
    paths.push(await ask({ amount: '500', invoice_id: id }));
  }
  // Reconciles all the requests and gives their statuses in the order of the invoices, as
  // Promise.all keeps the order of its input.
  const statuses = () =>
    Promise.all(paths.map(async (path) => (await owner.post(`${path}/reconcile`, {})).status as string));
  const pay = (amount: string, on: string[]) => {
    const allocations = on.map((document_id) => ({ kind: 'invoice', document_id, amount: '500' }));
    return owner.post('/payments', { party_id, amount, cash_account_id: cash, payment_date: day, allocations });
  };
  // One payment of 1000 split as 500 and 500 settles the first two invoices. The money for the
  // sale below is also 500 from the same customer, yet the third request must stay open.
  await pay('1000', invoices.slice(0, 2));
  const { id: product_id } = await owner.post('/products', { name: 'Rice', opening_qty: '9', purchase_price: '5' });
  const bought = { customer_id: party_id, items: [{ product_id, qty: '1', unit_price: '500' }] };
  const { id: sale } = await owner.post('/sales', bought);
  await owner.post(`/sales/${sale}/pay`, { amount: '500' });
  expect(await statuses()).toEqual(['paid', 'paid', 'open']);
  // Taken in without a word of the invoice, it settles an older one that nobody asked for.
  const { id: older } = await owner.post('/invoices', { party_id, issue_date: '2026-03-01', items });
  await owner.post(`/invoices/${older}/post`, {});
  // Names no invoice, and its 500 is just enough for the older one dated 2026-03-01. The third
  // request still becomes paid by it.
  await owner.post('/payments', { party_id, amount: '500' });
  expect((await owner.get(`/invoices/${older}`)).status).toBe('paid');
  expect(await statuses()).toEqual(['paid', 'paid', 'paid']);
});
