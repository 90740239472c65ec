import { allocateProportionalMinor } from '../../../packages/accounting-core/calculators/allocation.ts';
import { exactToNumber } from '../../../packages/database/offline/exact-amounts.ts';
import type { SqlRow } from '../../../packages/database/sqlite-like.ts';
import { magnitude, sum } from '../../../packages/shared/decimal.ts';
import type { LedgerCall } from '../feed.ts';
import { repriceReceipt } from '../stock/repricing.ts';
import { keepLatestCost, unitCostOf } from '../stock/stock-cost.ts';
import { accountOfWork, waitingMaterial } from './order-costs.ts';
import { FINER, findProductionOrder } from './production-orders.ts';

/**
 * Follows material that turned out to have cost `more` than it was issued for. The goods that were made on its order bear that,
 * but for the part of material which still waits there for further goods.
 */
export function followMaterial(call: LedgerCall, issueId: string, more: bigint): void {
  const { book } = call;
  const issue = book.get('SELECT * FROM production_material_issues WHERE id = ?', [issueId]);
  if (!issue) return;
  const order = findProductionOrder(call, String(issue.production_order_id));
  const waiting = () =>
    order.status === 'completed' ? 0n : waitingMaterial(call, order, BigInt(Number(order.completed_qty_scaled)));
  const before = waiting();
  const cost = BigInt(Number(issue.total_cost_minor)) + more;
  const qty = BigInt(Number(issue.quantity_scaled)) / BigInt(FINER);
  book.run('UPDATE production_material_issues SET total_cost_minor = ?, unit_cost_minor = ? WHERE id = ?', [
    exactToNumber(cost, 'A cost'),
    unitCostOf(cost, qty),
    issueId,
  ]);
  book.run('UPDATE production_orders SET actual_material_minor = actual_material_minor + ? WHERE id = ?', [
    more,
    String(order.id),
  ]);
  bearCost(call, order, more - (waiting() - before));
}

/** Spreads a further cost over the goods that were made on an order. Gives it back if there are none that could take it. */
export function bearCost(call: LedgerCall, order: SqlRow, more: bigint): bigint {
  const { book } = call;
  const made = book.all(
    `SELECT * FROM production_completions c WHERE production_order_id = ? AND NOT EXISTS (
       SELECT 1 FROM server_completion_reversals WHERE completion_id = c.id)`,
    [String(order.id)],
  );
  const had = sum(made.map(({ total_cost_minor }) => BigInt(Number(total_cost_minor))));
  if (made.length === 0 || had + more < 0n) return more;
  const shares = allocateProportionalMinor(
    magnitude(more),
    made.map(({ quantity_scaled }) => BigInt(Number(quantity_scaled))),
  );
  for (const [at, { id, quantity_scaled, total_cost_minor }] of made.entries()) {
    const share = (more < 0n ? -1n : 1n) * (shares[at] ?? 0n);
    const cost = BigInt(Number(total_cost_minor)) + share;
    const unitCost = unitCostOf(cost, BigInt(Number(quantity_scaled)));
    book.run('UPDATE production_completions SET total_cost_minor = ?, unit_cost_minor = ? WHERE id = ?', [
      exactToNumber(cost, 'A cost'),
      unitCost,
      String(id),
    ]);
    book.run('UPDATE stock_movements SET unit_cost_minor = ? WHERE id = ?', [unitCost, `${id}:0`]);
    repriceReceipt(book, `${id}:0`, share);
  }
  keepLatestCost(call, String(order.product_id));
  return 0n;
}

/** The account of the work in progress to which material or finished goods belong. */
export function workAccountOf(call: LedgerCall, type: string, id: string): string {
  const table = type === 'production_issue' ? 'production_material_issues' : 'production_completions';
  const row = call.book.get(`SELECT production_order_id AS id FROM ${table} WHERE id = ?`, [id]);
  return accountOfWork(call, String(row?.id));
}
