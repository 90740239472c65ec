/*
 * Opens the dialog in which one version of a budget is activated, given its controls or copied
 * into a new draft. The version is read again from the server and compared with what the person
 * saw; then the entry of `ACTIONS` for the chosen action supplies the fields, the request, the
 * confirming question and the status expected afterwards. Activating and setting controls share
 * `controls` and `controlsQuestion`, while revising brings its own form. The revision just read
 * goes back with each request as `expected_revision`, and an answer counts as saved only if its id
 * and status fit the action.
 */
import { monthDays } from '../../../packages/shared/calendar-day.ts';
import { isRecord } from '../../../packages/shared/record.ts';
import { fmt } from '../../core/fmt.ts';
import { html, safeHtml } from '../../core/markup.ts';
import type { Modal } from '../../core/modal.ts';
import { inMarkup, type Phrase, say } from '../../core/phrases.ts';
import { WrongField } from '../../core/wrong-field.ts';
import { type Fields, fieldsOf } from '../answers/answer-reading.ts';
import { isDocumentId } from '../document-identity.ts';
import { summaryCurrency } from '../financial-summary.ts';
import { accountTitle } from '../ledger/account-name.ts';
import { validators } from '../response-validators.ts';
import type { ReviewedRequest } from './held-submission.ts';
import { openReviewedSubmission, type ReviewDraft, type ReviewForm } from './reviewed-submission.ts';

export interface BudgetPlanDraft extends ReviewDraft {
  action: 'activate' | 'controls' | 'revise';
  plan_id: string;
  /**
   * Left out, it counts as the currency of the version itself; given, it must equal that one.
   */
  currency?: string | undefined;
  /** The version that the person has seen. */
  expected_revision?: number | undefined;
  /**
   * This and the percentage only propose what the form shows first. They win over what the version
   * has, and the request reads the fields instead.
   */
  control_mode?: string | undefined;
  warn_percent?: number | undefined;
  /** YYYY-MM: the month of the new version. */
  target_month?: string | undefined;
}

/** A version as the server has it now. */
interface Version {
  draft: BudgetPlanDraft;
  currency: string;
  /**
   * It is compared and sent back just as it came, so its type doesn't matter here.
   */
  revision: unknown;
  plan: Fields;
}

/** What approving, controlling or revising a budget adds to the dialog that they share. */
type Terms = Pick<ReviewForm, 'title' | 'fields' | 'request' | 'danger'> & {
  /**
   * The first four parts and `status` stay out of the form: `prepare` puts them into the terms,
   * the question and the check of the answer.
   */
  effect: string;
  question(request: ReviewedRequest): Phrase;
  confirmText: string;
  status: string;
};

/**
 * The keys are the values of the select and of `control_mode` in the request; the labels are
 * phrases that still go through `say`.
 */
const MODES = { track: 'Track only', warn: 'Warn', block: 'Block over-budget postings' } as const;
/**
 * The proposed name must fit too: " revision" adds 9 characters, so a name of 189 becomes 198.
 * From 190 on, the old name is proposed unchanged.
 */
const LONGEST_NAME = 200;

/** Approves a version of the budget, sets how it will hold what is spent, or makes the next version from it. */
export async function reviewBudgetPlan(
  given: BudgetPlanDraft,
  onDone: (answer: unknown) => unknown = () => {
    location.hash = '#/budgeting';
  },
  parentActive?: () => boolean,
): Promise<Modal> {
  const { action, plan_id: id } = given;
  // `hasOwn` keeps out names that each object inherits, such as `toString`, before the action is
  // used as a key below.
  if (!Object.hasOwn(ACTIONS, action) || !isDocumentId(id)) throw new Error('Choose a budget.');
  return openReviewedSubmission<BudgetPlanDraft>({
    draft: given,
    kind: `budget-plan:${action}:${id}`,
    operation: `budget.${action}`,
    ...(parentActive && { parentActive }),
    async prepare({ draft, held, get }) {
      const name = 'GET /budget-plans/:id';
      const answer = await get(`/budget-plans/${encodeURIComponent(id)}`);
      const { revision, ...detail } = validators.requiredObject(answer, name, ['currency', 'plan', 'allocations']);
      const plan = validators.requiredObject(detail.plan, name);
      const allocations = validators.array(detail.allocations, name).map(fieldsOf);
      const currency = String(detail.currency);
      // A held request may have gone through already and raised the revision, so it isn't compared
      // then. Otherwise a draft that saw revision 3 is refused once the server has 4, and a draft
      // without a revision takes the current one.
      const isSeen = held || draft.expected_revision === undefined || draft.expected_revision === revision;
      if (currency !== summaryCurrency() || (draft.currency ?? currency) !== currency || !isSeen) {
        throw new Error('This budget has changed meanwhile. Open it again.');
      }
      // Revising is left out because copying an approved version is allowed. A held activation is
      // let through as well: if it succeeded, the version is no longer a draft, and the retry must
      // still open.
      if (!held && action !== 'revise' && (plan.status !== 'draft' || allocations.length === 0)) {
        throw new Error('Choose a draft with limits in it. An approved budget stays as it is.');
      }
      const terms = ACTIONS[action]({ draft, currency, revision, plan });
      // What remains in `form` is the title, the fields and the request. `danger` is taken out so
      // that it colours the confirmation, not the form.
      const { effect, question, confirmText, danger = false, status, ...form } = terms;
      return {
        ...form,
        terms: html`<p>
            <bdi data-no-i18n>${nameOf(plan)}</bdi> · ${inMarkup(String(plan.status))} ·
            ${inMarkup(['{start} → {end}', daysOf(plan.period_start, plan.period_end)])}
          </p>
          <p>${inMarkup(effect)}</p>
          ${safeHtml(allocationTable(allocations, currency))}`,
        texts: {
          send: 'Review and confirm',
          retry: 'Retry same budget action',
          offline: 'Reconnect before changing a budget version.',
          held: 'It isn’t known whether this was saved. Tap Retry.',
          unconfirmed: 'It isn’t known whether this was saved. Tap Retry.',
        },
        key: 'budget-plan-',
        question: (request) => ({ title: `${form.title}?`, message: question(request), confirmText, danger }),
        // A copy must come back under a new id, the other actions under the same one. Revising A
        // and getting A gives true === false, which is refused; getting B gives false === false,
        // which passes.
        accepts: (saved) =>
          isRecord(saved) &&
          isDocumentId(saved.id) &&
          (saved.id === id) === (action !== 'revise') &&
          saved.status === status,
        saved: (saved) => ({
          text: 'Saved.',
          after: () => onDone(saved),
        }),
      };
    },
  });
}

/**
 * Each entry is a function of the version just read, so its fields and request hold that revision.
 * `controls` and `controlsQuestion` stand further down, which works because they are called only
 * when a dialog opens.
 */
const ACTIONS: Readonly<Record<BudgetPlanDraft['action'], (version: Version) => Terms>> = {
  activate: (version) => ({
    title: 'Review budget activation',
    effect:
      'From now on this budget counts for its months. You can let it only track, warn, or refuse what goes over it.',
    ...controls(version, { status: 'approved' }),
    question: controlsQuestion(
      version,
      '{version} · {start} → {end} · {mode} · warn at {percent}%. From now on this budget counts for its months.',
    ),
    confirmText: 'Activate budget',
    danger: true,
    status: 'approved',
  }),

  // Sends the same PATCH as an activation but without a status, so the answer must still say
  // `draft`.
  controls: (version) => ({
    title: 'Review draft budget controls',
    effect: 'Set explicit draft controls only. This does not activate the version or change posted expenses.',
    ...controls(version),
    question: controlsQuestion(
      version,
      '{version} · {start} → {end} · {mode} · warn at {percent}%. Save draft controls only; this does not activate enforcement.',
    ),
    confirmText: 'Save draft controls',
    status: 'draft',
  }),

  revise({ draft, plan, revision }) {
    const name = String(plan.name);
    // Without a usable target month, the copy is proposed for the same days as its source.
    const days = monthDays(draft.target_month) ?? { start: plan.period_start, end: plan.period_end };
    return {
      title: 'Review new budget revision',
      effect: 'Copies the limits into a new draft. Until you activate it, the old budget counts.',
      fields: html`<div class="grid2">
        <label class="f">${inMarkup('Draft version name')}
          <input name="name" required maxlength="${LONGEST_NAME}" value="${name.length < 190 ? `${name} revision` : name}"></label>
        <label class="f">${inMarkup('Target start')}
          <input type="date" name="period_start" required value="${days.start}"></label>
        <label class="f">${inMarkup('Target end')}
          <input type="date" name="period_end" required value="${days.end}"></label>
      </div>`,
      request(fields) {
        const typed = (field: string) => String(fields.get(field) ?? '').trim();
        const period_start = typed('period_start');
        const period_end = typed('period_end');
        // Dates as YYYY-MM-DD sort as text, so '2025-03-01' > '2025-02-28' is refused, while a
        // range of a single day passes.
        if (!typed('name') || !period_start || !period_end || period_start > period_end) {
          throw new WrongField(
            typed('name') ? 'period_end' : 'name',
            'Review a real target date range and draft name.',
          );
        }
        return {
          path: '/budget-plans/copy',
          body: {
            source_plan_id: draft.plan_id,
            expected_revision: revision,
            name: typed('name'),
            period_start,
            period_end,
          },
        };
      },
      // The name is that of the source, the days are those of the request: the person confirms
      // what will be sent.
      question: ({ body }) => [
        'Copy {version} to {start} → {end}. Save a draft only.',
        { version: nameOf(plan), ...daysOf(body.period_start, body.period_end) },
      ],
      confirmText: 'Create draft revision',
      status: 'draft',
    };
  },
};

/** How a version holds what is spent, and the request that says so. */
const controls = (
  { draft, plan, revision }: Version,
  more: Readonly<Record<string, unknown>> = {},
): Pick<Terms, 'fields' | 'request'> => ({
  fields: html`<div class="grid2">
    <label class="f">${inMarkup('Control mode')}
      <select name="control_mode">${modes(draft.control_mode ?? plan.control_mode)}</select></label>
    <label class="f">${inMarkup('Warning threshold (%)')}
      <input type="number" name="warn_percent" min="1" max="100" step="1" required value="${draft.warn_percent ?? plan.warn_percent}"></label>
  </div>`,
  request(fields) {
    const percent = String(fields.get('warn_percent'));
    // Takes 1 to 9, 10 to 99 and 100. '0', '05', '1.5' and an empty field fail, so `Number` below
    // gets whole digits only.
    if (!/^([1-9]\d?|100)$/.test(percent)) {
      throw new WrongField('warn_percent', 'Choose a whole warning threshold from 1 to 100.');
    }
    const control_mode = fields.get('control_mode');
    // One PATCH carries the mode, the percentage and whatever `more` holds, so an activation sets
    // its status together with its controls.
    return {
      method: 'PATCH',
      path: `/budget-plans/${encodeURIComponent(draft.plan_id)}`,
      body: { expected_revision: revision, control_mode, warn_percent: Number(percent), ...more },
    };
  },
});

/**
 * If `chosen` is none of the modes, no option is marked and the browser shows the first one,
 * 'Track only'.
 */
const modes = (chosen: unknown) =>
  safeHtml(
    Object.entries(MODES)
      .map(([mode, label]) => {
        const selected = safeHtml(mode === chosen ? 'selected' : '');
        return html`<option value="${mode}" data-i18n="${label}" ${selected}>${say(label)}</option>`;
      })
      .join(''),
  );

/**
 * Called twice: with the version when the terms are built, then with the request when the person
 * is asked. A body with 'warn' and 80 therefore reads "Warn" and "80", whatever the version had
 * before.
 */
const controlsQuestion =
  ({ plan }: Version, sentence: string): Terms['question'] =>
  ({ body }) => [
    sentence,
    {
      version: nameOf(plan),
      ...daysOf(plan.period_start, plan.period_end),
      mode: say(MODES[body.control_mode as keyof typeof MODES]),
      percent: String(body.warn_percent),
    },
  ];

const nameOf = ({ name, version_no }: Fields) => `${name} · v${version_no}`;
const daysOf = (start: unknown, end: unknown) => ({ start: fmt.date(start), end: fmt.date(end) });

/**
 * An empty list, which only a copy or a held request can bring here, gives a table with its head
 * alone.
 */
function allocationTable(allocations: readonly Fields[], currency: string): string {
  // Most versions are for one month, and it stands above the table.
  const hasMonths = new Set(allocations.map(({ month }) => month)).size > 1;
  const row = ({ account_code, account_name, account_active, month, limit_amount }: Fields) => html`<tr>
      <td><bdi data-no-i18n>${accountTitle({ code: account_code, name: account_name })}${hasMonths ? ` · ${month}` : ''}</bdi>
        ${account_active ? '' : inMarkup('· inactive')}</td>
      <td class="num" data-no-i18n>${fmt.money(String(limit_amount), currency)}</td>
    </tr>`;
  return html`<div class="table-wrap" role="region" aria-label="Actual budget allocations" tabindex="0"><table class="table">
    <thead><tr>
      <th scope="col">${inMarkup('Actual expense account')}</th>
      <th scope="col" class="num">${inMarkup('Limit')}</th>
    </tr></thead>
    <tbody>${safeHtml(allocations.map(row).join(''))}</tbody>
  </table></div>`;
}
