/**
 * Bills of materials, production orders with their costs, and material planning.
 *
 * Nothing here uses these, they lie empty: `module_features`, `mrp_demands`, `mrp_supply`, `mrp_pegging`,
 * `work_center_calendar`, `work_center_capacity`, `production_operations`, `production_cost_allocations`,
 * `production_quality_inspections` and `production_variance_detail`.
 */
export const manufacturingTables = `
CREATE TABLE IF NOT EXISTS work_centers (
  id TEXT PRIMARY KEY,
  tenant_id TEXT NOT NULL,
  code TEXT NOT NULL,
  name TEXT NOT NULL,
  capacity_units REAL NOT NULL DEFAULT 0,
  labor_rate_minor INTEGER NOT NULL DEFAULT 0,
  machine_rate_minor INTEGER NOT NULL DEFAULT 0,
  overhead_rate_minor INTEGER NOT NULL DEFAULT 0,
  currency TEXT NOT NULL,
  active INTEGER NOT NULL DEFAULT 1,
  sync_state TEXT NOT NULL DEFAULT 'synced'
);

CREATE TABLE IF NOT EXISTS boms (
  id TEXT PRIMARY KEY,
  tenant_id TEXT NOT NULL,
  product_id TEXT NOT NULL,
  code TEXT NOT NULL,
  version INTEGER NOT NULL DEFAULT 1,
  batch_size REAL NOT NULL,
  yield_factor REAL NOT NULL DEFAULT 1,
  scrap_percent REAL NOT NULL DEFAULT 0,
  status TEXT NOT NULL DEFAULT 'draft',
  effective_from TEXT NOT NULL,
  effective_to TEXT,
  sync_state TEXT NOT NULL DEFAULT 'synced'
);

CREATE TABLE IF NOT EXISTS bom_lines (
  id TEXT PRIMARY KEY,
  tenant_id TEXT NOT NULL,
  bom_id TEXT NOT NULL,
  component_product_id TEXT NOT NULL,
  quantity REAL NOT NULL,
  scrap_percent REAL NOT NULL DEFAULT 0,
  issue_method TEXT NOT NULL DEFAULT 'backflush',
  operation_no INTEGER,
  line_no INTEGER NOT NULL,
  sync_state TEXT NOT NULL DEFAULT 'synced'
);

CREATE TABLE IF NOT EXISTS production_orders (
  id TEXT PRIMARY KEY,
  tenant_id TEXT NOT NULL,
  order_no TEXT NOT NULL,
  product_id TEXT NOT NULL,
  bom_id TEXT NOT NULL,
  warehouse_id TEXT,
  planned_qty REAL NOT NULL,
  completed_qty REAL NOT NULL DEFAULT 0,
  scrapped_qty REAL NOT NULL DEFAULT 0,
  status TEXT NOT NULL DEFAULT 'planned',
  planned_start TEXT NOT NULL,
  planned_end TEXT NOT NULL,
  actual_start TEXT,
  actual_end TEXT,
  standard_material_minor INTEGER NOT NULL DEFAULT 0,
  actual_material_minor INTEGER NOT NULL DEFAULT 0,
  standard_labor_minor INTEGER NOT NULL DEFAULT 0,
  actual_labor_minor INTEGER NOT NULL DEFAULT 0,
  standard_overhead_minor INTEGER NOT NULL DEFAULT 0,
  actual_overhead_minor INTEGER NOT NULL DEFAULT 0,
  currency TEXT NOT NULL,
  sync_state TEXT NOT NULL DEFAULT 'synced'
);
CREATE INDEX IF NOT EXISTS idx_prod_order_status ON production_orders (tenant_id, status, planned_end);

CREATE TABLE IF NOT EXISTS production_material_issues (
  id TEXT PRIMARY KEY,
  tenant_id TEXT NOT NULL,
  production_order_id TEXT NOT NULL,
  product_id TEXT NOT NULL,
  quantity REAL NOT NULL,
  unit_cost_minor INTEGER NOT NULL,
  total_cost_minor INTEGER NOT NULL,
  issue_date TEXT NOT NULL,
  sync_state TEXT NOT NULL DEFAULT 'synced'
);

CREATE TABLE IF NOT EXISTS production_labor_entries (
  id TEXT PRIMARY KEY,
  tenant_id TEXT NOT NULL,
  production_order_id TEXT NOT NULL,
  operation_id TEXT,
  employee_id TEXT,
  minutes REAL NOT NULL,
  rate_minor INTEGER NOT NULL,
  total_cost_minor INTEGER NOT NULL,
  entry_date TEXT NOT NULL,
  sync_state TEXT NOT NULL DEFAULT 'synced'
);

CREATE TABLE IF NOT EXISTS production_overhead_entries (
  id TEXT PRIMARY KEY,
  tenant_id TEXT NOT NULL,
  production_order_id TEXT NOT NULL,
  work_center_id TEXT,
  basis_quantity REAL NOT NULL,
  rate_minor INTEGER NOT NULL,
  total_cost_minor INTEGER NOT NULL,
  entry_date TEXT NOT NULL,
  sync_state TEXT NOT NULL DEFAULT 'synced'
);

CREATE TABLE IF NOT EXISTS production_completions (
  id TEXT PRIMARY KEY,
  tenant_id TEXT NOT NULL,
  production_order_id TEXT NOT NULL,
  quantity REAL NOT NULL,
  unit_cost_minor INTEGER NOT NULL,
  total_cost_minor INTEGER NOT NULL,
  completed_date TEXT NOT NULL,
  sync_state TEXT NOT NULL DEFAULT 'synced'
);

CREATE TABLE IF NOT EXISTS mrp_runs (
  id TEXT PRIMARY KEY,
  tenant_id TEXT NOT NULL,
  run_date TEXT NOT NULL,
  horizon_end TEXT NOT NULL,
  status TEXT NOT NULL DEFAULT 'completed',
  demand_source TEXT NOT NULL DEFAULT 'mixed',
  sync_state TEXT NOT NULL DEFAULT 'synced'
);

CREATE TABLE IF NOT EXISTS mrp_requirements (
  id TEXT PRIMARY KEY,
  tenant_id TEXT NOT NULL,
  mrp_run_id TEXT NOT NULL,
  product_id TEXT NOT NULL,
  requirement_date TEXT NOT NULL,
  gross_requirement REAL NOT NULL DEFAULT 0,
  on_hand REAL NOT NULL DEFAULT 0,
  allocated REAL NOT NULL DEFAULT 0,
  inbound REAL NOT NULL DEFAULT 0,
  safety_stock REAL NOT NULL DEFAULT 0,
  net_requirement REAL NOT NULL DEFAULT 0,
  suggested_order_qty REAL NOT NULL DEFAULT 0,
  source_type TEXT,
  sync_state TEXT NOT NULL DEFAULT 'synced'
);
CREATE INDEX IF NOT EXISTS idx_mrp_product_date ON mrp_requirements (tenant_id, product_id, requirement_date);
`;

/** Demand, supply and reservations, and which modules a business has switched on. */
export const planningTables = `
CREATE TABLE IF NOT EXISTS module_features (
  tenant_id TEXT NOT NULL,
  module TEXT NOT NULL,
  enabled INTEGER NOT NULL DEFAULT 0 CHECK (enabled IN (0, 1)),
  updated_at TEXT NOT NULL DEFAULT CURRENT_TIMESTAMP,
  PRIMARY KEY (tenant_id, module)
);

CREATE TABLE IF NOT EXISTS mrp_demands (
  id TEXT PRIMARY KEY,
  tenant_id TEXT NOT NULL,
  product_id TEXT NOT NULL,
  demand_date TEXT NOT NULL,
  quantity REAL NOT NULL,
  source_type TEXT NOT NULL,
  source_id TEXT,
  priority INTEGER NOT NULL DEFAULT 5,
  status TEXT NOT NULL DEFAULT 'open',
  sync_state TEXT NOT NULL DEFAULT 'synced'
);

CREATE TABLE IF NOT EXISTS mrp_supply (
  id TEXT PRIMARY KEY,
  tenant_id TEXT NOT NULL,
  product_id TEXT NOT NULL,
  supply_date TEXT NOT NULL,
  quantity REAL NOT NULL,
  source_type TEXT NOT NULL,
  source_id TEXT,
  status TEXT NOT NULL DEFAULT 'open',
  sync_state TEXT NOT NULL DEFAULT 'synced'
);

CREATE TABLE IF NOT EXISTS production_material_reservations (
  id TEXT PRIMARY KEY,
  tenant_id TEXT NOT NULL,
  production_order_id TEXT NOT NULL,
  component_product_id TEXT NOT NULL,
  required_qty REAL NOT NULL,
  issued_qty REAL NOT NULL DEFAULT 0,
  reserved_qty REAL NOT NULL DEFAULT 0,
  status TEXT NOT NULL DEFAULT 'reserved',
  sync_state TEXT NOT NULL DEFAULT 'synced'
);

CREATE TABLE IF NOT EXISTS work_center_calendar (
  id TEXT PRIMARY KEY,
  tenant_id TEXT NOT NULL,
  work_center_id TEXT NOT NULL,
  work_date TEXT NOT NULL,
  available_minutes INTEGER NOT NULL,
  planned_minutes INTEGER NOT NULL DEFAULT 0,
  sync_state TEXT NOT NULL DEFAULT 'synced',
  UNIQUE (work_center_id, work_date)
);

CREATE TABLE IF NOT EXISTS production_cost_allocations (
  id TEXT PRIMARY KEY,
  tenant_id TEXT NOT NULL,
  production_order_id TEXT NOT NULL,
  allocation_type TEXT NOT NULL,
  amount_minor INTEGER NOT NULL,
  basis_quantity REAL NOT NULL DEFAULT 0,
  rate_minor INTEGER NOT NULL DEFAULT 0,
  source_id TEXT,
  sync_state TEXT NOT NULL DEFAULT 'synced'
);
`;

/** Planning policies, capacity, routing steps, inspections and cost variances. */
export const routingTables = `
CREATE TABLE IF NOT EXISTS mrp_item_policies (
  id TEXT PRIMARY KEY,
  tenant_id TEXT NOT NULL,
  product_id TEXT NOT NULL,
  planning_method TEXT NOT NULL DEFAULT 'mrp',
  lead_time_days INTEGER NOT NULL DEFAULT 0,
  safety_stock REAL NOT NULL DEFAULT 0,
  lot_size REAL NOT NULL DEFAULT 0,
  lot_multiple REAL NOT NULL DEFAULT 1,
  min_order_qty REAL NOT NULL DEFAULT 0,
  max_order_qty REAL,
  eoq_qty REAL NOT NULL DEFAULT 0,
  make_priority INTEGER NOT NULL DEFAULT 5,
  buy_priority INTEGER NOT NULL DEFAULT 5,
  active INTEGER NOT NULL DEFAULT 1,
  sync_state TEXT NOT NULL DEFAULT 'synced',
  UNIQUE (tenant_id, product_id)
);

CREATE TABLE IF NOT EXISTS mrp_pegging (
  id TEXT PRIMARY KEY,
  tenant_id TEXT NOT NULL,
  mrp_run_id TEXT NOT NULL,
  requirement_id TEXT,
  parent_product_id TEXT,
  component_product_id TEXT NOT NULL,
  demand_date TEXT NOT NULL,
  quantity REAL NOT NULL,
  level INTEGER NOT NULL DEFAULT 0,
  source_type TEXT NOT NULL,
  source_id TEXT,
  sync_state TEXT NOT NULL DEFAULT 'synced'
);

CREATE TABLE IF NOT EXISTS work_center_capacity (
  id TEXT PRIMARY KEY,
  tenant_id TEXT NOT NULL,
  work_center_id TEXT NOT NULL,
  work_date TEXT NOT NULL,
  available_minutes INTEGER NOT NULL DEFAULT 0,
  planned_minutes INTEGER NOT NULL DEFAULT 0,
  downtime_minutes INTEGER NOT NULL DEFAULT 0,
  sync_state TEXT NOT NULL DEFAULT 'synced',
  UNIQUE (work_center_id, work_date)
);

CREATE TABLE IF NOT EXISTS production_operations (
  id TEXT PRIMARY KEY,
  tenant_id TEXT NOT NULL,
  production_order_id TEXT NOT NULL,
  routing_operation_id TEXT,
  operation_no INTEGER NOT NULL,
  work_center_id TEXT NOT NULL,
  planned_start TEXT,
  planned_end TEXT,
  actual_start TEXT,
  actual_end TEXT,
  setup_minutes REAL NOT NULL DEFAULT 0,
  run_minutes REAL NOT NULL DEFAULT 0,
  completed_qty REAL NOT NULL DEFAULT 0,
  scrap_qty REAL NOT NULL DEFAULT 0,
  status TEXT NOT NULL DEFAULT 'planned',
  sync_state TEXT NOT NULL DEFAULT 'synced',
  UNIQUE (production_order_id, operation_no)
);

CREATE TABLE IF NOT EXISTS production_quality_inspections (
  id TEXT PRIMARY KEY,
  tenant_id TEXT NOT NULL,
  production_order_id TEXT NOT NULL,
  operation_id TEXT,
  inspection_date TEXT NOT NULL,
  sample_qty REAL NOT NULL DEFAULT 0,
  passed_qty REAL NOT NULL DEFAULT 0,
  failed_qty REAL NOT NULL DEFAULT 0,
  status TEXT NOT NULL DEFAULT 'pending',
  notes TEXT,
  inspector_id TEXT,
  sync_state TEXT NOT NULL DEFAULT 'synced'
);

CREATE TABLE IF NOT EXISTS production_variance_detail (
  id TEXT PRIMARY KEY,
  tenant_id TEXT NOT NULL,
  production_order_id TEXT NOT NULL,
  variance_type TEXT NOT NULL,
  standard_minor INTEGER NOT NULL DEFAULT 0,
  actual_minor INTEGER NOT NULL DEFAULT 0,
  variance_minor INTEGER NOT NULL DEFAULT 0,
  basis_quantity REAL NOT NULL DEFAULT 0,
  sync_state TEXT NOT NULL DEFAULT 'synced'
);
`;
