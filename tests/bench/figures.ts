/** One line of the table that `npm run bench` prints. The lines of one name are printed as one. */
export interface Figure {
  figure: string;
  /** In a book as large as the limit is meant for. */
  large?: number;
  /** In a book a tenth as large. */
  small?: number;
  /** In a large shop, on this machine. */
  laptop?: number;
  /** … and slowed down to a cheap phone. */
  phone?: number;
  limit: number;
  /** Where it is another one for the phone. */
  'phone limit'?: number;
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

/** What three of four take at most, and what all do. */
export function mostAndAll(times: readonly number[]): readonly [most: number, all: number] {
  const sorted = times.toSorted((a, b) => a - b);
  return [sorted[Math.ceil(0.75 * sorted.length) - 1] ?? Number.NaN, sorted.at(-1) ?? Number.NaN];
}
