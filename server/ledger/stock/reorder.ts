import { QTY_SCALE } from '../../../packages/accounting-core/calculators/exact-units.ts';
import { qtyToScaled, quantityText } from '../../../packages/database/posting/exact-amounts.ts';
import type { SqlRow } from '../../../packages/database/sqlite-like.ts';
import { divRound } from '../../../packages/shared/decimal.ts';
import type { ReadCall } from '../../http/route.ts';
import { majorText } from '../amounts.ts';
import { readDetails } from '../document-details.ts';
import type { LedgerCall } from '../feed.ts';
import { lowStock } from '../products.ts';
import { openPurchaseLines, orderedPriceMode } from '../purchases/purchase-orders.ts';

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
      // What the supplier last charged: the price on the item may be years old.
      purchase_price: last?.price() ?? product.purchase_price,
      on_order: quantityText(ordered),
      suggest: quantityText(expected > least ? 0n : 2n * least - expected),
      last_supplier_id: last?.supplierId ?? null,
      last_supplier_name: last?.supplierName ?? null,
    };
  });
  // Products without a minimum, and those of which enough is on its way, come last.
  const isUrgent = ({ suggest }: (typeof rows)[number]) => suggest !== '0';
  return [...rows.filter(isUrgent), ...rows.filter((row) => !isUrgent(row))];
}

/** From whom each product was bought last, and at which price, with its tax or without it as an order states it now. */
function lastPurchases(call: LedgerCall) {
  // With `MAX`, SQLite takes the other columns from the row of the latest purchase.
  const rows = call.book.all(
    `SELECT i.*, s.id AS supplier_id, s.display_name AS supplier_name, p.subtotal_minor, p.discount_minor,
       MAX(p.purchase_date || p.created_at) AS latest
     FROM purchases p JOIN purchase_items i ON i.tenant_id = p.tenant_id AND i.purchase_id = p.id
     JOIN parties s ON s.id = p.supplier_id
     WHERE p.tenant_id = ? AND p.status <> 'void' AND p.sync_state <> 'deleted'
       -- Pieces that the supplier added for free say nothing of the price.
       AND i.unit_cost_minor > 0 GROUP BY i.product_id`,
    [call.tenant.id],
  );
  const mode = orderedPriceMode(call);
  return new Map(
    rows.map((row) => [
      String(row.product_id),
      {
        supplierId: String(row.supplier_id),
        supplierName: String(row.supplier_name),
        price: () => majorText(call, priceIn(mode, row, taxOf(call, row))),
      },
    ]),
  );
}

const taxOf = (call: LedgerCall, { purchase_id, line_no }: SqlRow): bigint =>
  BigInt(readDetails<{ line_taxes: number[] }>(call, String(purchase_id)).line_taxes?.[Number(line_no) - 1] ?? 0);

/** A bill doesn't say whether its prices include tax, so the line's total tells. */
function priceIn(mode: string, row: SqlRow, tax: bigint): bigint {
  const figure = (name: string) => BigInt(Number(row[name]));
  const [price, qty, net] = [figure('unit_cost_minor'), figure('qty_scaled'), figure('line_total_minor')];
  const [whole, discount] = [figure('subtotal_minor'), figure('discount_minor')];
  if (tax === 0n || qty === 0n || whole === discount) return price;
  const undiscounted = (minor: bigint) => divRound(minor * whole, whole - discount);
  const isInclusive = 2n * (divRound(price * qty, QTY_SCALE) - undiscounted(net)) > undiscounted(tax);
  if (isInclusive === (mode === 'inclusive')) return price;
  return divRound(undiscounted(isInclusive ? net : net + tax) * QTY_SCALE, qty);
}
