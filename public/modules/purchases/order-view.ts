/*
 * Opens a dialog on one order with its lines, its delivery notes and the ways to go on from it.
 * The fields handed in are read once through `readOrder`, and the badge, the tables and the
 * buttons come from that one reading. Receiving and printing fetch the order anew by its id, since
 * the one on show may have aged. A delivery note opens in its own view by its id.
 */
import { actionButton, rowAction, rowActions } from '../../components/actions.ts';
import type { Page } from '../../components/page.ts';
import { recordTable } from '../../components/record-table.ts';
import { factList, openRecordView } from '../../components/record-view.ts';
import { badge } from '../../core/badge.ts';
import { dateMarkup } from '../../core/date-markup.ts';
import { inMarkup } from '../../core/phrases.ts';
import { fmt, html, safeHtml } from '../../core.ts';
import type { Fields } from '../../services/answers/answer-reading.ts';
import { bindReviewedDocumentActions, reviewedDocumentActions } from '../../services/merchant-document-actions.ts';
import { purchaseOrderContent, RECEIPT_DECIDES } from '../../services/papers/commitment-document.ts';
import { saleLineTotal } from '../../services/pos-cart-values.ts';
import { noteNumber } from './delivery-list.ts';
import { viewDNModal } from './delivery-view.ts';
import { fetchOrder, isReceivable, type OrderedLine, type OrderRecord, readOrder } from './order-record.ts';
import { stateBadge } from './order-states.ts';
import { receivePOModal } from './receive-order.ts';

/** Shows an order with what has come of it. */
export function viewPOModal(page: Page, given: Fields, changed: () => unknown): void {
  // Reading comes before `page.dialog()`, so an order that cannot be read throws before a dialog
  // is asked for.
  const order = readOrder(given);
  const { id, order_no: reference, currency, date, supplier, committed, items, notes } = order;
  const dialog = page.dialog();
  // One currency and one date serve the ordered amount, the unit costs and the line totals, so
  // that they are written alike.
  const money = (amount: string) => fmt.money(amount, currency, date);
  const lines = recordTable<OrderedLine>('Ordered Line Items', [
    { title: 'Product', cell: ({ name }) => name },
    { title: 'Ordered Qty', cell: ({ ordered }) => ordered, isFigure: true },
    { title: 'Received Qty', cell: (line) => line.received, isFigure: true },
    { title: 'Remaining Qty', cell: ({ remaining }) => badge(remaining, remaining === '0' ? 'plain' : 'warn') },
    { title: 'Unit Cost', cell: ({ price }) => money(price), isFigure: true },
    {
      title: 'Gross Ordered Price',
      // Worked out from the ordered quantity, not from what has come: 10 ordered at 2.50 with 4
      // received is still 25.00.
      cell: ({ price, ordered }) => money(saleLineTotal(price, ordered, currency, date)),
      isFigure: true,
    },
  ]);

  const { el, closing } = openRecordView(dialog, {
    title: ['Purchase Order {number}', { number: reference }],
    state: stateBadge(order),
    draw(body) {
      const facts = factList([
        ['Supplier:', supplier || '—'],
        ['Order Date', dateMarkup(date)],
        ['Ordered Amount', money(committed)],
      ]);
      // Setting `innerHTML` replaces the whole body, so it has to come before the tables;
      // `beforeend` further down adds to the end and leaves the elements already there in place.
      body.innerHTML = html`${safeHtml(facts)}<h3>${inMarkup('Ordered Line Items')}</h3>`;
      lines.draw(body, { rows: items });
      if (notes.length > 0) {
        body.insertAdjacentHTML(
          'beforeend',
          html`<h3>${inMarkup(['Issued Delivery Notes ({count})', { count: notes.length }])}</h3>`,
        );
        deliveries.draw(body, { rows: notes });
      }
      body.insertAdjacentHTML(
        'beforeend',
        html`<p class="muted">${inMarkup(RECEIPT_DECIDES)}</p>` + reviewedDocumentActions('Print purchase order'),
      );
    },
    buttons: isReceivable(order)
      ? actionButton('receive', 'Receive Goods / Partial Shipment', {
          isMain: true,
          posts: '/purchase-orders/:id/receive',
        })
      : '',
    actions: {
      note: (noteId) => viewDNModal(dialog, noteId),
      // Somebody else may have taken some of it in meanwhile.
      receive: async () => receivePOModal(page, await fetchOrder(dialog, id), closing(changed)),
    },
  });
  bindReviewedDocumentActions(el, {
    isCurrent: dialog.active,
    // The paper is made from a fresh fetch, while `id`, `reference` and `currency` stay those of
    // the order that was opened.
    getSource: () => fetchOrder(dialog, id),
    getContent: (record) => purchaseOrderContent(record, { id, reference, currency }),
    getSettings: () => dialog.get('/settings'),
  });
}

/**
 * Can stand below its use, because `draw` runs after the module has loaded.
 */
const deliveries = recordTable<OrderRecord['notes'][number]>('Delivery Notes', [
  { title: 'DN #', cell: noteNumber, isCode: true },
  { title: 'Date', cell: ({ date }) => dateMarkup(date) },
  { title: 'Carrier', cell: ({ carrier }) => carrier || '—' },
  { title: 'Tracking #', cell: ({ tracking }) => tracking || '—' },
  { title: 'Actions', cell: () => rowActions(rowAction('note', 'View Delivery Note')) },
]);
