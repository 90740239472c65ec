import { AccountCode, DEFAULT_CHART } from '../../../../packages/accounting-core/chart.ts';
import { powerOfTen, scaleDecimal, writeShortDecimal } from '../../../../packages/shared/decimal.ts';
import { classOfType } from '../../../shared/account-classes.ts';
import type { AccountHead, BankRegister, ShellBook, StoredDecimal } from '../../../shared/shell-records.ts';

/** Under what the accounts stand with which every book of the shell starts. */
const GROUPS: Readonly<Record<string, string>> = {
  [AccountCode.Cash]: 'Bank & Cash',
  [AccountCode.Bank]: 'Bank & Cash',
  [AccountCode.AccountsReceivable]: 'Accounts Receivable',
  [AccountCode.Inventory]: 'Inventory',
  [AccountCode.FixedAssets]: 'Fixed Asset',
  [AccountCode.AccumulatedDepreciation]: 'Fixed Asset',
  [AccountCode.AccountsPayable]: 'Accounts Payable',
  [AccountCode.TaxPayable]: 'Tax Payable',
  [AccountCode.AccruedExpenses]: 'Accrued Expense',
  [AccountCode.OwnerCapital]: 'Capital',
  [AccountCode.RetainedEarnings]: 'Retained Earnings',
  [AccountCode.OpeningBalanceEquity]: 'Reserves',
  [AccountCode.SalesRevenue]: 'Sales',
  [AccountCode.SalesReturns]: 'Sales',
  [AccountCode.CostOfGoodsSold]: 'Cost of Sales',
  [AccountCode.Rent]: 'Operating Expense',
  [AccountCode.SalariesExpense]: 'Payroll Expense',
  [AccountCode.DepreciationExpense]: 'Depreciation',
  [AccountCode.OtherExpenses]: 'Operating Expense',
};

/** Code, name and class are the server's and the offline engine's; the others of their chart come with the first pull. */
export const CANONICAL_CHART: readonly Readonly<AccountHead>[] = DEFAULT_CHART.flatMap(({ code, name, type }) => {
  const group = GROUPS[code];
  return group ? Object.freeze({ c: code, n: name, k: classOfType(type), s: group, b: 0 }) : [];
});

// For other pages and the phone application: nothing here reads these two.
export const TAX_PAYABLE_CODE = AccountCode.TaxPayable;
export const TAX_RECEIVABLE_CODE = AccountCode.TaxReceivable;

/** The chart of a new book. The server has these accounts by itself, so there is nothing to send until one is edited. */
export const freshChart = (): AccountHead[] => CANONICAL_CHART.map((standard) => ({ ...standard, sy: 'chart' }));

export const freshBanks = (): BankRegister[] => [{ c: 'BNK-CASH', n: 'Cash in Hand', x: '', t: 'Cash', b: 0 }];

/** From the older private chart to today's. Some codes stand on both sides, so a book must go through it only once. */
const CODE_REMAP: ReadonlyMap<string, string> = new Map([
  ['1010', AccountCode.Cash],
  ['1020', AccountCode.Bank],
  ['1030', AccountCode.Bank],
  ['1300', AccountCode.FixedAssets],
  ['1310', AccountCode.AccumulatedDepreciation],
  ['2100', AccountCode.AccountsPayable],
  ['2200', AccountCode.TaxPayable],
  ['2300', AccountCode.AccruedExpenses],
  ['3100', AccountCode.OwnerCapital],
  ['3200', AccountCode.RetainedEarnings],
  ['4100', AccountCode.SalesRevenue],
  ['4150', AccountCode.SalesReturns],
  ['5100', AccountCode.CostOfGoodsSold],
  ['5200', AccountCode.SalariesExpense],
  ['5300', AccountCode.Rent],
  ['5400', AccountCode.DepreciationExpense],
]);

/** No currency has more. */
const DECIMALS = 6;
const SCALE = powerOfTen(DECIMALS);

const today = (code: string) => CODE_REMAP.get(code) ?? code;

/**
 * Moves a book of an older chart to today's codes and gives the number of heads that moved. Heads that meet on one code
 * become one, with both opening balances. The saved version of the chart keeps it from happening twice.
 */
export function remapAccountCodes(
  book: Pick<ShellBook, 'accounts' | 'banks'>,
  chartVersion: number | undefined,
): number {
  if (Number(chartVersion) >= 2) return 0;
  const kept = new Map<string, AccountHead>();
  let moved = 0;
  for (const account of book.accounts) {
    const code = today(account.c);
    if (code !== account.c) moved += 1;
    account.c = code;
    const met = kept.get(code);
    if (met) met.b = addStored(met.b, account.b);
    else kept.set(code, account);
  }
  for (const standard of freshChart()) if (!kept.has(standard.c)) kept.set(standard.c, standard);
  book.accounts.splice(0, Infinity, ...kept.values());
  for (const bank of book.banks) if (bank.gl) bank.gl = today(bank.gl);
  return moved;
}

/** The exact sum of two stored balances. What can't be read counts as nothing, as it did in the older chart. */
function addStored(one: StoredDecimal, other: StoredDecimal): string {
  const [first, second] = [one, other].map((value) => (Number.isFinite(Number(value)) ? value : 0));
  return writeShortDecimal(scaleDecimal(first || 0, SCALE) + scaleDecimal(second || 0, SCALE), DECIMALS);
}
