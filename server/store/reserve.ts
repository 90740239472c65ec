import { statSync, truncateSync, writeFileSync } from 'node:fs';
import { dirname } from 'node:path';
import { hasRoom } from './room.ts';

const WHOLE = 8 * 1024 * 1024;
/** What a statement and the end of its transaction may write. */
const PIECE = 128 * 1024;

/**
 * Keeps some of the disk for signing in, so that people can still save their books when it is full. The returned function is
 * called before each such write: it gives up some of the reserve if need be, and fills it again once there is room.
 */
export function openReserve(path: string, isFree = hasRoom): () => void {
  const folder = dirname(path);
  const sizeOf = () => statSync(path, { throwIfNoEntry: false })?.size ?? 0;
  let whole = WHOLE;
  const makeRoom = () => {
    // Another server may have used some of it.
    let left = sizeOf();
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
