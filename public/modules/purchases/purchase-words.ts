import { inMarkup, type Phrase, say } from '../../core/phrases.ts';
import { fmt, html } from '../../core.ts';
import { purchaseConfirmation } from '../../services/purchase-values.ts';
import type { ReviewedRequest } from '../../services/reviews/held-submission.ts';
import { type Fields, fieldsOf } from '../../services/values/answer-reading.ts';
import type { MoneySource } from '../sales/new-sale/receipts.ts';
import { isPaymentPosted, type PurchaseInstruction } from './instruction.ts';
import type { PurchaseLine } from './purchase-line.ts';

export interface PurchaseRequest extends ReviewedRequest {
  readonly lines: readonly PurchaseLine[];
  /** For whoever looks through what waits on the device. */
  readonly supplier: string;
}

/** Below a form that an instruction has filled. */
export function toldOf({ currency, stated_total, initial_payment }: PurchaseInstruction, isDirect: boolean): string {
  const total = stated_total ? `${currency} ${stated_total}` : undefined;
  const stated: Phrase = total ? ['Instruction stated {total}.', { total }] : 'Instruction stated no total.';
  const effect = initial_payment
    ? 'Review the linked supplier payment and any remainder on credit.'
    : 'This draft is a supplier credit purchase; no payment is recorded.';
  const order = 'This is a commitment; no stock, purchase or payment is recorded.';
  return html`<p class="muted">${inMarkup(stated)} ${inMarkup(isDirect ? effect : order)} ${inMarkup('Review tax, date and quoted prices before confirming.')}</p>`;
}

/** Asked before money goes out with a purchase. */
export function questionOf(
  { body, lines, supplier }: PurchaseRequest,
  sources: readonly MoneySource[],
  withholds: boolean,
) {
  const { amount, cash_account_id, settlement_mode } = fieldsOf(body.initial_payment);
  const date = String(body.purchase_date);
  const values = {
    ...{ supplier, date, count: lines.length },
    amount: fmt.money(String(amount), undefined, date),
    source: sources.find(({ id }) => id === cash_account_id)?.name ?? '',
  };
  const terms = 'Supplier: {supplier}. Date: {date}. Record {count} reviewed lines and {amount} from {source}.';
  const rest =
    settlement_mode === 'full'
      ? 'Payment must equal the final server-calculated total.'
      : 'The rest of the amount owed stays on credit.';
  const approval = 'Approval policy may hold the payment without moving cash.';
  return {
    title: 'Confirm purchase and payment',
    message: [[terms, values] as const, rest, approval, ...(withholds ? [UNWITHHELD] : [])]
      .map((one) => say(one))
      .join(' '),
    confirmText: 'Post purchase and payment',
  };
}

const UNWITHHELD =
  'No tax is withheld from this payment. To withhold it, buy on credit and pay the supplier on their own page.';

/** How a purchase waits on the device for the connection. */
export function waitingOf({ body, supplier }: PurchaseRequest, isDirect: boolean) {
  const [kind, day] = isDirect ? ['Purchase', body.purchase_date] : ['Purchase order', body.order_date];
  return {
    label: [kind, supplier, day].join(' · '),
    notice: isDirect
      ? 'Purchase saved on this device. It is posted when the connection returns.'
      : 'Purchase order saved on this device. It is sent when the connection returns.',
  };
}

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
  if (!initial_payment) {
    const text: Phrase = ['Purchase posted: {number} · {total} · {date}', values];
    return { text, link, notice: ['Bill {number} posted. Return to the supplier to view it.', { number }] as const };
  }
  const isPosted = isPaymentPosted(answer, fieldsOf(initial_payment), currency, date);
  const notice: Phrase = isPosted
    ? ['Payment posted. Supplier remainder: {amount}', { amount: money(answer.outstanding) }]
    : 'Purchase posted; payment is pending approval and cash has not moved.';
  const text: Phrase = isPosted
    ? [PAID, { ...values, remainder: money(answer.outstanding) }]
    : ['Purchase posted: {number} · {total} · {date} · Supplier payment pending approval; cash has not moved.', values];
  return { text, link, notice };
}

const PAID = 'Purchase posted: {number} · {total} · {date} · Supplier payment posted; remainder {remainder}';
