import type { SqliteLike } from '../sqlite-like.ts';
import { minorColumn } from './ledger-columns.ts';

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

/** Discount Received, Bank Interest, Other Income, and what the sale of an asset has brought. */
export const OTHER_INCOME = "'4200', '4270', '4900', '4950'";

/** What was sold on a day, less what came back: the income of its entries but for the other one. */
export function salesOn(db: SqliteLike, tenantId: string, day: string): bigint {
  const row = db.get(
    `SELECT CAST(SUM(l.credit_minor - l.debit_minor) AS TEXT) AS sales
     FROM journal_entries e CROSS JOIN journal_lines l ON l.journal_entry_id = e.id
     JOIN accounts a ON a.id = l.account_id AND lower(a.type) = 'income' AND a.code NOT IN (${OTHER_INCOME})
     WHERE e.tenant_id = ? AND e.entry_date = ? AND e.state <> 'superseded' AND e.source_type IS NOT 'opening_balance'`,
    [tenantId, day],
  );
  return minorColumn(row?.sales);
}

const TAKEN_BACK = "(status = 'void' OR sync_state = 'deleted')";

/** Few sales are taken back: to leave them out is quick. */
const OF_ALL_TIME = `sale_id NOT IN (SELECT id FROM sales WHERE tenant_id = ?1 AND ${TAKEN_BACK})`;
const OF_SOME_DAYS = `sale_id IN (
  SELECT id FROM sales WHERE tenant_id = ?1 AND sale_date BETWEEN ?2 AND ?3 AND NOT ${TAKEN_BACK})`;

/**
 * Lines are added up before anybody asks what they are called. A sum that a number can't hold exactly fails. The plus sign has
 * them read in the order in which they lie.
 */
const sumOf = (table: 'sale_items' | 'sale_service_items', id: string, cost: string, which: string) => `
  SELECT ${id} AS id, SUM(qty_scaled) AS quantity, SUM(line_total_minor - discount_minor) AS revenue, ${cost}
  FROM ${table} WHERE +tenant_id = ?1 AND ${which}`;

const goodsOf = (which: string) => `
  SELECT t.*, p.name, 0 AS service FROM (${sumOf('sale_items', 'product_id', 'SUM(cogs_minor) AS cost, SUM(cogs_minor IS NULL) AS unpriced', which)}
    GROUP BY product_id) t
  LEFT JOIN products p ON p.id = t.id`;

/** Its lines may say more, such as the day and the hours of the work. */
const SERVICE_NAME = "substr(MIN(description), 1, instr(MIN(description) || ' · ', ' · ') - 1)";

const servicesOf = (which: string) => `
  ${sumOf('sale_service_items', 'service_id', `${SERVICE_NAME} AS name, 0 AS cost, 0 AS unpriced, 1 AS service`, which)}
  GROUP BY service_id`;

/** They come as one text: thousands of goods take twice as long row by row. */
const SOLD = 'id, name, service, quantity, revenue, cost, unpriced';
type SoldRow = [
  ...[id: string, name: string | null, service: number],
  ...[quantity: number, revenue: number, cost: number | null, unpriced: number],
];

/** Of all time, or of some days, both ends included. */
export function goodsSold(db: SqliteLike, tenantId: string, days?: { from: string; to: string }): GoodsSold {
  const which = days ? OF_SOME_DAYS : OF_ALL_TIME;
  const given = days ? [tenantId, days.from, days.to] : [tenantId];
  const rows = [goodsOf(which), servicesOf(which)].flatMap((question) => {
    const found = db.get(`SELECT json_group_array(json_array(${SOLD})) AS rows FROM (${question})`, given);
    return JSON.parse(String(found?.rows)) as SoldRow[];
  });
  const all = db.get(
    `SELECT CAST(SUM(subtotal_minor - discount_minor) AS TEXT) AS revenue FROM sales
     WHERE tenant_id = ?1 AND NOT ${TAKEN_BACK} ${days ? 'AND sale_date BETWEEN ?2 AND ?3' : ''}`,
    given,
  );
  return {
    revenue: minorColumn(all?.revenue),
    items: rows.map(([id, name, service, quantity, revenue, cost, unpriced]) => ({
      id,
      name: name ?? '',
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
