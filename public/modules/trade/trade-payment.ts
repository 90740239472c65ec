/*
 * Takes a payment on one bill or invoice through a held form, from typed fields to the receipt.
 * What else is open with the party and, for a bill, the withholding terms are read before the form
 * opens. The request is then checked and built, its answer is compared with the amount paid
 * before, and the document and the payment's own record are read again. Only then is the receipt
 * shown. A payment that awaits approval skips those comparisons, as nothing has been applied yet.
 */
import type { Place } from '../../components/page.ts';
import { factList } from '../../components/record-view.ts';
import { part } from '../../core/part.ts';
import { inMarkup } from '../../core/phrases.ts';
import { checked, WrongField } from '../../core/wrong-field.ts';
import { fmt, html, safeHtml } from '../../core.ts';
import { type Fields, fieldsOf } from '../../services/answers/answer-reading.ts';
import type { TradeDocument } from '../../services/answers/trade-document-reading.ts';
import { newDocumentId } from '../../services/document-identity.ts';
import { moneyString } from '../../services/exact-input.ts';
import { amountMinor, writtenDay } from '../../services/financial-summary.ts';
import { fiscalToday } from '../../services/fiscal-date.ts';
import {
  isPaymentReceipt,
  type PaymentRequest,
  showFormalPaymentReceipt,
} from '../../services/papers/formal-payment-receipt.ts';
import { heldRecord, openHeldForm } from '../../services/reviews/held-form.ts';
import type { ReviewedRequest } from '../../services/reviews/held-submission.ts';
import { readOpenDocuments } from '../../services/reviews/payment-allocations.ts';
import { type PaymentSourceFields, paymentSourceFields } from '../../services/reviews/payment-source-fields.ts';
import {
  readWithholding,
  type WithholdingFields,
  withholdingFields,
  withholdingMarkup,
} from '../../services/reviews/withholding-fields.ts';
import { pageMoney } from '../../shared/money.ts';
import { aheadMarkup } from '../parties/party-payment-fields.ts';
import type { TradeKind } from './trade-kind.ts';

/**
 * Held as a whole, so a retry is judged by the state in which the payment was first sent.
 */
interface Payment extends ReviewedRequest {
  /** As it was before the payment. */
  readonly before: TradeDocument;
  readonly body: PaymentRequest & Readonly<Record<string, unknown>>;
}

/**
 * Pays a bill, or takes the payment of an invoice: all of it or a part, with a named account. It counts once the answer, the
 * document and the receipt that follows, the server's record of this very payment, agree. `document` was read a moment ago.
 */
export async function openTradePayment<Document extends TradeDocument>(
  place: Place,
  kind: TradeKind<Document>,
  document: Document,
  paid: () => unknown,
): Promise<void> {
  const { id, currency, date, amount_due: due } = document;
  const { texts } = kind;
  const dialog = place.dialog();
  const held = heldRecord<Payment>(kind.heldAs('payment', id));
  const path = `${kind.path}/${encodeURIComponent(id)}/payment`;
  const party = document.party_id;
  // Both are read at once, but they fail differently: without the open documents the form just
  // lacks that part, while a failed reading of the withholding terms rejects the whole call and no
  // form opens. An invoice has no such terms.
  const [ahead, terms] = await Promise.all([
    dialog
      .get(`/parties/${encodeURIComponent(party)}/open-documents`)
      .then((open) => aheadMarkup(open, readOpenDocuments(open, party, currency), currency))
      // Whoever may not see what else is open pays this document all the same.
      .catch(() => ''),
    kind.path === '/bills' ? readWithholding(dialog, party) : undefined,
  ]);
  // Shared by the steps below: ready sets the first two, which preview and request then use, and
  // verify fills the receipt that saved shows.
  let withholding: WithholdingFields | undefined;
  let source: PaymentSourceFields;
  let receipt: Fields = {};
  // Reads the amount paid under either spelling, so that answers and documents can be compared.
  // The result is in minor units at the scale of the document's date.
  const paidIn = (answer: unknown) => {
    const { amount_paid, amountPaid } = fieldsOf(answer);
    return amountMinor(amount_paid ?? amountPaid, currency, date);
  };

  openHeldForm<Payment>(dialog, held, {
    title: 'Apply Payment',
    terms: html`${safeHtml(
      factList([
        ['Document', kind.numberOf(document)],
        ['Party', kind.partyOf(document)],
        ['Amount due', fmt.money(due, currency, date)],
      ]),
    )}${safeHtml(ahead)}`,
    fields: html`<label class="f">${inMarkup(texts.paymentDay)}
        <input type="date" name="payment_date" required value="${fiscalToday()}"></label>
      <label class="f">${inMarkup(['Amount · {currency}', { currency }])}
        <input id="payAmount" name="amount" required inputmode="decimal" autocomplete="off" dir="ltr" autofocus data-no-voice></label>
      ${safeHtml(terms && withholdingMarkup(terms, fiscalToday()))}`,
    texts: {
      send: 'Apply Payment',
      retry: 'Retry same payment',
      offline: texts.offline,
      held: 'Retry keeps the original payment amount and date.',
      unconfirmed: 'It isn’t known whether this payment was saved. Look for it before you enter another',
    },
    // Must run before a request is built, which reads the source fields set here. They are given
    // the body of a held payment, if there is one.
    ready(form) {
      source = paymentSourceFields(form, dialog, held.intent?.body);
      const typed = (name: string) => part<HTMLInputElement>(form, `[name="${name}"]`).value.trim();
      // A function and not a value, so that the withholding fields can ask for the amount and day
      // as they stand at that moment.
      const entered = () => ({ gross: typed('amount'), day: typed('payment_date') });
      withholding = terms && withholdingFields(form, terms, entered);
    },
    preview() {
      withholding?.preview();
      return true;
    },
    request(fields) {
      const typed = (name: string) => String(fields.get(name) ?? '').trim();
      // The day comes first, because the amount is read by the currency's decimals on that day. An
      // error in either is tied to its own field.
      const day = checked('payment_date', () =>
        writtenDay(typed('payment_date'), 'Accounting date is unavailable', 'Accounting date is invalid'),
      );
      const amount = checked('amount', () =>
        kind.money(moneyString(typed('amount'), { currency, positive: true }), currency, day, true),
      );
      const money = pageMoney();
      // Minor units can only be compared at the same scale. With two decimals 100.00 is 10000
      // units, with none it is 100, so the limit below and the sums in accepts would be wrong if
      // the two dates differed in this.
      if (money.currencyExponent(currency, day) !== money.currencyExponent(currency, date)) {
        throw new WrongField('payment_date', OTHER_SCALE);
      }
      // Paying exactly what is due is allowed. With 100.00 due, 100.00 gives 10000 against 10000
      // and passes, while 100.01 gives 10001 and is refused. The full typed amount is compared,
      // before any withholding is split off.
      if (amountMinor(amount, currency, day) > amountMinor(due, currency, date)) {
        throw new WrongField('amount', texts.tooMuch);
      }
      // Without withholding fields, or if they give no split, the amount goes out as typed.
      const shared = withholding?.split(amount, day) ?? { amount };
      return { path, before: document, body: { id: newDocumentId(), payment_date: day, ...shared, ...source.read() } };
    },
    // The paid sum must have grown by at least this payment: 40.00 before and 25.00 now need 65.00
    // or more. The earlier sum comes from the request, because a document opened again after a
    // lost answer may already contain the payment and would then demand 90.00.
    accepts: (answer, { before, body }) =>
      Boolean(kind.paid(answer, document, body.id)) &&
      (awaitsApproval(answer) ||
        paidIn(answer) >= paidIn(before) + amountMinor(body.amount, currency, body.payment_date)),
    async verify(answer, { body }) {
      if (awaitsApproval(answer)) return true;
      // The record is asked for by the id that the request gave the payment, so another payment of
      // the same amount can't stand in for it.
      const [now, record] = await Promise.all([
        dialog.get(`${kind.path}/${encodeURIComponent(id)}`),
        dialog.get(`${path}/${encodeURIComponent(body.id)}`),
      ]);
      // Kept outside this step, since saved shows it afterwards.
      receipt = fieldsOf(record);
      // More may have been paid since the answer that was lost.
      return isPaymentReceipt(receipt, body) && paidIn(now) >= paidIn(answer);
    },
    saved(answer, { body }) {
      // No receipt is shown here: verify returned early and the receipt is still empty.
      if (awaitsApproval(answer)) return { text: 'Payment awaits approval; it has not been applied.', after: paid };
      return {
        notice: texts.paid,
        // The receipt opens first, then the caller is told; its result is handed back.
        after() {
          showFormalPaymentReceipt(receipt, body, () => place.get('/settings'));
          return paid();
        },
      };
    },
  });
}

const OTHER_SCALE = 'This currency had other decimals on that date. Choose another date.';

/**
 * Only a literal true counts; a missing field means that the payment was applied.
 */
const awaitsApproval = (answer: unknown) => fieldsOf(answer).pendingApproval === true;
