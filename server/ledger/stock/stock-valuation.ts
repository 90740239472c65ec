import { sum, writeShortDecimal } from '../../../packages/shared/decimal.ts';
import { moneyWriter } from '../amounts.ts';
import type { LedgerCall } from '../feed.ts';
import { costingMethod } from './costing-method.ts';

const QTY_DECIMALS = 4;

/** What the stock is worth, item by item, by the layers in which it came, and how far that is from the ledger. */
export function readStockValuation(call: LedgerCall) {
  const { book, tenant } = call;
  const rows = book.all(
    `SELECT p.id, p.sku, p.name, COALESCE(l.qty, 0) AS qty, COALESCE(l.cost, 0) AS cost, COALESCE(l.layers, 0) AS layers
     FROM products p LEFT JOIN (
       SELECT product_id, SUM(qty) AS qty, SUM(cost_minor) AS cost, SUM(qty > 0) AS layers
       FROM server_stock_layers GROUP BY product_id
     ) l ON l.product_id = p.id
     WHERE p.tenant_id = ? AND ((p.active = 1 AND p.sync_state <> 'deleted') OR l.qty <> 0 OR l.cost <> 0)
     ORDER BY p.name COLLATE NOCASE, p.id`,
    [tenant.id],
  );
  const money = moneyWriter(call);
  const units = (scaled: bigint) => writeShortDecimal(scaled, QTY_DECIMALS);
  const costing_method = costingMethod(call);
  const value = sum(rows.map(({ cost }) => BigInt(Number(cost))));
  const ledger = book.get(
    `SELECT CAST(SUM(l.debit_minor - l.credit_minor) AS TEXT) AS balance FROM journal_lines l
     JOIN journal_entries e ON e.id = l.journal_entry_id AND e.state <> 'superseded'
     WHERE l.account_id = (SELECT id FROM accounts WHERE tenant_id = ? AND code = '1200')`,
    [tenant.id],
  );
  return {
    currency: tenant.currency,
    totals: { cost_value: money(value), units_exact: units(sum(rows.map(({ qty }) => BigInt(Number(qty))))) },
    items: rows.map(({ id, sku, name, qty, cost, layers }) => ({
      product_id: String(id),
      sku: sku === null ? null : String(sku),
      name: String(name),
      units: units(BigInt(Number(qty))),
      cost_value: money(cost),
      costing_method,
      layer_count: Number(layers),
    })),
    reconciliation: { difference: money(value - BigInt(String(ledger?.balance ?? 0))) },
  };
}
