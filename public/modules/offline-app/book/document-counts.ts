import { makerOf } from '../../../shared/put-off.ts';
import type { ShellBook } from '../../../shared/shell-records.ts';
import type { Shell } from '../context.ts';
import { newDocumentCounters } from './records.ts';

type Numbered = Pick<Shell, 'D' | 'SEQ'>;

/** Books that a release has saved which did not count in them. */
const uncounted = new WeakSet<ShellBook>();

/** How many of a list's payments were received, and how many it had then: nobody counts thousands again at each save. */
const received = new WeakMap<object, readonly [received: number, all: number]>();

/**
 * `SEQ` counts the listed purchases and payments, also those that others made. It is saved with them, so after the PIN the next
 * number needs none of the lists that are still being read. `isNeeded`: one that nobody has counted yet is read at once.
 */
export function countDocuments({ D, SEQ }: Numbered, isNeeded = false): void {
  const isThere = (list: 'bills' | 'payments') => !makerOf(D, list) || (isNeeded && uncounted.has(D));
  const first = newDocumentCounters();
  const learn = (kind: 'grn' | 'rcpt' | 'pay', count: number) => {
    SEQ[kind] = Math.max(SEQ[kind] || 0, first[kind] + count);
  };
  if (isThere('bills')) learn('grn', D.bills.length);
  if (!isThere('payments')) return;
  const { payments } = D;
  const [known, all] = received.get(payments) ?? [0, -1];
  const count = all === payments.length ? known : payments.filter(({ dir }) => dir >= 0).length;
  received.set(payments, [count, payments.length]);
  learn('rcpt', count);
  learn('pay', payments.length - count);
}

/** Whether `SEQ` has counted all that the book lists. */
export const isCounted = (D: ShellBook): boolean =>
  !uncounted.has(D) || !(makerOf(D, 'bills') || makerOf(D, 'payments'));

export function noteCounted(D: ShellBook, wasCounted: boolean): void {
  if (wasCounted) uncounted.delete(D);
  else uncounted.add(D);
}
