/*
 * Takes orders from customers in two kinds, `customer_po` and `sales_order`, and follows them to
 * delivery, invoice or their end. Both kinds are turned into one form by `termsOf` and stored
 * through `add`, and both are delivered through `deliver`; invoices and links to sales exist here
 * for `customer_po` alone. Ids may come from the caller, so that a repeated request is answered
 * with what it made the first time, marked `replayed`. Most writes end by reading the record back,
 * so the answer shows what was stored.
 */
import { TENDER_METHODS } from '../../packages/accounting-core/ways-to-pay.ts';
import { uuidv7 } from '../../packages/shared/uuid.ts';
import { correction } from '../business/approvals.ts';
import { recordChange } from '../business/audit.ts';
import { day, emptyOr, id, list, oneOf, optional, record, text } from '../http/read.ts';
import { type Call, defineRoutes, get, post, put } from '../http/route.ts';
import { confirmDate } from '../ledger/accounts/periods.ts';
import { amount } from '../ledger/amounts.ts';
import { quantity } from '../ledger/read-amounts.ts';
import {
  addCustomerOrder,
  CUSTOMER_ORDERS,
  type CustomerOrderKind,
  endOrder,
  findOrder,
  linkSale,
  type NewCustomerOrder,
  readCustomerOrder,
  SALES_ORDERS,
  salesOrderWord,
  setOrderStatus,
} from '../ledger/sales/customer-orders.ts';
import { deliveredGoodsMigration, waitingOrders } from '../ledger/sales/delivered-goods.ts';
import { deliverOrder } from '../ledger/sales/order-deliveries.ts';
import { invoiceOrder } from '../ledger/sales/order-invoices.ts';
import { readSale } from '../ledger/sales/sales.ts';
import { mayDispatch, readChallan } from '../ledger/stock/challans.ts';
import { countAnswer } from '../ledger/stock/counted-since.ts';
import { percent, revision } from '../ledger/trade-body.ts';
import { askedBefore } from '../ledger/versions.ts';

/** What customers ordered, and what became of it: deliveries and invoices. */

const note = emptyOr(text(500));
/**
 * Exactly three characters, as the least and the greatest length are the same. Whether such a
 * currency exists isn't checked here.
 */
const code = (value: unknown) => text(3, { min: 3 })(value);

/**
 * What may be left out gets its default in the handler, not here: the day becomes today, the
 * currency that of the business. An order has 1 to 500 items.
 */
const customerOrder = record({
  id: optional(id),
  po_no: emptyOr(text(60)),
  customer_id: emptyOr(id),
  po_date: optional(day),
  delivery_date: emptyOr(day),
  currency: optional(code),
  warehouse: note,
  salesperson: note,
  discount: optional(amount),
  tax_amount: optional(amount),
  remarks: emptyOr(text(2000)),
  items: list(
    record({
      product_id: id,
      ordered_qty: quantity,
      unit_price: amount,
      discount: optional(amount),
      tax_percent: optional(percent(2)),
      price_mode: optional(oneOf('exclusive', 'inclusive')),
    }),
    { min: 1, max: 500 },
  ),
});

/**
 * The shorter form: its items have neither discount nor tax of their own, while the order as a
 * whole may have both.
 */
const salesOrder = record({
  id: optional(id),
  customer_id: emptyOr(id),
  order_date: optional(day),
  expected_date: emptyOr(day),
  currency: optional(code),
  discount: optional(amount),
  tax_amount: optional(amount),
  notes: emptyOr(text(2000)),
  items: list(record({ product_id: id, qty: quantity, unit_price: amount }), { min: 1, max: 500 }),
});

/**
 * An item must name its product and may leave out the line of the order. For an invoice it is the
 * other way round.
 */
const delivery = record({
  id: optional(id),
  dispatch_date: optional(day),
  carrier_name: note,
  vehicle_no: note,
  driver_name: note,
  lr_no: note,
  warehouse: note,
  notes: note,
  keeps_count: countAnswer,
  items: list(record({ line_id: optional(id), product_id: id, qty: quantity }), { min: 1, max: 500 }),
});

/**
 * `expected_total` is what the caller reckons the invoice comes to. It is optional, and is passed
 * on as undefined when missing.
 */
const invoice = record({
  id: optional(id),
  sale_date: optional(day),
  payment_method: oneOf(...TENDER_METHODS),
  amount_received: optional(amount),
  discount: optional(amount),
  expected_total: optional(amount),
  notes: emptyOr(text(2000)),
  items: list(record({ line_id: id, product_id: optional(id), qty: quantity }), { min: 1, max: 500 }),
});

export const migrations = [deliveredGoodsMigration];

export default defineRoutes(
  get('/customer-pos', { query: CUSTOMER_ORDERS.query }, (call) => CUSTOMER_ORDERS.page(call, call.query)),
  get('/customer-pos/waiting', { query: record({ customer_id: optional(id), location: optional(id) }) }, (call) =>
    waitingOrders(call, call.query),
  ),
  get('/customer-pos/:id', (call) => readCustomerOrder(call, 'customer_po', call.params.id)),

  post('/customer-pos', { body: customerOrder }, (call) => {
    const { body } = call;
    // Papers left empty are stored as null, whether they were sent as null or not at all.
    // `holdsTax` is set only for inclusive prices: for others the spread of `false` adds no key. A
    // missing `tax_percent` becomes `0n`, a bigint, as the rates are not plain numbers.
    return add(call, 'customer_po', {
      ...termsOf(call, body),
      number: body.po_no ?? '',
      date: body.po_date ?? call.today,
      papers: {
        expected_date: body.delivery_date ?? null,
        warehouse: body.warehouse ?? null,
        salesperson: body.salesperson ?? null,
        notes: body.remarks ?? null,
      },
      items: body.items.map((item) => ({
        productId: item.product_id,
        qty: item.ordered_qty,
        unitPrice: item.unit_price,
        discount: item.discount ?? '0',
        taxBps: item.tax_percent ?? 0n,
        ...(item.price_mode === 'inclusive' && { holdsTax: true }),
      })),
    });
  }),

  delivering('/customer-pos/:id/deliver', 'customer_po'),

  // People can only close or cancel an order. Its other states follow from what was delivered.
  put(
    '/customer-pos/:id/status',
    { body: record({ status: oneOf('Closed', 'Cancelled'), expected_revision: optional(revision) }) },
    (call) => {
      // The revision that the caller last saw, so that a change made meanwhile can be noticed. It
      // is optional, and then undefined is passed.
      const { status, expected_revision: seen } = call.body;
      endOrder(call, call.params.id, status, seen);
      return readCustomerOrder(call, 'customer_po', call.params.id);
    },
  ),

  post('/customer-pos/:id/billed', { body: record({ sale_id: id }) }, (call) => {
    // The sale exists already; this ties it to the order and makes no new one.
    linkSale(call, call.params.id, call.body.sale_id);
    return readCustomerOrder(call, 'customer_po', call.params.id);
  }),

  post('/customer-pos/:id/invoice', { body: invoice }, (call) => {
    const { params, body, today } = call;
    const { id: saleId = uuidv7(), sale_date: date = today } = body;
    // This has to come before the invoicing, or a repeated request would bill the same goods
    // twice. The order stands only in the path, so it is added to what is compared: the same id
    // sent for another order isn't the same request.
    if (askedBefore(call, saleId, { ...body, order: params.id })) return { ...readSale(call, saleId), replayed: true };
    // The order is looked up as a `customer_po`, and the items name its lines by id. With no
    // amount received, '0' is passed, and likewise for the discount.
    invoiceOrder(call, findOrder(call, 'customer_po', params.id), {
      id: saleId,
      date,
      method: body.payment_method,
      received: body.amount_received ?? '0',
      discount: body.discount ?? '0',
      notes: body.notes ?? '',
      expectedTotal: body.expected_total,
      items: body.items.map((item) => ({ lineId: item.line_id, qty: item.qty })),
    });
    return { ...readSale(call, saleId), replayed: false };
  }),

  get('/sales-orders', { query: SALES_ORDERS.query }, (call) => SALES_ORDERS.page(call, call.query)),
  get('/sales-orders/:id', (call) => readCustomerOrder(call, 'sales_order', call.params.id)),

  post('/sales-orders', { body: salesOrder }, (call) => {
    const { body } = call;
    // Brought into the form of a `customer_po`, so that both kinds share one way in. These orders
    // have no number from the customer, hence the empty one, and the lines get a discount of '0'
    // and a tax of `0n`; discount and tax of the whole order still come through `termsOf`.
    return add(call, 'sales_order', {
      ...termsOf(call, body),
      number: '',
      date: body.order_date ?? call.today,
      papers: { expected_date: body.expected_date ?? null, notes: body.notes ?? null },
      items: body.items.map((item) => ({
        productId: item.product_id,
        qty: item.qty,
        unitPrice: item.unit_price,
        discount: '0',
        taxBps: 0n,
      })),
    });
  }),

  delivering('/sales-orders/:id/deliver', 'sales_order'),

  put(
    '/sales-orders/:id/status',
    { body: record({ status: salesOrderWord, expected_revision: optional(revision) }) },
    (call) => {
      const { status, expected_revision: seen } = call.body;
      // Unlike a `customer_po`, which people can only close or cancel, this kind takes any word
      // that `salesOrderWord` admits.
      setOrderStatus(call, call.params.id, status, seen);
      // Comes after the change, so that one which throws leaves no audit record.
      recordChange(call, { entity: 'sales_order', id: call.params.id, action: 'update', after: { status } });
      return readCustomerOrder(call, 'sales_order', call.params.id);
    },
  ),
);

/** Goods leave without money: for whoever may adjust the stock, and for others once a manager agrees. */
function delivering(path: `/${string}/:id/deliver`, kind: CustomerOrderKind) {
  // Binds the kind of order, as `correction` takes a handler of the call alone.
  const handle = (call: Parameters<typeof deliver>[0]) => deliver(call, kind);
  // The path is given once and used both for the route and for `correction`, so the two can't come
  // to differ.
  return post(
    path,
    { body: delivery },
    correction(path, handle, ({ role }) => mayDispatch(role, undefined)),
  );
}

/**
 * The fields that both kinds of body have in common. Each may be undefined but none is optional,
 * so a body whose reader lacks one of them doesn't compile.
 */
interface Terms {
  readonly id: string | undefined;
  readonly customer_id: string | null | undefined;
  readonly currency: string | undefined;
  readonly discount: string | undefined;
  readonly tax_amount: string | undefined;
}

/**
 * A customer sent as null and one left out both become undefined. A body with neither customer,
 * currency nor amounts thus gives a new id, no customer, the currency of the business, and '0' for
 * discount and tax.
 */
const termsOf = ({ tenant }: Call, body: Terms) => ({
  id: body.id ?? uuidv7(),
  customerId: body.customer_id ?? undefined,
  currency: body.currency ?? tenant.currency,
  discount: body.discount ?? '0',
  tax: body.tax_amount ?? '0',
});

/**
 * `addCustomerOrder` tells whether the order is new. If not, nothing is recorded for the audit,
 * and the order is read back with `replayed: true`.
 */
function add(call: Call, kind: CustomerOrderKind, order: NewCustomerOrder) {
  const isNew = addCustomerOrder(call, kind, order);
  if (isNew) recordChange(call, { entity: kind, id: order.id, action: 'create' });
  return { ...readCustomerOrder(call, kind, order.id), replayed: !isNew };
}

/**
 * Delivers goods of an order of either kind and answers with the challan. The steps are in a fixed
 * order: recognise a repeat, confirm the date, deliver, record the change, read back.
 */
function deliver(
  call: Call & { readonly params: { readonly id: string }; readonly body: ReturnType<typeof delivery> },
  kind: CustomerOrderKind,
) {
  const { params, body, today } = call;
  // `papers` is what remains once id, date, count answer and items are taken out, so a new field
  // in the body lands there and still has to be passed on by name below.
  const { id: challanId = uuidv7(), dispatch_date: date = today, keeps_count: keepsCount, items, ...papers } = body;
  // The body is handed over as it was sent, without the day filled in above: a request without a
  // date that is repeated after midnight doesn't differ from the first by its day. Without an id
  // from the caller the new one matches nothing, and the goods are delivered again.
  if (askedBefore(call, challanId, { ...body, order: params.id })) {
    return { ...readChallan(call, challanId), replayed: true };
  }
  // Only for a new delivery. A repeat has already been answered, so it needn't have its date
  // confirmed once more.
  confirmDate(call, date);
  // Papers that were sent as null go on as undefined, just like those left out.
  deliverOrder(call, findOrder(call, kind, params.id), {
    id: challanId,
    date,
    papers: {
      carrier_name: papers.carrier_name ?? undefined,
      vehicle_no: papers.vehicle_no ?? undefined,
      driver_name: papers.driver_name ?? undefined,
      lr_no: papers.lr_no ?? undefined,
      warehouse: papers.warehouse ?? undefined,
      notes: papers.notes ?? undefined,
    },
    keepsCount,
    items: items.map((item) => ({ lineId: item.line_id, productId: item.product_id, qty: item.qty })),
  });
  // A repeat returns before this line, so it adds no second record for the same challan.
  recordChange(call, { entity: 'delivery_challan', id: challanId, action: 'post' });
  return { ...readChallan(call, challanId), replayed: false };
}
