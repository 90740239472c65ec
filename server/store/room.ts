import { statfsSync, statSync } from 'node:fs';
import { dirname } from 'node:path';

/** Work that lays so many times a file beside it for a while. On a disk that it fills, no other shop could save a sale. */
export function needRoom(file: string, times: number): void {
  const { bavail, bsize } = statfsSync(dirname(file));
  if (bavail * bsize > times * statSync(file).size) return;
  throw Object.assign(new Error(`The disk has too little room for work on ${file}`), { code: 'SQLITE_FULL' });
}
