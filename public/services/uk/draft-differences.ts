import { isRecord } from '../../../packages/shared/record.ts';

/**
 * Where a saved draft and what is typed differ: of a list the rows that only one of them has. Nobody finds the one changed note
 * in a draft of thousands of lines.
 */
export function draftDifferences(saved: unknown, typed: unknown): unknown {
  if (isSame(saved, typed)) return undefined;
  if (isRecord(saved) && isRecord(typed)) {
    const names = new Set([...Object.keys(saved), ...Object.keys(typed)]);
    const members = [...names].map((name) => [name, draftDifferences(saved[name], typed[name])] as const);
    return Object.fromEntries(members.filter(([, difference]) => difference !== undefined));
  }
  if (Array.isArray(saved) && Array.isArray(typed)) {
    return { saved: without(saved, typed), typed: without(typed, saved) };
  }
  return { saved: saved ?? null, typed: typed ?? null };
}

const isSame = (one: unknown, other: unknown) => JSON.stringify(one) === JSON.stringify(other);

function without(rows: readonly unknown[], others: readonly unknown[]): unknown[] {
  const known = new Set(others.map((row) => JSON.stringify(row)));
  return rows.filter((row) => !known.has(JSON.stringify(row)));
}
