import type { SqlStatements } from '../sqlite-like.ts';
import { addSums } from './add-sums.ts';

const takenBack = (sale: string) => `(${sale}.status = 'void' OR ${sale}.sync_state = 'deleted')`;

/** What a line brings to each sum of its product. */
const OF_LINE = {
  lines: () => '1',
  costed_lines: (line: string) => `(${line}.cogs_minor IS NOT NULL)`,
  qty_scaled: (line: string) => `${line}.qty_scaled`,
  line_total_minor: (line: string) => `${line}.line_total_minor`,
  discount_minor: (line: string) => `${line}.discount_minor`,
  tax_minor: (line: string) => `${line}.tax_minor`,
  cogs_minor: (line: string) => `COALESCE(${line}.cogs_minor, 0)`,
};
const LINE_SUMS = Object.keys(OF_LINE);
const sumsOfLine = (line: string) => Object.values(OF_LINE).map((sum) => sum(line));

/** `sign`: whether the line comes or goes. */
const countLine = (sign: string, line: string, from: string) =>
  addSums(
    'goods_sold',
    'product_id',
    LINE_SUMS,
    `SELECT ${line}.product_id, ${sumsOfLine(line).map((sum) => `${sign} * ${sum}`)} FROM ${from}`,
  );
const saleOf = (line: string) => `sales s WHERE s.id = ${line}.sale_id AND NOT ${takenBack('s')}`;

const BILL = ['subtotal_minor', 'discount_minor', 'tax_minor'];
const BILL_SUMS = ['sales', ...BILL];
const countSale = (sign: string, sale: string) =>
  addSums(
    'sales_days',
    'sale_date',
    BILL_SUMS,
    `SELECT ${sale}.sale_date, ${sign} 1, ${BILL.map((sum) => `${sign} ${sale}.${sum}`)} WHERE NOT ${takenBack(sale)}`,
  );
const billOf = (sale: string) => [`${sale}.sale_date`, ...BILL.map((sum) => `${sale}.${sum}`), takenBack(sale)];

/**
 * What was sold of each product in all time, and what the bills of each day came to, without the sales that were taken back. To add
 * up the lines of five years took a phone more than a second, and their index as much room as all products. The book keeps the sums
 * itself, whatever writes to it, and undoes them with what is undone. `countSold` begins them.
 */
export const sold = `
CREATE TABLE IF NOT EXISTS goods_sold (
  product_id TEXT PRIMARY KEY,
${LINE_SUMS.map((sum) => `  ${sum} INTEGER NOT NULL`).join(',\n')}
) WITHOUT ROWID;
CREATE TABLE IF NOT EXISTS sales_days (
  sale_date TEXT PRIMARY KEY,
${BILL_SUMS.map((sum) => `  ${sum} INTEGER NOT NULL`).join(',\n')}
) WITHOUT ROWID;
CREATE TRIGGER IF NOT EXISTS goods_sold_gain_line AFTER INSERT ON sale_items
BEGIN${countLine('1', 'NEW', saleOf('NEW'))}
END;
CREATE TRIGGER IF NOT EXISTS goods_sold_lose_line AFTER DELETE ON sale_items
BEGIN${countLine('-1', 'OLD', saleOf('OLD'))}
END;
CREATE TRIGGER IF NOT EXISTS goods_sold_change_line AFTER UPDATE ON sale_items
BEGIN${countLine('-1', 'OLD', saleOf('OLD'))}${countLine('1', 'NEW', saleOf('NEW'))}
END;
CREATE TRIGGER IF NOT EXISTS goods_sold_change_sale AFTER UPDATE OF status, sync_state ON sales
WHEN ${takenBack('OLD')} <> ${takenBack('NEW')}
BEGIN${countLine(`iif(${takenBack('NEW')}, -1, 1)`, 'l', 'sale_items l WHERE l.sale_id = NEW.id')}
END;
CREATE TRIGGER IF NOT EXISTS sales_days_gain_sale AFTER INSERT ON sales
BEGIN${countSale('+', 'NEW')}
END;
CREATE TRIGGER IF NOT EXISTS sales_days_lose_sale AFTER DELETE ON sales
BEGIN${countSale('-', 'OLD')}
END;
CREATE TRIGGER IF NOT EXISTS sales_days_change_sale
AFTER UPDATE OF sale_date, ${BILL.join(', ')}, status, sync_state ON sales
WHEN (${billOf('OLD').join(', ')}) IS NOT (${billOf('NEW').join(', ')})
BEGIN${countSale('-', 'OLD')}${countSale('+', 'NEW')}
END;
DROP INDEX IF EXISTS idx_sale_items_goods;
`;

const SALES_AT_ONCE = 1_000;

const NEXT_SALES = `SELECT MAX(id) AS last FROM (SELECT rowid AS id FROM sales WHERE rowid > ? ORDER BY rowid LIMIT ${SALES_AT_ONCE})`;

const SOME_SALES = `s.rowid > ? AND s.rowid <= ? AND NOT ${takenBack('s')}`;
const totals = (sums: readonly string[]) => sums.map((sum) => `SUM(${sum})`).join(', ');

const COUNT_LINES = addSums(
  'goods_sold',
  'product_id',
  LINE_SUMS,
  `SELECT l.product_id, ${totals(sumsOfLine('l'))} FROM sales s CROSS JOIN sale_items l ON l.sale_id = s.id
  WHERE ${SOME_SALES} GROUP BY 1`,
);
const COUNT_SALES = addSums(
  'sales_days',
  'sale_date',
  BILL_SUMS,
  `SELECT s.sale_date, COUNT(*), ${totals(BILL.map((sum) => `s.${sum}`))} FROM sales s WHERE ${SOME_SALES} GROUP BY 1`,
);

/** Adds up the whole book anew, where it was written without the triggers. Stops between its steps, and tells how far it is, up to 1. */
export function* countSold(db: SqlStatements): Generator<number> {
  const newest = Number(db.get('SELECT MAX(rowid) AS newest FROM sales')?.newest);
  db.exec('DELETE FROM goods_sold; DELETE FROM sales_days');
  for (let from = 0; ; ) {
    const last = db.get(NEXT_SALES, [from])?.last ?? null;
    if (last === null) return;
    for (const count of [COUNT_LINES, COUNT_SALES]) db.run(count, [from, last]);
    from = Number(last);
    yield from / newest;
  }
}

/** Home asks after each sale what was sold without a known cost. Few goods have none, and all were read to find them. */
export const goodsWithoutCost = `
CREATE INDEX idx_products_without_cost ON products (id) WHERE cost_price_minor = 0;
`;

/** What was paid for a product last is found among its purchases: what sells every day has moved thousands of times. */
export const goodsBought = `
CREATE INDEX idx_sm_bought ON stock_movements (product_id) WHERE source_type = 'purchase';
`;
