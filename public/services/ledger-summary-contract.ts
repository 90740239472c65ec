/*
 * Decides whether a ledger summary can be shown, and turns its exact amounts into minor units and
 * screen text. The check hands its own amount reader down to isSummary; that reader throws on a
 * bad amount, and readable turns the throw into false, so one unreadable figure rejects the whole
 * summary. Formatting runs the other way, from text through minor units to grouped text. The
 * functions are gathered in one object, which the install function publishes under a global name.
 */
import { divRound, writeDecimal } from '../../packages/shared/decimal.ts';
import { decimalsIn, isSignedDecimal } from '../../packages/shared/exact-text.ts';
import { isRecord } from '../../packages/shared/record.ts';
import { groupThousands } from '../shared/group-thousands.ts';
import { type Minor, pageMoney } from '../shared/money.ts';
import { publish } from '../shared/publish.ts';
import { isBoolean, isCount, isText, refuse } from './answers/answer-reading.ts';

/** The server's view of the ledger for a period. Amounts are exact texts in the business's currency. */
export interface LedgerSummary {
  readonly currency: string;
  readonly source: 'ledger';
  /**
   * False is still readable: the check asks for a boolean, not for a balanced ledger.
   */
  readonly balanced: boolean;
  readonly entry_count: number;
  readonly period: { readonly from: string; readonly to: string };
  readonly revenue: string;
  readonly cogs: string;
  readonly gross_profit: string;
  readonly expenses: string;
  readonly net_profit: string;
  readonly drift: string;
  readonly reconciliation: LedgerReconciliation;
}

/** How the ledger compares with the documents, or why that isn't known. */
export type LedgerReconciliation =
  | { readonly available?: true; readonly agrees: boolean; readonly differences: readonly LedgerDifference[] }
  | { readonly available: false; readonly agrees: null; readonly reason: string; readonly differences: readonly [] };

export interface LedgerDifference {
  readonly figure: string;
  readonly ledger: string;
  readonly documents: string;
  readonly difference: string;
}

export interface LedgerSummaryContract {
  /** True for a complete summary in this currency. Without one, no ledger figure is shown. */
  readable(value: unknown, currency: string): value is LedgerSummary;
  minor(text: unknown, currency: string, day?: string): bigint;
  /** The amount with commas between thousands. */
  format(text: unknown, currency: string, day?: string): string;
  formatMinor(minor: Minor, currency: string, day?: string): string;
  /** Plain decimal text. */
  textMinor(minor: Minor, currency: string): string;
  /** A share with one decimal, or "—" of nothing. */
  percentage(part: bigint, total: bigint): string;
}

declare global {
  // It has to be var: let or const here would not add a property to globalThis.
  var ZarlenLedgerSummaryContract: LedgerSummaryContract | undefined;
}

/**
 * The amounts that a summary must have. One added to LedgerSummary must be added here too, or it
 * goes unchecked.
 */
const FIGURES = ['revenue', 'cogs', 'gross_profit', 'expenses', 'net_profit', 'drift'];
/**
 * Tests the shape alone: 2024-13-45 would pass.
 */
const DAY_SHAPE = /^\d{4}-\d{2}-\d{2}$/;

export const ledgerSummary: LedgerSummaryContract = {
  readable(value, currency): value is LedgerSummary {
    try {
      return isSummary(value, (text) => ledgerSummary.minor(text, currency), currency);
    } catch {
      return false;
    }
  },

  minor(text, currency, day) {
    const money = pageMoney();
    if (!isSignedDecimal(text)) return refuse('Financial amount is unavailable');
    // Refused, not rounded: with two decimals in the currency, "1.234" fails.
    if (decimalsIn(text) > money.currencyExponent(currency, day)) refuse('Financial amount exceeds currency precision');
    return money.toMinorExact(text, currency, day);
  },

  // Calls go through ledgerSummary, not this, so the function also works when it is taken off the
  // object.
  format: (text, currency, day) => ledgerSummary.formatMinor(ledgerSummary.minor(text, currency, day), currency, day),
  formatMinor: (minor, currency, day) => groupThousands(pageMoney().format(minor, currency, day)),
  textMinor: (minor, currency) => pageMoney().format(minor, currency),
  percentage,
};

export const installLedgerSummaryContract = () => publish('ZarlenLedgerSummaryContract', ledgerSummary);

/** Tenths of a per cent, rounded half away from zero. Of less than nothing there is no share. */
export function percentage(part: bigint, total: bigint): string {
  // Multiplied before dividing, since bigint division drops fractions: 2 of 3 gives 2000 / 3,
  // rounded to 667, written as 66.7%.
  return total <= 0n ? '—' : `${writeDecimal(divRound(part * 1000n, total), 1)}%`;
}

function isSummary(value: unknown, minor: (text: unknown) => bigint, currency: string): boolean {
  if (
    !isRecord(value) ||
    value.currency !== currency ||
    value.source !== 'ledger' ||
    !isBoolean(value.balanced) ||
    !isCount(value.entry_count) ||
    !isPeriod(value.period)
  ) {
    return false;
  }
  const { reconciliation } = value;
  if (!isRecord(reconciliation) || !Array.isArray(reconciliation.differences)) return false;
  const { available, agrees, reason, differences } = reconciliation;
  // A missing available counts as known; only an explicit false says otherwise.
  const isKnown = available !== false && isBoolean(agrees);
  const isExplained = available === false && agrees === null && isText(reason) && reason !== '';
  // An unknown comparison needs a reason and no differences. A known one may list some or none.
  if (!isKnown && (!isExplained || differences.length > 0)) return false;

  // Called only for its throw; the result is dropped.
  for (const figure of FIGURES) minor(value[figure]);
  return differences.every((row) => {
    if (!isRecord(row) || !isText(row.figure)) return false;
    for (const side of ['ledger', 'documents', 'difference']) minor(row[side]);
    return true;
  });
}

function isPeriod(period: unknown): boolean {
  // Both days must be there, but their order is not compared.
  return isRecord(period) && [period.from, period.to].every((day) => isText(day) && DAY_SHAPE.test(day));
}
