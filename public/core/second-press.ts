import type { Platform } from '../platform/platform.ts';

/** A double tap is over by then, and a short sentence read. */
const READS_FOR_MS = 1_000;
/** Longer than a key that is held takes to repeat itself. */
const PRESSES_ANEW_MS = 400;

/** For a button that tells or asks something before it does its work, and takes the next press for the answer. */
export interface SecondPress {
  /** Call it when the question is shown. */
  asked(): void;
  /** Whether this press can be meant as the answer: one that comes too soon can't, and a key that is held never can. */
  answers(): boolean;
}

export function secondPress({ clock }: Pick<Platform, 'clock'>): SecondPress {
  let waiting: { readonly since: number; pressedAt: number } | undefined;
  return {
    asked() {
      const since = clock.elapsed();
      waiting = { since, pressedAt: since };
    },
    answers() {
      if (!waiting) return true;
      const now = clock.elapsed();
      const isAnswer = now - waiting.since >= READS_FOR_MS && now - waiting.pressedAt >= PRESSES_ANEW_MS;
      if (isAnswer) waiting = undefined;
      else waiting.pressedAt = now;
      return isAnswer;
    },
  };
}
