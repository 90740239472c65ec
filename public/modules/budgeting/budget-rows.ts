import {
  amountIn,
  isCount,
  isIdentityText,
  isOneOf,
  isText,
  must,
  optional,
  recordOf,
} from '../../services/answers/answer-reading.ts';
import { amountMinor, chartFraction, percentOf, sumAmounts } from '../../services/financial-summary.ts';
import { validators } from '../../services/response-validators.ts';

const UNREADABLE = 'The budget of this month is unavailable.';
const identity = must(isIdentityText, UNREADABLE);
const text = optional(must(isText, UNREADABLE));

export const CONTROL_MODES = ['track', 'warn', 'block'] as const;

/** A version of the budget for a month. */
export type BudgetPlan = ReturnType<typeof readPlan>;

const readPlan = recordOf(
  {
    id: identity,
    version_no: must(isCount, UNREADABLE),
    name: must(isText, UNREADABLE),
    status: identity,
    control_mode: must(isOneOf(...CONTROL_MODES), UNREADABLE),
    warn_percent: must(isCount, UNREADABLE),
  },
  UNREADABLE,
);

export const readPlans = (answer: unknown, name = 'GET /budget-plans'): BudgetPlan[] =>
  listIn(answer, name, 'plans').map(readPlan);

/** What may be spent on an account in a month, and what was. */
export type BudgetRule = ReturnType<ReturnType<typeof ruleReader>>;

const ruleReader = (currency: string) =>
  recordOf(
    {
      id: identity,
      account_id: identity,
      limit_amount: amountIn(currency),
      actual_spent: amountIn(currency),
      remaining: amountIn(currency),
      alert: text,
      notes: text,
      account_code: text,
      account_name: text,
      account_type: text,
    },
    UNREADABLE,
  );

/** The limits of a version, and what they come to. */
export function readBudgets(answer: unknown, currency: string) {
  const rules = listIn(answer, 'GET /budgets', 'budgets').map(ruleReader(currency));
  const total = (name: 'limit_amount' | 'actual_spent') =>
    sumAmounts(
      rules.map((rule) => rule[name]),
      currency,
    );
  return {
    rules,
    totals: { limit_amount: total('limit_amount'), actual_spent: total('actual_spent') },
    over: rules.filter(({ alert }) => alert === 'over').length,
  };
}

/** How much of a limit is spent: whole percents, which may be more than 100, and the length of a bar. */
export function useOf(
  { limit_amount, actual_spent }: Pick<BudgetRule, 'limit_amount' | 'actual_spent'>,
  currency: string,
) {
  const [limit, spent] = [amountMinor(limit_amount, currency), amountMinor(actual_spent, currency)];
  return { percent: Number(percentOf(spent, limit)), fraction: chartFraction(spent, limit) };
}

/** What was posted to the account of a limit. */
export const readActivity = (answer: unknown, currency: string) =>
  listIn(answer, 'GET budget drill-down', 'rows').map((row, at) => ({
    ...readEntry(currency)(row),
    // An entry may have several lines on the account.
    id: String(at),
  }));

export type BudgetActivity = ReturnType<typeof readActivity>[number];

const readEntry = (currency: string) =>
  recordOf(
    { entry_date: identity, reference: text, source_type: text, memo: text, actual: amountIn(currency) },
    UNREADABLE,
  );

const listIn = (answer: unknown, name: string, field: string): unknown[] =>
  validators.array(validators.requiredObject(answer, name, [field])[field] ?? [], name);
