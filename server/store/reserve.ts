import { statSync, truncateSync, writeFileSync } from 'node:fs';
import { dirname } from 'node:path';
import { hasRoom } from './room.ts';

const WHOLE = 8 * 1024 * 1024;
/** What a statement and the end of its transaction may write. */
const PIECE = 128 * 1024;

/**
 * Keeps some room of the disk for signing in: whoever finds it full wants to bring the books into safety first. What this gives
 * makes room of it, if there is none. The next start on a disk with room fills it up again.
 */
export function openReserve(path: string, isFree = hasRoom): () => void {
  const folder = dirname(path);
  const sizeOf = () => statSync(path, { throwIfNoEntry: false })?.size ?? 0;
  try {
    if (sizeOf() < WHOLE && isFree(folder, 4 * WHOLE)) writeFileSync(path, Buffer.alloc(WHOLE, 1), { mode: 0o600 });
  } catch {
    // The server runs without it, too.
  }
  let left = sizeOf();
  return () => {
    while (left > 0 && !isFree(folder, PIECE)) {
      left = Math.max(0, left - PIECE);
      truncateSync(path, left);
    }
  };
}
