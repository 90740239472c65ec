/*
 * Turns a payment draft and the party's open documents into the markup of the payment form. First,
 * allocationsOf checks what the draft wants settled and returns a choice with its rows. The choice
 * goes on to paymentFields, while the rows are for the line editor that the caller puts into the
 * hidden block. aheadMarkup stands apart and words the note on money paid ahead. Nothing here
 * keeps state, and sums are worked out in bigint minor units.
 */
import type { WayToPay } from '../../../packages/accounting-core/ways-to-pay.ts';
import { type Choice, recordChoice } from '../../components/choices.ts';
import { wordOptions } from '../../components/filters.ts';
import { minorMoney } from '../../components/operations/amounts.ts';
import { inMarkup, say } from '../../core/phrases.ts';
import { html, safeHtml } from '../../core.ts';
import { fieldsOf, isText, refuse } from '../../services/answers/answer-reading.ts';
import { amountMinor } from '../../services/financial-summary.ts';
import { fiscalToday } from '../../services/fiscal-date.ts';
import { accountChoice } from '../../services/ledger/account-name.ts';
import { type AllocationRow, MAX_ALLOCATIONS, type OpenDocument } from '../../services/reviews/payment-allocations.ts';
import type { ReviewDraft } from '../../services/reviews/reviewed-submission.ts';

/** What an instruction to take down a payment came to. */
export interface PaymentDraft extends ReviewDraft {
  /**
   * Party, direction and currency tie an instruction to one business and one side. The review
   * refuses an initial draft when one of the three differs from its own.
   */
  party_id: string;
  direction: string;
  currency: string;
  /** The day of the payment. */
  date: string;
  amount: string;
  reference?: string | null;
  /**
   * Null or absent is read as party_control when the draft names a party, and as no choice yet
   * when it doesn't.
   */
  accounting_treatment?: string | null;
  cash_account_id: string;
  /**
   * Each entry must match an open document by both id and kind, or the whole draft is refused.
   */
  allocations?: readonly { id: string; kind: string; amount: string }[] | null;
}

/** An account that money comes into or is paid from. */
export type Source = Choice & { readonly method: WayToPay };

/** Stands in the list of documents for several of them. */
export const SEVERAL = '@multiple';

/**
 * Stands for a line not filled in yet. It seeds the editor when the draft names no separate
 * amounts, so choosing several documents starts with one blank line.
 */
export const NO_ROW: AllocationRow = { document_id: '', amount: '' };

/**
 * Gives a pair of value and label. The line editor takes the whole pair, while paymentFields takes
 * just the label at index 1, so the order of the two matters.
 */
export const optionOf = ({ id, kind, reference, outstanding, currency }: OpenDocument) =>
  [id, `${say(kind)} · ${reference} · ${outstanding} ${currency}`] as const;

const TREATMENTS = [
  ['', 'What is it for?'],
  ['party_control', 'For what is owed'],
  ['advance', 'Paid ahead'],
] as const;

/** What the draft wants settled: one document with the whole payment, or several, each with its amount. */
export function allocationsOf(
  { allocations, amount, currency, date }: Partial<PaymentDraft>,
  documents: readonly OpenDocument[],
) {
  const wanted = allocations ?? [];
  const isOpen = ({ id, kind }: { id: string; kind: string }) =>
    documents.some((document) => document.id === id && document.kind === kind);
  // One entry that is no longer open refuses the whole draft. Dropping it silently would leave the
  // other amounts short of the payment.
  if (wanted.length > MAX_ALLOCATIONS || !wanted.every(isOpen)) {
    refuse('A reviewed document is no longer unpaid. Review it again.');
  }
  const [first, ...others] = wanted;
  // An empty choice means that the money goes on account. Null, absent and empty allocations all
  // end here.
  if (!first) return { choice: '', rows: [NO_ROW] };
  // Amounts are compared as minor units on the payment's day, not as text.
  const minor = (value: unknown) => amountMinor(value, currency, date);
  // Another amount than the payment's is shown as it was named, and refused until they agree.
  const isWhole = others.length === 0 && minor(first.amount) === minor(amount);
  // A payment of 100 with one entry of 100 chooses that document directly. With one entry of 60 it
  // falls through to SEVERAL with a single row of 60, so the difference stays visible.
  if (isWhole) return { choice: first.id, rows: [NO_ROW] };
  return { choice: SEVERAL, rows: wanted.map(({ id, amount }) => ({ document_id: id, amount })) };
}

/** Whoever has paid ahead needn't pay all of the next bill. `answer` told the open documents, with what isn't set against any. */
export function aheadMarkup(answer: unknown, documents: readonly OpenDocument[], currency: string): string {
  const minor = (amount: unknown) => amountMinor(amount, currency);
  const { paid_ahead: paidAhead } = fieldsOf(answer);
  // Where the answer has no text for the sum paid ahead, it counts as zero and the note is left
  // out.
  const ahead = isText(paidAhead) ? minor(paidAhead) : 0n;
  if (ahead <= 0n) return '';
  const open = documents.reduce((sum, { outstanding }) => sum + minor(outstanding), 0n);
  // What is owed never goes below zero. With 30 ahead and 100 open, 70 is still owed; with 100
  // ahead and 30 open, the note says 0.
  const terms = { ahead: minorMoney(ahead, currency), owed: minorMoney(open > ahead ? open - ahead : 0n, currency) };
  return html`<p class="note">${inMarkup(['{ahead} is paid ahead already. Still owed: {owed}.', terms])}</p>`;
}

/** The fields of the form, as the draft fills them. */
export function paymentFields({
  draft,
  currency,
  sources,
  documents,
  choice,
}: {
  draft: Partial<PaymentDraft>;
  currency: string;
  sources: readonly Source[];
  documents: readonly OpenDocument[];
  choice: string;
}): string {
  // A draft with a party but no treatment is for what is owed. Without a party the value stays
  // empty, and the required select makes the person choose.
  const treatment = draft.accounting_treatment ?? (draft.party_id ? 'party_control' : '');
  // Looked up in the current list, so an account id that isn't offered any more gives undefined
  // instead of being passed on as the saved choice.
  const source = sources.find(({ id }) => id === draft.cash_account_id);
  const allocations = [
    { id: SEVERAL, name: say('Several documents — exact amounts') },
    ...documents.map((document) => ({ id: document.id, name: optionOf(document)[1] })),
  ];
  // The field names are what the review reads back when it builds the request, and data-several,
  // data-lines and data-add are the hooks by which it shows and fills the block for several bills.
  // Rename them in both places.
  return html`<label class="f">${inMarkup('Treatment')}
      <select name="accounting_treatment" required>${wordOptions(TREATMENTS, treatment)}</select></label>
    <div class="fields">
      <label class="f">${inMarkup('Payment date')}
        <input type="date" name="payment_date" required value="${draft.date ?? fiscalToday()}"></label>
      <label class="f">${inMarkup(['Amount · {currency}', { currency }])}
        <input name="amount" required inputmode="decimal" autocomplete="off" data-no-voice value="${draft.amount ?? ''}"></label>
    </div>
    ${safeHtml(
      recordChoice('cash_account_id', 'Named cash / bank account', sources, {
        none: 'Choose the account…',
        isRequired: true,
        saved: { id: source?.id },
        textOf: (one) => accountChoice(one, sources),
      }),
    )}
    ${safeHtml(
      recordChoice('allocation', ['Which bills it pays · {currency}', { currency }], allocations, {
        none: 'No bill: only on their account',
        saved: { id: choice },
      }),
    )}
    <div data-several hidden>
      <div class="dialog">
        <div data-lines></div>
        <button type="button" class="btn" data-add>${inMarkup('Add a bill')}</button>
      </div>
    </div>
    <label class="f">${inMarkup('Reference (optional)')}
      <input name="reference" maxlength="120" value="${draft.reference ?? ''}"></label>`;
}
