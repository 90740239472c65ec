/*
 * Opens the form that posts labour, overhead or finished goods to a production order. A table
 * describes each kind by its fields, its name for the day and the way its body is built, and
 * `postingDialog` turns that into a form for `bindProductionCommand`. The same form serves entries
 * typed by hand and instructions prepared beforehand; the latter fill the fields, and their
 * request carries the currency. A completion also looks up the order first, to name materials that
 * were not issued in full.
 */
import type { Page } from '../../components/page.ts';
import { inMarkup, type Phrase, say } from '../../core/phrases.ts';
import { checked } from '../../core/wrong-field.ts';
import { html, safeHtml } from '../../core.ts';
import type { Fields } from '../../services/answers/answer-reading.ts';
import { isPositiveDecimal } from '../../services/exact-input.ts';
import { productionInputQuantity, remainingProductionQuantity } from '../../services/manufacturing-values.ts';
import { CAN_BE_ASKED } from '../../services/reviews/count-question.ts';
import { dayField } from './issue-material.ts';
import { costText, type Material, readOrderDetail } from './order-row.ts';
import {
  bindProductionCommand,
  type ProductionCommandDraft,
  productionCurrency,
  rateMinor,
} from './production-form.ts';

interface Posting {
  readonly title: string;
  /**
   * Shown in the last question about an instruction, not in the form itself.
   */
  readonly summary: string;
  /** Their names are those in an instruction, too. */
  readonly fields: readonly (readonly [name: string, label: string])[];
  /** What the request calls its day. */
  readonly day: string;
  readonly note?: string;
  /**
   * Gets a way to read a field by its name, and the day, which decides how many decimals a rate
   * may have. A kind without a rate can leave the day out.
   */
  bodyOf(typed: (name: string) => string, day?: string): Fields;
}

/** A quantity with no more decimals than the books have for it. */
const quantity = (typed: (name: string) => string, name: string, decimals: number) =>
  checked(name, () => productionInputQuantity(typed(name), decimals));

/**
 * The keys are also the last part of the request path, so renaming one changes where it posts.
 */
const POSTINGS = {
  labor: {
    title: 'Book labour',
    summary: 'Accrue actual production labour into WIP',
    fields: [
      ['minutes', 'Minutes worked'],
      ['rate', 'Rate per hour'],
    ],
    day: 'entry_date',
    note: 'If payroll pays these wages too, they count twice until a journal entry at the end of the month debits Production Wages Payable and credits Salaries.',
    // Minutes go out as a quantity, the rate in minor units of the currency: with two decimals, a
    // typed 18.50 becomes "1850".
    bodyOf: (typed, day) => ({
      minutes: quantity(typed, 'minutes', 2),
      rate_minor: rateMinor(typed('rate'), day),
    }),
  },
  overhead: {
    title: 'Apply overhead',
    summary: 'Apply measured overhead to WIP',
    fields: [
      ['basis', 'Basis quantity (e.g. units or machine hours)'],
      ['rate', 'Rate per unit of basis'],
    ],
    day: 'entry_date',
    // The basis may have six decimals, where minutes have two and finished pieces four.
    bodyOf: (typed, day) => ({
      basis_quantity: quantity(typed, 'basis', 6),
      rate_minor: rateMinor(typed('rate'), day),
    }),
  },
  complete: {
    title: 'Complete production',
    summary: 'Receive finished goods and move actual order cost out of WIP',
    fields: [['quantity', 'Quantity finished']],
    day: 'completed_date',
    note: 'The finished goods enter stock at the new cost recorded for this order. A completion with no new cost is refused unless an explicit zero-cost exception is reviewed and recorded.',
    bodyOf: (typed) => ({ quantity: quantity(typed, 'quantity', 4), ...CAN_BE_ASKED }),
  },
} as const satisfies Readonly<Record<string, Posting>>;

export type PostingKind = keyof typeof POSTINGS;

/** Books the work on an order, its overhead, or what was finished of it. */
export async function postingDialog(
  page: Page,
  id: string,
  kind: PostingKind,
  changed: () => unknown,
  instruction?: ProductionCommandDraft,
): Promise<void> {
  // Typed as `Posting` so that all kinds can be handled alike, although some have no note and one
  // takes no day.
  const { title, summary, fields, day, note, bodyOf }: Posting = POSTINGS[kind];
  const isCompletion = kind === 'complete';
  // An instruction fills the fields by name, so its keys have to match those in `fields`. The
  // first amount gets the focus.
  const entries = fields.map(
    ([name, label], at) =>
      html`<label class="f">${inMarkup(label)}<input name="${name}" required inputmode="decimal" autocomplete="off" dir="ltr" value="${String(instruction?.[name] ?? '')}" ${safeHtml(at === 0 ? 'autofocus' : '')}></label>`,
  );
  const path = `/production-orders/${encodeURIComponent(id)}`;
  // Fetched before the form opens, and for completions alone. If the order can't be read, the form
  // doesn't open. The materials found are only named in a note; they don't stop the posting.
  const forgotten = isCompletion ? readOrderDetail(await page.get(path), id).materials.filter(isOpen) : [];
  await bindProductionCommand(page, {
    path: `${path}/${kind}`,
    title,
    summary,
    send: 'Post',
    fields: html`${safeHtml(dayField('Effective date', instruction))}
      ${safeHtml(entries.join(''))}
      ${safeHtml(forgotten.length > 0 ? html`<p class="note">${inMarkup([NOT_ISSUED, { names: forgotten.map(({ name }) => name).join(', ') }])}</p>` : '')}
      ${safeHtml(note ? html`<p class="muted">${inMarkup(note)}</p>` : '')}
      ${safeHtml(isCompletion && !instruction ? zeroCostField() : '')}`,
    bodyOf(typed) {
      // The day is used twice: for the decimals of the rate, and as a field under the name this
      // kind gives it. It is a function so that the check for amounts above zero comes first, and
      // its message wins over those of the single fields.
      const body = () => ({ ...bodyOf(typed, typed('day')), [day]: typed('day') });
      // An instruction skips the check below and has no field for a zero-cost reason. It names the
      // currency instead.
      if (instruction) return { ...body(), currency: productionCurrency() };
      for (const [name] of fields) {
        // `checked` ties the message to the field by its name, so the person sees which amount is
        // meant.
        checked(name, () => {
          if (!isPositiveDecimal(typed(name))) throw new Error('Enter amounts above zero, as plain numbers');
        });
      }
      // Labour and overhead have no such field, and it then reads as empty text. Spreading that
      // adds nothing, so the key is left out of the body instead of being sent empty.
      const reason = typed('zero_cost_reason');
      return { ...body(), ...(reason && { zero_cost_reason: reason }) };
    },
    // A completion reports the cost of one piece, the other kinds the whole amount posted.
    saved({ total_cost_minor: total, unit_cost_minor: each }): Phrase {
      const amount = costText(isCompletion ? each : total, productionCurrency());
      return isCompletion ? ['Completed at {amount} each', { amount }] : ['Posted {amount}', { amount }];
    },
    instruction,
    changed,
  });
}

/**
 * Concerns a material, unlike the `isOpen` for orders in the list. Automatic materials are left
 * out, as they are taken when goods are finished. The remainder is compared as text, so it counts
 * as issued in full only at exactly "0".
 */
const isOpen = ({ required, issued, isAutomatic }: Material) =>
  !isAutomatic && remainingProductionQuantity(required, issued) !== '0';

const NOT_ISSUED =
  'Not issued in full yet: {names}. Once the last piece is finished, the order is closed: what is missing stays in the stock and out of the cost.';

/**
 * Added only to completions typed by hand. It isn't required, because a completion with a new cost
 * needs no reason.
 */
const zeroCostField = () =>
  html`<label class="f">${inMarkup('Zero-cost exception reason (only if no new cost)')}<input name="zero_cost_reason" maxlength="1000" autocomplete="off" dir="auto" placeholder="${say('Explain why zero cost is correct')}"></label>`;
