/*
 * Adds up the debit and the credit of the accounts that accountSums reports and sets the two
 * totals against each other. They are compared as exact bigints, and moneyWriter turns amounts
 * into money for the answer afterwards, so no rounding for display can touch the balance check.
 */
import { magnitude, sum } from '../../../packages/shared/decimal.ts';
import { moneyWriter } from '../amounts.ts';
import type { LedgerCall } from '../feed.ts';
import { accountSums } from './account-sums.ts';

/** The sums of every account through a day, or of all there is. */
export function readTrialBalance(call: LedgerCall, asOf?: string) {
  const accounts = accountSums(call, { to: asOf });
  const [debits, credits] = [sum(accounts.map(({ debit }) => debit)), sum(accounts.map(({ credit }) => credit))];
  const money = moneyWriter(call);
  // An account with debit 500 and credit 200 shows 300 as net_debit, while its net_credit of -300
  // becomes 0.
  const above = (minor: bigint) => money(minor > 0n ? minor : 0n);
  return {
    source: 'ledger',
    canonical: true,
    currency: call.tenant.currency,
    as_of: asOf ?? null,
    balanced: debits === credits,
    totD: money(debits),
    totC: money(credits),
    difference: money(magnitude(debits - credits)),
    rows: accounts.map(({ account, type, debit, credit }) => ({
      ...account,
      type,
      d: money(debit),
      c: money(credit),
      net_debit: above(debit - credit),
      net_credit: above(credit - debit),
    })),
  };
}
