/*
 * Checks what customers owe and how they are reminded of it, from the server's answers through to
 * the readers that the pages use. The first two tests build up debts, payments and advances and
 * follow each sum into the collections report, the ageing and the accounts, which have to agree.
 * The third follows papers through posting, payment and reversal to see which a message still
 * names. The last sends reminders twice, as after a lost answer, and expects no doubles.
 */
import { randomUUID } from 'node:crypto';
import { expect } from 'vitest';
import { type ReminderDraft, reminderContract } from '../../public/services/messages/reminder-contract.ts';
import { readCollectionReport } from '../../public/services/parties/collection-report.ts';
import { readDueSums } from '../../public/services/parties/due-sums.ts';
import { partyContext } from '../../public/services/parties/party-context.ts';
import { type Answer, test } from './harness.ts';
import { balances } from './proved.ts';

const day = '2026-03-10';

test('who owes what agrees with the books, by the day on which it is due', async ({ server }) => {
  const owner = await server.signUp();
  const { id: product_id } = await owner.post('/products', { name: 'Rice', opening_qty: '100', purchase_price: '5' });
  // Each sale is one piece at the given price, so the price is the whole debt. Without a due_date
  // it counts under no_due_date.
  const sell = (customer_id: string, unit_price: string, due_date?: string) =>
    owner.post('/sales', { customer_id, due_date, items: [{ product_id, qty: '1', unit_price }] });
  const add = async (name: string, opening_balance?: string): Promise<string> =>
    (await owner.post('/customers', { name, opening_balance })).id;

  const [ayesha, bilal, chand, dawood] = [
    await add('Ayesha', '12.50'),
    await add('Bilal'),
    await add('Chand', '7'),
    await add('Dawood'),
  ];
  const late = await sell(ayesha, '100', '2026-03-09');
  await sell(ayesha, '20.25', day);
  await sell(ayesha, '30', '2026-03-11');
  await sell(ayesha, '40');
  // The payment is allocated to the late sale, so 100 - 60 leaves 40 of it overdue and the other
  // sales stay whole.
  await owner.post('/payments', {
    party_id: ayesha,
    amount: '60',
    allocations: [{ kind: 'sale', document_id: late.id, amount: '60' }],
  });
  // Paid on account before anything was bought, so nothing is late.
  await owner.post('/payments', { party_id: bilal, amount: '75' });
  // The 75 on account covers the 50 and then 25 of the 35. The remaining 10 belongs to the sale
  // due on 2 March, which is why that is Bilal's oldest date and not the first.
  await sell(bilal, '50', '2026-03-01');
  await sell(bilal, '35', '2026-03-02');
  await owner.post('/payments', { party_id: dawood, amount: '3', accounting_treatment: 'advance' });

  const report = await owner.get('/reports/collections');
  const own = (path: string) => owner.get(path);
  // Undated is Ayesha's 40 without a date and her opening 12.50, plus Chand's 7. Dawood's advance
  // of 3 isn't taken off here, whereas unclassified in the report does count it: 12.50 + 7 - 3 =
  // 16.50.
  const sums = {
    overdue: { parties: 2, amount: '50.00' },
    due_today: { parties: 1, amount: '20.25' },
    undated: { parties: 2, amount: '59.50' },
  };
  expect(await readDueSums(own, 'PKR', false)).toEqual(sums);
  // This reader gets the full report whatever path it asks for, and has to reach the same sums
  // from it.
  expect(await readDueSums(async () => report, 'PKR', false)).toEqual(sums);
  // The parts add up to the total: 50 + 20.25 + 30 + 40 + 16.50 = 156.75, and so do the four
  // balances. Ayesha's row tells 130.25, which is her balance of 142.75 without the opening 12.50.
  expect(report).toMatchObject({
    as_of: day,
    total_receivable: '156.75',
    overdue: '50.00',
    due_today: '20.25',
    upcoming: '30.00',
    no_due_date: '40.00',
    unclassified: '16.50',
    party_balances: [
      { id: ayesha, balance: '142.75' },
      { id: bilal, balance: '10.00' },
      { id: chand, balance: '7.00' },
      { id: dawood, balance: '-3.00' },
    ],
    rows: [
      {
        customer_id: ayesha,
        total: '130.25',
        overdue: '40.00',
        oldest_due_date: '2026-03-09',
        newest_due_date: '2026-03-11',
      },
      { customer_id: bilal, total: '10.00', overdue: '10.00', oldest_due_date: '2026-03-02' },
    ],
  });
  // The advance stands in an account of its own, so 159.75 - 3.00 gives the 156.75 of the report.
  expect(await balances(owner, '1100', '2170')).toEqual(['159.75', '-3.00']);
  // Chand and Dawood have a balance but no open sale, so neither has a row.
  expect(readCollectionReport(report, 'PKR', false).rows.map(({ id }) => id)).toEqual([ayesha, bilal]);

  // A post-dated cheque is told, as the accounts don't count it yet.
  const cheque = { party_id: ayesha, direction: 'receipt', amount: '100', payment_date: '2026-03-16' };
  // The cheque is dated six days ahead. The total already falls by it, from 156.75 to 56.75, and
  // dated_ahead carries the -100.00 by which the report and the accounts now differ.
  await owner.post('/payments', cheque);
  const ahead = { total_receivable: '56.75', dated_ahead: '-100.00' };
  expect(await owner.get('/reports/collections')).toMatchObject(ahead);
});

test('what was paid ahead settles the oldest debt first, as the ageing has it, wherever the opening balance stands', async ({
  server,
}) => {
  const owner = await server.signUp();
  const { id: product_id } = await owner.post('/products', {
    name: 'Rice',
    purchase_price: '5',
    opening_qty: '100',
    opening_date: '2026-01-01',
  });
  const { id: customer_id } = await owner.post('/customers', { name: 'Ayesha', opening_balance: '12.50' });
  // Each sale is due on its own day. On 10 March the January one is 49 days old and falls under
  // days_30_60, while the other is due today and isn't overdue.
  for (const sale_date of ['2026-01-20', day]) {
    const items = [{ product_id, qty: '1', unit_price: '100' }];
    await owner.post('/sales', { customer_id, sale_date, due_date: sale_date, items });
  }
  const figures = async () => {
    const { overdue, unclassified } = await owner.get('/reports/collections');
    const [{ days_30_60, total }] = (await owner.get('/reports/customer-aging')).rows;
    return [overdue, days_30_60, unclassified, total];
  };
  const advance = { party_id: customer_id, accounting_treatment: 'advance' };
  await owner.post('/payments', { ...advance, amount: '55' });
  // The 55 goes to the January sale and leaves 45 of it. The opening balance is untouched, and the
  // total is 212.50 - 55.
  expect(await figures()).toEqual(['45.00', '45.00', '12.50', '157.50']);
  await owner.post('/payments', { ...advance, amount: '50' });
  // Of 105 in advances, 100 settles the January sale. The last 5 lowers the opening balance from
  // 12.50 to 7.50 before today's sale is touched.
  expect(await figures()).toEqual(['0.00', '0.00', '7.50', '107.50']);
});

test('a message names what is open on the papers that the customer has', async ({ server }) => {
  const owner = await server.signUp();
  const accounts: Answer[] = await owner.get('/accounts');
  const account_id = accounts.find(({ code }) => code === '4900')?.id;
  const { id: party_id } = await owner.post('/customers', { name: 'Ayesha', phone: '+92 300 1234567' });
  const write = (due: string) => {
    const items = [{ description: 'Repair', quantity: '1', unit_price: due, account_id }];
    return owner.post('/invoices', { party_id, issue_date: day, items });
  };
  // The fourth invoice gets no name because nothing more happens to it: it is never posted, so it
  // must not be mentioned to the customer either.
  const [open, paid, taken] = [await write('10'), await write('20'), await write('30'), await write('40')];
  for (const { id } of [open, paid, taken]) await owner.post(`/invoices/${id}/post`);
  await owner.post(`/invoices/${paid.id}/payment`, { amount: '20' });
  await owner.post(`/invoices/${taken.id}/reverse`, { reason: 'Wrong price' });
  const invoices = await owner.get(`/invoices?partyId=${party_id}`);
  // The paid one, the reversed one and the unposted one drop out, which leaves a single number.
  expect(partyContext.references(invoices, party_id, 'invoice')).toEqual([open.invoice_number]);

  const { id: product_id } = await owner.post('/products', { name: 'Rice', opening_qty: '9', purchase_price: '5' });
  const sale = await owner.post('/sales', {
    customer_id: party_id,
    items: [{ product_id, qty: '1', unit_price: '9' }],
  });
  const sales = await owner.get(`/customers/${party_id}/sales?page=1`);
  expect(partyContext.references(sales, party_id, 'sale')).toEqual([sale.invoice_no]);
  const chat = `/whatsapp/customer/invoice/${sale.id}`;
  expect(await owner.get(chat)).toEqual({ url: 'https://wa.me/923001234567', recipient: '923001234567' });
  await owner.put(`/customers/${party_id}`, { name: 'Ayesha', phone: '0300 1234567' });
  // Without a country code the number can't be dialled from WhatsApp, so the link opens with no
  // recipient rather than a wrong one.
  expect(await owner.get(chat)).toEqual({ url: 'https://wa.me/', recipient: null });
});

test('reminders are kept as they were reviewed, once, and the next one stands first', async ({ server }) => {
  const owner = await server.signUp();
  const { id: party_id } = await owner.post('/customers', { name: 'Ayesha' });
  // Every draft gets a fresh id, and what is given in more wins over the fields before it.
  const draft = (hour: string, more: object = {}): ReminderDraft => ({
    id: randomUUID(),
    party_id,
    channel: 'whatsapp',
    template: 'Hello Ayesha \n',
    amount: '150',
    scheduled_at: `2026-03-11T${hour}:00:00.000Z`,
    ...more,
  });
  // 14:00 at +05:00 is 09:00 UTC, so this one comes six hours before the late one.
  const [late, early] = [draft('15'), draft('09', { scheduled_at: '2026-03-11T14:00:00+05:00' })];
  const first = draft('08');
  // The second round sends the same ids with the same content and has to be confirmed just like
  // the first.
  for (const _ of ['sent', 'sent again']) {
    const { rows } = await owner.post('/reminders/bulk', { items: [late, early] });
    reminderContract.confirmBatch({ rows }, [late, early], 'PKR');
    reminderContract.confirm(await owner.post('/reminders', first), first, 'PKR', 'scheduled');
  }
  // A known id with another amount is a conflict and not a repeat, so it is refused instead of
  // overwriting what was reviewed.
  await expect(owner.post('/reminders', { ...first, amount: '151' })).rejects.toMatchObject({ status: 409 });
  await expect(owner.post('/reminders', draft('08', { amount: '0' }))).rejects.toMatchObject({ status: 422 });

  for (const _ of ['sent', 'sent again']) {
    const cancelled = await owner.post(`/reminders/${first.id}/cancel`, {});
    reminderContract.confirm(cancelled, first, 'PKR', 'cancelled');
  }
  const queue = reminderContract.queue(await owner.get('/reminders?limit=100'), 'PKR');
  // The cancelled reminder has the earliest hour and still stands last, behind those that are yet
  // to be sent. Three ids after all the repeats show that none was stored twice.
  expect(queue.map(({ id }) => id)).toEqual([early.id, late.id, first.id]);
});
