import { exponentOf } from '../../../packages/shared/currency.ts';
import { writeDecimal } from '../../../packages/shared/decimal.ts';
import { refuse } from '../../http/refusal.ts';
import type { Call } from '../../http/route.ts';
import { postMoneyOpening } from '../accounts/openings.ts';
import { datedOpenings } from '../accounts/posted-openings.ts';
import { reversalDay } from '../accounts/reversal-day.ts';
import { majorText } from '../amounts.ts';
import type { LedgerCall } from '../feed.ts';
import { accountSums } from '../statements/account-sums.ts';
import { linkBankAccount, type MoneyAccount, moneyAccounts } from './bank-accounts.ts';

/** What lay in a till or at a bank when the book began, in minor units. */
export interface MoneyOpening {
  readonly accountId: string;
  readonly wanted: number;
  /** What the person saw there. */
  readonly seen: number;
}

/** Every till and bank account with what is in it by now, and what of it was there at the beginning. */
export function moneyOpenings(call: LedgerCall) {
  const balances = balancesToday(call);
  const openings = datedOpenings(call);
  return {
    /** The day before which everything lay there: money may have moved since. */
    day: reversalDay(call, firstMove(call) ?? call.today),
    accounts: moneyAccounts(call).map(({ id, code, name, currency, method, bank }) => {
      const amount = (minor: bigint | number = 0) => writeDecimal(BigInt(minor), exponentOf(currency));
      const opening = openings.get(id);
      return {
        account_id: id,
        code,
        name: bank?.name ?? name,
        currency,
        type: method,
        balance: amount(balances.get(id)),
        opening: opening ? amount(opening.net) : null,
      };
    }),
  };
}

/**
 * Says of each account what lay there. It is a state, and not one more amount: whoever says the same again, from another device
 * too, posts nothing. Who has seen another amount than the present one is told.
 */
export function stateMoneyOpenings(call: Call, stated: readonly MoneyOpening[], date: string): void {
  if (date > call.today) refuse(422, 'INVALID_DATE', 'Choose today or an earlier day.');
  const accounts = new Map(moneyAccounts(call).map((account) => [account.id, account]));
  const openings = datedOpenings(call);
  const balances = balancesToday(call);
  for (const { accountId, wanted, seen } of stated) {
    const account =
      accounts.get(accountId) ?? refuse(404, 'ACCOUNT_NOT_FOUND', 'There is no such cash or bank account.');
    needPostable(call, account, wanted);
    const { net = 0, date: openedOn } = openings.get(accountId) ?? {};
    if (net !== wanted && net !== seen) {
      refuse(409, 'OPENING_POSTED', [
        'Somebody has entered {amount} for {name} meanwhile. Open this again.',
        { amount: majorText(call, net), name: account.name },
      ]);
    }
    const left = (balances.get(accountId) ?? 0n) + BigInt(wanted - net);
    if (account.method === 'cash' && wanted < net && left < 0n) {
      refuse(422, 'INVALID_AMOUNT', [
        'With that, there would be less than nothing in {name} today.',
        { name: account.name },
      ]);
    }
    const day = openedOn ? reversalDay(call, openedOn) : date;
    if (net !== wanted) postMoneyOpening(call, { ...account, type: 'Asset' }, wanted - net, day);
    // What is counted there belongs to the list of tills and banks.
    if (!account.bank) linkBankAccount(call, accountId, { name: account.name, institution: '' });
  }
}

const balancesToday = (call: LedgerCall) =>
  new Map(accountSums(call, { to: call.today }).map(({ account, debit, credit }) => [account.id, debit - credit]));

function needPostable(call: LedgerCall, { name, currency, method }: MoneyAccount, wanted: number): void {
  if (wanted !== 0 && currency !== call.tenant.currency) {
    refuse(422, 'FX_JOURNAL_REQUIRED', 'Write 0 here. Nothing can be posted to an account in another currency.');
  }
  // A bank lends; a drawer can't hold less than nothing.
  if (wanted < 0 && method === 'cash') {
    refuse(422, 'INVALID_AMOUNT', ['There can’t have been less than nothing in {name}.', { name }]);
  }
}

function firstMove({ book, tenant, today }: LedgerCall): string | undefined {
  const ids = moneyAccounts({ book, tenant }).map(({ id }) => id);
  const row = book.get(
    `SELECT MIN(entry_date) AS day FROM account_days
     WHERE account_id IN (SELECT value FROM json_each(?)) AND entry_date <= ? AND NOT is_opening AND lines > 0`,
    [JSON.stringify(ids), today],
  );
  return row?.day ? String(row.day) : undefined;
}
