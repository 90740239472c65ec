import type { SqliteLike } from '../sqlite-like.ts';
import { type AgeingTarget, allocationTargets } from './ageing-targets.ts';

/** What a payment was allocated to: sales and purchases of the book, and the server's invoices and bills. */
export function paymentTargets(db: SqliteLike, tenantId: string, paymentId: string): AgeingTarget[] {
  const rows = db.all(
    `SELECT CASE WHEN sale_id IS NULL THEN 'purchase' ELSE 'sale' END AS kind, COALESCE(sale_id, purchase_id) AS id,
       CAST(amount_minor AS TEXT) AS amount
     FROM payment_allocations WHERE tenant_id = ?1 AND payment_id = ?2
     UNION ALL
     SELECT document_kind, document_id, CAST(amount_minor AS TEXT)
     FROM payment_document_allocations WHERE tenant_id = ?1 AND payment_id = ?2`,
    [tenantId, paymentId],
  );
  return rows.map(({ kind, id, amount }) => ({
    kind: kind as AgeingTarget['kind'],
    id: String(id),
    amount: String(amount),
  }));
}

/** What it was allocated to at the end of a past day; undefined when the server never told. */
export function pastPaymentTargets(
  db: SqliteLike,
  tenantId: string,
  paymentId: string,
  day: string,
): AgeingTarget[] | undefined {
  const row = db.get(
    `SELECT allocations FROM payment_allocation_history
     WHERE tenant_id = ? AND payment_id = ? AND received_at <= ? ORDER BY server_seq DESC LIMIT 1`,
    [tenantId, paymentId, `${day}T23:59:59.999Z`],
  );
  return row && allocationTargets(JSON.parse(String(row.allocations)));
}
