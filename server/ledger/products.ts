import { tellTaxClass } from '../../packages/accounting-core/offline-sales-context.ts';
import { exactToNumber, qtyToScaled, quantityText } from '../../packages/database/posting/exact-amounts.ts';
import { localStockOnHandScaled } from '../../packages/database/posting/stock-on-hand.ts';
import { lastPriceOf } from '../../packages/database/reads/last-price.ts';
import { SOLD_WITHOUT_COST } from '../../packages/database/reads/unknown-costs.ts';
import type { SqlRow } from '../../packages/database/sqlite-like.ts';
import { ITEM_TEXTS, ofItemTexts, USUAL_UNIT } from '../../packages/shared/item-fields.ts';
import { isRecord } from '../../packages/shared/record.ts';
import { OTHER_RATE } from '../../public/shared/other-tax-rate.ts';
import { isOtherItem, itemWithZeros, nameKey, nextOwnCode } from '../../public/shared/own-codes.ts';
import { checkPolicy } from '../business/access.ts';
import { anyNameOf } from '../business/audit.ts';
import { toldTo } from '../business/roles.ts';
import { type Condition, type Given, listOf } from '../http/list.ts';
import { id, oneOf } from '../http/read.ts';
import { refuse } from '../http/refusal.ts';
import type { Call, ReadCall } from '../http/route.ts';
import { moneyWriter } from './amounts.ts';
import { nextNumber } from './document-numbers.ts';
import { type LedgerCall, publishChange } from './feed.ts';
import { GOODS_TEXTS } from './goods-texts.ts';
import { createMaster, editMaster, type FieldStamps, type Fields, findMaster } from './masters.ts';
import { tell } from './record.ts';
import { costingMethod } from './stock/costing-method.ts';
import { deliveredGoods, goodsSetAside, hasMoved, mainPlace, type OnHand, stockOnHand } from './stock/stock.ts';
import { isUnregistered } from './tax/tax-locations.ts';

/**
 * The products that run low. Without a minimum, only what ran out does: goods that were never here would bury it, such as those of a wrong
 * purchase. What counts and opening stocks brought has no moment either, but was here.
 */
const LOW = `SELECT p.id FROM products p
  WHERE COALESCE((SELECT SUM(qty_scaled) FROM stock_sums WHERE product_id = p.id), 0) <= COALESCE(p.reorder_level_scaled, 0)
  AND (p.reorder_level_scaled > 0 OR EXISTS (SELECT 1 FROM stock_movements WHERE product_id = p.id AND qty_delta_scaled > 0
    AND NOT (server_moment = 0 AND source_type IN ('purchase', 'sale'))))`;

/** The stock of more than so many is quicker counted for all at once. */
const FEW = 100;

export const PRODUCTS = listOf(
  'products',
  {
    columns: `r.id, r.sku, r.name, ${ITEM_TEXTS.map((field) => `r.${field}`)}, r.category_id, r.currency, r.selling_price_minor, r.cost_price_minor,
      r.track_stock, r.costing_method, r.negative_stock, r.reorder_level_scaled, r.active, r.base_version,
      s.tax_class, s.unit, s.brand, s.created_at, c.name AS category_name, ${lastPriceOf('r')} AS last_price_minor`,
    join: 'LEFT JOIN server_products s ON s.id = r.id LEFT JOIN categories c ON c.id = r.category_id',
    where: "r.sync_state <> 'deleted'",
    texts: GOODS_TEXTS,
    codes: ['r.sku', 'r.barcode'],
    order: 'r.name COLLATE NOCASE, r.id',
    filters: {
      status: [oneOf('active', 'archived', 'all'), "? IN ('all', iif(r.active = 1, 'active', 'archived'))"],
      /** Only products that run low. */
      low: [oneOf('1'), `? AND r.track_stock = 1 AND r.id IN (${LOW})`],
      /** Where `sellable_qty` is counted: the main place, unless one is named. */
      location: [id],
      category: [id, 'r.category_id = ?'],
      /** `low`: there is some, but no more than the minimum. With a location, what lies there counts. `uncosted`: sold, and nobody knows what it cost. */
      stock: [
        oneOf('low', 'out', 'uncosted'),
        (level: string, { location }: Given): Condition => {
          if (level === 'uncosted') return [`r.id IN (${SOLD_WITHOUT_COST})`];
          const [onHand, ...place] = stockAt(location);
          const isLow = `${onHand} BETWEEN 1 AND COALESCE(r.reorder_level_scaled, 0)`;
          return [level === 'low' ? isLow : `${onHand} <= 0`, ...place];
        },
      ],
    },
    orders: {
      name: () => ['r.name COLLATE NOCASE'],
      /** What nobody sells, such as material for the production, comes last. */
      sold: () => ['COALESCE(r.selling_price_minor, 0) = 0, r.id'],
      selling_price: () => ['r.selling_price_minor'],
      stock_qty: ({ location }) => stockAt(location),
      created_at: () => ['s.created_at DESC'],
    },
  },
  (call, asked) => {
    const place = String(asked.location ?? mainPlace(call));
    const money = moneyWriter(call);
    const { pageSize = Number.POSITIVE_INFINITY } = asked;
    const stock = pageSize > FEW ? stockOnHand(call, place) : undefined;
    const setAside = goodsSetAside(call, place);
    return (row) => {
      const onHand = stock ? stock.get(row.id) : onHandOf(call, row.id, place);
      return toldTo(call.role, tellProduct(row, onHand, money, setAside.get(row.id)));
    };
  },
);

/** The goods that are at their minimum or below, and those that ran out. */
export const lowStock = (call: ReadCall) => PRODUCTS.rows(call, { status: 'active', low: '1' });

/** What there is of a row's product, as SQL. */
const stockAt = (placeId?: string | number): Condition => {
  const ofProduct = "m.product_id = r.id AND m.sync_state <> 'deleted'";
  const sum = (where: string) => `COALESCE((SELECT SUM(m.qty_delta_scaled) FROM stock_movements m WHERE ${where}), 0)`;
  return placeId === undefined ? [sum(ofProduct)] : [sum(`${ofProduct} AND m.warehouse_id = ?`), placeId];
};

function onHandOf(call: LedgerCall, productId: unknown, placeId: string): OnHand {
  const id = String(productId);
  const onHand = (place?: string) => localStockOnHandScaled(call.book, id, place);
  return { everywhere: onHand(), here: onHand(placeId) - deliveredGoods(call, id, placeId) };
}

/** What can be sold at a place, of all products in use. */
export function sellableStock(call: LedgerCall, placeId = mainPlace(call)) {
  const { book, tenant } = call;
  const stock = stockOnHand(call, placeId);
  const products = book.all(
    "SELECT id, sku FROM products WHERE tenant_id = ? AND active = 1 AND sync_state <> 'deleted'",
    [tenant.id],
  );
  return products.map(({ id, sku }) => ({
    id: String(id),
    sku: sku === null ? null : String(sku),
    sellable_qty_exact: quantityText(stock.get(id)?.here ?? 0n),
  }));
}

/** One product with its stock. */
export function readProduct(call: LedgerCall, id: string) {
  const place = mainPlace(call);
  const setAside = goodsSetAside(call, place).get(id);
  return tellProduct(liveProduct(call, id), onHandOf(call, id, place), moneyWriter(call), setAside);
}

export function liveProduct(call: LedgerCall, id: string): SqlRow {
  return PRODUCTS.find(call, id) ?? refuse(404, 'PRODUCT_NOT_FOUND', 'There is no such item.');
}

/** Refuses goods that have another tax rate than the usual one, by which a bill would tax them. */
export function needUsualRate(product: SqlRow | undefined): void {
  if (product?.tax_class === 'other') refuse(422, 'OTHER_TAX_RATE', [OTHER_RATE, { name: String(product.name) }]);
}

/** Refuses them for orders and bills of a day on which the business charges tax. At 0% it would be missing, and nobody would notice. */
export function needUsualRateOn(call: LedgerCall, productId: string, date: string): void {
  if (!isUnregistered(call, date)) needUsualRate(findMaster(call, 'product', productId));
}

/** Adds a product of this business, whoever made it. One without a code gets one. */
export function createProduct(call: LedgerCall, id: string, fields: Fields, stamps?: FieldStamps): void {
  const common = {
    currency: call.tenant.currency,
    costing_method: costingMethod(call),
    created_at: call.now.toISOString(),
  };
  createMaster(call, 'product', id, { ...common, ...fields, sku: fields.sku || freeSku(call) }, stamps);
}

/** Changes what is said of a product. False where nothing differs. A business can keep its prices from a role. */
export function editProduct(call: Call, id: string, fields: Fields): boolean {
  const before = liveProduct(call, id);
  const isOther = (field: string) => fields[field] !== undefined && Number(fields[field]) !== Number(before[field]);
  if (['selling_price_minor', 'cost_price_minor'].some(isOther))
    checkPolicy(call.tenant, call.role, ['catalog.prices.edit']);
  return editMaster(call, 'product', id, fields);
}

/** The least that there should be of a product, as its column holds it. Pages send 0 for a blank: `productTerms`, `product-csv-import.ts`. */
export function levelOf(text: string | number): number {
  const level = exactToNumber(qtyToScaled(text), 'A minimum stock');
  return level >= 0 ? level : refuse(422, 'INVALID_QUANTITY', "The minimum stock can't be below zero.");
}

export const productBySku = ({ book, tenant }: LedgerCall, sku: string): SqlRow | undefined =>
  book.get('SELECT id, name, cost_price_minor FROM products WHERE tenant_id = ? AND sku = ?', [tenant.id, sku]);

/** The product that a device means by a code, or else the code that its new product gets. */
export function meantBySku(call: LedgerCall, sku: string, name: string): { known?: SqlRow; sku: string } {
  const known = productBySku(call, sku);
  if (!known) return { sku };
  if (!isOtherItem(sku, known.name, name)) return { known, sku };
  return { sku: nextOwnCode(sku, (next) => productBySku(call, next) !== undefined) ?? freeSku(call) };
}

/** What somebody means who only has the name or the barcode: two tills may enter the same thing while neither hears of the other. */
export function meantByName({ book, tenant }: LedgerCall, name: string, barcode?: string | null): SqlRow | undefined {
  const products = book.all(
    "SELECT id, name, barcode FROM products WHERE tenant_id = ? AND active = 1 AND sync_state <> 'deleted' ORDER BY rowid",
    [tenant.id],
  );
  const isNamed = (product: SqlRow) => nameKey(product.name) === nameKey(name);
  return (
    products.find((product) => barcode && product.barcode === barcode) ??
    // Two barcodes are two things.
    products.find((product) => isNamed(product) && !(barcode && product.barcode))
  );
}

/** The product that a list means by a code, which a spreadsheet may have shortened. */
export function meantByList(call: LedgerCall, sku: string, name: string): ReturnType<typeof meantBySku> {
  const known = productBySku(call, sku) ? undefined : productWithZeros(call, sku, name);
  return known ? { known, sku } : meantBySku(call, sku, name);
}

export const productWithZeros = (call: LedgerCall, code: string, name: string): SqlRow | undefined =>
  itemWithZeros({ code, name }, { itemOf: (longer) => productBySku(call, longer), nameOf: (product) => product.name });

/** Records whose goods must stay in the list, whether any have moved or not. */
const NAMING_GOODS = [
  // `goods_sold` counts what was sold, but for sales that were taken back. Those are few: all lines of five years needn't be read.
  'goods_sold WHERE product_id = ? AND lines > 0',
  "sale_items WHERE product_id = ? AND sale_id IN (SELECT id FROM sales WHERE status = 'void' OR sync_state = 'deleted')",
  'purchase_items WHERE product_id = ?',
  'server_menu_items WHERE product_id = ?',
  'server_work_order_lines WHERE product_id = ?',
  'boms WHERE product_id = ?',
  'bom_lines WHERE component_product_id = ?',
  // A medicine, of which further lots would come in for goods that nobody finds.
  'server_regulated_products WHERE product_id = ?',
  // Orders, whose goods would come in in the same way.
  'server_documents WHERE instr(content, ?)',
];

/** Takes a product out of the book that no document and no stock knows. */
export function removeProduct(call: LedgerCall, id: string): void {
  const { book } = call;
  const { name } = liveProduct(call, id);
  const isNamed = NAMING_GOODS.some((where) => book.get(`SELECT 1 FROM ${where} LIMIT 1`, [id]));
  if (isNamed || hasMoved(call, id))
    refuse(409, 'PRODUCT_IN_USE', [
      '{name} has been in stock, on a document or in a register.',
      { name: String(name) },
    ]);
  // Another product may take its code.
  book.run("UPDATE products SET sku = sku || '~' || id WHERE id = ?", [id]);
  publishChange(call, 'product', 'DELETE', id);
}

/** Puts products into the list again that a device sold or bought before it heard that they were deleted. */
export function bringBackProducts(call: LedgerCall, items: unknown): void {
  const lines = Array.isArray(items) ? items.filter(isRecord) : [];
  for (const id of new Set(lines.map(({ product_id }) => String(product_id)))) {
    const product = findMaster(call, 'product', id);
    if (product?.sync_state !== 'deleted') continue;
    const sku = String(product.sku).replace(`~${id}`, '');
    editMaster(call, 'product', id, { sku: productBySku(call, sku) ? freeSku(call) : sku });
  }
}

/** The latest movements of a product. */
export function productHistory({ book, tenant }: LedgerCall, id: string) {
  const movements = book.all(
    `SELECT * FROM stock_movements WHERE tenant_id = ? AND product_id = ? AND sync_state <> 'deleted'
     ORDER BY movement_date DESC, rowid DESC LIMIT 1000`,
    [tenant.id, id],
  );
  const numbers = new Map<unknown, unknown>();
  const numberOf = (sourceId: unknown) => {
    if (!numbers.has(sourceId)) numbers.set(sourceId, anyNameOf(book, String(sourceId)));
    return numbers.get(sourceId);
  };
  return movements.map((movement) => {
    const { qty_delta: qty } = tell(movement, 'qty_delta');
    return {
      ...tell(movement, 'id source_type source_id warehouse_id'),
      source_no: numberOf(movement.source_id),
      date: movement.movement_date,
      type: movement.movement_type,
      qty,
      qty_exact: qty,
    };
  });
}

/** The screens read some of it under two names, the exact one first. */
function tellProduct(row: SqlRow, stock: OnHand | undefined, money: (minor: unknown) => string, setAside = 0n) {
  const purchase_price = money(row.cost_price_minor);
  const selling_price = money(row.selling_price_minor);
  const min_stock = quantityText(BigInt(Number(row.reorder_level_scaled ?? 0)));
  const stock_qty = quantityText(stock?.everywhere ?? 0n);
  const sellable_qty = quantityText(stock?.here ?? 0n);
  return {
    id: row.id,
    sku: row.sku,
    name: row.name,
    ...ofItemTexts((field) => row[field]),
    brand: row.brand,
    unit: row.unit ?? USUAL_UNIT,
    category_id: row.category_id,
    category_name: row.category_name,
    ...tellTaxClass(row.tax_class),
    currency: row.currency,
    purchase_price,
    purchase_price_exact: purchase_price,
    ...(row.last_price_minor && { last_price: money(row.last_price_minor) }),
    selling_price,
    selling_price_exact: selling_price,
    track_stock: row.track_stock === 1,
    trackStock: row.track_stock === 1,
    costing_method: row.costing_method,
    negative_stock: row.negative_stock,
    min_stock,
    min_stock_exact: min_stock,
    stock_qty,
    stock_qty_exact: stock_qty,
    sellable_qty,
    sellable_qty_exact: sellable_qty,
    // Lists and counts of the stock go by what lies there, a till by what may be sold of it.
    ...(setAside > 0n && { counter_qty_exact: quantityText((stock?.here ?? 0n) - setAside) }),
    active: row.active === 1,
    status: row.active === 1 ? 'active' : 'archived',
    created_at: row.created_at,
    version: Number(row.base_version ?? 1),
  };
}

function freeSku(call: LedgerCall): string {
  for (;;) {
    const sku = nextNumber(call, 'ITEM');
    if (!productBySku(call, sku)) return sku;
  }
}
