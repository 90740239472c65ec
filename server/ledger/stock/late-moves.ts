import { qtyToScaled, quantityText } from '../../../packages/database/offline/exact-amounts.ts';
import type { OfflinePurchase } from '../../../packages/database/offline/purchase-terms.ts';
import type { OfflineSale } from '../../../packages/database/offline/sale-terms.ts';
import { countsSince, FOUND_MORE } from '../../../packages/database/offline/typed-late.ts';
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
  countedFirst,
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

/** When goods came, as device stamps say it, and the day from which counts may have seen them. */
export interface Arrival {
  readonly at: string;
  readonly since?: string;
}

/**
 * When goods moved that somebody enters now. No date proves that it was before the stock was counted. So the person is asked, but only
 * where a count since had really found more than the books had, or missed some: at least half of what is entered.
 */
function momentOf(
  call: LedgerCall,
  { day, placeId: place, items }: Moved,
  keeps: OfflinePurchase['keepsCount'],
  entered: string | undefined,
): Arrival | undefined {
  const asEntered = entered === undefined ? undefined : { at: entered };
  if (keeps === undefined || keeps === false) return asEntered;
  const placeId = place ?? mainPlace(call);
  const since = countsSince(day ?? call.today);
  const goods = new Map<string, bigint>();
  for (const { productId, qty } of items ?? []) {
    goods.set(productId, (goods.get(productId) ?? 0n) + qtyToScaled(qty));
  }
  const moved = Array.from(goods, ([productId, qty]) => ({ placeId, productId, moved: qty, qty }));
  const at = countedFirst(call, moved, since);
  // What waited on a device since before the count, the count had seen anyway.
  if (!at || (entered && at > entered)) return asEntered;
  const seen = moved.filter((one) => countAfter(call, one, at, since));
  if (seen.length === 0) return asEntered;
  if (keeps) return { at, since };
  const came = seen.every(({ qty }) => qty < 0n);
  askOfCount(call, seen, came ? FOUND_MORE : FOUND_OTHERWISE, { asks: came ? 'came' : 'happened' });
}

const FOUND_OTHERWISE =
  'A stock count has found another quantity of these goods than the books had. Say when this happened.';

/** When the goods of a purchase came. */
export const arrivalOf = (
  call: LedgerCall,
  { purchaseDate: day, warehouseId: placeId, keepsCount, items }: OfflinePurchase,
  entered: string | undefined,
): Arrival | undefined => momentOf(call, { day, placeId, items: items.map(opposite) }, keepsCount, entered);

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
  if (isOpening) {
    // Nobody can be asked about what waited on a device.
    const keeps = keepsCount ?? (countedAt ? true : undefined);
    return asCounted(call, TAKEN_BACK, openedWrongly(call, items, keeps), post);
  }
  const changes = items.flatMap(({ productId, delta }) =>
    delta === undefined ? [] : [opposite({ productId, qty: delta })],
  );
  const moved = { placeId, items: changes };
  const moment = momentOf(call, { ...moved, day }, keepsCount, countedAt);
  if (!moment) return post();
  return asCounted(call, LATE, missedBy(call, { ...moved, day: moment.since ?? day }, moment.at), post, id);
}

/** For a purchase, or goods that a customer brought back, from before a stock count, entered only now. The count had found them already. */
export function takeOutFound(call: LedgerCall, documentId: string, { at, since }: Arrival): void {
  const came = call.book.all(
    `SELECT movement_date, warehouse_id, product_id, qty_delta_scaled FROM stock_movements
     WHERE tenant_id = ? AND source_type IN ('purchase', 'return') AND source_id = ? AND qty_delta_scaled > 0`,
    [call.tenant.id, documentId],
  );
  const found = came.flatMap(({ movement_date, warehouse_id, product_id, qty_delta_scaled }) => {
    const items = [{ productId: String(product_id), qty: quantityText(-BigInt(Number(qty_delta_scaled))) }];
    return missedBy(call, { day: since ?? String(movement_date), placeId: String(warehouse_id), items }, at);
  });
  correctCounts(call, LATE, found, documentId);
  openMovedBefore(call, documentId, at);
}

/** What the next count of each of these goods had missed, or found where the quantity is below zero. */
function missedBy(call: LedgerCall, { day, placeId, items }: Moved, moment: string): Miscounted[] {
  const place = placeId ?? mainPlace(call);
  return (items ?? []).flatMap(({ productId, qty }) => {
    const count = countAfter(call, { productId, placeId: place }, moment, day ?? call.today);
    return count && readGoods(call, productId).isCounted
      ? [{ ...count, placeId: place, productId, qty: qtyToScaled(qty) }]
      : [];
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
