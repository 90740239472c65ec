import { isOtherIncome } from '../../accounting-core/chart.ts';
import { isCalendarDay } from '../../shared/calendar-day.ts';
import { CodedError } from '../../shared/coded-error.ts';
import { type CurrencyInfo, getCurrency } from '../../shared/currency.ts';
import { sum } from '../../shared/decimal.ts';
import { isDigits } from '../../shared/exact-text.ts';
import type { SqliteLike } from '../sqlite-like.ts';
import { type Account, type AccountTotals, accountTotals } from './ledger-totals.ts';

/** The accounts at the end of a period, and what the period brought. Amounts are minor units as text. */
export interface FinancialReport {
  currency: string;
  asOf: string;
  from?: string;
  /** The accounts in the order of their codes. */
  rows: ReportRow[];
  totalDebitMinor: string;
  totalCreditMinor: string;
  differenceMinor: string;
  balanced: boolean;
  /** What was earned, without other income, such as what the sale of an asset brought or lost. */
  revenueMinor: string;
  otherIncomeMinor: string;
  expensesMinor: string;
  netMinor: string;
}

export interface ReportRow extends Account {
  /** How many lines were posted to it. */
  lines: number;
  /** What the period alone brought, as debit less credit and without opening balances. */
  periodNetDebitMinor: string;
  debitMinor: string;
  creditMinor: string;
  netDebitMinor: string;
  netCreditMinor: string;
}

export interface ReportRange {
  /** The first day; the beginning of the book when absent. */
  from?: string | null | undefined;
  to: string;
}

/** `groupOf`: the group of an account in the chart, by its code; the book doesn't keep it. */
export function localFinancialReport(
  db: SqliteLike,
  currency: string,
  { from, to }: ReportRange,
  groupOf?: (code: string) => unknown,
): FinancialReport {
  const home = getCurrency(currency, to);
  if (!isCalendarDay(to) || (from && (!isCalendarDay(from) || from > to))) throw new Error('Invalid report date range');
  refuseOtherMoney(db, home, to);

  const accounts = accountTotals(db, { to, period: { from: from || undefined } }).map(readTotals);
  const debits = sum(accounts.map(({ debit }) => debit));
  const credits = sum(accounts.map(({ credit }) => credit));
  const netOf = (type: string) =>
    sum(accounts.filter(({ account }) => account.type.toLowerCase() === type).map(({ periodNet }) => periodNet));
  const income = -netOf('income');
  const other = -sum(
    accounts
      .filter(
        ({ account: { code, type } }) =>
          type.toLowerCase() === 'income' && isOtherIncome({ code, group: groupOf?.(code) }),
      )
      .map(({ periodNet }) => periodNet),
  );
  const expenses = netOf('expense');
  return {
    currency: home.code,
    asOf: to,
    ...(from && { from }),
    rows: accounts.map(({ account, debit, credit, periodNet }) => ({
      ...account,
      periodNetDebitMinor: String(periodNet),
      debitMinor: String(debit),
      creditMinor: String(credit),
      netDebitMinor: String(debit > credit ? debit - credit : 0n),
      netCreditMinor: String(credit > debit ? credit - debit : 0n),
    })),
    totalDebitMinor: String(debits),
    totalCreditMinor: String(credits),
    differenceMinor: String(debits - credits),
    balanced: debits === credits,
    revenueMinor: String(income - other),
    otherIncomeMinor: String(other),
    expensesMinor: String(expenses),
    netMinor: String(income - expenses),
  };
}

/** What a day brought after all its costs: what `netMinor` of its own report says, without adding up the days before it. */
export function earnedOn(db: SqliteLike, currency: string, day: string): bigint {
  refuseOtherMoney(db, getCurrency(currency, day), day);
  const posted = accountTotals(db, { to: day, since: day }).map(readTotals);
  const results = posted.filter(({ account }) => /^(income|expense)$/i.test(account.type));
  return -sum(results.map(({ periodNet }) => periodNet));
}

/** Amounts of another currency, or of the days when this one had other decimals, don't add up with the rest. */
function refuseOtherMoney(db: SqliteLike, { code, validFrom = '' }: CurrencyInfo, to: string): void {
  const other = db.get(
    'SELECT 1 FROM account_days WHERE lines > 0 AND entry_date <= ? AND (currency <> ? OR entry_date < ?) LIMIT 1',
    [to, code, validFrom],
  );
  if (!other) return;
  throw new CodedError(
    'LOCAL_REPORT_FX_UNAVAILABLE',
    'This local book needs functional currency translation before it can be reported. Connect to read the server report.',
  );
}

function readTotals({ debit, credit, periodNet, ...account }: AccountTotals) {
  if (!isDigits(debit) || !isDigits(credit)) throw new Error('Invalid canonical minor-unit amount');
  return { account, debit: BigInt(debit), credit: BigInt(credit), periodNet: BigInt(periodNet) };
}
