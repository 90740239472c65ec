import { AccountCode, isOtherIncome } from '../../packages/accounting-core/chart.ts';
import { sum } from '../../packages/shared/decimal.ts';

export type ExpenseBand = 'cogs' | 'operating' | 'other';

/**
 * All that the business ever spent, by account, beside what it earned. Amounts are whole minor units as text. The server makes
 * it of its ledger and a device of its own book, by the same rule, so that their figures are the same.
 */
export interface ExpenseBreakdown {
  readonly source: 'ledger' | 'device';
  readonly scope: 'all_time';
  readonly from: null;
  readonly as_of: string;
  readonly currency: string;
  readonly total_minor: string;
  readonly cogs_minor: string;
  readonly operating_minor: string;
  readonly other_minor: string;
  /** The revenue without other income. The net profit includes both. */
  readonly net_revenue_minor: string;
  readonly other_income_minor: string;
  readonly gross_profit_minor: string;
  readonly net_profit_minor: string;
  readonly accounts: readonly ExpenseAccount[];
}

export interface ExpenseAccount {
  readonly id: string;
  readonly code: string;
  readonly name: string;
  readonly group: ExpenseBand;
  readonly debit_minor: string;
  readonly credit_minor: string;
  /** Debit less credit. */
  readonly total_minor: string;
}

/** What was posted to an account through the last day. */
export interface PostedAccount {
  readonly id: string;
  readonly code: string;
  readonly name: string;
  readonly type: string;
  readonly debit: bigint;
  readonly credit: bigint;
  /** Debit less credit without what the business brought into its book. */
  readonly net: bigint;
}

/** Other expenses, and the suspense account. */
const OTHER: readonly string[] = [AccountCode.OtherExpenses, AccountCode.Suspense];

/** Whether an expense account is part of what the sold goods cost. `group`: its group in the chart. */
export const isCostOfSales = ({ code, group }: { readonly code: string; readonly group: unknown }): boolean =>
  code === AccountCode.CostOfGoodsSold || group === 'Cost of Sales';

/** `groupOf`: the group of an account in the chart, by its code. */
export function expensesOf(
  posted: readonly PostedAccount[],
  groupOf: (code: string) => unknown,
): Omit<ExpenseBreakdown, 'source' | 'as_of' | 'currency'> {
  const ofType = (type: string) => posted.filter((account) => account.type.toLowerCase() === type);
  const income = ofType('income').map(({ code, net }) => ({
    net,
    isOther: isOtherIncome({ code, group: groupOf(code) }),
  }));
  const earned = (isOther: boolean) => -sum(income.filter((one) => one.isOther === isOther).map(({ net }) => net));
  const [revenue, otherIncome] = [earned(false), earned(true)];
  const accounts = ofType('expense').flatMap((account) => {
    const { id, code, name, net } = account;
    const { debit, credit } = withoutOpening(account);
    if (debit === 0n && credit === 0n) return [];
    return { id, code, name, band: bandOf(code, groupOf(code)), debit, credit, net };
  });
  const inBand = (band: ExpenseBand) => sum(accounts.filter((one) => one.band === band).map(({ net }) => net));
  const [cogs, operating, other] = [inBand('cogs'), inBand('operating'), inBand('other')];
  const total = cogs + operating + other;
  return {
    scope: 'all_time',
    from: null,
    total_minor: String(total),
    cogs_minor: String(cogs),
    operating_minor: String(operating),
    other_minor: String(other),
    net_revenue_minor: String(revenue),
    other_income_minor: String(otherIncome),
    gross_profit_minor: String(revenue - cogs),
    net_profit_minor: String(revenue + otherIncome - total),
    accounts: accounts.map(({ id, code, name, band, debit, credit, net }) => ({
      id,
      code,
      name,
      group: band,
      debit_minor: String(debit),
      credit_minor: String(credit),
      total_minor: String(net),
    })),
  };
}

function bandOf(code: string, group: unknown): ExpenseBand {
  if (isCostOfSales({ code, group })) return 'cogs';
  return OTHER.includes(code) ? 'other' : 'operating';
}

/** Debits and credits without the opening balance. If there was one, only their difference is known. */
function withoutOpening({ debit, credit, net }: PostedAccount): Pick<PostedAccount, 'debit' | 'credit'> {
  if (debit - credit === net) return { debit, credit };
  return net > 0n ? { debit: net, credit: 0n } : { debit: 0n, credit: -net };
}
