import { type BadgeTone, badge } from '../core/badge.ts';
import type { TrustedMarkup } from '../core/markup.ts';

/** How something that comes again stands, in the same words on every page. */

const STATES = {
  active: ['Active', 'ok'],
  paused: ['Paused', 'warn'],
  cancelled: ['Cancelled', 'plain'],
  completed: ['Completed', 'info'],
} as const satisfies Record<string, readonly [word: string, tone: BadgeTone]>;

export type ScheduleState = keyof typeof STATES;

export const scheduleWord = (state: ScheduleState): string => STATES[state][0];

export function scheduleBadge(state: ScheduleState): TrustedMarkup {
  const [word, tone] = STATES[state];
  return badge(word, tone);
}
