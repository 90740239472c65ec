import type { CTDraft, ReliefApplication, TaxAdjustment } from '../../../public/shared/uk/ct-data.ts';
import type { AssessedRelief, BridgeStep } from '../../../public/shared/uk/ct-working.ts';
import type { ReadCall } from '../../http/route.ts';
import type { AccountsProfit } from './ct-allocation.ts';
import { findLine } from './ct-books.ts';
import { lineOf, originOf, type Register, reliefProblem } from './ct-reliefs.ts';
import type { DayRange } from './ct-tax.ts';
import type { DeclaredPeriod } from './preparation-kind.ts';

/** The way from the profit in the accounts to the one that is taxed. */
export interface Bridge {
  readonly steps: readonly BridgeStep[];
  /** Below zero for a loss. It counts only where there are no problems. */
  readonly result: bigint;
  readonly reliefs: readonly (ReliefApplication & AssessedRelief)[];
  readonly problems: readonly string[];
}

interface Facts {
  readonly accounts: AccountsProfit;
  readonly period: DeclaredPeriod;
  readonly periods: readonly DeclaredPeriod[];
  readonly register: Register;
}

/** What can't be taken leaves the profit as it is, and is a problem. */
export function bridgeProfit(call: ReadCall, draft: CTDraft, facts: Facts): Bridge {
  const { accounts, period, register } = facts;
  const steps: BridgeStep[] = [];
  const problems: string[] = [];
  let running = accounts.profit.beforeTax;
  const take = (code: string, amount: bigint, problem?: string, name = code) => {
    if (problem) problems.push(`${name}_${problem}`);
    else running += amount;
    steps.push({
      adjustment_code: code,
      sign: amount < 0n ? 'deduct' : 'add',
      amount_minor: String(amount < 0n ? -amount : amount),
      applied: !problem,
      running_profit_minor: String(running),
    });
  };

  const { share } = accounts;
  if (share !== null && share !== running) take('profit_of_other_tax_periods', share - running);

  const adjusting = {
    period,
    days: accounts.days,
    taxAccount: draft.tax_expense_account_id,
    used: new Map(register),
  };
  for (const [at, adjustment] of draft.adjustments.entries()) {
    const { adjustment_code: code, sign, amount_minor } = adjustment;
    const problem = adjustmentProblem(call, adjustment, adjusting);
    take(code, sign === 'add' ? BigInt(amount_minor) : -BigInt(amount_minor), problem, `tax_adjustment_${at + 1}`);
  }

  const assessed = new Map<ReliefApplication, string>();
  const origins = new Set<string>();
  for (const [at, relief] of inOrder(draft.relief_applications)) {
    const problem = origins.has(originOf(relief))
      ? 'is_applied_twice'
      : reliefProblem(call, relief, { ...facts, profit: running });
    origins.add(originOf(relief));
    assessed.set(relief, problem ? `Not applied: it ${problem.replaceAll('_', ' ')}` : 'Applied as assessed outside');
    take(relief.kind, -BigInt(relief.applied_minor), problem, `relief_${at + 1}`);
  }
  const reliefs = draft.relief_applications.map((relief) => told(relief, assessed.get(relief)));
  return { steps, result: running, problems, reliefs };
}

/** Allowances belong to the trade's own result; a loss of earlier years comes off what is left of it. Each with its place. */
const inOrder = (reliefs: readonly ReliefApplication[]) =>
  ['capital_allowance', 'loss_brought_forward'].flatMap((kind) =>
    [...reliefs.entries()].filter(([, relief]) => relief.kind === kind),
  );

const told = (relief: ReliefApplication, assessment = ''): ReliefApplication & AssessedRelief => ({
  ...relief,
  origin_key: originOf(relief),
  cumulative_used_minor: String(
    [relief.external_previous_use_minor, relief.previously_used_minor, relief.applied_minor]
      .map(BigInt)
      .reduce((total, amount) => total + amount),
  ),
  assessment,
});

/** Which lines of a journal an adjustment may name, and whether it gives them back or takes them off. */
const ADJUSTED = {
  accounting_depreciation: ['Expense', 'add'],
  disallowable_expense: ['Expense', 'add'],
  exempt_income: ['Income', 'deduct'],
} as const;

interface Adjusting {
  readonly period: DayRange;
  /** The days of the accounts. */
  readonly days: DayRange;
  readonly taxAccount: string;
  /** How much of each line earlier adjustments took, also those of earlier tax periods. */
  readonly used: Map<string, bigint>;
}

function adjustmentProblem(
  call: ReadCall,
  { adjustment_code: code, sign, amount_minor, ...adjustment }: TaxAdjustment,
  { period, days, taxAccount, used }: Adjusting,
): string | undefined {
  if (code === 'unsupported') return 'is_not_supported';
  if (adjustment.evidence.review_state !== 'reviewed') return 'is_not_reviewed';
  if (adjustment.period_start !== period.start || adjustment.period_end !== period.end) return 'is_for_other_days';
  const [type, direction] = ADJUSTED[code];
  if (sign !== direction) return 'goes_in_the_wrong_direction';
  const line = findLine(call, adjustment.transaction_reference, adjustment.source_line_id);
  if (line?.accountType !== type || line.date < days.start || line.date > days.end) {
    return `names_no_${type === 'Income' ? 'income' : 'expense'}_line_of_the_period`;
  }
  // The profit before tax holds none of it.
  if (line.accountId === taxAccount) return 'names_the_tax_itself';
  if (line.reversedOn !== null && line.reversedOn <= days.end) return 'names_a_reversed_journal';
  const total = (used.get(lineOf(adjustment)) ?? 0n) + BigInt(amount_minor);
  used.set(lineOf(adjustment), total);
  return total > (type === 'Income' ? -line.amount : line.amount) ? 'exceeds_its_journal_line' : undefined;
}
