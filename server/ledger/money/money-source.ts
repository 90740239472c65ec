import { refuse } from '../../http/refusal.ts';
import type { LedgerCall } from '../feed.ts';
import { type MoneyAccount, moneyAccounts } from './bank-accounts.ts';

/** How a form says where money comes from or goes to. */
export interface SourceChoice {
  readonly payment_method?: string | undefined;
  /** An account of the chart. */
  readonly cash_account_id?: string | undefined;
  /** A cash or bank account by the name that people gave it. */
  readonly bank_account_id?: string | undefined;
}

/** The account that holds the money; that of the method where none is named. */
export function moneySource(call: LedgerCall, choice: SourceChoice): MoneyAccount {
  const { payment_method: method, cash_account_id, bank_account_id } = choice;
  const accounts = moneyAccounts(call);
  const named = bank_account_id ?? cash_account_id;
  const way = isCash(method) ? 'cash' : 'bank';
  const account = accounts.find((one) =>
    named ? one.id === named || one.bank?.id === named : one.method === way && one.is_usual,
  );
  if (!account) refuse(422, 'BAD_PAYMENT_SOURCE', 'This cash or bank account is not in use.');
  needBookCurrency(call, account);
  if (cash_account_id && method && isCash(method) !== (account.method === 'cash')) {
    refuse(422, 'BAD_PAYMENT_SOURCE', [
      '{name} is no {kind} account.',
      { name: account.name, kind: [isCash(method) ? 'cash' : 'bank'] },
    ]);
  }
  return account;
}

/** Refuses an account at a bank that is kept in another currency: an amount of the books would stand there as one of its own. */
export function needBookCurrency(
  { tenant }: Pick<LedgerCall, 'tenant'>,
  { name, currency }: { readonly name?: unknown; readonly currency?: unknown },
): void {
  if (!currency || currency === tenant.currency) return;
  refuse(422, 'CURRENCY_MISMATCH', [
    '{name} is kept in {currency}.',
    { name: String(name), currency: String(currency) },
  ]);
}

/** What isn't handed over in cash goes through the bank. */
export const isCash = (method = 'cash'): boolean => method.toLowerCase() === 'cash';

/** Books are kept in one currency; documents in others would need rates that nobody has given. */
export function needCurrency({ tenant }: Pick<LedgerCall, 'tenant'>, currency: string | undefined): void {
  if (currency === undefined || currency === tenant.currency) return;
  refuse(422, 'CURRENCY_MISMATCH', [
    'The books of this business are kept in {currency}.',
    { currency: tenant.currency },
  ]);
}
