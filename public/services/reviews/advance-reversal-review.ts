/*
 * Prepares the dialog that reverses an employee advance. The draft only says which advance is
 * meant: `prepare` reads the list again, and `findUnrecovered` stops unless the advance still
 * matches and is wholly outstanding. The day from `readReversal` is then both shown and sent as
 * the expected one. The request carries a new id, by which `accepts` recognises the answer.
 */
import { isRecord } from '../../../packages/shared/record.ts';
import { html } from '../../core/markup.ts';
import type { Modal } from '../../core/modal.ts';
import { inMarkup } from '../../core/phrases.ts';
import type { Transport } from '../../shared/http-client.ts';
import { pageMoney } from '../../shared/money.ts';
import { fullReason } from '../../shared/written-reasons.ts';
import { type Fields, fieldsOf, isText, refuse } from '../answers/answer-reading.ts';
import type { SearchedChoice } from '../dialogs/narrow-choices.ts';
import { chosenIn, forAnother } from './for-another.ts';
import { newRequestId } from './held-form.ts';
import { readReversal } from './reversal-day.ts';
import { openReviewedSubmission, REVERSAL_TEXTS, type ReviewDraft } from './reviewed-submission.ts';

/** What an instruction to take an employee's advance back came to. */
export interface AdvanceReversalDraft extends ReviewDraft {
  advance_id: string;
  advance_no: string;
  currency: string;
  /** The day of the reversal. */
  date: string;
}

/** Takes back an advance of which nothing was recovered, for the page that lists them. */
export const reviewAdvanceReversal = (
  given: AdvanceReversalDraft,
  parentActive: () => boolean,
  onDone: () => unknown,
): Promise<Modal> =>
  openReviewedSubmission({
    draft: given,
    kind: `advance-reversal:${given.advance_id}`,
    operation: 'payroll.advancereverse',
    parentActive,
    // The person, amount and reference come from the advance just read, not from the draft, so the
    // terms show what the server holds now.
    async prepare({ draft, get }) {
      const { advance_id: id, advance_no, currency } = draft;
      const { employee_id, employee_name, principal_minor, reference, advance_date } = findUnrecovered(
        await get('/payroll/advances'),
        draft,
      );
      // The draft's day serves only when the advance has none of its own.
      const day = String(advance_date ?? draft.date);
      const known = await readReversal({ get }, { day });
      const date = known.day;
      // The id that the screen gave it says nothing to people.
      const number = isText(reference) ? reference : advance_no;
      // `BigInt` can't throw here, because `findUnrecovered` has let through only a principal made
      // of digits.
      const amount = `${currency} ${pageMoney().format(BigInt(String(principal_minor)), currency, date)}`;
      return {
        title: 'Reverse this employee advance?',
        terms: html`<p data-no-i18n><bdi>${employee_name}</bdi> · <bdi>${number}</bdi> · <span class="num">${amount} · ${date}</span></p>
          <p>${inMarkup(EFFECT)}</p>`,
        fields: forAnother(FOR, await colleaguesOf(employee_id, get)),
        reason: fullReason('Correction reason'),
        danger: true,
        takesBack: { day, known },
        texts: {
          ...REVERSAL_TEXTS,
          held: 'Retry the same reversal.',
          refused: '',
          unconfirmed: 'It isn’t known whether it was taken back. Tap Retry.',
        },
        request(fields, reason) {
          // One id serves as the body's id and within the key, and `accepts` expects it back as
          // `reversal_entry_id`. Making a second one for either place would break that match.
          const reversal = newRequestId();
          return {
            path: `/payroll/advances/${id}/reverse`,
            body: { id: reversal, reason, expected_reversal_date: date, ...chosenIn(fields, FOR) },
            key: `advance-reverse-${reversal}`,
          };
        },
        // Both must match: the advance that was meant and the reversal that this request asked
        // for.
        accepts: (answer, { body }) => isRecord(answer) && answer.id === id && answer.reversal_entry_id === body.id,
        saved: () => ({ after: onDone }),
      };
    },
  });

const EFFECT = 'The employee owes this no more, and the money counts as back with you.';

/**
 * Names the field when the choice is drawn and when it is read back, so both calls must use the
 * same value.
 */
const FOR = 'for_employee_id';

/** Those whose advance it may have been. Who may not see them takes it back all the same. */
async function colleaguesOf(employeeId: unknown, get: Transport['get']): Promise<SearchedChoice[]> {
  // A failed read counts as no colleagues, as does an answer that isn't an array, so neither stops
  // the reversal.
  const answer = await get('/employees').catch(() => []);
  return (Array.isArray(answer) ? answer : [])
    .map(fieldsOf)
    .filter(({ id, status }) => id !== employeeId && status === 'active')
    .map(({ id, name }) => [String(id), String(name)]);
}

/** The advance as the server has it now. */
function findUnrecovered(answer: unknown, { advance_id, advance_no, currency }: AdvanceReversalDraft): Fields {
  // When the answer is no array or lacks the id, this is undefined, and the first comparison below
  // already fails.
  const advance = Array.isArray(answer) ? answer.map(fieldsOf).find(({ id }) => id === advance_id) : undefined;
  // The two amounts are compared strictly, in type as well as value: a principal of `'5000'` with
  // `'3000'` outstanding was partly recovered and is refused. The currency is trimmed first, so
  // padding from the server doesn't count as a difference.
  const isUnrecovered =
    advance?.advance_no === advance_no &&
    isText(advance.currency) &&
    advance.currency.trim() === currency &&
    advance.status === 'open' &&
    /^\d+$/.test(String(advance.principal_minor)) &&
    advance.outstanding_minor === advance.principal_minor;
  return isUnrecovered ? advance : refuse('Review the actual unrecovered advance again.');
}
