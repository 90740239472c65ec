import { createGuards } from './guard.ts';

/** The next pull starts from the first change again, and so fills the columns and tables that came after it. */
const PULL_AGAIN = 'UPDATE sync_state SET last_pulled_seq = 0;';

const wholeFrom = (least: 0 | 1, column: string) => `CHECK (typeof(${column}) = 'integer' AND ${column} >= ${least})`;

/** Lookups by one id, without the tenant. */
export const linesByDocument = `
CREATE INDEX IF NOT EXISTS idx_jl_by_entry ON journal_lines (journal_entry_id);
CREATE INDEX IF NOT EXISTS idx_alloc_by_sale ON payment_allocations (sale_id);
CREATE INDEX IF NOT EXISTS idx_alloc_by_purchase ON payment_allocations (purchase_id);
`;

export const linesByParty = `
CREATE INDEX IF NOT EXISTS idx_jl_by_party ON journal_lines (party_id);
CREATE INDEX IF NOT EXISTS idx_jl_by_account ON journal_lines (account_id);
CREATE INDEX IF NOT EXISTS idx_sales_by_customer ON sales (customer_id);
`;

/** What the server set against its invoices and bills, for which the book has no tables. */
export const documentAllocations = `
CREATE TABLE payment_document_allocations (
  id TEXT PRIMARY KEY,
  tenant_id TEXT NOT NULL,
  payment_id TEXT NOT NULL REFERENCES payments (id),
  document_kind TEXT NOT NULL CHECK (document_kind IN ('invoice', 'bill')),
  document_id TEXT NOT NULL,
  amount_minor INTEGER NOT NULL ${wholeFrom(1, 'amount_minor')},
  currency TEXT NOT NULL
);
CREATE INDEX payment_document_allocations_payment ON payment_document_allocations (tenant_id, payment_id);
${createGuards([
  {
    name: 'payment_document_allocation_parent',
    before: 'INSERT ON payment_document_allocations',
    refuse: [
      [
        `NOT EXISTS (SELECT 1 FROM payments
      WHERE id = NEW.payment_id AND tenant_id = NEW.tenant_id AND currency = NEW.currency
        AND direction = CASE NEW.document_kind WHEN 'invoice' THEN 'receipt' ELSE 'disbursement' END)`,
        'Formal allocation parent, currency or direction does not match.',
      ],
    ],
  },
])}
`;

/** How the server ages each posted entry, as JSON. */
export const ageingContext = `
CREATE TABLE journal_aging_context (
  entry_id TEXT PRIMARY KEY,
  tenant_id TEXT NOT NULL,
  context TEXT NOT NULL
);
${PULL_AGAIN}
`;

/** Every list of allocations that the server has sent for a payment, so that a past day is aged as it stood. */
export const allocationHistory = `
CREATE TABLE payment_allocation_history (
  tenant_id TEXT NOT NULL,
  payment_id TEXT NOT NULL,
  server_seq INTEGER NOT NULL,
  received_at TEXT NOT NULL,
  allocations TEXT NOT NULL,
  PRIMARY KEY (tenant_id, server_seq)
);
CREATE INDEX payment_history_by_payment
  ON payment_allocation_history (tenant_id, payment_id, received_at, server_seq);
${PULL_AGAIN}
`;

/** What a payment made on this device was for, fixed when it is posted; and the terms that a repeat is held to. */
export const cashFlowPurpose = `
ALTER TABLE accounts ADD COLUMN parent_id TEXT;
ALTER TABLE payments ADD COLUMN reference TEXT;
ALTER TABLE payments ADD COLUMN request_intent TEXT;
CREATE TABLE journal_cash_flow_evidence (
  entry_id TEXT PRIMARY KEY REFERENCES journal_entries (id) ON DELETE CASCADE,
  tenant_id TEXT NOT NULL,
  context TEXT NOT NULL
);
${createGuards([
  {
    name: 'local_cash_flow_evidence_immutable',
    before: 'UPDATE ON journal_cash_flow_evidence',
    refuse: [['TRUE', 'Cash-flow purpose is immutable']],
  },
])}
${PULL_AGAIN}
`;

export const accountCurrency = 'ALTER TABLE accounts ADD COLUMN currency TEXT;';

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
