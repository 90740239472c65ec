/*
 * Checks the report answers against the range and currency that were asked for and returns typed
 * rows and figures. The checks are put together on each call, because amounts are read for a given
 * currency and, except in the valuation, for the last day of the range. Lists go through listOf,
 * and those with quantities pass withQuantities first. What doesn't match is refused instead of
 * shown.
 */
import { isSignedDecimal } from '../../../packages/shared/exact-text.ts';
import {
  amountIn,
  type Check,
  type Fields,
  type FieldTable,
  fieldsOf,
  isCount,
  isFilledText,
  isText,
  must,
  optional,
  readFields,
  readRows,
  refuse,
} from '../../services/answers/answer-reading.ts';
import { validators } from '../../services/response-validators.ts';

/** What the reports read. An amount stays the exact text that the server sent. */
export interface ReportScope {
  readonly from: string;
  readonly to: string;
  readonly currency: string;
}

const count = must(isCount, 'Report count is unavailable');

const SUMMARY = ['source', 'currency', 'from', 'to', 'revenue', 'count', 'profit', 'expenses', 'net', 'balanced'];

export function readSummary(answer: unknown, { from, to, currency }: ReportScope) {
  const summary = validators.requiredObject(answer, 'GET /reports/summary', SUMMARY);
  // The answer has to repeat the currency and both days. Figures for March can't pass as those for
  // April, even if each amount is well formed.
  const isAsked = summary.currency === currency && summary.from === from && summary.to === to;
  if (summary.source !== 'ledger' || summary.balanced !== true || !isAsked) {
    refuse('The canonical report currency, period or ledger controls do not match');
  }
  const amount = amountIn(currency, to);
  return readFields(summary, {
    revenue: amount,
    cogs: amount,
    profit: amount,
    expenses: amount,
    other_income: amount,
    net: amount,
    tax: amount,
    avg: amount,
    due: amount,
    count,
    uncosted_goods: count,
  });
}

/** A list whose rows have no ids of their own. */
const listOf =
  <Table extends FieldTable>(path: string, tableOf: (amount: Check<string>) => Table) =>
  (answer: unknown, { currency, to }: ReportScope) => {
    const table = tableOf(amountIn(currency, to));
    const rows = validators.requiredArray(answer, `GET ${path}`);
    // The id is the row's place in this one answer, starting at '0'. It doesn't identify the same
    // product or customer after another read.
    return readRows(rows, (row) => readFields(fieldsOf(row), table)).map((row, at) => ({ ...row, id: String(at) }));
  };

export const readTrend = listOf('/reports/trend', (amount) => ({
  period: must(isFilledText, 'Revenue period is unavailable'),
  count,
  revenue: amount,
}));

export const readProducts = (answer: unknown, scope: ReportScope) =>
  withQuantities(answer, 'GET /reports/products', ['qty'], (rows) => productRows(rows, scope));

/**
 * Profit is the one optional column, so whoever draws these rows has to allow for its absence.
 */
const productRows = listOf('/reports/products', (amount) => ({
  product_name: must(isText, 'Product name is unavailable'),
  qty: exactQuantity,
  revenue: amount,
  profit: optional(amount),
}));

export const readCustomers = listOf('/reports/customers', (amount) => ({
  customer_name: must(isText, 'Customer name is unavailable'),
  sales: count,
  revenue: amount,
  due: amount,
}));

export const readExpenseTotals = listOf('/reports/expenses', (amount) => ({
  category: must(isText, 'Expense category is unavailable'),
  count,
  total: amount,
}));

export const readLowStock = (answer: unknown, scope: ReportScope) =>
  withQuantities(answer, 'GET /reports/lowstock', ['stock_qty', 'min_stock'], (rows) => stockRows(rows, scope));

/**
 * Has no money column, so the amount check that listOf offers goes unused.
 */
const stockRows = listOf('/reports/lowstock', () => ({
  name: must(isText, 'Stock item name is unavailable'),
  stock_qty: exactQuantity,
  min_stock: exactQuantity,
}));

/** What the stock is worth now, whatever days the other reports are of. */
export function readValuation(answer: unknown, { currency }: ReportScope) {
  // The days of the scope are left aside, and amountIn gets no day either.
  const report = fieldsOf(validators.requiredInventoryReport(answer, 'GET /reports/inventory'));
  if (report.source !== 'ledger' || report.currency !== currency) {
    refuse('Inventory ledger currency or source is unavailable');
  }
  // Units are read apart from the other totals, because their exact text is preferred and the
  // plain number is only the fallback.
  const totals = fieldsOf(report.totals);
  const amount = amountIn(currency);
  return {
    ...readFields(totals, { skus: count, cost_value: amount, retail_value: amount }),
    units: exactQuantity(totals.units_exact ?? totals.units),
  };
}

/** The exact text of a quantity stands beside a number of an older kind. */
function withQuantities<Rows>(
  answer: unknown,
  name: string,
  fields: readonly string[],
  read: (rows: readonly Fields[]) => Rows,
): Rows {
  // Moves the exact text under the plain name before the row is checked. A row with qty 2.5 and
  // qty_exact '2.5' goes on with the text '2.5'; without qty_exact it keeps the number.
  const rows = validators.requiredArray(answer, name).map(fieldsOf);
  return read(
    rows.map((row) => ({
      ...row,
      ...Object.fromEntries(fields.map((field) => [field, row[`${field}_exact`] ?? row[field]])),
    })),
  );
}

function exactQuantity(value: unknown): string {
  // A whole number in the safe range has one exact text, so 3 becomes '3'. The number 2.5 stays a
  // number and is refused, while the text '2.5' passes.
  const text = Number.isSafeInteger(value) ? String(value) : value;
  return isSignedDecimal(text) ? text : refuse('Exact quantity is unavailable');
}
