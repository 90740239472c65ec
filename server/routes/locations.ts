/*
 * Lists, adds and renames the places where stock lies, and shows the holdings by product and
 * place. Places come from placesOf, so inactive and deleted ones are unknown to all routes here.
 * Quantities and values are summed from stockHoldings at each request. What a person gets depends
 * on permission and role: tellPlaces drops the figures of stock, and toldTo has the last word on
 * each row.
 */
import { quantityText } from '../../packages/database/posting/exact-amounts.ts';
import { sum } from '../../packages/shared/decimal.ts';
import { uuidv7 } from '../../packages/shared/uuid.ts';
import { normalizeSearch, textFinder } from '../../public/shared/search-text.ts';
import { mayDo } from '../business/access.ts';
import { toldTo } from '../business/roles.ts';
import { digits, optional, record, text } from '../http/read.ts';
import { refuse } from '../http/refusal.ts';
import { defineRoutes, get, post, put, type ReadCall } from '../http/route.ts';
import { majorText } from '../ledger/amounts.ts';
import { createMaster, editMaster } from '../ledger/masters.ts';
import { tell } from '../ledger/record.ts';
import { type Holding, stockHoldings } from '../ledger/stock/stock.ts';

/** The places where stock lies, and what lies there. */

const paged = record({
  q: optional(text(200)),
  page: optional(digits({ min: 1, max: 1_000_000 })),
  pageSize: optional(digits({ min: 1, max: 1000 })),
});

const named = record({ name: text(120, { min: 1 }), code: text(20, { min: 1 }) });

export default defineRoutes(
  get('/locations', tellPlaces),
  get('/warehouses', tellPlaces),

  post('/locations', { body: named }, (call) => {
    const id = uuidv7();
    // The names are checked as the argument, before createMaster runs. The answer is then looked
    // up in the fresh list, so it has the same shape as a row of it.
    createMaster(call, 'warehouse', id, freeNames(call, call.body));
    return listPlaces(call).find((place) => place.id === id);
  }),
  put('/locations/:id', { body: named }, (call) => {
    const { id } = call.params;
    // An inactive place isn't in placesOf, so it can't be renamed and gives 404.
    const isKnown = placesOf(call).some((place) => place.id === id);
    if (!isKnown) refuse(404, 'LOCATION_NOT_FOUND', 'There is no such location.');
    editMaster(call, 'warehouse', id, freeNames(call, call.body, id));
    return listPlaces(call).find((place) => place.id === id);
  }),

  get('/stock/by-location', { query: paged }, (call) => {
    // Without a page the answer is a bare array of all rows, and pageSize has no effect. With page
    // 2 and size 50 it is an object with rows 51 to 100; a page past the end has no rows but still
    // the full total.
    const { q = '', page, pageSize = 50 } = call.query;
    const rows = listHoldings(call, textFinder(q));
    if (page === undefined) return rows.map((held) => toldTo(call.role, held));
    const shown = rows.slice((page - 1) * pageSize, page * pageSize);
    return { rows: shown.map((held) => toldTo(call.role, held)), total: rows.length, page, pageSize };
  }),
);

/** The name and code of a place. Refused if another place has one of them. */
function freeNames(call: ReadCall, { name, code }: ReturnType<typeof named>, own?: string) {
  // Names are compared in their normalized form, though they are stored as typed, only trimmed.
  const isSame = (one: unknown, other: string) => normalizeSearch(String(one)) === normalizeSearch(other);
  // The place being edited is left out, or saving it with its name unchanged would be refused as a
  // duplicate.
  const others = placesOf(call).filter(({ id }) => id !== own);
  const taken = others.some((place) => isSame(place.code, code) || isSame(place.name, name));
  if (taken) refuse(409, 'LOCATION_EXISTS', 'There is a location with this name or code already.');
  return { name: name.trim(), code: code.trim() };
}

/** What lies where, by the names of the goods. */
function listHoldings(call: ReadCall, holds: (text: string) => boolean) {
  // Places and products are looked up by id from maps made once, not queried for each holding. The
  // search applies to name and SKU together, and a holding whose product isn't in the map drops
  // out. The name of an inactive place isn't in the map either, so its location is undefined.
  const names = new Map(placesOf(call).map(({ id, name }) => [id, name]));
  const products = new Map(
    call.book
      .all('SELECT id, name, sku FROM products WHERE tenant_id = ?', [call.tenant.id])
      .filter(({ name, sku }) => holds(`${name} ${sku}`))
      .map((row) => [row.id, row]),
  );
  return stockHoldings(call)
    .filter(({ productId }) => products.has(productId))
    .map((held) => ({
      product_id: held.productId,
      name: String(products.get(held.productId)?.name),
      sku: products.get(held.productId)?.sku,
      warehouse_id: held.placeId,
      location: names.get(held.placeId),
      qty: totalOf([held]),
      value: majorText(call, held.valueMinor),
    }))
    .sort((one, other) => one.name.localeCompare(other.name));
}

/** The places for the forms. People who may not see the stock get them without its figures. */
function tellPlaces(call: ReadCall) {
  // The permission is asked once for all places. Without it units, value and value_minor are left
  // out altogether, not sent as zero.
  const showsStock = mayDo(call, 'inventory.visibility.view');
  return listPlaces(call).map(({ units, value, value_minor, ...place }) =>
    toldTo(call.role, showsStock ? { ...place, units, value, value_minor } : place),
  );
}

/** The main place first: the screens choose it when nobody else does. */
function listPlaces(call: ReadCall) {
  // Holdings are read once and then divided among the places. The value goes out twice, as text in
  // major units and as a number in minor units.
  const holdings = stockHoldings(call);
  return placesOf(call).map((place) => {
    const held = holdings.filter(({ placeId }) => placeId === place.id);
    const value = sum(held.map(({ valueMinor }) => valueMinor));
    return {
      ...tell(place, 'id name code is_default active'),
      units: totalOf(held),
      value: majorText(call, value),
      value_minor: Number(value),
    };
  });
}

/**
 * The order matters to listPlaces, which keeps it: default places first, then by code.
 */
const placesOf = ({ book, tenant }: ReadCall) =>
  book.all(
    "SELECT * FROM warehouses WHERE tenant_id = ? AND active = 1 AND sync_state <> 'deleted' ORDER BY is_default DESC, code",
    [tenant.id],
  );

/**
 * Adds the exact quantities before they become text; turning each into text first would leave
 * nothing to add.
 */
const totalOf = (held: readonly Holding[]) => quantityText(sum(held.map(({ qty }) => qty)));
