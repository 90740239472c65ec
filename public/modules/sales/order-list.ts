import { rowAction, rowActions } from '../../components/actions.ts';
import { recordTable } from '../../components/record-table.ts';
import { openRegister, type Register, unavailable } from '../../components/register.ts';
import { dateMarkup } from '../../core/date-markup.ts';
import { fmt } from '../../core.ts';
import { quantityTotal } from '../../services/pos-cart-values.ts';
import { pagedList, validators } from '../../services/response-validators.ts';
import { dayOr, isIdentityText, must, readFields } from '../../services/values/answer-reading.ts';
import { customerOf, type Desk, PAGE_SIZE } from './desk.ts';
import { openPartialDeliveryModal, openPartialInvoiceModal } from './hand-offs.ts';
import { openCustomerPODetail } from './order-detail.ts';
import { isDelivered, isEnded, orderBadge } from './order-states.ts';

type CustomerOrder = ReturnType<typeof readOrder>;

const table = recordTable<CustomerOrder>('Customer Purchase Orders (PO)', [
  { title: 'CPO #', cell: ({ number }) => number, isCode: true },
  { title: 'PO Date', cell: ({ date }) => dateMarkup(date) },
  { title: 'Delivery Date', cell: ({ deliveryDate }) => dateMarkup(deliveryDate) },
  { title: 'Customer', cell: customerOf },
  { title: 'Ordered', cell: ({ ordered }) => ordered, isFigure: true, isExtra: true },
  { title: 'Delivered', cell: ({ delivered }) => delivered, isFigure: true, isExtra: true },
  { title: 'Remaining', cell: ({ remaining }) => remaining, isFigure: true, isExtra: true },
  { title: 'Total Amount', cell: ({ total, currency, date }) => fmt.money(total, currency, date), isFigure: true },
  { title: 'Status', cell: orderBadge },
  {
    title: 'Actions',
    cell: ({ status }) =>
      rowActions(
        rowAction('manage', 'Manage'),
        rowAction('deliver', 'Deliver', { hint: 'Issue Partial Delivery Challan', isOff: isDelivered(status) }),
        rowAction('invoice', 'Invoice', { hint: 'Generate Sales Invoice', isOff: isEnded(status) }),
      ),
  },
]);

/** What customers have committed to buy. */
export function orderList({ page, filters, tellCount }: Desk, host: HTMLElement): Register {
  const orders: Register = openRegister(page, host, {
    async read(number) {
      const { q = '', status = '' } = filters();
      const asked = new URLSearchParams({ q, status, page: String(number), pageSize: PAGE_SIZE });
      return pagedList(await page.get(`/customer-pos?${asked}`), 'GET /customer-pos', readOrder);
    },
    draw: table.draw,
    empty: () => ({
      icon: 'edit',
      title: 'No Customer Purchase Orders found',
      hint: 'Click "New Customer PO" to record customer purchase commitments.',
    }),
    failure: unavailable('receipt', 'Sales data unavailable'),
    about: (list) => tellCount(list, '{count} customer purchase order', '{count} customer purchase orders'),
    actions: {
      manage: ({ id }) => openCustomerPODetail(page, id, orders.reload),
      deliver: ({ id }) => openPartialDeliveryModal(page, id, orders.reload),
      invoice: ({ id }) => openPartialInvoiceModal(page, id, orders.reload),
    },
  });
  return orders;
}

const text = must(isIdentityText, 'Order identity or currency is unavailable');

function readOrder(row: unknown) {
  const order = validators.requiredObject(row, 'GET /customer-pos', ['id']);
  const quantity = (name: string) => quantityTotal([order[name]]);
  return {
    ...readFields(order, { id: text, status: text, currency: text }),
    number: text(order.po_no),
    date: dayOr('The order date is unavailable')(order.order_date ?? order.po_date),
    deliveryDate: order.delivery_date,
    customer: String(order.customer_name ?? ''),
    total: String(order.total),
    ordered: quantity('total_ordered'),
    delivered: quantity('total_delivered'),
    remaining: quantity('total_remaining'),
  };
}
