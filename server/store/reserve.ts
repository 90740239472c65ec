import { statSync, truncateSync, writeFileSync } from 'node:fs';
import { dirname } from 'node:path';
import { hasRoom } from './room.ts';

const WHOLE = 8 * 1024 * 1024;
/** What a statement and the end of its transaction may write. */
const PIECE = 128 * 1024;

/**
 * Keeps some room of the disk for signing in: whoever finds it full wants to bring the books into safety first. What this gives is
 * called before each such write. It makes room, if there is none, and takes it back once there is plenty.
 */
export function openReserve(path: string, isFree = hasRoom): () => void {
  const folder = dirname(path);
  const sizeOf = () => statSync(path, { throwIfNoEntry: false })?.size ?? 0;
  let [whole, left] = [WHOLE, sizeOf()];
  const makeRoom = () => {
    if (left < whole && isFree(folder, 4 * WHOLE)) {
      try {
        writeFileSync(path, Buffer.alloc(WHOLE, 1), { mode: 0o600 });
      } catch {
        // There is no room for the whole reserve. The server makes do with this much until its next start.
        whole = sizeOf();
      }
      left = sizeOf();
    }
    while (left > 0 && !isFree(folder, PIECE)) {
      left = Math.max(0, left - PIECE);
      truncateSync(path, left);
    }
  };
  makeRoom();
  return makeRoom;
}
