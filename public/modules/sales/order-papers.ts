/*
 * Adds the closing notes and the document buttons below an order that is already shown. The tax
 * note appears only if at least one line is taxed, while the commitment note is always there. The
 * caller's `path`, `print` and `content` adapt it to either kind of order.
 */
import type { Dialog } from '../../components/page.ts';
import { inMarkup } from '../../core/phrases.ts';
import { html } from '../../core.ts';
import type { DocumentContent } from '../../services/merchant-document-actions.ts';
import { bindReviewedDocumentActions, reviewedDocumentActions } from '../../services/merchant-document-actions.ts';
import { COMMITMENT, LINES_HOLD_TAX } from '../../services/papers/commitment-document.ts';
import type { DocumentSelection } from '../../services/papers/commitment-source.ts';
import { fetchOrder, type OrderPath, type OrderRecord } from './order-record.ts';

/** What stands below every order: that nothing is invoiced by it, and its paper. */
export function addOrderPapers(
  dialog: Dialog,
  host: HTMLElement,
  { id, order_no: reference, currency, items }: OrderRecord,
  {
    path,
    print,
    content,
  }: {
    readonly path: OrderPath;
    readonly print: string;
    readonly content: (record: unknown, selection: DocumentSelection) => DocumentContent;
  },
): void {
  // The markup goes in first, because the binding below is given the host that contains it.
  host.insertAdjacentHTML(
    'beforeend',
    (items.some(({ isTaxed }) => isTaxed) ? html`<p class="muted">${inMarkup(LINES_HOLD_TAX)}</p>` : '') +
      html`<p class="muted">${inMarkup(COMMITMENT)}</p>` +
      reviewedDocumentActions(print),
  );
  bindReviewedDocumentActions(host, {
    isCurrent: dialog.active,
    // Reads the order again instead of using the record on the screen, so the paper is built from
    // the server's present answer.
    getSource: () => fetchOrder(dialog, path, id),
    getContent: (record) => content(record, { id, reference, currency }),
    getSettings: () => dialog.get('/settings'),
  });
}
