/*
 * Opens a form that books a bank charge or interest on one bank account. The wording comes from a
 * table keyed by the type of entry, and the same key is sent to the server as the type of the
 * transaction. The typed fields are checked and turned into a request, and the answer must match
 * that request before the entry counts as posted.
 */
import type { Place } from '../../components/page.ts';
import { inMarkup } from '../../core/phrases.ts';
import { checked, WrongField } from '../../core/wrong-field.ts';
import { html, safeHtml } from '../../core.ts';
import { fieldsOf } from '../../services/answers/answer-reading.ts';
import { type BankAccount, bankAmount } from '../../services/bank-account-contract.ts';
import { newDocumentId } from '../../services/document-identity.ts';
import { isPositiveDecimal, typedNumber } from '../../services/exact-input.ts';
import { summaryCurrency } from '../../services/financial-summary.ts';
import { fiscalToday } from '../../services/fiscal-date.ts';
import { heldRecord, openHeldForm } from '../../services/reviews/held-form.ts';

/**
 * The keys double as the `type` sent in the request, so renaming one changes what the server
 * receives.
 */
const KINDS = {
  charge: {
    title: '+ Add Bank Charge / Service Fee',
    example: '15.00',
    memo: 'Monthly Bank Service Fee',
    send: 'Log Bank Charge',
    refusal: 'Enter valid fee amount',
    notice: 'Bank charge recorded',
  },
  interest: {
    title: '+ Add Interest Income',
    example: '25.50',
    memo: 'Bank Account Interest Earned',
    send: 'Log Interest',
    refusal: 'Enter valid interest amount',
    notice: 'Interest logged',
  },
} as const;

/** Posts what only the bank's statement shows so far. */
export function openBankEntry(
  page: Place,
  bank: BankAccount,
  type: keyof typeof KINDS,
  day: string,
  saved: () => unknown,
): void {
  const { title, example, memo, send, refusal, notice } = KINDS[type];
  // Checked before the form opens, so an account in another currency gets a warning and no form.
  if (bank.currency !== summaryCurrency()) {
    page.toast('Only an account in the business currency takes bank fees and interest here.', 'warn');
    return;
  }
  // Of each account one may be open, and it stays that of its account.
  openHeldForm(page.dialog(), heldRecord(`bank-${type}:${bank.id}`), {
    title,
    terms: html`<p data-no-i18n>${bank.name} · ${bank.currency}</p>`,
    fields: html`<div class="grid2">
        <label class="f">${inMarkup('Amount *')}<input name="amount" required inputmode="decimal" autocomplete="off" dir="ltr" placeholder="${example}" data-no-voice></label>
        <label class="f">${inMarkup('Date')}<input type="date" name="date" required value="${day || fiscalToday()}"></label>
      </div>
      ${safeHtml(html`<label class="f">${inMarkup('Description / Memo')}<input name="memo" maxlength="2000" dir="auto" value="${memo}"></label>`)}`,
    texts: {
      send,
      retry: 'Retry same movement',
      offline: 'Reconnect before saving to the book.',
      unconfirmed: 'It isn’t known whether this was saved',
    },
    // A wrong amount throws before a body exists. Text is trimmed first, so an amount of spaces
    // counts as empty.
    request(typed) {
      const text = (name: string) => String(typed.get(name) ?? '').trim();
      const date = text('date');
      const size = typedNumber(text('amount'));
      if (!isPositiveDecimal(size)) throw new WrongField('amount', refusal);
      const amount = checked('amount', () => bankAmount(size, bank.currency, date, true));
      // Each call makes a new id, and `accepts` looks for that same id in the answer.
      const body = { id: newDocumentId(), type, bank_account_id: bank.id, amount, date, memo: text('memo') };
      return { path: '/cashbook/transaction', body };
    },
    // Amounts are compared strictly, so 15.0 would not pass for 15.00 as text.
    accepts(answer, { body }) {
      const posted = fieldsOf(answer);
      return posted.id === body.id && posted.type === type && posted.amount === body.amount;
    },
    saved: () => ({ notice, after: saved }),
  });
}
