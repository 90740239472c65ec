import { AccountCode } from '../../../packages/accounting-core/chart.ts';
import type { BankRegister, ShellBook } from '../../shared/shell-records.ts';

/** Cash in hand and the default account at a bank; the book knows which accounts stand below them. */
const CASH_ACCOUNT_CODES = [AccountCode.Cash, AccountCode.Bank];

/**
 * The accounts that are cash in every statement: those two, the ones that the tills and bank accounts are kept on, and what else
 * the business has put under "Bank & Cash".
 */
export function bookCashCodes({ accounts, banks }: Pick<ShellBook, 'accounts' | 'banks'>): string[] {
  const chart = new Set(accounts.map(({ c }) => c));
  const kept = banks.map((bank) => bankHeadCode(bank, accounts)).filter((code) => chart.has(code));
  const own = accounts.filter(({ k, s }) => k === 'asset' && s === 'Bank & Cash').map(({ c }) => c);
  return [...new Set([...CASH_ACCOUNT_CODES, ...kept, ...own])];
}

/** The account that a till or an account at a bank is kept on. */
export const bankHeadCode = ({ c, gl, x }: BankRegister, accounts: ShellBook['accounts']): string =>
  gl || accounts.find((head) => head.c === x)?.c || (c === 'BNK-CASH' ? AccountCode.Cash : AccountCode.Bank);
