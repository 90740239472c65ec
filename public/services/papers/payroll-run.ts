/*
 * Decides whether a payroll run from the server may be shown, and reads it into a typed form.
 * readPayrollRun ties the run to the row chosen on the screen, has validatePayrollReview reconcile
 * slips and totals, then checks each slip's identity and earnings and the settlement. Any mismatch
 * refuses the whole run. Sums are done in bigint minor units, and text is made only at the end by
 * the writer from payrollAmounts.
 */
import { isDigits } from '../../../packages/shared/exact-text.ts';
import { isRecord } from '../../../packages/shared/record.ts';
import { isUuid } from '../../../packages/shared/uuid.ts';
import type { ExactMoney } from '../../shared/money.ts';
import { payFields } from '../../shared/pay-lines.ts';
import {
  type Fields,
  fieldsOf,
  isCount,
  isFilledList,
  isIdentityText,
  isOneOf,
  must,
  readRows,
  refuse,
} from '../answers/answer-reading.ts';
import { financialDate } from '../financial-summary.ts';
import { sumOf } from './paper-source.ts';

export type PayrollMoney = Pick<ExactMoney, 'currencyExponent' | 'format'>;

/** The totals of a run, each with the field of the payslips that it sums up. */
const TOTALS = {
  gross_minor: 'gross_minor',
  tax_withheld_minor: 'tax_minor',
  employee_deductions_minor: 'deductions_minor',
  advances_recovered_minor: 'advances_recovered_minor',
  net_pay_minor: 'net_pay_minor',
} as const;

export type PayrollTotals = Record<keyof typeof TOTALS, bigint>;

/** A run that is the one in the list, and adds up. */
export interface PayrollRun {
  /**
   * The run's fields as received. Amounts in it are still raw values and go through payrollMinor
   * wherever they are used.
   */
  readonly record: Fields;
  readonly number: string;
  readonly status: PayrollStatus;
  readonly period: PayrollPeriod;
  readonly slips: readonly Fields[];
}

export interface PayrollPeriod {
  readonly start: string;
  readonly end: string;
  readonly payday: string;
}

/**
 * Serves both as the source of the type and as the list that the received status is checked
 * against.
 */
const STATUSES = ['calculated', 'approved', 'posted', 'paid', 'reversed', 'cancelled'] as const;
export type PayrollStatus = (typeof STATUSES)[number];

/** Fails unless every payslip comes to its gross pay, and all of them to the totals of the run, which it gives. */
export function validatePayrollReview(run: unknown): PayrollTotals {
  const record = fieldsOf(run);
  const minor = (value: unknown) => payrollMinor(value, 'Payroll contains an invalid amount');
  const slips = must(isFilledList, 'Payslip detail is unavailable')(record.payslips).map(fieldsOf);
  for (const slip of slips) {
    // What is kept back plus the net must give the gross: 15000 + 85000 for a gross of 100000.
    const parts = payFields('kept back', 'net').map((field) => minor(slip[field]));
    if (minor(slip.gross_minor) !== sumOf(parts)) refuse('A payslip does not reconcile to gross pay');
  }
  // Each total must equal its field summed over the slips: tax_minor of 7000 and 8000 needs a
  // tax_withheld_minor of 15000. A missing value is refused as an invalid amount, not taken as
  // zero.
  const sums = Object.entries(TOTALS).map(([total, field]) => {
    const sum = sumOf(slips.map((slip) => minor(slip[field])));
    return minor(record[total]) === sum ? [total, sum] : refuse('Run totals differ from the payslips');
  });
  return Object.fromEntries(sums) as PayrollTotals;
}

/** Reads a run before anything is printed of it. `summary` is its row in the list on the screen. */
export function readPayrollRun(run: unknown, summary: unknown): PayrollRun {
  const record = fieldsOf(run);
  const selected = fieldsOf(summary);
  // Two missing run numbers would count as equal here; the check of run_no just below catches that
  // case.
  const isSame =
    ['id', 'period_id'].every((name) => isUuid(record[name]) && record[name] === selected[name]) &&
    record.run_no === selected.run_no;
  if (!isSame) refuse('Selected payroll run identity has changed');
  const number = must(isIdentityText, 'Payroll number is unavailable')(record.run_no);
  // Has to come before the slips are read: it proves that payslips is a filled list, which the
  // cast below relies on.
  validatePayrollReview(record);
  // The dates are those of the list row; the period_id compared above links them to the run.
  const period = periodOf(selected);

  // Slip ids are checked through isNew; this set also stops a second slip for the same employee
  // under another id.
  const employees = new Set<unknown>();
  const slips = readRows(
    record.payslips as unknown[],
    (row, isNew) => {
      // A row that is no record becomes an empty one, which then fails the identity check with a
      // proper sentence.
      const slip = isRecord(row) ? row : {};
      const { id, employee_id } = slip;
      const isKnown = isUuid(id) && isUuid(employee_id) && slip.payroll_run_id === record.id;
      if (!isKnown || !isNew(id) || employees.has(employee_id)) refuse('Payslip identity is unavailable');
      employees.add(employee_id);
      must(isIdentityText, 'Employee number is unavailable')(slip.employee_no);
      must(isIdentityText, 'Employee name is unavailable')(slip.name);
      // The second way to reach the gross: the earned parts, such as 60000 + 40000, must give the
      // same 100000 as the check in validatePayrollReview.
      const earned = payFields('earned').map((field) => payrollMinor(slip[field]));
      if (sumOf(earned) !== payrollMinor(slip.gross_minor)) {
        refuse('Payslip pay components do not reconcile');
      }
      return slip;
    },
    'payslips',
  );

  const status = must(isOneOf(...STATUSES), 'Payroll document status is unavailable')(record.status);
  // Paid and remaining must make up the net: 50000 + 35000 for 85000.
  const settled = payrollMinor(record.net_paid_minor) + payrollMinor(record.net_remaining_minor);
  if (payrollMinor(record.net_pay_minor) !== settled) refuse('Payroll settlement does not reconcile');
  return { record, number, status, period, slips };
}

/** A whole number of minor units, which is never below zero. */
export function payrollMinor(value: unknown, sentence = 'Exact payroll amount is unavailable'): bigint {
  // Digits in text are accepted so that amounts beyond the exact range of a number keep every
  // unit.
  return isCount(value) || isDigits(value) ? BigInt(value) : refuse(sentence);
}

/** Writes the amounts of a run in the decimals of its last day. */
export function payrollAmounts(currency: string, { end }: PayrollPeriod, money: PayrollMoney) {
  return (value: unknown): string => {
    const minor = payrollMinor(value);
    // Minor units mean nothing without their scale: 12345 is 123.45 with two decimals but 12.345
    // with three. If the scale on the run's last day differs from the one given without a date,
    // nothing is written.
    if (money.currencyExponent(currency, end) !== money.currencyExponent(currency)) {
      refuse('Historical payroll currency scale needs a confirmed contract');
    }
    return money.format(minor, currency, end);
  };
}

function periodOf({ period_start, period_end, payment_date }: Fields): PayrollPeriod {
  const [start, end, payday] = [period_start, period_end, payment_date].map(financialDate);
  // A period of one day passes. The order is compared as text, so it depends on financialDate
  // giving the year first. The payment date is not compared with the period.
  if (!start || !end || !payday || start > end) refuse('Payroll period is unavailable.');
  return { start, end, payday };
}
