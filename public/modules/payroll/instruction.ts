/*
 * Routes a reviewed command to the payroll form that completes it. The fields of the command and
 * of its action are merged into one draft, and the operation picks the branch that gets it. Paying
 * a run, repaying an advance and changing compensation first look up the record concerned and
 * throw if it can no longer be acted on, so their forms don't open on something already settled.
 */
import type { Page } from '../../components/page.ts';
import { fieldsOf } from '../../services/answers/answer-reading.ts';
import { commandReviewTransport, getFromServer } from '../../services/api.ts';
import type { CommandDraft } from '../../services/command-draft-handoff.ts';
import { type AdvanceReversalDraft, reviewAdvanceReversal } from '../../services/reviews/advance-reversal-review.ts';
import { disburse, readAdvances, remit, repay } from './advances.ts';
import { prepareBatch } from './batches.ts';
import { openCompensation } from './compensation.ts';
import { readEmployees } from './employee-fields.ts';
import { type RunRow, remaining } from './run-rows.ts';
import { openCalculation } from './runs.ts';
import { openSalaryPayment } from './salary-payment.ts';

/** What somebody can dictate or type about wages. */
export const PAYROLL_COMMANDS = [
  'payroll.run',
  'payroll.pay',
  'payroll.batch',
  'payroll.advance',
  'payroll.repay',
  'payroll.advancereverse',
  'payroll.remit',
  'payroll.compensation',
  'payroll.deductions',
] as const;

/** Opens the form that finishes an instruction, as long as what it speaks of is still there. It is sent under its review. */
export async function applyInstruction(
  page: Page,
  command: CommandDraft & { readonly operation: string },
  runs: readonly RunRow[],
  changed: () => unknown,
): Promise<void> {
  const { operation, command_review_id } = command;
  // Fields of the action are spread last, so they win over fields of the same name on the command.
  // A command without an action adds nothing.
  const draft = { ...command, ...fieldsOf(command.action ?? {}) };
  // A function, so that a dialog is made only once a branch has passed its checks. The
  // compensation branch hands on the function itself.
  const dialog = () => page.dialog({ ...commandReviewTransport(command_review_id, { operation }), get: getFromServer });
  switch (operation) {
    case 'payroll.run':
      return openCalculation(page, changed, draft, dialog());
    case 'payroll.pay': {
      // A run with 0n left to pay fails this test just as an unknown id does.
      const run = runs.find((one) => one.id === draft.run_id && remaining(one) > 0n);
      if (!run) throw new Error('Reviewed run is no longer posted.');
      return openSalaryPayment(page, run, changed, draft, dialog());
    }
    case 'payroll.batch':
      return prepareBatch(page, changed, draft, dialog());
    case 'payroll.advance':
      return disburse(page, changed, draft, dialog());
    case 'payroll.repay': {
      const advance = readAdvances(await page.get('/payroll/advances')).find(({ id }) => id === draft.advance_id);
      // The optional chaining lets a missing advance fail here too, since undefined is not 'open'.
      if (advance?.status !== 'open') throw new Error('Nothing of this advance is outstanding any more.');
      return repay(page, advance, changed, draft, dialog());
    }
    case 'payroll.remit':
      return remit(page, changed, draft, dialog());
    case 'payroll.advancereverse': {
      const given: unknown = draft;
      await reviewAdvanceReversal(given as AdvanceReversalDraft, page.active, changed);
      return;
    }
    // Takes payroll.compensation, payroll.deductions and whatever else no case names.
    default: {
      const staff = readEmployees(await page.get('/employees'));
      const employee = staff.find(({ id, status }) => id === draft.employee_id && status === 'active');
      if (!employee) throw new Error('Reviewed employee is no longer active.');
      // The same draft amount means two things: a sum to keep back for deductions, otherwise the
      // pay itself.
      const said = operation === 'payroll.deductions' ? { deducted: draft.amount } : { amount: draft.amount };
      return openCompensation(page, employee, { ...said, date: draft.date, dialog });
    }
  }
}
