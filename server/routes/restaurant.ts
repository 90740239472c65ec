/*
 * Takes a restaurant's requests about tables, the menu and orders, from the first dish to the
 * payment. Each post that names an existing table, menu item or order in its path carries the
 * expected_version its sender has seen. Menu prices go through priceOf and reach the ledger as
 * unit_minor. An order is taken by takeOrder, goes on through moveOrder for the waiters' and the
 * kitchen's steps alike, may change its table, and is paid through settleOrder.
 */
import { WAYS_TO_PAY } from '../../packages/accounting-core/ways-to-pay.ts';
import { day, digits, flag, id, list, oneOf, optional, record, text, whole } from '../http/read.ts';
import { defineRoutes, get, post } from '../http/route.ts';
import { amount, priceOf } from '../ledger/amounts.ts';
import { quantity } from '../ledger/read-amounts.ts';
import {
  firstOrderMigration,
  guestsMigration,
  menuPricesMigration,
  orderListMigration,
  ordersOfTillMigration,
  restaurantMigration,
  roundsMigration,
} from '../ledger/restaurant/migration.ts';
import { KITCHEN, ORDERS } from '../ledger/restaurant/order-rows.ts';
import { changeTable, moveOrder, readOrder, takeOrder } from '../ledger/restaurant/orders.ts';
import { settleOrder } from '../ledger/restaurant/settle-order.ts';
import {
  addMenuItem,
  addTable,
  archiveMenuItem,
  archiveTable,
  MENU,
  priceMenuItem,
  TABLES,
} from '../ledger/restaurant/sources.ts';

/** Dining tables, the menu, and orders on their way through the kitchen to the till. */

const change = { expected_version: whole({ min: 1 }), reason: text(1000, { min: 1 }) };

/**
 * An order has 1 to 500 lines. table_id and joins may both be missing, so an order without a table
 * can be read too. A line's unit_minor is already in minor units and comes as digits, unlike the
 * amounts of the menu routes.
 */
const newOrder = record({
  id: optional(id),
  title: text(200, { min: 1 }),
  table_id: optional(id),
  joins: optional(id),
  lines: list(
    record({ menu_id: id, quantity, preparation_note: optional(text(500)), unit_minor: optional(digits()) }),
    { min: 1, max: 500 },
  ),
});

/**
 * These amounts go to settleOrder as they were read, without priceOf, so the conversion isn't to
 * be expected done there. tendered is required for every way to pay.
 */
const payment = record({
  expected_version: whole({ min: 1 }),
  session_id: id,
  sale_date: day,
  expected_net: amount,
  payment_method: oneOf(...WAYS_TO_PAY),
  tendered: amount,
  tax_code: text(32, { min: 1 }),
  tax_amount: amount,
  paid_offline: optional(flag),
});

export const migrations = [
  restaurantMigration,
  orderListMigration,
  ordersOfTillMigration,
  menuPricesMigration,
  roundsMigration,
  guestsMigration,
  firstOrderMigration,
];

/**
 * The two routes to moveOrder differ in the steps they let through: 'ready' sent to /status is
 * refused by oneOf and never reaches the ledger. A step added to the wrong list would be open to
 * the wrong people.
 */
export default defineRoutes(
  get('/tables', { query: TABLES.query }, (call) => TABLES.list(call, call.query)),
  post('/tables', { body: record({ name: text(100, { min: 1 }), seats: whole({ min: 1, max: 1000 }) }) }, (call) =>
    addTable(call, call.body),
  ),
  post('/tables/:id/archive', { body: record(change) }, (call) => archiveTable(call, call.params.id, call.body)),

  get('/menu', { query: MENU.query }, (call) => MENU.list(call, call.query)),
  post('/menu', { body: record({ name: text(200, { min: 1 }), product_id: id, unit_price: amount }) }, (call) => {
    // unit_price is taken out so that the ledger gets the price once, in minor units, beside the
    // name and product_id left in terms.
    const { unit_price, ...terms } = call.body;
    return addMenuItem(call, { ...terms, unit_minor: priceOf(call, unit_price) });
  }),
  post('/menu/:id/price', { body: record({ expected_version: whole({ min: 1 }), unit_price: amount }) }, (call) => {
    // What is left in seen is expected_version alone, which goes along with the new price.
    const { unit_price, ...seen } = call.body;
    return priceMenuItem(call, call.params.id, { ...seen, unit_minor: priceOf(call, unit_price) });
  }),
  post('/menu/:id/archive', { body: record(change) }, (call) => archiveMenuItem(call, call.params.id, call.body)),

  get('/orders', { query: ORDERS.query }, (call) => ORDERS.list(call, call.query)),
  get('/kitchen', { query: KITCHEN.query }, (call) => KITCHEN.list(call, call.query)),
  get('/orders/:id', (call) => readOrder(call, call.params.id)),
  post('/orders', { body: newOrder }, (call) => takeOrder(call, call.body)),

  // The kitchen's steps have a route of their own, since not everybody may take them.
  post('/orders/:id/status', { body: record({ ...change, status: oneOf('sent', 'served', 'cancelled') }) }, (call) =>
    moveOrder(call, call.params.id, call.body),
  ),
  post('/orders/:id/kitchen', { body: record({ ...change, status: oneOf('preparing', 'ready') }) }, (call) =>
    moveOrder(call, call.params.id, call.body),
  ),
  post('/orders/:id/move', { body: record({ ...change, table_id: id }) }, (call) =>
    changeTable(call, call.params.id, call.body),
  ),
  post('/orders/:id/settle', { body: payment }, (call) => settleOrder(call, call.params.id, call.body)),
);
