import { qtyToScaled, quantityText } from '../../../packages/database/offline/exact-amounts.ts';
import type { OfflinePurchase } from '../../../packages/database/offline/purchase-terms.ts';
import type { OfflineSale } from '../../../packages/database/offline/sale-terms.ts';
import { countsSince, FOUND_MORE, quantityOfEach } from '../../../packages/database/offline/typed-late.ts';
import { encodeHlc } from '../../../packages/shared/hlc.ts';
import type { Call } from '../../http/route.ts';
import { findDocument, type Posted } from '../documents.ts';
import type { LedgerCall } from '../feed.ts';
import { findOwn } from '../own-documents.ts';
import type { Challan } from './challans.ts';
import {
  asCounted,
  askOfCount,
  correctCounts,
  countedWhen,
  type Miscounted,
  openedWrongly,
  TAKEN_BACK,
} from './counted-since.ts';
import { openMovedBefore } from './first-counts.ts';
import { mainPlace } from './stock.ts';
import { postStockAdjustment, type StockAdjustment } from './stock-adjustments.ts';
import { readGoods } from './stock-moves.ts';

/** Goods that a document moved before somebody counted the stock, though the server hears of it only now. */
interface Moved {
  readonly day: string | null | undefined;
  readonly placeId: string | null | undefined;
  readonly items: readonly { readonly productId: string; readonly qty: string | number }[] | null | undefined;
}

const LATE = 'Entered after it was counted';

/**
 * For a sale from before a stock count that an offline till reports only now. The count had missed these goods and booked them as
 * lost, so they are put back first, and the stock ends at what was counted.
 */
export function bringBackMissed(call: LedgerCall, sale: OfflineSale, soldAt: string): void {
  if (sale.id && findDocument(call, 'sale', sale.id)) return;
  const { saleDate: day, warehouseId: placeId, items } = sale;
  correctCounts(call, LATE, missedBy(call, { day, placeId, items }, soldAt), sale.id ?? undefined);
}

/** The same for a dispatch without an invoice, which takes goods out of the stock as a sale does. */
export function bringBackDispatched(
  call: LedgerCall,
  { id, date, placeId, saleId, items }: Challan,
  leftAt: string,
): void {
  if (saleId || findOwn(call, 'delivery_challan', id)) return;
  correctCounts(call, LATE, missedBy(call, { day: date, placeId, items }, leftAt), id);
}

/** When something moved that is entered only now, as devices stamp it, and what counts had seen of it already. */
interface Late {
  readonly at: string;
  readonly seen: readonly Miscounted[];
}

/**
 * No date proves that something moved before the stock was counted. So the person who enters it is asked, but only where counts since
 * had really found more than the books had, or missed some: at least half of what is entered.
 */
function lateOf(
  call: LedgerCall,
  moved: Moved,
  keeps: OfflinePurchase['keepsCount'],
  entered: string | undefined,
): Late | undefined {
  const { day, placeId, items } = moved;
  if (keeps || keeps === null) {
    const since = countsSince(day ?? call.today);
    const goods = quantityOfEach(items ?? []);
    const at = countedWhen(call, placeId ?? mainPlace(call), goods, { since, isSaid: keeps === true });
    // What waited on a device since before the count, the count had seen anyway.
    const seen = at && !(entered && at > entered) ? missedBy(call, { ...moved, day: since }, at) : [];
    if (at && seen.length > 0) {
      if (keeps) return { at, seen };
      const came = seen.every(({ qty }) => qty < 0n);
      const all = seen.map((one) => ({ ...one, moved: one.qty, left: 0n }));
      askOfCount(call, all, came ? FOUND_MORE : FOUND_OTHERWISE, { asks: came ? 'came' : 'happened' });
    }
  }
  return entered === undefined ? undefined : { at: entered, seen: missedBy(call, moved, entered) };
}

const FOUND_OTHERWISE =
  'A stock count has found another quantity of these goods than the books had. Say when this happened.';

/** Posts a purchase. What a count had found of its goods before they were entered is in the stock once. */
export function bringIn(call: LedgerCall, purchase: OfflinePurchase, entered: string | undefined, post: () => Posted) {
  if (findDocument(call, 'purchase', purchase.id)) return post();
  const { purchaseDate: day, warehouseId: placeId, items, keepsCount } = purchase;
  const late = lateOf(call, { day, placeId, items: items.map(opposite) }, keepsCount, entered);
  const posted = post();
  if (late) takeOutFound(call, posted.id, late);
  return posted;
}

function takeOutFound(call: LedgerCall, documentId: string, { at, seen }: Late): void {
  correctCounts(call, LATE, seen, documentId);
  openMovedBefore(call, documentId, at);
}

const opposite = ({ productId, qty }: { readonly productId: string; readonly qty: string | number }) => ({
  productId,
  qty: quantityText(-qtyToScaled(qty)),
});

/** When something was entered on a page that had no connection, as devices stamp it. */
export const momentEntered = ({ now, headers }: Pick<Call, 'now' | 'headers'>): string | undefined =>
  headers.waitedMs === undefined
    ? undefined
    : encodeHlc({ physical: now.getTime() - headers.waitedMs, logical: 0, node: 'page' });

/**
 * Posts a change of the stock by hand. What broke or was found before a count, and is entered only now, the count had seen already;
 * and so it had what was typed wrongly of an opening stock.
 */
export function changeStock(call: LedgerCall, change: StockAdjustment): Posted {
  const post = () => postStockAdjustment(call, change);
  const { id, date: day, placeId, countedAt, isOpening, items, keepsCount } = change;
  // A repeat has changed what was counted already.
  if (findOwn(call, 'stock_adjustment', id)) return post();
  if (isOpening) return asCounted(call, TAKEN_BACK, openedWrongly(call, items, keepsCount), post);
  const changes = items.flatMap(({ productId, delta }) =>
    delta === undefined ? [] : [opposite({ productId, qty: delta })],
  );
  const late = lateOf(call, { day, placeId, items: changes }, keepsCount, countedAt);
  return late ? asCounted(call, LATE, late.seen, post, id) : post();
}

/** For goods that a customer brought back before a stock count, entered only now. The count had found them already. */
export function takeOutReturned(call: LedgerCall, returnId: string, at: string): void {
  const came = call.book.all(
    `SELECT movement_date, warehouse_id, product_id, qty_delta_scaled FROM stock_movements
     WHERE tenant_id = ? AND source_type = 'return' AND source_id = ? AND qty_delta_scaled > 0`,
    [call.tenant.id, returnId],
  );
  const seen = came.flatMap(({ movement_date, warehouse_id, product_id, qty_delta_scaled }) => {
    const items = [{ productId: String(product_id), qty: quantityText(-BigInt(Number(qty_delta_scaled))) }];
    return missedBy(call, { day: String(movement_date), placeId: String(warehouse_id), items }, at);
  });
  takeOutFound(call, returnId, { at, seen });
}

/** What the next count of each of these goods had missed, or found where the quantity is below zero. */
function missedBy(call: LedgerCall, { day, placeId, items }: Moved, moment: string): Miscounted[] {
  const place = placeId ?? mainPlace(call);
  return [...quantityOfEach(items ?? [])].flatMap(([productId, qty]) => {
    const count = countAfter(call, { productId, placeId: place }, moment, day ?? call.today);
    return count && readGoods(call, productId).isCounted ? [{ ...count, placeId: place, productId, qty }] : [];
  });
}

/** The first stock count in a place from a moment on. The very first of a product is left to `openMovedBefore`. */
function countAfter(
  { book }: LedgerCall,
  { productId, placeId }: { readonly productId: string; readonly placeId: string },
  moment: string,
  day: string,
): Pick<Miscounted, 'countId' | 'date'> | undefined {
  const count = book.get(
    `SELECT d.id, d.document_date AS date FROM server_documents d JOIN server_document_details t ON t.id = d.id
     WHERE d.kind = 'stock_adjustment' AND d.document_date >= ?1 AND d.status <> 'void'
       AND t.details ->> '$.counted_at' >= ?2 AND d.content ->> '$.warehouse_id' = ?3
       AND EXISTS (SELECT 1 FROM json_each(d.asked, '$.items') i
         WHERE i.value ->> '$.productId' = ?4 AND i.value ->> '$.counted' IS NOT NULL)
       AND NOT EXISTS (SELECT 1 FROM server_first_counts WHERE product_id = ?4 AND iif(hlc = '', day > ?1, hlc > ?2))
     ORDER BY t.details ->> '$.counted_at' LIMIT 1`,
    [day, moment, placeId, productId],
  );
  return count && { countId: String(count.id), date: String(count.date) };
}
