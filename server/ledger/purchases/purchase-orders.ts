/*
 * Keeps purchase orders and takes in what comes of them. An order and its delivery notes are
 * documents of their own, while the goods and costs of a receipt are posted as a purchase, which
 * the note names by purchase_id. What has come is never stored as a count: receivedOf adds it up
 * from the notes and skips those whose purchase is void. The order's status is stored, so whatever
 * adds a note or takes a purchase back must have keepOrderStatus work it out again.
 */
import { exactMoneyTimesQty, qtyToScaled, quantityText } from '../../../packages/database/posting/exact-amounts.ts';
import { sum, writeShortDecimal } from '../../../packages/shared/decimal.ts';
import { uuidv7 } from '../../../packages/shared/uuid.ts';
import { ORDER_STATES, type OrderState } from '../../../public/shared/order-states.ts';
import { id, oneOf } from '../../http/read.ts';
import { refuse } from '../../http/refusal.ts';
import type { Migration } from '../../store/migrations.ts';
import { moneyWriter } from '../amounts.ts';
import { nextNumber } from '../document-numbers.ts';
import type { Posted } from '../documents.ts';
import type { LedgerCall } from '../feed.ts';
import { warnOfSameGoods } from '../money/double-recordings.ts';
import {
  documentOf,
  followersOf,
  keepDocument,
  type OwnDocument,
  ownDocuments,
  ownList,
  readOwn,
  repeatedOwn,
  updateDocument,
} from '../own-documents.ts';
import { needListed } from '../parties.ts';
import { purchaseRuleOn } from '../posting.ts';
import { findService } from '../services.ts';
import { readGoods } from '../stock/stock-moves.ts';
import { usualPurchaseCode } from '../tax/claimed-tax.ts';
import { isUnregistered } from '../tax/tax-locations.ts';
import { type Purchase, postPurchaseBill, readPurchase } from './purchases.ts';

/** What was ordered from a supplier. Nothing is posted until something comes. */
export interface NewOrder {
  /**
   * Chosen by the caller, so that the same order sent twice is recognised.
   */
  readonly id: string;
  readonly supplierId: string;
  readonly date: string;
  readonly expectedDate?: string | undefined;
  /**
   * When absent, each line gets a code of its own in addOrder.
   */
  readonly taxCode?: string | undefined;
  /** Whether the prices hold their tax; when absent, they are as the business enters those of its suppliers. */
  readonly priceMode?: 'exclusive' | 'inclusive' | undefined;
  readonly notes?: string | undefined;
  readonly lines: readonly NewOrderLine[];
}

interface NewOrderLine {
  /**
   * Either this or serviceId must be given, never both.
   */
  readonly productId?: string | undefined;
  readonly serviceId?: string | undefined;
  readonly qty: string | number;
  readonly unitCostMinor: number;
  /**
   * In parts per million: 150000 is 15 percent.
   */
  readonly taxPpm: number;
  readonly expenseAccountId?: string | undefined;
}

/**
 * A line as it is stored inside the order, with the name that the product or service had on that
 * day. Delivery notes refer to its id, so the id must stay as it is for as long as the order does.
 */
interface OrderLine {
  readonly id: string;
  readonly line_no: number;
  readonly product_id: string | null;
  readonly service_id: string | null;
  readonly name: string;
  readonly ordered_qty: string;
  readonly unit_cost_minor: number;
  /**
   * The rate when it was ordered. A receipt falls back on it when the rules give no rate for the
   * day.
   */
  readonly tax_ppm: number;
  /** The tax code of the product, where the order has none of its own. */
  readonly tax_code?: string;
  readonly expense_account_id: string | null;
}

/**
 * The content of the document. Number, date, supplier, total and status are kept beside it, not in
 * it.
 */
interface Order {
  readonly expected_date: string | null;
  /**
   * Null when the order was entered without a code; each line then goes by its own.
   */
  readonly tax_code: string | null;
  readonly price_mode: 'exclusive' | 'inclusive';
  readonly notes: string | null;
  readonly lines: readonly OrderLine[];
  readonly cancel_reason?: string;
}

/** What came with one delivery. */
interface Delivery {
  /**
   * Ties the note to its purchase, whose status decides whether these goods count as received.
   * Several notes may name the same purchase.
   */
  readonly purchase_id: string;
  readonly order_no: string;
  readonly notes: string | null;
  readonly items: readonly {
    readonly id: string;
    readonly order_line_id: string;
    readonly product_name: string;
    readonly qty_received: string;
    readonly unit_cost_minor: string;
  }[];
}

export function addOrder(call: LedgerCall, order: NewOrder): Posted {
  const { id, supplierId, date, expectedDate, taxCode, priceMode, notes } = order;
  // Comes before the other checks, so that a repeated order gets its first answer even if the
  // supplier or a product has since gone.
  if (repeatedOwn(call, 'purchase_order', id, order)) return { id, replayed: true };
  needListed(call, supplierId, 'supplier');
  const usual = usualPurchaseCode(call, date);
  const lines = order.lines.map((line, at): OrderLine => {
    const { productId, serviceId, qty, unitCostMinor, taxPpm, expenseAccountId } = line;
    // The two sides are equal when both ids are missing or both are there, and either case is
    // wrong.
    if ((productId === undefined) === (serviceId === undefined)) {
      refuse(422, 'BAD_LINE', 'Each line orders either a product or a service.');
    }
    const name = productId ? readGoods(call, productId).name : findService(call, serviceId ?? '')?.name;
    if (!name) refuse(422, 'SERVICE_NOT_FOUND', 'One of the services is not in the list of this business.');
    // Quantities are compared as whole ten-thousandths, so 2.5 is 25000n and no fraction is lost
    // to rounding.
    if (qtyToScaled(qty) <= 0n) refuse(422, 'BAD_QTY', 'Enter a quantity above zero.');
    return {
      id: uuidv7(),
      line_no: at + 1,
      product_id: productId ?? null,
      service_id: serviceId ?? null,
      name,
      ordered_qty: quantityText(qtyToScaled(qty)),
      unit_cost_minor: unitCostMinor,
      tax_ppm: taxPpm,
      tax_code: taxCode ?? (isZeroRated(call, productId) ? 'ZERO' : usual),
      expense_account_id: expenseAccountId ?? null,
    };
  });
  // The total is the sum of cost times quantity at the prices as entered; no tax is added to it,
  // whichever way the prices stand.
  keepDocument<Order>(call, {
    id,
    kind: 'purchase_order',
    number: nextNumber(call, 'PO'),
    date,
    partyId: supplierId,
    totalMinor: lines.reduce((total, line) => total + worth(line), 0),
    status: 'pending',
    asked: order,
    content: {
      expected_date: expectedDate ?? null,
      tax_code: taxCode ?? null,
      price_mode: priceMode ?? usualPriceMode(call, lines, date),
      notes: notes ?? null,
      lines,
    },
  });
  return { id, replayed: false };
}

/** A price holds a tax of 0 as much as it doesn't, so the first taxed line decides. */
function usualPriceMode(call: LedgerCall, lines: readonly OrderLine[], date: string): Order['price_mode'] {
  // With a zero-rated line first and then a taxed one whose rule says inclusive, the first gives
  // undefined and the order becomes inclusive. If no line is taxed it is exclusive.
  const modes = lines.map(({ tax_code }) => priceModeOf(call, tax_code ?? 'STD', date));
  return modes.find((mode) => mode !== undefined) ?? 'exclusive';
}

/**
 * Gives undefined both where no rule applies and where the rate is 0, since neither says anything
 * about how prices stand.
 */
const priceModeOf = (call: LedgerCall, code: string, date: string) => {
  const rule = purchaseRuleOn(call, code, date);
  return rule?.rate_ppm ? rule.mode : undefined;
};

/** How prices stand on an order of today for which nobody says it. */
export const orderedPriceMode = (call: LedgerCall): Order['price_mode'] =>
  priceModeOf(call, usualPurchaseCode(call, call.today), call.today) ?? 'exclusive';

const isZeroRated = ({ book }: LedgerCall, productId = '') =>
  book.get("SELECT 1 FROM server_products WHERE id = ? AND tax_class = 'zero'", [productId]) !== undefined;

const worth = (line: OrderLine) => exactMoneyTimesQty(line.unit_cost_minor, qtyToScaled(line.ordered_qty));

/**
 * Cancelling again changes nothing and keeps the first reason. An order of which a part has come
 * can still be cancelled.
 */
export function cancelOrder(call: LedgerCall, id: string, reason: string): void {
  const order = readOwn<Order>(call, 'purchase_order', id);
  if (order.status === 'cancelled') return;
  if (order.status === 'fulfilled') {
    refuse(409, 'ORDER_FULFILLED', ['All of {document} has come already.', { document: order.number }]);
  }
  // The content is handed over with all its old fields, so that the lines stay beside the reason.
  updateDocument(call, order, { status: 'cancelled', content: { ...order.content, cancel_reason: reason } });
}

export interface Receipt {
  /** The id of the purchase that the receipt posts. */
  readonly id: string;
  readonly date: string;
  readonly placeId?: string | undefined;
  readonly notes?: string | undefined;
  readonly keepsCount?: Purchase['keepsCount'];
  readonly enteredAt?: Purchase['enteredAt'];
  readonly items: readonly { readonly lineId: string; readonly qty: string | number }[];
}

/** Takes in what came of an order: a purchase for it, and a note of the delivery. */
export function receiveOrder(call: LedgerCall, orderId: string, receipt: Receipt): Posted {
  const { id, date, placeId, notes, keepsCount, enteredAt, items } = receipt;
  const noted = followersOf<Delivery>(call, 'delivery_note', orderId);
  // Looked for before the order's status is checked: a repeat is answered as such even when the
  // order has been cancelled in the meantime.
  if (noted.some(({ content }) => content.purchase_id === id)) return { id, replayed: true };
  const order = readOwn<Order>(call, 'purchase_order', orderId);
  if (order.status === 'cancelled')
    refuse(409, 'ORDER_CANCELLED', ['{number} was cancelled.', { number: order.number }]);
  // A copy that also counts the lines of this receipt as they are read. If 4 are still to come and
  // the same line is listed twice with 3, the first leaves 1 and the second is refused.
  const received = new Map(receivedOf(call, orderId));
  const lines = items.map(({ lineId, qty }) => {
    const line = order.content.lines.find((one) => one.id === lineId);
    if (!line) refuse(422, 'NOT_ON_DOCUMENT', 'One of these lines is not on this order.');
    const left = qtyToScaled(line.ordered_qty) - (received.get(lineId) ?? 0n);
    const scaled = qtyToScaled(qty);
    if (scaled <= 0n || scaled > left) {
      refuse(409, 'RECEIPT_EXCEEDS_ORDER', [
        'Of {name} no more than {count} is still to come.',
        { name: line.name, count: quantityText(left) },
      ]);
    }
    received.set(lineId, (received.get(lineId) ?? 0n) + scaled);
    // The code of the order goes before that of the line. If the line was ordered at 150000 and
    // the rule of the day says 160000, 160000 is used. For an unregistered business whose rule
    // says 0, it stays at the 150000 of the order.
    const taxCode = order.content.tax_code ?? line.tax_code ?? 'STD';
    // A rate that has changed since the order is that of the day on which the goods come.
    const present = purchaseRuleOn(call, taxCode, date)?.rate_ppm ?? line.tax_ppm;
    // A business that isn't registered has a rate of 0, but pays what its suppliers charge: that stands in the order.
    const taxRatePpm = isUnregistered(call, date) ? present || line.tax_ppm : present;
    return { ...line, qty: quantityText(scaled), tax: { taxCode, taxRatePpm } };
  });
  // Written as JSON so that equal codes and rates count as one; as objects they would all differ.
  // Two lines with the same code and rate give one tax for the whole bill, while a standard and a
  // zero-rated line each keep their own.
  const taxes = new Set(lines.map(({ tax }) => JSON.stringify(tax)));
  // One rate taxes the delivery as a whole, as its bill does.
  const documentTax = taxes.size === 1 ? lines[0]?.tax : undefined;
  // Product lines become items and service lines become services. A line states its tax only where
  // the bill has none for all of them, since spreading false adds nothing.
  const bill: Purchase = {
    id,
    supplierId: order.partyId,
    warehouseId: placeId,
    purchaseDate: date,
    currency: call.tenant.currency,
    discountMinor: 0,
    ...documentTax,
    priceMode: order.content.price_mode,
    items: lines.flatMap((line) =>
      line.product_id
        ? [
            {
              productId: line.product_id,
              qty: line.qty,
              unitCostMinor: line.unit_cost_minor,
              ...(!documentTax && line.tax),
            },
          ]
        : [],
    ),
    services: lines.flatMap((line) =>
      line.service_id
        ? [
            {
              serviceId: line.service_id,
              qty: line.qty,
              unitCostMinor: line.unit_cost_minor,
              expenseAccountId: line.expense_account_id ?? undefined,
              ...(!documentTax && line.tax),
            },
          ]
        : [],
    ),
    papers: { notes },
    keepsCount,
    enteredAt,
  };
  postPurchaseBill(call, bill);
  noteDelivery(call, order, { id, date, notes, lines });
  warnOfSameGoods(call, id);
  return { id, replayed: false };
}

interface Arrival extends Pick<Receipt, 'id' | 'date' | 'notes'> {
  readonly lines: readonly (OrderLine & { readonly qty: string })[];
}

/**
 * Writes down what came and then brings the order's status up to date. Both a receipt and
 * fulfilByLot end here.
 */
function noteDelivery(call: LedgerCall, order: OwnDocument<Order>, { id, date, notes, lines }: Arrival): void {
  const content: Delivery = {
    purchase_id: id,
    order_no: order.number,
    notes: notes ?? null,
    items: lines.map((line) => ({
      id: uuidv7(),
      order_line_id: line.id,
      product_name: line.name,
      qty_received: line.qty,
      unit_cost_minor: String(line.unit_cost_minor),
    })),
  };
  // The note needs an id of its own, because one purchase by lot can leave notes on several
  // orders. Its total is 0: the money stands in the purchase.
  keepDocument(call, {
    id: uuidv7(),
    kind: 'delivery_note',
    number: nextNumber(call, 'GRN'),
    date,
    partyId: order.partyId,
    sourceId: order.id,
    totalMinor: 0,
    asked: {},
    content,
  });
  // Must follow keepDocument, or the status would be worked out without this delivery.
  keepOrderStatus(call, order.id);
}

/** Medicines come in by their lots, with a bill of their own: what was ordered of one from that supplier has come, the oldest first. */
export function fulfilByLot(
  call: LedgerCall,
  {
    id,
    date,
    supplierId,
    productId,
    qty,
  }: { id: string; date: string; supplierId: string; productId: string; qty: string },
): void {
  // Runs down across all the orders. If 30 came and the open orders lack 20 and 25, the first gets
  // 20 and the second 10, which leaves it partial. What exceeds all of them is noted on no order.
  let left = qtyToScaled(qty);
  // Orders dated after the delivery are left out, as these goods can't have come for them.
  const open = call.book.all(
    `SELECT id FROM server_documents WHERE kind = 'purchase_order' AND status IN ('pending', 'partial')
       AND party_id = ? AND document_date <= ? ORDER BY document_date, rowid`,
    [supplierId, date],
  );
  for (const { id: orderId } of open) {
    const order = readOwn<Order>(call, 'purchase_order', String(orderId));
    const received = receivedOf(call, order.id);
    const lines = order.content.lines.flatMap((line) => {
      const missing =
        line.product_id === productId ? qtyToScaled(line.ordered_qty) - (received.get(line.id) ?? 0n) : 0n;
      const came = missing < left ? missing : left;
      // Passes over lines for other products, lines that are complete already, and everything once
      // nothing is left.
      if (came <= 0n) return [];
      left -= came;
      return [{ ...line, qty: quantityText(came) }];
    });
    if (lines.length > 0) noteDelivery(call, order, { id, date, lines });
  }
}

/** What came of each line, but for purchases that were taken back. */
function receivedOf(call: Pick<LedgerCall, 'book'>, orderId: string): ReadonlyMap<string, bigint> {
  const received = new Map<string, bigint>();
  for (const { content } of followersOf<Delivery>(call, 'delivery_note', orderId)) {
    // Asked anew each time, so a purchase that is taken back drops out of the count without a
    // change to its note.
    const purchase = call.book.get('SELECT status FROM purchases WHERE id = ?', [content.purchase_id]);
    if (purchase?.status === 'void') continue;
    for (const { order_line_id: line, qty_received: qty } of content.items) {
      // A line may have come in several deliveries, so their quantities are added up.
      received.set(line, (received.get(line) ?? 0n) + qtyToScaled(qty));
    }
  }
  return received;
}

/** The goods that are still to come, in ten-thousandths, each on the day for which it is expected. */
export const openPurchaseLines = (call: LedgerCall) =>
  call.book
    .all("SELECT id FROM server_documents WHERE kind = 'purchase_order' AND status IN ('pending', 'partial')")
    .flatMap(({ id }) => {
      const { date, content } = readOwn<Order>(call, 'purchase_order', String(id));
      const received = receivedOf(call, String(id));
      return content.lines.flatMap((line) => {
        const qty = qtyToScaled(line.ordered_qty) - (received.get(line.id) ?? 0n);
        // Services are passed over, and so is a line that has come in full. Without an expected
        // date the day of the order stands in for it.
        return line.product_id && qty > 0n
          ? [{ productId: line.product_id, qty, date: content.expected_date ?? date }]
          : [];
      });
    });

/** What came with a purchase that was taken back is still to come. */
export function reopenOrder(call: LedgerCall, purchaseId: string): void {
  // Expects the purchase to be void by now, because the status is worked out from what receivedOf
  // still counts. There can be several notes, each with its own order, when goods came by lot.
  const notes = call.book.all(
    "SELECT source_id FROM server_documents WHERE kind = 'delivery_note' AND content ->> 'purchase_id' = ?",
    [purchaseId],
  );
  for (const note of notes) keepOrderStatus(call, String(note.source_id));
}

/**
 * Reads the order afresh and writes only if the status differs, so calling it once too often does
 * no harm.
 */
function keepOrderStatus(call: LedgerCall, id: string): void {
  const order = readOwn<Order>(call, 'purchase_order', id);
  const status = statusOf(order, receivedOf(call, id));
  if (status !== order.status) updateDocument(call, order, { status });
}

/**
 * Cancelled is kept whatever has come. Otherwise, with 10 and 5 ordered, 10 and 0 received gives
 * partial, 10 and 5 gives fulfilled, and nothing gives pending.
 */
function statusOf({ status, content }: OwnDocument<Order>, received: ReadonlyMap<string, bigint>): OrderState {
  if (status === 'cancelled') return status;
  const isFulfilled = content.lines.every((line) => (received.get(line.id) ?? 0n) >= qtyToScaled(line.ordered_qty));
  if (isFulfilled) return 'fulfilled';
  // Noted quantities are above zero, so a single entry in the map means that something has come.
  return received.size > 0 ? 'partial' : 'pending';
}

/** Earlier releases worked it out whenever somebody looked. */
export const orderStatuses: Migration = {
  id: '2026-12-27 states of purchase orders',
  // There is no call in a migration, which is why receivedOf asks for nothing but the book.
  // Running it again gives the same statuses.
  run(book) {
    const { where, columns, join } = ownDocuments('purchase_order');
    for (const row of book.all(`SELECT ${columns} FROM server_documents r ${join} WHERE ${where}`)) {
      const order = documentOf<Order>(row);
      const status = statusOf(order, receivedOf({ book }, order.id));
      book.run('UPDATE server_documents SET status = ? WHERE id = ?', [status, order.id]);
    }
  },
};

/**
 * The status asked for is compared with both 'all' and the row's own, so 'all' lets every order
 * through.
 */
export const ORDERS = ownList('purchase_order', (call) => (order: OwnDocument<Order>) => tellOrder(call, order), {
  filters: {
    status: [oneOf('all', ...ORDER_STATES), "? IN ('all', r.status)"],
    supplierId: [id, 'r.party_id = ?'],
  },
});

export const readOrder = (call: LedgerCall, id: string) => tellOrder(call, readOwn<Order>(call, 'purchase_order', id));

/**
 * Several values go out under two names, such as order_no and po_no, or ordered_qty and qty; a
 * change to one must reach the other. Discounts are 0 because an order stores none.
 */
function tellOrder(call: LedgerCall, order: OwnDocument<Order>) {
  const { id, number, date, partyId, partyName: supplier_name, totalMinor, status, content } = order;
  const money = moneyWriter(call);
  const received = receivedOf(call, id);
  const total = money(totalMinor);
  return {
    id,
    order_no: number,
    po_no: number,
    currency: call.tenant.currency,
    status,
    order_date: date,
    expected_date: content.expected_date,
    notes: content.notes,
    party_id: partyId,
    party_name: supplier_name,
    supplier_id: partyId,
    supplier_name,
    tax_code: content.tax_code,
    price_mode: content.price_mode,
    committed_amount_basis: content.price_mode === 'inclusive' ? 'inclusive_prices' : 'before_receipt_tax',
    discount: money(0),
    committed_amount_exact: total,
    total,
    line_count: content.lines.length,
    total_ordered: quantityText(sum(content.lines.map((line) => qtyToScaled(line.ordered_qty)))),
    total_received: quantityText(sum([...received.values()])),
    items: content.lines.map((line) => {
      // A line of which nothing has come isn't in the map and counts as 0.
      const received_qty = quantityText(received.get(line.id) ?? 0n);
      return {
        id: line.id,
        line_no: line.line_no,
        product_id: line.product_id,
        service_id: line.service_id,
        product_name: line.product_id ? line.name : null,
        service_name: line.service_id ? line.name : null,
        ordered_qty: line.ordered_qty,
        qty: line.ordered_qty,
        received_qty,
        qty_received: received_qty,
        unit_cost: money(line.unit_cost_minor),
        unit_price: money(line.unit_cost_minor),
        discount: money(0),
        tax_percent: writeShortDecimal(BigInt(line.tax_ppm), 4),
        expense_account_id: line.expense_account_id,
      };
    }),
    delivery_notes: followersOf<Delivery>(call, 'delivery_note', id).map((note) => tellDelivery(call, note)),
  };
}

/**
 * The order's number is searched in the content of the note, where noteDelivery copied it.
 */
export const DELIVERIES = ownList(
  'delivery_note',
  (call) => (note: OwnDocument<Delivery>) => {
    const { items } = note.content;
    return {
      ...tellDelivery(call, note),
      item_count: items.length,
      total_qty: quantityText(sum(items.map((item) => qtyToScaled(item.qty_received)))),
    };
  },
  { search: ['r.number', 'p.display_name', "r.content ->> 'order_no'"] },
);

/**
 * The purchase date is read from the purchase itself, while the items are those stored in the
 * note, each with the currency added.
 */
export function readDelivery(call: LedgerCall, id: string) {
  const note = readOwn<Delivery>(call, 'delivery_note', id);
  const { currency } = call.tenant;
  return {
    ...tellDelivery(call, note),
    purchase_date: readPurchase(call, note.content.purchase_id).purchase_date,
    items: note.content.items.map((item) => ({ ...item, currency })),
  };
}

/**
 * Shared by the list, the single note and the order's own answer. Carrier and tracking number are
 * null, as a delivery stores neither.
 */
const tellDelivery = (call: LedgerCall, { id, number, date, partyName, content }: OwnDocument<Delivery>) => ({
  id,
  dn_no: number,
  /** That of the purchase which the delivery has posted: once it was taken back, the goods are no longer here. */
  status: call.book.get('SELECT status FROM purchases WHERE id = ?', [content.purchase_id])?.status,
  purchase_id: content.purchase_id,
  order_no: content.order_no,
  delivery_date: date,
  currency: call.tenant.currency,
  supplier_name: partyName,
  carrier_name: null,
  tracking_no: null,
  notes: content.notes,
});
