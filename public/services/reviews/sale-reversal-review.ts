import { isRecord } from '../../../packages/shared/record.ts';
import { html } from '../../core/markup.ts';
import type { Modal } from '../../core/modal.ts';
import { isDocumentId } from '../document-identity.ts';
import { amountMinor, financialDate, summaryCurrency } from '../financial-summary.ts';
import { openReviewedSubmission, REVERSAL_TEXTS, type ReviewDraft, type ReviewForm } from './reviewed-submission.ts';

/** What an instruction to take a document back came to. */
export interface ReversalDraft extends ReviewDraft {
  source_id: string;
  /** The document's number, as the instruction named it. */
  source_reference: string;
  action: string;
  /** The day of the reversal. */
  date: string;
  currency: string;
}

interface ReversibleSale {
  date: string;
  /** Exact text, as the server has it. */
  total: string;
  isPaid: boolean;
}

/** Takes back one posted sale with its tax and cost, and on request the money received for it alone. */
export async function openSaleReversalReview(given: ReversalDraft): Promise<Modal> {
  if (!isCurrentReversal(given)) throw new Error('Review the actual sale again in this business.');
  const path = `/sales/${given.source_id}`;
  return openReviewedSubmission({
    draft: given,
    kind: `sale-reversal:${given.source_id}`,
    operation: 'sale.reverse',
    forgetsWithLease: true,
    async prepare({ draft, held, get }) {
      // What is held may have gone through.
      const statuses = held ? ['posted', 'void'] : ['posted'];
      const sale = await get(path);
      if (!isSaleOf(draft, sale, statuses)) {
        throw new Error('The selected posted sale changed. Re-enter the instruction.');
      }
      const isReversed = async () => isSaleOf(draft, await get(path), ['void']);
      return saleReversal(draft, readAmounts(sale), isReversed);
    },
  });
}

/** True for a reversal that this business can make on a real day. */
export function isCurrentReversal({ source_id, action, date, currency }: ReversalDraft): boolean {
  return (
    isDocumentId(source_id) && action === 'reverse' && financialDate(date) === date && currency === summaryCurrency()
  );
}

function saleReversal(draft: ReversalDraft, sale: ReversibleSale, isReversed: () => Promise<boolean>): ReviewForm {
  const { source_id: id, source_reference: invoice, date, currency } = draft;
  const amount = `${currency} ${sale.total}`;
  return {
    title: 'Review sale reversal',
    terms: html`<p data-no-i18n>
        <bdi class="nowrap">${invoice}</bdi> · <time>${sale.date}</time> · <span class="num">${amount}</span>
      </p>
      <p>
        <span>Reversal date:</span> <time data-no-i18n>${date}</time>.
        <span>Reverse this sale's revenue, tax and COGS and restore stock at its original consumed cost. The original stays visible. A replacement sale needs a separate review and confirmation.</span>
      </p>`,
    reason: { refusal: 'Enter a written reason of up to 1,000 characters.' },
    consents: [
      {
        name: 'with_payments',
        label: 'Also reverse receipts belonging wholly to this sale',
        refusal: sale.isPaid
          ? 'Review the receipts separately or explicitly consent to reversing this sale with its eligible own receipts.'
          : undefined,
      },
    ],
    note: html`<p>
      <span>${
        sale.isPaid
          ? 'This sale has money recorded against it. Explicitly consent to reversing its eligible own receipts, or review them separately first.'
          : 'No payment consent is selected automatically.'
      }</span>
      <span>A receipt shared with other documents or an on-account amount cannot be reversed with this sale.</span>
    </p>`,
    danger: true,
    texts: {
      ...REVERSAL_TEXTS,
      unverified: 'The saved sale status is unconfirmed. Keep the original request and reconcile Pending submissions.',
    },
    key: 'sale-reversal-',
    request: (fields, reason) => ({
      path: `/sales/${id}/reverse`,
      body: { reason, with_payments: fields.has('with_payments'), expected_reversal_date: date },
    }),
    question: ({ body }) => ({
      title: 'Confirm sale reversal',
      message: `${invoice} · ${amount} · reversal date ${date}. ${body.reason}. ${
        body.with_payments
          ? 'Also reverse receipts belonging wholly to this sale.'
          : 'No receipt reversal was authorized.'
      } No replacement sale will be posted.`,
      confirmText: 'Reverse sale',
    }),
    accepts: (answer) => isRecord(answer) && answer.id === id && answer.status === 'void',
    verify: isReversed,
    saved: () => ({
      text: `Sale ${invoice} is reversed. Its original record remains visible; no replacement was posted.`,
      link: { text: 'Open original sale', href: `#/sales?id=${encodeURIComponent(id)}&tab=invoices` },
    }),
  };
}

function isSaleOf(draft: ReversalDraft, sale: unknown, statuses: readonly string[]): sale is Record<string, unknown> {
  return (
    isRecord(sale) &&
    sale.id === draft.source_id &&
    sale.invoice_no === draft.source_reference &&
    sale.currency === draft.currency &&
    statuses.includes(String(sale.status))
  );
}

function readAmounts(sale: Record<string, unknown>): ReversibleSale {
  const date = financialDate(sale.sale_date);
  const total = sale.total_exact ?? sale.total;
  const minor = (amount: unknown) => amountMinor(amount, sale.currency, date);
  const paid = minor(sale.paid_exact ?? sale.paid);
  if (!date || minor(total) <= 0n || paid < 0n) throw new Error('The actual sale amounts are unavailable.');
  return { date, total: String(total), isPaid: paid > 0n };
}
