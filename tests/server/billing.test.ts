/*
 * Bills jobs and orders through a running server and checks that each source, or each part of an
 * order, gives one sale, that a repeat returns the same sale, and that an unreviewed tax rate
 * stops it. Two routes declared here turn a request into sale terms and hand them to billSource.
 * The tests sign up an owner, enter what the bill needs and then call these routes again and
 * again. Their order counts, since each step reads what the earlier ones left in the book.
 */
import { randomUUID } from 'node:crypto';
import { expect, test } from 'vitest';
import { id, record } from '../../server/http/read.ts';
import { defineRoutes, post } from '../../server/http/route.ts';
import { minorOf } from '../../server/ledger/amounts.ts';
import { BILL, billSource, billTerms } from '../../server/ledger/sales/billing.ts';
import { saleBody, saleFromBody } from '../../server/ledger/sales/sale-body.ts';
import { type Answer, startTestServer } from './harness.ts';
import { reviewAll } from './register.ts';

/** Two hours of repair for 500.00 each, 50.00 off and 161.50 tax, and goods of an order in parts. */
const works = {
  default: defineRoutes(
    post(
      '/test/jobs/:id/invoice',
      { who: 'session', body: record({ customer_id: id, service_id: id, ...BILL }) },
      (call) => {
        // The work is fixed, so the sums can be checked by hand: 2 × 500.00 less 50.00 is 950.00,
        // and 17% of that is 161.50. What the client expects as the net goes to billSource beside
        // the terms, to be compared with them.
        const { customer_id: customerId, service_id: serviceId, expected_net: net } = call.body;
        const serviceLines = [{ serviceId, qty: '2', unitPriceMinor: 500_00 }];
        const terms = { customerId, serviceLines, discountMinor: 50_00, ...billTerms(call, call.body, [950_00]).terms };
        return billSource(call, { kind: 'job', id: call.params.id, name: 'JOB-000001' }, terms, minorOf(call, net));
      },
    ),
    post('/test/orders/:id/invoice', { who: 'session', body: saleBody }, (call) => {
      const source = { kind: 'order', id: call.params.id, name: 'SO-000001' };
      // saleDate comes after the spread, so the server's today wins over a date that saleFromBody
      // may have set.
      return billSource(call, source, { ...saleFromBody(call, call.body), saleDate: call.today });
    }),
  ),
};

test('a source becomes one sale, however often it is billed', async () => {
  const server = await startTestServer({ families: [works] });
  try {
    const owner = await server.signUp();
    const { id: customer_id } = await owner.post('/customers', { name: 'Ayesha' });
    await owner.post('/modules/enable', { modules: ['services'] });
    const { id: service_id } = await owner.post('/services', { name: 'Repair' });
    const path = `/test/jobs/${randomUUID()}/invoice`;
    const bill = { invoice_date: '2026-03-09', tax_code: 'STD', tax_amount: '161.5', expected_net: '950.00' };
    const job = { customer_id, service_id, ...bill };
    const owed = async () => (await owner.get('/customers'))[0].balance;

    // The rate begins on the very day of the invoice, so that day must count as covered. Being
    // exclusive, the tax comes on top of the 950.00.
    await owner.post('/tax/rates', {
      tax_code: 'STD',
      rate_percent: '17',
      valid_from: '2026-03-09',
      mode: 'exclusive',
    });
    // Both refusals come before the first good bill for this job. Had either left a sale behind,
    // the next post couldn't answer with replayed: false.
    await expect(owner.post(path, { ...job, tax_amount: '0' })).rejects.toMatchObject({
      code: 'TAX_MISMATCH',
      message: 'STD on 950.00 comes to 161.50 on 2026-03-09. Enter that tax.',
    });
    await expect(owner.post(path, { ...job, expected_net: '900' })).rejects.toMatchObject({ code: 'AMOUNT_CHANGED' });
    const billed = await owner.post(path, job);
    // In minor units, 95000 net and 16150 tax make 111150.
    expect(billed).toMatchObject({ currency: 'PKR', net_minor: '95000', total_minor: '111150', replayed: false });
    expect(await owner.get(`/sales/${billed.sale_id}`)).toMatchObject({
      invoice_no: billed.invoice_no,
      sale_date: job.invoice_date,
      total: '1111.50',
      tax_amount_exact: '161.50',
      balance: '1111.50',
    });
    // The same request again gets the first answer, with replayed alone changed. One that differs,
    // here by a day, is no repeat and gets a 409 that names the invoice.
    expect(await owner.post(path, job)).toEqual({ ...billed, replayed: true });
    await expect(owner.post(path, { ...job, invoice_date: '2026-03-10' })).rejects.toMatchObject({
      status: 409,
      code: 'ALREADY_BILLED',
      message: `JOB-000001 is billed already, as ${billed.invoice_no}.`,
    });
    expect(await owed()).toBe('1111.50');

    // Reversing the sale frees the job, so the date that was refused a moment ago is accepted and
    // makes a new sale. The repeat after it must find this new sale and not the reversed one.
    await owner.post(`/sales/${billed.sale_id}/reverse`, {});
    const anew = await owner.post(path, { ...job, invoice_date: '2026-03-10' });
    expect(anew.sale_id).not.toBe(billed.sale_id);
    expect(await owner.post(path, { ...job, invoice_date: '2026-03-10' })).toEqual({ ...anew, replayed: true });
    // The reversal took the first 1111.50 away and the new sale brought it back. Two standing
    // sales would show 2223.00.
    expect(await owed()).toBe('1111.50');
  } finally {
    // The test starts this server itself, so it has to close it, also when an expectation fails.
    await server.close();
  }
});

test('nothing is billed by a tax rate that nobody has checked: no work, and no invoice', async () => {
  const server = await startTestServer({ families: [works] });
  try {
    // Country and registration matter here: the first test signs up without them and bills by a
    // rate that nobody has reviewed.
    const owner = await server.signUp({ country_code: 'PK', registration_status: 'registered' });
    const { id: customer_id } = await owner.post('/customers', { name: 'Ayesha' });
    await owner.post('/modules/enable', { modules: ['services'] });
    const { id: service_id } = await owner.post('/services', { name: 'Repair' });
    await owner.post('/tax/rates', { tax_code: 'STD', rate_percent: '17', valid_from: '2026-01-01' });
    const work = { invoice_date: '2026-03-09', tax_code: 'STD', tax_amount: '161.5', expected_net: '950.00' };
    const account = (await owner.get('/accounts')).find(({ code }: Answer) => code === '4000');
    const items = [
      { description: 'Repair', quantity: '1', unit_price: '9', tax_percent: '17', account_id: account.id },
    ];
    const days = { issue_date: '2026-03-09', due_date: '2026-03-09' };
    const invoice = await owner.post('/invoices', { party_id: customer_id, ...days, items });
    // Kept as functions, because each door is tried twice. The job gets a new id at each call,
    // while the invoice is the same draft both times.
    const doors = [
      () => owner.post(`/test/jobs/${randomUUID()}/invoice`, { customer_id, service_id, ...work }),
      () => owner.post(`/invoices/${invoice.id}/post`, {}),
    ];
    for (const post of doors) await expect(post()).rejects.toMatchObject({ code: 'TAX_RULE_REVIEW_REQUIRED' });
    await reviewAll(owner, '2026-03-09');
    // Nothing but the review has happened since the refusals, so the review must be what lets both
    // through.
    for (const post of doors) await post();
  } finally {
    await server.close();
  }
});

test('each part of an order is billed once, with its goods', async () => {
  const server = await startTestServer({ families: [works] });
  try {
    const owner = await server.signUp();
    const { id: customer_id } = await owner.post('/customers', { name: 'Ayesha' });
    const rice = { name: 'Rice', opening_qty: '10', purchase_price: '50' };
    const { id: product_id } = await owner.post('/products', rice);
    const path = `/test/orders/${randomUUID()}/invoice`;
    const part = (qty: string) => ({
      id: randomUUID(),
      customer_id,
      items: [{ product_id, qty, unit_price: '80' }],
    });
    const [first, second] = [part('3'), part('4')];
    // The first part comes once more after the second, so a repeat must be known even when another
    // part was billed in between. Each sale takes the id of its part.
    for (const body of [first, first, second, second, first]) {
      expect(await owner.post(path, body)).toMatchObject({ sale_id: body.id });
    }
    // A known id with other goods under it, 1 instead of 3, is a conflict and not a repeat.
    await expect(owner.post(path, { ...part('1'), id: first.id })).rejects.toMatchObject({ status: 409 });
    // The same part can't belong to another order, nor can a sale of the till.
    const other = `/test/orders/${randomUUID()}/invoice`;
    await expect(owner.post(other, first)).rejects.toMatchObject({ status: 409, code: 'IDEMPOTENCY_CONFLICT' });
    // 10 less 3 and 4 leaves 3, so the five posts moved goods twice. The totals are 4 × 80 and 3 ×
    // 80, the later sale first.
    expect(await owner.get(`/products/${product_id}`)).toMatchObject({ stock_qty: '3' });
    expect((await owner.get('/sales')).map(({ total }: Answer) => total)).toEqual(['320.00', '240.00']);
  } finally {
    await server.close();
  }
});
