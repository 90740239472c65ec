import { DEFAULT_CHART } from '../../../../packages/accounting-core/chart.ts';
import { powerOfTen, scaleDecimal, writeShortDecimal } from '../../../../packages/shared/decimal.ts';
import { classOfType } from '../../../shared/account-classes.ts';
import type { AccountHead, BankRegister, ShellBook, StoredDecimal } from '../../../shared/shell-records.ts';

/** Under what the accounts stand with which every book of the shell starts. */
const GROUPS: Readonly<Record<string, string>> = {
  1000: 'Bank & Cash',
  1010: 'Bank & Cash',
  1100: 'Accounts Receivable',
  1200: 'Inventory',
  1500: 'Fixed Asset',
  1590: 'Fixed Asset',
  2000: 'Accounts Payable',
  2100: 'Tax Payable',
  2200: 'Accrued Expense',
  3000: 'Capital',
  3100: 'Retained Earnings',
  3900: 'Reserves',
  4000: 'Sales',
  4100: 'Sales',
  5000: 'Cost of Sales',
  6000: 'Operating Expense',
  6100: 'Payroll Expense',
  6400: 'Depreciation',
  6900: 'Operating Expense',
};

/** Code, name and class are the server's and the offline engine's; the others of their chart come with the first pull. */
export const CANONICAL_CHART: readonly Readonly<AccountHead>[] = DEFAULT_CHART.flatMap(({ code, name, type }) => {
  const group = GROUPS[code];
  return group ? Object.freeze({ c: code, n: name, k: classOfType(type), s: group, b: 0 }) : [];
});

// For other pages and the phone application: nothing here reads these two.
export const TAX_PAYABLE_CODE = '2100';
export const TAX_RECEIVABLE_CODE = '1300';

/** The chart of a new book. The server has these accounts by itself, so there is nothing to send until one is edited. */
export const freshChart = (): AccountHead[] => CANONICAL_CHART.map((standard) => ({ ...standard, sy: 'chart' }));

export const freshBanks = (): BankRegister[] => [{ c: 'BNK-CASH', n: 'Cash in Hand', x: '', t: 'Cash', b: 0 }];

/** From the older private chart to today's. Some codes stand on both sides, so a book must go through it only once. */
const CODE_REMAP: ReadonlyMap<string, string> = new Map([
  ['1010', '1000'],
  ['1020', '1010'],
  ['1030', '1010'],
  ['1300', '1500'],
  ['1310', '1590'],
  ['2100', '2000'],
  ['2200', '2100'],
  ['2300', '2200'],
  ['3100', '3000'],
  ['3200', '3100'],
  ['4100', '4000'],
  ['4150', '4100'],
  ['5100', '5000'],
  ['5200', '6100'],
  ['5300', '6000'],
  ['5400', '6400'],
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
