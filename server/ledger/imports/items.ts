import { TAX_CLASSES } from '../../../packages/accounting-core/offline-sales-context.ts';
import { qtyToScaled } from '../../../packages/database/posting/exact-amounts.ts';
import { USUAL_UNIT } from '../../../packages/shared/item-fields.ts';
import { LONGEST_NAME } from '../../../packages/shared/text-lengths.ts';
import { uuidv7 } from '../../../packages/shared/uuid.ts';
import { lostZeros } from '../../../public/shared/own-codes.ts';
import { day, emptyOr, id, Misfit, oneOf, optional, record, text } from '../../http/read.ts';
import { refuse } from '../../http/refusal.ts';
import type { Call, Reader } from '../../http/route.ts';
import { needOpeningRight, needUnopened, openedWith, postOpeningStock } from '../accounts/openings.ts';
import { confirmDate } from '../accounts/periods.ts';
import { amount, priceOf } from '../amounts.ts';
import { categoryNamed } from '../categories.ts';
import { findMaster, stated } from '../masters.ts';
import { createProduct, editProduct, levelOf, liveProduct, meantByList } from '../products.ts';
import { quantity } from '../read-amounts.ts';
import { isCountedAs, keepFirstCount, needFirst, soldByName } from '../stock/first-counts.ts';
import { correctByList } from '../stock/opening-corrections.ts';
import { barcodeOwners } from './barcodes.ts';
import { rowImport } from './row-import.ts';

/** Reads a quantity that comes as text: a number may have lost its last decimal on the way. */
export const exactQuantity: Reader<string | number> = (value) => {
  if (typeof value === 'number' && !Number.isSafeInteger(value)) throw new Misfit('must be text, such as "1.5"');
  return quantity(value);
};

const item = record({
  /** The id of the item for which the row stands, or that it gets; without it the code tells. */
  id: optional(id),
  sku: text(100, { min: 1 }),
  name: text(LONGEST_NAME, { min: 1 }),
  barcode: emptyOr(text(100)),
  selling_price: optional(amount),
  purchase_price: optional(amount),
  opening_qty: optional(exactQuantity),
  /** Today, where the list doesn't say of which day it is. */
  opening_balance_date: optional(day),
  category_name: emptyOr(text(120)),
  brand: emptyOr(text(120)),
  unit: emptyOr(text(40)),
  min_stock: optional(exactQuantity),
  tax_class: optional(oneOf(...TAX_CLASSES)),
});

export const importItems = rowImport(item, (call) => {
  const soldAs = soldByName(call);
  const barcodes = barcodeOwners(call);
  return (row) => {
    const { selling_price, purchase_price, opening_qty = '0', category_name, tax_class } = row;
    const price = (given: string | undefined) => (given === undefined ? undefined : priceOf(call, given));
    const barcode = row.barcode?.trim() || undefined;
    const byId = row.id ? findMaster(call, 'product', row.id) : undefined;
    const isThere = byId !== undefined && byId.sync_state !== 'deleted';
    const meant = isThere ? { known: byId, sku: '' } : meantByList(call, row.sku.trim(), row.name);
    const sold = meant.known ? undefined : soldAs(row);
    const coded = meant.known ?? sold;
    const known = coded ? String(coded.id) : barcodes.meantBy({ name: row.name, sku: meant.sku, barcode });
    if (known) barcodes.needOwn(known, barcode);
    const held = known ? findMaster(call, 'product', known) : undefined;
    const unit = row.unit?.trim() || undefined;
    const least = row.min_stock === undefined ? undefined : levelOf(row.min_stock);
    const fields = stated({
      name: row.name.trim(),
      barcode: barcode && lostZeros(barcode, held?.barcode) ? undefined : barcode,
      tax_class,
      brand: row.brand?.trim() || undefined,
      // An exported list has these two of every item.
      unit: unit === USUAL_UNIT && held && !held.unit ? undefined : unit,
      reorder_level: least === 0 && held && !held.reorder_level_scaled ? undefined : least,
      selling_price_minor: price(selling_price),
      cost_price_minor: price(purchase_price),
      category_id: category_name ? categoryNamed(call, category_name.trim()) : undefined,
    });
    const productId = known ?? ((!byId && row.id) || uuidv7());
    const isChanged =
      known !== undefined && editProduct(call, productId, { ...fields, ...stated({ barcode: sold?.barcode }) });
    if (!known) createProduct(call, productId, { ...fields, sku: meant.sku });
    const counted = {
      name: row.name,
      qty: opening_qty,
      cost: price(purchase_price) ?? 0,
      date: row.opening_balance_date ?? call.today,
    };
    const isOpened = openStock(call, productId, counted);
    if (isChanged || isOpened) needUnarchived(call, productId);
    barcodes.add(productId, row.name, barcode);
    if (!known) return 'created';
    return isChanged || isOpened ? 'updated' : 'skipped';
  };
});

interface Opening {
  /** Today, where none is given. */
  readonly date?: string;
  readonly name: string;
  readonly qty: string | number;
  /** What the list says that one had cost; 0 where it doesn't. */
  readonly cost: number;
  /** What one costs otherwise. */
  readonly usualCost?: number;
}

/** Brings the opening stock, unless it is there, or puts it right where the list was mended. */
export function openStock(
  call: Call,
  productId: string,
  { name, qty, cost, usualCost = 0, date = call.today }: Opening,
): boolean {
  const scaled = qtyToScaled(qty);
  if (scaled === 0n) return false;
  if (openedWith(call, productId) !== undefined) {
    return correctByList(call, productId, { qty: scaled, unitCostMinor: cost });
  }
  return openCounted(call, productId, { name, qty, cost: cost || usualCost, date });
}

/** The first count of a product; none of it may be left. False where the same count is posted already. */
function openCounted(
  call: Call,
  productId: string,
  { name, qty, cost, date }: Required<Omit<Opening, 'usualCost'>>,
): boolean {
  const scaled = qtyToScaled(qty);
  if (isCountedAs(call, productId, scaled)) return false;
  // An archived item stands in no list, so nobody would find its stock.
  needUnarchived(call, productId);
  confirmDate(call, date);
  needFirst(call, productId, name, date);
  if (cost === 0) {
    refuse(422, 'COST_REQUIRED', 'Write what one of them cost you: the books need it for the stock you have now.');
  }
  needOpeningRight(call);
  if (scaled > 0n) postOpeningStock(call, uuidv7(), { date, items: [{ productId, qty, unitCostMinor: cost }] });
  keepFirstCount(call, { productId, qty: scaled, unitCostMinor: cost, date });
  return true;
}

/** How many of an item lie there now, where it was sold before anybody had said so. */
export function openUncounted(call: Call, productId: string, qty: string | number): void {
  needUnopened(call, productId);
  const { name, cost_price_minor } = liveProduct(call, productId);
  openCounted(call, productId, { name: String(name), qty, cost: Number(cost_price_minor), date: call.today });
}

function needUnarchived(call: Call, productId: string): void {
  const product = findMaster(call, 'product', productId);
  if (product?.active === 0) refuse(409, 'PRODUCT_ARCHIVED', ['{name} is archived.', { name: String(product.name) }]);
}
