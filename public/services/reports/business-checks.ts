import { isDigits, isSignedDigits } from '../../../packages/shared/exact-text.ts';
import { isRecord } from '../../../packages/shared/record.ts';
import { isUuid } from '../../../packages/shared/uuid.ts';
import {
  type Check,
  dayOr,
  type Fields,
  isBoolean,
  isOneOf,
  must,
  readFields,
  readRows,
  refuse,
} from '../answers/answer-reading.ts';
import { amountMinor } from '../financial-summary.ts';
import { taxCashMonth } from '../tax-cash-contract.ts';

/** What the server's answers say that somebody should look at. An answer that contradicts itself is refused, never taken for an all-clear. */

export interface PayrollAttention {
  /** Posted runs with wages that should have been paid. */
  due: number;
  /** Posted runs with wages that are to be paid later. */
  upcoming: number;
  /** Runs that are calculated, but in no account yet. */
  unposted: number;
  /** How many of the latest runs were looked at; there may be older ones. */
  examined: number;
}

export interface TaxAttention {
  from: string;
  to: string;
  needsReview: boolean;
}

export interface BankAttention {
  needsReview: boolean;
}

const MOST_RUNS = 100;
const STATUSES = ['calculated', 'approved', 'posted', 'paid', 'reversed', 'cancelled'] as const;

const record: Check<Fields> = must(isRecord, 'Check data is unavailable');
const day = dayOr('Check date is unavailable');
const identity = must(isUuid, 'Check identity is unavailable');
const wages = must(isDigits, 'Payroll amount is unavailable');

export function readPayrollAttention(source: unknown, through: string): PayrollAttention {
  const until = day(through);
  if (!Array.isArray(source) || source.length > MOST_RUNS) return refuse('Payroll checks are unavailable');
  const found = { due: 0, upcoming: 0, unposted: 0, examined: source.length };
  readRows(source, (row, isNew) => {
    const run = record(row);
    if (!isNew(identity(run.id))) refuse('Payroll repeats a run');
    const {
      period_start: start,
      period_end: end,
      payment_date: payable,
    } = readFields(run, {
      period_start: day,
      period_end: day,
      payment_date: day,
    });
    const { status } = run;
    if (start > end || !isOneOf(...STATUSES)(status)) return refuse('Payroll status or period is unavailable');
    const amounts = readFields(run, { net_pay_minor: wages, net_paid_minor: wages, net_remaining_minor: wages });
    const left = BigInt(amounts.net_remaining_minor);
    const agrees = BigInt(amounts.net_paid_minor) + left === BigInt(amounts.net_pay_minor);
    if (!agrees || (status === 'paid' && left > 0n)) refuse('Payroll settlement status is inconsistent');
    if (status === 'posted' && left > 0n) found[payable <= until ? 'due' : 'upcoming'] += 1;
    if (status === 'calculated' || status === 'approved') found.unposted += 1;
  });
  return found;
}

/** What the tax report of a whole calendar month says that somebody should look at. */
export function readTaxAttention(source: unknown, currency: string, month: string): TaxAttention {
  const scope = monthOf(month);
  const report = record(source);
  const { from, to } = readFields(report, { from: day, to: day });
  const { reconciled } = report;
  if (report.currency !== currency || from !== scope.from || to !== scope.to || !isBoolean(reconciled)) {
    return refuse('Tax report scope is unavailable');
  }
  const [output, input] = ['output_difference', 'input_difference', 'net_tax'].map((name) =>
    amountMinor(report[name], currency, to),
  );
  if (reconciled !== (output === 0n && input === 0n)) refuse('Tax reconciliation status is inconsistent');
  return { from, to, needsReview: !reconciled };
}

function monthOf(month: string) {
  try {
    return taxCashMonth(month);
  } catch {
    return refuse('Choose a valid tax month');
  }
}

/** Whether the books and the latest statement of the bank that was chosen come to the same. */
export function readBankAttention(source: unknown, bank: { readonly id: string }, through: string): BankAttention {
  const report = record(source);
  if (report.bank_account_id !== bank.id || day(report.as_of) !== through) {
    refuse('Bank check belongs to another account or date');
  }
  const amount = must(isSignedDigits, 'Bank check amount is unavailable');
  const { difference_minor } = readFields(report, {
    ledger_balance_minor: amount,
    statement_balance_minor: amount,
    difference_minor: amount,
  });
  return { needsReview: BigInt(difference_minor) !== 0n };
}
