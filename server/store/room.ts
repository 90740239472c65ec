import { statfsSync, statSync } from 'node:fs';
import { dirname } from 'node:path';

/** Refuses work that needs so many times the size of a file, if it would fill the disk: no shop could save a sale then. */
export const needRoom = (file: string, times: number): void => needBytes(file, times * statSync(file).size);

export function hasRoom(folder: string, bytes: number): boolean {
  const { bavail, bsize } = statfsSync(folder);
  return bavail * bsize > bytes;
}

/** Refuses work at a file for which so many bytes have to be free. */
export function needBytes(file: string, bytes: number): void {
  if (hasRoom(dirname(file), bytes)) return;
  throw Object.assign(new Error(`The disk has too little room for work on ${file}`), { code: 'SQLITE_FULL' });
}
