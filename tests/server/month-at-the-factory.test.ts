/*
 * Plays one March at a chair workshop through the server's routes and checks the books at its end
 * to the last hundredth. Legs, boards and labour go into a production order, and finished chairs
 * carry their cost out of it into stock, from which the sale draws. Wages are paid on their own,
 * and a journal entry then takes the hours already held in the chairs out of the wage expense. The
 * order of calls matters, because issues, completions and sales are priced from what is there at
 * that moment.
 */
import { expect } from 'vitest';
import { type Answer, type Client, test } from './harness.ts';
import { balances, expectAgreement } from './proved.ts';
import { openWorkshop, WIP } from './workshop.ts';

const PAYDAY = '2026-03-31';

/** Works out a month's wages, and pays them through the bank. */
async function payWages(owner: Client, wages: Readonly<Record<string, string>>) {
  await owner.post('/modules/enable', { modules: ['payroll'] });
  // The rules are saved against the revision just read. Their one bracket starts at 0, with no
  // rate and no fixed sum, so net pay equals gross: 9,000.00 and 7,000.00 make the 16,000.00 that
  // leaves the bank.
  const { revision: expected_revision } = await owner.get('/payroll/tax-rules/review');
  const untaxed = { effective_from: '2026-01-01', effective_to: null, tax_year: 2026, jurisdiction: 'default' };
  const brackets = [{ threshold_minor: '0', rate_bps: 0, fixed_minor: '0' }];
  await owner.put('/payroll/tax-rules', { ...untaxed, expected_revision, brackets });
  for (const [name, base_salary_minor] of Object.entries(wages)) {
    const since = '2026-01-01';
    const { id } = await owner.post('/employees', { employee_no: name, name, hire_date: since });
    await owner.post(`/employees/${id}/compensation`, { effective_from: since, currency: 'PKR', base_salary_minor });
  }
  const period_window = { period_start: '2026-03-01', period_end: PAYDAY, payment_date: PAYDAY };
  const { id, net_pay_minor: amount_minor } = await owner.post('/payroll/runs/calculate', { period_window });
  for (const step of ['approve', 'post']) await owner.post(`/payroll/runs/${id}/${step}`, {});
  await owner.post(`/payroll/runs/${id}/pay`, { amount_minor, payment_date: PAYDAY, from_account: 'bank' });
}

test('a month at a factory: what was paid for material and work stands in the goods until they are sold', async ({
  server,
}) => {
  const owner = await server.signUp({ currency: 'PKR' });
  const { chair, leg, board, bom_id } = await openWorkshop(owner);
  const { id: supplier_id } = await owner.post('/suppliers', { name: 'Sialkot Timber' });

  // 60 legs at 11.50, in two deliveries. Of the old ones at 10.00, eight are split.
  const items = [{ product_id: leg, qty: '60', unit_price: '11.50' }];
  const ordered = await owner.post('/purchase-orders', { supplier_id, items });
  const receive = (qty_receiving: string) =>
    owner.post(`/purchase-orders/${ordered.id}/receive`, {
      items: [{ order_line_id: ordered.items[0].id, qty_receiving }],
    });
  await receive('40');
  await owner.post('/stock-adjustments', { reason: 'Split', items: [{ product_id: leg, qty_delta: '-8' }] });

  const planned = { planned_qty: '25', planned_start: '2026-03-10', planned_end: PAYDAY };
  const { id } = await owner.post('/production-orders', { order_no: 'MO-1', product_id: chair, bom_id, ...planned });
  const act = (action: string, body: object = {}) => owner.post(`/production-orders/${id}/${action}`, body);
  await act('release');
  // The stock now holds 92 old legs at 10.00 and 40 new ones at 11.50. Oldest first, 100 legs cost
  // 920.00 + 8 × 11.50 = 1,012.00.
  await act('material-issue', { product_id: leg, quantity: '100' });
  await act('material-issue', { product_id: board, quantity: '50' });
  // What is issued together costs the same: 10.12 each leg. 404.80 for legs, 666.60 for boards, 4,000.00 for twenty hours.
  await act('labor', { minutes: '1200', rate_minor: '20000' });
  expect(await act('complete', { quantity: '10' })).toMatchObject({ total_cost_minor: '507140' });

  // The clock moves to 31 March. The last 20 legs arrive after the issue, so they stay in stock at
  // 11.50 and leave the 10.12 of the issued ones alone.
  server.pass({ days: 21 });
  await receive('20');
  // 607.20 for legs, 999.90 for boards, 7,000.00 for 35 hours.
  await act('labor', { minutes: '2100', rate_minor: '20000' });
  expect(await act('complete', { quantity: '15' })).toMatchObject({ total_cost_minor: '860710' });
  const sold = [{ product_id: chair, qty: '12', unit_price: '900' }];
  await owner.post('/sales', { tax_rate_ppm: 0, amount_received: '10800', items: sold });
  await payWages(owner, { Imran: '900000', Sana: '700000' });
  // 55 hours of these wages are in the chairs.
  const accounts: Answer[] = await owner.get('/accounts');
  const account = (code: string) => accounts.find((one) => one.code === code)?.id;
  // Labour left 55 × 200.00 = 11,000.00 as a credit on 2210. This entry clears it and brings 6100
  // from 16,000.00 down to 5,000.00, so the same hours aren't counted both in the goods and as an
  // expense.
  const lines = [
    { account_id: account('2210'), debit: '11000' },
    { account_id: account('6100'), credit: '11000' },
  ];
  await owner.post('/journal', { entry_date: PAYDAY, lines });

  const [year] = await owner.get('/fiscal-periods');
  await owner.post(`/fiscal-periods/${year.id}/months`, {});
  const march = (await owner.get('/fiscal-periods')).find((one: Answer) => one.startDate === '2026-03-01');
  await owner.post(`/fiscal-periods/${march.id}/close`, {});

  // Ten chairs at 507.14 and two of the 8,607.10 are sold; thirteen of these and 52 legs at 11.50 are left.
  expect(
    await balances(owner, '1000', '1010', '1200', WIP, '2000', '2140', '2210', '4000', '5000', '5100', '6100'),
  ).toEqual(['10800.00', '-16000.00', '8057.49', '0', '-690.00', '0', '0', '-10800.00', '6219.01', '80.00', '5000.00']);
  // The chairs sold cost 5,071.40 + 2/15 of 8,607.10, together 6,219.01. With 80.00 for the split
  // legs and 5,000.00 of wages, sales of 10,800.00 end in a loss of 499.01, which can still be
  // read after March is closed.
  expect(await owner.get('/ledger/pl?from=2026-03-01&to=2026-03-31')).toMatchObject({ net: '-499.01' });
  const { totals, balanced } = await owner.get('/ledger/balance-sheet?as_of=2026-03-31');
  // 10,800.00 in cash, less 16,000.00 at the bank, plus 8,057.49 of stock. The overdrawn bank
  // counts as a negative asset here.
  expect([balanced, totals.A]).toEqual([true, '2857.49']);
  await expectAgreement(owner);
});
