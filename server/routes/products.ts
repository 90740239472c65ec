/*
 * Serves the items of a business: lists, single items and their history, creating, editing,
 * copying, switching on or off, stock corrections and removal. Creating and editing share their
 * terms, which fieldsOf turns from what was typed into the columns of an item. Creating may also
 * take over an item that was sold by name before it was counted, and may post its opening stock.
 * Editing checks the version first, then changes the item, and only then touches its first stock.
 * Most handlers end by reading the item again for the answer.
 */
import { TAX_CLASSES } from '../../packages/accounting-core/offline-sales-context.ts';
import { qtyToScaled, quantityText } from '../../packages/database/posting/exact-amounts.ts';
import { ITEM_FIELDS, ITEM_TEXTS, ofItemTexts } from '../../packages/shared/item-fields.ts';
import { LONGEST_NAME } from '../../packages/shared/text-lengths.ts';
import { uuidv7 } from '../../packages/shared/uuid.ts';
import { writeSellableItem } from '../../public/shared/stock-lines.ts';
import { checkAccess } from '../business/access.ts';
import { recordChange } from '../business/audit.ts';
import { toldTo } from '../business/roles.ts';
import { inLines } from '../http/json.ts';
import { day, emptyOr, flag, id, oneOf, optional, record, text, whole } from '../http/read.ts';
import { refuse } from '../http/refusal.ts';
import { type Call, defineRoutes, del, get, patch, post, put, type ReadCall, type Reader } from '../http/route.ts';
import { needOpeningRight, postOpeningStock } from '../ledger/accounts/openings.ts';
import { confirmDate } from '../ledger/accounts/periods.ts';
import { amount, majorText, priceOf } from '../ledger/amounts.ts';
import { liveCategory } from '../ledger/categories.ts';
import { keepDetails, readDetails } from '../ledger/document-details.ts';
import { openUncounted } from '../ledger/imports/items.ts';
import { editMaster, type Fields, stated } from '../ledger/masters.ts';
import {
  createProduct,
  editProduct,
  levelOf,
  liveProduct,
  PRODUCTS,
  productBySku,
  productHistory,
  readProduct,
  removeProduct,
  sellableStock,
} from '../ledger/products.ts';
import { quantity } from '../ledger/read-amounts.ts';
import { countAnswer } from '../ledger/stock/counted-since.ts';
import { isUncounted, keepFirstCount, soldByName } from '../ledger/stock/first-counts.ts';
import { changeStock, momentEntered } from '../ledger/stock/late-moves.ts';
import { correctOpening } from '../ledger/stock/opening-corrections.ts';
import { goodsSetAside, mainPlace } from '../ledger/stock/stock.ts';
import { countableThen, readStockAdjustment } from '../ledger/stock/stock-adjustments.ts';
import { stockOpening } from '../ledger/stock/stock-openings.ts';
import { askedBefore, needLatest } from '../ledger/versions.ts';

/** The goods that a business buys and sells. */

/** Older screens use other names for the filters, and a till asks for the stock alone. */
const more = record({
  search: optional(text(200)),
  all: optional(oneOf('0', '1')),
  warehouse_id: optional(id),
  fields: optional(oneOf('stock', 'stock-lines', 'set-aside')),
  /** The stock of an earlier day, for who enters a count of that day. */
  as_of: optional(day),
});

/**
 * Both readers get the same query and their results are merged. For a name that both know, the
 * value of PRODUCTS.query stands, because it is spread last.
 */
const asked: Reader<ReturnType<typeof more> & ReturnType<typeof PRODUCTS.query>> = (given) => ({
  ...more(given),
  ...PRODUCTS.query(given),
});

function listed(call: ReadCall & { readonly query: ReturnType<typeof asked> }) {
  const { search, all, warehouse_id, fields, as_of, ...rest } = call.query;
  // The older names only fill gaps. With all=1 and no status the status is 'all'; with neither it
  // is 'active'; a status that was sent wins over all. In the same way q goes before search and
  // location before warehouse_id.
  const { q = search, status = all === '1' ? 'all' : 'active', location = warehouse_id } = rest;
  // Must stand before the next line, which would answer with the present stock. An as_of of today
  // or later falls through to exactly that. A past day needs one place, so the main one is used
  // when none is named.
  if (fields === 'stock' && as_of && as_of < call.today) return countable(call, location ?? mainPlace(call), as_of);
  if (fields === 'stock') return sellableStock(call, location);
  if (fields === 'stock-lines') return inLines(sellableStock(call, location).map(writeSellableItem));
  if (fields === 'set-aside') {
    // goodsSetAside yields pairs of item and scaled quantity. They are spread into an array to be
    // mapped, and the quantities are told as text.
    const goods = [...goodsSetAside(call, location ?? mainPlace(call))];
    return goods.map(([id, quantity]) => ({ id, quantity: quantityText(quantity) }));
  }
  // The settled values follow the spread, so they replace what rest holds under the same names,
  // which may be undefined.
  return PRODUCTS.list(call, { ...rest, q, status, location });
}

/** What a count of an earlier day should have found. */
function countable(call: ReadCall, placeId: string, day: string) {
  // Asked once for the place and the day; the function it returns is then called for each item.
  const then = countableThen(call, placeId, day);
  // The items and their other fields are those of now. Only the quantity is replaced by that of
  // the earlier day.
  return sellableStock(call, placeId).map((item) => ({
    ...item,
    sellable_qty_exact: quantityText(then(item.id).there),
  }));
}

/**
 * Plain fields rather than a reader, so that the two bodies below and the Terms type are all made
 * from one list.
 */
const terms = {
  name: text(LONGEST_NAME, { min: 1 }),
  ...ofItemTexts((field) => emptyOr(text(ITEM_FIELDS[field].most))),
  category_id: emptyOr(id),
  tax_class: optional(oneOf(...TAX_CLASSES)),
  purchase_price: optional(amount),
  selling_price: optional(amount),
  min_stock: emptyOr(quantity),
};

const product = record({
  id: optional(id),
  ...terms,
  sku: emptyOr(text(100)),
  opening_qty: emptyOr(quantity),
  opening_date: optional(day),
  /** `allow`: sold before anybody has entered what there is of it. */
  negative_stock: optional(oneOf('deny', 'allow')),
});

/**
 * Has no code field: fieldsOf does not pass one either, so an edit leaves the item's code alone.
 */
const edited = record({
  ...terms,
  on_hand: emptyOr(quantity),
  /** The first stock as it should have been typed. */
  opening_qty: emptyOr(quantity),
  opening_cost: optional(amount),
  keeps_count: countAnswer,
  expected_version: optional(whole()),
});

export default defineRoutes(
  get('/products', { query: asked }, listed),

  get('/products/:id', (call) => {
    const { id } = call.params;
    const opening = stockOpening(call, id);
    // The whole answer passes through toldTo with the caller's role, so a new field belongs inside
    // this object. Without an opening the spread adds nothing and the key is absent.
    return toldTo(call.role, {
      ...readProduct(call, id),
      is_uncounted: isUncounted(call, id),
      ...(opening && {
        opening: {
          qty: quantityText(opening.qty),
          unit_cost: majorText(call, opening.unitCostMinor),
          date: opening.date,
        },
      }),
    });
  }),
  get('/products/:id/history', (call) => {
    // The result is not used. The call is here so that an id without a live item is refused before
    // the history is read.
    liveProduct(call, call.params.id);
    return productHistory(call, call.params.id);
  }),

  post('/products', { body: product }, (call) => {
    const { id: asked, sku, opening_qty, opening_date = call.today, purchase_price = '0', negative_stock } = call.body;
    if (asked && askedBefore(call, asked, call.body)) {
      // The id that was asked for need not be the item's own. If the first call took over an item
      // sold by name, that item's id was kept in the details and is read here; otherwise the asked
      // id is the item.
      return readProduct(call, readDetails<{ product: string }>(call, asked).product ?? asked);
    }
    confirmDate(call, opening_date);
    const named = soldByName(call)(call.body);
    // A match by name that nobody has counted yet is taken over instead of doubled. A match that
    // has been counted leaves sold undefined, and its code then counts as taken.
    const sold = named && isUncounted(call, named.id) ? named : undefined;
    const code = sold ? undefined : named?.knownBy;
    // A typed code that is in use comes first, then the code of the counted match. Say 'Tea' is
    // known as T1: if it is counted, the call ends in 409 with T1; if it is uncounted, code is
    // undefined and only a clash of the typed code can stop the call.
    const taken = sku && productBySku(call, sku.trim()) ? sku.trim() : code;
    if (taken) refuse(409, 'SKU_TAKEN', ['There is an item with the code {code} already.', { code: taken }]);
    const fields = { ...stated({ negative_stock }), ...fieldsOf(call, call.body) };
    // The item taken over keeps its id, then comes the id the caller chose, then a new one.
    const productId = sold?.id ?? asked ?? uuidv7();
    // Needed only when the two ids differ in origin: it lets the replay branch above find the item
    // behind the asked id.
    if (asked && sold) keepDetails(call, asked, { product: sold.id });
    // The barcode is spread last, so one that the sold item already carries wins over the one in
    // the form.
    if (sold) editProduct(call, productId, { ...fields, ...stated({ barcode: sold.barcode }) });
    else createProduct(call, productId, { ...fields, sku: sku?.trim() ?? null });
    const qty = opening_qty ?? '0';
    // Compared as a scaled number, because '0' and '0.00' are different texts for the same
    // nothing. Without stock no cost or opening right is asked for.
    if (qtyToScaled(qty) !== 0n) {
      const unitCostMinor = priceOf(call, purchase_price);
      // A purchase price that was left out was read as '0' above, so it ends here as well.
      if (unitCostMinor === 0) {
        refuse(422, 'COST_REQUIRED', 'Write what one of them cost you: the books need it for the stock you have now.');
      }
      needOpeningRight(call);
      // The ledger takes the quantity as text, while keepFirstCount wants it scaled. Both get the
      // same cost and day.
      postOpeningStock(call, uuidv7(), { date: opening_date, items: [{ productId, qty, unitCostMinor }] });
      keepFirstCount(call, { productId, qty: qtyToScaled(qty), unitCostMinor, date: opening_date });
    }
    return readProduct(call, productId);
  }),

  put('/products/:id', { body: edited }, (call) => {
    const { id } = call.params;
    const { expected_version, on_hand, opening_qty, opening_cost, keeps_count: keepsCount, ...body } = call.body;
    const { name, base_version } = liveProduct(call, id);
    // The version has to be compared before anything is written. An item without a base version
    // counts as version 1.
    needLatest(name, Number(base_version ?? 1), expected_version);
    editProduct(call, id, fieldsOf(call, body));
    // Quantities are texts here, so '0' is true and counts as entered; only an empty or missing
    // field skips this.
    if (on_hand) openUncounted(call, id, on_hand);
    // Either half is enough. The one that was not sent goes along as undefined, which keeps it
    // apart from a zero that was typed.
    if (opening_qty || opening_cost) {
      correctOpening(call, id, {
        qty: opening_qty ? qtyToScaled(opening_qty) : undefined,
        unitCostMinor: opening_cost ? priceOf(call, opening_cost) : undefined,
        keepsCount,
      });
    }
    return readProduct(call, id);
  }),

  patch('/products/:id/status', { body: record({ active: flag }) }, (call) => {
    const { id } = call.params;
    liveProduct(call, id);
    editMaster(call, 'product', id, { active: call.body.active ? 1 : 0 });
    return readProduct(call, id);
  }),

  post('/products/:id/duplicate', (call) => {
    const source = liveProduct(call, call.params.id);
    const copied = ['category_id', 'selling_price_minor', 'cost_price_minor', 'track_stock', 'negative_stock'];
    // Texts marked isItsOwn belong to one item alone and are left out of the copy. The code and
    // the stock are not copied either.
    const more = ['tax_class', 'unit', 'brand', ...ITEM_TEXTS.filter((field) => !ITEM_FIELDS[field].isItsOwn)];
    const copy = uuidv7();
    // The named fields follow the spread on purpose: they replace the copied name and give a
    // missing tax class 'standard'. The reorder level is set by hand because its column has
    // another name on the source.
    createProduct(call, copy, {
      ...Object.fromEntries([...copied, ...more].map((field) => [field, source[field] ?? null])),
      name: `${source.name} (copy)`,
      reorder_level: source.reorder_level_scaled ?? null,
      tax_class: source.tax_class ?? 'standard',
    });
    return readProduct(call, copy);
  }),

  /** Corrects the stock of one item. That takes the same right as the page for stock adjustments. */
  post(
    '/products/:id/adjust',
    { body: record({ id, delta: quantity, note: text(500, { min: 1 }), date: day, keeps_count: countAnswer }) },
    (call) => {
      const { id: adjustmentId, delta, note, date, keeps_count: keepsCount } = call.body;
      // This path belongs to the products, so the right for stock adjustments is asked for by
      // naming that page's own method and path.
      checkAccess(call.tenant, call.role, 'POST', '/stock-adjustments', {});
      confirmDate(call, date);
      const items = [{ productId: call.params.id, delta }];
      const terms = { id: adjustmentId, date, reason: note.trim(), keepsCount, items };
      const { replayed } = changeStock(call, { ...terms, countedAt: momentEntered(call) });
      // A repeated adjustment is already in the trail. Its number is read from the stored
      // adjustment below, so the repeat is told it too.
      if (!replayed) recordChange(call, { entity: 'stock_adjustment', id: adjustmentId, action: 'post' });
      return { id: adjustmentId, adjustmentNo: readStockAdjustment(call, adjustmentId).adjustment_no, replayed };
    },
  ),

  del('/products/:id', (call) => {
    removeProduct(call, call.params.id);
    return { id: call.params.id, deleted: true };
  }),
);

/**
 * Taken from the terms themselves: the inner ReturnType is the reader, the outer one what it
 * reads. A field added to terms shows up here by itself.
 */
type Terms = ReturnType<ReturnType<typeof record<typeof terms>>>;

function fieldsOf(call: Call, { name, category_id, tax_class, ...others }: Terms): Fields {
  const { purchase_price, selling_price, min_stock } = others;
  // Only a category that was really named is looked up; an emptied one goes on as it is.
  if (category_id) liveCategory(call, category_id);
  // Undefined means that a field was not sent, null that it was emptied, and the two must stay
  // apart. A price is converted only when it is there. A null or undefined min_stock is passed on
  // untouched, while '5' goes through levelOf.
  return stated({
    name: name.trim(),
    ...ofItemTexts((field) => others[field]),
    category_id,
    tax_class,
    cost_price_minor: purchase_price === undefined ? undefined : priceOf(call, purchase_price),
    selling_price_minor: selling_price === undefined ? undefined : priceOf(call, selling_price),
    reorder_level: min_stock == null ? min_stock : levelOf(min_stock),
  });
}
