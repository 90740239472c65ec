/*
 * Supplies what is particular to delivery challans, while `openDeskList` does the searching,
 * filtering and paging. Each row of the answer passes through `readChallan`, and the cells, the
 * badge and the row's buttons work on its result alone. Reversing a challan hands the list's
 * `reload` on, so that the row is read again afterwards.
 */
import { rowAction, rowActions } from '../../components/actions.ts';
import { recordTable } from '../../components/record-table.ts';
import type { Register } from '../../components/register.ts';
import { badge } from '../../core/badge.ts';
import { dateMarkup } from '../../core/date-markup.ts';
import { fmt } from '../../core.ts';
import { isIdentityText, must } from '../../services/answers/answer-reading.ts';
import { quantityTotal } from '../../services/pos-cart-values.ts';
import { validators } from '../../services/response-validators.ts';
import { reverseGoods } from '../stock-adjustments/reversal.ts';
import { openDeliveryChallanDetail } from './challan-view.ts';
import { customerOf, type Desk, openDeskList } from './desk.ts';

/**
 * The type follows the reader, so a field added to its result is known to the cells and actions at
 * once.
 */
type Challan = ReturnType<typeof readChallan>;

const table = recordTable<Challan>('Delivery Challans', [
  {
    title: 'Challan #',
    cell: ({ number }) => number,
    isCode: true,
    below: { title: 'Dispatch Date', cell: ({ date }) => dateMarkup(date) },
  },
  { title: 'Customer', cell: customerOf },
  { title: 'Ref Order', cell: ({ order }) => order || '—', isCode: true },
  {
    title: 'Vehicle / Carrier',
    // A missing vehicle is named, a missing carrier is left out: with neither the cell reads
    // `N/A`, and with only a carrier `N/A · ` and its name.
    cell: ({ vehicle, carrier }) => [vehicle || 'N/A', carrier].filter(Boolean).join(' · '),
  },
  {
    title: 'Dispatched Qty',
    cell: ({ quantity }) => quantity,
    isFigure: true,
    below: { title: 'Items', cell: ({ items }) => fmt.num(items), isFigure: true },
  },
  { title: 'Status', cell: challanBadge },
  {
    title: 'Actions',
    // Only a posted challan can be reversed; a draft or a void one offers just the view.
    cell: ({ status }) =>
      rowActions(
        rowAction('view', 'View & Print'),
        status === 'posted' ? rowAction('reverse', 'Reverse', { posts: '/delivery-challans/:id/reverse' }) : '',
      ),
  },
]);

/** Goods that left the house, and who carried them. */
export const challanList = (desk: Desk, host: HTMLElement): Register =>
  openDeskList<Challan>(desk, host, {
    path: '/delivery-challans',
    read: readChallan,
    table,
    empty: {
      icon: 'truck',
      title: 'No delivery challans issued',
      hint: 'Issue delivery challans for dispatched shipments directly from sales orders or invoices.',
    },
    count: ['{count} delivery challan', '{count} delivery challans'],
    actions: {
      // Viewing changes nothing in the list, so `reload` isn't handed on here.
      view: ({ id }) => openDeliveryChallanDetail(desk.page, id),
      reverse: ({ id, date }, reload) =>
        reverseGoods(desk.page, { id, date: String(date) }, reload, {
          path: '/delivery-challans',
          title: 'Reason for reversing this delivery challan',
          note: 'What it took out of stock is put back, and what it delivered of an order can be delivered again. The challan stays visible.',
          done: 'Delivery challan reversed',
        }),
    },
  });

/** What is posted has left. */
export function challanBadge({ status }: { readonly status: unknown }) {
  // Every state other than `void` and `draft` ends as dispatched.
  if (status === 'void') return badge('Void', 'danger');
  return status === 'draft' ? badge('Draft') : badge('Dispatched', 'ok');
}

/**
 * Guards the id and the number, because the row's actions go by the one and people find the
 * challan by the other.
 */
const identity = must(isIdentityText, 'Challan identity is unavailable');

function readChallan(row: unknown) {
  // Only these two fields are asked for by name. A missing customer, order, vehicle or carrier
  // becomes an empty text, for which the cells put `Walk-in customer`, `—` or `N/A`, or leave it
  // out.
  const challan = validators.requiredObject(row, 'GET /delivery-challans', ['id', 'challan_no']);
  return {
    id: identity(challan.id),
    number: identity(challan.challan_no),
    date: challan.dispatch_date,
    customer: String(challan.customer_name ?? ''),
    order: String(challan.so_no ?? ''),
    vehicle: String(challan.vehicle_no ?? ''),
    carrier: String(challan.carrier_name ?? ''),
    quantity: quantityTotal([challan.total_qty]),
    items: challan.item_count,
    status: challan.status,
  };
}
