import type { SqlRow } from '../../../packages/database/sqlite-like.ts';
import { sum } from '../../../packages/shared/decimal.ts';
import { keepDetails, readDetails } from '../document-details.ts';
import type { LedgerCall } from '../feed.ts';
import { type Goods, take, totalOf } from '../stock/some-goods.ts';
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

/** Material as it was issued, in ten-thousandths. */
interface Issued extends Goods {
  readonly productId: string;
}

/** What the materials had cost that were issued for goods that are still to be made. */
export function waitingMaterial(call: LedgerCall, order: SqlRow, made: bigint): bigint {
  const issued = historyOf(call, String(order.id)).flatMap((event) => event.issued ?? []);
  return waitingOf(call, order)(issued, made);
}

function waitingOf(call: LedgerCall, order: SqlRow) {
  const bom = findBom(call, String(order.bom_id));
  const components = componentsOf(call, String(order.id));
  return (all: readonly Issued[], made: bigint): bigint => {
    const used = materialsFor(call, bom, made);
    return sum(
      components.map(({ productId, required }) => {
        const own = all.filter((one) => one.productId === productId);
        const issued = totalOf(own).qty;
        // What was issued beyond the bill of materials was spoilt, and doesn't wait for goods that are still to be made.
        const spoilt = issued > required ? issued - required : 0n;
        // What was issued first is used first.
        return totalOf(take(own.toReversed(), issued - spoilt - (used.get(productId) ?? 0n))).costMinor;
      }),
    );
  };
}

/**
 * What each of an order's finished goods costs by its history: all that the order had cost until then, but for material that
 * waited for others. What was entered in place of something wrong stands where that had stood.
 */
export function costsOfMade(call: LedgerCall, order: SqlRow): ReadonlyMap<string, bigint> {
  const events = historyOf(call, String(order.id));
  const waiting = waitingOf(call, order);
  const costs = new Map<string, bigint>();
  const issued: Issued[] = [];
  const undone = new Set(events.filter(({ kind }) => kind === UNDONE).map(({ id }) => id));
  const last = order.status === 'completed' && events.findLast(({ kind, id }) => kind === MADE && !undone.has(id));
  let [open, made] = [0n, 0n];
  for (const event of events) {
    const { id, kind, qty, cost } = event;
    if (event.issued) issued.push(event.issued);
    if (kind === COST) open += cost;
    if (kind === MADE) {
      made += qty;
      const isLast = event === last || made === BigInt(Number(order.planned_qty_scaled));
      const rest = isLast ? 0n : waiting(issued, made);
      costs.set(id, open > rest ? open - rest : 0n);
      open -= costs.get(id) ?? 0n;
    }
    if (kind === UNDONE) {
      made -= qty;
      open += costs.get(id) ?? 0n;
      costs.delete(id);
    }
  }
  return costs;
}

const [COST, MADE, UNDONE] = [0, 1, 2];

/** Ids sort by the moment at which they were made. `place` is that of what something was entered for. */
const historyOf = ({ book }: LedgerCall, orderId: string) =>
  book
    .all(
      `SELECT e.*, COALESCE(d.details ->> iif(kind = ${UNDONE}, '$.undone', '$.place'), e.id) AS place FROM (
         SELECT id, ${COST} AS kind, product_id, quantity_scaled AS qty, total_cost_minor AS cost
           FROM production_material_issues WHERE production_order_id = ?1
         UNION ALL SELECT id, ${COST}, NULL, 0, total_cost_minor FROM production_labor_entries WHERE production_order_id = ?1
         UNION ALL SELECT id, ${COST}, NULL, 0, total_cost_minor FROM production_overhead_entries WHERE production_order_id = ?1
         UNION ALL SELECT id, ${MADE}, NULL, quantity_scaled, 0 FROM production_completions WHERE production_order_id = ?1
         UNION ALL SELECT c.id, ${UNDONE}, NULL, c.quantity_scaled, 0 FROM server_completion_reversals r
           JOIN production_completions c ON c.id = r.completion_id WHERE c.production_order_id = ?1
       ) e LEFT JOIN server_document_details d ON d.id = e.id ORDER BY place, kind, e.id`,
      [orderId],
    )
    .map((row) => {
      const [qty, cost] = [BigInt(Number(row.qty)), BigInt(Number(row.cost))];
      const issued = row.product_id != null && {
        productId: String(row.product_id),
        qty: qty / BigInt(FINER),
        costMinor: cost,
      };
      return { id: String(row.id), kind: Number(row.kind), qty, cost, issued: issued || undefined };
    });
