import { createHash } from 'node:crypto';
import { quantityText } from '../../../packages/database/posting/exact-amounts.ts';
import { sum } from '../../../packages/shared/decimal.ts';
import { refuse } from '../../http/refusal.ts';
import type { ReadCall } from '../../http/route.ts';
import { moneyWriter } from '../amounts.ts';
import { stockAccount } from './stock-valuation.ts';

interface StockHistoryAsked {
  readonly as_of: string;
  /** The last product of the page before. */
  readonly cursor?: string | undefined;
  /** The revision of that page. */
  readonly expected_revision?: string | undefined;
  /** How many products stand on a page. */
  readonly limit?: number | undefined;
}

/** Enough for the whole stock of nearly every shop. After a sale of that day, the next page would be refused. */
const PAGE_SIZE = 2000;

/**
 * What had come and gone through the end of a day, by the dates of the documents: a correction of today that is dated last
 * month counts there. All pages of a report are of one state of the book, which `snapshot_revision` names.
 */
export function readStockHistory(call: ReadCall, asked: StockHistoryAsked) {
  const { as_of, cursor, expected_revision, limit = PAGE_SIZE } = asked;
  const { book, tenant } = call;
  const moved = book.all(
    `SELECT m.product_id AS id, COALESCE(p.name, '') AS name, COALESCE(p.sku, '') AS sku,
       (p.active = 1 AND p.sync_state <> 'deleted') AS is_active, m.movements, m.qty,
       CAST(m.cost + COALESCE(c.cost, 0) AS TEXT) AS cost, m.is_foreign
     FROM (
       SELECT product_id, COUNT(*) AS movements, CAST(SUM(qty_delta_scaled) AS TEXT) AS qty,
         COALESCE(SUM(total_cost_minor), 0) AS cost, MAX(currency <> ?3) AS is_foreign
       FROM stock_movements NOT INDEXED WHERE +tenant_id = ?1 AND sync_state <> 'deleted' AND movement_date <= ?2 GROUP BY product_id
     ) m LEFT JOIN products p ON p.id = m.product_id LEFT JOIN (
       SELECT product_id, SUM(cost_minor) AS cost FROM server_moved_costs WHERE day <= ?2 GROUP BY product_id
     ) c ON c.product_id = m.product_id
     ORDER BY p.name COLLATE NOCASE, m.product_id`,
    [tenant.id, as_of, tenant.currency],
  );
  const ledger = stockAccount(call, as_of);
  const state = JSON.stringify([as_of, String(ledger), moved.map((row) => Object.values(row))]);
  const snapshot_revision = createHash('sha256').update(state).digest('hex');
  const start = cursor === undefined ? 0 : moved.findIndex(({ id }) => id === cursor) + 1;
  if ((expected_revision ?? snapshot_revision) !== snapshot_revision || (cursor !== undefined && start === 0)) {
    refuse(409, 'STOCK_HISTORY_CHANGED', 'Something was entered meanwhile. Load this day again.');
  }

  const money = moneyWriter(call);
  const page = moved.slice(start, start + limit);
  const has_more = start + limit < moved.length;
  // Costs in several currencies have no sum.
  const cost = moved.some(({ is_foreign }) => is_foreign === 1)
    ? null
    : sum(moved.map((row) => BigInt(String(row.cost))));
  return {
    source: 'ledger',
    basis: 'dated_ledger_and_stock_movements',
    currency: tenant.currency,
    as_of,
    snapshot_revision,
    reconciliation_status: cost === null ? 'currency_basis_unavailable' : cost === ledger ? 'agrees' : 'difference',
    ledger_cost_value: money(ledger),
    movement_cost_value: cost === null ? null : money(cost),
    difference: cost === null ? null : money(ledger - cost),
    movement_count: moved.reduce((count, { movements }) => count + Number(movements), 0),
    items: page.map(({ id, name, sku, is_active, qty, cost: own, is_foreign }) => ({
      product_id: String(id),
      name: String(name),
      sku: String(sku),
      active: is_active === 1,
      quantity_exact: quantityText(BigInt(String(qty))),
      movement_cost_value: is_foreign === 1 ? null : money(own),
    })),
    has_more,
    next_cursor: has_more ? String(page.at(-1)?.id) : null,
  };
}
