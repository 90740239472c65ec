import { QTY_SCALE } from '../../../packages/accounting-core/calculators/exact-units.ts';
import { qtyToScaled, quantityText } from '../../../packages/database/offline/exact-amounts.ts';
import { localStockOnHandScaled } from '../../../packages/database/offline/stock-on-hand.ts';
import { mayBeDelivery } from '../../../packages/database/offline/typed-late.ts';
import type { SqlValue } from '../../../packages/database/sqlite-like.ts';
import { magnitude } from '../../../packages/shared/decimal.ts';
import { uuidv7 } from '../../../packages/shared/uuid.ts';
import { type EntryNote, entryNote } from '../../../public/shared/entry-notes.ts';
import { emptyOr, flag } from '../../http/read.ts';
import { refuse } from '../../http/refusal.ts';
import { reversalDay } from '../accounts/reversal-day.ts';
import { keepDetails, readDetails } from '../document-details.ts';
import type { LedgerCall } from '../feed.ts';
import { readOwn, voidOwn } from '../own-documents.ts';
import { closeMovedBefore } from './first-counts.ts';
import { deliveredGoods, placeNames } from './stock.ts';
import { type AdjustedItem, postStockAdjustment } from './stock-adjustments.ts';
import { readGoods } from './stock-moves.ts';
import { needOpening } from './stock-openings.ts';

/** What a count had found or missed because of a document that was entered by mistake, or only after the count. */
export interface Miscounted {
  readonly countId: string;
  readonly date: string;
  readonly placeId: string;
  readonly productId: string;
  /** By how much the stock has to change beside the document or its reversal, to stay as it was counted. */
  readonly qty: bigint;
}

/** How much of a product has left a place, or has come where it is below zero. */
export interface ShelfMove {
  readonly placeId: string;
  readonly productId: string;
  readonly moved: bigint;
}

/** All that moves goods and can be taken back, as SQL: their index begins with the kind. */
const MOVERS = `'sale', 'purchase', 'return', 'stock_transfer', 'stock_adjustment', 'delivery_challan', 'production_issue', 'production_completion'`;

/**
 * What a document moved, or the entry by which material is taken back. What went out again with it, such as goods that came back
 * damaged, is taken back with it. A count that corrected it is, too. The goods of an order have left with its delivery, for whoever
 * counts: its invoice changes nothing there.
 */
const MOVED_BY = `
  SELECT product_id, warehouse_id, SUM(qty_delta_scaled) AS moved, MAX(iif(source_type = 'stock_adjustment' AND source_id <> ?1, 0, rowid)) AS at,
    MIN(movement_date) AS day
  FROM stock_movements WHERE source_type IN (${MOVERS}) AND source_id IN (
    SELECT ?1 UNION ALL SELECT id FROM server_documents WHERE source_id = ?1 AND +kind = 'stock_adjustment'
    UNION ALL SELECT source_id FROM journal_entries WHERE id = ?1 AND source_type = 'production_issue')
    AND NOT EXISTS (SELECT 1 FROM server_documents WHERE id = ?1 AND status = 'void')
    AND NOT EXISTS (SELECT 1 FROM server_billings WHERE sale_id = ?1 AND kind = 'customer_po')
  GROUP BY product_id, warehouse_id
  UNION ALL
  SELECT i.value ->> 'product_id', c.content ->> 'warehouse_id', -SUM(CAST(ROUND((i.value ->> 'qty') * ${QTY_SCALE}) AS INTEGER)),
    (SELECT COALESCE(MAX(a.rowid), 0) FROM server_documents b
     JOIN stock_movements a ON a.source_type = 'stock_adjustment' AND a.source_id = b.id
     WHERE b.kind = 'stock_adjustment' AND b.document_date >= c.document_date AND b.rowid < c.rowid),
    c.document_date
  FROM server_documents c JOIN json_each(c.content, '$.items') i
  WHERE c.id = ?1 AND +c.kind = 'delivery_challan' AND c.status <> 'void'
    AND EXISTS (SELECT 1 FROM server_delivered_goods WHERE order_id = c.source_id)
  GROUP BY 1, 2`;

/** What was typed wrongly of an opening stock. */
const MOVED_BY_OPENING = `
  SELECT product_id, warehouse_id, ?2 AS moved, rowid AS at, movement_date AS day
  FROM stock_movements WHERE source_type = 'opening_balance' AND source_id = ?1 AND product_id = ?3 AND movement_type = 'opening_stock'`;

/** What a sale has of some goods: pairs of product and quantity. */
const MOVED_APART = `
  SELECT product_id, warehouse_id, -(g.value ->> 1) AS moved, MAX(m.rowid) AS at, MIN(movement_date) AS day
  FROM stock_movements m JOIN json_each(?2) g ON product_id = g.value ->> 0 WHERE source_type = 'sale' AND source_id = ?1
  GROUP BY product_id, warehouse_id`;

/** What is about to be entered, and may have moved before it was counted. */
const MOVED_LATE = `
  SELECT value ->> 'productId' AS product_id, value ->> 'placeId' AS warehouse_id, value ->> 'moved' AS moved, 0 AS at, ?2 AS day
  FROM json_each(?3)`;

/** A part of what was moved wrongly, or isn't entered yet, which a count has put right. */
interface PutRight extends Miscounted, ShelfMove {
  /** What neither this count nor those before it have put right. */
  readonly left: bigint;
}

/** The counts since that had put right what was moved, each as far as it did. */
function miscountedBy(
  { book }: Pick<LedgerCall, 'book'>,
  id: string,
  moved = MOVED_BY,
  more: readonly SqlValue[] = [],
): PutRight[] {
  const rows = book.all(
    `SELECT c.*, (
       SELECT SUM(a.qty_delta_scaled) FROM server_documents d
       JOIN stock_movements a ON a.source_type = 'stock_adjustment' AND a.source_id = d.id AND a.product_id = c.product_id
       WHERE d.status <> 'void' AND (d.id = c.count_id OR d.source_id = c.count_id)) AS changed
     FROM (
       SELECT m.product_id, m.warehouse_id, m.moved, d.id AS count_id, d.document_date AS date, MIN(a.rowid) AS at
       FROM (${moved}) m
       CROSS JOIN server_documents d ON d.kind = 'stock_adjustment' AND d.document_date >= m.day AND d.status <> 'void'
         AND d.source_id IS NOT ?1
       CROSS JOIN server_document_details t ON t.id = d.id AND t.details ->> '$.counted_at' IS NOT NULL
       CROSS JOIN stock_movements a ON a.source_type = 'stock_adjustment' AND a.source_id = d.id AND a.rowid > m.at
         AND +a.product_id = m.product_id AND a.warehouse_id = m.warehouse_id
       GROUP BY m.product_id, m.warehouse_id, d.id
     ) c ORDER BY c.at`,
    [id, ...more],
  );
  const left = new Map<string, bigint>();
  return rows.flatMap(({ count_id, date, warehouse_id, product_id, ...row }) => {
    const of = { placeId: String(warehouse_id), productId: String(product_id) };
    const moved = BigInt(Number(row.moved));
    const [wrong, changed] = [left.get(JSON.stringify(of)) ?? moved, -BigInt(Number(row.changed))];
    if (wrong * changed <= 0n) return [];
    const qty = magnitude(wrong) < magnitude(changed) ? wrong : changed;
    left.set(JSON.stringify(of), wrong - qty);
    return [{ countId: String(count_id), date: String(date), ...of, moved, qty, left: wrong - qty }];
  });
}

/**
 * Under `keeps_count`, whether a count had seen what a request changes: as the person has answered, or null where they can be asked. Who
 * takes something back is always asked; what programs enter leaves it out.
 */
export const countAnswer = emptyOr(flag);

/** Takes a document back that was entered by mistake. All that takes goods back goes this way. */
export function keepingCounts<T>(
  call: LedgerCall & {
    readonly params: { readonly id: string };
    readonly body: { readonly keeps_count?: boolean | null | undefined };
  },
  takeBack: () => T,
): T {
  const { id } = call.params;
  // What it had brought must be there before it can go.
  withdrawCorrections(call, id, 'gone');
  const all = answered(call, call.body.keeps_count, miscountedBy(call, id));
  const answer = asCounted(call, TAKEN_BACK, all, takeBack);
  withdrawCorrections(call, id, 'come');
  return answer;
}

/** The counts had seen something else after all than a document that was entered after them. */
function withdrawCorrections(call: LedgerCall, id: string, went: 'gone' | 'come'): void {
  // Material is taken back by its entry.
  const sql = "SELECT source_id FROM journal_entries WHERE id = ? AND source_type = 'production_issue'";
  const documentId = String(call.book.get(sql, [id])?.source_id ?? id);
  const { count_corrections: ids = [] } = readDetails<Corrected>(call, documentId);
  for (const one of ids) {
    const correction = readOwn<{ items: { qty_delta: string }[] }>(call, 'stock_adjustment', one);
    const isGone = correction.content.items.some(({ qty_delta }) => Number(qty_delta) < 0);
    if (isGone === (went === 'gone')) voidOwn(call, correction);
  }
  closeMovedBefore(call, id, went);
}

/** Kept of a document that was entered after counts which had seen its goods already: what corrected them. */
interface Corrected {
  readonly count_corrections: readonly string[];
}

/**
 * What isn't to be put right twice. Only the person knows whether a count had found this very mistake, or something else, such as a
 * breakage: who hasn't said it yet is asked, and reads what there will be after either answer.
 */
function answered(
  call: LedgerCall,
  keeps: boolean | null | undefined,
  all: readonly PutRight[],
): readonly Miscounted[] {
  if (typeof keeps === 'boolean' || all.length === 0) return keeps === false ? [] : all;
  askOfCount(call, all, 'These goods were counted since. Say what the count had found.');
}

/** Refuses, and tells the stock of these goods after either answer. */
export function askOfCount(
  call: LedgerCall,
  all: readonly (ShelfMove & Pick<Miscounted, 'qty'>)[],
  sentence: string,
  more: object = {},
): never {
  const places = placeNames(call);
  const goods = new Map<string, { name: string; place: string; otherwise: bigint; kept: bigint }>();
  for (const { productId, placeId, moved, qty } of all) {
    const key = JSON.stringify([productId, placeId]);
    const there = localStockOnHandScaled(call.book, productId, placeId) - deliveredGoods(call, productId, placeId);
    const otherwise = there - moved;
    const { kept } = goods.get(key) ?? { kept: otherwise };
    const place = places.get(placeId) ?? '';
    goods.set(key, { name: readGoods(call, productId).name, place, otherwise, kept: kept + qty });
  }
  const counted = Array.from(goods.values(), ({ otherwise, kept, ...of }) => ({
    ...of,
    kept: quantityText(kept),
    otherwise: quantityText(otherwise),
  }));
  refuse(409, 'COUNTED_SINCE', sentence, { counted, ...more });
}

/**
 * When counts since a day had seen what moved, though the books hadn't: a device stamp. Where nobody has said that they had, it must
 * be at least half.
 */
export function countedWhen(
  call: LedgerCall,
  moves: readonly ShelfMove[],
  { since, isSaid }: { readonly since: string; readonly isSaid: boolean },
): string | undefined {
  const late = moves.map((move) => ({ ...move, moved: Number(move.moved) }));
  const all = miscountedBy(call, '', MOVED_LATE, [since, JSON.stringify(late)]);
  const count = all.find(({ moved, left }) => mayBeDelivery(moved - left, moved)) ?? (isSaid ? all[0] : undefined);
  return count && readDetails<{ counted_at: string }>(call, count.countId).counted_at;
}

/** What counts had found or missed because opening stocks were typed wrongly, by the changes that put those right. */
export const openedWrongly = (
  call: LedgerCall,
  changes: readonly Pick<AdjustedItem, 'productId' | 'delta'>[],
  keeps: boolean | null | undefined,
): readonly Miscounted[] =>
  answered(
    call,
    keeps,
    // What is counted now says itself what there is.
    changes.flatMap(({ productId, delta }) =>
      delta === undefined
        ? []
        : miscountedBy(call, needOpening(call, productId).sourceId, MOVED_BY_OPENING, [-qtyToScaled(delta), productId]),
    ),
  );

/** What counts since a sale had found of goods that hadn't left with it, but with a delivery. */
export const foundOfSale = (call: LedgerCall, saleId: string, goods: ReadonlyMap<string, { readonly qty: bigint }>) =>
  miscountedBy(call, saleId, MOVED_APART, [JSON.stringify(Array.from(goods, ([id, { qty }]) => [id, Number(qty)]))]);

export const TAKEN_BACK = 'Taken back after it was counted';

/** Does something that changes goods which a count had seen otherwise. The stock stays as it was counted. */
export function asCounted<T>(
  call: LedgerCall,
  why: EntryNote,
  all: readonly Miscounted[],
  work: () => T,
  lateId?: string,
): T {
  const correct = (some: readonly Miscounted[]) => correctCounts(call, why, some, lateId);
  // Goods that a count had missed lie there before they can go.
  correct(all.filter(({ qty }) => qty > 0n));
  const answer = work();
  correct(all.filter(({ qty }) => qty < 0n));
  return answer;
}

/** `lateId` is the document that the counts had seen already. If it is taken back, so are these corrections. */
function correctCounts(call: LedgerCall, why: EntryNote, all: readonly Miscounted[], lateId?: string): void {
  const counts = new Map<string, Pick<Miscounted, 'date' | 'placeId'> & { readonly goods: Map<string, bigint> }>();
  for (const { countId, date, placeId, productId, qty } of all) {
    const count = counts.get(countId) ?? { date, placeId, goods: new Map<string, bigint>() };
    count.goods.set(productId, (count.goods.get(productId) ?? 0n) + qty);
    counts.set(countId, count);
  }
  for (const [countId, { date, placeId, goods }] of counts) {
    const id = uuidv7();
    postStockAdjustment(call, {
      id,
      date: reversalDay(call, date),
      reason: entryNote(why),
      placeId,
      countId,
      items: Array.from(goods, ([productId, qty]) => ({ productId, delta: quantityText(qty) })),
    });
    if (!lateId) continue;
    const { count_corrections: before = [] } = readDetails<Corrected>(call, lateId);
    keepDetails(call, lateId, { count_corrections: [...before, id] } satisfies Corrected);
  }
}
