import { refuse } from '../../http/refusal.ts';
import { headOf, type LedgerCall, publishChange } from '../feed.ts';
import { FEED_KINDS, type FeedKind } from './kinds.ts';
import { wake } from './listeners.ts';

/** Which life of the book this is: a restore or a reset begins another. */
export const dataEpoch = ({ book }: Pick<LedgerCall, 'book'>): number =>
  Number(book.get('SELECT data_epoch FROM server_ledger')?.data_epoch);

/** Refuses a device that holds the book of another life; it rebuilds its own from the first change. */
export function checkEpoch(call: Pick<LedgerCall, 'book'>, epoch: number): void {
  if (epoch !== dataEpoch(call)) refuseBook();
}

/**
 * Refuses a device that has changes which this book never told: the data folder was put back to an earlier day. Nothing in
 * the folder says so; the first device that comes begins the new life, and the others notice by the epoch. That must stay
 * when the call is refused, so this stands outside the call's transaction.
 */
export function checkPast(call: LedgerCall, lastChange: string | undefined, since = 0): void {
  const { book, now } = call;
  const [seq = '', operation = ''] = lastChange?.split(':') ?? [];
  const told = book.get('SELECT op_id FROM server_feed WHERE seq = ?', [seq])?.op_id;
  // Of the long ids of earlier releases the book has kept the beginning.
  const isKnown = !lastChange || (told !== undefined && operation.startsWith(String(told)));
  if (isKnown && since <= headOf(call)) return;
  // The days that are gone had epochs, too, and none of them may come again.
  book.transaction(() => raiseEpoch(call, Math.floor(now.getTime() / 1000)));
  wake(call.tenant.id, 'put-back');
  refuseBook();
}

/** What a device names later on as the latest that it knows of this book. */
export function latestChange({ book }: Pick<LedgerCall, 'book'>): string | null {
  const change = book.get('SELECT seq, op_id FROM server_feed ORDER BY seq DESC LIMIT 1');
  return change ? `${change.seq}:${change.op_id}` : null;
}

const refuseBook = () =>
  refuse(409, 'DATA_EPOCH_CHANGED', 'The books on the server were restored or reset. This device needs a rebuild.');

/**
 * Begins a new life of the book, in the transaction that restored or emptied its tables. The feed starts again and
 * tells what there is now; devices notice by the epoch, which this gives. `tell` hears how far it is, up to 1.
 */
export function raiseEpoch(call: LedgerCall, least = 0, tell: (done: number) => void = () => {}): number {
  const { book, tenant } = call;
  book.run('DELETE FROM server_feed');
  book.run('DELETE FROM payment_allocation_history');
  book.run('UPDATE stock_movements SET server_seq = NULL');
  const kinds = Object.entries(FEED_KINDS).map(([kind, { table, ids }]) => {
    const live = ids ?? `SELECT id FROM ${table} WHERE tenant_id = ? AND sync_state <> 'deleted' ORDER BY rowid`;
    return { kind: kind as FeedKind, records: book.all(live, [tenant.id]) };
  });
  const all = kinds.reduce((sum, { records }) => sum + records.length, 0);
  let told = 0;
  for (const { kind, records } of kinds) {
    for (const { id } of records) {
      publishChange(call, kind, 'CREATE', String(id));
      told += 1;
      if (told % 1000 === 0) tell(told / all);
    }
    if (kind === 'payment') tellTakenBack(call);
  }
  book.run('UPDATE server_ledger SET data_epoch = MAX(data_epoch + 1, ?), erased_seq = 0', [least]);
  return dataEpoch(call);
}

/** The journal keeps what a payment posted that was taken back, and devices age by whose it was. */
function tellTakenBack(call: LedgerCall): void {
  const takenBack = "SELECT id FROM payments WHERE tenant_id = ? AND sync_state = 'deleted' ORDER BY rowid";
  for (const { id } of call.book.all(takenBack, [call.tenant.id])) {
    publishChange(call, 'payment', 'CREATE', String(id));
    publishChange(call, 'payment', 'DELETE', String(id));
  }
}
