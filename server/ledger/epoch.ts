import { refuse } from '../http/refusal.ts';
import { type LedgerCall, publishChange } from './feed.ts';
import { FEED_KINDS, type FeedKind } from './kinds.ts';

/** Which life of the book this is: a restore or a reset begins another. */
export const dataEpoch = ({ book }: Pick<LedgerCall, 'book'>): number =>
  Number(book.get('SELECT data_epoch FROM server_ledger')?.data_epoch);

/** Refuses a device that holds the book of another life; it rebuilds its own from the first change. */
export function checkEpoch(call: Pick<LedgerCall, 'book'>, epoch: number): void {
  if (epoch === dataEpoch(call)) return;
  refuse(409, 'DATA_EPOCH_CHANGED', 'The books on the server were restored or reset. This device needs a rebuild.');
}

/**
 * Begins a new life of the book, in the transaction that restored or emptied its tables. The feed starts again and
 * tells what there is now; devices notice by the epoch, which this gives.
 */
export function raiseEpoch(call: LedgerCall): number {
  const { book, tenant } = call;
  book.run('DELETE FROM server_feed');
  book.run('UPDATE stock_movements SET server_seq = NULL');
  for (const [kind, { table, ids }] of Object.entries(FEED_KINDS)) {
    const live = ids ?? `SELECT id FROM ${table} WHERE tenant_id = ? AND sync_state <> 'deleted' ORDER BY rowid`;
    for (const { id } of book.all(live, [tenant.id])) publishChange(call, kind as FeedKind, 'CREATE', String(id));
  }
  book.run('UPDATE server_ledger SET data_epoch = data_epoch + 1');
  return dataEpoch(call);
}
