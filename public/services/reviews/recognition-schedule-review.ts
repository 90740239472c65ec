/*
 * Opens a review for a plan of repeated entries, either for something paid ahead or for the fixed
 * interest of a loan. The purpose is chosen once and decides the wording and the operation, while
 * both kinds post the same shape of body to the same path. Preparation checks the terms, finds
 * both accounts on the server and formats the amount; the callbacks it returns then build the
 * request, ask for confirmation and compare the answer with what was sent.
 */
import { isRecord } from '../../../packages/shared/record.ts';
import { fmt } from '../../core/fmt.ts';
import { html } from '../../core/markup.ts';
import type { Modal } from '../../core/modal.ts';
import { ONWARD } from '../../core/onward.ts';
import { inMarkup, ownText, say } from '../../core/phrases.ts';
import { pageMoney } from '../../shared/money.ts';
import { fieldsOf } from '../answers/answer-reading.ts';
import { financialDate, summaryCurrency } from '../financial-summary.ts';
import { validators } from '../response-validators.ts';
import { newRequestId } from './held-form.ts';
import { pastRunsQuestion } from './past-runs.ts';
import { openReviewedSubmission, type ReviewDraft } from './reviewed-submission.ts';

export interface ScheduleDraft extends ReviewDraft {
  /** Spreads what was paid ahead; otherwise the fixed interest of a loan is accrued. */
  recognition: boolean;
  currency: string;
  /** The day of the first entry. */
  date: string;
  /**
   * A whole number from 1 to 1200, both included.
   */
  max_runs: number;
  /** The amount of each entry, in minor units. */
  amount_minor: string;
  frequency: string;
  title: string;
  memo: string;
  debit_account_id: string;
  credit_account_id: string;
}

const PREPAID = {
  kind: 'prepaid-recognition-schedule',
  operation: 'expense.schedule',
  title: 'Review prepaid recognition schedule',
  effect:
    'This only plans it. When Recurring is opened, the part that is due becomes an expense, until all of it is used up.',
  question: 'Create this finite recognition schedule?',
};
const LOAN = {
  kind: 'loan-interest-schedule',
  operation: 'liability.schedule',
  title: 'Review fixed loan interest schedule',
  effect:
    'This only plans it. When Recurring is opened, the interest that is due is written down, until all times are done.',
  question: 'Create this fixed interest accrual schedule?',
};

const MOST_RUNS = 1200;

/** Keeps entries that come a known number of times. Their terms come from a reviewed instruction and stay as they are. */
export async function reviewPrepaidSchedule(given: ScheduleDraft): Promise<Modal> {
  // Only a real boolean will do. An undefined value would otherwise pass as false and quietly
  // choose the loan terms.
  if (typeof given.recognition !== 'boolean') throw new Error('Review the schedule purpose again.');
  const { kind, operation, title, effect, question } = given.recognition ? PREPAID : LOAN;
  return openReviewedSubmission<ScheduleDraft>({
    draft: given,
    kind,
    operation,
    forgetsWithLease: true,
    async prepare({ draft, get }) {
      // Comes before the accounts are read and before BigInt, which throws an error of its own for
      // text that isn't a whole number.
      checkTerms(draft);
      const { currency, date, frequency, max_runs, amount_minor, debit_account_id, credit_account_id } = draft;
      const accounts = validators.array(await get('/accounts'), 'GET /accounts').map(fieldsOf);
      // The ids are looked up among the accounts just read, so the names shown come from the
      // server and not from the draft. If either is missing, the review fails before a form is
      // shown.
      const [debit, credit] = [debit_account_id, credit_account_id].map((id) => accounts.find((one) => one.id === id));
      if (!debit || !credit) throw new Error('Choose the accounts again.');
      // The amount stays a text until BigInt reads it, so large values lose no digits on the way
      // as they could in a number.
      const amount = fmt.money(pageMoney().format(BigInt(amount_minor), currency, date), currency, date);
      const values = { amount, frequency: say(frequency), count: max_runs, date: fmt.date(date) };
      return {
        title,
        terms: html`<p>${ownText(String(credit.name))}${ONWARD}${ownText(String(debit.name))}</p>
          <p>${inMarkup(['{amount} · {frequency} · {count} occurrences · first date {date}', values])}</p>
          <p>${inMarkup(effect)}</p>`,
        texts: {
          send: 'Review and confirm',
          retry: 'Retry same schedule',
          offline: 'Reconnect before creating this schedule.',
          saving: 'Saving…',
          held: 'Retry the same schedule; do not create another.',
          unconfirmed: 'It isn’t known whether this was saved. Tap Retry; don’t enter it again.',
        },
        key: 'recognition-schedule-',
        // The id is made here, together with the body. The check of the answer reads it from that
        // body, so it compares with the id that was really sent.
        request: () => ({
          path: '/recurring',
          body: {
            id: newRequestId(),
            title: draft.title,
            memo: draft.memo,
            frequency,
            max_runs,
            recognition: draft.recognition,
            amount_minor,
            currency,
            debit_account_id,
            credit_account_id,
            next_run_date: date,
          },
        }),
        // A question about past runs takes the place of the usual one; only null or undefined
        // leads to the text below.
        question: () =>
          pastRunsQuestion(date, frequency, max_runs) ?? {
            title: question,
            message: [
              '{amount} · {frequency} · {count} occurrences from {date}. Due entries may post when an authorized operator opens Recurring. Creation posts no cash or journal.',
              values,
            ],
            confirmText: 'Create schedule',
          },
        // The answer must repeat the id, the number of runs and the purpose. The amount, the
        // accounts and the frequency aren't compared.
        accepts: (answer, { body }) =>
          isRecord(answer) &&
          answer.id === body.id &&
          answer.max_runs === max_runs &&
          answer.recognition === draft.recognition,
        saved: () => ({
          text: 'Finite recognition schedule saved. Creation posted no journal or payment.',
          link: { text: 'Open Recurring (may post due entries)', href: '#/recurring' },
        }),
      };
    },
  });
}

/**
 * All four terms must hold, and one message covers each failure. The accounts and the frequency
 * aren't checked here.
 */
function checkTerms({ currency, date, max_runs, amount_minor }: ScheduleDraft): void {
  const isCounted = Number.isInteger(max_runs) && max_runs >= 1 && max_runs <= MOST_RUNS;
  // The date must come back from financialDate unchanged, so a text that it would alter or reject
  // fails. An empty date is stopped before the call.
  const isDay = Boolean(date) && financialDate(date) === date;
  // The pattern wants digits without a sign, a point or a leading zero: "12500" passes, while "0",
  // "012" and "12.5" fail.
  if (currency === summaryCurrency() && isDay && isCounted && /^[1-9]\d*$/.test(amount_minor)) return;
  throw new Error('Review the finite schedule terms again.');
}
