import { actionButton } from '../../components/actions.ts';
import type { Page } from '../../components/page.ts';
import { recordTable } from '../../components/record-table.ts';
import { factList, openRecordView } from '../../components/record-view.ts';
import { dateMarkup } from '../../core/date-markup.ts';
import { inMarkup } from '../../core/phrases.ts';
import { fmt, html } from '../../core.ts';
import { quantityProgress, quantityTotal } from '../../services/pos-cart-values.ts';
import { validators } from '../../services/response-validators.ts';
import { dayOr, isIdentityText, must, readFields, readRows, recordOf } from '../../services/values/answer-reading.ts';
import { customerOf } from './desk.ts';
import { openPartialDeliveryModal, openPartialInvoiceModal } from './hand-offs.ts';
import { isDelivered, isEnded, orderBadge } from './order-states.ts';

/** Shows what a customer has ordered, and how much of it has been delivered and invoiced. */
export async function openCustomerPODetail(page: Page, id: string, changed: () => unknown): Promise<void> {
  const dialog = page.dialog();
  const order = readOrder(await dialog.get(`/customer-pos/${encodeURIComponent(id)}`), id);
  const { number, date, currency, status, items, ordered, delivered } = order;
  const money = (amount: string) => fmt.money(amount, currency, date);
  const lines = recordTable<(typeof items)[number]>('Ordered products', [
    { title: 'Product Description', cell: ({ name }) => name },
    { title: 'Ordered', cell: (line) => line.ordered, isFigure: true },
    { title: 'Delivered', cell: (line) => line.delivered, isFigure: true },
    { title: 'Remaining', cell: (line) => line.remaining, isFigure: true },
    { title: 'Invoiced', cell: (line) => line.invoiced, isFigure: true },
    { title: 'Unit Price', cell: ({ price }) => money(price), isFigure: true },
    { title: 'Total', cell: ({ total }) => money(total), isFigure: true },
  ]);
  /** The order is shown again once it has changed. */
  const handOver = (open: typeof openPartialDeliveryModal) => async () => {
    await open(page, id, async () => {
      await changed();
      await openCustomerPODetail(page, id, changed);
    });
    modal.close();
  };

  const modal = openRecordView(dialog, {
    title: ['Customer PO {number}', { number }],
    state: orderBadge(order),
    draw(body) {
      const progress = quantityProgress(ordered, delivered);
      body.innerHTML = factList([
        ['Date:', dateMarkup(date)],
        ['Customer / Consignee:', customerOf(order)],
        ['Delivery Date:', dateMarkup(order.deliveryDate)],
        ['Order Total:', money(order.total)],
        ['Delivery Fulfillment Progress', `${progress}% (${delivered} / ${ordered})`],
      ]);
      lines.draw(body, { rows: items });
      body.insertAdjacentHTML('beforeend', html`<p class="muted">${inMarkup(COMMITMENT)}</p>`);
    },
    buttons:
      actionButton('deliver', 'Issue Partial Delivery', { isOff: isDelivered(status) }) +
      actionButton('invoice', 'Partial Sales Invoice', { isOff: isEnded(status) }),
    actions: { deliver: handOver(openPartialDeliveryModal), invoice: handOver(openPartialInvoiceModal) },
  });
}

const COMMITMENT =
  'This is an order commitment, not an invoice or payment receipt. Delivery and invoicing are separate.';

const UNAVAILABLE = 'The selected customer purchase order is unavailable';
const text = must(isIdentityText, UNAVAILABLE);
const quantity = (value: unknown) => quantityTotal([value]);

function readOrder(answer: unknown, id: string) {
  const order = validators.itemWithChildren(answer, 'GET /customer-pos');
  if (order.id !== id) throw new Error(UNAVAILABLE);
  const items = readRows(order.items as unknown[], (row) => {
    const line = recordOf({ id: text, product_name: text }, UNAVAILABLE)(row);
    return {
      id: line.id,
      name: line.product_name,
      ordered: quantity(line.ordered_qty),
      delivered: quantity(line.delivered_qty),
      remaining: quantity(line.remaining_qty),
      invoiced: quantity(line.invoiced_qty),
      price: String(line.unit_price),
      total: String(line.line_total),
    };
  });
  return {
    ...readFields(order, { currency: text, status: text }),
    number: text(order.po_no),
    date: dayOr('Order currency and date are unavailable')(order.order_date ?? order.po_date),
    deliveryDate: order.delivery_date,
    customer: String(order.customer_name ?? ''),
    total: String(order.total),
    items,
    ordered: quantityTotal(items.map((line) => line.ordered)),
    delivered: quantityTotal(items.map((line) => line.delivered)),
  };
}
