import { digestOf } from '../../recovery/submission-intents.ts';

/**
 * The id that these terms always have. A row that comes again, after a lost answer or in a file that is imported twice, is
 * known by it and adds nothing.
 */
export async function stableId(...terms: readonly unknown[]): Promise<string> {
  const digits = await digestOf(JSON.stringify(terms));
  // The marks of a UUID of version 8, which is for ids that are made of something.
  const marked = `${digits.slice(0, 12)}8${digits.slice(13, 16)}a${digits.slice(17, 32)}`;
  return marked.replace(/^(.{8})(.{4})(.{4})(.{4})/, '$1-$2-$3-$4-');
}

/** Counts how often it has met the same terms: a file may hold two rows that say the same. */
export function countRepeats(): (...terms: readonly unknown[]) => number {
  const seen = new Map<string, number>();
  return (...terms) => {
    const key = JSON.stringify(terms);
    const before = seen.get(key) ?? 0;
    seen.set(key, before + 1);
    return before;
  };
}
