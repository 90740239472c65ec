/*
 * Reads and writes single text values by key in the book's `settings` table; a missing key and a
 * stored NULL both read as undefined, and a second write replaces the first.
 */
import type { SqliteLike } from '../../../packages/database/sqlite-like.ts';

/** What the book notes for itself on this device. */
export function readSetting(db: Pick<SqliteLike, 'get'>, key: string): string | undefined {
  const value = db.get('SELECT value FROM settings WHERE key = ?', [key])?.value;
  return value == null ? undefined : String(value);
}

export function writeSetting(db: Pick<SqliteLike, 'run'>, key: string, value: string): void {
  db.run('INSERT INTO settings (key, value) VALUES (?, ?) ON CONFLICT (key) DO UPDATE SET value = excluded.value', [
    key,
    value,
  ]);
}
