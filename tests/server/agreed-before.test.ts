/*
 * Checks which tax is charged when something is agreed at one rate and invoiced once another
 * holds. A helper writes an offer, an order, a schedule and a draft, and hands back functions that
 * invoice them later, so each test can change rates or move the clock in between. The pieces, the
 * offer and the care take the tax of the day they are invoiced, while a draft whose rate no longer
 * holds is refused. The cases cover a new rate, a later registration and corrections made on the
 * same day.
 */
import { randomUUID } from 'node:crypto';
import { expect } from 'vitest';
import { type Answer, type Client, test } from './harness.ts';
import { inPunjab, register, reviewAll } from './register.ts';

/**
 * The server's clock starts on the first day, and passing one day brings it to the second.
 */
const [TODAY, TOMORROW] = ['2026-03-10', '2026-03-11'];

/** An offer, an order of two pieces and a schedule, each at 100 and with the tax that holds when they are written. */
async function agree(owner: Client, goods: string, services: string, price_mode = 'exclusive') {
  const { id: party_id } = await owner.post('/customers', { name: 'Ayesha' });
  const stock = { opening_qty: '9', purchase_price: '60', selling_price: '100' };
  const { id: product_id } = await owner.post('/products', { name: 'Rice', ...stock });
  const account_id = (await owner.get('/accounts')).find(({ code }: Answer) => code === '4000').id;
  const offer = await owner.post('/quotations', {
    id: randomUUID(),
    party_id,
    lines: [{ description: 'Shelf', quantity: '1', unit_price: '100', tax_percent: goods, price_mode }],
  });
  const order = await owner.post('/customer-pos', {
    customer_id: party_id,
    items: [{ product_id, ordered_qty: '2', unit_price: '100', tax_percent: goods, price_mode }],
  });
  // Shared by the schedule and the draft, and without a price mode, unlike the lines of the offer
  // and the order.
  const line = { quantity: '1', unit_price: '100', discount_percent: '0', account_id };
  const schedule = await owner.post('/recurring-invoices', {
    party_id,
    recurrence_type: 'daily',
    start_date: TODAY,
    due_days_offset: 0,
    invoice_number_template: 'CARE-{count}',
    items: [{ ...line, description: 'Care', tax_percent: services }],
  });
  // Dated tomorrow but written with today's rate, so a rate that starts tomorrow makes it out of
  // date before it is posted.
  const draft = await owner.post('/invoices', {
    party_id,
    issue_date: TOMORROW,
    due_date: TOMORROW,
    currency: 'PKR',
    notes: null,
    items: [{ ...line, description: 'Job', tax_percent: goods }],
  });

  const [{ id: line_id }] = order.items;
  // Both pieces are delivered at once and invoiced one by one, which gives a test two calls of
  // invoicePiece, one on either side of a change.
  await owner.post(`/customer-pos/${order.id}/deliver`, { items: [{ line_id, product_id, qty: '2' }] });
  // Converting and generating are used for their invoice_id alone, so the tax is read from the
  // stored invoice.
  const taxOf = async (id: string) => (await owner.get(`/invoices/${id}`)).tax_amount;
  // Nothing is invoiced here: each function does it when called, at whatever the server's clock
  // says then.
  return {
    draft,
    async invoiceOffer() {
      await owner.post(`/quotations/${offer.id}/status`, { status: 'accepted' });
      return taxOf((await owner.post(`/quotations/${offer.id}/convert`)).invoice_id);
    },
    invoicePiece: async () =>
      (
        await owner.post(`/customer-pos/${order.id}/invoice`, {
          payment_method: 'Credit',
          items: [{ line_id, qty: '1' }],
        })
      ).total,
    async invoiceCare() {
      // Read again before each run, because generating takes the revision that the caller has
      // reviewed and a test may run the schedule twice.
      const { revision: expected_revision } = await owner.get(`/recurring-invoices/${schedule.id}/review`);
      return taxOf((await owner.post(`/recurring-invoices/${schedule.id}/generate`, { expected_revision })).invoice_id);
    },
  };
}

// With exclusive prices the tax comes on top: 100 + 17 = 117. With inclusive prices the total
// stays 100 and the tax is inside it: 100 × 17 / 117 = 14.53.
test.for([
  { mode: 'exclusive', before: '118.00', after: '117.00', tax: '17.00' },
  { mode: 'inclusive', before: '100.00', after: '100.00', tax: '14.53' },
])(
  'what was agreed before a new tax rate is invoiced at the rate of its day, at $mode prices',
  async (prices, { server }) => {
    const { mode, before, after, tax } = prices;
    const owner = await server.signUp();
    await register(owner, { SVC: '16' });
    await owner.post('/tax/rates', { tax_code: 'STD', rate_percent: '18', mode, valid_from: TODAY });
    await reviewAll(owner);
    const agreed = await agree(owner, '18', '16', mode);
    await owner.post('/tax/rates', { tax_code: 'STD', rate_percent: '17', mode, valid_from: TOMORROW });
    await owner.post('/tax/rates', { tax_code: 'SVC', rate_percent: '15', valid_from: TOMORROW });
    await reviewAll(owner, TOMORROW);
    // Tomorrow's rates are already entered, but on this day the piece still carries 18 and the
    // care 16 percent.
    expect([await agreed.invoicePiece(), await agreed.invoiceCare()]).toEqual([before, '16.00']);

    server.pass({ days: 1 });
    expect(await agreed.invoicePiece()).toBe(after);
    expect([await agreed.invoiceOffer(), await agreed.invoiceCare()]).toEqual([tax, '15.00']);
    // The draft says 18 percent for a day on which 17 holds. It is refused, not quietly
    // recalculated, since its lines were written out before.
    await expect(owner.post(`/invoices/${agreed.draft.id}/post`)).rejects.toMatchObject({ code: 'TAX_RATE_CHANGED' });
  },
);

// Inclusive prices hold 100 × 18 / 118 = 15.25 for goods and 100 × 16 / 116 = 13.79 for services.
test.for([
  { mode: 'exclusive', total: '118.00', taxes: ['18.00', '16.00'], reported: '18.00' },
  { mode: 'inclusive', total: '100.00', taxes: ['15.25', '13.79'], reported: '15.25' },
])(
  'what was agreed before a business registered is taxed from that day on, at $mode prices',
  async (prices, { server }) => {
    const { mode, total, taxes, reported } = prices;
    const owner = await server.signUp({ country_code: 'PK', registration_status: 'not_registered' });
    // No price mode is passed, so the lines say exclusive in both cases. That the total is 100.00
    // in the inclusive case shows that the mode of the new rate decides.
    const agreed = await agree(owner, '0', '0');
    const { history } = await owner.get('/tax/location');
    const registered = { ...inPunjab, registration_status: 'registered', effective_from: TOMORROW };
    await owner.post('/tax/location', { ...registered, revision: history[0].revision });
    await owner.post('/tax/codes', { code: 'SVC', name: '', tax_type: 'sales' });
    await owner.post('/tax/rates', { tax_code: 'STD', rate_percent: '18', mode, valid_from: TOMORROW });
    await owner.post('/tax/rates', { tax_code: 'SVC', rate_percent: '16', mode, valid_from: TOMORROW });
    await reviewAll(owner, TOMORROW);
    expect([await agreed.invoicePiece(), await agreed.invoiceCare()]).toEqual(['100.00', '0.00']);

    server.pass({ days: 1 });
    expect(await agreed.invoicePiece()).toBe(total);
    // Read before the offer and the care are invoiced, whose tax would fall on the same day. So
    // far the day holds one taxed piece; the other was invoiced untaxed the day before.
    const { output } = await owner.get(`/reports/tax?from=${TOMORROW}&to=${TOMORROW}`);
    expect(output.tax).toBe(reported);
    expect([await agreed.invoiceOffer(), await agreed.invoiceCare()]).toEqual(taxes);
  },
);

test.for([
  { mode: 'exclusive', total: '118.00', tax: '18.00' },
  { mode: 'inclusive', total: '100.00', tax: '15.25' },
])(
  'a rate that was put right on its first day is charged on nothing that was agreed by it, at $mode prices',
  async (prices, { server }) => {
    const { mode, total, tax } = prices;
    const owner = await server.signUp();
    await register(owner, { SVC: '61' });
    const rate = { tax_code: 'STD', mode, valid_from: TODAY };
    await owner.post('/tax/rates', { ...rate, rate_percent: '81' });
    await reviewAll(owner);
    const agreed = await agree(owner, '81', '61', mode);
    // The same code with the same first day puts the earlier rate right. No day passes, so the
    // date alone can't tell which of the two was meant.
    await owner.post('/tax/rates', { ...rate, rate_percent: '18' });
    await owner.post('/tax/rates', { tax_code: 'SVC', rate_percent: '16', valid_from: TODAY });
    await reviewAll(owner);

    expect(await agreed.invoicePiece()).toBe(total);
    expect([await agreed.invoiceOffer(), await agreed.invoiceCare()]).toEqual([tax, '16.00']);
    await expect(owner.post(`/invoices/${agreed.draft.id}/post`)).rejects.toMatchObject({ code: 'TAX_RATE_CHANGED' });
  },
);

test('what was agreed without tax, before the registration was put right on the same day, is taxed', async ({
  server,
}) => {
  const owner = await server.signUp({ country_code: 'PK', registration_status: 'not_registered' });
  const agreed = await agree(owner, '0', '0');
  // Both agreements and the registration fall on one day. The minute puts the first agreement
  // plainly before the registration, so that the time can tell them apart.
  server.pass({ minutes: 1 });
  await register(owner, { STD: '18', SVC: '16' });
  // Written with zero tax after the rates were there, so the zero is taken as meant: this piece
  // stays at 100.00 while the earlier one comes to 118.00.
  const untaxed = await agree(owner, '0', '0');

  expect([await agreed.invoicePiece(), await untaxed.invoicePiece()]).toEqual(['118.00', '100.00']);
  expect([await agreed.invoiceOffer(), await agreed.invoiceCare()]).toEqual(['18.00', '16.00']);
  expect([await untaxed.invoiceOffer(), await untaxed.invoiceCare()]).toEqual(['0.00', '0.00']);
});
