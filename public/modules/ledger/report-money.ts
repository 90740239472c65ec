/*
 * Checks a statement against the days and account it was asked for and hands back the function
 * that formats its cells, so a caller gets that function only once the checks have passed.
 * reportMoney tests currency and days first, then what is particular to the kind; checkLedger does
 * this for a single account. The first check that fails throws, and nothing is returned.
 */
import { magnitude } from '../../../packages/shared/decimal.ts';
import { cellAmount } from '../../components/statements/statement-header.ts';
import { type Fields, fieldsOf, refuse } from '../../services/answers/answer-reading.ts';
import {
  balanceSheetCsvRows,
  generalLedgerCsvRows,
  profitLossCsvRows,
  trialBalanceCsvRows,
} from '../../services/files/statement-rows.ts';
import { amountMinor, financialDate, summaryCurrency } from '../../services/financial-summary.ts';
import { pageMoney } from '../../shared/money.ts';
import type { StatementScope } from './statement-scope.ts';

/**
 * The keys are also the kinds reportMoney accepts.
 */
const EXPORTS = {
  tb: trialBalanceCsvRows,
  pl: profitLossCsvRows,
  bs: balanceSheetCsvRows,
  gl: generalLedgerCsvRows,
} as const;

/** The figure of a cell, or a refusal. */
export type CellFigure = (value: unknown) => string;

/**
 * Proves a statement before a figure of it is shown: it is the ledger's, in the business's money, for exactly the days that were
 * asked for, it adds up, and every amount in it is exact. What gives no proof is refused whole.
 */
export function reportMoney(
  statement: Fields,
  kind: keyof typeof EXPORTS,
  scope: StatementScope,
  accountId?: string,
): CellFigure {
  const currency = summaryCurrency();
  if (!currency || statement.canonical !== true || statement.currency !== currency) {
    refuse('Canonical report currency does not match this business');
  }
  const [asOf, from, to] = [scope.as_of, scope.from, scope.to].map(dayOf);
  // A missing as_of is fine, an empty one is refused.
  if (scope.as_of !== undefined && !asOf) refuse('Choose a valid report date');
  if (from && to && from > to) refuse('From date must not be after To date');
  const minor = (value: unknown) => amountMinor(value, currency, asOf);

  if (asOf && dayOf(statement.as_of) !== asOf) refuse('Report date does not match the selected date');
  // An open day must be open in the answer too: undefined only equals undefined.
  if (kind === 'pl' && (dayOf(statement.from) !== from || dayOf(statement.to) !== to)) {
    refuse('Report dates do not match the selected period');
  }
  if (kind === 'gl') checkLedger(statement, { currency, from, to }, accountId);
  if (kind === 'tb' || kind === 'bs') {
    const { balanced, totD, totC, difference, totals } = statement;
    if (typeof balanced !== 'boolean') refuse('Report balance status is unavailable');
    const { A, LE } = fieldsOf(totals);
    // The gap is counted in whole minor units, as a bigint. With two decimals, totD 100.50 and
    // totC 100.00 give 50n, so difference must be 0.50 and balanced false. A statement out of
    // balance passes as long as it says so.
    const gap = kind === 'tb' ? minor(totD) - minor(totC) : minor(A) - minor(LE);
    if (kind === 'tb' && (minor(difference) !== magnitude(gap) || balanced !== (gap === 0n))) {
      refuse('Trial balance status is inconsistent');
    }
    if (kind === 'bs' && balanced !== (gap === 0n)) refuse('Balance sheet status is inconsistent');
  }
  // What an export couldn't carry isn't shown either.
  EXPORTS[kind](kind === 'gl' ? { ...statement, from: scope.from, to: scope.to } : statement);

  const day = asOf ?? to;
  return (value) => {
    // Only the refusal matters here; the result is dropped and the value as it came is formatted.
    amountMinor(value, currency, day);
    return cellAmount(String(value), currency, day);
  };
}

interface LedgerDays {
  readonly currency: string;
  readonly from: string | undefined;
  readonly to: string | undefined;
}

function checkLedger(statement: Fields, { currency, from, to }: LedgerDays, accountId: string | undefined): void {
  // Without an accountId this passes only if the statement names no id either.
  if (fieldsOf(statement.account ?? statement._acc).id !== accountId) {
    refuse('Ledger account does not match the selected account');
  }
  const rows = Array.isArray(statement.rows) ? statement.rows : [];
  const days = new Set(rows.map((row) => dayOf(fieldsOf(row).date)));
  // One number of decimals has to hold for the whole ledger: today's, that of the last day and
  // that of each day with a row. With 2, 2 and 0 the set has two members and the ledger is
  // refused.
  const decimals = [undefined, to, ...days].map((day) => pageMoney().currencyExponent(currency, day));
  if (new Set(decimals).size > 1) {
    refuse('Historical ledger currency scale requires an authoritative reporting policy');
  }
  for (const day of days) {
    // Both ends count as inside; a row without a day is refused.
    if (!day || (from && day < from) || (to && day > to)) refuse('Journal date does not match the selected period');
  }
}

/** None for what is open. */
const dayOf = (value: unknown) => financialDate(value || undefined);
