import { clearedIn } from '../../../packages/sync/wire.ts';
import type { LedgerCall } from '../feed.ts';
import { dataEpoch } from './epoch.ts';

/** Notes what somebody has entered again, by the ids that it had: all devices list it, and it shall be entered once. */
export function noteEnteredAgain({ book, now }: Pick<LedgerCall, 'book' | 'now'>, ids: readonly string[]): void {
  for (const id of ids) book.run('INSERT OR IGNORE INTO server_entered_again VALUES (?, ?)', [id, now.toISOString()]);
}

export const enteredAgain = ({ book }: Pick<LedgerCall, 'book'>): string[] =>
  book.all('SELECT id FROM server_entered_again').map(({ id }) => String(id));

/** Call it once the books were cleared, and their new life has begun. */
export const missNothing = (call: Pick<LedgerCall, 'book' | 'now'>): void =>
  noteEnteredAgain(call, [clearedIn(dataEpoch(call))]);

/** Whether the owner has cleared the books: what devices still know of the time before is gone on purpose. */
export const missesNothing = (call: Pick<LedgerCall, 'book'>): boolean =>
  enteredAgain(call).includes(clearedIn(dataEpoch(call)));

/** When a device found that the data folder had been put back to an earlier day: `checkPast` names the new epoch after that second. */
export function putBackAt(call: Pick<LedgerCall, 'book'>): string | null {
  const epoch = dataEpoch(call);
  return epoch > 1e9 && !missesNothing(call) ? new Date(epoch * 1000).toISOString() : null;
}
