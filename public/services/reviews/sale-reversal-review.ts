import type { Modal } from '../../core/modal.ts';
import { say } from '../../core/phrases.ts';
import { fiscalToday } from '../fiscal-date.ts';
import {
  isVoided,
  moneyNow,
  openReversalReview,
  REVERSAL_REASON,
  type ReversalDraft,
  type ReversalEnds,
  reversibleAmount,
} from './document-reversal.ts';

const OWN_RECEIPTS = 'Also take back the money that was received for this sale alone';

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
      if (paid < 0n) throw new Error('The amounts of this sale could not be loaded.');
      const isPaid = paid > 0n;
      // The money of a walk-in sale is its own. What was taken on an earlier day may have left the drawer.
      const isOwnCash =
        !sale.customer_id &&
        /^(cash)?$/i.test(String(sale.payment_method ?? '')) &&
        paid === minor(sale.total_exact ?? sale.total) &&
        day === fiscalToday();
      return {
        figures: [date, total],
        effect: [
          'The goods go back into stock, and the sale no longer counts. It stays in the list, marked as reversed.',
        ],
        reason: isOwnCash ? { ...REVERSAL_REASON, proposed: say('Entered by mistake') } : REVERSAL_REASON,
        ...(isOwnCash && {
          words: { title: 'Take this sale back?', send: 'Take it back', done: 'Sale {number} is taken back.' },
        }),
        consents: [
          {
            name: 'with_payments',
            label: isOwnCash ? ['Take the sale back and return {total} in cash', { total }] : OWN_RECEIPTS,
            isGiven: isOwnCash,
            refusal: isPaid ? 'This sale was paid. Tick the box to take that money back with it.' : undefined,
          },
        ],
        note: isOwnCash
          ? []
          : [
              ...(isPaid ? ['This sale was paid. Tick the box to take that money back with it.'] : []),
              'Money that paid other sales too can’t be taken back here. Take back that payment first.',
              ...(isPaid ? moneyNow(day) : []),
            ],
        request: (fields, reason) => ({
          path: `/sales/${id}/reverse`,
          body: { reason, with_payments: fields.has('with_payments'), expected_reversal_date: day },
        }),
        warning({ with_payments }) {
          if (!with_payments) return 'The money received for it stays as it is.';
          return isOwnCash ? ['{total} goes back in cash.', { total }] : `${OWN_RECEIPTS}.`;
        },
        accepts: (answer) => isVoided(answer, id),
        href: `#/sales?id=${encodeURIComponent(id)}&tab=invoices`,
      };
    },
  });
