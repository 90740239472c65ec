/*
 * Moves goods from one place to another, lists and reads such transfers, and takes them back. A
 * posting is nested: `postInstead` knows which transfer is replaced, `postEntered` gets the stock
 * moves, and `postStockTransfer` inside them gets the document itself. A reversal is a transfer
 * too, with an id of its own, and is answered with the number of the one it undoes.
 */
import { uuidv7 } from '../../packages/shared/uuid.ts';
import { recordChange } from '../business/audit.ts';
import { day, id, list, optional, record, text } from '../http/read.ts';
import { refuse } from '../http/refusal.ts';
import { defineRoutes, get, post } from '../http/route.ts';
import { confirmDate } from '../ledger/accounts/periods.ts';
import { needReversalDay, reversalDay } from '../ledger/accounts/reversal-day.ts';
import { quantity } from '../ledger/read-amounts.ts';
import { needReversible, postInstead, rightNumber } from '../ledger/replacements.ts';
import { countAnswer, GONE_BUT_REPLACEABLE, keepingCounts } from '../ledger/stock/counted-since.ts';
import { brought, momentEntered, postEntered, taken } from '../ledger/stock/late-moves.ts';
import {
  postStockTransfer,
  readStockTransfer,
  reverseStockTransfer,
  TRANSFERS,
} from '../ledger/stock/stock-transfers.ts';

/** Goods between the shop, the godown and other places. */

const transfer = record({
  id: optional(id),
  from_warehouse_id: id,
  to_warehouse_id: id,
  transfer_date: optional(day),
  reason: text(500, { min: 1 }),
  keeps_count: countAnswer,
  /** What was entered wrongly, which this takes the place of. */
  replaces: optional(id),
  items: list(record({ product_id: id, qty: quantity }), { min: 1, max: 2000 }),
});

export default defineRoutes(
  get('/stock-transfers', { query: TRANSFERS.query }, (call) => TRANSFERS.list(call, call.query)),
  get('/stock-transfers/:id', (call) => ({
    ...readStockTransfer(call, call.params.id),
    replaced_by: rightNumber(call, call.params.id),
  })),

  post('/stock-transfers', { body: transfer }, (call) => {
    const { body, today } = call;
    const { id: transferId = uuidv7(), transfer_date: date = today, keeps_count: keepsCount } = body;
    const { from_warehouse_id: fromId, to_warehouse_id: toId, replaces: wrong } = body;
    needReversible(call, 'stock-transfer', wrong);
    confirmDate(call, date);
    const items = body.items.map(({ product_id, qty }) => ({ productId: product_id, qty }));
    // Both sides come from the same `items`: 3 pieces taken at `fromId` are 3 pieces brought to
    // `toId`. The document below is posted with that list too, so moves and document can't tell
    // different quantities.
    const moves = [...taken(call, fromId, items), ...brought(call, toId, items)];
    const entered = { day: date, keepsCount, isDated: true, enteredAt: momentEntered(call) };
    // A transfer has no payments, so the list of them is empty.
    const replaces = wrong === undefined ? undefined : { id: wrong, payments: [] };
    // The id and the date must be the same in all three layers, as they speak of one document.
    // `replayed` comes out through both wrappers and decides below whether the audit gets an
    // entry.
    const { replayed } = postInstead(call, 'stock_transfer', { id: transferId, day: date, replaces }, () =>
      postEntered(call, { ...entered, id: transferId, moves }, () =>
        postStockTransfer(call, { id: transferId, date, fromId, toId, reason: body.reason.trim(), items }),
      ),
    );
    if (!replayed) recordChange(call, { entity: 'stock_transfer', id: transferId, action: 'post' });
    return { ...readStockTransfer(call, transferId), replayed };
  }),

  post(
    '/stock-transfers/:id/reverse',
    { body: record({ id: optional(id), expected_reversal_date: optional(day) }) },
    (call) => {
      const { transfer_date } = readStockTransfer(call, call.params.id);
      // The reversal's day is checked against the expected one first, so a disagreement stops the
      // request before any goods move back.
      needReversalDay(reversalDay(call, transfer_date), call.body.expected_reversal_date);
      const takeBack = () => reverseStockTransfer(call, call.params.id, call.body.id);
      const { id: reversal, replayed } = keepingCounts(call, takeBack, GONE_BUT_REPLACEABLE);
      // It was taken back under another id. Pages that asked for this one would wait for it in vain.
      if (call.body.id && reversal !== call.body.id) {
        refuse(409, 'ALREADY_REVERSED', 'This transfer was taken back already.');
      }
      // The entry stands under the id of the transfer that was undone, where its posting was noted
      // too.
      if (!replayed) recordChange(call, { entity: 'stock_transfer', id: call.params.id, action: 'reverse' });
      // `already_reversed` speaks to a caller who named no id and met an earlier reversal. A
      // caller who sends the id of that reversal again gets `replayed` alone, since it is simply
      // the same request once more.
      return {
        ...readStockTransfer(call, reversal),
        reverses: readStockTransfer(call, call.params.id).transfer_no,
        replayed,
        already_reversed: replayed && !call.body.id,
      };
    },
  ),
);
