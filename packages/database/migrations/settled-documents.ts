/** What was paid of each invoice, bill or expense. The server's books had this index before. */
export const settledByDocument = `
DROP INDEX IF EXISTS server_payments_by_invoice;
CREATE INDEX idx_document_alloc_by_document ON payment_document_allocations (document_id, document_kind);
`;
