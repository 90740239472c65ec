import { CodedError } from '../../packages/shared/coded-error.ts';
import { divRound, writeDecimal } from '../../packages/shared/decimal.ts';
import { type Minor, pageMoney } from '../shared/money.ts';

/** The books of a range of days, account by account. Amounts are the digits of minor units. */
export interface LocalFinancialReport {
  currency: string;
  asOf: string;
  from?: string | null | undefined;
  rows: LocalReportRow[];
  totalDebitMinor: string;
  totalCreditMinor: string;
  differenceMinor: string;
  balanced: boolean;
  /** What was sold, without other income. */
  revenueMinor: string;
  otherIncomeMinor: string;
  expensesMinor: string;
  netMinor: string;
}

export interface LocalReportRow {
  id: string;
  code: string;
  name: string;
  type: string;
  /** Debit minus credit inside the range. The other amounts count from the start of the book. */
  periodNetDebitMinor: string;
  debitMinor: string;
  creditMinor: string;
  netDebitMinor: string;
  netCreditMinor: string;
}

/** What every trial balance says: an accountant who prepares a year from it must take off the years before. */
export const SINCE_BEGINNING = 'Income and expenses run since the books began, not since the start of the year.';

export interface ReportRange {
  from?: string | undefined;
  to: string;
}

/** The report of the device book. Without an open book it fails: an empty report would read as zero balances. */
export function readLocalFinancialReport({ from, to }: ReportRange): LocalFinancialReport {
  const book = globalThis.__ZarlenCanonicalRead;
  if (!book?.available() || !book.financialReport) {
    throw new CodedError('NO_CANONICAL_BOOK', 'The canonical accounting book is unavailable on this device.');
  }
  return book.financialReport({ from, to });
}

/** Minor units as plain decimal text in today's decimals of the currency. */
export function reportMajor(minor: Minor, currency: string): string {
  return pageMoney('Exact money formatter is unavailable').format(minor, currency);
}

/** An amount divided by a count, as text. The average of nothing is zero. */
export function reportAverage(value: string, count: number, currency: string, asOf?: string): string {
  if (!Number.isSafeInteger(count) || count < 0) throw new Error('Invalid report count');
  const { amount, exponent } = parseAmount(value, currency, asOf);
  return writeDecimal(count === 0 ? 0n : divRound(amount, BigInt(count)), exponent);
}

/** Net as a percentage of revenue with one decimal, without the sign "%"; "—" where no revenue is above zero. */
export function reportMargin(net: string, revenue: string, currency: string, asOf?: string): string {
  const { amount: earned } = parseAmount(net, currency, asOf);
  const { amount: sold } = parseAmount(revenue, currency, asOf);
  return sold <= 0n ? '—' : writeDecimal(divRound(earned * 1000n, sold), 1);
}

function parseAmount(value: string, currency: string, asOf?: string) {
  const engine = globalThis.ZarlenV6OfflineEngine;
  if (!engine) throw new Error('Canonical report arithmetic is unavailable');
  return engine.Money.parse(value, currency, 'HALF_UP', asOf);
}
