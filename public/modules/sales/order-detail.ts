/*
 * Opens a customer's order as a record view with its facts, its lines, and the challans and
 * invoices linked to it. The order is fetched and read before the view opens, so a failure shows a
 * toast and no half-drawn dialog. Each action that changes the order ends in showAgain, which
 * tells the caller and opens the view anew from a fresh answer. The tables and texts further down
 * are built from the order that was read, while the raw answer is kept for its revision.
 */
import { actionButton, rowAction, rowActions } from '../../components/actions.ts';
import type { Place } from '../../components/page.ts';
import { recordTable } from '../../components/record-table.ts';
import { factList, openRecordView } from '../../components/record-view.ts';
import { dateMarkup } from '../../core/date-markup.ts';
import { inMarkup, say } from '../../core/phrases.ts';
import { fmt, html, safeHtml } from '../../core.ts';
import type { Fields } from '../../services/answers/answer-reading.ts';
import { confirmReviewedAction } from '../../services/owned-confirmation.ts';
import { customerPurchaseOrderContent } from '../../services/papers/commitment-document.ts';
import { quantityProgress } from '../../services/pos-cart-values.ts';
import { reasonOf } from '../../shared/reason-of.ts';
import { challanBadge } from './challan-list.ts';
import { openDeliveryChallanDetail } from './challan-view.ts';
import { customerOf } from './desk.ts';
import { openInvoice } from './invoice-view.ts';
import { addOrderPapers } from './order-papers.ts';
import { fetchOrder, type OrderRecord, priceCell, readOrder } from './order-record.ts';
import { isDelivered, isEnded, orderBadge, whyNotInvoiced } from './order-states.ts';
import { openPartialDeliveryModal } from './partial-delivery.ts';
import { openPartialInvoiceModal } from './partial-invoice.ts';
import { dueBadge, methodBadge } from './sale-states.ts';

/** Shows what a customer has ordered, and what was delivered and invoiced of it. */
export async function openCustomerPODetail(page: Place, id: string, changed: () => unknown): Promise<void> {
  const dialog = page.dialog();
  let given: Fields;
  let order: OrderRecord;
  try {
    given = await fetchOrder(dialog, '/customer-pos', id);
    order = readOrder(given);
    // The result is dropped on purpose: quantities it can't work with are to fail here, inside the
    // try, and not later when factsOf asks for the same progress while drawing.
    quantityProgress(order.ordered, order.delivered);
  } catch (error) {
    dialog.toast(['Failed to load customer purchase order: {reason}', { reason: reasonOf(error) }], 'error');
    return;
  }
  // Undefined means that nothing stands in the way. Otherwise the reason is shown under the facts
  // and the invoice button is off.
  const obstacle = whyNotInvoiced(order.currency);
  // Compared as text: '0' delivered offers cancelling, while '3' offers closing, since goods have
  // left by then.
  const end = order.delivered === '0' ? CANCELLING : CLOSING;
  // Cancelling needs no permission over stock, as nothing has left. Closing gives up goods that
  // are out, so it asks mayAdjustStock, which answers true where there is no list of permissions
  // to look in.
  const mayEnd = end === CANCELLING || mayAdjustStock();
  /** Somebody else may have delivered or invoiced some of it meanwhile. */
  const handOver = (open: (...given: Parameters<typeof openPartialInvoiceModal>) => unknown) => async () =>
    open(page, await fetchOrder(dialog, '/customer-pos', id), showAgain);

  // The actions use showAgain, which is made below from what this call returns. They may do so
  // only once somebody presses a button; reading it while the view is being opened would throw.
  const { closing } = openRecordView(dialog, {
    title: ['Customer PO {number}', { number: order.order_no }],
    state: orderBadge(order),
    draw(body) {
      // This replaces the whole content of the body, so it has to come before the tables and
      // headings that are added after it.
      body.innerHTML = factsOf(order) + (obstacle ? html`<p class="muted">${inMarkup(obstacle)}</p>` : '');
      linesOf(order).draw(body, { rows: order.items });
      if (order.challans.length > 0) {
        addHeading(body, 'Linked Delivery Challans ({count})', order.challans.length);
        challans.draw(body, { rows: order.challans });
      }
      if (order.invoices.length > 0) {
        addHeading(body, 'Linked Sales Invoices ({count})', order.invoices.length);
        invoicesOf(order).draw(body, { rows: order.invoices });
      }
      // Such sales are offered only while the order is still open and to those who may adjust
      // stock, because settling them changes which goods count as delivered but not invoiced.
      if (order.apart.length > 0 && !isEnded(order.status) && mayAdjustStock()) {
        addHeading(body, 'Was the delivery billed by another sale? ({count})', order.apart.length);
        body.insertAdjacentHTML('beforeend', html`<p class="muted">${inMarkup(ABOUT_APART)}</p>`);
        salesApart(order).draw(body, { rows: order.apart });
      }
      addOrderPapers(dialog, body, order, {
        path: '/customer-pos',
        print: 'Print customer purchase order',
        content: customerPurchaseOrderContent,
      });
    },
    buttons:
      actionButton('deliver', 'Issue Partial Delivery', {
        isOff: isDelivered(order.status),
        posts: '/customer-pos/:id/deliver',
      }) +
      actionButton('invoice', 'Partial Sales Invoice', {
        isOff: isEnded(order.status) || obstacle !== undefined,
        posts: '/customer-pos/:id/invoice',
      }) +
      (isEnded(order.status) || !mayEnd ? '' : actionButton('end', end.label, { posts: '/customer-pos/:id/status' })),
    actions: {
      async end() {
        const isSure = await confirmReviewedAction(dialog.active, {
          title: `${say(end.label)}?`,
          message: say(end.effect),
          confirmText: say(end.label),
          danger: true,
        });
        if (!isSure) return;
        const path = `/customer-pos/${encodeURIComponent(id)}/status`;
        // The revision is the one read when this view was opened, not a newer one, so the server
        // can tell whether the order has changed since the person looked at it.
        await dialog.put(path, { status: end.status, expected_revision: given.revision });
        await showAgain();
      },
      async billed(sale) {
        // The number and the goods only fill the question. The request itself goes by the id of
        // the row, so the empty defaults never reach the server.
        const { number = '', goods = '' } = order.apart.find((one) => one.id === sale) ?? {};
        const isSure = await confirmReviewedAction(dialog.active, {
          title: say('Billed by this sale?'),
          message: say([BILLED, { number, goods }]),
          confirmText: say('Yes, it billed them'),
        });
        if (!isSure) return;
        await dialog.post(`/customer-pos/${encodeURIComponent(id)}/billed`, { sale_id: sale });
        // Reached only when the request went through. If it is refused, the await throws and the
        // view is not loaded again.
        await showAgain();
      },
      deliver: handOver(openPartialDeliveryModal),
      invoice: handOver(openPartialInvoiceModal),
      'view-challan': (challan) => openDeliveryChallanDetail(page, challan),
      'view-invoice': (invoice) => openInvoice(page, invoice, { changed }),
    },
  });
  /** The order is shown again once it has changed. */
  const showAgain = closing(async () => {
    // The caller refreshes first, and the order is opened after that. The new call fetches again,
    // so the revision, the buttons and the choice between cancelling and closing all follow the
    // new state.
    await changed();
    await openCustomerPODetail(page, id, changed);
  });
}

/** Goods that left and were never invoiced are given up with the order. */
const mayAdjustStock = () =>
  globalThis.ZarlenBusinessAccess?.snapshot()?.permissions?.includes('inventory.adjust') ?? true;

const ABOUT_APART =
  'These sales to the same customer have goods that were delivered with this order and are not invoiced yet. Until they are, nobody else can buy them and no count expects them.';
/**
 * Filled in by the billed action with the number of the sale and its goods.
 */
const BILLED =
  '{number} was the bill for {goods} of this order. Nothing more is charged for them, and the rest of the order stays open.';

/** An order can't be changed: a wrong one is cancelled and written down anew. */
const CANCELLING = {
  status: 'Cancelled',
  label: 'Cancel order',
  effect: 'Nothing of it is delivered or invoiced any more. A new order can be written down in its place.',
};
/**
 * Has the same keys as CANCELLING, because the end action uses either without knowing which: the
 * status goes to the server, the label to the button and the question, the effect into its
 * message.
 */
const CLOSING = {
  status: 'Closed',
  label: 'Close order',
  effect:
    'Nothing more of it is delivered or invoiced. Do this only if what was delivered is invoiced already, here or by a sale of its own.',
};

function factsOf(order: OrderRecord): string {
  const { date, currency, expected, warehouse, salesperson, address, phone, total, ordered, delivered } = order;
  // Serves both the words and the bar: a progress of 25 reads as 25% and fills a quarter, since
  // the bar's maximum is 100.
  const progress = quantityProgress(ordered, delivered);
  // Address and telephone leave no row behind when they are empty, while a missing delivery date,
  // warehouse or salesperson keeps its row with a substitute text.
  const facts = factList([
    ['Date:', dateMarkup(date)],
    ['Currency:', currency],
    ['Customer / Consignee:', customerOf(order)],
    ...(address ? [['Address:', address] as const] : []),
    ...(phone ? [['Tel:', phone] as const] : []),
    ['Delivery Date:', expected ? dateMarkup(expected) : inMarkup('N/A')],
    ['Dispatch Warehouse:', warehouse || inMarkup('Main')],
    ['Salesperson:', salesperson || inMarkup('N/A')],
    ['Order Total:', safeHtml(html`<b class="num">${fmt.money(total, currency, date)}</b>`)],
  ]);
  return html`${safeHtml(facts)}
    <label class="f">${inMarkup('Delivery Fulfillment Progress')}
      <span>${inMarkup(['{percent}% ({delivered} / {ordered} units)', { percent: progress, delivered, ordered }])}</span>
      <progress max="100" value="${progress}"></progress></label>`;
}

/**
 * Appends without parsing the body again, so tables drawn earlier keep their elements and
 * listeners. The text needs a {count} for the number to appear.
 */
function addHeading(body: HTMLElement, text: string, count: number): void {
  body.insertAdjacentHTML('beforeend', html`<h3>${inMarkup([text, { count }])}</h3>`);
}

/**
 * Made for each order, because the amounts need its currency and date; the table of challans needs
 * neither and is built once.
 */
const linesOf = (order: OrderRecord) =>
  recordTable<OrderRecord['items'][number]>('Ordered products', [
    { title: 'Product Description', cell: ({ name }) => name },
    { title: 'Ordered', cell: (line) => line.ordered, isFigure: true },
    {
      title: 'Delivered',
      cell: (line) => line.delivered,
      isFigure: true,
      below: { title: 'Remaining', cell: (line) => line.remaining, isFigure: true },
    },
    { title: 'Invoiced', cell: (line) => line.invoiced, isFigure: true },
    {
      title: 'Total',
      cell: ({ total }) => fmt.money(total, order.currency, order.date),
      isFigure: true,
      below: { title: 'Unit Price', cell: (line) => priceCell(line, order), isFigure: true },
    },
  ]);

const challans = recordTable<OrderRecord['challans'][number]>('Linked delivery challans', [
  { title: 'Challan #', cell: ({ number }) => number, isCode: true },
  { title: 'Dispatch Date', cell: ({ date }) => dateMarkup(date) },
  { title: 'Vehicle / Carrier', cell: ({ vehicle, carrier }) => `${vehicle || 'N/A'} (${carrier || 'Self'})` },
  { title: 'Status', cell: challanBadge },
  { title: 'Actions', isCode: true, cell: () => rowActions(rowAction('view-challan', 'View Challan')) },
]);

/**
 * Shared by the sales billed apart and the linked invoices. Its cells ask for no more than a
 * number and a date, so rows of both types fit.
 */
const INVOICE_COLUMN = {
  title: 'Invoice #',
  cell: ({ number }: { readonly number: string }) => number,
  isCode: true,
  below: { title: 'Date', cell: ({ date }: { readonly date: unknown }) => dateMarkup(date) },
};

const salesApart = ({ currency }: OrderRecord) =>
  recordTable<OrderRecord['apart'][number]>('Sales without the order', [
    INVOICE_COLUMN,
    { title: 'Delivered goods', cell: ({ goods }) => goods },
    { title: 'Total', cell: ({ total }) => fmt.money(total, currency), isFigure: true },
    {
      title: 'Actions',
      isCode: true,
      // The names have to match the keys under actions in openCustomerPODetail, which receive the
      // id of the row.
      cell: () =>
        rowActions(
          rowAction('view-invoice', 'View Invoice'),
          rowAction('billed', 'It billed them', { posts: '/customer-pos/:id/billed' }),
        ),
    },
  ]);

/**
 * The rows are shown in the currency of the order, which is also handed to the badge together with
 * what is due.
 */
const invoicesOf = ({ currency }: OrderRecord) =>
  recordTable<OrderRecord['invoices'][number]>('Linked sales invoices', [
    INVOICE_COLUMN,
    { title: 'Method', cell: methodBadge },
    { title: 'Total', cell: ({ total }) => fmt.money(total, currency), isFigure: true },
    { title: 'Status', cell: ({ due }) => dueBadge({ due, currency }) },
    { title: 'Actions', isCode: true, cell: () => rowActions(rowAction('view-invoice', 'View Invoice')) },
  ]);
