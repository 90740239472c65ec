import type { LedgerCall } from '../feed.ts';

/**
 * Sales whose amounts don't follow from their lines. The prices of a line hold its tax or not, so the lines come to one of
 * two sums.
 */
const SALES = `WITH lines AS (
    SELECT sale_id, SUM(line_total_minor) AS total FROM (
      SELECT sale_id, line_total_minor FROM sale_items UNION ALL SELECT sale_id, line_total_minor FROM sale_service_items
    ) GROUP BY sale_id
  )
  SELECT COUNT(*) AS diverged FROM sales s LEFT JOIN lines l ON l.sale_id = s.id
  WHERE s.tenant_id = ? AND s.sync_state <> 'deleted' AND (
    s.total_minor <> s.subtotal_minor - s.discount_minor + s.tax_minor
    OR COALESCE(l.total, 0) NOT IN (s.subtotal_minor, s.total_minor + s.discount_minor)
  )`;

/** The lines of a purchase are kept after its discount; those of services stand among its details. */
const PURCHASES = `WITH lines AS (
    SELECT id, SUM(net) AS total FROM (
      SELECT purchase_id AS id, line_total_minor AS net FROM purchase_items
      UNION ALL
      SELECT d.id, CAST(json_extract(service.value, '$.net_minor') AS INTEGER)
      FROM server_document_details d, json_each(d.details, '$.services') service
    ) GROUP BY id
  )
  SELECT COUNT(*) AS diverged FROM purchases p LEFT JOIN lines l ON l.id = p.id
  WHERE p.tenant_id = ? AND p.sync_state <> 'deleted' AND (
    p.total_minor <> p.subtotal_minor - p.discount_minor + p.tax_minor
    OR COALESCE(l.total, 0) <> p.subtotal_minor - p.discount_minor
  )`;

/** Compares every sale and purchase with its own lines. Changes nothing. */
export function checkLines({ book, tenant }: LedgerCall) {
  const [sales_diverged, purchases_diverged] = [SALES, PURCHASES].map((sql) =>
    Number(book.get(sql, [tenant.id])?.diverged),
  );
  return {
    status: sales_diverged || purchases_diverged ? 'diverged' : 'consistent',
    sales_diverged,
    purchases_diverged,
  };
}
