/*
 * Turns the status of an order into a badge, with its words from one table and its tone from
 * another.
 */
import { type BadgeTone, badge } from '../../core/badge.ts';
import type { Phrase } from '../../core/phrases.ts';

interface Progress {
  readonly status: string;
  readonly ordered?: string;
  readonly received?: string;
}

/** What people call the states of an order to a supplier. */
export const ORDER_STATE_WORDS = [
  ['pending', 'Pending'],
  ['partial', 'Partially Received'],
  ['fulfilled', 'Fully Received'],
  ['cancelled', 'Cancelled'],
] as const;

const TONES: Readonly<Record<string, BadgeTone>> = { partial: 'warn', fulfilled: 'ok', cancelled: 'danger' };

export function stateBadge({ status, ordered, received }: Progress) {
  // A status outside the table is worded as Pending and toned `info`. With 4 of 10 received,
  // `partial` reads `Partial (4/10)`; without an ordered quantity it falls back to the word.
  const [, word] = ORDER_STATE_WORDS.find(([state]) => state === status) ?? ORDER_STATE_WORDS[0];
  const partly: Phrase = ['Partial ({received}/{ordered})', { received: received ?? '', ordered: ordered ?? '' }];
  return badge(status === 'partial' && ordered ? partly : word, TONES[status] ?? 'info');
}
