import type { Modal } from '../../core/modal.ts';
import {
  isVoided,
  moneyNow,
  openReversalReview,
  REVERSAL_REASON,
  type ReversalDraft,
  type ReversalEnds,
  reversibleAmount,
} from './document-reversal.ts';

const OWN_RECEIPTS = 'Also reverse receipts belonging wholly to this sale';

/** Takes back one posted sale with its tax and cost, and on request the money received for it alone. */
export const openSaleReversalReview = (given: ReversalDraft, ends?: ReversalEnds): Promise<Modal> =>
  openReversalReview(given, {
    ...ends,
    noun: 'sale',
    operation: 'sale.reverse',
    read: ({ source_id: id }, get) => get(`/sales/${id}`),
    isMeant: (sale, { source_reference, currency }) =>
      sale.invoice_no === source_reference && sale.currency === currency,
    form(sale, { source_id: id, date: day }) {
      const { date, total, minor } = reversibleAmount(sale, { day: 'sale_date', noun: 'sale' });
      const paid = minor(sale.paid_exact ?? sale.paid);
      if (paid < 0n) throw new Error('The actual sale amounts are unavailable.');
      const isPaid = paid > 0n;
      return {
        figures: [date, total],
        effect: [
          "Reverse this sale's revenue, tax and COGS and restore stock at its original consumed cost. The original stays visible. A replacement sale needs a separate review and confirmation.",
        ],
        reason: REVERSAL_REASON,
        consents: [
          {
            name: 'with_payments',
            label: OWN_RECEIPTS,
            refusal: isPaid
              ? 'Review the receipts separately or explicitly consent to reversing this sale with its eligible own receipts.'
              : undefined,
          },
        ],
        note: [
          isPaid
            ? 'This sale has money recorded against it. Explicitly consent to reversing its eligible own receipts, or review them separately first.'
            : 'No payment consent is selected automatically.',
          'A receipt shared with other documents or an on-account amount cannot be reversed with this sale.',
          ...(isPaid ? moneyNow(day) : []),
        ],
        request: (fields, reason) => ({
          path: `/sales/${id}/reverse`,
          body: { reason, with_payments: fields.has('with_payments'), expected_reversal_date: day },
        }),
        warning: (body) => (body.with_payments ? `${OWN_RECEIPTS}.` : 'No receipt reversal was authorized.'),
        accepts: (answer) => isVoided(answer, id),
        href: `#/sales?id=${encodeURIComponent(id)}&tab=invoices`,
      };
    },
  });
