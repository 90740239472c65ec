/*
 * Follows VAT quarters past their review: money that bounces, documents taken back and entries
 * made late must count in a later quarter, while the reviewed one stays as it was. The tests share
 * one rhythm: post and review, move the clock beyond the quarter, sign it, change something, and
 * look at the next working. Where a change upsets an earlier VAT adjustment, the working lists an
 * exception with the amount required, and a further adjustment clears it. The order matters, as a
 * change made before the signing would simply belong to that quarter.
 */
import { randomUUID } from 'node:crypto';
import { expect } from 'vitest';
import { type TestServer, test } from './harness.ts';
import { proved } from './proved.ts';
import { boxesOf, openBusiness, PROOF, QUARTER, record } from './uk-vat-business.ts';

/** What comes to light after a VAT quarter was reviewed. */

const YEAR_END = { from: '2025-10-01', to: '2025-12-31' };
/**
 * QUARTER, April to June, lies between this one and SUMMER. A business opens on 5 July 2026, so
 * SUMMER has just begun when a test starts.
 */
const WINTER = { from: '2026-01-01', to: '2026-03-31' };
const SUMMER = { from: '2026-07-01', to: '2026-09-30' };
const AUTUMN = { from: '2026-10-01', to: '2026-12-31' };
const NEXT = { from: '2027-01-01', to: '2027-03-31' };

async function openReviewed(server: TestServer, scheme?: object) {
  const business = await openBusiness(server, scheme);
  const { owner, working, journal, explain } = business;
  // A quarter is signed only when it has no exceptions left. The working is fetched again after
  // the review, so that tests compare later answers with one given for a reviewed quarter.
  const sign = async (period: typeof SUMMER) => {
    const { working_digest, exceptions } = await working(period);
    expect(exceptions).toEqual([]);
    const signed = { ...period, working_digest, reviewer: 'Mo', qualification: 'ACA', ...PROOF };
    await record(owner, '/compliance/uk-vat/reviews', signed);
    return working(period);
  };
  // Logs in again after the jump; the same client then serves all the helpers.
  const wait = async (days: number) => {
    server.pass({ days });
    await owner.post('/auth/login', owner);
  };
  /** A journal that moves VAT between its account and a cost, with its evidence. */
  const adjust = async (day: string, policy: string, debited: string, credited: string, amount: string, about = {}) =>
    explain(
      await journal(day, [
        [debited, amount, '0'],
        [credited, '0', amount],
      ]),
      'adjustment',
      policy,
      about,
    );
  return { ...business, sign, wait, adjust };
}

test('relief for a bad debt follows money that bounces and an invoice that is taken back, and no reviewed quarter changes', async ({
  server,
}) => {
  const { owner, post, review, working, sign, wait, adjust, idOf } = await openReviewed(server);
  // 500 and VAT of 100, due on 31 December: relief from 30 June on.
  const sold = await post('invoices', '2025-12-01', [['500', '20']], '2025-12-31');
  const { id } = await review(sold.entry, ['standard_20']);
  // Ties each relief and repayment to the sale's entry and to the evidence reviewed for it.
  const about = { original_entry_id: sold.entry, original_evidence_id: id };
  // The id is chosen here because the payment is reversed by it later.
  const payment = { id: randomUUID(), payment_date: '2026-03-10', amount: '200', cash_account_id: idOf('1010') };
  await owner.post(`/invoices/${sold.id}/payment`, { ...payment, reference: null });
  for (const period of [YEAR_END, WINTER]) await sign(period);
  // Of 600, 400 are unpaid: 66.67 of the VAT.
  await adjust('2026-07-01', 'bad_debt_relief', '1300', '6500', '66.67', about);
  // From 5 July this leads to 2 December, when SUMMER is over and AUTUMN is running.
  await wait(150);
  const summer = await sign(SUMMER);
  expect(boxesOf(summer).slice(0, 5)).toEqual([0, 0, 0, 66.67, 66.67]);

  // On 2 December the bank takes the 200 back: 33.33 more are unpaid.
  await owner.post(`/payments/${payment.id}/reverse`, {});
  // The bounced payment allows more relief but doesn't demand it, so there is no exception.
  expect((await working(AUTUMN)).exceptions).toEqual([]);
  const more = (amount: string) => adjust('2026-12-02', 'bad_debt_relief', '1300', '6500', amount, about);
  await more('33.33');
  expect(boxesOf(await working(AUTUMN))[3]).toBe(33.33);

  // The invoice was wrong altogether. Its VAT comes back by the reversal, so that which came back by the relief is owed again.
  const reversal = randomUUID();
  // 66.67 and 33.33 of relief make the 100.00 that is now required back, although the first part
  // was claimed in a quarter already reviewed.
  await owner.post(`/invoices/${sold.id}/reverse`, { id: reversal });
  await review(reversal, ['standard_20'], { tax_point: '2026-12-02' });
  const open = await working(AUTUMN);
  expect(boxesOf(open)[0]).toBe(-100);
  expect(open.exceptions).toMatchObject([
    { code: 'UK_VAT_BAD_DEBT_REPAYMENT_REQUIRED', required_minor: '10000', posted_minor: '0' },
  ]);
  await expect(more('100')).rejects.toMatchObject({ code: 'UK_VAT_DEBT_TAKEN_BACK' });
  // `adjust` posts its journal before it explains it, so the refused relief left one in the books.
  // It is the newest manual entry, and reversing it keeps it from standing there without evidence.
  const [wrong] = await owner.get('/journal?source_type=manual&limit=1');
  await owner.post(`/journal/${wrong.id}/reverse`, {});
  await adjust('2026-12-02', 'bad_debt_relief_repayment', '6500', '2100', '100', about);
  const settled = await working(AUTUMN);
  // In box 1 the reversal's -100 and the repayment's 100 cancel out; box 4 keeps the 33.33 claimed
  // in this quarter.
  expect([boxesOf(settled).slice(0, 5), settled.exceptions]).toEqual([[0, 0, 0, 33.33, 33.33], []]);
  expect(await working(SUMMER)).toEqual(summer);
});

test('VAT of an unpaid bill that was repaid is claimed again when the bill is taken back', async ({ server }) => {
  const { owner, post, review, working, sign, adjust, wait } = await openReviewed(server);
  const bought = await post('bills', '2025-12-01', [['500', '20']], '2025-12-31');
  const { id } = await review(bought.entry, ['standard_20']);
  const about = { original_entry_id: bought.entry, original_evidence_id: id };
  await sign(YEAR_END);
  // Nothing was paid on the bill, so the whole VAT of 100 goes back, as a negative amount in box
  // 4.
  await adjust('2026-07-01', 'unpaid_supplier_repayment', '6900', '1300', '100', about);
  await wait(150);
  expect(boxesOf(await sign(SUMMER))[3]).toBe(-100);
  const reversal = randomUUID();
  await owner.post(`/bills/${bought.id}/reverse`, { id: reversal });
  await review(reversal, ['standard_20'], { tax_point: '2026-12-02' });
  expect((await working(AUTUMN)).exceptions).toMatchObject([
    { code: 'UK_VAT_UNPAID_SUPPLIER_RECLAIM_REQUIRED', required_minor: '10000' },
  ]);
  // The reversed bill takes 100 out of box 4 once more. Without this claim the same VAT would have
  // been given up twice; with it the box comes to 0.
  await adjust('2026-12-02', 'unpaid_supplier_reclaim', '1300', '6900', '100', about);
  const settled = await working(AUTUMN);
  expect([boxesOf(settled)[3], settled.exceptions]).toEqual([0, []]);
});

test('what is entered for a reviewed quarter counts in the next one, once', async ({ server }) => {
  const { post, review, working, sign, wait } = await openReviewed(server);
  const known = await post('invoices', '2026-07-02', [['1000', '20']]);
  await review(known.entry, ['standard_20']);
  // It is now 13 October, so SUMMER can be signed and whatever is dated in it from here on is
  // late.
  await wait(100);
  const summer = await sign(SUMMER);
  expect(boxesOf(summer).slice(0, 6)).toEqual([200, 0, 200, 0, 200, 1000]);

  const late = await post('bills', '2026-09-20', [['100', '20']]);
  // The late bill keeps its accounting date in September but is asked for in the autumn's working.
  expect((await working(AUTUMN)).exceptions).toMatchObject([
    { code: 'UK_VAT_SOURCE_EVIDENCE_REQUIRED', accounting_date: '2026-09-20', entry_id: late.entry },
  ]);
  await review(late.entry, ['standard_20']);
  // The invoice turns out to have been supplied in October.
  await review(known.entry, ['standard_20'], { tax_point: '2026-10-01' });
  const autumn = await working(AUTUMN);
  // The sale moves from the quarter before into this one, and so leaves nothing.
  expect([boxesOf(autumn), autumn.exceptions]).toEqual([[0, 0, 0, 20, 20, 0, 100, 0, 0], []]);
  expect(await working(SUMMER)).toEqual(summer);
  await wait(90);
  await sign(AUTUMN);
  // The September bill was counted in AUTUMN and must not turn up again here.
  expect(boxesOf(await working(NEXT))).toEqual(Array(9).fill(0));
  // Two reviewed quarters have passed since this bill's date, and it still lands in the first open
  // one: 10 in boxes 4 and 5, 50 in box 7.
  const later = await post('bills', '2026-09-21', [['50', '20']]);
  await review(later.entry, ['standard_20']);
  expect(boxesOf(await working(NEXT)).slice(3, 7)).toEqual([10, 10, 0, 50]);
});

test.for(['were never paid', 'were given up by the oldest debts first'])(
  'relief for goods that %s goes back with the goods that come back',
  async (what, { server }) => {
    const { owner, review, working, wait, adjust, goods, customer, idOf } = await openReviewed(server);
    // 10 lamps at 20, with VAT of 40, sold on 20 March.
    const items = [{ product_id: goods, qty: '10', unit_price: '20', tax_percent: '20', tax_code: 'STD' }];
    const terms = { customer_id: customer, sale_date: '2026-03-20', items, tax_rate_percent: '20' };
    const { id: sale_id } = await owner.post('/sales', terms);
    const [{ id: entry }] = await owner.get('/journal?source_type=sale&limit=1');
    const { id } = await review(entry, ['standard_20'], { supply_nature: 'goods' });
    const about = { original_entry_id: entry, original_evidence_id: id };
    await wait(150);
    if (what !== 'were never paid') {
      // The write-off names the customer and not the sale. 240 is all that is owed: 200 and its
      // VAT of 40.
      await owner.post(`/customers/${customer}/write-off`, { amount: '240', date: '2026-09-30', reason: 'Gone away' });
    }
    await adjust('2026-10-01', 'bad_debt_relief', '1300', '6500', '40', about);
    expect((await working(AUTUMN)).exceptions).toEqual([]);
    const { lines } = await owner.get(`/compliance/uk-vat/sales/${sale_id}/return-context`);
    // Half of the lamps come back, and with them 20 of the VAT on which relief was taken.
    await proved(owner, '/compliance/uk-vat/returns', {
      id: randomUUID(),
      document: {
        id: randomUUID(),
        sale_id,
        return_date: '2026-11-01',
        items: [{ original_line_id: lines[0].original_line_id, quantity: '5' }],
      },
      data: { tax_point: '2026-11-01', reason: 'Too dark', ...PROOF },
    });
    expect((await working(AUTUMN)).exceptions).toMatchObject([
      { code: 'UK_VAT_BAD_DEBT_REPAYMENT_REQUIRED', required_minor: '2000' },
    ]);
    await adjust('2026-11-01', 'bad_debt_relief_repayment', '6500', '2100', '20', about);
    const settled = await working(AUTUMN);
    // The return's -20 and the repayment's 20 leave box 1 at 0, while the relief of 40 stays in
    // box 4.
    expect([settled.exceptions, boxesOf(settled)[0], boxesOf(settled)[3]]).toEqual([[], 0, 40]);
    // Half of the rest is paid after all.
    const payment = {
      id: randomUUID(),
      party_id: customer,
      direction: 'receipt',
      payment_date: '2026-11-20',
      amount: '60',
    };
    // After the return 120 is left, with VAT of 20 in it. Paying 60 makes 10 of that due, and
    // since the required amount is a running total, it rises from 20 to 30 with 20 already posted.
    await owner.post('/payments', { ...payment, cash_account_id: idOf('1010') });
    expect((await working(AUTUMN)).exceptions).toMatchObject([
      { code: 'UK_VAT_BAD_DEBT_REPAYMENT_REQUIRED', required_minor: '3000', posted_minor: '2000' },
    ]);
  },
);

test('under cash accounting money that is entered late for a reviewed quarter counts in the next one', async ({
  server,
}) => {
  const { owner, post, review, working, sign, idOf } = await openReviewed(server, {
    scheme: 'cash',
    expected_taxable_turnover_minor: '9000000',
  });
  const sold = await post('invoices', '2026-05-10', [['1000', '20']]);
  await review(sold.entry, ['standard_20']);
  const pay = async (payment_date: string, amount: string) => {
    const id = randomUUID();
    const terms = { id, payment_date, amount, cash_account_id: idOf('1010'), reference: null };
    await owner.post(`/invoices/${sold.id}/payment`, terms);
    return id;
  };
  // VAT follows the money: 300 of 1,200 is a quarter, so 50 of the 200 is due.
  const first = await pay('2026-06-10', '300');
  const spring = await sign(QUARTER);
  expect(boxesOf(spring)[0]).toBe(50);
  // Dated in June but entered after the signing, so half of the VAT, 100, goes to SUMMER.
  await pay('2026-06-25', '600');
  expect(boxesOf(await working(SUMMER))[0]).toBe(100);
  // The first payment bounces.
  await owner.post(`/payments/${first}/reverse`, {});
  const summer = await working(SUMMER);
  // The bounced 300 takes back its 50 here, in the open quarter, and not where it was first
  // counted.
  expect([summer.exceptions, boxesOf(summer)[0]]).toEqual([[], 50]);
  expect(await working()).toEqual(spring);
});

test('what HMRC pays back for a quarter below zero is explained, and VAT on the first stock is claimed', async ({
  server,
}) => {
  const { owner, post, review, journal, explain, adjust, working, sign, wait } = await openReviewed(server);
  const { id, entry } = await post('invoices', '2026-05-10', [['500', '20']]);
  await review(entry, ['standard_20']);
  await sign(QUARTER);
  await wait(100);
  // The invoice was wrong: the autumn has 100 less than nothing.
  const reversal = randomUUID();
  await owner.post(`/invoices/${id}/reverse`, { id: reversal });
  await review(reversal, ['standard_20'], { tax_point: '2026-10-13' });
  await wait(100);
  // Box 5 shows the difference without its sign, so -100 in box 3 becomes 100.
  expect(boxesOf(await sign(AUTUMN)).slice(0, 5)).toEqual([-100, 0, -100, 0, 100]);

  const paid = (amount: string) =>
    journal('2027-01-15', [
      ['1010', amount, '0'],
      ['2100', '0', amount],
    ]);
  // One penny more than the 100 that the signed autumn gives back, and the explanation is refused.
  // The journal itself was posted, so it is reversed before the right one is entered.
  const tooMuch = await paid('100.01');
  await expect(explain(tooMuch, 'exclusion', 'settlement_of_vat_return')).rejects.toMatchObject({ status: 422 });
  await owner.post(`/journal/${tooMuch}/reverse`, {});
  await explain(await paid('100'), 'exclusion', 'settlement_of_vat_return');
  await adjust('2027-01-15', 'stock_at_registration', '1300', '5000', '40');
  const next = await working(NEXT);
  // The repayment from HMRC is an exclusion and stays out of the boxes; only the 40 on the first
  // stock is claimed.
  expect([boxesOf(next).slice(0, 5), next.exceptions]).toEqual([[0, 0, 0, 40, 40], []]);
});
