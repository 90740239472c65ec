import type { SqliteLike } from '../sqlite-like.ts';
import { minorColumn, textColumn } from './ledger-columns.ts';

/** What all sales of the book come to, item by item. */
export interface GoodsSold {
  readonly items: readonly ItemSold[];
  /** After all discounts and before tax, as it was posted: the items come to more where a whole bill had a discount. */
  readonly revenue: bigint;
}

export interface ItemSold {
  /** The product or service. */
  readonly id: string;
  readonly name: string;
  readonly isService: boolean;
  /** In ten-thousandths. */
  readonly quantity: bigint;
  /** After the discounts of its lines and before tax. */
  readonly revenue: bigint;
  /** Null where the server has yet to say what some of it had cost. */
  readonly cost: bigint | null;
}

const TAKEN_BACK = "(status = 'void' OR sync_state = 'deleted')";

/** Lines are added up before anybody asks what they are called. A sum that a number can't hold exactly fails. Few sales are taken back: to leave them out is quick. */
const sumOf = (table: 'sale_items' | 'sale_service_items', id: string, cost: string) => `
  SELECT ${id} AS id, SUM(qty_scaled) AS quantity, SUM(line_total_minor - discount_minor) AS revenue, ${cost}
  FROM ${table} WHERE tenant_id = ?1 AND sale_id NOT IN (SELECT id FROM sales WHERE tenant_id = ?1 AND ${TAKEN_BACK})`;

const GOODS = `
  SELECT t.*, p.name, 0 AS service FROM (${sumOf('sale_items', 'product_id', 'SUM(cogs_minor) AS cost, SUM(cogs_minor IS NULL) AS unpriced')}
    GROUP BY product_id) t
  LEFT JOIN products p ON p.id = t.id`;

const SERVICES = `
  ${sumOf('sale_service_items', 'service_id', 'MAX(description) AS name, 0 AS cost, 0 AS unpriced, 1 AS service')}
  GROUP BY service_id`;

export function goodsSold(db: SqliteLike, tenantId: string): GoodsSold {
  const rows = [GOODS, SERVICES].flatMap((question) => db.all(question, [tenantId]));
  const all = db.get(
    `SELECT CAST(SUM(subtotal_minor - discount_minor) AS TEXT) AS revenue FROM sales
     WHERE tenant_id = ? AND NOT ${TAKEN_BACK}`,
    [tenantId],
  );
  return {
    revenue: minorColumn(all?.revenue),
    items: rows.map(({ id, name, service, quantity, revenue, cost, unpriced }) => ({
      id: String(id),
      name: textColumn(name) ?? '',
      isService: service === 1,
      quantity: minorColumn(quantity),
      revenue: minorColumn(revenue),
      cost: unpriced ? null : minorColumn(cost),
    })),
  };
}

/** What each supplier is owed, by id; below zero where the business has paid ahead. */
export function owedToSuppliers(db: SqliteLike, tenantId: string): Map<string, bigint> {
  const rows = db.all(
    `SELECT l.party_id AS id, CAST(SUM(l.credit_minor - l.debit_minor) AS TEXT) AS owed
     FROM journal_lines l JOIN journal_entries e ON e.id = l.journal_entry_id AND e.state <> 'superseded'
     WHERE l.party_id IN (SELECT id FROM parties WHERE tenant_id = ? AND party_type = 'supplier')
       AND +l.account_id IN (SELECT id FROM accounts WHERE is_control = 1)
     GROUP BY l.party_id`,
    [tenantId],
  );
  return new Map(rows.map(({ id, owed }) => [String(id), minorColumn(owed)]));
}
