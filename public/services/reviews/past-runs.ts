import { fmt } from '../../core/fmt.ts';
import type { Question } from '../../core/questions.ts';
import { dueSince, type FrequencyWord } from '../../shared/recurrence.ts';
import { fiscalToday } from '../fiscal-date.ts';

/**
 * The question before an entry is saved that comes again and begins in the past: all that came due since is posted at once. A year
 * is easily mistyped, and each of them would have to be taken back.
 */
export function pastRunsQuestion(
  first: string,
  frequency: string,
  most = Number.POSITIVE_INFINITY,
): Question | undefined {
  const due = dueSince(first, frequency as FrequencyWord, fiscalToday()).slice(0, most);
  if (due.length < 2) return undefined;
  return {
    title: 'This begins in the past',
    message: [MANY_AT_ONCE, { count: due.length, first: fmt.date(first), last: fmt.date(due.at(-1)) }],
    confirmText: 'Save and post them',
    danger: true,
  };
}

const MANY_AT_ONCE =
  '{count} entries are posted at once, for {first} to {last}. If that isn’t meant, go back and change the first date.';
