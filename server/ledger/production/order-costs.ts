import type { SqlRow } from '../../../packages/database/sqlite-like.ts';
import { divRound, sum } from '../../../packages/shared/decimal.ts';
import { keepDetails, readDetails } from '../document-details.ts';
import type { LedgerCall } from '../feed.ts';
import { findBom, materialsFor } from './boms.ts';
import { componentsOf, FINER } from './production-orders.ts';
import { productionAccount } from './production-settings.ts';

/** The account for an order's work in progress: the one that was chosen when it began, also if another one was chosen since. */
export function accountOfWork(call: LedgerCall, orderId: string): string {
  const { wip } = readDetails<{ wip: string }>(call, orderId);
  if (wip) return wip;
  const chosen = productionAccount(call, 'default_wip_account_id');
  keepDetails(call, orderId, { wip: chosen });
  return chosen;
}

/** What an order has cost day by day, less what finished goods took with them. */
const COSTS = `(
  SELECT issue_date AS day, total_cost_minor AS cost FROM production_material_issues WHERE production_order_id = ?1
  UNION ALL SELECT entry_date, total_cost_minor FROM production_labor_entries WHERE production_order_id = ?1
  UNION ALL SELECT entry_date, total_cost_minor FROM production_overhead_entries WHERE production_order_id = ?1
  UNION ALL SELECT completed_date, -total_cost_minor FROM production_completions WHERE production_order_id = ?1
  UNION ALL SELECT r.reversed_on, c.total_cost_minor FROM server_completion_reversals r
    JOIN production_completions c ON c.id = r.completion_id WHERE c.production_order_id = ?1)`;

export const openCost = ({ book }: LedgerCall, orderId: string): bigint =>
  BigInt(Number(book.get(`SELECT COALESCE(SUM(cost), 0) AS cost FROM ${COSTS}`, [orderId])?.cost));

/** Finished goods take costs out of the order. By how much that was more, on the worst day, than the order had cost until then. */
export const shortBy = ({ book }: LedgerCall, orderId: string): bigint => {
  const row = book.get(
    `SELECT -MIN(open) AS short FROM (SELECT SUM(SUM(cost)) OVER (ORDER BY day) AS open FROM ${COSTS} GROUP BY day)`,
    [orderId],
  );
  return BigInt(Math.max(0, Number(row?.short)));
};

/** What the materials had cost that were issued for goods that are still to be made. */
export function waitingMaterial(call: LedgerCall, order: SqlRow, made: bigint): bigint {
  const orderId = String(order.id);
  const used = materialsFor(call, findBom(call, String(order.bom_id)), made);
  return sum(
    componentsOf(call, orderId).map(({ productId, issued, required }) => {
      // What was issued beyond the bill of materials was spoilt, and doesn't wait for goods that are still to be made.
      const spoilt = issued > required ? issued - required : 0n;
      return costOfLastIssued(call, orderId, productId, issued - spoilt - (used.get(productId) ?? 0n));
    }),
  );
}

/** What was issued first is used first. */
function costOfLastIssued({ book }: LedgerCall, orderId: string, productId: string, qty: bigint): bigint {
  const issues = book.all(
    `SELECT quantity_scaled AS qty, total_cost_minor AS cost FROM production_material_issues
     WHERE production_order_id = ? AND product_id = ? ORDER BY rowid DESC`,
    [orderId, productId],
  );
  let cost = 0n;
  let left = qty * BigInt(FINER);
  for (const issue of issues) {
    if (left <= 0n) break;
    const issued = BigInt(Number(issue.qty));
    const part = issued < left ? issued : left;
    cost += divRound(BigInt(Number(issue.cost)) * part, issued);
    left -= part;
  }
  return cost;
}
