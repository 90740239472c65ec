import { AccountCode } from '../../../packages/accounting-core/chart.ts';
import { sum } from '../../../packages/shared/decimal.ts';
import type { ReadCall } from '../../http/route.ts';
import { type AccountSums, earnedSoFar, heldBy, totalOf } from '../statements/account-sums.ts';
import { readStockHistory } from '../stock/stock-history.ts';
import { pounds } from './accounts-books.ts';

/** Something that has to agree before the accounts of a day can be relied on. Null where the books can't tell. */
export interface Control {
  readonly name: string;
  readonly balanced: boolean | null;
  readonly message: string;
}

/** The stock at the end of a day, by the dates of its documents, beside what the ledger says. */
export function inventoryOn(call: ReadCall, day: string) {
  const history = readStockHistory(call, { as_of: day });
  const { as_of, ledger_cost_value, movement_cost_value, difference, reconciliation_status, snapshot_revision } =
    history;
  return { as_of, ledger_cost_value, movement_cost_value, difference, reconciliation_status, snapshot_revision };
}

/** What is looked at before the figures of a day are called reconciled. */
export function controlsOn(
  call: ReadCall,
  day: string,
  accounts: readonly AccountSums[],
  inventory: ReturnType<typeof inventoryOn>,
): Control[] {
  const [debits, credits] = [sum(accounts.map(({ debit }) => debit)), sum(accounts.map(({ credit }) => credit))];
  const held = (type: string) => totalOf(heldBy(accounts, type));
  const [owned, claimed] = [held('Asset'), held('Liability') + held('Equity') + earnedSoFar(accounts)];
  const suspense = accounts.find(({ account }) => account.code === AccountCode.Suspense);
  const open = suspense ? suspense.debit - suspense.credit : 0n;
  const { difference } = inventory;
  return [
    {
      name: 'Trial balance',
      balanced: debits === credits,
      message: `Debits ${pounds(debits)}, credits ${pounds(credits)}`,
    },
    {
      name: 'Balance sheet',
      balanced: owned === claimed,
      message: `Assets ${pounds(owned)}, liabilities and equity ${pounds(claimed)}`,
    },
    withoutParty(call, day, 'Customer balances', AccountCode.AccountsReceivable),
    withoutParty(call, day, 'Supplier balances', AccountCode.AccountsPayable),
    {
      name: 'Stock',
      balanced: difference === null ? null : inventory.reconciliation_status === 'agrees',
      message: difference === null ? 'The stock has costs in other currencies' : `Difference GBP ${difference}`,
    },
    { name: 'Suspense', balanced: open === 0n, message: `${pounds(open)} still to be placed` },
    ...banksOn(call, day),
  ];
}

/** All that stands on a control account has to belong to somebody. */
function withoutParty({ book, tenant }: ReadCall, day: string, name: string, code: string): Control {
  const row = book.get(
    `SELECT CAST(COALESCE(SUM(l.debit_minor - l.credit_minor), 0) AS TEXT) AS nobodys FROM journal_lines l
     JOIN journal_entries e ON e.id = l.journal_entry_id AND e.state <> 'superseded' AND e.entry_date <= ?3
     WHERE l.party_id IS NULL AND l.account_id = (SELECT id FROM accounts WHERE tenant_id = ?1 AND code = ?2)`,
    [tenant.id, code, day],
  );
  const nobodys = BigInt(String(row?.nobodys ?? 0));
  return { name, balanced: nobodys === 0n, message: `${pounds(nobodys)} on account ${code} without a name` };
}

/** A bank account agrees once a statement of this day or a later one has been reconciled. */
const banksOn = ({ book }: ReadCall, day: string): Control[] =>
  book
    .all(
      `SELECT b.name, (SELECT MAX(statement_date) FROM server_reconciliations r WHERE r.bank_account_id = b.id) AS through
       FROM server_bank_accounts b ORDER BY b.name`,
    )
    .map(({ name, through }) => ({
      name: `Bank statement of ${name}`,
      balanced: through !== null && String(through) >= day ? true : null,
      message: through === null ? 'No statement was reconciled' : `Reconciled through ${through}`,
    }));
