/*
 * Opens the forms that issue a credit note and that set one against an open sale or invoice. Both
 * build their request from the typed fields, with `amountIn` refusing what isn't a positive
 * amount, and hand it to a held form that can send the same request again if its answer is lost.
 * Spending first reads what the customer owes, because the form offers those documents and checks
 * the amount against them.
 */
import { choicesOf, recordChoice } from '../../components/choices.ts';
import type { Page } from '../../components/page.ts';
import { inMarkup, say } from '../../core/phrases.ts';
import { checked, WrongField } from '../../core/wrong-field.ts';
import { fmt, html, safeHtml } from '../../core.ts';
import { fieldsOf } from '../../services/answers/answer-reading.ts';
import { amountMinor, summaryCurrency } from '../../services/financial-summary.ts';
import { fiscalToday } from '../../services/fiscal-date.ts';
import { heldRecord, newRequestId, openHeldForm } from '../../services/reviews/held-form.ts';
import { readOpenDocuments } from '../../services/reviews/payment-allocations.ts';

const OFFLINE = 'Reconnect before saving to the book.';

/** Gives a customer a credit although nothing comes back: for a price that was too high, or work that wasn't good. */
export async function issueCreditNote(page: Page, changed: () => unknown): Promise<void> {
  const dialog = page.dialog();
  const customers = await choicesOf(dialog, 'customers');
  const currency = summaryCurrency() ?? '';
  // The record's key has no id in it, so there is one held place for new credit notes, whoever the
  // customer is.
  openHeldForm(dialog, heldRecord('credit-note'), {
    title: 'New credit note',
    terms: html`<p class="muted">${inMarkup('The customer can use it on what they owe, now or later. It lowers your sales, and leaves their tax as it was.')}</p>`,
    fields: html`${safeHtml(recordChoice('party_id', 'Customer *', customers, { none: 'Choose a customer', isRequired: true }))}
      ${safeHtml(amountField(currency))}
      <label class="f">${inMarkup('Date')}<input type="date" name="issued_at" required value="${fiscalToday()}"></label>
      <label class="f">${inMarkup('Reason')}<input name="reason" required maxlength="2000" autocomplete="off" dir="auto"></label>`,
    texts: {
      send: 'Save credit note',
      retry: 'Retry same credit note',
      offline: OFFLINE,
      unconfirmed: 'It isn’t known whether the credit note was saved.',
    },
    request(fields) {
      const text = (name: string) => String(fields.get(name) ?? '').trim();
      const [party_id, issued_at, reason] = [text('party_id'), text('issued_at'), text('reason')];
      // The amount is read by the decimals of the day of issue that was typed, which needn't be
      // today.
      const amount = amountIn(fields, currency, issued_at);
      return { path: '/credit-notes', body: { id: newRequestId(), party_id, issued_at, currency, amount, reason } };
    },
    // The id was made here with the request, so an answer about another note isn't taken for this
    // one.
    accepts: (answer, { body }) => fieldsOf(answer).id === body.id,
    saved: (answer) => ({
      notice: ['Credit note {number} saved', { number: String(fieldsOf(answer).credit_no) }],
      after: changed,
    }),
  });
}

interface OpenCredit {
  readonly id: string;
  readonly number: string;
  readonly partyId: string;
  readonly balance: string;
}

/** Sets a credit against something that its customer owes. */
export async function spendCreditNote(page: Page, note: OpenCredit, changed: () => unknown): Promise<void> {
  const { id, number, partyId, balance } = note;
  const dialog = page.dialog();
  const currency = summaryCurrency() ?? '';
  // Held for each credit by itself: an unconfirmed use of one doesn't stand in the way of using
  // another.
  const held = heldRecord(`credit-use:${id}`);
  const path = `/parties/${encodeURIComponent(partyId)}/open-documents?direction=receipt`;
  // What is held is only sent again, and may have settled it by now.
  const owed = held.intent ? [] : readOpenDocuments(await dialog.get(path), partyId, currency);
  // With a held use, `owed` is empty because it wasn't read, not because nothing is due. Without
  // the second condition the held use could never be retried from here.
  if (owed.length === 0 && !held.intent) {
    page.toast('This customer owes nothing on a sale or invoice now. The credit stays open.');
    return;
  }
  const documents = owed.map(({ id: document, reference, outstanding }) => ({
    id: document,
    name: say(['{number} · {amount} due', { number: reference, amount: fmt.money(outstanding, currency) }]),
  }));
  openHeldForm(dialog, held, {
    title: ['Use credit {number}', { number }],
    terms: html`<p>${inMarkup(['{amount} is left of it.', { amount: fmt.money(balance, currency) }])}</p>`,
    fields:
      recordChoice('document', 'Sale or invoice', documents, { none: 'Choose what it pays', isRequired: true }) +
      amountField(currency),
    texts: {
      send: 'Use credit',
      retry: 'Retry same use',
      offline: OFFLINE,
      unconfirmed: 'It isn’t known whether this was saved.',
    },
    outdated: changed,
    // Runs for a new use only to the extent that `owed` was read: the chosen document must be one
    // of those, as its kind and what is due on it come from there and not from the form.
    request(fields) {
      const document = owed.find((one) => one.id === fields.get('document'));
      if (!document) throw new WrongField('document', 'Choose what it pays');
      const amount = amountIn(fields, currency, fiscalToday());
      // Both limits are compared in minor units, not as text. With 50.00 left of the credit and
      // 30.00 due, 40.00 is refused because of the second limit, while exactly 30.00 passes.
      const most = [balance, document.outstanding].map((text) => amountMinor(text, currency));
      if (most.some((limit) => amountMinor(amount, currency) > limit)) {
        throw new WrongField('amount', 'Enter no more than is left of the credit, and than is due.');
      }
      // The path names the credit and the body's new id names this use of it, so one credit can be
      // used several times until nothing is left.
      return {
        path: `/credit-notes/${encodeURIComponent(id)}/redeem`,
        body: { id: newRequestId(), amount, kind: document.kind, document_id: document.id },
      };
    },
    // The answer is about the credit, so it is compared with the credit's id and not with the new
    // one in the body.
    accepts: (answer) => fieldsOf(answer).id === id,
    saved: () => ({ notice: ['Credit {number} used', { number }], after: changed }),
  });
}

const amountField = (currency: string) =>
  html`<label class="f">${inMarkup(['Amount ({currency})', { currency }])}
    <input name="amount" required inputmode="decimal" autocomplete="off" data-no-voice dir="ltr" placeholder="0.00"></label>`;

/**
 * Gives back the trimmed text, not the minor units, since the request carries the amount as typed.
 * Zero counts as wrong: `0.00` comes to `0n` and is refused at the amount field.
 */
function amountIn(fields: FormData, currency: string, day: string): string {
  const amount = String(fields.get('amount') ?? '').trim();
  if (checked('amount', () => amountMinor(amount, currency, day)) > 0n) return amount;
  throw new WrongField('amount', 'Enter a positive amount');
}
