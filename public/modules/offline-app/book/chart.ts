import { powerOfTen, scaleDecimal, writeShortDecimal } from '../../../../packages/shared/decimal.ts';
import type {
  AccountClass,
  AccountHead,
  BankRegister,
  ShellBook,
  StoredDecimal,
} from '../../../shared/shell-records.ts';

const head = (c: string, n: string, k: AccountClass, s: string) => Object.freeze({ c, n, k, s, b: 0 });

/** The accounts with which every book starts. Code and name are the server's and the offline engine's too. */
export const CANONICAL_CHART: readonly Readonly<AccountHead>[] = Object.freeze([
  head('1000', 'Cash in Hand', 'asset', 'Bank & Cash'),
  head('1010', 'Bank Account', 'asset', 'Bank & Cash'),
  head('1100', 'Accounts Receivable', 'asset', 'Accounts Receivable'),
  head('1200', 'Inventory', 'asset', 'Inventory'),
  head('1500', 'Fixed Assets', 'asset', 'Fixed Asset'),
  head('1590', 'Accumulated Depreciation', 'asset', 'Fixed Asset'),
  head('2000', 'Accounts Payable', 'liability', 'Accounts Payable'),
  head('2100', 'Tax Payable', 'liability', 'Tax Payable'),
  head('2200', 'Accrued Expenses', 'liability', 'Accrued Expense'),
  head('3000', 'Owner Capital', 'equity', 'Capital'),
  head('3100', 'Retained Earnings', 'equity', 'Retained Earnings'),
  head('3900', 'Opening Balance Equity', 'equity', 'Reserves'),
  head('4000', 'Sales Revenue', 'revenue', 'Sales'),
  head('4100', 'Sales Returns', 'revenue', 'Sales'),
  head('5000', 'Cost of Goods Sold', 'expense', 'Cost of Sales'),
  head('6000', 'Rent', 'expense', 'Operating Expense'),
  head('6100', 'Salaries', 'expense', 'Payroll Expense'),
  head('6400', 'Depreciation Expense', 'expense', 'Depreciation'),
  head('6900', 'Other Expenses', 'expense', 'Operating Expense'),
]);

export const TAX_PAYABLE_CODE = '2100';
export const TAX_RECEIVABLE_CODE = '1300';
/** Cash in hand and the default bank head; the book's registers may name more. */
export const CASH_ACCOUNT_CODES: readonly string[] = ['1000', '1010'];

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
