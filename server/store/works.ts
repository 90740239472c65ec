import { mkdirSync } from 'node:fs';
import { join } from 'node:path';
import type { SqliteLike } from '../../packages/database/sqlite-like.ts';
import { openSqlite } from '../sqlite.ts';

/**
 * What one server alone does while others may share the folder with it, such as bringing a book up to date, and how far it is. Nobody
 * needs it after their end: a work ends with its server.
 */
export interface Works {
  /** Takes on a work, which is `done` so far. False while a server is at it, or nobody is to begin it again yet. */
  take(work: Work, done?: number): boolean;
  /** Whether a server is at it. */
  has(work: Work): boolean;
  /** How many of a kind all servers are at. */
  count(kind: string): number;
  /** Says how far it is, up to 1. */
  tell(work: Work, done: number): void;
  /** How far it is; undefined when nobody is at it, or says nothing of it. */
  doneOf(work: Work): number | undefined;
  /** It is done, or given up. Nobody begins it again for `restMs`. */
  end(work: Work, restMs?: number): void;
  close(): void;
}

/** A kind of work, and the business whose book it is about, or the digest of the request. */
export type Work =
  'webhooks' | `${'renewal' | 'restore' | 'backup' | 'daily backup' | 'copy' | 'costs' | 'write'} ${string}`;

/** Lasts no longer than the servers, so nobody waits for the disk. */
const UNSAFE = 'PRAGMA journal_mode = WAL; PRAGMA synchronous = OFF;';
const NEWS = 0.01;

export function openWorks(folder: string, server: string, now: () => number): Works {
  const file = openFile(folder);
  const told = new Map<Work, number>();
  return {
    take: (work, done) =>
      unlessFull(true, () => {
        const taken = file.get(
          `INSERT INTO works (name, server, done) VALUES (?, ?, ?) ON CONFLICT DO UPDATE
             SET server = excluded.server, done = excluded.done, rests_until = NULL WHERE rests_until <= ?
           RETURNING 1 AS taken`,
          [work, server, done ?? null, now()],
        );
        return taken !== undefined;
      }),
    has: (work) => file.get('SELECT 1 FROM works WHERE name = ? AND rests_until IS NULL', [work]) !== undefined,
    count: (kind) =>
      Number(file.get('SELECT COUNT(*) AS n FROM works WHERE name GLOB ? AND rests_until IS NULL', [`${kind} *`])?.n),
    tell(work, done) {
      if (Math.abs(done - (told.get(work) ?? -1)) < NEWS) return;
      told.set(work, done);
      const sql =
        'INSERT INTO works (name, server, done) VALUES (?, ?, ?) ON CONFLICT DO UPDATE SET done = excluded.done';
      unlessFull(undefined, () => file.run(sql, [work, server, done]));
    },
    doneOf(work) {
      const sql = 'SELECT done FROM works WHERE name = ? AND COALESCE(rests_until > ?, 1)';
      const done = file.get(sql, [work, now()])?.done;
      return done == null ? undefined : Number(done);
    },
    end(work, restMs = 0) {
      told.delete(work);
      unlessFull(undefined, () =>
        restMs > 0
          ? file.run("UPDATE works SET server = '', rests_until = ? WHERE name = ?", [now() + restMs, work])
          : file.run('DELETE FROM works WHERE name = ?', [work]),
      );
    },
    close: file.close,
  };
}

/** Ends the works of a server that has ended, and says which they were. */
export function endWorksOf(folder: string, server: string): string[] {
  const file = openFile(folder);
  const ended = file.all('DELETE FROM works WHERE server = ? RETURNING name', [server]);
  file.close();
  return ended.map(({ name }) => String(name));
}

function openFile(folder: string): SqliteLike {
  try {
    mkdirSync(folder, { recursive: true, mode: 0o700 });
    return openTable(join(folder, 'works'));
  } catch {
    return openTable(':memory:');
  }
}

function openTable(path: string): SqliteLike {
  const file = openSqlite(path, undefined, UNSAFE);
  file.exec(`CREATE TABLE IF NOT EXISTS works
    (name TEXT PRIMARY KEY, server TEXT NOT NULL, done REAL, rests_until INTEGER) WITHOUT ROWID`);
  return file;
}

/** On a full disk each server works as if it were alone. */
function unlessFull<T>(otherwise: T, work: () => T): T {
  try {
    return work();
  } catch {
    return otherwise;
  }
}
