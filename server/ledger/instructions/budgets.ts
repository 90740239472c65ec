/*
 * Turns budget commands into drafts for four instructions: setting a monthly limit, activating a
 * draft version, changing its controls and copying a version into a new one. A preparer asks for
 * what it lacks through the preparation and returns undefined until it can fill its draft.
 * Activating and changing controls start from findDraft, revising starts from the plans of a
 * month, and these three end in findPlan. That function pairs the plan's id with the revision that
 * was read, so both travel together in the draft.
 */
import type { SqlRow } from '../../../packages/database/sqlite-like.ts';
import type { Operation } from '../../../public/shared/instructions/workflows.ts';
import { CONTROL_MODES, plansOf } from '../budgets/budget-plans.ts';
import { showPage } from './assets.ts';
import type { Named } from './names.ts';
import type { Preparation, Preparer } from './preparation.ts';
import { findExpenseAccount } from './records.ts';

/** What may be spent in a month, and the versions of the budget that hold it. */
export const BUDGETS = {
  'budget.create': {
    request: () => ['POST', '/budgets'],
    prepare(preparation) {
      const { command, call, date } = preparation;
      if (!command.administration) return showPage(preparation);
      const { account_name: said, month: named } = command.administration;
      // What has no account of its own would share a limit with everything else.
      const account = findExpenseAccount(preparation, said, null);
      const limit_amount = preparation.amount(command.total, 'Say how much may be spent in a month.');
      // Without a named month the date of the instruction decides, so 2025-03-14 gives 2025-03. A
      // malformed month falls back as well, after monthOf has asked for it, which is why a filled
      // month alone doesn't prove the answer complete.
      const month = monthOf(preparation, named) ?? date.slice(0, 7);
      const plans = plansOf(call, month);
      // The limit goes into the first draft of that month. Without one, plan_id stays null, and
      // the notice below is told if an approved version exists.
      const draft = plans.find(({ status }) => status === 'draft');
      if (!account || !limit_amount || !preparation.isComplete) return undefined;
      if (!draft && plans.some(({ status }) => status === 'approved')) {
        preparation.told.settlement = [
          'The budget of {month} is approved already, and this limit begins a new version by itself. To keep the other limits, copy that budget first.',
          { month },
        ];
      }
      const terms = { month, account_id: account.id, limit_amount, currency: call.tenant.currency };
      return { draft: { ...terms, plan_id: draft ? String(draft.id) : null } };
    },
  },

  'budget.activate': {
    request: () => ['PATCH', '/budget-plans/-'],
    prepare(preparation) {
      const draft = findDraft(preparation);
      return draft && { draft: { ...draft, action: 'activate' } };
    },
  },

  'budget.controls': {
    request: () => ['PATCH', '/budget-plans/-'],
    prepare(preparation) {
      const { control_mode: said, warn_percent: percent } = preparation.command.administration ?? {};
      const control_mode = CONTROL_MODES.find((mode) => mode === said);
      // The pattern takes 1 to 99 without a leading zero, and 100 itself: "80" passes, while "0",
      // "05", "101" and "12.5" don't. No percent at all is valid too and leaves the term out of
      // the draft.
      const isPercent = !percent || /^(?:[1-9]\d?|100)$/.test(percent);
      if (!isPercent) preparation.need('Say from 1 to 100 percent when to warn.');
      // Looked up even after a bad percent, so the version can be asked for in the same pass.
      const draft = findDraft(preparation);
      if (!draft || !isPercent) return undefined;
      const terms = { ...(control_mode && { control_mode }), ...(percent && { warn_percent: Number(percent) }) };
      return { draft: { ...draft, ...terms, action: 'controls' } };
    },
  },

  'budget.revise': {
    request: () => ['POST', '/budget-plans/copy'],
    prepare(preparation) {
      const { call, date, command } = preparation;
      const { month, target_month: target } = command.administration ?? {};
      const plans = plansOf(call, monthOf(preparation, month) ?? date.slice(0, 7));
      const target_month = monthOf(preparation, target);
      // The approved version is proposed for copying, or else the first one that plansOf lists.
      const plan = findPlan(preparation, plans, plans.find(({ status }) => status === 'approved') ?? plans[0]);
      return plan && { draft: { ...plan, ...(target_month && { target_month }), action: 'revise' } };
    },
  },
} satisfies Partial<Record<Operation, Preparer>>;

/** The month as its field writes it. */
function monthOf(preparation: Preparation, said: string | null | undefined): string | undefined {
  // Nothing said is no mistake: the caller chooses between a default and no month. "2025-3" and
  // "2025-13" are asked for again.
  if (!said) return undefined;
  return /^\d{4}-(?:0[1-9]|1[0-2])$/.test(said) ? said : preparation.need('Choose the month.');
}

/** Finds the version of a budget that isn't approved yet: only that can be changed. */
function findDraft(preparation: Preparation) {
  const { call, command } = preparation;
  const month = monthOf(preparation, command.administration?.month);
  // Drafts without a limit are left out, and the latest period and version come first. A plan
  // passes if its period overlaps the month. The dates are compared as text, so "-31" works as an
  // upper bound in February too: a plan from 2025-01-01 to 2025-03-31 passes for 2025-02.
  const drafts = call.book
    .all(
      `SELECT * FROM server_budget_plans p WHERE status = 'draft'
       AND EXISTS (SELECT 1 FROM server_budget_caps WHERE plan_id = p.id) ORDER BY period_start DESC, version_no DESC`,
    )
    .filter(
      ({ period_start: start, period_end: end }) =>
        !month || (String(start) <= `${month}-31` && String(end) >= `${month}-01`),
    );
  if (drafts.length === 0) {
    showPage(preparation);
    return preparation.need(
      'There is no draft of this budget with a limit in it. Set a limit first, or copy a budget.',
    );
  }
  // A single draft is the obvious choice. With several there is no default, because the wrong
  // version could be changed.
  return findPlan(preparation, drafts, drafts.length === 1 ? drafts[0] : undefined);
}

function findPlan(preparation: Preparation, plans: readonly SqlRow[], usual: SqlRow | undefined) {
  const rows = plans.map(({ id, name, version_no, status, period_start, period_end, version }) => ({
    ...({ id: String(id), name: `${name} · v${version_no}` } satisfies Named),
    secondary: `${status} · ${period_start} – ${period_end}`,
    revision: Number(version),
  }));
  // Nothing said is passed on, so the choice rests on the rows and the usual one.
  const found = preparation.find({
    key: 'entity',
    kind: 'Budget version',
    said: null,
    rows,
    usual: rows.find(({ id }) => id === usual?.id),
  });
  const { currency } = preparation.call.tenant;
  return found && { plan_id: found.id, expected_revision: found.revision, currency };
}
