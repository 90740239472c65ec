import { toldTaxClass } from '../../../packages/accounting-core/offline-sales-context.ts';
import { CONTACTS } from '../../../packages/shared/contact-fields.ts';
import { ITEM_TEXTS } from '../../../packages/shared/item-fields.ts';
import { BYTE_ORDER_MARK, toCSV } from '../../../public/shared/csv-cell.ts';
import { ALL } from '../../http/list.ts';
import type { ReadCall } from '../../http/route.ts';
import { PARTIES_OF } from '../parties.ts';
import { PRODUCTS } from '../products.ts';
import { SALES } from '../sales/sales.ts';

/** Each column by its name in the rows, and behind a colon its heading where that is another one. */
type Column<Row> = (keyof Row & string) | `${keyof Row & string}:${string}`;

interface CsvTable {
  rows(call: ReadCall): readonly object[];
  readonly columns: readonly string[];
}

const table = <Row extends object>(
  rows: (call: ReadCall) => readonly Row[],
  columns: readonly Column<Row>[],
): CsvTable => ({ rows, columns });

/** By the code a person is known again, whatever was put right: many have one name. */
const PARTY = ['name', ...CONTACTS, 'id:code', 'currency', 'balance:balance_now'] as const;

/**
 * Lists that people take to a spreadsheet, and import again with a price or a telephone put right. What is there or owed now would be
 * posted as an opening balance, so it has a heading that no import takes for one.
 */
const TABLES = {
  products: table(
    (call) => PRODUCTS.rows(call, { status: 'all' }).map((item) => ({ ...item, tax_class: toldTaxClass(item) })),
    [
      ...(['sku', 'name', ...ITEM_TEXTS, 'category_name:category', 'brand', 'unit'] as const),
      ...(['purchase_price', 'selling_price', 'tax_class:tax_rate'] as const),
      ...(['stock_qty:stock_now', 'min_stock', 'currency', 'active'] as const),
    ],
  ),
  sales: table(
    (call) => SALES.rows(call, { limit: ALL }),
    [
      ...(['invoice_no', 'sale_date', 'due_date', 'customer_name:customer', 'status', 'currency'] as const),
      ...(['subtotal_exact:subtotal', 'discount_exact:discount', 'tax_amount_exact:tax_amount', 'total'] as const),
      ...(['paid', 'balance', 'payment_method', 'notes'] as const),
    ],
  ),
  customers: table((call) => PARTIES_OF.customer.rows(call), [...PARTY, 'credit_limit', 'payment_terms_days']),
  suppliers: table((call) => PARTIES_OF.supplier.rows(call), [...PARTY, 'payment_terms_days']),
};

export const CSV_TABLES = Object.keys(TABLES) as (keyof typeof TABLES)[];

export function csvOf(call: ReadCall, name: keyof typeof TABLES): string {
  const { columns, rows }: CsvTable = TABLES[name];
  const named = columns.map((column) => column.split(':'));
  const cells = (row: object) => named.map(([field = '']) => Reflect.get(row, field));
  const header = named.map((names) => names.at(-1));
  return BYTE_ORDER_MARK + toCSV(header, rows(call).map(cells));
}
