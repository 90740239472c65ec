import { resolve } from 'node:path';

const { ZARLEN_DATA, ZARLEN_PHONE_ORIGINS = '' } = process.env;
export const DATA_FOLDER = resolve(ZARLEN_DATA || 'data');
export const PHONE_ORIGINS: readonly string[] = ZARLEN_PHONE_ORIGINS.split(',').filter(Boolean);

/** What a server says may go to a file on a full disk; the books can still be read then. */
export function sayWhatCanBeSaid(): void {
  for (const output of [process.stdout, process.stderr]) output.on('error', () => {});
}
