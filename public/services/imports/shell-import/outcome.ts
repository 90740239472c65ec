import { type Phrase, say } from '../../../core/phrases.ts';
import { definiteRefusal, gotNoAnswer } from '../../../shared/api-error.ts';
import { reasonOf } from '../../../shared/reason-of.ts';
import type { ImportReply, ImportStop } from './parts.ts';

/** How an import ended. */
export interface ImportOutcome {
  /** Rows were written, or the server answered. */
  ok: boolean;
  /** How many rows were imported. */
  n?: number;
  created?: number;
  updated?: number;
  skipped?: number;
  rejected?: number;
  /** Every reason of a refused file, or what the server refused. */
  errors?: readonly string[];
  /** What the person was told. */
  error?: string;
  refused?: 'chart-shaped' | 'party-shaped';
  /** The business or the person changed meanwhile, and nothing was shown. */
  stale?: true;
  /** The entry of opening balances. */
  entryId?: string;
}

/** What else there is to say of an import that the server answered. */
export function noteOf({ refused, stopped }: ImportReply): string {
  const notes: string[] = [];
  const [first] = refused;
  if (first) notes.push(say(['{count} row(s) failed: {reason}', { count: refused.length, reason: first.error }]));
  if (stopped) {
    const { count, from } = stopped;
    const rest = say(['stopped: {count} row(s) not sent, from imported row {from}', { count, from }]);
    const reason = stopped.error ? ` (${whyStopped(stopped.error)})` : '';
    notes.push(`${rest}${reason}. ${say(stopped.isUncertain ? UNCERTAIN : 'Import those rows again to finish')}`);
  }
  return notes.join('; ');
}

const UNCERTAIN =
  'Nobody knows whether the last rows that were sent arrived. Import the same file again: what is there already is not added twice';

/** Why nothing was imported. */
export function unreached(stopped: Pick<ImportStop, 'error' | 'isUncertain'>): Phrase {
  const reason = whyStopped(stopped.error);
  if (definiteRefusal(stopped.error)) return ['Nothing imported: {problems}', { problems: reason }];
  if (!stopped.isUncertain) return ['Import could not reach the server: {reason}', { reason }];
  return [`Import could not reach the server: {reason}. ${UNCERTAIN}`, { reason }];
}

export function whyStopped(error: unknown): string {
  // Browsers have words of their own for it, for programmers.
  if (gotNoAnswer(error)) return say('the connection was lost');
  return reasonOf(error, say('the server could not be reached'));
}
