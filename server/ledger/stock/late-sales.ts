import { qtyToScaled, quantityText } from '../../../packages/database/offline/exact-amounts.ts';
import type { OfflineSale } from '../../../packages/database/offline/sale-terms.ts';
import { uuidv7 } from '../../../packages/shared/uuid.ts';
import { entryNote } from '../../../public/shared/entry-notes.ts';
import { reversalDay } from '../accounts/reversal-day.ts';
import { findDocument } from '../documents.ts';
import type { LedgerCall } from '../feed.ts';
import { mainPlace } from './stock.ts';
import { postStockAdjustment } from './stock-adjustments.ts';
import { readGoods } from './stock-moves.ts';

/**
 * A till without a connection tells only now of what it sold before somebody counted the stock. The count had missed these goods, and
 * called them lost: they come back first, so that the shelf shows in the end what was counted.
 */
export function bringBackMissed(call: LedgerCall, sale: OfflineSale, soldAt: string): void {
  if (sale.id && findDocument(call, 'sale', sale.id)) return;
  const placeId = sale.warehouseId ?? mainPlace(call);
  const missed = new Map<string, { date: string; goods: Map<string, bigint> }>();
  for (const { productId, qty } of sale.items ?? []) {
    const count = countAfter(call, { productId, placeId }, soldAt, sale.saleDate ?? call.today);
    if (!count || !readGoods(call, productId).isCounted) continue;
    const { goods } = missed.get(count.id) ?? { goods: new Map<string, bigint>() };
    goods.set(productId, (goods.get(productId) ?? 0n) + qtyToScaled(qty));
    missed.set(count.id, { date: count.date, goods });
  }
  for (const [countId, { date, goods }] of missed) {
    postStockAdjustment(call, {
      id: uuidv7(),
      date: reversalDay(call, date),
      reason: entryNote('Sold before it was counted'),
      placeId,
      countId,
      items: Array.from(goods, ([productId, qty]) => ({ productId, delta: quantityText(qty) })),
    });
  }
}

/** The first count of a shelf after a moment. Of sales before the very first count of a product `openSoldBefore` takes care. */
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
