/*
 * Tests payslips and the payroll register, both built from one posted run with two payslips. The
 * fixtures hold whole minor units that agree on three levels: the parts within a payslip, the
 * payslips with the run, and what was paid and remains with the net pay. Refusals are provoked by
 * changing the run, a payslip or the summary row. The last tests find the currency in the pay
 * history and read a register row through requests that can be overtaken midway.
 */
import { expect, test } from 'vitest';
import { documentIdentity } from '../../../public/services/papers/letterhead.ts';
import {
  payrollSlipModel,
  readPayrollCurrency,
  validatePayrollReview,
} from '../../../public/services/papers/payroll-document.ts';
import {
  payrollRegisterCsvRows,
  payrollRegisterModel,
  readPayrollRegisterRow,
} from '../../../public/services/papers/payroll-register.ts';
import { moneyIn } from '../../shared/money/fixture.ts';

const money = moneyIn('PKR');
const identity = documentIdentity({ business_name: 'Corner shop' });
/**
 * The number fills the last twelve digits, so idOf(10) ends in 000000000010 and the result keeps
 * the form of a version 7 UUID.
 */
const idOf = (number: number) => `00000000-0000-7000-8000-${String(number).padStart(12, '0')}`;

/**
 * The sums hold: 900 + 100 + 0 + 0 = 1000 gross, and 1000 - 50 - 30 - 20 = 900 net. Employer
 * contributions stand outside both. Numbers and strings of digits are mixed, as the reader takes
 * either.
 */
const slip = {
  id: idOf(10),
  employee_id: idOf(20),
  payroll_run_id: idOf(1),
  employee_no: 'E-1',
  name: 'Bilal',
  currency_id: idOf(30),
  base_salary_minor: 900,
  overtime_minor: '100',
  allowances_minor: 0,
  bonuses_minor: 0,
  gross_minor: 1000,
  tax_minor: 50,
  deductions_minor: 30,
  advances_recovered_minor: 20,
  net_pay_minor: '900',
  employer_contributions_minor: 70,
};
const other = { ...slip, id: idOf(11), employee_id: idOf(21), employee_no: 'E-2', name: 'Sana' };
const summary = {
  id: idOf(1),
  period_id: idOf(2),
  run_no: 'PR-3',
  period_start: '2026-03-01',
  period_end: '2026-03-31',
  payment_date: '2026-04-05',
};
/**
 * The totals are twice one payslip: 2000 gross, 100 tax, 60 deductions, 40 advances and 1800 net.
 * The settlement fits as well, with 800 paid + 1000 remaining = 1800. A change to one of these
 * figures has to be matched in the others.
 */
const run = {
  id: idOf(1),
  period_id: idOf(2),
  run_no: 'PR-3',
  status: 'posted',
  journal_entry_id: idOf(3),
  gross_minor: 2000,
  tax_withheld_minor: 100,
  employee_deductions_minor: 60,
  advances_recovered_minor: 40,
  net_pay_minor: 1800,
  net_paid_minor: 800,
  net_remaining_minor: 1000,
  payslips: [slip, other],
};
/**
 * Asks for the second payslip, so a model that just took the first would show Bilal instead of
 * Sana.
 */
const payslip = (change: object = {}, row: object = {}) =>
  payrollSlipModel({ ...run, ...change }, { ...summary, ...row }, idOf(11), 'PKR', money, identity);

test('a payslip shows how the pay came about', () => {
  const { party, date, rows, totals, notes } = payslip({ status: 'reversed' });
  expect([party, date]).toEqual(['E-2 · Sana', '2026-03-01 to 2026-03-31']);
  expect(rows.map(([, amount]) => amount)).toEqual([
    ...['9.00', '1.00', '0.00', '0.00', '10.00', '0.50', '0.30', '0.20'],
  ]);
  expect(totals).toEqual([
    ['Net pay', '9.00'],
    ['Employer contributions', '0.70'],
  ]);
  expect(notes).toMatch(/^This payroll run was reversed\..* Status: reversed\. Scheduled payment date: 2026-04-05\.$/);
  // A run that was calculated again for other days stays in the list.
  expect(payslip({ status: 'cancelled' }).notes).toMatch(/^Calculation only; .* Status: cancelled\./);
});

const INVALID = 'Payroll contains an invalid amount';
/**
 * Changes the second payslip and leaves the totals of the run alone, so such a change may break
 * more than one sum.
 */
const withSlip = (change: object) => ({ payslips: [slip, { ...other, ...change }] });

test.each([
  [{ run_no: 'PR-4' }, 'Selected payroll run identity has changed'],
  [{ payslips: [] }, 'Payslip detail is unavailable'],
  [withSlip({ tax_minor: '12.50' }), INVALID],
  [withSlip({ tax_minor: 1250.5 }), INVALID],
  [withSlip({ tax_minor: 51 }), 'A payslip does not reconcile to gross pay'],
  [{ gross_minor: 2001 }, 'Run totals differ from the payslips'],
  [withSlip({ employee_id: slip.employee_id }), 'Payslip identity is unavailable'],
  [withSlip({ bonuses_minor: 1 }), 'Payslip pay components do not reconcile'],
  [{ status: 'draft' }, 'Payroll document status is unavailable'],
  [{ net_remaining_minor: 999 }, 'Payroll settlement does not reconcile'],
])('a run with %j has no payslips', (change, refusal) => {
  expect(() => payslip(change)).toThrow(refusal);
});

test('a run is paid on a day, and its period has an order', () => {
  for (const row of [{ payment_date: null }, { period_start: '2026-04-01' }]) {
    expect(() => payslip({}, row)).toThrow('Payroll period is unavailable');
  }
  // The review gives amounts back as bigint, although the run held plain numbers.
  expect(validatePayrollReview(run)).toMatchObject({ gross_minor: 2000n, net_pay_minor: 1800n });
});

test('the register has the posted runs, as a paper and as a file', () => {
  const entries = [{ run, summary }];
  const { rows, totals } = payrollRegisterModel(entries, 'PKR', money, identity);
  // Deductions and advances, 1.00 together, have no column here, which is why 20.00 less 1.00 tax
  // is not the 18.00 shown.
  expect(rows).toEqual([['PR-3 · 2026-03-01 to 2026-03-31', '20.00', '1.00', '18.00', '8.00', '10.00']]);
  expect(totals.at(-1)).toEqual(['Net remaining', '10.00']);
  // Comparing the JSON text also fixes the order of the columns, which an equality check on
  // objects would ignore.
  expect(JSON.stringify(payrollRegisterCsvRows(entries, 'PKR', money))).toBe(
    '[{"Run":"PR-3","From":"2026-03-01","To":"2026-03-31","Currency":"PKR","Gross":"20.00","Tax":"1.00","Net accrued":"18.00","Cash settled":"8.00","Net remaining":"10.00"}]',
  );
  // The 101 copies of one run are refused with a message about the complete register, before their
  // being duplicates matters; two copies are refused as duplicates.
  for (const [wrong, refusal] of [
    [Array(101).fill(entries[0]), 'A complete posted payroll register is unavailable'],
    [[...entries, ...entries], 'Posted payroll register source has changed'],
    [[{ run: { ...run, status: 'approved' }, summary }], 'Posted payroll register source has changed'],
  ] as const) {
    expect(() => payrollRegisterCsvRows(wrong, 'PKR', money)).toThrow(refusal);
  }
});

const pay = (employee_id: string, currency: string) => ({ employee_id, currency_id: idOf(30), currency });

// The lookup returns the same list whoever is asked about, so entries have to be matched by
// employee_id. With pay for idOf(20) alone, the other employee has no currency. Two codes for one
// employee are ambiguous, while one code each that differ are mixed.
test.each([
  [[pay(idOf(20), 'PKR'), pay(idOf(21), 'PKR')], 'PKR'],
  [[pay(idOf(20), 'PKR')], 'Saved payslip currency is unavailable'],
  [[pay(idOf(20), 'PKR'), pay(idOf(20), 'USD')], 'Saved payslip currency is ambiguous'],
  [[pay(idOf(20), 'PKR'), pay(idOf(21), 'USD')], 'Mixed payroll currencies need separate documents'],
])('the currency of payslips stands with the pay: %j', async (history, outcome) => {
  // The first payslip is passed twice, and the repetition must not change the outcome.
  const found = readPayrollCurrency([slip, other, slip], async () => history);
  expect(await found.catch(({ message }: Error) => message)).toBe(outcome);
});

test('a row of the register is read anew, and forgotten once its list is gone', async () => {
  const asked: string[] = [];
  const read = async (path: string) => {
    asked.push(path);
    return path.startsWith('/payroll') ? run : [pay(idOf(20), 'PKR'), pay(idOf(21), 'PKR')];
  };
  expect(await readPayrollRegisterRow(summary, read, money)).toMatchObject({ Run: 'PR-3', 'Cash settled': '8.00' });
  expect(asked).toEqual([
    `/payroll/runs/${idOf(1)}`,
    `/employees/${idOf(20)}/compensation`,
    `/employees/${idOf(21)}/compensation`,
  ]);
  // The list asked already holds 3 paths, and the callback tells whether the row is still wanted.
  // Requesting the run makes it 4, so the row is dropped as undefined. The next call starts from
  // 4: the run makes 5 and is still wanted, then the compensation requests reach 6 and the call
  // rejects instead.
  expect(await readPayrollRegisterRow(summary, read, money, () => asked.length < 4)).toBeUndefined();
  await expect(readPayrollRegisterRow(summary, read, money, () => asked.length < 6)).rejects.toThrow(
    'The payroll review changed',
  );
});
