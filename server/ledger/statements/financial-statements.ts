import { createHash } from 'node:crypto';
import { exponentOf } from '../../../packages/shared/currency.ts';
import { refuse } from '../../http/refusal.ts';
import { shift } from '../accounts/periods.ts';
import { moneyWriter } from '../amounts.ts';
import type { LedgerCall } from '../feed.ts';
import {
  type AccountSums,
  accountSums,
  earnedBy,
  earnedSoFar,
  heldBy,
  listed,
  needOrder,
  resultOf,
  totalOf,
  withOpening,
} from './account-sums.ts';
import { cashFlowOf } from './cash-flow.ts';
import { positionOf } from './position.ts';

/** From one day to another, both included. */
export interface Period {
  readonly from: string;
  readonly to: string;
  /**
   * The day on which the business moved here, if that was the period's last or the next: the balances that came in stood at
   * its end.
   */
  readonly openedOn?: string | undefined;
}

/** The periods that a set of statements is for. */
export interface StatementPeriods extends Period {
  readonly compare_from?: string | undefined;
  readonly compare_to?: string | undefined;
  readonly openedOn?: string | undefined;
}

/** The four statements of a period, with those of an earlier one beside them. */
export function readFinancialStatements(call: LedgerCall, asked: StatementPeriods) {
  const { digest, current, comparative } = readStatements(call, asked);
  const whole = ({ from, to, statements }: BooksOfPeriod) => ({
    from,
    to,
    ...statements,
    cash_flow: tellCashFlow(call, { from, to }),
  });
  return {
    review_digest: digest,
    currency: call.tenant.currency,
    minor_exponent: exponentOf(call.tenant.currency),
    current: whole(current),
    comparative: comparative ? whole(comparative) : null,
  };
}

/** The sums of all accounts at the end of a period and before it, and the statements that they make. */
export interface BooksOfPeriod extends Period {
  readonly accounts: readonly AccountSums[];
  readonly before: readonly AccountSums[];
  readonly statements: ReturnType<typeof statementsOf>;
}

/**
 * What the statements and their notes are both made of. The digest stands for all that was posted and for every figure: whoever
 * holds a printed set can tell by it whether the books still say the same, and notes are printed only with their own statements.
 */
export function readStatements(call: LedgerCall, asked: StatementPeriods) {
  const { current: days, comparative: earlier } = periodsOf(asked);
  const current = booksOf(call, days);
  const comparative = earlier && booksOf(call, earlier);
  const { book, tenant } = call;
  const posted = book.get('SELECT COUNT(*) AS entries FROM journal_entries WHERE tenant_id = ? AND entry_date <= ?', [
    tenant.id,
    days.to,
  ]);
  const shown = [tenant.currency, days, earlier, current.statements, comparative?.statements, Number(posted?.entries)];
  const digest = createHash('sha256').update(JSON.stringify(shown)).digest('hex').slice(0, 32);
  return { digest, current, comparative };
}

function booksOf(call: LedgerCall, period: Period): BooksOfPeriod {
  const { from, to } = period;
  const accounts = withOpening(call, accountSums(call, { from, to }), period);
  const before = accountSums(call, { to: shift(from, { days: -1 }) });
  return { ...period, accounts, before, statements: statementsOf(call, period, accounts, before) };
}

function periodsOf({ from, to, compare_from, compare_to, openedOn }: StatementPeriods) {
  needOrder({ from, to });
  if (!compare_from && !compare_to) return { current: { from, to }, comparative: undefined };
  if (!compare_from || !compare_to) refuse(422, 'INVALID_PERIOD', 'Choose both days of the period to compare with.');
  needOrder({ from: compare_from, to: compare_to });
  if (compare_from <= to && compare_to >= from) {
    refuse(422, 'INVALID_PERIOD', 'The two periods share days. Choose periods that do not overlap.');
  }
  return { current: { from, to }, comparative: { from: compare_from, to: compare_to, openedOn } };
}

function statementsOf(
  call: LedgerCall,
  { to, openedOn }: Period,
  accounts: readonly AccountSums[],
  before: readonly AccountSums[],
) {
  const money = moneyWriter(call);
  const { assets, liabilities, equity } = positionOf(call, accounts, to, openedOn);
  const [income, expenses] = [earnedBy(accounts, 'Income'), earnedBy(accounts, 'Expense')];
  const result = resultOf(accounts);
  const equityOf = (sums: readonly AccountSums[]) => totalOf(heldBy(sums, 'Equity')) + earnedSoFar(sums);
  const [opening, closing] = [equityOf(before), equityOf(accounts)];
  return {
    balance_sheet: {
      assets: listed(call, 'amount', assets),
      liabilities: listed(call, 'amount', liabilities),
      equity: [
        ...listed(call, 'amount', equity),
        {
          id: BROUGHT_FORWARD,
          account_id: BROUGHT_FORWARD,
          code: '',
          name: 'Retained earnings brought forward',
          type: 'Equity',
          amount: money(earnedSoFar(accounts) - result),
        },
      ],
      total_assets: money(totalOf(assets)),
      total_liabilities: money(totalOf(liabilities)),
      retained_for_period: money(result),
      total_equity: money(closing),
    },
    profit_and_loss: {
      income: listed(call, 'amount', income),
      expenses: listed(call, 'amount', expenses),
      total_income: money(totalOf(income)),
      total_expense: money(totalOf(expenses)),
      net_profit: money(result),
    },
    equity_changes: {
      opening_minor: String(opening),
      net_profit_minor: String(result),
      direct_movement_minor: String(closing - opening - result),
      closing_minor: String(closing),
    },
  };
}

/** What earlier years earned: it stands in no account of its own. */
const BROUGHT_FORWARD = 'retained-earnings-brought-forward';

function tellCashFlow(call: LedgerCall, period: Period) {
  const flow = cashFlowOf(call, period);
  const totals = ({ inflowMinor, outflowMinor }: typeof flow.Operating) => ({
    inflowMinor: String(inflowMinor),
    outflowMinor: String(outflowMinor),
  });
  return {
    opening_minor: String(flow.openingMinor),
    net_change_minor: String(flow.closingMinor - flow.openingMinor),
    closing_minor: String(flow.closingMinor),
    operating: totals(flow.Operating),
    investing: totals(flow.Investing),
    financing: totals(flow.Financing),
  };
}
