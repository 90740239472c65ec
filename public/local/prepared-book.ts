import type { SqlJsStatic } from 'sql.js';
import type { Platform } from '../platform/platform.ts';
import { startSqlEngine } from './sql-engine.ts';
import { createSqliteAdapter } from './sqlite-adapter.ts';
import { startNewBook } from './stored-book.ts';

let prepared: Promise<Uint8Array | null> | undefined;

/** Lays out an empty book, of which any business can make its first one: a phone takes longer for it than for the sign-in. */
export function prepareBook(platform: Pick<Platform, 'clock'>): void {
  prepared ??= startSqlEngine()
    .then((SQL) => layOut(SQL, platform))
    .catch(() => null);
}

/** The one that is prepared, or one that is laid out now. */
export async function preparedBook(SQL: SqlJsStatic, platform: Pick<Platform, 'clock'>): Promise<Uint8Array> {
  const book = await prepared;
  prepared = undefined;
  return book ?? layOut(SQL, platform);
}

async function layOut(SQL: SqlJsStatic, platform: Pick<Platform, 'clock'>): Promise<Uint8Array> {
  const database = new SQL.Database();
  try {
    await startNewBook(createSqliteAdapter(database), platform);
    return database.export();
  } finally {
    database.close();
  }
}
