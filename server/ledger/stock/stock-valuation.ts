import { QTY_SCALE } from '../../../packages/accounting-core/calculators/exact-units.ts';
import { AccountCode } from '../../../packages/accounting-core/chart.ts';
import { quantityText } from '../../../packages/database/posting/exact-amounts.ts';
import { divRound, sum } from '../../../packages/shared/decimal.ts';
import { moneyWriter } from '../amounts.ts';
import type { LedgerCall } from '../feed.ts';
import { costingMethod } from './costing-method.ts';

/** What the stock is worth, item by item, by the layers in which it came, and how far that is from the ledger. */
export function readStockValuation(call: LedgerCall) {
  const { book, tenant } = call;
  const rows = book.all(
    `SELECT p.id, p.sku, p.name, p.selling_price_minor AS price, c.name AS category,
       (p.active = 1 AND p.sync_state <> 'deleted') AS is_active,
       COALESCE(l.qty, 0) AS qty, COALESCE(l.cost, 0) AS cost, COALESCE(l.layers, 0) AS layers
     FROM products p LEFT JOIN (
       -- With \`MAX\`, SQLite takes the other columns from the latest state.
       SELECT product_id, qty, cost_minor AS cost, layers, MAX(at) FROM server_stock_states GROUP BY product_id
     ) l ON l.product_id = p.id
     LEFT JOIN categories c ON c.id = p.category_id
     WHERE p.tenant_id = ? AND ((p.active = 1 AND p.sync_state <> 'deleted') OR l.qty <> 0 OR l.cost <> 0)
     ORDER BY p.name COLLATE NOCASE, p.id`,
    [tenant.id],
  );
  const money = moneyWriter(call);
  const costing_method = costingMethod(call);
  const value = sum(rows.map(({ cost }) => BigInt(Number(cost))));
  const totalsOf = (some: typeof rows) => {
    const held = quantityText(sum(some.map(({ qty }) => BigInt(Number(qty)))));
    const asked = some.map(({ qty, price }) => BigInt(Number(qty)) * BigInt(Number(price ?? 0)));
    return {
      skus: some.filter(({ is_active }) => is_active === 1).length,
      units: held,
      units_exact: held,
      cost_value: money(sum(some.map(({ cost }) => BigInt(Number(cost))))),
      retail_value: money(divRound(sum(asked), QTY_SCALE)),
    };
  };
  const categories = new Map<unknown, typeof rows>();
  for (const row of rows) {
    const others = categories.get(row.category);
    if (others) others.push(row);
    else categories.set(row.category, [row]);
  }
  return {
    source: 'ledger',
    currency: tenant.currency,
    totals: totalsOf(rows),
    byCategory: [...categories].map(([category, some]) => ({ category, ...totalsOf(some) })),
    items: rows.map(({ id, sku, name, qty, cost, layers }) => ({
      product_id: String(id),
      sku: sku === null ? null : String(sku),
      name: String(name),
      units: quantityText(BigInt(Number(qty))),
      cost_value: money(cost),
      costing_method,
      layer_count: Number(layers),
    })),
    reconciliation: { difference: money(value - stockAccount(call)) },
  };
}

/** What the ledger says that the stock is worth: now, or at the end of a day. */
export function stockAccount({ book, tenant }: Pick<LedgerCall, 'book' | 'tenant'>, asOf = '9999-12-31'): bigint {
  const ledger = book.get(
    `SELECT CAST(SUM(l.debit_minor - l.credit_minor) AS TEXT) AS balance FROM journal_lines l
     JOIN journal_entries e ON e.id = l.journal_entry_id AND e.state <> 'superseded' AND e.entry_date <= ?2
     WHERE l.account_id = (SELECT id FROM accounts WHERE tenant_id = ?1 AND code = '${AccountCode.Inventory}')`,
    [tenant.id, asOf],
  );
  return BigInt(String(ledger?.balance ?? 0));
}
