/*
 * Checks one page of the dated inventory report and gives back only the fields that passed. The
 * frame comes first: what was asked for, where the figures come from and how the pages go on. Then
 * the totals and rows are read, and how strict the totals are depends on reconciliation_status. A
 * failed check refuses the whole page, so a caller gets no half-read report.
 */
import { isSignedDecimal } from '../../../packages/shared/exact-text.ts';
import { isRecord } from '../../../packages/shared/record.ts';
import {
  amountIn,
  type Check,
  fieldsOf,
  isBoolean,
  isCount,
  isDigest,
  isList,
  isOneOf,
  isText,
  must,
  readFields,
  readRows,
  refuse,
} from '../../services/answers/answer-reading.ts';
import { isDocumentId } from '../../services/document-identity.ts';

const UNAVAILABLE = 'The actual dated inventory report is unavailable.';
const ROW = 'A dated inventory row is unconfirmed.';
const NO_SUM = 'currency_basis_unavailable';

/** One page of what had come and gone through a day. Costs in several currencies have no sum: null. */
export type StockHistory = ReturnType<typeof readStockHistory>;
export type StockHistoryRow = StockHistory['items'][number];

export function readStockHistory(answer: unknown, { as_of, currency }: { as_of: string; currency: string }) {
  const report = isRecord(answer) ? answer : refuse(UNAVAILABLE);
  const { has_more, next_cursor } = report;
  const isAsked = report.currency === currency && report.as_of === as_of;
  const isDated = report.source === 'ledger' && report.basis === 'dated_ledger_and_stock_movements';
  // The flag and the cursor must agree: true needs a document id, false needs exactly null. A
  // missing flag fails as well.
  const isPaged = has_more === true ? isDocumentId(next_cursor) : has_more === false && next_cursor === null;
  if (!isAsked || !isDated || !isPaged) refuse(UNAVAILABLE);
  // movement_count must be a count for the page to be accepted, but it is not handed on.
  const { snapshot_revision, reconciliation_status, items } = readFields(report, {
    snapshot_revision: must(isDigest, UNAVAILABLE),
    reconciliation_status: must(isOneOf('agrees', 'difference', NO_SUM), UNAVAILABLE),
    items: must(isList, UNAVAILABLE),
    movement_count: must(isCount, UNAVAILABLE),
  });

  const amount = amountIn(currency, as_of);
  const amountOrNull: Check<string | null> = (value) => (value === null ? null : amount(value));
  const known: Check<string> = (value) => (value === null ? refuse('Inventory value is unconfirmed.') : amount(value));
  // Only without a common currency may the movement total and the difference be null. The ledger
  // value has to be an amount even then.
  const summed = reconciliation_status === NO_SUM ? amountOrNull : known;
  return {
    as_of,
    currency,
    snapshot_revision,
    reconciliation_status,
    next_cursor: has_more ? String(next_cursor) : null,
    ...readFields(report, { ledger_cost_value: known, movement_cost_value: summed, difference: summed }),
    items: readRows(items, (row) => {
      const { product_id: id, ...fields } = readFields(isRecord(row) ? row : refuse(ROW), {
        product_id: must(isDocumentId, ROW),
        name: must(isText, ROW),
        sku: must(isText, ROW),
        active: must(isBoolean, ROW),
        quantity_exact: must(isSignedDecimal, ROW),
      });
      // A row may lack its cost whatever the status of the report says.
      return { id, ...fields, ...readFields(fieldsOf(row), { movement_cost_value: amountOrNull }) };
    }),
  };
}
