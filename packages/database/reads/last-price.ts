/**
 * SQL: what a supplier last charged for goods whose purchase price nobody has typed. The price itself stays empty, since stock is
 * costed by what people type there.
 */
export const lastPriceOf = (product: string) => `iif(${product}.cost_price_minor > 0, NULL, (
  SELECT i.unit_cost_minor FROM stock_movements m JOIN purchases b ON b.id = m.source_id AND b.status <> 'void'
    JOIN purchase_items i ON i.tenant_id = b.tenant_id AND i.purchase_id = b.id AND i.product_id = m.product_id
  WHERE m.product_id = ${product}.id AND m.source_type = 'purchase' AND i.unit_cost_minor > 0 ORDER BY m.rowid DESC LIMIT 1))`;
