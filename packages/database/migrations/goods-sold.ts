/**
 * What was sold of each item: the index holds what is added up, item by item. Few sales are ever taken back, and theirs are as
 * few as its entries.
 */
export const goodsSoldByIndex = `
CREATE INDEX idx_sale_items_goods
  ON sale_items (product_id, sale_id, qty_scaled, line_total_minor, discount_minor, cogs_minor);
CREATE INDEX idx_sales_taken_back ON sales (id) WHERE status = 'void' OR sync_state = 'deleted';
`;
