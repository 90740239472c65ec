/*
 * Records adjustments of a party's money: a debt written off, credit refunded, or either of them
 * reversed. Each opens a held form, which keeps a request whose answer was lost so that the same
 * one can be sent again. moneyActionModal reads the choices, builds the fields, turns them into a
 * request and compares the answer with it before success is reported. A refund from an instruction
 * takes the same road with a filled form, a transport tied to its review, an extra question and a
 * stricter check of the answer.
 */
import { wayOrCash } from '../../../packages/accounting-core/ways-to-pay.ts';
import { isRecord } from '../../../packages/shared/record.ts';
import { isUuid } from '../../../packages/shared/uuid.ts';
import { type Choice, choicesOf, recordChoice, usualSource } from '../../components/choices.ts';
import { anyPlace, fromServer, type Place } from '../../components/page.ts';
import { inMarkup, say } from '../../core/phrases.ts';
import { checked, WrongField } from '../../core/wrong-field.ts';
import { fmt, html, safeHtml } from '../../core.ts';
import { type Fields, fieldsOf, isIdentityText, refuse } from '../../services/answers/answer-reading.ts';
import { commandReviewTransport } from '../../services/api.ts';
import type { CommandDraft } from '../../services/command-draft-handoff.ts';
import { amountMinor, financialDate, summaryCurrency } from '../../services/financial-summary.ts';
import { fiscalToday } from '../../services/fiscal-date.ts';
import { accountChoice } from '../../services/ledger/account-name.ts';
import type { PartyKind } from '../../services/party-contract.ts';
import { heldRecord, newRequestId, openHeldForm } from '../../services/reviews/held-form.ts';
import type { ReviewedRequest } from '../../services/reviews/held-submission.ts';
import { type OpenDocument, readOpenDocuments } from '../../services/reviews/payment-allocations.ts';
import type { Transport } from '../../shared/http-client.ts';
import { fullReason, REASON_TOO_SHORT, SHORTEST_REASON } from '../../shared/written-reasons.ts';
import { operationOf, partyPath, readProfile } from './party-kind.ts';

/**
 * The act picks the fields, the path and the name of the number; for a refund the kind decides
 * whether money is paid out or received. With an instruction, the question and the check of the
 * answer are those of a refund, so it must not be combined with a write-off.
 */
export interface Adjustment {
  readonly act: 'writeoff' | 'refund';
  readonly kind: PartyKind;
  readonly party: Readonly<Record<'id' | 'name', string>>;
  /** The reviewed instruction to refund a customer. */
  readonly instruction?: CommandDraft | undefined;
}

interface AdjustmentRequest extends ReviewedRequest {
  /** By which it is sent again: under another review it would be another request. */
  readonly calls: Transport | undefined;
}

/** Gives up what a customer will not pay, or pays out what somebody has in credit. */
export async function moneyActionModal(
  place: Place,
  { act, kind, party, instruction }: Adjustment,
  changed: () => unknown,
): Promise<void> {
  const isRefund = act === 'refund';
  // The key separates acts and parties, so an unfinished write-off for one customer doesn't hold
  // up another. A refund by instruction has a key apart from one typed by hand for the same party.
  const held = heldRecord<AdjustmentRequest>(`${instruction ? 'command-refund' : act}:${party.id}`);
  // Tests `intent` and not `intent.calls`, because a request first sent without a review holds
  // undefined there. Falling through would send the old request under the present review.
  const calls = held.intent
    ? held.intent.calls
    : instruction && commandReviewTransport(instruction.command_review_id, operationOf(instruction));
  const dialog = place.dialog(calls);
  const currency = summaryCurrency() ?? '';
  // What is held is only sent again, and may have settled it by now.
  const owed = isRefund || held.intent ? [] : await readOwed(dialog, party.id, currency);
  const sources = isRefund && !held.intent ? await choicesOf(dialog, 'sources') : [];
  // Makes the field name from the kind of the document: were the kind “sale”, the result would be
  // sale_id with the id. For the choice “all”, or for none, no document is found and undefined
  // comes back, which adds nothing when it is spread into the terms.
  const documentOf = (id: string) => {
    const document = owed.find((one) => one.id === id);
    return document && { [`${document.kind}_id`]: id };
  };
  // The method follows from the chosen account, so the two can't contradict each other. An account
  // whose method is “cash” gives cash; another one, or one that isn't found, gives bank.
  const sourceOf = (cash_account_id: string) => ({
    method: sources.find(({ id }) => id === cash_account_id)?.method === 'cash' ? 'cash' : 'bank',
    cash_account_id,
  });
  // Used twice below: the answer must have this field, and the notice shows it.
  const numberField = isRefund ? 'refund_no' : 'write_off_no';

  openHeldForm<AdjustmentRequest>(dialog, held, {
    title: isRefund ? (kind === 'customers' ? 'Refund credit' : 'Record refund received') : 'Write off a debt',
    terms: html`<p class="muted">${inMarkup(isRefund ? ONLY_CREDIT : CHARGED)}</p>`,
    fields: isRefund
      ? refundFields(kind, sources, fieldsOf(instruction))
      : documentField(owed) + commonFields(currency) + dateField('Date', fiscalToday()) + ALLOWANCE,
    texts: {
      send: isRefund ? 'Record refund' : 'Write off',
      retry: 'Try again',
      offline: 'Connect to record this adjustment.',
      unconfirmed: instruction
        ? 'It isn’t known whether the refund was saved. Save the same refund again.'
        : 'The adjustment was not confirmed',
    },
    // Checks the date, then the amount, then the reason, and stops at the first that is wrong,
    // naming its field. The date has to come first because the amount is read for that date.
    request(fields) {
      const typed = (name: string) => String(fields.get(name) ?? '').trim();
      // When financialDate finds no day, `refuse` throws inside `checked`, which ties the message
      // to the date field.
      const date = checked('date', () => financialDate(typed('date')) ?? refuse('Choose the date'));
      const amount = typed('amount');
      // Compared in minor units as a bigint. In a currency with two decimals “0.01” is 1n and
      // passes, while “0.00” is 0n and is turned away, as is a negative amount.
      if (checked('amount', () => amountMinor(amount, currency, date)) <= 0n) {
        throw new WrongField('amount', 'Enter a positive amount');
      }
      const reason = typed('reason');
      // The input has a minlength as well, but here the length is taken after trimming, so blanks
      // don't fill it up.
      if (reason.length < SHORTEST_REASON) throw new WrongField('reason', REASON_TOO_SHORT);
      // A refund adds account, method and reference, with an empty reference sent as null. A
      // write-off adds the document and the allowance mark. A checkbox left unticked is absent
      // from the form data, so `has` is the whole test.
      const terms = isRefund
        ? { ...sourceOf(typed('cash_account_id')), reference: typed('reference') || null }
        : {
            ...documentOf(typed('document')),
            ...(fields.has('against_allowance') && { against_allowance: true }),
          };
      // The id is made together with the request and is expected back in `accepts`. A retry sends
      // the held body with this same id, which lets the server tell a repeat from a second
      // payment.
      return {
        path: partyPath(kind, party.id, isRefund ? '/refund' : '/write-off'),
        calls,
        body: { id: newRequestId(), amount, reason, date, ...terms },
      };
    },
    ...(instruction && {
      // The words follow the method in the body, which comes from the chosen account. The person
      // so confirms how the money will really go out, even if the instruction named another way.
      question: ({ body }: AdjustmentRequest) => ({
        title: 'Confirm customer refund',
        message: [
          REFUND_QUESTION[wayOrCash(body.method)],
          { amount: `${currency} ${body.amount}`, name: party.name },
        ] as const,
        confirmText: 'Confirm refund',
      }),
    }),
    // A reply alone is no proof of saving. It must carry the id that was sent and the currency in
    // which the form was opened; otherwise the result is false and the adjustment counts as
    // unconfirmed.
    accepts(answer, { body }) {
      if (!isRecord(answer) || answer.id !== body.id || answer.currency !== currency) return false;
      // Compares sums, not spellings: with two decimals “5” and “5.00” are both 500n.
      const isExact = amountMinor(answer.amount, currency) === amountMinor(body.amount, currency);
      return isExact && isIdentityText(answer[numberField]) && (!instruction || isRefundOf(answer, body, party.id));
    },
    saved: (answer) => ({
      notice: [
        isRefund ? 'Refund recorded: {number}' : 'Written off: {number}',
        { number: String(fieldsOf(answer)[numberField]) },
      ],
      after: changed,
    }),
  });
}

/** What a line of the statement says of the adjustment from which it came. */
export interface AdjustmentLine {
  /**
   * Chooses the path of the reversal: “refund” goes to /refunds and “write_off” to /write-offs.
   */
  readonly source_type: 'refund' | 'write_off';
  /**
   * The id of the adjustment itself, not of the statement line. It is in the path and in the key
   * of the held form, and the answer must name it.
   */
  readonly source_id: string;
  readonly reference: string;
  /**
   * Handed to the form as the day of what is taken back.
   */
  readonly date: string;
}

/** Takes a refund or a write-off back: what it had settled is open again. */
export function reverseAdjustment(place: Place, line: AdjustmentLine, changed: () => unknown): void {
  // The number is for the title and the notice alone; the request finds the adjustment by its id.
  const { source_type: type, source_id: id, reference: number, date } = line;
  openHeldForm(place.dialog(), heldRecord(`reversal:${id}`), {
    title: ['Reverse {number}', { number }],
    terms: html`<p class="muted">${inMarkup('The journal keeps the original and its reversal.')}</p>`,
    reason: fullReason(),
    danger: true,
    takesBack: { day: date },
    texts: {
      send: 'Post reversal',
      retry: 'Retry same reversal',
      offline: 'Connect to record this adjustment.',
      unconfirmed: 'The adjustment was not confirmed',
    },
    // Two ids go out: the path names the adjustment to undo, the body names the reversal. A retry
    // keeps both and so remains the same reversal.
    request: (_, reason) => ({
      path: `/${type === 'refund' ? 'refunds' : 'write-offs'}/${encodeURIComponent(id)}/reverse`,
      body: { id: newRequestId(), reason },
    }),
    // The id expected here is that of the adjustment, not the new one from the body, and the
    // status has to be “void”.
    accepts: (answer) => isRecord(answer) && answer.id === id && answer.status === 'void',
    saved: () => ({ notice: ['{number} is reversed.', { number }], after: changed }),
  });
}

/** Opens the refund that an instruction came to, over whatever page is shown. */
export async function openCustomerRefundCommandDraft(instruction: CommandDraft): Promise<void> {
  const unavailable = 'This customer or currency isn’t there any more.';
  const place = anyPlace(fromServer());
  const id = String(instruction.party_id);
  // Both checks come before any request. The form reads amounts in the currency of the business,
  // so an amount reviewed in another one would change its worth. A missing party has become the
  // text “undefined” above, which is no UUID and is refused too.
  if (instruction.currency !== summaryCurrency() || !isUuid(id)) refuse(unavailable);
  // Supplies the name for the question from the server instead of from the instruction.
  const party = await readProfile(place, 'customers', id);
  await moneyActionModal(place, { act: 'refund', kind: 'customers', party, instruction }, () =>
    location.assign(`#/customers?id=${encodeURIComponent(id)}`),
  );
}

const CHARGED =
  "The amount is charged to Bad and Doubtful Debts (or taken from the allowance) and leaves the customer's balance. It can be reversed.";
const ONLY_CREDIT = 'Only money the party has in credit can be refunded.';
const REFUND_QUESTION = {
  cash: 'Refund {amount} to {name} in cash?',
  bank: 'Refund {amount} to {name} by bank?',
};

/** All on which something is due in the currency of the business, however old they are. */
async function readOwed({ get }: Place, id: string, currency: string): Promise<OpenDocument[]> {
  // Goes through the `get` of the dialog that was passed in, so a write-off reads and sends by the
  // same place.
  const answer = await get(`/parties/${encodeURIComponent(id)}/open-documents?direction=receipt`);
  return readOpenDocuments(answer, id, currency);
}

function documentField(owed: readonly OpenDocument[]): string {
  const label = 'Sale or invoice';
  // With nothing open the choice isn't required, so a write-off can go out without naming a
  // document.
  if (owed.length === 0) return recordChoice('document', label, [], { none: 'None: a balance no sale explains' });
  const documents = owed.map(({ id, reference, outstanding, currency }) => ({
    id,
    name: say(['{number} · {amount} due', { number: reference, amount: fmt.money(outstanding, currency) }]),
  }));
  // No document has this id, so documentOf finds none and the request leaves the document out, as
  // it does with an empty list. The difference is that the person had to pick it.
  const all = { id: 'all', name: say('None of them alone: the oldest debts first') };
  return recordChoice('document', label, [...documents, all], { none: 'Choose what is given up', isRequired: true });
}

/**
 * The amount is a text field with a decimal keypad, not a number field, so it reaches amountMinor
 * just as it was typed.
 */
const commonFields = (currency: string, amount = ''): string =>
  html`<label class="f">${inMarkup(['Amount ({currency})', { currency }])}
      <input name="amount" required inputmode="decimal" autocomplete="off" data-no-voice dir="ltr" placeholder="0.00" value="${amount}"></label>
    <label class="f">${inMarkup('Reason')}
      <input name="reason" required minlength="${SHORTEST_REASON}" maxlength="1000" autocomplete="off" dir="auto" placeholder="Why, in a few words"></label>`;

const dateField = (label: string, day: string) =>
  html`<label class="f">${inMarkup(label)}<input type="date" name="date" required value="${day}"></label>`;

const ALLOWANCE = html`<label class="check"><input type="checkbox" name="against_allowance">${inMarkup('Take it from the allowance for doubtful debts')}</label>`;

/** The money may go out of any till or bank account that is kept in the currency of the business. */
function refundFields(kind: PartyKind, sources: readonly Choice[], instruction: Fields): string {
  // What the instruction leaves out falls back: the amount and the reference to empty text, the
  // date to the fiscal today.
  const { amount, payment_method: method, date, reference } = instruction;
  const currency = summaryCurrency() ?? '';
  // Other currencies are left out because the amount is read, sent and checked in the one of the
  // business.
  const open = sources.filter((source) => source.currency === currency);
  // The method of the instruction merely decides which account is picked at first. The person may
  // choose another, and the request follows that choice.
  return html`${safeHtml(
    recordChoice('cash_account_id', kind === 'customers' ? 'Paid from' : 'Received into', open, {
      none: 'Choose the account…',
      isRequired: true,
      saved: { id: usualSource(open, wayOrCash(method))?.id },
      textOf: (one) => accountChoice(one, open),
    }),
  )}
    ${safeHtml(commonFields(currency, String(amount ?? '')))}
    ${safeHtml(dateField('Refund date', String(date ?? fiscalToday())))}
    <label class="f">${inMarkup('Reference')}<input name="reference" maxlength="100" dir="auto" value="${reference ?? ''}"></label>`;
}

/**
 * Compares with the body that was sent, not with the instruction, since the day or the account may
 * have been changed in the form. The party comes separately because it is in the path and not in
 * the body. Without the status “posted” and the id of a journal entry the refund isn't confirmed.
 */
const isRefundOf = (answer: Fields, { date, method }: Fields, partyId: string): boolean =>
  answer.party_id === partyId &&
  answer.date === date &&
  answer.method === method &&
  answer.status === 'posted' &&
  isUuid(answer.journal_entry_id);
