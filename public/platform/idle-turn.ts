import { nextTurn } from './next-turn.ts';

const LONGEST_MS = 100;

/** As `nextTurn`, for work that nobody waits for: whatever a person has begun goes first, for a tenth of a second. */
export const idleTurn = (): Promise<void> =>
  typeof requestIdleCallback === 'function'
    ? new Promise((resolve) => void requestIdleCallback(() => resolve(), { timeout: LONGEST_MS }))
    : nextTurn();
