/*
 * Holds the SQL of two migrations as text. The first builds the table of service lines with its
 * guards and gives sales a due date and notes; the second gives both kinds of sale line a discount
 * and a tax, which are 0 on lines already stored. The second alters `sale_service_items`, so it
 * has to run after the first.
 */
import { createGuards, PULL_AGAIN, wholeFrom } from './guard.ts';

/**
 * Insert and update share this one test. A EUR line on a USD sale is refused, as is an account of
 * another type; `lower` lets both `Income` and `income` pass.
 */
const SERVICE_LINE = [
  [
    `NOT EXISTS (SELECT 1 FROM sales
      WHERE id = NEW.sale_id AND tenant_id = NEW.tenant_id AND currency = NEW.currency)
      OR NOT EXISTS (SELECT 1 FROM accounts
      WHERE id = NEW.revenue_account_id AND tenant_id = NEW.tenant_id AND lower(type) = 'income')`,
    'Service line requires its own business invoice and Income account',
  ],
] as const;

/** Sales of services, with or without products beside them. */
export const serviceLines = `
ALTER TABLE sales ADD COLUMN due_date TEXT;
ALTER TABLE sales ADD COLUMN notes TEXT;
CREATE TABLE sale_service_items (
  id TEXT PRIMARY KEY,
  tenant_id TEXT NOT NULL,
  sale_id TEXT NOT NULL,
  line_no INTEGER NOT NULL,
  service_id TEXT NOT NULL,
  description TEXT,
  revenue_account_id TEXT NOT NULL,
  currency TEXT NOT NULL,
  qty_scaled INTEGER NOT NULL ${wholeFrom(1, 'qty_scaled')},
  unit_price_minor INTEGER NOT NULL ${wholeFrom(0, 'unit_price_minor')},
  line_total_minor INTEGER NOT NULL ${wholeFrom(0, 'line_total_minor')},
  UNIQUE (sale_id, line_no)
);
CREATE INDEX idx_sale_services_tenant ON sale_service_items (tenant_id, sale_id);
${createGuards([
  { name: 'sale_service_relations_insert', before: 'INSERT ON sale_service_items', refuse: SERVICE_LINE },
  { name: 'sale_service_relations_update', before: 'UPDATE ON sale_service_items', refuse: SERVICE_LINE },
])}
${PULL_AGAIN}
`;

/** The discount and the tax that fell on each line. */
export const lineDiscountAndTax = `
${['sale_items', 'sale_service_items']
  .flatMap((table) => ['discount_minor', 'tax_minor'].map((column) => [table, column] as const))
  .map(
    ([table, column]) =>
      `ALTER TABLE ${table} ADD COLUMN ${column} INTEGER NOT NULL DEFAULT 0 ${wholeFrom(0, column)};`,
  )
  .join('\n')}
${PULL_AGAIN}
`;
