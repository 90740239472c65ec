/*
 * Runs a small shop against a test server and checks that its reports agree with each other on
 * sales, receipts, returns and debts. Each test signs up a new owner and lets `openShop` fill the
 * book with two products, a customer and a supplier. It then posts sales, payments, returns or
 * invoices and reads the reports after them. An expected figure rests on what was posted before
 * it, so a step that is moved or added changes the figures that follow. The server's clock is
 * moved with `pass`, and `dayOf` turns it into the shop's calendar day.
 */
import { expect } from 'vitest';
import { safeHtml } from '../../public/core/markup.ts';
import { briefingMarkup } from '../../public/modules/offline-app/dashboard/briefing-markup.ts';
import { readDoubleRecordings } from '../../public/services/parties/double-recordings.ts';
import { type Answer, type Client, test } from './harness.ts';

/**
 * The day is that of Karachi, five hours ahead of UTC: at 20:00 UTC on 1 January it is already 2
 * January in the shop. The `en-CA` locale writes it as year-month-day, the form in which the
 * requests take it.
 */
const dayOf = ({ now }: { now(): Date }) => now().toLocaleDateString('en-CA', { timeZone: 'Asia/Karachi' });

/**
 * Keyed by id, the facts can be compared as a whole: one too many or one missing fails, while
 * their order does not matter.
 */
const factsOf = ({ facts }: Answer) => Object.fromEntries(facts.map(({ id, value }: Answer) => [id, value]));

async function openShop(owner: Client) {
  const rice = await owner.post('/products', { name: 'Rice', opening_qty: '90', purchase_price: '5', min_stock: '85' });
  const oil = await owner.post('/products', { name: 'Oil', opening_qty: '90', purchase_price: '5' });
  const { id: ayesha } = await owner.post('/customers', { name: 'Ayesha' });
  const { id: karim } = await owner.post('/suppliers', { name: 'Karim Mills' });
  return { rice: rice.id, oil: oil.id, ayesha, karim };
}

test('the briefing tells a day to the last paisa, and all money that came in is accounted for', async ({ server }) => {
  const owner = await server.signUp();
  const { rice, oil, ayesha, karim } = await openShop(owner);
  const sell = (product_id: string, unit_price: string, more: object) =>
    owner.post('/sales', { items: [{ product_id, qty: '1', unit_price }], ...more });
  const pay = (amount: string, allocations: object[] = []) =>
    owner.post('/payments', { party_id: ayesha, amount, allocations });

  // Sold a day before the reported one, so its 50 is not part of `credit_sales`, and the payment
  // for it on the next day counts under `receipts_older_balances`.
  const old = await sell(rice, '50', { customer_id: ayesha, due_date: dayOf(server) });
  server.pass({ days: 1 });
  const day = dayOf(server);
  await sell(rice, '420.10', { amount_received: '420.10' });
  const back = await sell(oil, '30', { amount_received: '30' });
  const credit = await sell(oil, '200', { customer_id: ayesha });
  // Of the 200 sold on credit today, 80 is paid on the same day, which leaves 120 for
  // `credit_unpaid_at_close`.
  await pay('80', [{ kind: 'sale', document_id: credit.id, amount: '80' }]);
  await pay('50', [{ kind: 'sale', document_id: old.id, amount: '50' }]);
  // This payment names no document, so it can settle neither today's credit nor an older balance
  // and is told as `receipts_on_account`.
  await owner.post('/payments', { party_id: ayesha, amount: '7.25', accounting_treatment: 'advance' });
  await owner.post('/returns', {
    sale_id: back.id,
    return_date: day,
    reason: 'Broken',
    items: [{ product_id: oil, qty: '1' }],
  });
  // Sale and payment are both reversed on the same day, so the 999 may show up in none of the
  // facts below.
  const mistake = await sell(rice, '999', { amount_received: '999' });
  await owner.post(`/sales/${mistake.id}/reverse`, { reason: 'Wrong price', with_payments: true });
  await owner.post('/purchases', {
    supplier_id: karim,
    due_date: day,
    items: [{ product_id: rice, qty: '1', unit_cost: '9' }],
  });

  const today = await owner.get(`/reports/daily-briefing?lang=en&date=${day}`);
  // The facts must add up in two ways. Sales: 450.10 at the counter + 200.00 on credit - 30.00
  // returned = 620.10. Money: 450.10 at the counter + 80 for today's credit + 50.00 for older
  // balances + 7.25 on account = 587.35. The return lowers the net sales, but not `counter_sales`
  // or `money_received`.
  expect(factsOf(today)).toEqual({
    net_sales: '620.10',
    money_received: '587.35',
    counter_sales: '450.10',
    credit_sales: '200.00',
    credit_unpaid_at_close: '120.00',
    receipts_older_balances: '50.00',
    receipts_on_account: '7.25',
    returns: '30.00',
  });
  // Rice leads with 420.10, because 30 of the 230 sold of Oil came back and leaves it at 200.
  expect(today.period.top_items[0]).toEqual({ name: 'Rice', net_value: '420.10' });

  // The same figures as in the reports.
  const { revenue } = await owner.get(`/reports/ledger-summary?from=${day}&to=${day}`);
  expect(factsOf(today).net_sales).toBe(revenue);
  const { total_receivable: total, overdue } = await owner.get('/reports/collections');
  expect(today.snapshot.receivables).toMatchObject({ total, overdue });
  const { due_today } = await owner.get('/reports/supplier-collections');
  expect(today.snapshot.payables.due_today).toBe(due_today);
  // The list must hold exactly this one entry, as the purchase from Karim Mills is the only one
  // made, and what remains of it is all that is due today.
  expect(today.snapshot.pending_payments).toMatchObject([{ party: 'Karim Mills', dueDate: day, remaining: due_today }]);
  expect(today.snapshot.low_stock_count).toBe((await owner.get('/reports/lowstock')).length);

  // Who may not open the stock reads of it, and finds no button that refuses them.
  const shownTo = (stock: boolean) =>
    briefingMarkup(
      {
        dailyDate: (date) => safeHtml(String(date)),
        time: String,
        pageOfLowStock: () => 'lowstock',
        // Both `stock` and `lowstock` end in "stock", so one flag takes away both pages that the
        // briefing links to. The text about low stock has to stay when its button goes.
        findsPage: (page) => stock || !page.endsWith('stock'),
        merchantHasModule: () => true,
      },
      { ...today, facts: new Map(today.facts.map((fact: Answer) => [fact.id, fact])) },
    ).join('');
  expect(shownTo(true).match(/data-go="(low)?stock"/g)).toHaveLength(2);
  expect(shownTo(false)).not.toMatch(/data-go="(low)?stock"/);
  expect(shownTo(false)).toContain('Items below reorder level');

  // Without a day it tells of the last one that is over.
  server.pass({ days: 1 });
  // The clock now stands on the day after `day`, so the default is `day` itself. Its facts must
  // equal those read while it was still running; only the language and the snapshot date differ.
  const next = await owner.get('/reports/daily-briefing?lang=ur&refresh=1');
  expect(next).toMatchObject({ reporting_date: day, language: 'ur', snapshot_date: dayOf(server) });
  expect(factsOf(next)).toEqual(factsOf(today));
  expect(next.narration.sentences[0].text).toContain('620.10');

  // Nothing was posted on the day that has just begun, so it has a status of its own and no
  // sentences, rather than a story made of zeros.
  const quiet = await owner.get(`/reports/daily-briefing?lang=en&date=${dayOf(server)}`);
  expect(quiet).toMatchObject({ period_status: 'no_activity', narration: { sentences: [] } });
  server.pass({ days: -1 });
  await expect(owner.get(`/reports/daily-briefing?date=2099-01-01`)).rejects.toMatchObject({ code: 'FUTURE_DAY' });
});

test('a debt that stands as a sale and as an invoice is pointed out, until both are settled', async ({ server }) => {
  const owner = await server.signUp();
  const { rice, ayesha } = await openShop(owner);
  const account_id = (await owner.get('/accounts')).find(({ code }: Answer) => code === '4900')?.id;
  // Creates an invoice of one line and then posts it. The answer to the posting is returned, since
  // that is where the warnings and the invoice number are read.
  const invoice = async (unit_price: string) => {
    const items = [{ description: 'Rice', quantity: '1', unit_price, account_id }];
    const { id } = await owner.post('/invoices', { party_id: ayesha, issue_date: dayOf(server), items });
    return owner.post(`/invoices/${id}/post`);
  };
  const items = [{ product_id: rice, qty: '1', unit_price: '420' }];
  const sale = await owner.post('/sales', { customer_id: ayesha, items });
  // The sale has to stand before this, as the warning names its number. Customer and total (420)
  // are the same in both; the next invoice, for 421, differs by one rupee and gets neither a
  // warning nor a place in the pairs.
  const twice = await invoice('420');
  expect(twice.warnings).toMatchObject([{ matches: [{ kind: 'sale', number: sale.invoice_no }] }]);
  expect((await invoice('421')).warnings).toBeUndefined();
  const pairs = async () => readDoubleRecordings(await owner.get('/reports/ar-ap-families'), 'PKR');
  expect(await pairs()).toEqual([
    {
      isSupplier: false,
      partyId: ayesha,
      partyName: 'Ayesha',
      currency: 'PKR',
      total: '420.00',
      operational: { number: sale.invoice_no, date: dayOf(server) },
      formal: { number: twice.invoice_number, date: dayOf(server) },
    },
  ]);
  // With the invoice reversed, the sale is the only record of the 420 that is left, so there is no
  // pair to point out.
  await owner.post(`/invoices/${twice.id}/reverse`, { reason: 'Recorded twice' });
  expect(await pairs()).toEqual([]);
});

test('goods that are brought back pay what was owed for them, and no money comes of it', async ({ server }) => {
  const owner = await server.signUp();
  const { rice, ayesha } = await openShop(owner);
  const items = [{ product_id: rice, qty: '3', unit_price: '10' }];
  const { id: sale_id } = await owner.post('/sales', { customer_id: ayesha, amount_received: '5', items });
  const today = async () => (await owner.get('/dashboard/today')).today_sales;
  expect(await today()).toMatchObject({ revenue: '30.00', received: '5.00', due: '25.00' });
  // Two of three pieces are worth 20, less than the 25 still owed. The whole 20 therefore comes
  // off the debt: `due` falls to 5.00, and `received` stays at 5.00 because no money is handed
  // back.
  await owner.post('/returns', { sale_id, items: [{ product_id: rice, qty: '2' }] });
  expect(await today()).toMatchObject({ revenue: '10.00', received: '5.00', due: '5.00' });

  // What is billed by invoice was sold, too.
  const accounts: { id: string; code: string }[] = await owner.get('/accounts');
  const account_id = accounts.find(({ code }) => code === '4000')?.id;
  const lines = [{ description: 'Milling', quantity: '1', unit_price: '40', account_id }];
  const { id } = await owner.post('/invoices', { party_id: ayesha, issue_date: dayOf(server), items: lines });
  await owner.post(`/invoices/${id}/post`);
  await owner.post(`/invoices/${id}/payment`, { amount: '15' });
  // The invoice adds 40 to the revenue of 10, its payment adds 15 to the 5 received, and 25 of it
  // joins the 5 still due. Sale and invoice make the count of 2.
  expect(await today()).toMatchObject({ revenue: '50.00', count: 2, received: '20.00', due: '30.00' });
});

test('what sold best adds up to the revenue of the day, whatever comes back or is taken back', async ({ server }) => {
  const owner = await server.signUp();
  const { rice, oil, ayesha } = await openShop(owner);
  const sell = (qty: string, more: object = {}) =>
    owner.post('/sales', { items: [{ product_id: rice, qty, unit_price: '10' }], ...more });
  // Reads the day from the dashboard and from the briefing, and requires the same best sellers in
  // the same order from both. It returns revenue and money received, followed by one entry for
  // each product.
  const today = async () => {
    const { today_sales: sales, top_products: best } = await owner.get('/dashboard/today');
    const { period } = await owner.get(`/reports/daily-briefing?lang=en&date=${dayOf(server)}`);
    const told = best.map(({ product_name: name, revenue }: Answer) => ({ name, net_value: revenue }));
    expect(period.top_items).toEqual(told);
    return [sales.revenue, sales.received, ...best.map((one: Answer) => [one.product_name, one.qty, one.revenue])];
  };
  const bringBack = (sale_id: string, qty: string) =>
    owner.post('/returns', { sale_id, reason: 'Broken', items: [{ product_id: rice, qty }] });

  // The discount is on the whole bill: three times a third of it is more than was paid.
  const walkIn = await sell('3', { discount: '1' });
  expect(await today()).toEqual(['29.00', '29.00', ['Rice', '3', '29.00']]);
  // A third of 29.00 is 9.67 when rounded, and three times that would be 29.01. The returns must
  // share out the 29.00 exactly, so one piece has to count 9.66.
  await bringBack(walkIn.id, '1');
  expect(await today()).toEqual(['19.33', '19.33', ['Rice', '2', '19.33']]);
  const rest = await bringBack(walkIn.id, '2');
  // A product of which nothing is left sold drops out of the list instead of standing there with
  // zero.
  expect(await today()).toEqual(['0.00', '0.00']);
  await owner.post(`/returns/${rest.id}/reverse`, { reason: 'Found intact' });
  expect(await today()).toEqual(['19.33', '19.33', ['Rice', '2', '19.33']]);

  const mistake = await sell('5');
  await owner.post(`/sales/${mistake.id}/reverse`, { reason: 'Wrong customer' });
  const late = await sell('4', { customer_id: ayesha });
  // The reversed sale of 50 leaves no trace. The four pieces on credit add 40 to the revenue,
  // 19.33 + 40 = 59.33, but nothing to the money received.
  expect(await today()).toEqual(['59.33', '19.33', ['Rice', '6', '59.33']]);

  // What comes back of an earlier day is taken off the day on which it does; what is taken back was never sold.
  server.pass({ days: 1 });
  await sell('6');
  await owner.post('/sales', { items: [{ product_id: oil, qty: '1', unit_price: '7' }] });
  await bringBack(walkIn.id, '1');
  await owner.post(`/sales/${late.id}/reverse`, { reason: 'Never fetched' });
  // Rice sold for 60 today, less 9.66 for the piece of yesterday's bill, is 50.34; with 7 for Oil
  // the revenue is 57.34. The reversal of yesterday's credit sale takes nothing off today, and the
  // money received stays at 60 + 7.
  expect(await today()).toEqual(['57.34', '67.00', ['Rice', '5', '50.34'], ['Oil', '1', '7.00']]);
});
