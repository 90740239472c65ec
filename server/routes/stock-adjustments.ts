/*
 * Posts corrections of stock, lists and reads them, and takes them back. A posting passes the
 * checks on what it replaces, on openings and on its date before `changeStock` books it; a
 * reversal has its day checked before it runs under `keepingCounts`. Both leave an entry in the
 * audit unless the ledger says that the request was a repetition.
 */
import { uuidv7 } from '../../packages/shared/uuid.ts';
import { recordChange } from '../business/audit.ts';
import { day, flag, id, list, optional, record, text } from '../http/read.ts';
import { refuse } from '../http/refusal.ts';
import { defineRoutes, get, post } from '../http/route.ts';
import { needOpeningRight } from '../ledger/accounts/openings.ts';
import { confirmDate } from '../ledger/accounts/periods.ts';
import { needReversalDay, reversalDay } from '../ledger/accounts/reversal-day.ts';
import { amount, priceOf } from '../ledger/amounts.ts';
import { quantity } from '../ledger/read-amounts.ts';
import { needReversible, rightNumber } from '../ledger/replacements.ts';
import { tellReversal } from '../ledger/reversals.ts';
import { countAnswer, GONE_BUT_REPLACEABLE, keepingCounts } from '../ledger/stock/counted-since.ts';
import { changeStock, momentEntered } from '../ledger/stock/late-moves.ts';
import {
  ADJUSTMENTS,
  listStockAdjustments,
  readStockAdjustment,
  reverseStockAdjustment,
} from '../ledger/stock/stock-adjustments.ts';

/** Stock takes, write-offs and what turned up. */

const item = record({
  product_id: id,
  counted_qty: optional(quantity),
  qty_delta: optional(quantity),
  expected_qty: optional(quantity),
  unit_cost: optional(amount),
});

const adjustment = record({
  id: optional(id),
  reason: text(500, { min: 1 }),
  warehouse_id: optional(id),
  adjustment_date: optional(day),
  is_opening: optional(flag),
  keeps_count: countAnswer,
  /** What was entered wrongly, which this takes the place of. */
  replaces: optional(id),
  items: list(item, { min: 1, max: 2000 }),
});

export default defineRoutes(
  get('/stock-adjustments', { query: ADJUSTMENTS.query }, (call) => listStockAdjustments(call, call.query)),
  get('/stock-adjustments/:id', (call) => ({
    ...readStockAdjustment(call, call.params.id),
    replaced_by: rightNumber(call, call.params.id),
  })),

  post('/stock-adjustments', { body: adjustment }, (call) => {
    const { id: adjustmentId = uuidv7(), adjustment_date: date = call.today, reason, warehouse_id, items } = call.body;
    const { is_opening: isOpening, keeps_count: keepsCount, replaces } = call.body;
    needReversible(call, 'stock-adjustment', replaces);
    // A replacement may hold changes alone. One counted line among many refuses the whole request,
    // and so does an opening. The test is for undefined, so a `counted_qty` of 0 is a count as
    // well.
    if (replaces && (isOpening || items.some(({ counted_qty }) => counted_qty !== undefined))) {
      refuse(422, 'BAD_QTY', 'Give either the counted quantity or the change of each product.');
    }
    if (isOpening) needOpeningRight(call);
    confirmDate(call, date);
    // Both quantities of a line are handed on as they came; nothing here chooses between them. A
    // missing cost stays undefined, which keeps "not told" apart from a cost of zero.
    const { replayed } = changeStock(call, {
      id: adjustmentId,
      date,
      reason: reason.trim(),
      placeId: warehouse_id,
      isOpening,
      keepsCount,
      replaces: replaces === undefined ? undefined : { id: replaces, payments: [] },
      countedAt: momentEntered(call),
      items: items.map(({ product_id, counted_qty, qty_delta, expected_qty, unit_cost }) => ({
        productId: product_id,
        counted: counted_qty,
        delta: qty_delta,
        expected: expected_qty,
        unitCostMinor: unit_cost === undefined ? undefined : priceOf(call, unit_cost),
      })),
    });
    // A repeated sending must not leave a second entry for one adjustment. The answer is read back
    // from the ledger, so a repetition is told what is stored and not what it sent.
    if (!replayed) recordChange(call, { entity: 'stock_adjustment', id: adjustmentId, action: 'post' });
    return { ...readStockAdjustment(call, adjustmentId), replayed };
  }),

  post(
    '/stock-adjustments/:id/reverse',
    {
      body: record({
        id: optional(id),
        reason: optional(text(1000)),
        expected_reversal_date: optional(day),
      }),
    },
    (call) => {
      const { id: reversalId, reason: memo, expected_reversal_date: expected } = call.body;
      const { date, stands_alone } = readStockAdjustment(call, call.params.id);
      // The day of the reversal follows from the date of the original. It is held against the day
      // that the caller expected before anything is taken back.
      needReversalDay(reversalDay(call, date), expected);
      const takeBack = () => reverseStockAdjustment(call, call.params.id, { reversalId, memo });
      // `takeBack` is handed over uncalled, so `keepingCounts` decides when it runs. The third
      // argument goes along only for an adjustment that stands alone.
      const voided = keepingCounts(call, takeBack, stands_alone ? GONE_BUT_REPLACEABLE : undefined);
      if (!voided.replayed) recordChange(call, { entity: 'stock_adjustment', id: voided.id, action: 'reverse' });
      return tellReversal(voided, reversalId);
    },
  ),
);
