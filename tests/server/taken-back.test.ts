/*
 * Takes posted documents back and checks which day and month bear the effect. The first test draws
 * random documents and reversals over thirty days, with a month closed on the way, and compares
 * the books after each day. The others use fixed amounts for purchase cost, the average sale and a
 * closed month, the last also on a device database filled from the sync feed. The rule behind them
 * is that a reversal falls on the day of its original unless that month is closed, and then later.
 */
import { randomUUID } from 'node:crypto';
import { expect } from 'vitest';
import { LocalDatabase } from '../../packages/database/local-database.ts';
import { invoicesTakenBackOn, salesByDay } from '../../packages/database/reads/trade.ts';
import { calendarShift } from '../../packages/shared/calendar-day.ts';
import { openSql } from '../database/book.ts';
import { dice } from '../fakes/dice.ts';
import { applyPage } from '../sync/appliers/feed.ts';
import { type Answer, type Client, RefusedCall, test } from './harness.ts';
import { openShop } from './ledger/device.ts';
import { balances, expectAgreement } from './proved.ts';

test.for([3, 8])(
  'whatever is posted is taken back on its own day, by whomever, and never before it where the month is closed (seed %i)',
  async (seed, { server }) => {
    const { below, pick } = dice(seed);
    const owner = await server.signUp({ country_code: 'PK' });
    const [manager, accountant, cashier] = [
      await server.hire(owner, 'manager'),
      await server.hire(owner, 'accountant'),
      await server.hire(owner, 'cashier'),
    ];
    const { rice, buyer } = await openShop(owner);
    const mill = await owner.post('/suppliers', { name: 'Ravi Mills' });
    // The account opens on 1 March, before any day that can be drawn: the loop starts on 11 March
    // and goes back five days at most.
    const bank = await owner.post('/bank-accounts', {
      name: 'Meezan',
      code: '1015',
      currency: 'PKR',
      opening_balance: '1000',
      opening_balance_date: '2026-03-01',
    });
    const other = await owner.post('/bank-accounts', { name: 'HBL', code: '1016', currency: 'PKR' });
    const accounts: Answer[] = await owner.get('/accounts');
    const account = (code: string) => accounts.find((one) => one.code === code).id;
    const [year] = await owner.get('/fiscal-periods');
    // The year is split into months so that March can be closed alone later on.
    await owner.post(`/fiscal-periods/${year.id}/months`, {});

    const today = () => server.now().toISOString().slice(0, 10);
    // With `below(12)` giving 0 to 11, the day lies between five days before today and six days
    // after it.
    const day = () => calendarShift(today(), below(12) - 5);
    const money = () => String(10 + below(500));
    const from = () => pick([{ payment_method: 'cash' }, { payment_method: 'bank', bank_account_id: bank.id }]);
    // `posted` holds the reversal paths of saved documents and `sold` the ids of sales that a
    // return can name. Nothing is removed from either, so a document can be drawn for reversal a
    // second time.
    const posted: string[] = [];
    const sold: string[] = [];
    const documents: Readonly<Record<string, () => object>> = {
      sales: () => ({
        ...{
          sale_date: day(),
          currency: 'PKR',
          items: [{ product_id: rice, qty: String(1 + below(4)), unit_price: '150' }],
        },
        ...pick([{ customer_id: buyer }, { payment_method: 'cash' }, { payment_method: 'bank' }]),
      }),
      purchases: () => ({
        supplier_id: mill.id,
        purchase_date: day(),
        currency: 'PKR',
        tax_rate_ppm: 0,
        discount: '0',
        items: [{ product_id: rice, qty: String(1 + below(9)), unit_cost: String(80 + below(50)) }],
        ...pick([{}, { initial_payment: { amount: '50', ...from() } }]),
      }),
      payments: () => ({
        ...pick([
          { party_id: buyer, direction: 'receipt' },
          { party_id: mill.id, direction: 'disbursement' },
        ]),
        payment_date: day(),
        amount: money(),
        currency: 'PKR',
        ...from(),
        ...pick([{}, { accounting_treatment: 'advance' }]),
      }),
      [`customers/${buyer}/refund`]: () => ({ amount: money(), date: day(), reason: 'Paid too much' }),
      [`customers/${buyer}/write-off`]: () => ({ amount: money(), date: day(), reason: 'Gone away' }),
      returns: () => ({ sale_id: pick(sold), items: [{ product_id: rice, qty: '1' }], reason: 'Broken' }),
      expenses: () => ({ expense_date: day(), amount: money(), account_code: '6200', ...from() }),
      'cashbook/transaction': () => ({
        type: pick(['deposit', 'withdrawal', 'charge', 'interest']),
        bank_account_id: bank.id,
        amount: money(),
        date: day(),
      }),
      'cashbook/move': () => ({ from: bank.id, to: other.id, amount: money(), transfer_fee: '5', date: day() }),
      journal: () => {
        // The amount is drawn once for both lines, so the entry balances. Its credit goes to the
        // ledger account of the bank, which the register must therefore show too.
        const amount = money();
        const lines = [
          { account_id: account('6200'), debit: amount },
          { account_id: bank.account_id, credit: amount },
        ];
        return { entry_date: day(), lines };
      },
    };

    const outcomes: Record<string, number> = {};
    /** What is refused changes nothing, and says why. */
    const attempt = async (what: string, act: () => Promise<Answer>) => {
      const answer = await act().catch((error: unknown) => {
        // Only a refusal below status 500 is an expected outcome. It is counted under its code and
        // gives `undefined`; anything else ends the test.
        if (!(error instanceof RefusedCall) || error.status >= 500) throw error;
        outcomes[`${what} ${error.code}`] = (outcomes[`${what} ${error.code}`] ?? 0) + 1;
      });
      if (answer) outcomes[what] = (outcomes[what] ?? 0) + 1;
      return answer;
    };

    for (let at = 0; at < 30; at += 1) {
      server.pass({ days: 1 });
      for (let step = 0; step < 5; step += 1) {
        const kind = pick(Object.keys(documents));
        const body = { id: randomUUID(), ...documents[kind]?.() };
        const saved = await attempt(kind, () => owner.post(`/${kind}`, body));
        // The last part of the kind is looked up first, then the first part is used.
        // `customers/…/refund` becomes `/refunds/<id>/reverse`, while `cashbook/move` is not in
        // the table and becomes `/cashbook/<id>/reverse`.
        if (saved)
          posted.push(`/${REVERSED_AS[kind.split('/').at(-1) ?? ''] ?? kind.split('/')[0]}/${saved.id}/reverse`);
        if (saved && kind === 'sales') sold.push(saved.id);
        if (below(2) === 0 || posted.length === 0) continue;
        const path = pick(posted);
        const terms = { id: randomUUID(), reason: 'Entered wrongly', with_payments: below(2) === 0 };
        // Any of the four may try. A role that is refused only adds to the outcomes, and what is
        // left waiting for approval is taken up by the manager at the end of the day.
        const who: Client = pick([owner, manager, accountant, cashier]);
        await attempt(`reverse ${path.split('/')[1]}`, () => who.post(path, terms));
      }
      for (const { id } of (await manager.get('/correction-approvals')).items) {
        await attempt('approve', () => manager.post(`/correction-approvals/${id}/approve`, {}));
      }
      // On this day the last period that ended and is not the year is March. Later steps can still
      // draw March documents for reversal, now against a closed month.
      if (today() === '2026-04-02') {
        const periods: Answer[] = await owner.get('/fiscal-periods');
        const last = periods.findLast(({ kind, end_date }) => kind !== 'year' && end_date < today());
        await owner.post(`/fiscal-periods/${last?.id}/close`, {});
      }
      // Checked after each day, so a disagreement shows up on the day that caused it and not only
      // at the end.
      await expectAgreement(owner);
    }

    const { lines } = await owner.get('/reports/journal-lines?from=2026-01-01&to=2026-06-30');
    const days = new Map<string, string>(lines.map((line: Answer) => [line.journal_id, line.entry_date]));
    // Looks for reversals dated before their original. If the original is not in the report, its
    // day turns into the text "undefined", which sorts after any date, so such a reversal is
    // caught as well.
    const alone = lines.filter(
      (line: Answer) => line.reversal_of && line.entry_date < String(days.get(line.reversal_of)),
    );
    expect(alone).toEqual([]);
    // Only originals from before April may have a reversal on another day, because only their
    // month was closed. Lines that reverse nothing fall back to their own date and drop out.
    const moved = lines.filter(({ reversal_of, entry_date }: Answer) => {
      const own = days.get(reversal_of) ?? entry_date;
      return own !== entry_date && own >= '2026-04-01';
    });
    expect(moved).toEqual([]);
    // Nine days are sampled, from 25 before today to 7 after it. The later ones matter because
    // documents can be dated up to six days ahead.
    for (let at = -25; at < 9; at += 4) {
      const as_of = calendarShift(today(), at);
      expect(await owner.get(`/ledger/trial-balance?as_of=${as_of}`), as_of).toMatchObject({ balanced: true });
      expect(await owner.get(`/reports/stock-history?as_of=${as_of}`), as_of).toMatchObject({ difference: '0.00' });
    }
    const register = await owner.get(`/bank-accounts/${bank.id}/register`);
    expect([register.closing_balance]).toEqual(await balances(owner, '1015'));
    // Makes sure the draws led to at least one saved sale and one approval, so the checks above
    // did not pass on an empty run.
    expect(outcomes).toMatchObject({ sales: expect.any(Number), approve: expect.any(Number) });
  },
);

test.for(['FIFO', 'LIFO', 'WAC'])(
  'a purchase at a wrong price that is taken back leaves every month its own cost (%s)',
  async (costing_method, { server }) => {
    const owner = await server.signUp({ country_code: 'PK' });
    await owner.put('/settings/costing-method', { costing_method });
    const [mill, rice] = [
      await owner.post('/suppliers', { name: 'Ravi Mills' }),
      await owner.post('/products', { name: 'Rice' }),
    ];
    const terms = { supplier_id: mill.id, currency: 'PKR', tax_rate_ppm: 0, discount: '0' };
    const buy = (purchase_date: string, unit_cost: string) =>
      owner.post('/purchases', { ...terms, purchase_date, items: [{ product_id: rice.id, qty: '10', unit_cost }] });
    const sell = (sale_date: string) =>
      owner.post('/sales', {
        sale_date,
        currency: 'PKR',
        payment_method: 'cash',
        items: [{ product_id: rice.id, qty: '3', unit_price: '20' }],
      });
    // Both sales are made while the wrong purchase still stands, so their cost may first come from
    // the price of 1000. Taking it back and buying again at 10 has to correct both months,
    // whichever lot the method had drawn from.
    const wrong = await buy('2026-02-10', '1000');
    await sell('2026-02-20');
    await buy('2026-03-01', '10');
    await sell('2026-03-05');
    await owner.post(`/purchases/${wrong.id}/reverse`, {});
    await buy('2026-02-10', '10');
    const stateOn = async (as_of: string) => {
      const { rows } = await owner.get(`/ledger/trial-balance?as_of=${as_of}`);
      const { movement_cost_value, difference } = await owner.get(`/reports/stock-history?as_of=${as_of}`);
      return [rows.find(({ code }: Answer) => code === '5000').net_debit, movement_cost_value, difference];
    };
    // All that remains was bought at 10. By the end of February 3 of 10 are sold, which is 30 in
    // cost and 70 in stock; by 10 March it is 6 of 20, so 60 and 140. The third value is the
    // difference between ledger and stock.
    expect([await stateOn('2026-02-28'), await stateOn('2026-03-10')]).toEqual([
      ['30.00', '70.00', '0.00'],
      ['60.00', '140.00', '0.00'],
    ]);
    await expectAgreement(owner);
  },
);

/**
 * Declared below the test that uses it, which works because the test body runs only after the
 * whole module has loaded.
 */
const REVERSED_AS: Readonly<Record<string, string>> = { refund: 'refunds', 'write-off': 'write-offs' };

test('a sale that was taken back makes the average sale no smaller', async ({ server }) => {
  const owner = await server.signUp({ country_code: 'PK', registration_status: 'not_registered' });
  const { rice: product_id, buyer: customer_id } = await openShop(owner);
  const sell = (unit_price: string) =>
    owner.post('/sales', { customer_id, tax_rate_ppm: 0, items: [{ product_id, qty: '1', unit_price }] });
  await sell('150');
  await sell('250');
  const { id } = await sell('900');
  await owner.post(`/sales/${id}/reverse`, { reason: 'Entered by mistake' });
  const today = server.now().toISOString().slice(0, 10);
  // 150 and 250 make 400 over two sales, so 200 each. If the reversed sale still counted, the
  // average would drop to 133.33.
  expect(await owner.get(`/reports/summary?from=${today}&to=${today}`)).toMatchObject({
    revenue: '400.00',
    count: 2,
    avg: '200.00',
  });
});

test('a closed month keeps its sales when one of them is taken back later, on devices too', async ({ server }) => {
  const owner = await server.signUp({ country_code: 'PK', registration_status: 'not_registered' });
  const { rice: product_id, buyer: customer_id } = await openShop(owner);
  // 3 at 150 less the discount of 50 is 400 for each sale.
  const sale = { customer_id, tax_rate_ppm: 0, discount: '50', items: [{ product_id, qty: '3', unit_price: '150' }] };
  await owner.post('/sales', sale);
  const { id } = await owner.post('/sales', sale);
  const accounts = await owner.get('/accounts');
  const revenue = accounts.find(({ code }: Answer) => code === '4000').id;
  const billed = [{ description: 'Delivery', quantity: '1', unit_price: '100', account_id: revenue }];
  const invoice = await owner.post('/invoices', { party_id: customer_id, issue_date: '2026-03-10', items: billed });
  await owner.post(`/invoices/${invoice.id}/post`);
  // What brings no revenue makes the average sale no smaller.
  const other = accounts.find(({ code }: Answer) => code === '4900');
  await owner.post('/modules/enable', { modules: ['services'] });
  const repair = await owner.post('/services', { name: 'Repair', revenue_account_id: other.id, taxable: false });
  const work = { service_id: repair.id, qty: '1', unit_price: '900' };
  // The repair goes to account 4900 and stays out of revenue and count. Counted as a fourth sale,
  // it would pull the average from 300 down to 225.
  await owner.post('/sales', { customer_id, tax_rate_ppm: 0, items: [], service_items: [work] });

  const told = async (month: string) => {
    const days = `from=${month}-01&to=${month}-30`;
    const { revenue, count, avg } = await owner.get(`/reports/summary?${days}`);
    const customers = (await owner.get(`/reports/customers?${days}`)).map(
      (one: Answer) => `${one.sales} ${one.revenue}`,
    );
    const goods = (await owner.get(`/reports/products?${days}`)).map((one: Answer) => `${one.qty} ${one.revenue}`);
    return { revenue, count, avg, customers, goods };
  };
  const march = await told('2026-03');
  // Two sales of 400 and the invoice of 100 make 900 over three documents. The goods line has only
  // the two sales, 6 pieces for 800.
  expect(march).toMatchObject({ revenue: '900.00', count: 3, avg: '300.00', customers: ['3 900.00'] });
  expect(march.goods).toContain('6 800.00');
  // From 10 March this leads to 4 April, so March is over and can be closed before the reversals.
  server.pass({ days: 25 });
  const [year] = await owner.get('/fiscal-periods');
  await owner.post(`/fiscal-periods/${year.id}/months`, {});
  const last = (await owner.get('/fiscal-periods')).find(({ end_date }: Answer) => end_date === '2026-03-31');
  await owner.post(`/fiscal-periods/${last.id}/close`, {});
  await owner.post(`/sales/${id}/reverse`, { reason: 'It never happened' });
  await owner.post(`/invoices/${invoice.id}/reverse`, { reason: 'It never happened' });
  expect(await told('2026-03')).toEqual(march);
  // April bears both reversals, 400 for the sale and 100 for the invoice, while its count stays at
  // 0 and does not go negative.
  expect(await told('2026-04')).toMatchObject({ revenue: '-500.00', count: 0, goods: ['-3 -400.00'] });

  const { tenant_id: tenantId } = await owner.get('/auth/me');
  const identity = { tenantId, userId: 'owner', deviceId: 'till', functionalCurrency: 'PKR' };
  const till = new LocalDatabase(openSql(), identity);
  // The tables must exist before the page from the feed is applied.
  till.migrate();
  const { changes, cursor } = await owner.get('/sync/pull?since=0&limit=500');
  applyPage(till, changes, cursor);
  // The device counts differently from the summary: its three March sales are the two of 400 and
  // the repair of 900, 1,700.00 in minor units, without the invoice. The reversal is a day of its
  // own with a count of -1.
  expect(salesByDay(till.db)).toEqual([
    { day: '2026-03-10', count: 3, gross: 170_000n, tax: 0n },
    { day: '2026-04-04', count: -1, gross: -40_000n, tax: 0n },
  ]);
  // Both ids are asked for, but the second is a sale, so only the invoice comes back with its day.
  expect(invoicesTakenBackOn(till.db, [invoice.id, id])).toEqual(new Map([[invoice.id, '2026-04-04']]));
});
