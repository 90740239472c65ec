import { decimalUnits } from '../../../packages/shared/exact-text.ts';
import { isRecord } from '../../../packages/shared/record.ts';
import { type Fields, isIdentityText, must } from '../../services/answers/answer-reading.ts';
import { inventoryAmount, movementQuantity } from '../../services/inventory-values.ts';
import { validators } from '../../services/response-validators.ts';
import { textFinder } from '../../shared/search-text.ts';

/** An item of the register, as the server tells it, and what the register goes by. */
export interface Goods {
  readonly id: string;
  readonly name: string;
  readonly record: Fields;
  readonly isArchived: boolean;
  /** On hand, and the least that there should be, in ten-thousandths. */
  readonly stock: bigint;
  readonly minimum: bigint;
}

export interface GoodsChoice {
  readonly status?: string;
  readonly category?: string;
  /** `low`: there is some, but no more than the minimum. */
  readonly stock?: string;
  readonly sort?: string;
  /** Looked for here where no server does it. */
  readonly q?: string;
}

/** The whole stock of a large shop comes at once, so a row is read no further than the list needs it. */
export function readGoods(answer: unknown, { isAtPlace = false } = {}): Goods[] {
  return validators.array(answer, 'GET /products').map((row) => {
    const record = must(isRecord, 'Product identity is unavailable')(row);
    const [onHand, exact] = isAtPlace ? ['sellable_qty', 'sellable_qty_exact'] : ['stock_qty', 'stock_qty_exact'];
    return {
      id: identity(record.id),
      name: String(record.name ?? ''),
      record,
      isArchived: record.status === 'archived' || record.active === 0 || record.active === false,
      stock: quantityOf(record[exact] ?? record[onHand]),
      minimum: quantityOf(record.min_stock_exact ?? record.min_stock ?? '0'),
    };
  });
}

/** What somebody asked for, in the order that they chose. */
export function chosenGoods(goods: readonly Goods[], choice: GoodsChoice, currency: string): Goods[] {
  const { status = 'active', category, stock, sort = 'name', q = '' } = choice;
  const holds = textFinder(q);
  const found = goods.filter(
    (item) =>
      (status === 'all' || item.isArchived === (status === 'archived')) &&
      (!category || String(item.record.category_id) === category) &&
      (stock === 'uncosted' ? isUncosted(item) : isAtLevel(item, stock)) &&
      (!q || holds(textOf(item))),
  );
  if (sort === 'name') {
    const { compare } = new Intl.Collator();
    return found.sort((one, other) => compare(one.name, other.name));
  }
  const keyOf = KEYS[sort] ?? (() => 0n);
  const keyed = found.map((item) => ({ item, key: keyOf(item, currency) }));
  const isNewestFirst = sort === 'created_at';
  keyed.sort(({ key: one }, { key: other }) => {
    if (one === other) return 0;
    return one < other === isNewestFirst ? 1 : -1;
  });
  return keyed.map(({ item }) => item);
}

/** As the server's filter `stock` has it (`server/ledger/products.ts`), for lists without a connection. */
function isAtLevel({ stock, minimum }: Goods, level = ''): boolean {
  if (level === 'out') return stock <= 0n;
  return level !== 'low' || (stock > 0n && stock <= minimum);
}

/** Sold before it came, at a cost that nobody has said. */
const isUncosted = ({ stock, record }: Goods): boolean =>
  stock < 0n && !/[1-9]/.test(String(record.purchase_price_exact ?? record.purchase_price ?? ''));

const textOf = ({ name, record: { sku, barcode, brand } }: Goods) =>
  [name, sku, barcode, brand].map((text) => text ?? '').join(' ');

const KEYS: Readonly<Record<string, (item: Goods, currency: string) => bigint | string>> = {
  selling_price({ record }, currency) {
    const price = record.selling_price_exact ?? record.selling_price;
    return decimalUnits(price, 4) ?? decimalUnits(inventoryAmount(price, currency), 4) ?? 0n;
  },
  stock_qty: ({ stock }) => stock,
  // The device doesn't know the day; ids begin with it.
  created_at: ({ record }) => String(record.created_at ?? record.id),
};

const identity = must(isIdentityText, 'Product identity is unavailable');

/** Negative where more was sold than had come in. What isn't plain text is read, or refused, with all care. */
function quantityOf(value: unknown): bigint {
  const text = typeof value === 'string' && PLAIN.test(value) ? value : movementQuantity(value);
  const units = decimalUnits(text.replace('-', ''), 4) ?? 0n;
  return text.startsWith('-') ? -units : units;
}

const PLAIN = /^-?\d+(?:\.\d{1,4})?$/;
