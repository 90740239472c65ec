/*
 * Opens the dialog that sets the monthly limit of one expense account. Before the form appears,
 * the currency is compared and the open expense accounts are read. Once the form is sent,
 * `request` looks up the draft version for the month, then a limit that the account may already
 * have in it, and builds the body from both. That lookup also leaves `isApproved` behind for the
 * question that follows.
 */
import { monthDays } from '../../../packages/shared/calendar-day.ts';
import { isRecord } from '../../../packages/shared/record.ts';
import { fmt } from '../../core/fmt.ts';
import { html } from '../../core/markup.ts';
import type { Modal } from '../../core/modal.ts';
import { inMarkup, say } from '../../core/phrases.ts';
import { WrongField } from '../../core/wrong-field.ts';
import type { Transport } from '../../shared/http-client.ts';
import { type Fields, fieldsOf, isText } from '../answers/answer-reading.ts';
import { isPositiveDecimal, moneyString } from '../exact-input.ts';
import { summaryCurrency } from '../financial-summary.ts';
import { validators } from '../response-validators.ts';
import { accountOptions } from './account-options.ts';
import { ADMINISTRATION_TEXTS } from './fiscal-period-review.ts';
import { newRequestId } from './held-form.ts';
import { openReviewedSubmission, type ReviewDraft } from './reviewed-submission.ts';

export interface BudgetDraft extends ReviewDraft {
  currency: string;
  /** YYYY-MM */
  month: string;
  /** The draft version that the limit belongs to. Without one, it is the draft of the month, new if need be. */
  plan_id?: string | null | undefined;
  account_id?: string | undefined;
  /**
   * Goes into the field as it is; whether it is an amount above 0 is checked only when the form is
   * read.
   */
  limit_amount?: string | undefined;
  notes?: string | undefined;
  /** The operation of the reviewed instruction that the draft came from. */
  command_operation?: string | undefined;
}

/** Limits what may be spent on an expense account in a month. `onDone` gets the server's answer with its `plan_id`. */
export async function reviewBudget(
  given: BudgetDraft,
  onDone: (answer: unknown) => unknown = () => {
    location.hash = '#/budgeting';
  },
): Promise<Modal> {
  const { command_operation: operation } = given;
  return openReviewedSubmission<BudgetDraft>({
    draft: given,
    kind: 'budget-rule-action',
    ...(operation && { operation }),
    async prepare({ draft, get }) {
      const currency = summaryCurrency();
      // An unknown currency of the books is refused like a different one, since the limit is
      // rounded off and shown in it.
      if (!currency || draft.currency !== currency) {
        throw new Error('Write the budget in the currency of your books.');
      }
      const accounts = validators.array(await get('/accounts'), 'GET /accounts').filter(isOpenExpense);
      if (accounts.length === 0) throw new Error('Add an expense account first.');
      // Also serves as a check: an id that isn't among the open expense accounts has no name, and
      // `request` refuses it.
      const nameOf = (id: unknown) => accounts.find((account) => account.id === id)?.name;
      // Written by `request` and read by `question`, so the request has to be built first. Each
      // new request sets it again, as the month may have changed.
      let isApproved = false;
      return {
        title: 'Set Monthly Account Budget',
        fields: html`<div class="grid2">
          <label class="f">${inMarkup('Target expense account')}
            <select name="account_id" required>${accountOptions(accounts, draft.account_id)}</select></label>
          <label class="f">${inMarkup('Budget month')}
            <input type="month" name="period" required value="${draft.month}"></label>
          <label class="f">${inMarkup(['Monthly limit ({currency})', { currency }])}
            <input name="limit_amount" inputmode="decimal" autocomplete="off" required value="${draft.limit_amount ?? ''}"></label>
          <label class="f">${inMarkup('Notes')}<input name="notes" maxlength="2000" value="${draft.notes ?? ''}"></label>
        </div>`,
        note: html`<p>${inMarkup('Draft cap only: no expense, payment or stock is posted. Approval and track/warn/block controls remain separate.')}</p>`,
        texts: ADMINISTRATION_TEXTS,
        key: 'administration-',
        endsWithRefusal: false,
        // Checks the fields before it asks the server, so a wrong entry costs no reading.
        async request(fields) {
          const account_id = String(fields.get('account_id'));
          const period = String(fields.get('period'));
          const notes = String(fields.get('notes'));
          if (!monthDays(period) || !nameOf(account_id)) {
            throw new WrongField('period', 'Choose the expense account and the month.');
          }
          const limit = fields.get('limit_amount');
          if (!isPositiveDecimal(limit)) throw new WrongField('limit_amount', 'Write an amount above 0.');
          const limit_amount = moneyString(limit, { currency });
          const { plan_id, ...version } = await draftVersion(get, String(period), draft);
          isApproved = version.isApproved;
          // An account that has a limit in this version keeps its id, so the limit is changed, not
          // added twice. Without a version there is nothing to look up, and the limit gets a new
          // id.
          const id = (plan_id && (await capOf(get, { plan_id, period, account_id }))) || newRequestId();
          // `plan_id` is left out entirely when the month has no draft, rather than sent empty.
          const body = { account_id, period, limit_amount, notes, id, ...(plan_id ? { plan_id } : {}) };
          return { path: '/budgets', body };
        },
        question: ({ body: { account_id, period, limit_amount } }) => ({
          title: 'Save this limit?',
          message: [
            say([
              '{account} · {month} · {amount}. It is a draft: nothing is refused because of it yet.',
              {
                account: String(nameOf(account_id)),
                month: String(period),
                amount: fmt.money(String(limit_amount), currency),
              },
            ]),
            isApproved && say([BEGINS_VERSION, { month: String(period) }]),
          ]
            .filter(Boolean)
            .join(' '),
          confirmText: 'Save limit',
        }),
        // The answer must carry the id that was sent and start on the first of the month: for
        // '2025-03' that is '2025-03-01'. `plan_id` must be there because `onDone` gets it.
        accepts: (answer, { body }) =>
          isRecord(answer) &&
          answer.id === body.id &&
          isText(answer.plan_id) &&
          answer.period_start === `${body.period}-01`,
        saved: (answer) => ({ notice: 'Saved', after: () => onDone(answer) }),
      };
    },
  });
}

const BEGINS_VERSION =
  'The budget of {month} is approved already, and this limit begins a new version by itself. To keep the other limits, copy that budget first.';

/**
 * Control accounts are left out, as are inactive ones. The same list fills the select and checks
 * the choice.
 */
const isOpenExpense = (account: unknown): account is Fields =>
  isRecord(account) && Boolean(account.active) && account.type === 'Expense' && !account.is_control;

/** The version that the limit goes into: the chosen one as long as the month is the chosen one, else the month's draft. */
async function draftVersion(
  get: Transport['get'],
  period: string,
  { plan_id: chosen, month }: BudgetDraft,
): Promise<{ plan_id: unknown; isApproved: boolean }> {
  const plans = recordsIn(await get(`/budget-plans?period=${period}`), 'GET /budget-plans', 'plans');
  const drafts = plans.filter(({ status }) => status === 'draft');
  // With a draft at hand the limit goes into that one, so an approved version matters only where
  // there is no draft.
  const isApproved = drafts.length === 0 && plans.some(({ status }) => status === 'approved');
  // A chosen version counts only for the month that the dialog opened with. Opened for 2025-03 and
  // changed to 2025-04, the limit goes into the first draft listed for April, or has no `plan_id`
  // if there is none.
  if (!chosen || period !== month) return { plan_id: drafts[0]?.id, isApproved };
  if (drafts.some(({ id }) => id === chosen)) return { plan_id: chosen, isApproved };
  // The month is still the chosen one but the version isn't among its drafts. Taking another draft
  // silently would put the limit where the person didn't mean it.
  throw new Error('The selected budget version is no longer a draft. Select a new draft explicitly.');
}

/** The limit that the account has in that version already: it is changed. */
async function capOf(
  get: Transport['get'],
  { plan_id, period, account_id }: Record<'plan_id' | 'period' | 'account_id', unknown>,
): Promise<unknown> {
  const answer = await get(`/budgets?period=${period}&plan_id=${encodeURIComponent(String(plan_id))}`);
  // Undefined if the account has no limit there yet, which makes the caller take a new id.
  return recordsIn(answer, 'GET /budgets', 'budgets').find((cap) => cap.account_id === account_id)?.id;
}

/**
 * Fails under the name of the request if the answer lacks the field or the field isn't a list, so
 * callers can filter the result at once.
 */
const recordsIn = (answer: unknown, name: string, field: string): Fields[] =>
  validators.array(validators.requiredObject(answer, name, [field])[field], name).map(fieldsOf);
