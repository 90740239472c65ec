/*
 * Opens two forms over one payment: one sets part of its advance against a document, the other
 * releases an allocation made before. Both start from the same `SeenAdvance`, offer only what its
 * `advance` lists, and check the fields against those figures before anything is sent.
 * `openHeldForm` gets the steps as callbacks: `request` turns the fields into a path and body or
 * throws `WrongField`, `accepts` tests the answer with `confirmAdvance`, and `saved` words the
 * notice. The id that `accepts` looks for has to come from the request itself, so path and body
 * carry all that is needed to recognise the answer.
 */
import { decimalUnits } from '../../packages/shared/exact-text.ts';
import { html, safeHtml } from '../core/markup.ts';
import { inMarkup } from '../core/phrases.ts';
import { WrongField } from '../core/wrong-field.ts';
import { typedNumber } from '../services/exact-input.ts';
import { type Advance, type AdvanceOwner, confirmAdvance } from '../services/parties/advance-contract.ts';
import { type HeldRecord, newRequestId, openHeldForm } from '../services/reviews/held-form.ts';
import { pageMoney } from '../shared/money.ts';
import { type SaysReason, SHORTEST_REASON } from '../shared/written-reasons.ts';
import { anyPlace } from './page.ts';

/** What a payment has left, as the person saw it. */
interface SeenAdvance {
  readonly owner: AdvanceOwner;
  readonly advance: Advance;
  readonly record: HeldRecord;
  /** Its number and who paid. */
  readonly payment: string;
  /**
   * Takes minor units, as `available`, `outstanding` and the amounts of allocations are kept, and
   * gives the text to show.
   */
  readonly amountOf: (minor: bigint) => string;
  /** Shows it as it is by then. Somebody else may have paid the document, or nobody knows what became of the request. */
  review(): void;
}

/** Sets a part of the payment against one document. */
export function openApplication(seen: SeenAdvance, after: () => unknown): void {
  const { owner, advance, record, payment, amountOf } = seen;
  const { available, documents } = advance;
  const { paymentId, currency } = owner;
  const money = pageMoney();
  /** As much as both can take. */
  const most = (outstanding: bigint) => (outstanding < available ? outstanding : available);
  // Ids are matched together with their kind, in the same `kind:id` form as the option values
  // below. Anything else, also a missing field, finds no document.
  const chosen = (value: unknown) => documents.find(({ kind, id }) => `${kind}:${id}` === value);
  const choices = documents.map(
    ({ kind, id, reference, outstanding }) =>
      html`<option value="${kind}:${id}">${reference} · ${amountOf(outstanding)}</option>`,
  );

  openHeldForm(
    anyPlace().dialog(),
    record,
    {
      title: 'Apply existing advance',
      terms: termsMarkup(payment, 'Available', amountOf(available)),
      fields: html`<label class="f">${inMarkup('Document')}
        <select name="document" data-no-i18n required>${safeHtml(choices.join(''))}</select></label>
      <label class="f">${inMarkup('Amount to apply')}
        <input name="amount" inputmode="decimal" autocomplete="off" required></label>`,
      texts: {
        send: 'Apply advance',
        retry: 'Retry same settlement',
        failed: 'It isn’t known whether this was saved:',
        unconfirmed: UNCONFIRMED,
        offline: OFFLINE,
      },
      ready(form) {
        const [list, amount] = ['document', 'amount'].map((name) => form.elements.namedItem(name));
        if (!(list instanceof HTMLSelectElement && amount instanceof HTMLInputElement)) return;
        // Puts in the largest amount that can be applied: with 500 available and 300 outstanding,
        // that is 300. Choosing another document replaces whatever was typed.
        const suggest = () => {
          const document = chosen(list.value);
          if (document) amount.value = money.format(most(document.outstanding), currency);
        };
        list.addEventListener('change', suggest);
        // A record that already has an intent keeps its amount; a suggestion here would overwrite
        // it.
        if (!record.intent) suggest();
      },
      request(fields) {
        const document = chosen(fields.get('document'));
        const amount = typedNumber(String(fields.get('amount') ?? '')).trim();
        // The minor units serve the checks alone: "12.50" in a currency with two decimals is
        // compared as 1250n, without rounding.
        const minor = decimalUnits(amount, money.currencyExponent(currency));
        if (minor === undefined) throw new WrongField('amount', 'Enter an amount using this currency’s decimal places');
        if (minor === 0n) throw new WrongField('amount', 'Enter a positive amount');
        // The limit itself may be used up: with 500n available and 300n outstanding, 300n passes
        // and 301n is refused.
        if (!document || minor > most(document.outstanding)) {
          throw new WrongField('amount', 'Amount exceeds the available advance or document balance');
        }
        const { kind, id } = document;
        // The amount goes out as decimal text, not in minor units. The new id is what `accepts`
        // and `saved` later pass to `confirmAdvance`.
        const body = { id: newRequestId(), kind, document_id: id, amount };
        return { path: `/payments/${encodeURIComponent(paymentId)}/apply-advance`, body };
      },
      accepts: (answer, { body }) => Boolean(confirmAdvance(answer, paymentId, String(body.id))),
      saved: (answer, { body }) => ({
        notice: confirmAdvance(answer, paymentId, String(body.id)).released
          ? 'It was used for the bill, and has been taken off it since'
          : 'Advance applied; no new cash movement',
        after,
      }),
    },
    { onClose: seen.review },
  );
}

/** Takes a part of the payment off the document that it settles. */
export function openRelease({ owner, advance, record, payment, amountOf, review }: SeenAdvance): void {
  const { paymentId } = owner;
  const choices = advance.allocations.map(
    ({ id, reference, amount }) => html`<option value="${id}">${reference} · ${amountOf(amount)}</option>`,
  );
  openHeldForm(
    anyPlace().dialog(),
    record,
    {
      title: 'Take it off a bill',
      terms: termsMarkup(payment, 'Reopens the document and retains the original payment. No cash moves.'),
      fields: html`<label class="f">${inMarkup('Allocation')}
        <select name="allocation" data-no-i18n required>${safeHtml(choices.join(''))}</select></label>
      <label class="f">${inMarkup('Reason for correction')}
        <textarea name="reason" rows="3" required maxlength="1000" autofocus></textarea></label>`,
      texts: {
        send: 'Release allocation',
        retry: 'Retry same correction',
        failed: 'It isn’t known whether this was saved:',
        unconfirmed: UNCONFIRMED,
        offline: OFFLINE,
      },
      request(fields) {
        // The id is taken from the allocations that were shown, not from the field, so an unknown
        // value ends here and never gets into the path.
        const id = advance.allocations.find((one) => one.id === fields.get('allocation'))?.id;
        if (!id) throw new WrongField('allocation', 'Choose a bill');
        // Trimmed before it is measured, so that spaces don't count towards the shortest length.
        const reason = String(fields.get('reason') ?? '').trim();
        if (reason.length < SHORTEST_REASON) {
          throw new WrongField('reason', NO_REASON);
        }
        const path = `/payments/${encodeURIComponent(paymentId)}/allocations/${encodeURIComponent(id)}/release`;
        return { path, body: { id: newRequestId(), reason } };
      },
      // The body holds only the request's id and the reason, so the allocation is read back from
      // the path.
      accepts: (answer, { path }) => Boolean(confirmAdvance(answer, paymentId, releasedBy(path))),
      saved: () => ({ notice: 'Taken off the bill. No cash moved' }),
    },
    { onClose: review },
  );
}

/**
 * `satisfies` has the compiler check this wording against `SaysReason`, while the constant keeps
 * its literal type.
 */
const NO_REASON = 'Explain the correction in 8 to 1,000 characters' satisfies SaysReason;
const OFFLINE = 'Connect and sign in before changing an advance';
const UNCONFIRMED = 'The server gave no clear answer';

/**
 * Of `/payments/p1/allocations/a1/release` the last part but one is `a1`. It is decoded only after
 * the split, so an encoded slash within an id doesn't shift the parts. This relies on the path
 * ending in `/release`.
 */
const releasedBy = (path: string) => decodeURIComponent(path.split('/').at(-2) ?? '');

/**
 * Without an amount the bold part is left out, as in the release form.
 */
const termsMarkup = (payment: string, text: string, amount = '') =>
  html`<p class="muted" data-no-i18n>${payment}</p>
    <p>${inMarkup(text)} ${safeHtml(amount && html`<b dir="ltr" data-no-i18n>${amount}</b>`)}</p>`;
