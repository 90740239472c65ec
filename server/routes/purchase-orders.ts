import { uuidv7 } from '../../packages/shared/uuid.ts';
import { SHORTEST_REASON } from '../../public/shared/written-reasons.ts';
import { recordChange } from '../business/audit.ts';
import { day, emptyOr, id, list, oneOf, optional, record, text } from '../http/read.ts';
import { defineRoutes, get, post, type Reader } from '../http/route.ts';
import { confirmDate } from '../ledger/accounts/periods.ts';
import { amount, minorOf, priceOf } from '../ledger/amounts.ts';
import { entriesOf } from '../ledger/documents.ts';
import { needCurrency } from '../ledger/money/money-source.ts';
import {
  addOrder,
  cancelOrder,
  DELIVERIES,
  ORDERS,
  orderStatuses,
  readDelivery,
  readOrder,
  receiveOrder,
} from '../ledger/purchases/purchase-orders.ts';
import { readPurchase } from '../ledger/purchases/purchases.ts';
import { quantity } from '../ledger/read-amounts.ts';
import { countAnswer } from '../ledger/stock/counted-since.ts';
import { momentEntered } from '../ledger/stock/late-moves.ts';
import { percent } from '../ledger/trade-body.ts';
import { askedBefore } from '../ledger/versions.ts';

/** Orders to suppliers, and what came of them. */

/** Forms send the other kind's id empty. */
const emptyId: Reader<string | undefined> = (value) => (value === '' ? undefined : optional(id)(value));
/** Empty for work that is priced for each job. */
const usualCost = emptyOr(amount);

const order = record({
  id: optional(id),
  currency: optional(text(3)),
  supplier_id: id,
  order_date: optional(day),
  expected_date: optional(day),
  tax_code: optional(text(32)),
  price_mode: optional(oneOf('exclusive', 'inclusive')),
  notes: optional(text(2000)),
  items: list(
    record({
      product_id: emptyId,
      service_id: emptyId,
      qty: quantity,
      unit_price: optional(amount),
      unit_cost: usualCost,
      tax_percent: optional(percent(4)),
      expense_account_id: emptyId,
    }),
    { min: 1, max: 500 },
  ),
});

const receipt = record({
  id: optional(id),
  purchase_date: optional(day),
  currency: optional(text(3)),
  warehouse_id: optional(id),
  notes: optional(text(2000)),
  keeps_count: countAnswer,
  items: list(record({ order_line_id: id, qty_receiving: quantity }), { min: 1, max: 500 }),
});

export const migrations = [orderStatuses];

export default defineRoutes(
  get('/purchase-orders', { query: ORDERS.query }, (call) => ORDERS.page(call, call.query)),
  get('/purchase-orders/:id', (call) => readOrder(call, call.params.id)),

  post('/purchase-orders', { body: order }, (call) => {
    const { body, today } = call;
    const { id: orderId = uuidv7(), order_date: date = today } = body;
    needCurrency(call, body.currency);
    const { replayed } = addOrder(call, {
      id: orderId,
      supplierId: body.supplier_id,
      date,
      expectedDate: body.expected_date,
      taxCode: body.tax_code,
      priceMode: body.price_mode,
      notes: body.notes,
      lines: body.items.map((item) => ({
        productId: item.product_id,
        serviceId: item.service_id,
        qty: item.qty,
        unitCostMinor: priceOf(call, item.unit_price ?? item.unit_cost ?? '0'),
        taxPpm: Number(item.tax_percent ?? 0n),
        expenseAccountId: item.expense_account_id,
      })),
    });
    if (!replayed) recordChange(call, { entity: 'purchase_order', id: orderId, action: 'create' });
    return { ...readOrder(call, orderId), replayed };
  }),

  post('/purchase-orders/:id/cancel', { body: record({ reason: text(2000, { min: SHORTEST_REASON }) }) }, (call) => {
    cancelOrder(call, call.params.id, call.body.reason.trim());
    recordChange(call, { entity: 'purchase_order', id: call.params.id, action: 'update' });
    return readOrder(call, call.params.id);
  }),

  post('/purchase-orders/:id/receive', { body: receipt }, (call) => {
    const { body, today } = call;
    const { id: purchaseId = uuidv7(), purchase_date: date = today, currency } = body;
    needCurrency(call, currency);
    askedBefore(call, purchaseId, body);
    confirmDate(call, date);
    const { replayed } = receiveOrder(call, call.params.id, {
      id: purchaseId,
      date,
      placeId: body.warehouse_id,
      notes: body.notes,
      keepsCount: body.keeps_count,
      enteredAt: momentEntered(call),
      items: body.items.map((item) => ({ lineId: item.order_line_id, qty: item.qty_receiving })),
    });
    if (!replayed) recordChange(call, { entity: 'purchase', id: purchaseId, action: 'post' });
    const purchase = readPurchase(call, purchaseId);
    return {
      ...purchase,
      billNo: purchase.bill_no,
      entryId: entriesOf(call, 'purchase', purchaseId)[0],
      totalMinor: String(minorOf(call, String(purchase.total))),
      replayed,
    };
  }),

  get('/delivery-notes', { query: DELIVERIES.query }, (call) => DELIVERIES.page(call, call.query)),
  get('/delivery-notes/:id', (call) => readDelivery(call, call.params.id)),
);
