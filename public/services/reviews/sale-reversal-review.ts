/*
 * Supplies `openReversalReview` with what is particular to a sale: how to read it, how to tell
 * that it is the one meant, and what the dialog shows, asks and sends. Nearly all of `form` turns
 * on whose money paid the sale. That decides which effects are listed, whether consent is asked,
 * and what `with_payments` says in the request.
 */
import { fmt } from '../../core/fmt.ts';
import type { Modal } from '../../core/modal.ts';
import type { Phrase } from '../../core/phrases.ts';
import { fieldsOf, isList } from '../answers/answer-reading.ts';
import { fiscalToday } from '../fiscal-date.ts';
import {
  isVoided,
  moneyNow,
  openReversalReview,
  type ReversalDraft,
  type ReversalEnds,
  readPayments,
  reversalReason,
  reversibleAmount,
} from './document-reversal.ts';

const MONEY = {
  name: 'with_payments',
  label: 'Also take back the money that was received for this sale alone',
  refusal: 'This sale was paid. Tick the box to take that money back with it.',
};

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
      // Amounts are compared as bigint minor units, and a negative paid amount stops the dialog
      // before anything is shown.
      if (paid < 0n) throw new Error('The amounts of this sale could not be loaded.');
      const isPaid = paid > 0n;
      // The money of a walk-in sale is its own. What was taken on an earlier day may have left the drawer.
      const isOwnCash =
        !sale.customer_id &&
        /^(cash)?$/i.test(String(sale.payment_method ?? '')) &&
        paid === minor(sale.total_exact ?? sale.total) &&
        day === fiscalToday();
      const own = isList(sale.own_payments) ? sale.own_payments.map(fieldsOf) : [];
      // With a customer, only payments listed as the sale's own call for the tick. Without one,
      // any paid amount does, unless it is cash that goes back by itself.
      const takesMoney = sale.customer_id ? own.length > 0 : isPaid && !isOwnCash;
      // Subtracts the sale's own payments from what was paid: 1000 paid with own payments of 600
      // leaves 400, which stays as credit.
      const isPaidOtherwise =
        Boolean(sale.customer_id) && own.reduce((rest, one) => rest - minor(one.amount), paid) > 0n;
      return {
        figures: [date, total],
        effect: [
          'The goods go back into stock, and the sale no longer counts. It stays in the list, marked as reversed.',
          ...(isOwnCash ? [['{total} goes back in cash.', { total }] as const] : []),
          ...own.map(
            ({ payment_no: number, amount }): Phrase => [
              'Payment {number} of {amount} was for this sale alone.',
              { number: String(number), amount: fmt.money(String(amount), String(sale.currency)) },
            ],
          ),
          ...(isPaidOtherwise ? ['What was paid on account stays with the customer, as credit.'] : []),
        ],
        reason: reversalReason(day),
        consents: takesMoney ? [MONEY] : [],
        note: takesMoney ? ['This sale was paid. Tick the box to take that money back with it.', ...moneyNow(day)] : [],
        // Own cash goes back without a tick, since no consent is shown for it. The payments and
        // day that the dialog was built from go along as expected values.
        request: (fields, reason) => ({
          path: `/sales/${id}/reverse`,
          body: {
            reason,
            with_payments: isOwnCash || fields.has('with_payments'),
            expected_payments: readPayments(sale),
            expected_reversal_date: day,
          },
        }),
        accepts: (answer) => isVoided(answer, id),
        href: `#/sales?id=${encodeURIComponent(id)}&tab=invoices`,
        rightly: sale.stands_alone === true && `#/sales/new?replaces=${encodeURIComponent(id)}`,
      };
    },
  });
