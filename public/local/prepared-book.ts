import type { Platform } from '../platform/platform.ts';
import { startSqlEngine } from './sql-engine.ts';
import { createSqliteAdapter } from './sqlite-adapter.ts';
import { startNewBook } from './stored-book.ts';

let prepared: Promise<Uint8Array | null> | undefined;

/** Lays out an empty book, of which any business can make its first one: a phone takes longer for it than for the sign-in. */
export function prepareBook(platform: Pick<Platform, 'clock'>): void {
  prepared ??= layOut(platform).catch(() => null);
}

/** Null where nobody has asked for one, or it failed. */
export const preparedBook = async (): Promise<Uint8Array | null> => (await prepared) ?? null;

async function layOut(platform: Pick<Platform, 'clock'>): Promise<Uint8Array> {
  const SQL = await startSqlEngine();
  const database = new SQL.Database();
  try {
    await startNewBook(createSqliteAdapter(database), platform);
    return database.export();
  } finally {
    database.close();
  }
}
