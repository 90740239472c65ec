/** Tax rates in parts per million, a hundred times finer than the basis points that stay beside them. */
export const taxRatesInPartsPerMillion = `
ALTER TABLE tax_rates ADD COLUMN rate_ppm INTEGER NOT NULL DEFAULT 0;
UPDATE tax_rates SET rate_ppm = rate_bps * 100 WHERE rate_ppm = 0;
`;

/** The server's version of a record as this device last received it; empty until it has come back once. */
export const baseVersions = `
ALTER TABLE products ADD COLUMN base_version INTEGER;
ALTER TABLE parties ADD COLUMN base_version INTEGER;
`;

/** Stock and document lines count in ten-thousandths, so that no quantity is a floating-point number. */
export const exactLineQuantities = `
CREATE TABLE stock_movements_v2 (
  id TEXT PRIMARY KEY,
  tenant_id TEXT NOT NULL DEFAULT '',
  product_id TEXT NOT NULL,
  warehouse_id TEXT NOT NULL,
  movement_date TEXT NOT NULL,
  movement_type TEXT NOT NULL,
  qty_delta_scaled INTEGER NOT NULL,
  unit_cost_minor INTEGER,
  total_cost_minor INTEGER,
  currency TEXT NOT NULL,
  source_type TEXT NOT NULL,
  source_id TEXT,
  provisional INTEGER NOT NULL DEFAULT 0,
  hlc TEXT,
  server_seq INTEGER,
  sync_state TEXT NOT NULL DEFAULT 'local'
);
INSERT INTO stock_movements_v2 (
  id, tenant_id, product_id, warehouse_id, movement_date, movement_type, qty_delta_scaled, unit_cost_minor,
  total_cost_minor, currency, source_type, source_id, provisional, hlc, server_seq, sync_state
)
SELECT
  id, tenant_id, product_id, warehouse_id, movement_date, movement_type,
  CAST(ROUND(qty_delta * 10000) AS INTEGER), unit_cost_minor, total_cost_minor, currency, source_type,
  source_id, provisional, hlc, server_seq, sync_state
FROM stock_movements;
DROP TABLE stock_movements;
ALTER TABLE stock_movements_v2 RENAME TO stock_movements;
CREATE INDEX IF NOT EXISTS idx_sm_product ON stock_movements (tenant_id, product_id);
CREATE INDEX IF NOT EXISTS idx_sm_source ON stock_movements (tenant_id, source_type, source_id);

CREATE TABLE sale_items_v2 (
  id TEXT PRIMARY KEY,
  tenant_id TEXT NOT NULL DEFAULT '',
  sale_id TEXT NOT NULL,
  line_no INTEGER NOT NULL,
  product_id TEXT NOT NULL,
  qty_scaled INTEGER NOT NULL,
  unit_price_minor INTEGER NOT NULL,
  line_total_minor INTEGER NOT NULL,
  cogs_minor INTEGER,
  currency TEXT NOT NULL
);
INSERT INTO sale_items_v2 (
  id, tenant_id, sale_id, line_no, product_id, qty_scaled, unit_price_minor, line_total_minor, cogs_minor,
  currency
)
SELECT
  id, tenant_id, sale_id, line_no, product_id, CAST(ROUND(qty * 10000) AS INTEGER), unit_price_minor,
  line_total_minor, cogs_minor, currency
FROM sale_items;
DROP TABLE sale_items;
ALTER TABLE sale_items_v2 RENAME TO sale_items;
CREATE INDEX IF NOT EXISTS idx_sale_items_sale ON sale_items (tenant_id, sale_id);

CREATE TABLE purchase_items_v2 (
  id TEXT PRIMARY KEY,
  tenant_id TEXT NOT NULL DEFAULT '',
  purchase_id TEXT NOT NULL,
  line_no INTEGER NOT NULL,
  product_id TEXT NOT NULL,
  qty_scaled INTEGER NOT NULL,
  unit_cost_minor INTEGER NOT NULL,
  line_total_minor INTEGER NOT NULL,
  currency TEXT NOT NULL
);
INSERT INTO purchase_items_v2 (
  id, tenant_id, purchase_id, line_no, product_id, qty_scaled, unit_cost_minor, line_total_minor, currency
)
SELECT
  id, tenant_id, purchase_id, line_no, product_id, CAST(ROUND(qty * 10000) AS INTEGER), unit_cost_minor,
  line_total_minor, currency
FROM purchase_items;
DROP TABLE purchase_items;
ALTER TABLE purchase_items_v2 RENAME TO purchase_items;
CREATE INDEX IF NOT EXISTS idx_purchase_items_purchase ON purchase_items (tenant_id, purchase_id);
`;

/** What the value of each former floating-point column is multiplied by. The scales stand nowhere in the book. */
const SCALES: Readonly<Record<string, Readonly<Record<string, number>>>> = {
  bom_lines: { quantity: 1_000_000, scrap_percent: 10_000 },
  boms: { batch_size: 10_000, yield_factor: 100_000_000, scrap_percent: 10_000 },
  leave_balances: { entitled_days: 100, carried_days: 100, used_days: 100 },
  leave_requests: { days: 100 },
  mrp_demands: { quantity: 1_000_000 },
  mrp_item_policies: {
    safety_stock: 1_000_000,
    lot_size: 1_000_000,
    lot_multiple: 1_000_000,
    min_order_qty: 1_000_000,
    max_order_qty: 1_000_000,
    eoq_qty: 1_000_000,
  },
  mrp_pegging: { quantity: 1_000_000 },
  mrp_requirements: {
    gross_requirement: 1_000_000,
    on_hand: 1_000_000,
    allocated: 1_000_000,
    inbound: 1_000_000,
    safety_stock: 1_000_000,
    net_requirement: 1_000_000,
    suggested_order_qty: 1_000_000,
  },
  mrp_supply: { quantity: 1_000_000 },
  production_completions: { quantity: 10_000 },
  production_cost_allocations: { basis_quantity: 1_000_000 },
  production_labor_entries: { minutes: 100 },
  production_material_issues: { quantity: 1_000_000 },
  production_material_reservations: { required_qty: 1_000_000, issued_qty: 1_000_000, reserved_qty: 1_000_000 },
  production_operations: { setup_minutes: 100, run_minutes: 100, completed_qty: 1_000_000, scrap_qty: 1_000_000 },
  production_orders: { planned_qty: 10_000, completed_qty: 10_000, scrapped_qty: 10_000 },
  production_overhead_entries: { basis_quantity: 1_000_000 },
  production_quality_inspections: { sample_qty: 1_000_000, passed_qty: 1_000_000, failed_qty: 1_000_000 },
  production_variance_detail: { basis_quantity: 1_000_000 },
  products: { reorder_level: 10_000 },
  work_centers: { capacity_units: 10_000 },
};

/** Columns in which nothing means "no limit", not zero. */
const NULLABLE = ['max_order_qty', 'reorder_level'];

/** Every other quantity of the book, exact at the scale of its column. */
export const exactQuantities = Object.entries(SCALES)
  .flatMap(([table, columns]) => Object.entries(columns).map(([column, scale]) => replaceColumn(table, column, scale)))
  .join('\n');

/**
 * Works one column at a time in three statements, and their order matters: the new column must
 * exist before it can be filled, and the former one holds the only copy of the value until the
 * UPDATE has run. `exactQuantities` calls this while the module loads, so `SCALES` and `NULLABLE`
 * have to stand above that constant. The result can't run twice on the same book, because the
 * second ADD COLUMN meets a name that is taken. The names go into the SQL as they are, so each key
 * of `SCALES` must be a table, or a column of it, that exists at that point.
 */
function replaceColumn(table: string, column: string, scale: number): string {
  // SQLite adds a NOT NULL column only with a default that isn't NULL, since the rows already
  // there need a value at once; hence the DEFAULT 0. A nullable column starts as NULL instead, and
  // a row without a limit keeps it: a `max_order_qty` of NULL stays NULL, where 0 would read as a
  // limit of nothing. The lookup goes by column name alone, whatever the table, so a column of the
  // same name added to `SCALES` under another table becomes nullable too.
  const type = NULLABLE.includes(column) ? 'INTEGER' : 'INTEGER NOT NULL DEFAULT 0';
  // ROUND has to come before CAST, which only cuts off the fraction: 1.15 days times 100 is
  // 114.99999999999999 in floating point, which CAST alone would store as 114, while ROUND makes
  // it 115. Whatever is finer than the scale is lost here: at 10000, a quantity of 0.00004 becomes
  // 0.4 and is stored as 0. The WHERE leaves rows without a value at the default of the new
  // column; without it the UPDATE would write NULL and fail on a NOT NULL column. Each statement
  // ends in a semicolon, so the pieces can be joined into one script.
  return `
ALTER TABLE ${table} ADD COLUMN ${column}_scaled ${type};
UPDATE ${table} SET ${column}_scaled = CAST(ROUND(${column} * ${scale}) AS INTEGER) WHERE ${column} IS NOT NULL;
ALTER TABLE ${table} DROP COLUMN ${column};`;
}
