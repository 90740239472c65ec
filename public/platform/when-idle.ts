import type { Timers } from './platform.ts';

interface Waits {
  /** After this time the work is done even if the browser is busy. */
  readonly withinMs?: number;
  /** Where the browser doesn't tell when it has nothing to do. */
  readonly otherwiseMs?: number;
}

/** Runs the work as soon as the page has nothing else to do. Gives back what calls it off. */
export function whenIdle(
  { after }: Pick<Timers, 'after'>,
  work: () => void,
  { withinMs, otherwiseMs = 1_000 }: Waits = {},
): () => void {
  if (typeof requestIdleCallback !== 'function') return after(otherwiseMs, work);
  const handle = requestIdleCallback(work, withinMs === undefined ? undefined : { timeout: withinMs });
  return () => cancelIdleCallback(handle);
}

/** Await it between two steps of work for which nobody waits: whatever the page has to do comes first. */
export const idleTurn = (timers: Pick<Timers, 'after'>): Promise<void> =>
  new Promise((resolve) => void whenIdle(timers, resolve, { withinMs: 1_000, otherwiseMs: 0 }));
