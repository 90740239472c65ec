import { CodedError } from '../../shared/coded-error.ts';
import { sum } from '../../shared/decimal.ts';
import { AccountCode } from '../chart.ts';

export interface BalanceSheetAccount {
  id: string;
  code: string;
  type: string;
  parentId?: string | null | undefined;
}

export interface BalanceSheetLine {
  accountId: string;
  code: string;
  name: string;
  amountMinor: bigint;
}

/** What each party owes (positive) or is owed (negative), by the account on which it stands. */
export type PartyPositions = ReadonlyMap<string, readonly bigint[]>;

/**
 * Shows on its own side of the balance sheet what customers have paid too much and what suppliers owe back, instead of
 * netting it against what the others owe or are owed. Changes the two lists in place, or neither when it refuses.
 */
export function reclassifyTradeCredits(
  accounts: readonly BalanceSheetAccount[],
  assets: BalanceSheetLine[],
  liabilities: BalanceSheetLine[],
  positions: PartyPositions,
): void {
  const families = [
    {
      root: AccountCode.AccountsReceivable,
      type: 'Asset',
      own: assets,
      other: liabilities,
      sign: 1n,
      name: 'Customer credits / advances',
    },
    {
      root: AccountCode.AccountsPayable,
      type: 'Liability',
      own: liabilities,
      other: assets,
      sign: -1n,
      name: 'Supplier prepayments / debit balances',
    },
  ];
  const byId = new Map(accounts.map((account) => [account.id, account]));

  const changes = accounts.flatMap((account) => {
    const family = families.find(({ type, root }) => account.type === type && isUnder(account, root, byId));
    const line = family?.own.find(({ accountId }) => accountId === account.id);
    if (!family || !line) return [];
    const amount = oppositeAmount(line.amountMinor, family.sign, positions.get(account.id) ?? []);
    return amount === 0n ? [] : [{ ...family, account, line, amount }];
  });

  for (const { account, line, other, name, amount } of changes) {
    line.amountMinor += amount;
    other.push({ accountId: account.id, code: account.code, name, amountMinor: amount });
  }
}

/** The balances of those parties that stand on the other side than their account. */
function oppositeAmount(presented: bigint, sign: bigint, parties: readonly bigint[]): bigint {
  const balances = parties.length > 0 ? parties.map((balance) => balance * sign) : [presented];
  if (sum(balances) !== presented) {
    throw new CodedError(
      'PARTY_CONTROL_BALANCE_MISMATCH',
      'Trade party balances do not reconcile with the control account',
    );
  }
  return -sum(balances.filter((balance) => balance < 0n));
}

/** True for the account of that code and for all below it. */
function isUnder(account: BalanceSheetAccount, code: string, byId: ReadonlyMap<string, BalanceSheetAccount>): boolean {
  const seen = new Set<BalanceSheetAccount>();
  let above: BalanceSheetAccount | undefined = account;
  while (above && !seen.has(above)) {
    if (above.code === code) return true;
    seen.add(above);
    above = above.parentId ? byId.get(above.parentId) : undefined;
  }
  return false;
}
