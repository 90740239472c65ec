import {
  type BalanceSheetLine,
  reclassifyTradeCredits,
} from '../../../packages/accounting-core/calculators/trade-credits.ts';
import { AccountCode } from '../../../packages/accounting-core/chart.ts';
import type { LedgerCall } from '../feed.ts';
import { type AccountSums, heldBy, movedFrom } from './account-sums.ts';

/** The accounts on which customers owe, and on which suppliers are owed. */
const TRADE = `('${AccountCode.AccountsReceivable}', '${AccountCode.AccountsPayable}')`;

/** A line of the position. What customers paid too much stands on their account, but among what the business owes. */
type Line = readonly [Pick<AccountSums, 'account' | 'type'>, bigint];

/**
 * What the business has and owes at the end of a day, from the sums of its accounts through that day. What one customer has paid
 * too much isn't taken off what the others owe; with suppliers it is the same. Devices present their own book by the same rule.
 */
export function positionOf(
  call: LedgerCall,
  accounts: readonly AccountSums[],
  day = '9999-12-31',
  openedOn: string | undefined = undefined,
) {
  const linesOf = (type: string) =>
    heldBy(accounts, type).map(
      ([{ account }, amountMinor]): BalanceSheetLine => ({ ...account, accountId: account.id, amountMinor }),
    );
  const [assets, liabilities] = [linesOf('Asset'), linesOf('Liability')];
  const placed = accounts.map(({ account: { id, code }, type }) => ({ id, code, type }));
  reclassifyTradeCredits(placed, assets, liabilities, tradePositions(call, day, openedOn));

  const told = (type: string, lines: readonly BalanceSheetLine[]) =>
    lines.map(({ accountId: id, code, name, amountMinor }): Line => {
      return [{ account: { id, account_id: id, code, name }, type }, amountMinor];
    });
  return {
    assets: told('Asset', assets),
    liabilities: told('Liability', liabilities),
    equity: heldBy(accounts, 'Equity'),
  };
}

function tradePositions(
  { book, tenant }: LedgerCall,
  day: string,
  openedOn: string | undefined,
): ReadonlyMap<string, bigint[]> {
  const rows = book.all(
    `SELECT l.account_id, CAST(SUM(l.debit_minor - l.credit_minor) AS TEXT) AS net
     FROM journal_lines l JOIN journal_entries e ON e.id = l.journal_entry_id AND e.state <> 'superseded'
     WHERE l.account_id IN (SELECT id FROM accounts WHERE tenant_id = ?1 AND code IN ${TRADE})
       AND (e.entry_date <= ?2${openedOn ? ` OR (${movedFrom('?3')})` : ''})
     GROUP BY l.account_id, l.party_id`,
    [tenant.id, day, ...(openedOn ? [openedOn] : [])],
  );
  const positions = new Map<string, bigint[]>();
  for (const { account_id, net } of rows) {
    const parties = positions.get(String(account_id)) ?? [];
    parties.push(BigInt(String(net)));
    positions.set(String(account_id), parties);
  }
  return positions;
}
