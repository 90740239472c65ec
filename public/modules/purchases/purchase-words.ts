/*
 * Puts a purchase into words at each stage: under a form that an instruction has filled, before
 * money is paid, while the request waits on the device, and after the answer has come. The
 * functions take the instruction, the request or the answer and return texts without changing
 * anything. Amounts and dates for the payment question and the final message are formatted for the
 * day of the purchase. Whether a payment is part of the purchase, and whether it has been posted,
 * decides which sentences are used.
 */
import { inMarkup, type Phrase, say } from '../../core/phrases.ts';
import { fmt, html } from '../../core.ts';
import { type Fields, fieldsOf } from '../../services/answers/answer-reading.ts';
import { purchaseConfirmation } from '../../services/purchase-values.ts';
import type { ReviewedRequest } from '../../services/reviews/held-submission.ts';
import type { MoneySource } from '../sales/new-sale/receipts.ts';
import { isPaymentPosted, type PurchaseInstruction } from './instruction.ts';
import type { PurchaseLine } from './purchase-line.ts';

/**
 * The lines travel beside the body, because the payment question needs their number and the body
 * of a bill splits them into goods and services.
 */
export interface PurchaseRequest extends ReviewedRequest {
  readonly lines: readonly PurchaseLine[];
  /** For whoever looks through what waits on the device. */
  readonly supplier: string;
}

/** Below a form that an instruction has filled. */
export function toldOf({ currency, stated_total, initial_payment }: PurchaseInstruction, isDirect: boolean): string {
  const total = stated_total ? `${currency} ${stated_total}` : undefined;
  const stated: Phrase = total ? ['You said {total}.', { total }] : 'You named no total.';
  // Used for a bill alone. For an order the sentence below is shown, whatever the instruction says
  // about a payment.
  const effect = initial_payment
    ? 'Check what is paid now and what stays owed.'
    : 'You owe this to the supplier: nothing is paid now.';
  const order = 'This is only an order: your stock and your money stay as they are.';
  return html`<p class="muted">${inMarkup(stated)} ${inMarkup(isDirect ? effect : order)} ${inMarkup('Check the prices, the tax and the date.')}</p>`;
}

/** Asked before money goes out with a purchase. */
export function questionOf(
  { body, lines, supplier }: PurchaseRequest,
  sources: readonly MoneySource[],
  withholds: boolean,
) {
  const { amount, cash_account_id, settlement_mode } = fieldsOf(body.initial_payment);
  const date = String(body.purchase_date);
  // A payment account that isn't among the given sources leaves its name empty; the question is
  // asked all the same.
  const values = {
    supplier,
    date,
    count: lines.length,
    amount: fmt.money(String(amount), undefined, date),
    source: sources.find(({ id }) => id === cash_account_id)?.name ?? '',
  };
  const terms = 'Bought from {supplier} on {date}, {count} lines. {amount} is paid from {source}.';
  // Any mode other than "full" is told as a payment that may leave a rest owing.
  const rest =
    settlement_mode === 'full' ? 'The payment has to be the whole amount.' : 'The rest stays owed to the supplier.';
  const approval = 'A manager may have to approve the payment first.';
  // Each sentence goes through `say` by itself and they are joined afterwards, so each one is a
  // phrase of its own. The warning about withholding is added at the end when the caller asks for
  // it.
  return {
    title: 'Save this purchase and its payment?',
    message: [[terms, values] as const, rest, approval, ...(withholds ? [UNWITHHELD] : [])]
      .map((one) => say(one))
      .join(' '),
    confirmText: 'Save purchase and payment',
  };
}

const UNWITHHELD =
  'No tax is withheld from this payment. To withhold it, buy on credit and pay the supplier on their own page.';

/** How a purchase waits on the device for the connection. */
export function waitingOf({ body, supplier }: PurchaseRequest, isDirect: boolean) {
  // The two kinds of request keep their day under different names: a bill has `purchase_date`, an
  // order has `order_date`.
  const [kind, day] = isDirect ? ['Purchase', body.purchase_date] : ['Purchase order', body.order_date];
  return {
    label: [kind, supplier, day].join(' · '),
    notice: isDirect
      ? 'Purchase saved on this device. It is in your books once the connection is back.'
      : 'Purchase order saved on this device. It is sent when the connection returns.',
  };
}

/**
 * Builds the message, the link and the short notice for a bill that was saved. The number comes
 * from checking the answer against the id, currency and day that were sent.
 */
export function posted(
  answer: Fields,
  { id, purchase_date, initial_payment }: PurchaseRequest['body'],
  currency: string,
) {
  const date = String(purchase_date);
  const money = (amount: unknown) => fmt.money(String(amount), currency, date);
  const number = purchaseConfirmation(answer, String(id), currency, date);
  const values = { number, total: money(answer.total), date: fmt.date(date) };
  const link = { text: 'View posted purchase', href: `#/purchases?id=${id}` };
  // Nothing was paid with it, so the answer isn't asked about a payment or about what is still
  // owed.
  if (!initial_payment) {
    const text: Phrase = ['Purchase saved: {number} · {total} · {date}', values];
    return { text, link, notice: ['Purchase {number} is saved.', { number }] as const };
  }
  // The purchase can be saved while its payment still waits for approval. Both the notice and the
  // longer text follow this one result, so they can't contradict each other, and the amount still
  // owed is named when the payment is posted.
  const isPosted = isPaymentPosted(answer, fieldsOf(initial_payment), currency, date);
  const notice: Phrase = isPosted
    ? ['Payment saved. Still owed to the supplier: {amount}', { amount: money(answer.outstanding) }]
    : 'Purchase saved. The payment waits until a manager approves it.';
  const text: Phrase = isPosted
    ? [PAID, { ...values, remainder: money(answer.outstanding) }]
    : ['Purchase saved: {number} · {total} · {date} · The payment waits until a manager approves it.', values];
  return { text, link, notice };
}

const PAID = 'Purchase saved: {number} · {total} · {date} · Payment saved, still owed {remainder}';
