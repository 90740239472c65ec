/** How often and for how long the page did not answer a tap. */
export interface LongTasks {
  count: number;
  totalMs: number;
  maxMs: number;
}

export interface LongTaskWatch {
  readonly seen: Readonly<LongTasks>;
  stop(): void;
}

/** Counts the long tasks from the start of the page on. Where the browser reports none, the counts stay at zero. */
export function watchLongTasks(): LongTaskWatch {
  const seen: LongTasks = { count: 0, totalMs: 0, maxMs: 0 };
  try {
    const observer = new PerformanceObserver((list) => {
      for (const { duration } of list.getEntries()) {
        seen.count += 1;
        seen.totalMs += duration;
        seen.maxMs = Math.max(seen.maxMs, duration);
      }
    });
    observer.observe({ type: 'longtask', buffered: true });
    return { seen, stop: () => observer.disconnect() };
  } catch {
    return { seen, stop: () => {} };
  }
}
