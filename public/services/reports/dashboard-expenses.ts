/*
 * Lets an expense breakdown through only when its accounts, categories and totals agree exactly.
 * Two origins meet in one check: a value that was handed in, and one worked out from the device's
 * own report, which is brought into the same shape and then read like the first. The published
 * object is also what the expense card is bound to.
 */
import { sum } from '../../../packages/shared/decimal.ts';
import { isSignedDigits } from '../../../packages/shared/exact-text.ts';
import { isRecord } from '../../../packages/shared/record.ts';
import type { CanonicalReader } from '../../local/canonical-reads.ts';
import { type ExpenseBreakdown, expensesOf } from '../../shared/expense-breakdown.ts';
import { publish } from '../../shared/publish.ts';
import { isText, refuse } from '../answers/answer-reading.ts';
import { bindExpenseCard, type ExpenseCard } from './expense-sheet.ts';

/** All that was ever spent: the figures of the dashboard, and the sheet in which a person sees what they are made of. */
export interface DashboardExpenses {
  /** The breakdown as it came, or a refusal: what doesn't add up to the last paisa is never shown in part. */
  read(value: unknown, currency: string): ExpenseBreakdown;
  /** The expenses in the device's own book through a day. `groupOf`: the group of an account in the chart, by its code. */
  local(
    reader: Pick<CanonicalReader, 'financialReport'>,
    currency: string,
    day: string,
    groupOf?: (code: string) => unknown,
  ): ExpenseBreakdown;
  /** A tap on the card opens the sheet. */
  bind(card: ExpenseCard): void;
}

declare global {
  // `var` is needed: `let` or `const` would not add the name to the type of globalThis.
  var DodevaVhellDashboardExpenses: DashboardExpenses | undefined;
}

const DAY_SHAPE = /^\d{4}-\d{2}-\d{2}$/;
/**
 * One word serves three times: as the `group` of an account, as the key of its sum, and as the
 * stem of a field, so 'cogs' is held against `cogs_minor`.
 */
const BANDS = ['cogs', 'operating', 'other'] as const;

/**
 * Takes digits as text only and makes a bigint of them, so large sums aren't rounded. A figure
 * that is absent is refused, not counted as zero.
 */
const minor = (value: unknown): bigint =>
  isSignedDigits(value) ? BigInt(value) : refuse('Expense figures are incomplete.');

function read(value: unknown, currency: string): ExpenseBreakdown {
  if (
    !isRecord(value) ||
    value.scope !== 'all_time' ||
    (value.from ?? null) !== null ||
    value.currency !== currency ||
    (value.source !== 'ledger' && value.source !== 'device') ||
    !Array.isArray(value.accounts) ||
    !isText(value.as_of) ||
    !DAY_SHAPE.test(value.as_of)
  ) {
    return refuse('Expense figures are unavailable for this business.');
  }
  const bands = { cogs: 0n, operating: 0n, other: 0n };
  const ids = new Set<unknown>();
  for (const account of value.accounts) {
    const band = isRecord(account) ? BANDS.find((one) => one === account.group) : undefined;
    // An id seen before is refused too, since that account would count twice in its band.
    const isWhole = band && isText(account.id) && isText(account.code) && isText(account.name) && !ids.has(account.id);
    if (!isWhole) refuse('Expense account evidence is incomplete.');
    ids.add(account.id);
    const total = minor(account.total_minor);
    // Debit 1500 and credit 200 must come with a total of 1300. The total may be negative, where
    // more was credited than debited.
    if (minor(account.debit_minor) - minor(account.credit_minor) !== total) {
      refuse('Expense account does not reconcile.');
    }
    bands[band] += total;
  }
  if (BANDS.some((band) => bands[band] !== minor(value[`${band}_minor`]))) {
    refuse('Expense categories do not reconcile.');
  }
  const total = sum(Object.values(bands));
  const revenue = minor(value.net_revenue_minor);
  // With revenue 10000, other income 300 and bands of 4000, 2500 and 500, the total must be 7000,
  // net profit 3300 and gross profit 6000.
  const agrees =
    minor(value.total_minor) === total &&
    minor(value.net_profit_minor) === revenue + minor(value.other_income_minor) - total &&
    minor(value.gross_profit_minor) === revenue - bands.cogs;
  if (!agrees) refuse('Expense totals do not reconcile.');
  return value as unknown as ExpenseBreakdown;
}

export const dashboardExpenses: DashboardExpenses = {
  read,

  local(reader, currency, day, groupOf = () => undefined) {
    // Asked with a last day and no first one, as read() refuses a breakdown that has a `from`.
    const report = reader.financialReport({ to: day });
    if (report?.currency !== currency || !report.balanced || !Array.isArray(report.rows)) {
      return refuse('Device expense report is unavailable. Connect to read the ledger.');
    }
    const posted = report.rows.map(({ id, code, name, type, debitMinor, creditMinor, periodNetDebitMinor }) => ({
      id,
      code,
      name,
      type,
      debit: minor(debitMinor),
      credit: minor(creditMinor),
      net: minor(periodNetDebitMinor),
    }));
    // Goes through the same check as any other breakdown, so a slip in the device's own sums is
    // refused as well.
    return read({ source: 'device', as_of: day, currency, ...expensesOf(posted, groupOf) }, currency);
  },

  bind: (card) => bindExpenseCard(card, dashboardExpenses),
};

export const installDashboardExpenses = () => publish('DodevaVhellDashboardExpenses', dashboardExpenses);
