import { createGuards, PULL_AGAIN, wholeFrom } from './guard.ts';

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
