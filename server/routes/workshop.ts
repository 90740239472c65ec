/*
 * Checks what is sent about assets and job cards against record shapes, then hands it to the
 * ledger's functions, which do the reading and writing. Both routes that create something go the
 * same way: take the sender's id or make one, ask `askedBefore`, write only if it says no, and
 * answer with what is then read from the book. Archiving, status steps and billing must name an
 * `expected_version` of at least 1.
 */
import { uuidv7 } from '../../packages/shared/uuid.ts';
import { id, list, oneOf, optional, record, text, whole } from '../http/read.ts';
import { defineRoutes, get, post } from '../http/route.ts';
import { amount, priceOf } from '../ledger/amounts.ts';
import type { LedgerCall } from '../ledger/feed.ts';
import { addCustomerOf, newCustomer } from '../ledger/new-customer.ts';
import { quantity } from '../ledger/read-amounts.ts';
import { BILL } from '../ledger/sales/billing.ts';
import { countAnswer } from '../ledger/stock/counted-since.ts';
import { askedBefore } from '../ledger/versions.ts';
import { ASSETS, addAsset, archiveAsset, readAsset } from '../ledger/workshop/customer-assets.ts';
import { workshopMigration } from '../ledger/workshop/migration.ts';
import {
  addWorkOrder,
  billWorkOrder,
  moveWorkOrder,
  readWorkOrder,
  WORK_ORDERS,
} from '../ledger/workshop/work-orders.ts';

/** Customers' vehicles and equipment, and the work that is done on them. */

const expected_version = whole({ min: 1 });
const reason = text(1000, { min: 1 });

const asset = record({
  id: optional(id),
  customer_id: id,
  new_customer: newCustomer,
  kind: oneOf('vehicle', 'equipment'),
  identity: text(100, { min: 1 }),
  description: text(1000, { min: 1 }),
});

/**
 * Spread into parts and labour alike, so the two kinds of line differ only in `product_id` or
 * `service_id`.
 */
const line = { quantity, unit_price: amount, discount: optional(amount) };

const workOrder = record({
  id: optional(id),
  asset_id: id,
  title: text(200, { min: 1 }),
  staff_id: optional(id),
  parts: list(record({ ...line, product_id: id }), { max: 500 }),
  labour: list(record({ ...line, service_id: id }), { max: 500 }),
  replaces_card_id: optional(id),
  correction_reason: optional(reason),
});

/**
 * A reason is required for every status, not only for a cancellation.
 */
const step = record({
  expected_version,
  reason,
  status: oneOf('approved', 'in_progress', 'completed', 'cancelled'),
  approval_reference: optional(text(1000, { min: 1 })),
});

const bill = record({ expected_version, warehouse_id: optional(id), keeps_count: countAnswer, ...BILL });

interface SentLine {
  readonly quantity: string | number;
  readonly unit_price: string;
  readonly discount?: string | undefined;
}

/**
 * Turns a sent line into the ledger's form. The quantity passes unchanged, while both prices go
 * through `priceOf` with the call. A line without a discount counts as '0', so `discountMinor` is
 * always worked out.
 */
const entered = (call: LedgerCall, { quantity: qty, unit_price, discount = '0' }: SentLine) => ({
  qty,
  priceMinor: priceOf(call, unit_price),
  discountMinor: priceOf(call, discount),
});

/**
 * `migrationsOf` gathers these at the start, and `createBusinesses` puts them behind the server's
 * own steps.
 */
export const migrations = [workshopMigration];

export default defineRoutes(
  get('/vehicles', { query: ASSETS.query }, (call) => ASSETS.list(call, call.query)),
  get('/vehicles/:id', (call) => readAsset(call, call.params.id)),
  post('/vehicles', { body: asset }, (call) => {
    // Without an id from the sender each request gets a fresh one, so only a sender who repeats
    // its own id can be recognised.
    const { id: assetId = uuidv7(), new_customer, ...terms } = call.body;
    if (!askedBefore(call, assetId, call.body)) {
      // The customer goes first, as the asset refers to it by `customer_id`. `addAsset` gets the
      // terms without `new_customer`.
      addCustomerOf(call, { ...terms, new_customer });
      addAsset(call, assetId, terms);
    }
    return readAsset(call, assetId);
  }),
  post('/vehicles/:id/archive', { body: record({ expected_version, reason }) }, (call) =>
    archiveAsset(call, call.params.id, call.body),
  ),

  get('/job-cards', { query: WORK_ORDERS.query }, (call) => WORK_ORDERS.list(call, call.query)),
  get('/job-cards/:id', (call) => readWorkOrder(call, call.params.id)),
  post('/job-cards', { body: workOrder }, (call) => {
    const { id: orderId = uuidv7(), parts, labour, ...terms } = call.body;
    if (!askedBefore(call, orderId, call.body)) {
      // `product_id` and `service_id` both become `id` here; the list in which a line stands tells
      // which it was.
      addWorkOrder(call, orderId, {
        ...terms,
        parts: parts.map((part) => ({ id: part.product_id, ...entered(call, part) })),
        labour: labour.map((work) => ({ id: work.service_id, ...entered(call, work) })),
      });
    }
    // Read in both cases, so a repeated request is answered with the order as it stands now.
    return readWorkOrder(call, orderId);
  }),
  post('/job-cards/:id/status', { body: step }, (call) => moveWorkOrder(call, call.params.id, call.body)),
  post('/job-cards/:id/bill', { body: bill }, (call) => billWorkOrder(call, call.params.id, call.body)),
);
