/*
 * Drives payroll through its HTTP routes as the owner of a fresh account: staff, pay terms, tax
 * brackets, attendance, leave and advances go in, and payslips, ledger balances and refusal codes
 * are compared with figures worked out beforehand. A run is calculated, approved and posted in
 * that order; it can then be paid, and a reversal takes it back. The helpers at the top fill in
 * defaults that a test overrides, and they share one counter for employee numbers. Request amounts
 * are minor units, mostly written as strings, while trial balances come back as decimals. The
 * refusals matter as much as the sums, since they pin what may no longer change once wages rest on
 * it.
 */
import { randomUUID } from 'node:crypto';
import { expect } from 'vitest';
import { readPayrollRegisterRow } from '../../public/services/papers/payroll-register.ts';
import { readPayrollAttention } from '../../public/services/reports/business-checks.ts';
import { moneyIn } from '../shared/money/fixture.ts';
import { type Answer, type Client, test } from './harness.ts';
import { balances, proved } from './proved.ts';

const money = moneyIn('PKR');
const MARCH = { period_start: '2026-03-01', period_end: '2026-03-31', payment_date: '2026-03-31' };
/**
 * The order matters: `balances` is given these codes as they stand, and the expected arrays are
 * read by position. Debits show as positive and credits as negative, so the figures of one posted
 * run add up to zero here.
 */
const ACCOUNTS = ['6100', '6110', '2110', '2120', '2130', '1150', '2140', '1000', '1010'];

/**
 * The default bracket takes 0 % from the first unit on, so a test that isn't about tax gets net
 * pay without any withholding. Some schedule must exist all the same, because a calculation
 * without one is refused with WITHHOLDING_MISSING.
 */
async function openPayroll(owner: Client, brackets = [['0', 0, '0']]) {
  await owner.post('/modules/enable', { modules: ['payroll'] });
  await owner.post('/payroll/enable', {});
  await schedule(owner, { brackets });
}

async function schedule(
  owner: Client,
  { brackets, ...more }: { brackets: (string | number)[][]; effective_from?: string; effective_to?: string },
) {
  // The revision is read right before the write because the server refuses a stale one with
  // PAYROLL_TAX_STALE. That lets a test call this helper several times in a row without keeping
  // track of revisions.
  const { revision } = await owner.get('/payroll/tax-rules/review');
  // A bracket is written as threshold, rate in basis points and fixed amount. ['5000000', 500,
  // '0'] thus means 5 % from 50,000.00 on.
  const rows = brackets.map(([threshold_minor, rate_bps, fixed_minor]) => ({ threshold_minor, rate_bps, fixed_minor }));
  const terms = { jurisdiction: 'default', expected_revision: revision, effective_to: null, tax_year: 2026 };
  // `more` is spread after the default start, so a caller's effective_from wins, and an
  // effective_to in it replaces the open end from `terms`.
  return owner.put('/payroll/tax-rules', { ...terms, effective_from: '2026-01-01', ...more, brackets: rows });
}

/**
 * Shared by the whole module, so that no two people get the same number; the server refuses a
 * number already in use with EMPLOYEE_NO_TAKEN. The first one is E11.
 */
let count = 10;
/**
 * Later arguments are successive pay terms, posted in the order given. Without any, the person
 * exists but has no agreed pay, which one test relies on to get COMPENSATION_MISSING.
 */
async function employ(owner: Client, name: string, hire_date: string, ...pay: object[]): Promise<string> {
  count += 1;
  const { id } = await owner.post('/employees', { employee_no: `E${count}`, name, hire_date });
  for (const terms of pay) {
    // Terms start on the hire date and are in PKR unless they say otherwise. The spread comes
    // last, so a raise can bring its own effective_from and the Kuwaiti staff their own currency.
    await owner.post(`/employees/${id}/compensation`, { effective_from: hire_date, currency: 'PKR', ...terms });
  }
  return id;
}

/**
 * Records eight regular hours whatever the status is, so an absent day differs from a present one
 * in `status` alone. The new id makes every call a separate entry and not a repeat of an earlier
 * one.
 */
const worked = (owner: Client, employee_id: string, work_date: string, status = 'present', overtime_minutes = 0) =>
  owner.post('/attendance', {
    id: randomUUID(),
    employee_id,
    work_date,
    regular_minutes: 480,
    overtime_minutes,
    status,
  });

/**
 * Calculating the same window again replaces a run that isn't posted yet: the run number stays,
 * the id changes. Code that goes on to approve or post must therefore take the id from the latest
 * answer.
 */
const calculate = (owner: Client, period_window = MARCH) => owner.post('/payroll/runs/calculate', { period_window });

test('a month comes to what was worked out by hand, and its wages are accrued, paid and taken back whole', async ({
  server,
}) => {
  const owner = await server.signUp();
  await openPayroll(owner, [
    ['0', 0, '0'],
    ['5000000', 500, '0'],
    ['10000000', 1000, '50000'],
  ]);
  // With this basis a salary is shared out over the calendar days of the month. The tests that
  // leave pay_basis out get the full base salary, even for a period of 28 days in March.
  const byDays = { pay_basis: 'calendar_period' };

  // 60,000 + 5,000 allowances + 1.5 h overtime at 200 = 65,300; 5 % of 15,300 is 765.
  const ayesha = await employ(owner, 'Ayesha', '2025-01-01', {
    base_salary_minor: '6000000',
    overtime_rate_minor: '20000',
    allowance_defaults: { total_minor: '500000' },
    deduction_defaults: { total_minor: '100000' },
  });
  await worked(owner, ayesha, '2026-03-05', 'present', 90);
  // The instalment caps what one payslip keeps back: of 6,000 lent, 4,000 comes off in March and
  // 2,000 stays owed.
  const lent = {
    amount_minor: '600000',
    installment_minor: '400000',
    advance_date: '2026-02-20',
    from_account: 'cash',
  };
  await owner.post('/payroll/advances', { id: randomUUID(), employee_id: ayesha, ...lent });

  // Joined on the 12th: 20 of 31 days, less a day absent and half a day of unpaid leave.
  const bilal = await employ(owner, 'Bilal', '2026-03-12', { ...byDays, base_salary_minor: '3100000' });
  await worked(owner, bilal, '2026-03-16', 'absent');
  const unpaid = { code: 'UL', name: 'Unpaid leave', annual_days: '10', paid: false };
  const { id: leave_type_id } = await owner.post('/leave/types', unpaid);
  const off = { employee_id: bilal, leave_type_id, start_date: '2026-03-17', end_date: '2026-03-17', days: '0.5' };
  const leave = await owner.post('/leave', { id: randomUUID(), ...off });
  // Its answer was lost, and it comes again.
  await owner.post('/leave', { id: leave.id, ...off });
  // One entry after two posts shows that the repeat was recognised by its id.
  expect(await owner.get('/leave')).toHaveLength(1);
  await owner.post(`/leave/${leave.id}/approve`, {});

  // A raise on the 16th: 15 days of 2,000 and 16 of 3,000 make 78,000; 5 % of 28,000 is 1,400.
  const raised = { ...byDays, effective_from: '2026-03-16', base_salary_minor: '9300000' };
  // The second terms bring their own start and so split the month: 62,000 / 31 is 2,000 a day up
  // to the 15th, 93,000 / 31 is 3,000 a day from the 16th.
  await employ(owner, 'Chand', '2025-01-01', { ...byDays, base_salary_minor: '6200000' }, raised);
  // Left on the 10th, and long before.
  await employ(owner, 'Dua', '2025-01-01', { ...byDays, base_salary_minor: '3100000', effective_to: '2026-03-10' });
  // His terms ended in January, so no payslip is expected for him in March, not even one of zero.
  await employ(owner, 'Esa', '2025-01-01', { base_salary_minor: '3100000', effective_to: '2026-01-31' });
  // Paid by the day: two days present at 1,500 make 3,000, and the absent day adds nothing. The
  // employer's 6 % of that, 180, is a cost on top and doesn't lower his net pay.
  const fahad = await employ(owner, 'Fahad', '2025-01-01', {
    pay_basis: 'daily',
    base_salary_minor: '150000',
    employer_contribution_defaults: { total_minor: '0', rate_bps: 600 },
  });
  await worked(owner, fahad, '2026-03-02');
  await worked(owner, fahad, '2026-03-03');
  await worked(owner, fahad, '2026-03-04', 'absent');
  expect(await owner.get('/attendance?work_date=2026-03-04')).toMatchObject([{ employee_name: 'Fahad' }]);
  // 5 % of 50,000, 500 and 10 % of 50,000.
  await employ(owner, 'Gul', '2025-01-01', { base_salary_minor: '15000000' });

  const run = await calculate(owner);
  // Picks the amounts that have to agree with each other: gross less tax, deductions and recovered
  // advance is net. For Ayesha that is 65,300 - 765 - 1,000 - 4,000 = 59,535.
  const figures = run.payslips.map((slip: Answer) => [
    ...[slip.name, slip.gross_minor, slip.tax_minor, slip.deductions_minor],
    ...[slip.advances_recovered_minor, slip.net_pay_minor],
  ]);
  expect(figures).toEqual([
    ['Ayesha', '6530000', '76500', '100000', '400000', '5953500'],
    ['Bilal', '1850000', '0', '0', '0', '1850000'],
    ['Chand', '7800000', '140000', '0', '0', '7660000'],
    ['Dua', '1000000', '0', '0', '0', '1000000'],
    ['Fahad', '300000', '0', '0', '0', '300000'],
    ['Gul', '15000000', '800000', '0', '0', '14200000'],
  ]);
  // The snapshot keeps the pay for the days under contract apart from what absence took off:
  // 20,000 and 1,500 for Bilal, which together give his gross of 18,500.
  expect(run.payslips[1].pay_basis_snapshot).toEqual({
    basis: 'calendar_period',
    contract_minor: '2000000',
    absence_minor: '150000',
  });
  // Taken before posting but after the loan to Ayesha, so the 6,000 that left the cash account is
  // part of this baseline. Reversing the run has to lead back to exactly these balances.
  const untouched = await balances(owner, ...ACCOUNTS);

  const path = `/payroll/runs/${run.id}`;
  // A run that is merely calculated can't be posted; approval has to come first.
  await expect(owner.post(`${path}/post`, {})).rejects.toMatchObject({ code: 'RUN_STATUS' });
  await proved(owner, `${path}/approve`, {});
  await proved(owner, `${path}/post`, {});
  // Gross wages of 324,800 and 180 of employer contribution are the cost. Against them stand
  // 10,165 of tax, the 180 owed, 1,000 of deductions and 309,635 of net pay. Of the advance 2,000
  // is still owed after 4,000 was kept back, and cash shows the 6,000 lent.
  expect(await balances(owner, ...ACCOUNTS)).toEqual([
    ...['324800.00', '180.00', '-10165.00', '-180.00', '-1000.00', '2000.00', '-309635.00', '-6000.00', '0'],
  ]);
  const [summary] = await owner.get('/payroll/summary');
  // The summary row that the server sends is fed to the code of the client, so a change in the
  // shape of either one shows up here.
  expect(await readPayrollRegisterRow(summary, (one) => owner.get(one), money)).toMatchObject({
    Currency: 'PKR',
    Gross: '324800.00',
    'Net accrued': '309635.00',
    'Net remaining': '309635.00',
  });
  expect(readPayrollAttention([summary], '2026-03-31')).toMatchObject({ due: 1, unposted: 0 });

  // Days go by on the server before wages are paid with the date of 31 March.
  server.pass({ days: 21 });
  // A new id for every call makes each one a payment of its own, so two equal amounts would count
  // twice.
  const pay = (amount_minor: string) =>
    proved(owner, `${path}/pay`, { id: randomUUID(), amount_minor, payment_date: '2026-03-31', from_account: 'cash' });
  await pay('963500');
  // After 9,635 has been paid, 300,000 remains. This is one minor unit more, the smallest amount
  // that must be refused.
  await expect(pay('30000001')).rejects.toMatchObject({ code: 'SALARY_OVERPAID' });
  // A colleague recorded it when the answer didn't come.
  const seen = { amount_minor: '963500', expected_remaining_minor: '30963500' };
  const again = owner.post(`${path}/pay`, { ...seen, payment_date: '2026-03-31', from_account: 'cash' });
  await expect(again).rejects.toMatchObject({ code: 'RECORD_CHANGED' });
  const bank = (await owner.get('/accounts')).find(({ code }: Answer) => code === '1010').id;
  const terms = { payment_date: '2026-03-31', bank_account_id: bank, external_reference: null };
  // No amount is sent: the batch takes the whole remainder, which is why the bank account shows
  // -300,000 afterwards. While it is open a second batch for the run is refused, as both would
  // claim the same money.
  const batch = await owner.post(`${path}/payment-batch`, terms);
  await expect(owner.post(`${path}/payment-batch`, terms)).rejects.toMatchObject({ code: 'BATCH_OPEN' });
  for (const step of ['approve', 'submit']) await owner.post(`/payroll/payment-batches/${batch.id}/${step}`, {});
  await proved(owner, `/payroll/payment-batches/${batch.id}/pay`, {});
  expect(await owner.get('/payroll/summary')).toMatchObject([{ status: 'paid', net_remaining_minor: '0' }]);
  expect(await balances(owner, '2140', '1010')).toEqual(['0', '-300000.00']);

  // The three payslips with tax hold back 765 + 1,400 + 8,000 = 10,165. The call below asks for
  // one minor unit more than that.
  const remit = (employee_tax_minor: string) => {
    const terms = { id: randomUUID(), employee_tax_minor, payment_date: '2026-03-31', from_account: 'bank' };
    return proved(owner, '/payroll/tax-remittances', terms);
  };
  await expect(remit('1016501')).rejects.toMatchObject({ code: 'TAX_NOT_HELD' });

  // One payment never reached anybody; then the whole run was wrong.
  const { payments } = await owner.get(path);
  // The second payment is the one made by the batch: once it is reversed, 300,000 is due again and
  // the run falls back from paid to posted. The 9,635 paid in cash stays settled.
  await proved(owner, `/payroll/settlements/${payments[1].id}/reverse`, { reason: 'The bank sent it back' });
  expect(await owner.get('/payroll/summary')).toMatchObject([{ status: 'posted', net_remaining_minor: '30000000' }]);
  await expect(owner.post(`${path}/reverse`, {})).rejects.toMatchObject({ status: 422 });
  server.pass({ days: 9 });
  // Looks at the books as of 31 March and not at today's balance, because what matters below is on
  // which day a reversal is entered.
  const endOfMarch = async (account: string) => {
    const { rows } = await owner.get('/ledger/trial-balance?as_of=2026-03-31');
    return rows.find(({ code }: Answer) => code === account);
  };
  // Read before the reversal, so that the cash of that day can be compared with itself afterwards.
  const cash = await endOfMarch('1000');
  await proved(owner, `${path}/reverse`, { reason: 'Wrong overtime' });
  expect(await endOfMarch('6100'), 'the corrected run is the only one of its month').toMatchObject({
    net_debit: '0.00',
  });
  // The wages vanish from March itself, but the 9,635 paid in cash comes back on a later day. An
  // earlier day's cash balance therefore doesn't change after the fact, while today's balances do
  // return to the baseline.
  expect(await endOfMarch('1000'), 'the cash of that day was counted').toEqual(cash);
  expect(await balances(owner, ...ACCOUNTS)).toEqual(untouched);
  // The reversal also gives back the 4,000 kept from Ayesha's wages, so the full 6,000 is owed
  // again and the next calculation can keep back its instalment anew.
  expect(await owner.get('/payroll/advances')).toMatchObject([{ outstanding_minor: '600000', status: 'open' }]);
  expect(await calculate(owner)).toMatchObject({ status: 'calculated', gross_minor: '32480000' });
});

test('a month is worked out anew until it is posted, and its days are paid once', async ({ server }) => {
  const owner = await server.signUp();
  await openPayroll(owner);
  const imran = await employ(owner, 'Imran', '2026-01-01', { base_salary_minor: '3000000' });
  const lent = { amount_minor: '500000', installment_minor: '500000', from_account: 'cash' };
  // Ends a day early, so it is a window of its own and not an earlier version of the March run. It
  // overlaps the one that is posted later and is expected to end up cancelled.
  const first = await calculate(owner, { ...MARCH, period_end: '2026-03-30' });
  const early = await calculate(owner);
  // Same salary, but from now on overtime has a rate. Together with the hour recorded next it adds
  // 100 to March, so the run calculated before no longer matches and its approval is refused.
  const raise = { effective_from: '2026-02-01', base_salary_minor: '3000000', overtime_rate_minor: '10000' };
  await owner.post(`/employees/${imran}/compensation`, raise);
  await worked(owner, imran, '2026-03-06', 'present', 60);
  const outdated = owner.post(`/payroll/runs/${early.id}/approve`, {});
  await expect(outdated).rejects.toMatchObject({ code: 'WAGES_CHANGED' });
  const run = await calculate(owner);
  await owner.post(`/payroll/runs/${run.id}/approve`, {});

  // Nobody undoes an approval by mistyping a date.
  const mistyped = calculate(owner, { ...MARCH, period_start: '2026-03-16' });
  await expect(mistyped).rejects.toMatchObject({ code: 'PAYROLL_APPROVED' });

  // Money lent after the approval isn't in the payslips that somebody approved.
  await owner.post('/payroll/advances', { id: randomUUID(), employee_id: imran, ...lent });
  const post = () => owner.post(`/payroll/runs/${run.id}/post`, {});
  // Posting compares the open advances once more. Without that check the approved payslip would
  // pay out the full net although 5,000 is now owed.
  await expect(post()).rejects.toMatchObject({ code: 'ADVANCES_CHANGED' });
  const again = await calculate(owner);
  // 30,000 + 100 overtime - 5,000 advance = 25,100. The run keeps its number but needs a fresh
  // approval.
  expect(again).toMatchObject({ run_no: run.run_no, status: 'calculated', net_pay_minor: '2510000' });
  // Who still looks at the figures from before approves none that they haven't seen.
  await expect(owner.post(`/payroll/runs/${run.id}/approve`, {})).rejects.toMatchObject({ code: 'RUN_NOT_FOUND' });
  for (const step of ['approve', 'post']) await owner.post(`/payroll/runs/${again.id}/${step}`, {});
  expect(await owner.get('/payroll/advances')).toMatchObject([{ outstanding_minor: '0', status: 'recovered' }]);
  expect(await owner.get('/payroll/summary')).toMatchObject([
    { id: again.id, status: 'posted' },
    { id: first.id, status: 'cancelled' },
  ]);
  // Once posted, even a partly overlapping window is refused, so the second half of March can't be
  // paid a second time.
  await expect(calculate(owner, { ...MARCH, period_start: '2026-03-16' })).rejects.toMatchObject({
    code: 'PAYROLL_POSTED',
  });

  // Taken back in another month, they would stand twice in their own once that is open again for the corrected ones.
  const [year] = await owner.get('/fiscal-periods');
  // Splits the year into months, so that March can be closed on its own.
  await owner.post(`/fiscal-periods/${year.id}/months`, {});
  const march = (await owner.get('/fiscal-periods')).find(({ start_date }: Answer) => start_date === '2026-03-01');
  await owner.post(`/fiscal-periods/${march.id}/close`, {});
  const reverse = (more = {}) => owner.post(`/payroll/runs/${again.id}/reverse`, { reason: 'Wrong month', ...more });
  // Without a date of its own the reversal would fall into March, which is closed. Naming a day in
  // April, once that day has come, is the way through.
  await expect(reverse()).rejects.toMatchObject({ code: 'PERIOD_CLOSED' });
  server.pass({ days: 22 });
  expect(await reverse({ reversal_date: '2026-04-01' })).toMatchObject({ status: 'reversed' });
});

/** Worked out outside: gross, tax, deductions, advance kept back, net. */
const QUARTER = [
  [
    'Amal 550000 7500 10000 0 532500',
    'Celine 600000 10000 0 0 590000',
    'Dalal 406452 323 0 0 406129',
    'Essa 400000 0 0 0 400000',
    'Fajer 300000 0 0 0 300000',
    'Ghada 700000 15000 0 0 685000',
    'Hamad 60000 0 0 0 60000',
    'Iman 25275 0 0 0 25275',
    'Jaber 2000000 130000 0 0 1870000',
  ],
  [
    'Amal 550000 7500 10000 0 532500',
    'Badr 210357 0 0 0 210357',
    'Celine 364286 0 0 0 364286',
    'Dalal 450000 2500 0 0 447500',
    'Essa 405208 260 0 0 404948',
    'Fajer 300000 0 0 50000 250000',
    'Ghada 700000 15000 0 0 685000',
    'Hamad 40000 0 0 0 40000',
    'Iman 26664 0 0 0 26664',
    'Jaber 2000000 130000 0 0 1870000',
  ],
  [
    'Amal 550000 8625 10000 0 531375',
    'Badr 310000 3100 0 0 306900',
    'Dalal 450000 4500 0 0 445500',
    'Essa 402083 4021 0 0 398062',
    'Fajer 300000 3000 0 50000 247000',
    'Ghada 803226 26984 0 0 776242',
    'Hamad 0 0 0 0 0',
    'Iman 3389 34 0 0 3355',
    'Jaber 2000000 113750 0 0 1886250',
  ],
];

test('a quarter of ten people in Kuwait comes to what was worked out outside, also when a paid month is corrected', async ({
  server,
}) => {
  const owner = await server.signUp({ currency: 'KWD' });
  server.pass({ days: 22 });
  await openPayroll(owner, [
    ['0', 0, '0'],
    ['400000', 500, '0'],
    ['1000000', 1000, '0'],
  ]);
  // From March on the first 500,000 is taxed at 1 % and the rest at 7.25 %. Ghada's 803,226 then
  // gives 5,000 + 21,983.9, rounded to 26,984. January and February must keep the earlier
  // brackets.
  const laterTax = [
    ['0', 100, '0'],
    ['500000', 725, '0'],
  ];
  await schedule(owner, { effective_from: '2026-03-01', brackets: laterTax });
  const pay = (base: number, more = {}) => ({ base_salary_minor: String(base), currency: 'KWD', ...more });
  const byDays = { pay_basis: 'calendar_period' };
  const since = '2025-01-01';
  const fixed = { allowance_defaults: { total_minor: '50000' }, deduction_defaults: { total_minor: '10000' } };
  await employ(owner, 'Amal', since, pay(500_000, fixed));
  // Hired on 10 February: 19 of 28 days of 310,000 make 210,357, and January has no row for him.
  await employ(owner, 'Badr', '2026-02-10', pay(310_000, byDays));
  await employ(owner, 'Celine', since, pay(600_000, { ...byDays, effective_to: '2026-02-17' }));
  const dalal = await employ(owner, 'Dalal', since, pay(450_000, byDays));
  const essa = await employ(owner, 'Essa', since, pay(400_000, { overtime_rate_minor: '2500' }));
  const fajer = await employ(owner, 'Fajer', since, pay(300_000));
  // 15 days at 700,000 / 31 and 16 at 900,000 / 31 come to 803,225.8. The expected 803,226 is
  // rounded once, on the sum.
  await employ(owner, 'Ghada', since, pay(700_000, byDays), pay(900_000, { ...byDays, effective_from: '2026-03-16' }));
  const hamad = await employ(owner, 'Hamad', since, pay(20_000, { pay_basis: 'daily' }));
  const iman = await employ(owner, 'Iman', since, pay(3_333, { pay_basis: 'hourly' }));
  // 11.5 % of 2,000,000 is 230,000 a month, which makes the 690.000 among the balances after three
  // months. None of it shows in his payslip.
  await employ(owner, 'Jaber', since, pay(2_000_000, { employer_contribution_defaults: { rate_bps: 1150 } }));

  const unpaid = { code: 'UL', name: 'Unpaid leave', annual_days: '10', paid: false };
  const { id: leave_type_id } = await owner.post('/leave/types', unpaid);
  const days = { start_date: '2026-01-12', end_date: '2026-01-14', days: '3' };
  const leave = await owner.post('/leave', { employee_id: dalal, leave_type_id, ...days });
  await owner.post(`/leave/${leave.id}/approve`, {});
  await worked(owner, essa, '2026-02-03', 'present', 125);
  await worked(owner, essa, '2026-03-04', 'present', 50);
  for (const date of ['2026-01-05', '2026-01-06', '2026-01-07', '2026-02-02', '2026-02-03']) {
    await worked(owner, hamad, date);
  }
  // The minutes are chosen so that pay doesn't come out even: 455 minutes at 3,333 an hour are
  // 25,275.25 and 61 minutes are 3,388.55, rounded down to 25,275 and up to 3,389.
  for (const [work_date, regular_minutes] of [
    ['2026-01-05', 455],
    ['2026-02-05', 480],
    ['2026-03-05', 61],
  ]) {
    const day = { work_date, regular_minutes, overtime_minutes: 0, status: 'present' };
    await owner.post('/attendance', { employee_id: iman, ...day });
  }
  // Lent in February, so January keeps nothing back although the advance is recorded before that
  // run is calculated. Two instalments of 50,000 in February and March clear it.
  const lent = { amount_minor: '100000', installment_minor: '50000', advance_date: '2026-02-05', from_account: 'cash' };
  await owner.post('/payroll/advances', { id: randomUUID(), employee_id: fajer, ...lent });

  // Calculates, checks, approves and posts one month, with January as 0. Because it compares with
  // QUARTER by itself, running a corrected month again also proves that its payslips come out the
  // same.
  const runMonth = async (month: number) => {
    // The last day doubles as payment date, and its first eight characters with 01 added give the
    // first day of the month.
    const end = ['2026-01-31', '2026-02-28', '2026-03-31'][month] ?? '';
    const run = await calculate(owner, { period_start: `${end.slice(0, 8)}01`, period_end: end, payment_date: end });
    const figures = run.payslips.map((slip: Answer) =>
      ['name', 'gross_minor', 'tax_minor', 'deductions_minor', 'advances_recovered_minor', 'net_pay_minor']
        .map((field) => slip[field])
        .join(' '),
    );
    expect(figures).toEqual(QUARTER[month]);
    const path = `/payroll/runs/${run.id}`;
    await proved(owner, `${path}/approve`, {});
    const { journal_entry_id } = await proved(owner, `${path}/post`, {});
    expect(journal_entry_id).toBeTruthy();
    return { path, net: Number(run.net_pay_minor), date: end };
  };
  // Pays a run in two uneven parts, one after the other. The second is the rest of the net, so
  // nothing remains due and the bank total has to equal the sum of the net pay.
  const settle = async ({ path, net, date }: Awaited<ReturnType<typeof runMonth>>) => {
    for (const amount of [1_234_567, net - 1_234_567]) {
      const paid = { id: randomUUID(), amount_minor: String(amount), payment_date: date, from_account: 'bank' };
      await proved(owner, `${path}/pay`, paid);
    }
  };
  // All three months are posted before any is paid. They run in order, because the two instalments
  // of the advance have to fall into February and March.
  const months = [await runMonth(0), await runMonth(1), await runMonth(2)] as const;
  for (const month of months) await settle(month);
  const whole = await balances(owner, ...ACCOUNTS);
  expect(whole).toEqual([
    ...['14906.940', '690.000', '-482.097', '-690.000', '-30.000', '0', '0', '-100.000', '-14294.843'],
  ]);

  // February is taken back although March, which also recovered an instalment, is already posted
  // and paid. Just February's 50,000 becomes owed again; March keeps its own.
  await proved(owner, `${months[1].path}/reverse`, { reason: 'Paid to the wrong people' });
  expect(await owner.get('/payroll/advances')).toMatchObject([{ outstanding_minor: '50000', status: 'open' }]);
  await settle(await runMonth(1));
  // Reversing, calculating, posting and paying February again must cancel out to the last
  // thousandth, in the bank account too.
  expect(await balances(owner, ...ACCOUNTS)).toEqual(whole);
  expect(await owner.get('/payroll/advances')).toMatchObject([{ outstanding_minor: '0', status: 'recovered' }]);
});

test('nobody is paid by guesswork: pay and tax of the day must be known', async ({ server }) => {
  const owner = await server.signUp();
  await owner.post('/modules/enable', { modules: ['payroll'] });
  const imran = await employ(owner, 'Imran', '2026-01-01');
  // Tax rules and pay are both missing at this point, and the tax rules are reported first. Once a
  // schedule exists, the next attempt names the missing pay.
  await expect(calculate(owner)).rejects.toMatchObject({ code: 'WITHHOLDING_MISSING' });
  await schedule(owner, { brackets: [['0', 1000, '0']] });
  await expect(calculate(owner)).rejects.toMatchObject({ code: 'COMPENSATION_MISSING' });

  const pay = { effective_from: '2026-01-01', base_salary_minor: '3000000' };
  const saved = await owner.post(`/employees/${imran}/compensation`, pay);
  // The same terms sent twice give back the saved answer instead of a conflict, so a client may
  // repeat a request when it got no reply.
  expect(await owner.post(`/employees/${imran}/compensation`, pay), 'the answer got lost').toEqual(saved);
  const raise = { ...pay, base_salary_minor: '4000000' };
  // Other terms for the same first day would overwrite what is there. That takes the revision of
  // the terms being replaced, as proof that the sender has seen them.
  const blind = owner.post(`/employees/${imran}/compensation`, raise);
  await expect(blind).rejects.toMatchObject({ code: 'COMPENSATION_CHANGED' });
  await owner.post(`/employees/${imran}/compensation`, { ...raise, expected_revision: saved.revision });

  // From April on another rate holds. March keeps its own.
  const before = await owner.get('/payroll/tax-rules/review');
  await schedule(owner, { effective_from: '2026-04-01', brackets: [['0', 2000, '0']] });
  const stale = {
    jurisdiction: 'default',
    expected_revision: before.revision,
    effective_from: '2026-05-01',
    tax_year: 2026,
  };
  const late = owner.put('/payroll/tax-rules', {
    ...stale,
    brackets: [{ threshold_minor: '0', rate_bps: 0, fixed_minor: '0' }],
  });
  await expect(late).rejects.toMatchObject({ code: 'PAYROLL_TAX_STALE' });
  // 10 % of 40,000 is 4,000: neither the schedule from April nor the refused one touches March.
  // April itself gives 20 %, or 8,000.
  expect(await calculate(owner)).toMatchObject({ tax_withheld_minor: '400000' });
  const april = { period_start: '2026-04-01', period_end: '2026-04-30', payment_date: '2026-04-30' };
  // The year has two digits swapped. A period that far ahead needs an explicit confirmation, so a
  // slip of the keyboard doesn't start a run decades away.
  const mistyped = calculate(owner, {
    period_start: '2062-03-01',
    period_end: '2062-03-31',
    payment_date: '2026-03-31',
  });
  await expect(mistyped).rejects.toMatchObject({ code: 'FUTURE_DATE_CONFIRMATION_REQUIRED' });
  server.pass({ days: 21 });
  expect(await calculate(owner, april)).toMatchObject({ tax_withheld_minor: '800000' });
});

test('a schedule, a raise and a first day that were typed wrongly leave no trace once they are put right', async ({
  server,
}) => {
  const owner = await server.signUp();
  await openPayroll(owner);
  const byDays = { pay_basis: 'calendar_period', base_salary_minor: '3100000' };
  const imran = await employ(owner, 'Imran', '2026-01-01', byDays);
  const hina = await employ(owner, 'Hina', '2026-03-10', byDays);
  // Calculates anew each time it is called, so it shows what the current terms and schedules
  // yield, and it replaces a run that was calculated or approved before.
  const wages = async () => {
    const { payslips } = await calculate(owner);
    return payslips.map((slip: Answer) => `${slip.name} ${slip.gross_minor} ${slip.tax_minor}`);
  };
  const rules = () => owner.get('/payroll/tax-rules/review');
  // Fetches the revision for every call, as any change to the schedules makes the former one
  // stale.
  const withdrawSchedule = async () =>
    owner.delete(`/payroll/tax-rules/2026-03-01?revision=${(await rules()).revision}`);
  const pay = `/employees/${imran}/compensation`;
  // Keeps both the wages and the stored terms, so the comparison at the end would also catch an
  // entry that is left behind without changing an amount.
  const before = [await wages(), await owner.get(pay)];

  await schedule(owner, { effective_from: '2026-03-01', brackets: [['0', 1000, '0']] });
  await owner.post(pay, { ...byDays, effective_from: '2026-03-01', base_salary_minor: '6200000' });
  // The list starts with the latest terms, so the first entry is the raise.
  const [raise] = await owner.get(pay);
  const run = await calculate(owner);
  for (const step of ['approve', 'post']) await owner.post(`/payroll/runs/${run.id}/${step}`, {});
  // The refusal names the run that rests on the raise and the schedule, so the user learns which
  // one has to be reversed first.
  const isPosted = { code: 'WAGES_POSTED', message: expect.stringContaining(run.run_no) };
  await expect(withdrawSchedule()).rejects.toMatchObject(isPosted);
  await expect(owner.delete(`${pay}/${raise.id}`)).rejects.toMatchObject(isPosted);
  await owner.post(`/payroll/runs/${run.id}/reverse`, { reason: 'All of it was wrong' });
  const approved = await calculate(owner);
  await owner.post(`/payroll/runs/${approved.id}/approve`, {});
  // An approval alone doesn't hold the schedule. It can be withdrawn, and the approved run is then
  // refused at posting because its tax no longer applies.
  await withdrawSchedule();
  const posted = owner.post(`/payroll/runs/${approved.id}/post`, {});
  await expect(posted, 'with a tax that nobody owes').rejects.toMatchObject({ code: 'WAGES_CHANGED' });
  // Withdrawing something that is already gone must succeed as well, since a client that got no
  // answer will ask again.
  for (const _ of ['first', 'its answer got lost']) {
    await withdrawSchedule();
    await owner.delete(`${pay}/${raise.id}`);
  }
  expect([await wages(), await owner.get(pay)]).toEqual(before);
  // The January schedule had been given an end when the March one began. After the withdrawal it
  // must be open again, or later months would be left without tax rules.
  expect((await rules()).rules.filter(({ active }: Answer) => active)).toMatchObject([{ effective_to: null }]);

  // One that ended where the next began goes on without that one. After one for some months, the one before it holds again.
  await schedule(owner, { effective_from: '2026-07-01', brackets: [['0', 500, '0']] });
  await schedule(owner, { effective_from: '2026-04-01', brackets: [['0', 300, '0']] });
  await schedule(owner, { effective_from: '2026-02-01', effective_to: '2026-02-28', brackets: [['0', 900, '0']] });
  const active = async () =>
    (await rules()).rules.flatMap((one: Answer) => (one.active ? `${one.effective_from} ${one.effective_to}` : []));
  const others = ['2026-02-01 2026-02-28', '2026-01-01 2026-03-31'];
  expect(await active()).toEqual(['2026-07-01 null', '2026-04-01 2026-06-30', ...others]);
  await owner.delete(`/payroll/tax-rules/2026-07-01?revision=${(await rules()).revision}`);
  expect(await active()).toEqual(['2026-04-01 null', ...others]);

  const [{ employee_no }] = (await owner.get('/employees')).filter(({ id }: Answer) => id === hina);
  const right = { employee_no, name: 'Heena', job_title: '', hire_date: '2025-12-01' };
  await owner.put(`/employees/${hina}`, right);
  // With the first day moved to December she gets the full 31,000 instead of 22 days of it. Her
  // pay was entered from 10 March, so it has to follow the corrected first day.
  expect(await wages()).toEqual(['Imran 3100000 0', 'Heena 3100000 0']);
  const { id } = await calculate(owner);
  for (const step of ['approve', 'post']) await owner.post(`/payroll/runs/${id}/${step}`, {});
  // Moving the first day to 20 March would take away days whose wages are posted, so the change is
  // refused.
  const later = owner.put(`/employees/${hina}`, { ...right, hire_date: '2026-03-20' });
  await expect(later).rejects.toMatchObject({ code: 'WAGES_POSTED' });
  const taken = owner.put(`/employees/${imran}`, { ...right, hire_date: '2026-01-01' });
  await expect(taken).rejects.toMatchObject({ code: 'EMPLOYEE_NO_TAKEN' });
});

test('a raise typed for days that are paid already can be withdrawn, also where it took the place of the former pay', async ({
  server,
}) => {
  const owner = await server.signUp();
  await openPayroll(owner);
  const id = await employ(owner, 'Imran', '2026-01-01', { base_salary_minor: '3000000' });
  const { id: paid } = await calculate(owner);
  for (const step of ['approve', 'post']) await owner.post(`/payroll/runs/${paid}/${step}`, {});
  const path = `/employees/${id}/compensation`;
  // Looks up terms with the same first day and sends their revision, so they may be replaced; null
  // says that none are there yet. The returned id is what a withdrawal needs.
  const agree = async (effective_from: string, base_salary_minor: string) => {
    const same = (await owner.get(path)).find((one: Answer) => one.effective_from === effective_from);
    const terms = { effective_from, base_salary_minor, currency: 'PKR', expected_revision: same?.revision ?? null };
    return (await owner.post(path, terms)).id;
  };
  const before = await owner.get(path);
  // One raise takes the place of the terms from 1 January, the other starts in the middle of the
  // paid month. Both can go although March is posted, because that run was calculated with the
  // former pay.
  for (const day of ['2026-01-01', '2026-03-10']) {
    const raise = await agree(day, '4000000');
    await owner.delete(`${path}/${raise}`);
    expect(await owner.get(path)).toEqual(before);
  }
  const raise = await agree('2026-01-01', '4000000');
  await agree('2026-04-01', '5000000');
  await owner.delete(`${path}/${raise}`);
  // The former pay returns with an open end even though other terms start in April: terms that
  // begin later take precedence without cutting the earlier ones short.
  expect(await owner.get(path)).toMatchObject([{}, { effective_to: null, base_salary_minor: '3000000' }]);

  // The same holds for tax: this schedule is entered after March was posted, so no posted wages
  // rest on it and it can be withdrawn.
  await schedule(owner, { effective_from: '2026-03-01', brackets: [['0', 1000, '0']] });
  const { revision } = await owner.get('/payroll/tax-rules/review');
  await owner.delete(`/payroll/tax-rules/2026-03-01?revision=${revision}`);
});

test('after a raise for one month the former pay holds again, on devices too', async ({ server }) => {
  const owner = await server.signUp();
  await openPayroll(owner);
  const id = await employ(owner, 'Imran', '2026-01-01', { base_salary_minor: '100000' });
  const path = `/employees/${id}/compensation`;
  // Ending on the 28th gives one pattern for all three months. It doesn't lower the wages, since a
  // salary without a pay basis is paid in full.
  const month = (days: string) => ({
    period_start: `${days}-01`,
    period_end: `${days}-28`,
    payment_date: `${days}-28`,
  });
  const wages = async () => {
    const gross = [];
    for (const days of ['2026-01', '2026-02', '2026-03']) gross.push((await calculate(owner, month(days))).gross_minor);
    return gross.join(' ');
  };
  const bonus = { effective_from: '2026-02-01', effective_to: '2026-02-28', base_salary_minor: '150000' };
  const { revision: expected_revision } = await owner.post(path, bonus);
  expect(await wages()).toBe('100000 150000 100000');
  // Starts on the same day as the bonus, so it replaces it and needs its revision. The refused
  // attempt below, with deductions one minor unit above the pay, must not use that revision up.
  const longer = { ...bonus, effective_to: '2026-03-31', expected_revision };
  const tooMuch = owner.post(path, { ...longer, deduction_defaults: { total_minor: '150001' } });
  await expect(tooMuch).rejects.toMatchObject({ code: 'DEDUCTIONS_ABOVE_PAY' });
  const { id: saved } = await owner.post(path, longer);
  expect(await wages()).toBe('100000 150000 150000');

  const { changes } = await owner.get('/sync/pull?since=0&limit=500');
  // Takes the last change for this person, as earlier ones carry older terms. The device gets the
  // terms from oldest to newest, with the first one still open-ended, so it needs to let the later
  // start win where they overlap.
  expect(changes.findLast(({ entity_id }: Answer) => entity_id === id).payload.compensation).toMatchObject([
    { effective_from: '2026-01-01', effective_to: null, base_salary_minor: '100000' },
    { effective_from: '2026-02-01', effective_to: '2026-03-31', base_salary_minor: '150000' },
  ]);
  await owner.delete(`${path}/${saved}`);
  // Withdrawing the longer bonus brings back the one it replaced, not the plain salary: February
  // stays at 1,500 and March returns to 1,000.
  expect(await wages(), 'the shorter one is back').toBe('100000 150000 100000');
});

test('wages of a month that is locked for good stand in the next one, and are corrected there', async ({ server }) => {
  const owner = await server.signUp();
  await openPayroll(owner);
  await employ(owner, 'Imran', '2026-01-01', { base_salary_minor: '3000000' });
  const february = { period_start: '2026-02-01', period_end: '2026-02-28', payment_date: '2026-02-28' };
  const post = async () => {
    const { id } = await calculate(owner, february);
    for (const step of ['approve', 'post']) await owner.post(`/payroll/runs/${id}/${step}`, {});
    return id;
  };
  // Leaves a calculated run unposted, so that February has something to list as waiting before it
  // is locked.
  const { run_no } = await calculate(owner, february);
  const [year] = await owner.get('/fiscal-periods');
  await owner.post(`/fiscal-periods/${year.id}/months`, {});
  const month = (await owner.get('/fiscal-periods')).find(({ start_date }: Answer) => start_date === '2026-02-01');
  expect(month.waiting).toEqual([run_no]);
  await owner.post(`/fiscal-periods/${month.id}/lock`, {});
  // An account without entries up to that day may have no row, which counts as zero.
  const wagesOn = async (day: string) => {
    const { rows } = await owner.get(`/ledger/trial-balance?as_of=${day}`);
    return rows.find(({ code }: Answer) => code === '6100')?.net_debit ?? '0.00';
  };
  const id = await post();
  // February stays untouched and the 30,000 is entered on 1 March, the first day of the next
  // month. A month that is closed but not locked refuses instead, with PERIOD_CLOSED.
  expect([await wagesOn('2026-02-28'), await wagesOn('2026-03-01')]).toEqual(['0.00', '30000.00']);
  await owner.post(`/payroll/runs/${id}/reverse`, { reason: 'Wrong overtime' });
  // The reversal lands on 1 March as well, so wages and correction cancel out on the same day, and
  // the corrected run can be entered there again.
  expect(await wagesOn('2026-03-01')).toBe('0.00');
  await post();
  expect(await wagesOn('2026-03-01')).toBe('30000.00');
});

test('nobody is paid after they left, and a leave over a weekend holds up no wages for good', async ({ server }) => {
  const owner = await server.signUp();
  await openPayroll(owner);
  const byDays = { pay_basis: 'calendar_period', base_salary_minor: '3100000' };
  const daud = await employ(owner, 'Daud', '2025-01-01', { base_salary_minor: '150000', pay_basis: 'daily' });
  // Paid by the day and without attendance, Daud earns nothing, and a run of zero in total is
  // refused. Later he does appear with 0, because somebody else in that run has earned something.
  await expect(calculate(owner)).rejects.toMatchObject({ code: 'NOTHING_EARNED' });

  // A raise was planned for April, but she leaves in March. Gul had left before the office heard of it.
  const raise = { ...byDays, effective_from: '2026-04-01', base_salary_minor: '4000000' };
  // Employs somebody with a raise from April and then enters the last day. A last day before the
  // hire date is refused; one before the planned raise is accepted.
  const leave = async (name: string, termination_date: string) => {
    const id = await employ(owner, name, '2025-01-01', byDays, raise);
    const { employee_no } = (await owner.get('/employees')).find((one: Answer) => one.id === id);
    const terms = { employee_no, name, job_title: '', hire_date: '2025-01-01' };
    const early = owner.put(`/employees/${id}`, { ...terms, termination_date: '2024-12-31' });
    await expect(early).rejects.toMatchObject({ code: 'LAST_DAY' });
    await owner.put(`/employees/${id}`, { ...terms, termination_date });
    return id;
  };
  await leave('Hina', '2026-03-10');
  const gul = await leave('Gul', '2026-02-27');
  const staff = async () => (await owner.get('/employees')).map(({ name, status }: Answer) => `${name} ${status}`);
  // Hina's last day is set but hasn't passed, so she still counts as active, while Gul's has.
  expect((await staff()).sort()).toEqual(['Daud active', 'Gul left', 'Hina active']);
  const lent = { amount_minor: '100', installment_minor: '100', from_account: 'cash' };
  const advance = owner.post('/payroll/advances', { id: randomUUID(), employee_id: gul, ...lent });
  await expect(advance).rejects.toMatchObject({ code: 'EMPLOYEE_INACTIVE' });

  // Friday and Monday off, unpaid: two of four days.
  const unpaid = { code: 'UL', name: 'Unpaid leave', annual_days: '10', paid: false };
  const { id: leave_type_id } = await owner.post('/leave/types', unpaid);
  const takeOff = async (employee_id: string, start_date: string, end_date: string, days: string) => {
    const leave = await owner.post('/leave', { employee_id, leave_type_id, start_date, end_date, days });
    await owner.post(`/leave/${leave.id}/approve`, {});
  };
  // Two days of leave are spread over four calendar days, and nothing says which two. That doesn't
  // matter for daily pay, which comes from attendance.
  await takeOff(daud, '2026-03-06', '2026-03-09', '2');
  const wages = async () =>
    (await calculate(owner)).payslips.map(({ name, gross_minor }: Answer) => `${name} ${gross_minor}`);
  expect(await wages(), 'it reduces no daily pay').toEqual(['Daud 0', 'Hina 1000000']);
  // For pay by calendar days it does matter which days are off, so the same leave stops the
  // calculation with LEAVE_DAYS_UNKNOWN until both days are known.
  const iqra = await employ(owner, 'Iqra', '2025-01-01', byDays);
  await takeOff(iqra, '2026-03-06', '2026-03-09', '2');
  await takeOff(iqra, '2026-03-06', '2026-03-06', '1');
  await expect(calculate(owner)).rejects.toMatchObject({ code: 'LEAVE_DAYS_UNKNOWN' });
  // With Friday and Monday each entered singly, the two days of the longer leave are accounted
  // for. They aren't counted twice: 31 - 2 = 29 days, or 29,000.
  await takeOff(iqra, '2026-03-09', '2026-03-09', '1');
  expect(await wages()).toEqual(['Daud 0', 'Hina 1000000', 'Iqra 2900000']);
});

test('who was at work is paid in spite of unpaid leave, and leave is taken back until wages rest on it', async ({
  server,
}) => {
  const owner = await server.signUp();
  await openPayroll(owner);
  const byDays = { pay_basis: 'calendar_period', base_salary_minor: '3100000' };
  const employee_id = await employ(owner, 'Jamal', '2025-01-01', byDays);
  const unpaid = { code: 'UL', name: 'Unpaid leave', annual_days: '10', paid: false };
  const { id: leave_type_id } = await owner.post('/leave/types', unpaid);
  const leave = async (day: string, days: string) => {
    const asked = { employee_id, leave_type_id, start_date: day, end_date: day, days };
    const { id } = await owner.post('/leave', asked);
    await owner.post(`/leave/${id}/approve`, {});
    return `/leave/${id}`;
  };
  await leave('2026-03-03', '1');
  const half = await leave('2026-03-04', '0.5');
  const free = await leave('2026-03-05', '1');
  await worked(owner, employee_id, '2026-03-03');
  await worked(owner, employee_id, '2026-03-04');
  let run = await calculate(owner);
  // Presence on the 3rd outweighs the full day of leave, on the 4th the half day is still lost,
  // and on the 5th nobody was at work: 31,000 - 500 - 1,000 = 29,500.
  expect(run.gross_minor).toBe('2950000');

  const soon = await leave('2026-03-06', '1');
  const early = await calculate(owner);
  await owner.post(`/payroll/runs/${early.id}/approve`, {});
  // Cancelling is still possible while the run is merely approved. The approved payslip then lacks
  // a day that is owed, so posting is refused and the month has to be calculated again.
  await owner.post(`${soon}/cancel`, {});
  const posted = owner.post(`/payroll/runs/${early.id}/post`, {});
  await expect(posted, 'he would lose a day').rejects.toMatchObject({ code: 'WAGES_CHANGED' });
  run = await calculate(owner);
  await owner.post(`/payroll/runs/${run.id}/approve`, {});
  await owner.post(`/payroll/runs/${run.id}/post`, {});
  // Posted wages were reduced by this leave, so it can't be cancelled before the run is reversed.
  await expect(owner.post(`${free}/cancel`, {})).rejects.toMatchObject({ code: 'PAYROLL_POSTED' });
  await owner.post(`/payroll/runs/${run.id}/reverse`, { reason: 'He was at work' });
  for (const _ of ['first', 'its answer got lost']) await owner.post(`${free}/cancel`, {});
  // A cancelled leave is final; a late approval must not bring it back and take the day off again.
  await expect(owner.post(`${free}/approve`, {})).rejects.toMatchObject({ code: 'LEAVE_CANCELLED' });
  // Only the half day on the 4th is left: 31,000 - 500 = 30,500.
  expect((await calculate(owner)).gross_minor).toBe('3050000');
  await owner.post(`${half}/cancel`, {});
  expect((await calculate(owner)).gross_minor).toBe('3100000');
});

test('withheld tax is passed on, and what an employee will never pay back is written off', async ({ server }) => {
  const owner = await server.signUp();
  await openPayroll(owner, [['0', 1000, '0']]);
  const imran = await employ(owner, 'Imran', '2026-01-01', { base_salary_minor: '3000000' });
  const lent = {
    amount_minor: '500000',
    installment_minor: '100000',
    advance_date: '2026-02-01',
    from_account: 'cash',
  };
  const advance = await owner.post('/payroll/advances', { id: randomUUID(), employee_id: imran, ...lent });
  const february = { period_start: '2026-02-01', period_end: '2026-02-28', payment_date: '2026-02-28' };
  const { id } = await calculate(owner, february);
  for (const step of ['approve', 'post']) await owner.post(`/payroll/runs/${id}/${step}`, {});

  // The ids are kept, because the journal entry of the remittance, and of the write-off below, is
  // found under the id that was sent.
  const paid = { id: randomUUID(), employee_tax_minor: '300000', payment_date: '2026-03-05', from_account: 'bank' };
  await proved(owner, '/payroll/tax-remittances', paid);
  const path = `/payroll/advances/${advance.id}/write-off`;
  const givenUp = { id: randomUUID(), reason: 'Left without notice' };
  expect(await proved(owner, path, givenUp)).toMatchObject({ written_off_minor: '400000' });
  // February withheld 3,000, which has now left the bank, and kept 1,000 of the advance. The other
  // 4,000 moves from what the employee owes into an expense, so both the tax and the advance stand
  // at zero.
  expect(await balances(owner, '2110', '1010', '1150', '6500')).toEqual(['0', '-3000.00', '0', '4000.00']);

  // It was never paid: then it is due again.
  await owner.post(`/journal/${paid.id}/reverse`, {});
  // Reversing the journal entry alone is enough to make the 3,000 count as held again, so the
  // payroll figures follow the ledger.
  expect(await owner.get('/payroll/settings')).toMatchObject({ tax_held_minor: '300000' });

  // He came back.
  await owner.post(`/journal/${givenUp.id}/reverse`, {});
  expect(await owner.get('/payroll/advances')).toMatchObject([{ status: 'open', outstanding_minor: '400000' }]);
  expect(await balances(owner, '1150', '6500')).toEqual(['4000.00', '0']);
});

test('an advance that is lent after the month, and kept back from its wages, stands in neither before its day', async ({
  server,
}) => {
  const owner = await server.signUp();
  await openPayroll(owner);
  const employee_id = await employ(owner, 'Imran', '2026-01-01', { base_salary_minor: '3000000' });
  const lent = { amount_minor: '200000', installment_minor: '200000', from_account: 'cash' };
  // The day of the loan lies between the end of February and the payment date of its wages, so the
  // run keeps the money back although it was lent after the month.
  await owner.post('/payroll/advances', { employee_id, ...lent, advance_date: '2026-03-02' });
  const february = { period_start: '2026-02-01', period_end: '2026-02-28', payment_date: '2026-03-05' };
  const { id } = await calculate(owner, february);
  for (const step of ['approve', 'post']) await owner.post(`/payroll/runs/${id}/${step}`, {});
  // Reads what the employee owes as a debit and what he is owed as a credit on a given day; an
  // account without a row counts as zero.
  const owedOn = async (day: string) => {
    const { rows } = await owner.get(`/ledger/trial-balance?as_of=${day}`);
    const net = (code: string) => rows.find((row: Answer) => row.code === code)?.net_debit ?? '0.00';
    const credit = (code: string) => rows.find((row: Answer) => row.code === code)?.net_credit ?? '0.00';
    return [net('1150'), credit('2140')];
  };
  // On 28 February the full 30,000 is due and no loan exists. On 2 March the loan and its recovery
  // cancel out, and 28,000 is due. Entered at the end of February, the recovery would show a debt
  // of minus 2,000 before anything was lent.
  expect([await owedOn('2026-02-28'), await owedOn('2026-03-02')]).toEqual([
    ['0.00', '30000.00'],
    ['0.00', '28000.00'],
  ]);
  await owner.post(`/payroll/runs/${id}/reverse`, { reason: 'Wrong overtime' });
  // After the reversal nothing is left in February, and the 2,000 is owed from the day it was
  // lent.
  expect([await owedOn('2026-02-28'), await owedOn('2026-03-02')]).toEqual([
    ['0.00', '0.00'],
    ['2000.00', '0.00'],
  ]);
});
