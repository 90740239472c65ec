import type { SqliteLike } from '../sqlite-like.ts';
import { type AgeingTarget, allocationTargets } from './ageing-targets.ts';

/** What a payment was allocated to: sales and purchases of the book, and the server's invoices and bills. */
export const paymentTargets = (db: SqliteLike, tenantId: string, paymentId: string): AgeingTarget[] =>
  targetsOfPayments(db, tenantId, [paymentId]).get(paymentId) ?? [];

/** What payments settle at present, each under its id. Payments that were allocated to nothing are left out. */
export function targetsOfPayments(
  db: SqliteLike,
  tenantId: string,
  paymentIds: readonly string[],
): Map<string, AgeingTarget[]> {
  const rows = db.all(
    `SELECT payment_id, CASE WHEN sale_id IS NULL THEN 'purchase' ELSE 'sale' END AS kind,
       COALESCE(sale_id, purchase_id) AS id, CAST(amount_minor AS TEXT) AS amount
     FROM payment_allocations WHERE tenant_id = ?1 AND payment_id IN (SELECT value FROM json_each(?2))
     UNION ALL
     SELECT payment_id, document_kind, document_id, CAST(amount_minor AS TEXT)
     FROM payment_document_allocations WHERE tenant_id = ?1 AND payment_id IN (SELECT value FROM json_each(?2))`,
    [tenantId, JSON.stringify(paymentIds)],
  );
  const targets = new Map<string, AgeingTarget[]>();
  for (const { payment_id, kind, id, amount } of rows) {
    const target = { kind: kind as AgeingTarget['kind'], id: String(id), amount: String(amount) };
    const own = targets.get(String(payment_id));
    if (own) own.push(target);
    else targets.set(String(payment_id), [target]);
  }
  return targets;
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
