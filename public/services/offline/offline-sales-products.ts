/*
 * Answers a product search from the open book alone, adding exact texts for stock and money to the
 * stored rows. The location is settled first, then matching, ordering and paging happen in memory,
 * and only the products of that page are looked up for stock, last price and tax class. Nothing is
 * written. A missing location or tax class, or an inexact amount, refuses the whole page instead
 * of leaving a product out.
 */
import { isProductTaxClass, offlineSalesKeys } from '../../../packages/accounting-core/offline-sales-context.ts';
import type { LocalBook } from '../../../packages/database/open-book.ts';
import { quantityText } from '../../../packages/database/posting/exact-amounts.ts';
import { lastPriceOf } from '../../../packages/database/reads/last-price.ts';
import type { SqlRow, SqlValue } from '../../../packages/database/sqlite-like.ts';
import { isDigits } from '../../../packages/shared/exact-text.ts';
import { textFinder } from '../../shared/search-text.ts';
import { dataUnavailable, readSetting } from './offline-sales-book.ts';
import { parseJson } from './offline-sales-caches.ts';

const PAGE_SIZE = 100;
const MAX_PAGE_SIZE = 1_000;

/** One page of the products, each with what is in stock altogether and what can be sold at the chosen location. */
export function listProducts(book: LocalBook, query: URLSearchParams) {
  const placeId = chooseLocation(book, query);
  const wanted = query.get('q')?.trim().toLocaleLowerCase() ?? '';
  const holds = textFinder(wanted);
  // An absent, zero or unreadable size falls back to 100, and the rest is held within 1 and 1,000:
  // 5000 gives 1,000, and -3 gives 1.
  const size = Math.min(MAX_PAGE_SIZE, Math.max(1, count(query, 'pageSize') || PAGE_SIZE));
  const start = (Math.max(1, count(query, 'page') || 1) - 1) * size;
  const textOf = (value: SqlValue | undefined) => String(value ?? '').toLocaleLowerCase();
  const found = book
    .raw()
    .all("SELECT * FROM products WHERE tenant_id = ? AND active = 1 AND sync_state <> 'deleted' ORDER BY name, id", [
      book.identity.tenantId,
    ])
    .filter(({ name, sku, barcode }) => holds([name, sku, barcode].map(textOf).join(' ')));
  // Who types or scans a whole code finds its product first, as on the server.
  const isMeant = ({ sku, barcode }: SqlRow) => wanted !== '' && [sku, barcode].some((code) => textOf(code) === wanted);
  // Both filters keep the order by name, and the cut comes after them, so a product whose whole
  // code was entered stands on the first page however late its name sorts.
  const products = [...found.filter(isMeant), ...found.filter((product) => !isMeant(product))].slice(
    start,
    start + size,
  );

  const stock = readStock(book, products, placeId);
  const lastPrices = readLastPrices(book, products);
  return products.map((product) => {
    // A product that never moved has no row in the sums, and counts as zero.
    const { everywhere, here } = stock.get(product.id) ?? { everywhere: 0n, here: 0n };
    const [stock_qty, sellable_qty] = [everywhere, here].map((qty) => quantityText(qty));
    const selling_price = priceText(product.selling_price_minor, product);
    const min_stock = quantityText(BigInt(Number(product.reorder_level_scaled ?? 0)));
    const purchase_price = priceText(product.cost_price_minor, product);
    // Null and zero both leave `last_price` out of the answer.
    const lastPrice = lastPrices.get(product.id);
    return {
      ...product,
      ...taxClassOf(book, product),
      stock_qty,
      stock_qty_exact: stock_qty,
      sellable_qty,
      sellable_qty_exact: sellable_qty,
      min_stock,
      min_stock_exact: min_stock,
      selling_price,
      selling_price_exact: selling_price,
      purchase_price,
      purchase_price_exact: purchase_price,
      ...(lastPrice && { last_price: priceText(lastPrice, product) }),
    };
  });
}

/**
 * An absent parameter gives 0 and unreadable text gives NaN; both are falsy, so the caller's `||`
 * puts in its default.
 */
const count = (query: URLSearchParams, name: string) => Math.trunc(Number(query.get(name)));

function chooseLocation(book: LocalBook, query: URLSearchParams): SqlValue {
  const [place, other] = [query.get('warehouse_id'), query.get('location')];
  if (place && other && place !== other) throw dataUnavailable('one explicit stock location');
  const places = book
    .raw()
    .all(
      `SELECT id FROM warehouses WHERE tenant_id = ? AND active = 1 AND sync_state <> 'deleted'
       ORDER BY is_default DESC, code`,
      [book.identity.tenantId],
    )
    .map(({ id }) => id);
  // Without a choice the default location is taken, or else the first by code. A requested one
  // must still be among the active locations of this business.
  const chosen = place || other || places[0];
  if (!chosen) throw dataUnavailable('the configured stock locations');
  if (!places.includes(chosen)) throw dataUnavailable('the selected stock location');
  return chosen;
}

/** What is in stock of these products, in ten-thousandths, added up for the whole page at once. */
function readStock(book: LocalBook, products: readonly SqlRow[], placeId: SqlValue) {
  // The sums travel as text, so that large ones lose no digits on the way to BigInt. Movements of
  // 50000 here and 20000 elsewhere give 70000 `everywhere` and 50000 `here`.
  const rows = book.raw().all(
    `SELECT product_id, CAST(SUM(qty_delta_scaled) AS TEXT) AS everywhere,
       CAST(SUM(iif(warehouse_id = ?, qty_delta_scaled, 0)) AS TEXT) AS here,
       SUM(typeof(qty_delta_scaled) <> 'integer') AS inexact
     FROM stock_movements
     WHERE tenant_id = ? AND sync_state <> 'deleted' AND product_id IN (SELECT value FROM json_each(?))
     GROUP BY product_id`,
    [placeId, book.identity.tenantId, JSON.stringify(products.map(({ id }) => id))],
  );
  // This must precede the conversion: a sum with a fractional part in its text would make BigInt
  // throw a plain SyntaxError.
  if (rows.some(({ inexact }) => inexact !== 0)) throw dataUnavailable('exact stock quantities');
  return new Map(
    rows.map((row) => [row.product_id, { everywhere: BigInt(String(row.everywhere)), here: BigInt(String(row.here)) }]),
  );
}

/** Only for the page: a shop may have tens of thousands of products, and each takes a search of its own. */
function readLastPrices(book: LocalBook, products: readonly SqlRow[]) {
  // The query doesn't test the tenant; it relies on ids from rows already chosen by tenant.
  const rows = book
    .raw()
    .all(`SELECT id, ${lastPriceOf('r')} AS minor FROM products r WHERE id IN (SELECT value FROM json_each(?))`, [
      JSON.stringify(products.map(({ id }) => id)),
    ]);
  return new Map(rows.map(({ id, minor }) => [id, minor]));
}

/**
 * The result is spread over the product's row, so its `unit` replaces the stored one, even when
 * empty.
 */
function taxClassOf(book: LocalBook, { id, name }: SqlRow) {
  const what = `the tax classification for ${name}`;
  const text = readSetting(book, offlineSalesKeys.product(book.identity.tenantId, String(id)));
  const facts = text === undefined ? undefined : parseJson(text, what);
  if (!isProductTaxClass(facts)) throw dataUnavailable(what);
  return { ...facts, unit: facts.unit || '' };
}

function priceText(minor: SqlValue | undefined, { currency }: SqlRow): string {
  const money = globalThis.Money;
  if (!money) throw dataUnavailable('the exact money engine');
  // A number beyond the safe integers may already have been rounded, so it is refused, as is a
  // negative one. Other values are tested as text, where null fails.
  const isExact = typeof minor === 'number' ? Number.isSafeInteger(minor) && minor >= 0 : isDigits(String(minor));
  if (!isExact) throw dataUnavailable('exact product values');
  return money.format(String(minor), String(currency));
}
