/** After a request that took longer than this, its business waits as long again before the next one. */
const LONG_MS = 200;

export interface FairTurns {
  wait(who: string): Promise<void>;
}

/**
 * Lets those who ask take turns in the thread that posts, one request of each. However much one business sends at once, the
 * others wait for no more than one request of it. A turn from `wait` lasts until the work pauses for the first time.
 */
export function openFairTurns(longMs = LONG_MS): FairTurns {
  const lines = new Map<string, (() => void)[]>();
  const heavy = new Set<string>();
  let [restsUntil, isTaken] = [0, false];
  let alarm: NodeJS.Timeout | undefined;

  function letNext(): void {
    if (isTaken) return;
    clearTimeout(alarm);
    const rest = restsUntil - performance.now();
    for (const [who, line] of lines) {
      if (rest > 0 && heavy.has(who)) continue;
      const begin = line.shift();
      // Behind all others, if there is more.
      lines.delete(who);
      if (line.length > 0) lines.set(who, line);
      if (!begin) continue;
      letIn(who, begin);
      return;
    }
    if (lines.size > 0 && rest > 0) alarm = setTimeout(letNext, rest);
  }

  function letIn(who: string, begin: () => void): void {
    isTaken = true;
    const begun = performance.now();
    begin();
    // What was let in works without a pause, so this comes after it, and after whatever has arrived meanwhile.
    setImmediate(() => {
      const now = performance.now();
      const took = now - begun;
      heavy.delete(who);
      if (took > longMs) {
        heavy.add(who);
        restsUntil = now + took;
      }
      isTaken = false;
      letNext();
    });
  }

  return {
    wait: (who) =>
      new Promise((begin) => {
        const line = lines.get(who) ?? [];
        lines.set(who, line);
        line.push(begin);
        letNext();
      }),
  };
}
