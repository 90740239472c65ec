/*
 * Opens the reviewed forms for two changes of a rental agreement: moving it to another state, and
 * billing one of its charges. stepsOf gives the steps that the present state allows, and
 * changeCustody carries out one of them; billCharge works on a single charge and sends no state.
 * Both send the version of the agreement they were given and hand saved on to the form.
 */
import { majorText, minorMoney } from '../../components/operations/amounts.ts';
import { billFields } from '../../components/operations/bill-fields.ts';
import { readServiceTax } from '../../components/operations/due-tax.ts';
import { operationField, reviewedOperationForm } from '../../components/operations/operation-form.ts';
import type { Page } from '../../components/page.ts';
import { ONWARD } from '../../core/onward.ts';
import { part } from '../../core/part.ts';
import { inMarkup, ownText, say } from '../../core/phrases.ts';
import { fmt, html } from '../../core.ts';
import { fiscalToday } from '../../services/fiscal-date.ts';
import { type Agreement, type Charge, daysMarkup, daysText, stateWord } from './rows.ts';

/** A change of an agreement that is shown. */
export interface AgreementChange {
  readonly page: Page;
  readonly agreement: Agreement;
  /** Shows it anew. */
  saved(): unknown;
}

interface Step {
  readonly status: 'checked_out' | 'returned' | 'closed' | 'cancelled';
  readonly label: string;
  /** The asset changes hands on a day. */
  readonly isHandOver?: true;
}

const CHECK_OUT: Step = { status: 'checked_out', label: 'Record rental check-out', isHandOver: true };
const RETURN: Step = { status: 'returned', label: 'Record rental return', isHandOver: true };
const CLOSE: Step = { status: 'closed', label: 'Close rental agreement' };
const CANCEL: Step = { status: 'cancelled', label: 'Cancel rental agreement' };

/**
 * The moves offered in each state. While the asset is out it can only be returned; cancelling is
 * offered before the check-out and after the return. A state without an entry, such as closed or
 * cancelled, gets an empty list from stepsOf.
 */
const STEPS: Readonly<Record<string, readonly Step[]>> = {
  reserved: [CHECK_OUT, CANCEL],
  checked_out: [RETURN],
  returned: [CLOSE, CANCEL],
};

export const stepsOf = ({ status }: Agreement): readonly Step[] => STEPS[status] ?? [];

export function changeCustody({ page, agreement, saved }: AgreementChange, step: Step): Promise<void> {
  // The version belongs to the agreement as it was shown. It goes back as expected_version, which
  // lets the server notice a change made since.
  const { id, version, title } = agreement;
  const { status, label, isHandOver } = step;
  const isEnd = status === 'cancelled';
  return reviewedOperationForm(page.dialog(), {
    title: 'Change rental custody',
    key: `rental-${status}:${id}`,
    path: `/contracts/${id}/status`,
    terms: html`<p>${ownText(title)}${ONWARD}${inMarkup(stateWord(status))}</p>`,
    ...(isHandOver && {
      fields: operationField(
        'Actual custody date',
        html`<input type="date" name="event_date" required value="${fiscalToday()}">`,
      ),
    }),
    reason: { label: 'Reason', refusal: 'Give a reason' },
    danger: isEnd,
    // Only an empty reason is filled in, so one that already stands in the field is kept.
    ready(form) {
      // The usual steps explain themselves. Why an agreement is cancelled only the person knows.
      if (!isEnd) part<HTMLTextAreaElement>(form, '[name="reason"]').value ||= say(label);
    },
    body: (typed, reason) => ({
      expected_version: version,
      status,
      reason,
      ...(isHandOver && { event_date: String(typed.get('event_date')) }),
    }),
    // The day is there for a hand-over alone. It is then put before the reason; for closing or
    // cancelling the filter drops the missing day, and the reason stands by itself.
    describe: ({ reason, event_date: day }) => [
      [
        '{title} → {state} · {reason}',
        { title, state: say(stateWord(status)), reason: [day && fmt.date(day), reason].filter(Boolean).join(' · ') },
      ],
      'Record actual custody or closure only. No invoice or payment. Close requires all charges paid and deposit refunded.',
    ],
    saved,
  });
}

/** Bills a charge whose period is over. */
export async function billCharge({ page, agreement, saved }: AgreementChange, charge: Charge): Promise<void> {
  const { id, version, title, customer_name, currency, taxable } = agreement;
  const { net_minor: net, from_date, to_date } = charge;
  const dialog = page.dialog();
  // The tax is read before the form is built, for today's fiscal day and not for the period of the
  // charge.
  const { code, on, inside } = await readServiceTax(dialog, fiscalToday());
  const price = BigInt(net);
  // The tax is counted in whole minor units as BigInt, so adding loses nothing: if on gives 750n
  // and inside gives 0n, the tax is 750n. An agreement that isn't taxable gives 0n in both places,
  // so the two agree.
  const bill = billFields({
    currency,
    net: () => net,
    tax: majorText(taxable ? on(price) + inside([price]) : 0n, currency),
    code,
    inside: (of) => (taxable ? inside([price], of) : 0n),
  });
  const amount = minorMoney(net, currency, to_date);
  return reviewedOperationForm(dialog, {
    title: 'Review rental invoice',
    key: `rental-bill:${charge.id}:${id}`,
    path: `/contracts/${id}/bill`,
    terms: html`<p>${ownText(customer_name)} · ${daysMarkup(from_date, to_date)} · <span class="num">${amount}</span></p>`,
    fields: bill.fields,
    note: html`<p class="note">${inMarkup('Post this earned service charge to customer receivables, revenue and reviewed tax. Payment is separate; no stock is issued.')}</p>`,
    preview: bill.preview,
    body: (typed) => ({ expected_version: version, charge_id: charge.id, ...bill.termsOf(typed) }),
    // Made from the body that is to be sent and not from the typed fields, so the terms the person
    // reads are those of the request.
    describe: (body) => [
      [customer_name, title, daysText(from_date, to_date)].join(' · '),
      bill.phraseOf(body),
      'Post one service sale. No deposit or payment is applied.',
    ],
    saved,
  });
}
