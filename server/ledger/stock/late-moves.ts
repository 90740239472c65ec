import { qtyToScaled, quantityText } from '../../../packages/database/offline/exact-amounts.ts';
import type { OfflinePurchase } from '../../../packages/database/offline/purchase-terms.ts';
import type { OfflineSale } from '../../../packages/database/offline/sale-terms.ts';
import { encodeHlc } from '../../../packages/shared/hlc.ts';
import { uuidv7 } from '../../../packages/shared/uuid.ts';
import { entryNote } from '../../../public/shared/entry-notes.ts';
import type { Call } from '../../http/route.ts';
import { reversalDay } from '../accounts/reversal-day.ts';
import { findDocument, type Posted } from '../documents.ts';
import type { LedgerCall } from '../feed.ts';
import { findOwn } from '../own-documents.ts';
import type { Challan } from './challans.ts';
import { mainPlace } from './stock.ts';
import { postStockAdjustment, type StockAdjustment } from './stock-adjustments.ts';
import { readGoods } from './stock-moves.ts';

/** Goods that a document moved before somebody counted the stock, though the server hears of it only now. */
interface Moved {
  readonly day: string | null | undefined;
  readonly placeId: string | null | undefined;
  readonly items: readonly { readonly productId: string; readonly qty: string | number }[] | null | undefined;
}

/**
 * For a sale from before a stock count that an offline till reports only now. The count had missed these goods and booked them as
 * lost, so they are put back first, and the stock ends at what was counted.
 */
export function bringBackMissed(call: LedgerCall, sale: OfflineSale, soldAt: string): void {
  if (sale.id && findDocument(call, 'sale', sale.id)) return;
  const { saleDate: day, warehouseId: placeId, items } = sale;
  correctCounts(call, { day, placeId, items }, soldAt, (qty) => qty);
}

/** The same for a dispatch without an invoice, which takes goods out of the stock as a sale does. */
export function bringBackDispatched(
  call: LedgerCall,
  { id, date, placeId, saleId, items }: Challan,
  leftAt: string,
): void {
  if (saleId || findOwn(call, 'delivery_challan', id)) return;
  correctCounts(call, { day: date, placeId, items }, leftAt, (qty) => qty);
}

/** When something was entered on a page that had no connection, as devices stamp it. */
export const momentEntered = ({ now, headers }: Pick<Call, 'now' | 'headers'>): string | undefined =>
  headers.waitedMs === undefined
    ? undefined
    : encodeHlc({ physical: now.getTime() - headers.waitedMs, logical: 0, node: 'page' });

/** What broke, or was found, before a stock count, and is entered only now. The count had seen it already. */
export function changeUncounted(
  call: LedgerCall,
  { date: day, placeId, items }: Pick<StockAdjustment, 'date' | 'placeId' | 'items'>,
  changedAt: string,
  change: () => Posted,
): Posted {
  const changes = items.flatMap(({ productId, delta }) => (delta === undefined ? [] : [{ productId, qty: delta }]));
  const correct = (some: typeof changes) =>
    correctCounts(call, { day, placeId, items: some }, changedAt, (qty) => -qty);
  // What the count had missed lies there before it can go.
  correct(changes.filter(({ qty }) => qtyToScaled(qty) < 0n));
  const posted = change();
  correct(changes.filter(({ qty }) => qtyToScaled(qty) > 0n));
  return posted;
}

/** For a purchase from before a stock count, entered only now. The count had found its goods already. */
export function takeOutFound(call: LedgerCall, purchase: OfflinePurchase, cameAt: string): void {
  const { purchaseDate: day, warehouseId: placeId, items } = purchase;
  correctCounts(call, { day, placeId, items }, cameAt, (qty) => -qty);
}

/** The same for goods that a customer had brought back before the count. */
export function takeOutReturned(call: LedgerCall, returnId: string, cameAt: string): void {
  const came = call.book.all(
    `SELECT movement_date, warehouse_id, product_id, qty_delta_scaled FROM stock_movements
     WHERE tenant_id = ? AND source_type = 'return' AND source_id = ? AND qty_delta_scaled > 0`,
    [call.tenant.id, returnId],
  );
  for (const { movement_date, warehouse_id, product_id, qty_delta_scaled } of came) {
    const items = [{ productId: String(product_id), qty: quantityText(BigInt(Number(qty_delta_scaled))) }];
    correctCounts(call, { day: String(movement_date), placeId: String(warehouse_id), items }, cameAt, (qty) => -qty);
  }
}

function correctCounts(
  call: LedgerCall,
  { day, placeId, items }: Moved,
  moment: string,
  changeFor: (qty: bigint) => bigint,
): void {
  const place = placeId ?? mainPlace(call);
  const counts = new Map<string, { date: string; goods: Map<string, bigint> }>();
  for (const { productId, qty } of items ?? []) {
    const count = countAfter(call, { productId, placeId: place }, moment, day ?? call.today);
    if (!count || !readGoods(call, productId).isCounted) continue;
    const { goods } = counts.get(count.id) ?? { goods: new Map<string, bigint>() };
    goods.set(productId, (goods.get(productId) ?? 0n) + changeFor(qtyToScaled(qty)));
    counts.set(count.id, { date: count.date, goods });
  }
  for (const [countId, { date, goods }] of counts) {
    postStockAdjustment(call, {
      id: uuidv7(),
      date: reversalDay(call, date),
      reason: entryNote('Entered after it was counted'),
      placeId: place,
      countId,
      items: Array.from(goods, ([productId, qty]) => ({ productId, delta: quantityText(qty) })),
    });
  }
}

/** The first stock count in a place after a moment. The very first of a product is left to `openMovedBefore`. */
function countAfter(
  { book }: LedgerCall,
  { productId, placeId }: { readonly productId: string; readonly placeId: string },
  moment: string,
  day: string,
): { id: string; date: string } | undefined {
  const count = book.get(
    `SELECT d.id, d.document_date AS date FROM server_documents d JOIN server_document_details t ON t.id = d.id
     WHERE d.kind = 'stock_adjustment' AND d.document_date >= ?1 AND d.status <> 'void'
       AND t.details ->> '$.counted_at' > ?2 AND d.content ->> '$.warehouse_id' = ?3
       AND EXISTS (SELECT 1 FROM json_each(d.asked, '$.items') i
         WHERE i.value ->> '$.productId' = ?4 AND i.value ->> '$.counted' IS NOT NULL)
       AND NOT EXISTS (SELECT 1 FROM server_first_counts WHERE product_id = ?4 AND iif(hlc = '', day > ?1, hlc > ?2))
     ORDER BY t.details ->> '$.counted_at' LIMIT 1`,
    [day, moment, placeId, productId],
  );
  return count && { id: String(count.id), date: String(count.date) };
}
