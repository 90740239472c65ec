import type { Place } from '../../components/page.ts';
import { factList } from '../../components/record-view.ts';
import { fmt, html, safeHtml } from '../../core.ts';
import { confirmInvoicePosted, type InvoiceDetail } from '../../services/invoice-values.ts';
import { heldRecord, openHeldForm } from '../../services/reviews/held-form.ts';
import type { ReviewedRequest } from '../../services/reviews/held-submission.ts';
import { totalOf } from '../../services/values/trade-document-reading.ts';
import { readInvoice } from './invoice-editor.ts';
import { heldAs, needUnblocked } from './invoice-kind.ts';

interface PostingRequest extends ReviewedRequest {
  readonly invoice: InvoiceDetail;
}

/** Posts the very revision of a draft that the person sees: from then on the customer owes it. */
export function openPosting(place: Place, read: InvoiceDetail, posted: () => unknown): void {
  needUnblocked('post', read.id);
  const held = heldRecord<PostingRequest>(heldAs('post', read.id));
  const invoice = held.intent?.invoice ?? read;
  const { id, invoice_number: number, customer_name: customer, total, currency, date, revision } = invoice;
  if (!held.intent && invoice.status !== 'draft') throw new Error('Only a draft invoice can be posted');
  const dialog = place.dialog();
  openHeldForm<PostingRequest>(dialog, held, {
    title: 'Post this invoice to GL?',
    terms: html`<div class="facts">${safeHtml(
      factList([
        ['Invoice', number],
        ['Customer', customer],
        ['Total', fmt.money(total, currency, date)],
      ]),
    )}</div>`,
    texts: { send: 'Post', retry: 'Retry same posting', unconfirmed: UNCONFIRMED, unverified: UNCONFIRMED },
    // What would be posted is no longer what was reviewed.
    endsWithRefusal: true,
    request: () => ({
      path: `/invoices/${encodeURIComponent(id)}/post`,
      invoice,
      body: { expected_revision: revision },
    }),
    accepts: (answer) => Boolean(confirmInvoicePosted(answer, invoice)),
    async verify() {
      const now = await readInvoice(dialog, id);
      return now.status !== 'draft' && Boolean(now.posted_entry_id) && totalOf(now) === totalOf(invoice);
    },
    saved: () => ({ notice: 'Invoice posted', after: posted }),
  });
}

const UNCONFIRMED = 'Invoice posting is unconfirmed; review the actual invoice before retrying';
