/*
 * Lists purchase orders with their progress and opens receiving, viewing or cancelling from a row.
 * `read` fetches a page, `readRow` checks and shapes each row, and `table` draws it and chooses
 * its buttons. Receiving and viewing go through `current`, which fetches the order afresh;
 * cancelling needs only the id. Each dialog is given the register's reload, so the list can follow
 * a change.
 */
import { moreRowActions, rowAction, rowActions } from '../../components/actions.ts';
import type { Filters } from '../../components/filters.ts';
import type { Page } from '../../components/page.ts';
import { recordTable } from '../../components/record-table.ts';
import { openRegister, type Register } from '../../components/register.ts';
import { dateMarkup } from '../../core/date-markup.ts';
import { inMarkup } from '../../core/phrases.ts';
import { fmt, html, safeHtml } from '../../core.ts';
import {
  dayOr,
  fieldsOf,
  isCurrencyCode,
  isIdentityText,
  must,
  readFields,
} from '../../services/answers/answer-reading.ts';
import { heldIntent } from '../../services/live-sale-review.ts';
import { quantityProgress, quantityTotal } from '../../services/pos-cart-values.ts';
import { pagedList } from '../../services/response-validators.ts';
import { signedIn } from '../../shared/owner-snapshot.ts';
import { cancelPOModal } from './cancel-order.ts';
import { failureOf, PAGE_SIZE } from './list.ts';
import { fetchOrder, isReceivable } from './order-record.ts';
import { stateBadge } from './order-states.ts';
import { viewPOModal } from './order-view.ts';
import { receiptKind, receivePOModal } from './receive-order.ts';

type Order = ReturnType<typeof readRow>;

/** What was ordered from suppliers, and how much of it has come. */
export function orderList(page: Page, host: HTMLElement, filters: () => Filters): Register {
  const orders: Register = openRegister(page, host, {
    async read(number) {
      // `all` is also the value of the first status choice in the filter bar, so a list without a
      // chosen status asks the same either way.
      const { q = '', status = 'all' } = filters();
      const asked = new URLSearchParams({ q, status, page: String(number), pageSize: PAGE_SIZE });
      return pagedList(await page.get(`/purchase-orders?${asked}`), 'GET /purchase-orders', readRow);
    },
    draw: table.draw,
    empty: () => ({
      icon: 'truck',
      title: 'No purchase orders found',
      hint: 'Create your first purchase order to get started',
    }),
    failure: failureOf('truck', 'Purchase orders unavailable'),
    actions: {
      // `orders.reload` is looked up when an action runs, by which time the register has been
      // assigned.
      receive: async (row) => receivePOModal(page, await current(row), orders.reload),
      view: async (row) => viewPOModal(page, await current(row), orders.reload),
      cancel: ({ id }) => cancelPOModal(page, id, orders.reload),
    },
  });

  /** The very order that the row shows. */
  async function current({ id, order_no }: Order) {
    const order = await fetchOrder(page.dialog(), id);
    // The row may be old; if the order under this id doesn't bear the number shown, nothing is
    // opened.
    if (order.order_no !== order_no) throw new Error('The selected purchase order is unavailable');
    return order;
  }

  return orders;
}

const table = recordTable<Order>('Purchase Orders', [
  {
    title: 'Order #',
    cell: ({ order_no: number }) => number,
    isCode: true,
    below: { title: 'Order Date', cell: ({ date }) => dateMarkup(date) },
  },
  { title: 'Supplier', cell: ({ supplier }) => supplier },
  {
    title: 'Come so far',
    cell({ ordered, received }) {
      // An order of 10 units with 4 received reads `4 / 10 units · 40%`, and the bar is filled to
      // 40 of 100.
      const percent = quantityProgress(ordered, received);
      return safeHtml(
        html`${inMarkup(['{received} / {ordered} units · {percent}%', { received, ordered, percent }])}
          <progress max="100" value="${percent}" aria-hidden="true"></progress>`,
      );
    },
  },
  {
    title: 'Ordered Amount',
    cell: ({ amount, currency, date }) => fmt.money(amount, currency, date),
    isFigure: true,
  },
  { title: 'Status', cell: stateBadge },
  {
    title: 'Actions',
    isCode: true,
    cell(order) {
      // A receipt can be held for this order and the person signed in; the button then offers the
      // same one again.
      const isHeld = heldIntent(window, receiptKind(order.id), signedIn()) !== null;
      const receive = rowAction('receive', isHeld ? 'Retry same receipt' : 'Receive', {
        posts: '/purchase-orders/:id/receive',
      });
      const cancel = rowAction('cancel', 'Cancel order', { posts: '/purchase-orders/:id/cancel' });
      const view = rowAction('view', 'View', { hint: 'View Details' });
      // An order that can't be received any more still keeps the receive button while a receipt is
      // held, or that receipt could not be retried from here. Otherwise only View is left;
      // cancelling is offered on receivable orders alone.
      if (!isReceivable(order)) return rowActions(isHeld ? receive : '', view);
      return rowActions(receive, moreRowActions(view, cancel));
    },
  },
]);

const UNNAMED = 'Purchase order identity or currency is unavailable';
const text = must(isIdentityText, UNNAMED);

function readRow(row: unknown) {
  const order = fieldsOf(row);
  // Id, number, status, currency and date are required, while a missing supplier becomes empty
  // text. The amount stays text instead of becoming a Number, which could lose digits.
  return {
    ...readFields(order, { id: text, order_no: text, status: text, currency: must(isCurrencyCode, UNNAMED) }),
    date: dayOr(UNNAMED)(order.order_date),
    supplier: String(order.supplier_name ?? ''),
    ordered: quantityTotal([order.total_ordered]),
    received: quantityTotal([order.total_received]),
    amount: String(order.committed_amount_exact),
  };
}
