import { QTY_DECIMALS } from '../../../packages/accounting-core/calculators/exact-units.ts';
import { qtyToScaled } from '../../../packages/database/offline/frame-amounts.ts';
import { writeShortDecimal } from '../../../packages/shared/decimal.ts';
import type { ReadCall } from '../../http/route.ts';
import { majorText } from '../amounts.ts';
import type { LedgerCall } from '../feed.ts';
import { lowStock } from '../products.ts';
import { openPurchaseLines } from '../purchases/purchase-orders.ts';

/**
 * The goods that are at their minimum or below, each with what to order: up to twice the minimum, less what is there and what
 * is ordered already.
 */
export function reorderList(call: ReadCall) {
  const coming = new Map<string, bigint>();
  for (const { productId, qty } of openPurchaseLines(call)) coming.set(productId, (coming.get(productId) ?? 0n) + qty);
  const purchases = lastPurchases(call);
  const rows = lowStock(call).map((product) => {
    const ordered = coming.get(String(product.id)) ?? 0n;
    const least = qtyToScaled(product.min_stock);
    const expected = qtyToScaled(product.stock_qty) + ordered;
    const last = purchases.get(String(product.id));
    return {
      ...product,
      // Who never wrote a price on the item orders at the last one.
      purchase_price: Number(product.purchase_price) > 0 || !last ? product.purchase_price : last.price,
      on_order: textOf(ordered),
      suggest: textOf(expected > least ? 0n : 2n * least - expected),
      last_supplier_id: last?.supplierId ?? null,
      last_supplier_name: last?.supplierName ?? null,
    };
  });
  // What nobody keeps a minimum of, and what is coming already, can wait.
  const isUrgent = ({ suggest }: (typeof rows)[number]) => suggest !== '0';
  return [...rows.filter(isUrgent), ...rows.filter((row) => !isUrgent(row))];
}

const textOf = (qty: bigint) => writeShortDecimal(qty, QTY_DECIMALS);

/** From whom each product was bought last, and at which price. */
function lastPurchases(call: LedgerCall) {
  // Of the row with the latest purchase, SQLite takes the other columns too.
  const rows = call.book.all(
    `SELECT i.product_id, i.unit_cost_minor, s.id, s.display_name AS name, MAX(p.purchase_date || p.created_at) AS latest
     FROM purchases p JOIN purchase_items i ON i.tenant_id = p.tenant_id AND i.purchase_id = p.id
     JOIN parties s ON s.id = p.supplier_id
     WHERE p.tenant_id = ? AND p.status <> 'void' AND p.sync_state <> 'deleted' GROUP BY i.product_id`,
    [call.tenant.id],
  );
  return new Map(
    rows.map(({ product_id, unit_cost_minor, id, name }) => [
      String(product_id),
      { supplierId: String(id), supplierName: String(name), price: majorText(call, BigInt(Number(unit_cost_minor))) },
    ]),
  );
}
