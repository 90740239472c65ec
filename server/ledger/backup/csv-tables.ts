import { CONTACTS } from '../../../packages/shared/contact-fields.ts';
import { ITEM_TEXTS } from '../../../packages/shared/item-fields.ts';
import { BYTE_ORDER_MARK, toCSV } from '../../../public/shared/csv-cell.ts';
import { ALL } from '../../http/list.ts';
import type { ReadCall } from '../../http/route.ts';
import { PARTIES_OF } from '../parties.ts';
import { PRODUCTS } from '../products.ts';
import { SALES } from '../sales/sales.ts';

interface CsvTable {
  readonly columns: readonly string[];
  rows(call: ReadCall): readonly object[];
}

const PARTY = ['name', ...CONTACTS, 'currency', 'balance_now'];

/**
 * Lists that people take to a spreadsheet, and import again with a price or a telephone put right. What is there or owed now would be
 * posted as an opening balance, so `_now` is part of its heading: no import takes it for one.
 */
const TABLES = {
  products: {
    columns: [
      ...['sku', 'name', ...ITEM_TEXTS, 'category_name', 'brand', 'unit'],
      ...['purchase_price', 'selling_price', 'stock_qty_now', 'min_stock', 'currency', 'active'],
    ],
    rows: (call) => PRODUCTS.rows(call, { status: 'all' }),
  },
  sales: {
    columns:
      'invoice_no sale_date due_date customer_name status currency subtotal_exact discount_exact tax_amount_exact total paid balance payment_method notes'.split(
        ' ',
      ),
    rows: (call) => SALES.rows(call, { limit: ALL }),
  },
  customers: {
    columns: [...PARTY, 'credit_limit', 'payment_terms_days'],
    rows: (call) => PARTIES_OF.customer.rows(call),
  },
  suppliers: { columns: [...PARTY, 'payment_terms_days'], rows: (call) => PARTIES_OF.supplier.rows(call) },
} satisfies Record<string, CsvTable>;

export const CSV_TABLES = Object.keys(TABLES) as (keyof typeof TABLES)[];

export function csvOf(call: ReadCall, name: keyof typeof TABLES): string {
  const { columns, rows }: CsvTable = TABLES[name];
  const header = columns.map((column) => column.replace(/_exact$|_name$/, ''));
  const cells = (row: object) => columns.map((column) => Reflect.get(row, column.replace(/_now$/, '')));
  return BYTE_ORDER_MARK + toCSV(header, rows(call).map(cells));
}
