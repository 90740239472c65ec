/*
 * Loads one sales order and shows it in a dialog, where its status can be changed and a delivery
 * challan started. The raw answer is read into a typed order, which feeds the facts, the product
 * table, the totals and the papers. The raw fields live on as the last known state, because each
 * status change has to send the revision they carry. After a change, or a failed one, the status
 * field and the challan button are set again from that state.
 */
import { actionButton } from '../../components/actions.ts';
import { wordOptions } from '../../components/filters.ts';
import type { Page } from '../../components/page.ts';
import { recordTable } from '../../components/record-table.ts';
import { factList, openRecordView } from '../../components/record-view.ts';
import { badge } from '../../core/badge.ts';
import { dateMarkup } from '../../core/date-markup.ts';
import { onChosen } from '../../core/on-chosen.ts';
import { part } from '../../core/part.ts';
import { focusIfLost } from '../../core/persons-place.ts';
import { inMarkup } from '../../core/phrases.ts';
import { fmt, html, safeHtml } from '../../core.ts';
import { type Fields, fieldsOf } from '../../services/answers/answer-reading.ts';
import { salesOrderContent } from '../../services/papers/commitment-document.ts';
import { ORDER_WORDS } from '../../shared/order-states.ts';
import { reasonOf } from '../../shared/reason-of.ts';
import { customerOf } from './desk.ts';
import { openNewDeliveryChallanModal } from './new-challan.ts';
import { addOrderPapers } from './order-papers.ts';
import { fetchOrder, type OrderRecord, priceCell, readOrder } from './order-record.ts';
import { isEnded } from './order-states.ts';

/** Shows a sales order, whose state the person sets. */
export async function openSalesOrderDetail(page: Page, id: string, changed: () => unknown): Promise<void> {
  const dialog = page.dialog();
  // Kept beside `order` because the status change further down starts from these raw fields and
  // their revision.
  let given: Fields;
  let order: OrderRecord;
  try {
    given = await fetchOrder(dialog, '/sales-orders', id);
    order = readOrder(given);
  } catch (error) {
    // Nothing has been drawn yet, so a failed load ends here with a message and no record view is
    // opened.
    dialog.toast(['Failed to load order: {reason}', { reason: reasonOf(error) }], 'error');
    return;
  }
  const { currency, date, expected, notes, status } = order;
  const money = (amount: string) => fmt.money(amount, currency, date);
  const lines = recordTable<OrderRecord['items'][number]>('Ordered products', [
    { title: 'Item', cell: ({ name }) => name },
    { title: 'Ordered Qty', cell: (line) => line.ordered, isFigure: true },
    { title: 'Delivered', cell: (line) => badge(line.delivered, line.remaining === '0' ? 'ok' : 'warn') },
    { title: 'Price', cell: (line) => priceCell(line, order), isFigure: true },
    { title: 'Total', cell: ({ total }) => money(total), isFigure: true },
  ]);
  // Takes the status as an argument because it can change while the view is open. The quantities
  // are those of the order as it was loaded: 10 delivered of 10 ordered keeps the challan button
  // off whatever the status.
  const mayNotLeave = (now: string) => isEnded(now) || order.delivered === order.ordered;
  // One item with `isTaxed` is enough to leave out the Tax row; the other three rows stay.
  const totals = [
    ['Subtotal', order.subtotal],
    ['Discount', order.discount],
    ...(order.items.some(({ isTaxed }) => isTaxed) ? [] : [['Tax', order.tax] as const]),
    ['Total', order.total],
  ] as const;

  const { el, closing } = openRecordView(dialog, {
    title: ['Sales Order {number}', { number: order.order_no }],
    draw(body) {
      const facts = factList([
        ['Customer:', customerOf(order)],
        ['Order Date:', dateMarkup(date)],
        ...(expected ? [['Expected:', dateMarkup(expected)] as const] : []),
        ...(notes ? [['Notes:', notes] as const] : []),
      ]);
      // Setting innerHTML replaces whatever the body holds, so this has to come before the table,
      // the totals and the papers are put in.
      body.innerHTML = html`${safeHtml(facts)}
        <label class="f">${inMarkup('Status')}
          <select name="status" data-no-draft>${wordOptions(ORDER_WORDS.sales_order, status)}</select></label>`;
      lines.draw(body, { rows: order.items });
      const rows = totals.map(
        ([label, amount]) =>
          html`<p class="totals__row ${label === 'Total' ? 'totals__row--total' : ''}">${inMarkup(label)} <b class="num">${money(amount)}</b></p>`,
      );
      body.insertAdjacentHTML('beforeend', html`<div>${safeHtml(rows.join(''))}</div>`);
      addOrderPapers(dialog, body, order, {
        path: '/sales-orders',
        print: 'Print sales order',
        content: salesOrderContent,
      });
    },
    buttons: actionButton('challan', 'Issue Delivery Challan', {
      isOff: mayNotLeave(status),
      posts: '/sales-orders/:id/deliver',
    }),
    actions: {
      challan: () => openNewDeliveryChallanModal(page, { sales_order_id: id }, closing(changed)),
    },
  });

  // The last known fields of the order. Each successful change replaces them, so the next one
  // sends the new revision and not the one from opening.
  let saved = given;
  const choice = part<HTMLSelectElement>(el, '[name="status"]');
  // Puts the select back to the known status, which also undoes a choice that failed to save, and
  // works out again whether a challan may be issued.
  const showStatus = () => {
    choice.value = String(saved.status);
    part<HTMLButtonElement>(el, '[data-act="challan"]').disabled = mayNotLeave(String(saved.status));
  };
  // Compared with false on purpose: where the access object is absent the result is undefined, and
  // the select stays usable.
  choice.disabled = globalThis.ZarlenBusinessAccess?.may('PUT', '/sales-orders/:id/status') === false;
  onChosen(choice, async () => {
    // Stays off until the request ends, so that a second choice can't go out with the same
    // revision.
    choice.disabled = true;
    try {
      const answer = await dialog.put(`/sales-orders/${encodeURIComponent(id)}/status`, {
        status: choice.value,
        expected_revision: saved.revision,
      });
      saved = fieldsOf(answer);
      dialog.toast('Sales order status updated');
      await changed();
    } catch (error) {
      dialog.toast(reasonOf(error), 'error');
      // Somebody else may have changed it, or only the answer was lost.
      saved = await fetchOrder(dialog, '/sales-orders', id).catch(() => saved);
    } finally {
      // A dialog that is no longer active isn't redrawn. The select is enabled before the focus is
      // given back, since a disabled control can't take it.
      if (dialog.active()) showStatus();
      choice.disabled = false;
      focusIfLost(choice);
    }
  });
}
