import { QTY_SCALE } from '../../../packages/accounting-core/calculators/exact-units.ts';
import { quantityText } from '../../../packages/database/posting/exact-amounts.ts';
import { MORE_HAS_LEFT } from '../../../packages/database/posting/instead.ts';
import { localStockOnHandScaled } from '../../../packages/database/posting/stock-on-hand.ts';
import type { Reason } from '../../../public/shared/fill-message.ts';
import { emptyOr, flag } from '../../http/read.ts';
import { refuse } from '../../http/refusal.ts';
import type { LedgerCall } from '../feed.ts';
import { followAwaited, makeRoom, type ShelfMove } from './counts.ts';
import { postLateCosts } from './late-costs.ts';
import { settleCosts } from './settling.ts';
import { deliveredGoods, placeNames } from './stock.ts';
import { readGoods } from './stock-moves.ts';

/** Under `keeps_count`, whether something happened before the stock was counted, or null where the person can still be asked. */
export const countAnswer = emptyOr(flag);

/** All that moves goods and can be taken back, as SQL: their index begins with the kind. */
const MOVERS = `'sale', 'purchase', 'return', 'stock_transfer', 'stock_adjustment', 'delivery_challan', 'production_issue', 'production_completion'`;

/**
 * What a document moved, or the entry by which material is taken back, with what went out again with it, such as goods that came back
 * damaged. The goods of an order have left with its delivery, for whoever counts, and not with its invoice.
 */
const MOVED_BY = `
  SELECT m.product_id, m.warehouse_id, SUM(m.qty_delta_scaled) AS qty, MIN(m.server_moment) AS at,
    EXISTS (SELECT 1 FROM server_billings WHERE sale_id = ?1 AND kind = 'customer_po') AS is_awaited
  FROM stock_movements m
  WHERE source_type IN (${MOVERS}) AND m.server_moment > 0 AND m.source_id IN (
    SELECT ?1 UNION ALL SELECT id FROM server_documents WHERE source_id = ?1 AND +kind = 'stock_adjustment'
    UNION ALL SELECT source_id FROM journal_entries WHERE id = ?1 AND source_type = 'production_issue')
  GROUP BY 1, 2 HAVING SUM(m.qty_delta_scaled) <> 0
  UNION ALL
  SELECT i.value ->> 'product_id', c.content ->> 'warehouse_id', -SUM(CAST(ROUND((i.value ->> 'qty') * ${QTY_SCALE}) AS INTEGER)),
    w.moment, 0
  FROM server_documents c JOIN json_each(c.content, '$.items') i JOIN server_told_moments w ON w.source_id = c.id
  WHERE c.id = ?1 AND +c.kind = 'delivery_challan' AND c.status <> 'void'
    AND EXISTS (SELECT 1 FROM server_delivered_goods WHERE order_id = c.source_id)
  GROUP BY 1, 2`;

type TakingBack = LedgerCall & { readonly params: { readonly id: string } };

/**
 * Takes a document back. It never happened, and the stock stays as it was counted since. All that takes goods back goes this way.
 * `sentence` says what else to do where some of them have left.
 */
export const keepingCounts = <T>(call: TakingBack, takeBack: () => T, sentence = GONE): T =>
  needEnough(call, sentence, () => undo(call, takeBack));

/** Takes a document back and enters the right one. What is missing in between is no matter. */
export const replacing = <T>(call: TakingBack, takeBack: () => unknown, enterRight: () => T): T =>
  needEnough(call, MORE_HAS_LEFT, () => {
    undo(call, takeBack);
    return enterRight();
  });

function undo<T>(call: TakingBack, takeBack: () => T): T {
  postLateCosts(call);
  const moves = call.book.all(MOVED_BY, [call.params.id]).map((row) => ({
    productId: String(row.product_id),
    placeId: String(row.warehouse_id),
    moved: BigInt(Number(row.qty)),
    at: Number(row.at),
    isAwaited: row.is_awaited === 1,
  }));
  // A long past is worked out only later, and what a count has found with it.
  for (const move of moves) if (!move.isAwaited) makeRoom(call, [move], move.at);
  const done = followAwaited(call, moves, takeBack);
  settleCosts(call);
  return done;
}

const GONE =
  'Some of the {name} of this document is gone already. Count what is left of it first, then take this back.';

/** For what can be entered anew in its own place. */
export const GONE_BUT_REPLACEABLE =
  'Some of the {name} of this document is gone already. If something in it was typed wrongly, tap “Enter it rightly”.';

/** Refuses what takes more away than is there in the end, where that isn't allowed. */
function needEnough<T>(call: LedgerCall, sentence: string, work: () => T): T {
  const { book } = call;
  const last = book.get('SELECT MAX(rowid) AS no FROM stock_movements')?.no ?? 0;
  const done = work();
  settleCosts(call);
  const missing = book.get(
    `SELECT p.name FROM stock_movements m NOT INDEXED
       CROSS JOIN products p ON p.id = m.product_id AND p.track_stock = 1 AND p.negative_stock = 'deny'
     WHERE m.rowid > ? GROUP BY m.product_id, m.warehouse_id HAVING SUM(m.qty_delta_scaled) < 0 AND (
       SELECT qty_scaled FROM stock_sums s WHERE s.product_id = m.product_id AND s.warehouse_id = m.warehouse_id) < (
       SELECT COALESCE(SUM(qty), 0) FROM server_delivered_goods d WHERE d.product_id = m.product_id AND place_id = m.warehouse_id)`,
    [last],
  );
  if (missing) refuse(409, 'INSUFFICIENT_STOCK', [sentence, { name: String(missing.name) }]);
  return done;
}

/** Refuses, and tells the stock of these goods after either answer. */
export function askOfCount(call: LedgerCall, moves: readonly ShelfMove[], sentence: Reason, more: object = {}): never {
  const places = placeNames(call);
  const counted = moves.map(({ productId, placeId, moved }) => {
    const there = localStockOnHandScaled(call.book, productId, placeId) - deliveredGoods(call, productId, placeId);
    const of = { name: readGoods(call, productId).name, place: places.get(placeId) ?? '' };
    return { ...of, kept: quantityText(there), otherwise: quantityText(there - moved) };
  });
  refuse(409, 'COUNTED_SINCE', sentence, { counted, ...more });
}
