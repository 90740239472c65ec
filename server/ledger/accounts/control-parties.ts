import { PAYABLES, RECEIVABLES } from '../../../public/shared/owed.ts';
import { refuse } from '../../http/refusal.ts';
import type { LedgerCall } from '../feed.ts';
import { liveAccount } from './accounts.ts';

/** Credits and advances are part of what a party owes or is owed. */
const PARTY_OF: ReadonlyMap<unknown, string> = new Map([
  ...RECEIVABLES.map((code) => [code, 'customer'] as const),
  ...PAYABLES.map((code) => [code, 'supplier'] as const),
]);

/** Whether the account says what customers or suppliers owe, so that each amount on it names one of them. */
export const isOnControl = (call: LedgerCall, accountId: string): boolean =>
  PARTY_OF.has(liveAccount(call, accountId).code);

/**
 * Refuses a line that people may not write by hand: on an account out of use or kept in another currency, or on a control
 * account without the customer or supplier whom it concerns.
 */
export function needParty(call: LedgerCall, accountId: string, partyId: string | null | undefined): void {
  const account = liveAccount(call, accountId);
  if (account.active !== 1)
    refuse(409, 'ACCOUNT_INACTIVE', ['{name} is no longer in use.', { name: String(account.name) }]);
  const { currency } = call.tenant;
  if (account.currency !== null && account.currency !== currency) {
    refuse(422, 'CURRENCY_MISMATCH', [
      '{name} is kept in {currency}, these books in {home}.',
      { name: String(account.name), currency: String(account.currency), home: currency },
    ]);
  }
  const type = PARTY_OF.get(account.code);
  if (!type) return;
  const party = partyId && call.book.get('SELECT 1 FROM parties WHERE id = ? AND party_type = ?', [partyId, type]);
  if (party) return;
  const values = { account: String(account.name) };
  if (type === 'customer') {
    refuse(422, 'PARTY_REQUIRED', ['Choose the customer whom the amount on {account} concerns.', values]);
  }
  refuse(422, 'PARTY_REQUIRED', ['Choose the supplier whom the amount on {account} concerns.', values]);
}
