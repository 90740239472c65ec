import type { SqlRow } from '../../../packages/database/sqlite-like.ts';
import { USUAL_UNIT } from '../../../packages/shared/item-fields.ts';
import { LONGEST_NAME } from '../../../packages/shared/text-lengths.ts';
import { uuidv7 } from '../../../packages/shared/uuid.ts';
import type { ProductCsvRow } from '../../../public/services/imports/product-csv-import.ts';
import { nameKey } from '../../../public/shared/own-codes.ts';
import { day, emptyOr, record, text } from '../../http/read.ts';
import type { Call, Reader } from '../../http/route.ts';
import { amount, priceOf } from '../amounts.ts';
import { categoryNamed } from '../categories.ts';
import type { LedgerCall } from '../feed.ts';
import { findMaster, stated } from '../masters.ts';
import { createProduct, editProduct, levelOf, productBySku, productWithZeros } from '../products.ts';
import { soldByName } from '../stock/first-counts.ts';
import { keepAlias } from '../sync/aliases.ts';
import { barcodeOwners, refuseCode } from './barcodes.ts';
import { exactQuantity, openStock } from './items.ts';
import { rowImport } from './row-import.ts';

const stocked = record({
  name: text(LONGEST_NAME, { min: 1 }),
  sku: emptyOr(text(100)),
  barcode: emptyOr(text(100)),
  category_name: emptyOr(text(120)),
  brand: emptyOr(text(120)),
  unit: emptyOr(text(40)),
  purchase_price: amount,
  selling_price: amount,
  min_stock: exactQuantity,
  opening_qty: exactQuantity,
  /** Spreadsheets write a time behind it. */
  opening_date: (value: unknown) => day(typeof value === 'string' ? value.slice(0, 10) : value),
} satisfies Readonly<Record<Exclude<keyof ProductCsvRow, 'line'>, Reader<unknown>>>);

/** Goods as they lay on the shelves when the book began. An item that is known gets its first stock, and the prices and the minimum that it lacks, and keeps its terms. */
export const importStockList = rowImport(stocked, (call) => {
  let uncoded: ReturnType<typeof productsByName> | undefined;
  const soldAs = soldByName(call);
  const barcodes = barcodeOwners(call);
  return (item) => {
    const name = item.name.trim();
    const [sku, barcode, category] = [item.sku, item.barcode, item.category_name].map((given) => given?.trim() || null);
    uncoded ??= sku ? undefined : productsByName(call);
    const coded = sku ? (productBySku(call, sku) ?? productWithZeros(call, sku, name)) : undefined;
    const sold = sku && !coded ? soldAs({ name, sku, barcode }) : undefined;
    const named = sku
      ? (coded ?? (sold && findMaster(call, 'product', sold.id)))
      : (uncoded?.get(nameKey(name)) ?? broughtAs(call, name));
    // Two lists that were numbered alike: the stock of one thing would count as the other's.
    if (sku && named && nameKey(named.name) !== nameKey(name)) refuseCode(sku, { name: String(named.name) });
    // An item that is known keeps its barcode.
    const scanned = named ? undefined : barcodes.meantBy({ name, sku, barcode });
    const known = named ?? (scanned ? findMaster(call, 'product', scanned) : undefined);
    const cost = priceOf(call, item.purchase_price);
    const price = priceOf(call, item.selling_price);
    const productId = known ? String(known.id) : uuidv7();
    if (sold) editProduct(call, productId, stated({ barcode: sold.barcode }));
    if (!known) {
      createProduct(call, productId, {
        name,
        sku: sku ?? null,
        barcode: barcode ?? null,
        tax_class: 'standard',
        unit: item.unit?.trim() || USUAL_UNIT,
        brand: item.brand?.trim() || null,
        cost_price_minor: cost,
        selling_price_minor: price,
        reorder_level: levelOf(item.min_stock),
        category_id: category ? categoryNamed(call, category) : null,
      });
      if (!sku) keepAlias(call, broughtName(name), productId);
    }
    const { opening_qty: qty, opening_date: date } = item;
    const isOpened = openStock(call, productId, {
      name,
      qty,
      date,
      cost,
      usualCost: Number(known?.cost_price_minor ?? 0),
    });
    if (!known) {
      barcodes.add(productId, name, sku, barcode);
      return 'created';
    }
    const lacking = { cost_price_minor: cost, selling_price_minor: price, reorder_level: levelOf(item.min_stock) };
    const isCompleted = addMissing(call, productId, lacking);
    return isOpened || isCompleted ? 'updated' : 'skipped';
  };
});

/** An earlier list, or the till, may have brought the item without them. What somebody has set stays. */
function addMissing(call: Call, productId: string, figures: Readonly<Record<string, number>>): boolean {
  const product = findMaster(call, 'product', productId);
  const held: SqlRow = { ...product, reorder_level: product?.reorder_level_scaled ?? 0 };
  const missing = Object.entries(figures).filter(([field, figure]) => figure > 0 && !Number(held[field]));
  return missing.length > 0 && product?.active !== 0 && editProduct(call, productId, Object.fromEntries(missing));
}

/** Who types no codes means an item by its name, and one that is archived only where no other bears it. */
const productsByName = ({ book, tenant }: LedgerCall) =>
  new Map(
    book
      .all(
        "SELECT id, name, cost_price_minor FROM products WHERE tenant_id = ? AND sync_state <> 'deleted' ORDER BY active",
        [tenant.id],
      )
      .map((row) => [nameKey(row.name), row]),
  );

const broughtName = (name: string) => `goods:${nameKey(name)}`;

/** The item that a list brought under this name, whatever people call it since. */
const broughtAs = ({ book }: LedgerCall, name: string) =>
  book.get(
    `SELECT p.id, p.name, p.cost_price_minor FROM server_aliases a JOIN products p ON p.id = a.id
     WHERE a.alias = ? AND p.sync_state <> 'deleted'`,
    [broughtName(name)],
  );
