import { exactToNumber } from '../../../packages/database/posting/exact-amounts.ts';
import type { SqlRow } from '../../../packages/database/sqlite-like.ts';
import type { LedgerCall } from '../feed.ts';
import { repriceReceipt } from '../stock/settling.ts';
import { keepLatestCost, unitCostOf } from '../stock/stock-cost.ts';
import { accountOfWork, costsOfMade } from './order-costs.ts';
import { FINER, findProductionOrder } from './production-orders.ts';

/**
 * Follows material that turned out to have cost more or less than it was issued for, from order to order. `changed` are its
 * movements; the answer says by movement what the order doesn't bear, because the material is made of the order's own goods:
 * sacks that weren't there yet became bags, and then those bags the missing sacks. Their cost would grow with each round.
 */
export function followingMaterial(call: LedgerCall): (changed: readonly SqlRow[]) => ReadonlyMap<string, bigint> {
  const before = new Map<string, bigint>();
  const ofThemselves = new Set<string>();
  let rounds = 0;
  let passed = new Set<string>();
  return (changed) => {
    const unborne = new Map<string, bigint>();
    const issues = changed.flatMap((movement) => {
      const issue = call.book.get('SELECT * FROM production_material_issues WHERE id = ?', [
        movement.source_id ?? null,
      ]);
      return issue ? [{ movement, issue, id: String(issue.id), had: BigInt(Number(issue.total_cost_minor)) }] : [];
    });
    for (const { id, had } of issues) if (!before.has(id)) before.set(id, had);
    const others = issues.filter(({ id }) => !ofThemselves.has(id));
    for (const { id } of others) passed.add(id);
    rounds += 1;
    // A cost goes from one issue to the next in two rounds. After more of them than there are issues, it has come back to one.
    const own = rounds > 2 * passed.size ? others.filter(({ issue }) => isOfItself(call, issue)) : [];
    if (own.length > 0) {
      for (const { id } of own) ofThemselves.add(id);
      rounds = 0;
      passed = new Set();
    }
    const costs = new Map<string, bigint>();
    for (const { movement, id, had } of issues) {
      const cost = ofThemselves.has(id) ? (before.get(id) ?? had) : -BigInt(Number(movement.total_cost_minor));
      if (cost !== had) costs.set(id, cost);
      const rest = -BigInt(Number(movement.more)) - (cost - had);
      if (rest !== 0n) unborne.set(String(movement.id), rest);
    }
    for (const orderId of new Set(issues.map(({ issue }) => String(issue.production_order_id)))) {
      changePast(call, findProductionOrder(call, orderId), () => {
        for (const { issue, id } of issues) {
          if (issue.production_order_id === orderId) changeMaterial(call, issue, costs.get(id));
        }
      });
    }
    return unborne;
  };
}

/** Whether material is also made, over any number of orders, of what was made of it. */
const isOfItself = ({ book }: LedgerCall, { product_id = null, production_order_id = null }: SqlRow): boolean =>
  book.get(
    `WITH RECURSIVE made (id) AS (
       SELECT product_id FROM production_orders WHERE id = ?1
       UNION SELECT o.product_id FROM made JOIN production_material_issues i ON i.product_id = made.id
         JOIN production_orders o ON o.id = i.production_order_id)
     SELECT 1 FROM made WHERE id = ?2`,
    [production_order_id, product_id],
  ) !== undefined;

function changeMaterial({ book }: LedgerCall, issue: SqlRow, cost: bigint | undefined): void {
  if (cost === undefined) return;
  const qty = BigInt(Number(issue.quantity_scaled)) / BigInt(FINER);
  book.run('UPDATE production_material_issues SET total_cost_minor = ?, unit_cost_minor = ? WHERE id = ?', [
    exactToNumber(cost, 'A cost'),
    unitCostOf(cost, qty),
    String(issue.id),
  ]);
  book.run('UPDATE production_orders SET actual_material_minor = actual_material_minor + ? WHERE id = ?', [
    cost - BigInt(Number(issue.total_cost_minor)),
    String(issue.production_order_id),
  ]);
}

/** Changes something in the past of an order. Each of its finished goods then bears what it would have cost with that. */
export function changePast(call: LedgerCall, order: SqlRow, change: () => void): void {
  const { book } = call;
  const before = costsOfMade(call, order);
  change();
  for (const [id, cost] of costsOfMade(call, order)) {
    const made = book.get(
      'SELECT quantity_scaled AS qty, total_cost_minor AS cost FROM production_completions WHERE id = ?',
      [id],
    );
    const had = BigInt(Number(made?.cost));
    const more = cost - (before.get(id) ?? 0n);
    const now = had + more > 0n ? had + more : 0n;
    if (now === had) continue;
    const unitCost = unitCostOf(now, BigInt(Number(made?.qty)));
    book.run('UPDATE production_completions SET total_cost_minor = ?, unit_cost_minor = ? WHERE id = ?', [
      exactToNumber(now, 'A cost'),
      unitCost,
      id,
    ]);
    book.run('UPDATE stock_movements SET unit_cost_minor = ? WHERE id = ?', [unitCost, `${id}:0`]);
    repriceReceipt(book, `${id}:0`, now - had);
  }
  keepLatestCost(call, String(order.product_id));
}

/** The account of the work in progress to which material or finished goods belong; none for material that was taken back. */
export function workAccountOf(call: LedgerCall, type: string, id: string): string | undefined {
  const table = type === 'production_issue' ? 'production_material_issues' : 'production_completions';
  const row = call.book.get(`SELECT production_order_id AS id FROM ${table} WHERE id = ?`, [id]);
  return row && accountOfWork(call, String(row.id));
}
