/**
 * What a supplier billed and what was paid to or by anyone, for payments and the pages of one party: as the sales of a customer
 * are found by `idx_sales_by_customer`.
 */
export const documentsByParty = `
CREATE INDEX idx_purchases_by_supplier ON purchases (supplier_id);
CREATE INDEX idx_payments_by_party ON payments (party_id);
`;
