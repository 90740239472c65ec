/**
 * A book holds one tenant, so an index that begins with it finds no more than the one without; and the unique index of the
 * lines finds them by their document, too. Each of these was written with every posting and took space in every stored book.
 */
export const dropSpareIndexes = `
DROP INDEX IF EXISTS idx_jl_entry;
DROP INDEX IF EXISTS idx_jl_account;
DROP INDEX IF EXISTS idx_sale_items_sale;
DROP INDEX IF EXISTS idx_purchase_items_purchase;
DROP INDEX IF EXISTS idx_alloc_sale;
DROP INDEX IF EXISTS idx_alloc_purchase;
DROP INDEX IF EXISTS idx_sales_customer;
`;
