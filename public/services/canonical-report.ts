import type { FinancialReport } from '../../packages/database/reads/ledger-report.ts';
import { divRound, writeDecimal } from '../../packages/shared/decimal.ts';
import { type Minor, pageMoney } from '../shared/money.ts';
import { bookFigures } from './book/whole-book.ts';

/** What every trial balance says: an accountant who prepares a year from it must take off the years before. */
export const SINCE_BEGINNING = 'Income and expenses run since the books began, not since the start of the year.';

export interface ReportRange {
  from?: string | undefined;
  to: string;
}

/** The report of the device book. Without an open book it fails: an empty report would read as zero balances. */
export function readLocalFinancialReport({ from, to }: ReportRange): FinancialReport {
  return bookFigures().financialReport({ from, to });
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
