/*
 * Posts wrong bookings to a test server, takes them back by reversing their journal entries, then
 * reads the register, stock, customers or reports to see that they follow the ledger. Each test
 * signs up a business of its own and keeps the id of the entry it made, or finds it by source
 * type. Where one entry builds on another, the later has to be reversed first. The last two tests
 * turn to fiscal periods, whose closing decides which dates an entry may have.
 */
import { expect } from 'vitest';
import { type Answer, test } from './harness.ts';
import { balances, expectAgreement } from './proved.ts';
import { openWorkshop, WIP } from './workshop.ts';

/** The entries that somebody can take back from the journal alone, the latest first. */
const entriesOf = async (owner: { get(path: string): Promise<Answer> }, type: string): Promise<Answer[]> =>
  owner.get(`/journal?source_type=${type}`);

test('a wrong depreciation, disposal or asset is taken back, and register and ledger agree again', async ({
  server,
}) => {
  const owner = await server.signUp({ country_code: 'PK' });
  await owner.post('/modules/enable', { modules: ['advanced-accounting'] });
  const terms = { name: 'Van', purchase_date: '2026-01-01', cost: '1200', useful_life_months: 12 };
  const van = await owner.post('/fixed-assets', terms);
  // Gives status, book value and the number of accounts whose debit and credit differ, so 0 means
  // that no account carries anything. The day lies after every date used in this test, so no entry
  // falls outside the balance.
  const state = async () => {
    const [asset] = (await owner.get('/fixed-assets')).rows;
    const { rows } = await owner.get('/ledger/trial-balance?as_of=2026-12-31');
    return [asset?.status, asset?.book_value, rows.filter(({ debit, credit }: Answer) => debit !== credit).length];
  };
  const { entry_id } = await owner.post(`/fixed-assets/${van.id}/depreciate`, { month: '2026-02-01' });
  // While its depreciation stands the asset cannot be deleted; the same call goes through at the
  // end, once every entry is reversed.
  await expect(owner.delete(`/fixed-assets/${van.id}`)).rejects.toMatchObject({ code: 'ASSET_DEPRECIATED' });
  const sold = await owner.post(`/fixed-assets/${van.id}/dispose`, { disposal_date: '2026-03-05', proceeds: '0' });
  // What was sold was set against its depreciation.
  await expect(owner.post(`/journal/${entry_id}/reverse`, {})).rejects.toMatchObject({ code: 'ASSET_DISPOSED' });
  // The disposal has to go first, since the depreciation is refused as long as it stands.
  await owner.post(`/journal/${sold.entry_id}/reverse`, {});
  // 1200 over 12 months is 100 a month, so one month leaves 1100.00. The count is cut off because
  // that month's entry is still in the ledger.
  expect((await state()).slice(0, 2)).toEqual(['active', '1100.00']);
  await owner.post(`/journal/${entry_id}/reverse`, {});
  expect(await state()).toEqual(['active', '1200.00', 0]);
  await owner.post(`/fixed-assets/${van.id}/depreciate`, { month: '2026-02-01' });
  // The reversed month can be depreciated anew. The latest entry comes first, so this is the
  // second one, not the one already taken back.
  const again = (await entriesOf(owner, 'depreciation'))[0];
  await owner.post(`/journal/${again.id}/reverse`, {});
  await owner.delete(`/fixed-assets/${van.id}`);
  expect((await owner.get('/fixed-assets')).rows).toEqual([]);
});

test('a wrong opening balance is taken back from the journal, and its customer owes nothing', async ({ server }) => {
  const owner = await server.signUp();
  const ayesha = await owner.post('/customers', { name: 'Ayesha', opening_balance: '500' });
  const [opening] = await entriesOf(owner, 'opening_balance');
  const reversal = await owner.post(`/journal/${opening.id}/reverse`, {});
  // The reversal reaches the customer's own record too: the 500 is gone there, not just in the
  // ledger.
  expect((await owner.get('/customers'))[0]).toMatchObject({ id: ayesha.id, opening_balance: '0.00' });
  await expect(owner.post(`/journal/${reversal.id}/reverse`, {})).rejects.toMatchObject({ code: 'IS_REVERSAL' });
  await owner.post('/products', { name: 'Rice', opening_qty: '9', purchase_price: '5' });
  // Opening stock shares its source type with the customer's balance. The product was added later,
  // so the first row is the entry for its stock.
  const [stock] = await entriesOf(owner, 'opening_balance');
  await expect(owner.post(`/journal/${stock.id}/reverse`, {})).rejects.toMatchObject({ code: 'OPENING_STOCK' });
});

test('figures of the year so far that were brought in wrongly and taken back were never earned nor spent', async ({
  server,
}) => {
  const owner = await server.signUp();
  // Both sides come to 1000: 700 + 300 against 900 + 100.
  const lines = [
    { account_code: '1010', debit: '700' },
    { account_code: '6100', debit: '300' },
    { account_code: '4000', credit: '900' },
    { account_code: '3900', credit: '100' },
  ];
  const bringIn = () => owner.post('/opening-balances', { entry_date: '2026-02-15', lines });
  // The first round is taken back while the year is still open, the second only after February,
  // the month of the entry, has been closed.
  await owner.post(`/journal/${(await bringIn()).id}/reverse`, {});
  const { id } = await bringIn();
  const [year] = await owner.get('/fiscal-periods');
  await owner.post(`/fiscal-periods/${year.id}/months`, {});
  const february = (await owner.get('/fiscal-periods')).find((one: Answer) => one.startDate === '2026-02-01');
  await owner.post(`/fiscal-periods/${february.id}/close`, {});
  await owner.post(`/journal/${id}/reverse`, {});
  // Each span is asked for alone, because a reversal in another month could cancel out over the
  // year and still leave 900 earned in one month and minus 900 in the next.
  for (const days of ['', '?from=2026-02-01&to=2026-02-28', '?from=2026-03-01&to=2026-03-31']) {
    expect(await owner.get(`/ledger/pl${days}`), days).toMatchObject({ income_total: '0.00', expense: '0.00' });
  }
  expect(await owner.get('/ledger/balance-sheet')).toMatchObject({ totals: { A: '0.00', LE: '0.00', net: '0.00' } });
});

test('a wrong cost is taken off its production order, which can be closed short or cancelled', async ({ server }) => {
  const owner = await server.signUp({ currency: 'PKR' });
  const shop = await openWorkshop(owner);
  // Creates an order for four chairs and releases it, since costs are booked on released orders
  // here. Gives back the path that later calls build on.
  const start = async (order_no: string) => {
    const terms = { product_id: shop.chair, bom_id: shop.bom_id, planned_qty: '4' };
    const days = { planned_start: '2026-03-10', planned_end: '2026-03-12' };
    const { id } = await owner.post('/production-orders', { order_no, ...terms, ...days });
    await owner.post(`/production-orders/${id}/release`, {});
    return `/production-orders/${id}`;
  };
  const path = await start('MO-1');
  const legs = async () => (await owner.get(`/products/${shop.leg}`)).stock_qty_exact;
  const before = await legs();
  const issued = await owner.post(`${path}/material-issue`, { product_id: shop.leg, quantity: '16' });
  const slip = await owner.post(`${path}/labor`, { minutes: '60', rate_minor: '1500000' });
  // Nothing has been made yet, but material and labour are booked on the order, so it cannot be
  // closed until both are taken back.
  await expect(owner.post(`${path}/close`, {})).rejects.toMatchObject({ code: 'PRODUCTION_COST_OPEN' });
  await owner.post(`/journal/${slip.journal_entry_id}/reverse`, {});
  await owner.post(`/journal/${issued.journal_entry_id}/reverse`, {});
  // In this order: the legs are back in stock, and neither account keeps anything of the two
  // entries.
  expect([await legs(), ...(await balances(owner, WIP, '2210'))]).toEqual([before, '0', '0']);
  await expectAgreement(owner);
  // With no cost and no finished piece, closing amounts to cancelling.
  expect(await owner.post(`${path}/close`, {})).toMatchObject({ status: 'cancelled' });

  // Three of four were made, with the material of all.
  const short = await start('MO-2');
  const taken = await owner.post(`${short}/material-issue`, { product_id: shop.leg, quantity: '16' });
  await owner.post(`${short}/complete`, { quantity: '3' });
  // The material is taken back after three chairs were finished with it. WIP must still come to 0,
  // so the cost that went out with the chairs has to follow.
  await owner.post(`/journal/${taken.journal_entry_id}/reverse`, {});
  expect(await balances(owner, WIP)).toEqual(['0']);
  await owner.post(`${short}/material-issue`, { product_id: shop.leg, quantity: '16' });
  // Issued again, the same 16 legs leave 40.00 that the three finished chairs do not take up.
  expect(await balances(owner, WIP)).toEqual(['40.00']);
  expect(await owner.post(`${short}/close`, {})).toMatchObject({ status: 'completed', completed_qty: '3' });
  // Closing short moves the remaining 40.00 from WIP to 5100, so that no cost stays on a finished
  // order.
  expect(await balances(owner, WIP, '5100')).toEqual(['0', '40.00']);
  await expectAgreement(owner);
  const [written] = await entriesOf(owner, 'production_overhead');
  await owner.post(`/journal/${written.id}/reverse`, {});
  // Reversing that last entry brings the 40.00 back to WIP, and the order has to be open again to
  // carry it.
  expect(await balances(owner, WIP, '5100')).toEqual(['40.00', '0']);
  expect((await owner.get(short)).production_order).toMatchObject({ status: 'in_progress' });
});

test('every year with entries can be closed, also one before the business signed up', async ({ server }) => {
  const owner = await server.signUp({ country_code: 'PK' });
  const accounts: Answer[] = await owner.get('/accounts');
  const idOf = (code: string) => accounts.find((one) => one.code === code).id;
  const post = (date: string) =>
    owner.post('/journal', {
      date,
      lines: [
        { account_id: idOf('1000'), debit: '9' },
        { account_id: idOf('3000'), credit: '9' },
      ],
    });
  // Asked for once before the old entries exist, so that the years below must be added to a list
  // that was already read.
  await owner.get('/fiscal-periods');
  await post('2023-08-01');
  await post('2025-05-05');
  const years = async () => (await owner.get('/fiscal-periods')).map((one: Answer) => [one.startDate, one.endDate]);
  // The latest comes first, without a gap. 2023-08-01 falls into the year from July 2023, and
  // 2025-05-05 into the one from July 2024.
  const all = [
    ['2025-07-01', '2026-06-30'],
    ['2024-07-01', '2025-06-30'],
    ['2023-07-01', '2024-06-30'],
  ];
  expect(await years()).toEqual(all);
  // Those that are over keep their days.
  await owner.put('/settings', { fiscal_year_end: '31 December' });
  // Just the two years that have ended are compared; the running one may get other days from the
  // new setting.
  expect((await years()).slice(-2)).toEqual(all.slice(1));
  // Skips the running year and takes the one after it, which holds 2025-05-05.
  const [, last] = await owner.get('/fiscal-periods');
  await owner.post(`/fiscal-periods/${last.id}/lock`, {});
  await expect(post('2025-05-05')).rejects.toMatchObject({ code: 'PERIOD_CLOSED' });
});

test('what is moved out of a closed month into an earlier one is taken back today, never before it was posted', async ({
  server,
}) => {
  const owner = await server.signUp();
  const accounts: Answer[] = await owner.get('/accounts');
  const lines = [
    { account_id: accounts.find(({ code }) => code === '6300').id, debit: '1000' },
    { account_id: accounts.find(({ code }) => code === '1000').id, credit: '1000' },
  ];
  const { id } = await owner.post('/journal', { date: '2026-02-20', lines });
  const [year] = await owner.get('/fiscal-periods');
  await owner.post(`/fiscal-periods/${year.id}/months`, {});
  // Reads the periods anew on each call and finds one by its first day.
  const idOf = async (start: string) =>
    (await owner.get('/fiscal-periods')).find(({ startDate }: Answer) => startDate === start).id;
  await owner.post(`/fiscal-periods/${await idOf('2026-02-01')}/close`, {});
  // The corrected entry is dated 15 January, so that month has to be open.
  await owner.post(`/fiscal-periods/${await idOf('2026-01-01')}/reopen`, { reason: 'A late bill' });
  const { reversal_id } = await owner.post(`/journal/${id}/correct`, {
    entry_date: '2026-01-15',
    reason: 'January',
    lines,
  });
  // 20 February lies in a closed month, and 15 January would undo the entry before it was posted.
  // That leaves the test server's own day, 10 March.
  expect(await owner.get(`/journal/${reversal_id}`)).toMatchObject({ date: '2026-03-10' });
});
