import { exponentOf } from '../../../packages/shared/currency.ts';
import { sum, writeDecimal } from '../../../packages/shared/decimal.ts';
import { recordChange } from '../../business/audit.ts';
import { refuse } from '../../http/refusal.ts';
import type { Call, ReadCall } from '../../http/route.ts';
import type { Migration } from '../../store/migrations.ts';
import { findBankAccount } from '../money/bank-accounts.ts';
import { openAtFirst } from './clearing.ts';

/** Cheques and deposits that the books had before the first statement of an account, and the bank had not: somebody says which. */
export const onTheirWay: Migration = {
  id: '2026-12-31 on their way to the bank',
  sql: `CREATE TABLE server_bank_on_their_way (
    bank_account_id TEXT NOT NULL,
    entry_id TEXT NOT NULL,
    PRIMARY KEY (bank_account_id, entry_id)
  ) WITHOUT ROWID`,
};

/** A cheque is good for half a year; a busy shop has more entries than that only of its till. */
const MOST = 500;

/** What may have been on its way, the latest first. Nothing where the first statement fits the books, or is locked. */
export function listOnTheirWay(call: ReadCall, bankId: string) {
  const open = openAtFirst(call, findBankAccount(call, bankId));
  if (!open) return { day: null, missing_minor: '0', rows: [] };
  const said = new Set(saidOf(call, bankId));
  return {
    day: open.day,
    missing_minor: String(open.missing),
    rows: open.entries
      .toSorted((one, other) => (one.date < other.date ? 1 : -1))
      .slice(0, MOST)
      .map(({ id, date, reference, memo, net }) => ({
        entry_id: id,
        entry_date: date,
        reference,
        memo,
        net_minor: String(net),
        is_on_its_way: said.has(id),
      })),
  };
}

/** Keeps what was on its way. It has to come to just what the bank lacked, or the first statement would still not fit. */
export function sayOnTheirWay(call: Call, bankId: string, entryIds: readonly string[]) {
  const account = findBankAccount(call, bankId);
  const open = openAtFirst(call, account);
  if (!open) refuse(409, 'ALREADY_FITS', 'The first statement fits your books already. Press Show Entries again.');
  const chosen = open.entries.filter(({ id }) => entryIds.includes(id));
  const left = open.missing - sum(chosen.map(({ net }) => net));
  if (left !== 0n || chosen.length !== new Set(entryIds).size) {
    const amount = `${account.currency} ${writeDecimal(left, exponentOf(account.currency))}`;
    refuse(409, 'ON_THEIR_WAY', ['What you ticked leaves {amount} open. Look through the list again.', { amount }]);
  }
  const before = saidOf(call, bankId);
  call.book.run('DELETE FROM server_bank_on_their_way WHERE bank_account_id = ?', [bankId]);
  for (const { id } of chosen) call.book.run('INSERT INTO server_bank_on_their_way VALUES (?, ?)', [bankId, id]);
  recordChange(call, {
    entity: 'bank_account',
    id: bankId,
    action: 'update',
    before: { on_their_way: before.length },
    after: { on_their_way: chosen.length },
  });
  return listOnTheirWay(call, bankId);
}

const saidOf = ({ book }: ReadCall, bankId: string): string[] =>
  book
    .all('SELECT entry_id FROM server_bank_on_their_way WHERE bank_account_id = ?', [bankId])
    .map(({ entry_id }) => String(entry_id));
