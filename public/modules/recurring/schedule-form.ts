/*
 * Opens the dialog for a new repeating entry and sends it as one request. The accounts, the
 * currency and a kept draft are gathered first; openHeldForm then gets the fields, together with
 * the callbacks that build the request, ask about past runs and check the answer. The held record
 * is read apart from the dialog, so an entry that was already sent can be met again when the form
 * is opened.
 */
import { SystemAccount } from '../../../packages/accounting-core/chart.ts';
import { type Choice, choicesOf, recordChoice, usualSource } from '../../components/choices.ts';
import { wordOptions } from '../../components/filters.ts';
import type { Place } from '../../components/page.ts';
import { inMarkup, say } from '../../core/phrases.ts';
import { checked, WrongField } from '../../core/wrong-field.ts';
import { html, safeHtml } from '../../core.ts';
import { fieldsOf, sameId } from '../../services/answers/answer-reading.ts';
import { newDocumentId } from '../../services/document-identity.ts';
import { moneyString } from '../../services/exact-input.ts';
import { summaryCurrency } from '../../services/financial-summary.ts';
import { fiscalToday } from '../../services/fiscal-date.ts';
import { accountName } from '../../services/ledger/account-name.ts';
import { heldRecord, openHeldForm } from '../../services/reviews/held-form.ts';
import { keepForm } from '../../services/reviews/kept-form.ts';
import { pastRunsQuestion } from '../../services/reviews/past-runs.ts';
import { ENTRY_FREQUENCIES } from '../../shared/recurrence.ts';
import { partyKindOf } from '../journal/entry-lines.ts';

/** Writes down an entry that comes again. It is posted when its day comes; one that is due already, with the next reading. */
export async function newSchedule(place: Place, saved: () => unknown): Promise<void> {
  const dialog = place.dialog();
  // What one customer owes, or the stock is worth, isn't the same every month.
  const accounts = (await choicesOf(dialog, 'accounts')).filter(
    ({ role }) => !partyKindOf(role) && role !== SystemAccount.Inventory,
  );
  const currency = summaryCurrency() ?? '';
  const textOf = ({ code, name, type }: (typeof accounts)[number]) =>
    `${code} - ${accountName({ c: String(code), n: String(name) })} (${say(String(type))})`;
  // Nothing is passed as saved for the debit account, so it starts unchosen. The credit account
  // starts with the usual bank source if there is one.
  const account = (name: string, label: string, saved?: Choice) =>
    recordChoice(name, label, accounts, {
      none: 'Choose an account',
      isRequired: true,
      textOf,
      saved: { id: saved?.id },
    });
  // Read before the draft, which has to know whether the entry was already sent: an intent that
  // isn't null says so. The form has no lines of its own, hence the empty list.
  const held = heldRecord('recurring-entry');
  const draft = await keepForm('trade:recurring', { isSent: held.intent !== null, lines: () => [] });
  // Checked after the last await, since the person may have closed the dialog while the accounts
  // and the draft were being read.
  dialog.assertActive();
  openHeldForm(dialog, held, {
    title: 'New Recurring Schedule',
    draft,
    fields: html`<label class="f">${inMarkup('Schedule Title *')}<input name="title" required maxlength="200" dir="auto"
        autocomplete="off" placeholder="${say('e.g. Monthly Office Rent, Cloud Hosting')}"></label>
      <div class="grid2">
        <label class="f">${inMarkup('Frequency *')}<select name="frequency">${wordOptions(ENTRY_FREQUENCIES, 'Monthly')}</select></label>
        <label class="f">${inMarkup(['Amount ({currency}) *', { currency }])}<input name="amount" required inputmode="decimal"
          autocomplete="off" placeholder="0.00"></label>
        ${safeHtml(account('debit_account_id', 'Debit Account (Expense / Asset) *'))}
        ${safeHtml(account('credit_account_id', 'Credit Account (Payment / Liability) *', usualSource(accounts, 'bank')))}
        <label class="f">${inMarkup('First / Next Run Date *')}<input type="date" name="next_run_date" required value="${fiscalToday()}"></label>
        <label class="f">${inMarkup('Notes / Memo')}<input name="memo" maxlength="2000" dir="auto" autocomplete="off"
          placeholder="${say('Optional reference notes...')}"></label>
      </div>`,
    texts: {
      send: 'Save Recurring Schedule',
      retry: 'Retry same schedule',
      offline: 'Reconnect before saving this schedule.',
      failed: 'Failed to save recurring schedule:',
      unconfirmed: 'It isn’t known whether this was saved. Tap Retry; don’t enter it again.',
    },
    request(fields) {
      const text = (name: string) => String(fields.get(name) ?? '');
      const [debit_account_id, credit_account_id] = [text('debit_account_id'), text('credit_account_id')];
      // Debiting and crediting one account would cancel out: 500 in and 500 out leave it as it
      // was. The check comes before the amount is read, so with both wrong the account is named
      // first.
      if (debit_account_id === credit_account_id) {
        throw new WrongField('credit_account_id', 'Choose two different accounts.');
      }
      // The id is made on this side, which lets accepts match the answer to this very entry. The
      // currency sent is the one in the label of the amount, and the amount is checked against it.
      return {
        path: '/recurring',
        body: {
          id: newDocumentId(),
          title: text('title').trim(),
          frequency: text('frequency'),
          amount: checked('amount', () => moneyString(text('amount'), { currency, positive: true })),
          currency,
          debit_account_id,
          credit_account_id,
          next_run_date: text('next_run_date'),
          memo: text('memo').trim(),
        },
      };
    },
    // A first day in the past means runs that are due already. Monthly from 10 January, entered on
    // 15 March, has three of them: 10 January, 10 February and 10 March.
    question: ({ body }) => pastRunsQuestion(String(body.next_run_date), String(body.frequency)),
    accepts: (answer, { body }) => sameId(fieldsOf(answer).id, body.id),
    saved: () => ({ notice: 'Recurring schedule created successfully!', after: saved }),
  });
}
