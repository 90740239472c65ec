/** One line of the table that `npm run bench` prints. The lines of one name are printed as one. */
export interface Figure {
  figure: string;
  /** In a book as large as the limit is meant for. */
  large?: number;
  /** In a book a tenth as large. */
  small?: number;
  /** In a large shop, on this machine. */
  laptop?: number;
  /** … and with its processor slowed four times. */
  phone?: number;
  limit: number;
}

declare module 'vitest' {
  interface TaskMeta {
    figures?: Figure[];
  }
}

/** What is short enough to be repeated is: a busy machine spoils single tries. */
export const median = (times: readonly number[]) => times.toSorted((a, b) => a - b)[times.length >> 1] ?? Number.NaN;

export async function timeOf(work: () => Promise<unknown>): Promise<number> {
  const began = performance.now();
  await work();
  return performance.now() - began;
}
