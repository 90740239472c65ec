import type { ShellBook } from '../../shared/shell-records.ts';

/** Cash in hand and the default account at a bank; the book knows which accounts stand below them. */
const CASH_ACCOUNT_CODES = ['1000', '1010'];

/**
 * The accounts that are cash in every statement: those two, the ones that the tills and bank accounts are kept on, and what else
 * the business has put under "Bank & Cash".
 */
export function bookCashCodes({ accounts, banks }: Pick<ShellBook, 'accounts' | 'banks'>): string[] {
  const chart = new Set(accounts.map(({ c }) => c));
  const kept = banks.flatMap(({ x, gl }) => [x, gl].find((code) => code !== undefined && chart.has(code)) ?? []);
  const own = accounts.filter(({ k, s }) => k === 'asset' && s === 'Bank & Cash').map(({ c }) => c);
  return [...new Set([...CASH_ACCOUNT_CODES, ...kept, ...own])];
}
