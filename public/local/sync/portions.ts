import { MAX_PULL_CHANGES, type SyncChange } from '../../../packages/sync/wire.ts';

/** A page of changes is taken over in portions, so that whoever taps meanwhile is answered. Documents count by their lines. */

/** An opening stock has a thousand. */
export function linesIn({ payload, piece }: SyncChange): number {
  if (piece) return piece[1] - piece[0];
  const lines = typeof payload === 'string' ? undefined : payload.items;
  return Array.isArray(lines) ? Math.max(1, lines.length) : 1;
}

/** How many of the changes have so many lines together; one at least. */
export function countWithin(changes: readonly SyncChange[], most: number): number {
  let lines = 0;
  const over = changes.findIndex((change) => {
    lines += linesIn(change);
    return lines > most;
  });
  return over < 0 ? changes.length : Math.max(1, over);
}

/** Aims at portions that a tap doesn't notice, on slow phones too. */
export function portionAfter(size: number, tookMs: number, least = 8): number {
  if (tookMs > 24) return Math.max(least, Math.floor(size / 2));
  return tookMs < 8 ? Math.min(MAX_PULL_CHANGES, size * 2) : size;
}
