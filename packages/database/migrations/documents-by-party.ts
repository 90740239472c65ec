/**
 * What a supplier billed and what was paid to or by anyone, for payments and the pages of one party: as the sales of a customer
 * are found by `idx_sales_by_customer`.
 */
export const documentsByParty = `
CREATE INDEX idx_purchases_by_supplier ON purchases (supplier_id);
CREATE INDEX idx_payments_by_party ON payments (party_id);
`;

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
