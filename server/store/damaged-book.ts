import { existsSync, readFileSync, rmSync, statSync, writeFileSync } from 'node:fs';
import type { SqliteLike } from '../../packages/database/sqlite-like.ts';
import { isDamage } from '../http/errors.ts';
import { isReadable, mendIndexes } from './readable.ts';

/** Stands beside a book that may have ended a server: it is read through before anybody works with it. */
const markOf = (book: string): string => `${book}.damaged`;

export const isSuspect = (file: string): boolean => existsSync(markOf(file));
export const suspect = (file: string): void => writeFileSync(markOf(file), '');

/** What the mark says once the book was found damaged: whose it is, and of which state of the file that holds. */
interface Verdict {
  readonly name: string;
  readonly state: string;
}

/** Reads a book through that may have ended a server. One that is damaged is set aside. */
export function readThrough(file: string, book: SqliteLike, tell?: (done: number) => void): boolean {
  if (isWhole(book, tell)) {
    mendIndexes(book);
    rmSync(markOf(file), { force: true });
    return true;
  }
  try {
    writeFileSync(markOf(file), JSON.stringify({ name: nameOf(book), state: stateOf(file) } satisfies Verdict));
  } catch {
    // On a full disk it is found out anew at the next opening.
  }
  console.error(
    `The book ${file} is damaged and stays closed. Delete its files, the -wal one too, and put those of a copy there.`,
  );
  return false;
}

function isWhole(book: SqliteLike, tell?: (done: number) => void): boolean {
  try {
    return isReadable(book, tell);
  } catch (error) {
    if (isDamage(error)) return false;
    throw error;
  }
}

/** The name of the business whose book was set aside, until another file lies in its place. */
export function setAsideOf(file: string): string | undefined {
  try {
    const verdict: Verdict = JSON.parse(readFileSync(markOf(file), 'utf8'));
    return verdict.state === stateOf(file) ? verdict.name : undefined;
  } catch {
    // Mostly there is no mark. One without a verdict says that the book is still to be read through.
    return undefined;
  }
}

function stateOf(file: string): string {
  const { ino, size, mtimeMs } = statSync(file);
  return `${ino} ${size} ${mtimeMs}`;
}

/** The name of the business, as far as it can be read. */
export function nameOf(book: SqliteLike): string {
  try {
    const name = book.get('SELECT CAST(name AS BLOB) AS name FROM server_business')?.name ?? [];
    return Buffer.from(name as Uint8Array).toString();
  } catch {
    return '…';
  }
}
