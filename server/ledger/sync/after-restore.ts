import { clearedIn } from '../../../packages/sync/wire.ts';
import type { LedgerCall } from '../feed.ts';
import { raiseNumbers } from '../posting.ts';
import { dataEpoch } from './epoch.ts';

/**
 * When the books were put back to an earlier day, devices still know what came after it. They tell the highest numbers that they
 * have seen: papers with these are in people's hands, and no new document gets one of them.
 */
export function goOnBehind({ book }: Pick<LedgerCall, 'book'>, numbers: Readonly<Record<string, number>>): void {
  if (!enteredAgain({ book }).includes(clearedIn(dataEpoch({ book })))) raiseNumbers({ book }, numbers);
}

/** Notes what somebody has entered again, by the ids that it had: all devices list it, and it shall be entered once. */
export function noteEnteredAgain({ book, now }: Pick<LedgerCall, 'book' | 'now'>, ids: readonly string[]): void {
  for (const id of ids) book.run('INSERT OR IGNORE INTO server_entered_again VALUES (?, ?)', [id, now.toISOString()]);
}

export const enteredAgain = ({ book }: Pick<LedgerCall, 'book'>): string[] =>
  book.all('SELECT id FROM server_entered_again').map(({ id }) => String(id));

/** Call it once the books were cleared, and their new life has begun. */
export const missNothing = (call: Pick<LedgerCall, 'book' | 'now'>): void =>
  noteEnteredAgain(call, [clearedIn(dataEpoch(call))]);

/** When a device found that the data folder had been put back to an earlier day: `checkPast` names the new epoch after that second. */
export function putBackAt(call: Pick<LedgerCall, 'book'>): string | null {
  const epoch = dataEpoch(call);
  return epoch > 1e9 && !enteredAgain(call).includes(clearedIn(epoch)) ? new Date(epoch * 1000).toISOString() : null;
}
