/*
 * Lists customer purchase orders and sales orders as two registers that share one row reader and
 * one set of columns. Each list gives `openDeskList` its path, the reader, its table and its
 * action handlers, and what `readOrderRow` returns is what the cells and handlers work on. The
 * first argument of a `rowAction` matches a key under `actions` in the list that uses the table,
 * so the two are renamed together. Each handler passes on `reload`, so that what it opens can
 * refresh the list.
 */
import { rowAction, rowActions } from '../../components/actions.ts';
import { type Column, recordTable } from '../../components/record-table.ts';
import type { Register } from '../../components/register.ts';
import { dateMarkup } from '../../core/date-markup.ts';
import { fmt } from '../../core.ts';
import { dayOr, isIdentityText, must, readFields } from '../../services/answers/answer-reading.ts';
import { quantityTotal } from '../../services/pos-cart-values.ts';
import { validators } from '../../services/response-validators.ts';
import { customerOf, type Desk, openDeskList } from './desk.ts';
import { openNewDeliveryChallanModal } from './new-challan.ts';
import { openCustomerPODetail } from './order-detail.ts';
import { fetchOrder } from './order-record.ts';
import { isDelivered, isEnded, orderBadge } from './order-states.ts';
import { openPartialDeliveryModal } from './partial-delivery.ts';
import { openPartialInvoiceModal } from './partial-invoice.ts';
import { openSalesOrderDetail } from './sales-order-detail.ts';

/**
 * Taken from the reader, so a field added to `readOrderRow` reaches the columns and handlers
 * without a second declaration.
 */
type Order = ReturnType<typeof readOrderRow>;

/**
 * Only the headings of the number and the date differ between the two tables. The amount is
 * formatted with the order's own currency and date, so one list can hold orders in several
 * currencies.
 */
const columns = (number: string, date: string): Column<Order>[] => [
  {
    title: number,
    cell: (order) => order.order_no,
    isCode: true,
    below: { title: date, cell: (order) => dateMarkup(order.date) },
  },
  { title: 'Customer', cell: customerOf },
  { title: 'Ordered', cell: ({ ordered }) => ordered, isFigure: true, isExtra: true },
  {
    title: 'Delivered',
    cell: ({ delivered }) => delivered,
    isFigure: true,
    isExtra: true,
    below: { title: 'Remaining', cell: ({ remaining }) => remaining, isFigure: true },
  },
  { title: 'Total Amount', cell: (order) => fmt.money(order.total, order.currency, order.date), isFigure: true },
  {
    title: 'Status',
    cell: orderBadge,
    below: { title: 'Delivery Date', cell: ({ expected }) => dateMarkup(expected) },
  },
];

const customerOrders = recordTable<Order>('Customer Purchase Orders (PO)', [
  ...columns('CPO #', 'PO Date'),
  {
    title: 'Actions',
    isCode: true,
    // Delivery and invoicing close at different times. A 'Fully Delivered' order turns Delivery
    // off but leaves Invoice on, because its goods may still have to be billed; 'Closed' and
    // 'Cancelled' turn off both.
    cell: ({ status }) =>
      rowActions(
        rowAction('manage', 'Manage'),
        rowAction('deliver', 'Delivery', {
          icon: 'truck',
          hint: 'Issue Partial Delivery Challan',
          isOff: isDelivered(status),
          posts: '/customer-pos/:id/deliver',
        }),
        rowAction('invoice', 'Invoice', {
          icon: 'receipt',
          hint: 'Generate Sales Invoice',
          isOff: isEnded(status),
          posts: '/customer-pos/:id/invoice',
        }),
      ),
  },
]);

const salesOrders = recordTable<Order>('Sales Orders', [
  ...columns('Order #', 'Order Date'),
  {
    title: 'Actions',
    isCode: true,
    // The remaining quantity counts beside the status: a 'Confirmed' order with nothing remaining
    // offers no challan. The comparison is with the text '0', so it rests on `quantityTotal`
    // writing zero in just that way.
    cell: ({ status, remaining }) =>
      rowActions(
        rowAction('manage', 'Manage'),
        rowAction('challan', 'DC', {
          hint: 'Generate Delivery Challan (DC)',
          isOff: isEnded(status) || remaining === '0',
          posts: '/sales-orders/:id/deliver',
        }),
      ),
  },
]);

/** What customers have committed to buy. */
export const customerOrderList = (desk: Desk, host: HTMLElement): Register =>
  openDeskList<Order>(desk, host, {
    path: '/customer-pos',
    read: readOrderRow,
    table: customerOrders,
    empty: {
      icon: 'edit',
      title: 'No Customer Purchase Orders found',
      hint: 'Click "New Customer PO" to record customer purchase commitments.',
    },
    count: ['{count} customer purchase order', '{count} customer purchase orders'],
    state: 'status',
    actions: {
      manage: ({ id }, reload) => openCustomerPODetail(desk.page, id, reload),
      // The row has totals but no lines, so the order is fetched before the dialog opens. If
      // `fetchOrder` throws, no dialog is opened.
      deliver: async ({ id }, reload) =>
        openPartialDeliveryModal(desk.page, await fetchOrder(desk.page, '/customer-pos', id), reload),
      invoice: async ({ id }, reload) =>
        openPartialInvoiceModal(desk.page, await fetchOrder(desk.page, '/customer-pos', id), reload),
    },
  });

/** What the business itself wrote down of their orders. */
export const salesOrderList = (desk: Desk, host: HTMLElement): Register =>
  openDeskList<Order>(desk, host, {
    path: '/sales-orders',
    read: readOrderRow,
    table: salesOrders,
    empty: {
      icon: 'edit',
      title: 'No sales orders found',
      hint: 'Click "New Sales Order" to write down what a customer has ordered.',
    },
    count: ['{count} sales order', '{count} sales orders'],
    state: 'so_status',
    actions: {
      manage: ({ id }, reload) => openSalesOrderDetail(desk.page, id, reload),
      // Passes the id alone, unlike the customer order actions, which hand over a fetched order.
      challan: ({ id }, reload) => openNewDeliveryChallanModal(desk.page, { sales_order_id: id }, reload),
    },
  });

const text = must(isIdentityText, 'Order identity or currency is unavailable');

/**
 * Turns one row of either path into the shape that both tables show. Quantities and the total stay
 * text, so no digits are lost to floating point.
 */
function readOrderRow(row: unknown) {
  const order = validators.requiredObject(row, 'GET orders', ['id']);
  const quantity = (name: string) => quantityTotal([order[name]]);
  // `order_date` is preferred and `po_date` stands in only when it is null or absent; an empty
  // string doesn't fall through. A missing customer name becomes empty text instead of the word
  // 'undefined'.
  return {
    ...readFields(order, { id: text, status: text, currency: text, order_no: text }),
    date: dayOr('The order date is unavailable')(order.order_date ?? order.po_date),
    expected: order.delivery_date,
    customer: String(order.customer_name ?? ''),
    total: String(order.total),
    ordered: quantity('total_ordered'),
    delivered: quantity('total_delivered'),
    remaining: quantity('total_remaining'),
  };
}
