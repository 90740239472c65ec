/*
 * Opens two forms of the same kind: one drafts a payment request, the other records money received
 * for such a request. Each reads what it needs from the server before the form opens, so a failed
 * read or a refusal leaves no half-filled form. The form is tied to a held record whose name says
 * what it is about. On sending, the request function checks the fields and builds path and body,
 * the accepts function tests the answer, and then the caller's saved function is passed on as the
 * next step.
 */
import { isDecimal } from '../../../../packages/shared/exact-text.ts';
import { anyPlace } from '../../../components/page.ts';
import { html, safeHtml } from '../../../core/markup.ts';
import { inMarkup, ownText } from '../../../core/phrases.ts';
import { WrongField } from '../../../core/wrong-field.ts';
import { refuse } from '../../../services/answers/answer-reading.ts';
import { typedNumber } from '../../../services/exact-input.ts';
import { readInvoiceSummary } from '../../../services/invoice-values.ts';
import {
  confirmPaymentRequest,
  confirmReceipt,
  type RequestOwner,
  readReceiptSources,
} from '../../../services/parties/payment-request-contract.ts';
import { heldRecord, newRequestId, openHeldForm } from '../../../services/reviews/held-form.ts';
import type { PartyPlace } from './party-page.ts';

interface NewRequest {
  /** The request is for the rest of this invoice. Empty for any other. */
  readonly invoiceId: string;
  /**
   * Handed to the form as what follows a successful save; its result isn't used here.
   */
  saved(): unknown;
}

export async function openNewRequest(
  { party, uid }: PartyPlace,
  owner: RequestOwner,
  { invoiceId, saved }: NewRequest,
): Promise<void> {
  const dialog = anyPlace().dialog();
  // An empty id skips the read and stays an empty text. The conditions below rely on that, so a
  // request without an invoice shows no invoice line and starts with an empty amount.
  const invoice =
    invoiceId && readInvoiceSummary(await dialog.get(`/invoices/${encodeURIComponent(invoiceId)}`), invoiceId);
  // The id may belong to anybody's invoice, so its party is compared with the one whose page this
  // is before the amount is offered.
  if (invoice && invoice.party_id !== uid) refuse('Invoice is unavailable for this customer');
  const about =
    invoice && html`<p class="muted">${inMarkup('For invoice')} <bdi data-no-i18n>${invoice.invoice_number}</bdi></p>`;

  // The name holds both party and invoice, so requests for two invoices of one customer are held
  // apart, and a request without an invoice has a record of its own.
  openHeldForm(dialog, heldRecord(`payment-request:${uid}:${invoiceId}`), {
    title: 'New payment request',
    fields: html`<p class="muted">${ownText(party.n)}</p>
      <p class="muted">${inMarkup('A request does not record a payment. Review the amount before sharing.')}</p>
      ${safeHtml(about)}
      <label class="f">${inMarkup('Amount')}
        <input name="amount" inputmode="decimal" autocomplete="off" required value="${invoice ? invoice.amount_due : ''}"></label>
      <label class="f">${inMarkup('Note')}<input name="note" maxlength="500"></label>`,
    texts: {
      send: 'Save draft',
      retry: 'Retry same request',
      offline: 'Connect and sign in to manage payment requests.',
      failed: 'Request was not saved:',
      unconfirmed: 'The server gave no clear answer',
    },
    request(fields) {
      // The amount stays text from the field to the body, so no floating-point number can change
      // its digits.
      const amount = typedNumber(String(fields.get('amount') ?? '')).trim();
      // The second test turns away zero: "0.00" has no digit from 1 to 9, while "0.50" has one.
      // The error names the field, so it can be shown where the mistake is.
      if (!isDecimal(amount) || !/[1-9]/.test(amount)) {
        throw new WrongField('amount', 'Enter an exact positive amount');
      }
      const note = String(fields.get('note') ?? '').trim();
      // The id is made on this side and goes out with the request, which lets accepts match the
      // answer to it. Spreading an empty invoice id adds nothing, so the field is absent and not
      // sent as empty text.
      const body = { id: newRequestId(), party_id: uid, amount, note, ...(invoiceId && { invoice_id: invoiceId }) };
      return { path: '/payment-requests', body };
    },
    // The answer has to confirm this very id for this owner, and with the status draft. Any other
    // status doesn't count as saved.
    accepts: (answer, { body }) => confirmPaymentRequest(answer, body.id, owner).status === 'draft',
    saved: () => ({ notice: 'Draft saved', after: saved }),
  });
}

interface NewReceipt {
  readonly id: string;
  readonly today: string;
  saved(): unknown;
}

/** Records the money that somebody saw arriving. Fails when nothing can be received for the request. */
export async function openReceipt(
  { party }: PartyPlace,
  owner: RequestOwner,
  { id, today, saved }: NewReceipt,
): Promise<void> {
  const dialog = anyPlace().dialog();
  const path = `/payment-requests/${encodeURIComponent(id)}`;
  // One record per payment request, fetched before the status is checked, because whether
  // something was sent earlier decides if a request that is no longer open may still go on.
  const record = heldRecord(`payment-request-receipt:${id}`);
  // Both reads are needed: the request gives the amount and currency, the sources give the
  // accounts to choose from. If either fails, the form doesn't open.
  const [answer, accounts] = await Promise.all([dialog.get(path), dialog.get('/payment-sources')]);
  const { amount, currency, status, payment_reference } = confirmPaymentRequest(answer, id, owner);
  // What was sent before may have paid it, and only the same again can tell.
  if (status !== 'open' && !record.intent) refuse('Request is not open for this customer');
  const sources = readReceiptSources(accounts);
  const choices = sources.map(
    (source) => html`<option value="${source.id}">${[source.name, source.code].filter(Boolean).join(' · ')}</option>`,
  );

  // Amount and currency are shown but can't be typed. They come from the confirmed request, and
  // the same values go into the body below.
  openHeldForm(dialog, record, {
    title: 'Record money received',
    terms: html`<p class="muted">${inMarkup('Only continue after money has reached your cash or bank. This posts a customer receipt.')}</p>
      <p><b>${ownText(party.n)}</b> · <b dir="ltr" data-no-i18n>${currency} ${amount}</b></p>`,
    fields: html`<label class="f">${inMarkup('Received into account')}
        <select name="source" data-no-i18n required>
          <option value="" data-i18n="Choose the actual account">Choose the actual account</option>
          ${safeHtml(choices.join(''))}
        </select></label>
      <label class="f">${inMarkup('Received date')}<input type="date" name="payment_date" required value="${today}"></label>
      <label class="f">${inMarkup('Bank or receipt reference')}<input name="reference" maxlength="500" autocomplete="off"></label>
      <p class="muted">${inMarkup('Request trace')}: <bdi data-no-i18n>${payment_reference}</bdi></p>
      <label class="check"><input type="checkbox" name="received"><span>${inMarkup('I confirm this money was received.')}</span></label>`,
    texts: {
      send: 'Post receipt',
      retry: 'Retry same receipt',
      offline: 'Connect and sign in to manage payment requests.',
      failed: 'Receipt was not posted:',
      unconfirmed: 'The server gave no clear answer',
    },
    request(fields) {
      const typed = (name: string) => String(fields.get(name) ?? '').trim();
      // Looked up among the sources that were offered, so an empty choice or an unknown id gives
      // undefined and is reported as a missing account.
      const source = sources.find((one) => one.id === typed('source'));
      const payment_date = typed('payment_date');
      // A checkbox that isn't ticked is absent from the form's data, so its presence alone is the
      // confirmation.
      if (!source || !payment_date || !fields.has('received')) {
        // Names the first gap in the order of the form. With an account chosen but no date it is
        // payment_date; with both given, only the tick can be missing.
        const missing = source ? (payment_date ? 'received' : 'payment_date') : 'source';
        throw new WrongField(missing, 'Choose account and date, then tick that you have received the money');
      }
      // The method follows from the chosen account and isn't asked for, so the two can't
      // contradict each other.
      const { method, id: cash_account_id } = source;
      const body = { method, cash_account_id, payment_date, reference: typed('reference'), amount, currency };
      return { path: `${path}/receive`, body };
    },
    // A receipt that waits for approval is accepted as well as a posted one: the server has taken
    // it, and the notice below tells the two apart.
    accepts: (answer) => Boolean(confirmReceipt(answer, id, owner)),
    saved: (answer) => ({
      notice:
        confirmReceipt(answer, id, owner) === 'posted'
          ? 'Receipt posted'
          : 'Receipt is waiting for approval; request remains open',
      after: saved,
    }),
  });
}
