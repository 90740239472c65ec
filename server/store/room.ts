import { statfsSync, statSync } from 'node:fs';
import { dirname } from 'node:path';

/**
 * So many times as much as people send has to be free on the disk, for the other shops and for the work on it: a backup grows when it
 * becomes a book, which takes its place beside the one of before.
 */
export const ROOM_LEFT = 6;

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
