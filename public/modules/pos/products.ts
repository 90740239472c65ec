import { isRecord } from '../../../packages/shared/record.ts';
import { validators } from '../../services/response-validators.ts';
import { goodsWithCode } from '../../shared/scanned-code.ts';
import { textFinder } from '../../shared/search-text.ts';
import type { PosCartLine } from './ticket.ts';

/** A product as it is sold at the till. Amounts and quantities are the server's exact texts. */
export interface TillProduct {
  readonly id: string;
  readonly name: string;
  readonly sku: string;
  readonly barcode: string;
  readonly image: string;
  readonly unit: string;
  readonly price: string;
  /** What there is of the product; absent where nobody counts it. */
  readonly stock?: string | undefined;
  readonly isInStock: boolean;
  /** It never lies in any stock. What is only sold before it is counted does. */
  readonly isNonStock: boolean;
  readonly isZeroRated: boolean;
  /** It is taxed, but not at the usual rate. */
  readonly hasOtherRate: boolean;
}

/** The products that can be sold, in the server's order. */
export function readProducts(answer: unknown): TillProduct[] {
  return validators
    .array(answer, 'GET /products')
    .filter(isRecord)
    .filter(({ active }) => active !== 0 && active !== false)
    .map((row) => {
      const text = (...names: string[]) => String(names.map((name) => row[name]).find((value) => value != null) ?? '');
      // What lies in the godown can't be sold at the counter, nor can expired medicines; a server without places only knows the
      // whole stock.
      const stock = text('counter_qty_exact', 'sellable_qty_exact', 'sellable_qty', 'stock_qty_exact', 'stock_qty');
      const isThere = Number(stock) > 0;
      // Some goods are sold before anybody has entered what there is of them.
      const isNonStock = row.track_stock === false || row.track_stock === 0;
      const isCounted = !isNonStock && (isThere || row.negative_stock !== 'allow');
      return {
        id: text('id'),
        name: text('name'),
        sku: text('sku'),
        barcode: text('barcode'),
        image: text('image'),
        unit: text('unit'),
        price: text('selling_price_exact', 'selling_price'),
        stock: isCounted ? stock : undefined,
        isInStock: !isCounted || isThere,
        isNonStock,
        isZeroRated: row.tax_class === 'zero',
        hasOtherRate: row.has_other_rate === true,
      };
    });
}

/** What a typed text means: a code, or a name that only one product has. A part of a code is none: it may be that of other goods. */
export function productNamed(text: string, found: readonly TillProduct[]): TillProduct | undefined {
  const coded = goodsWithCode(text, found);
  const [only, another] = coded.length > 0 ? coded : found;
  return only && !another && (coded.length > 0 || textFinder(text)(only.name)) ? only : undefined;
}

/** A line with one unit of the product. */
export const productLine = ({ id, name, unit, stock, price, ...known }: TillProduct): PosCartLine => ({
  product_id: id,
  name,
  unit,
  stock,
  unit_price: price,
  zero_rated: known.isZeroRated,
  ...(known.hasOtherRate && { has_other_rate: true }),
  ...(known.isNonStock && { is_non_stock: true }),
  qty: '1',
});
