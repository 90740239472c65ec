import type { SqliteLike } from '../../packages/database/sqlite-like.ts';

/**
 * One step that a file takes once. Steps run in the order of their ids, so an id begins with the day on which it was
 * written: "2026-12-26 customers". A step that has been released is never changed; the next one mends it.
 */
export interface Migration {
  readonly id: string;
  readonly sql?: string;
  /** For what SQL alone can't do; runs after `sql`, in the same transaction. */
  readonly run?: (file: SqliteLike) => void;
  /** Runs like `run`, for what takes its time: it tells how far it is, up to 1. */
  readonly fill?: (file: SqliteLike) => Iterable<number>;
}

/** Takes the steps that this file hasn't taken yet, all or none. */
export function migrate(
  file: SqliteLike,
  migrations: readonly Migration[],
  tell: (done: number) => void = () => {},
): void {
  file.transaction(() => {
    file.exec('CREATE TABLE IF NOT EXISTS server_migrations (id TEXT PRIMARY KEY, taken_at TEXT NOT NULL)');
    const taken = new Set(file.all('SELECT id FROM server_migrations').map(({ id }) => id));
    const open = migrations.filter(({ id }) => !taken.has(id)).sort((a, b) => (a.id < b.id ? -1 : 1));
    for (const [at, { id, sql, run, fill }] of open.entries()) {
      tell(at / open.length);
      if (sql) file.exec(sql);
      run?.(file);
      for (const done of fill?.(file) ?? []) tell((at + done) / open.length);
      file.run("INSERT INTO server_migrations VALUES (?, strftime('%Y-%m-%dT%H:%M:%fZ'))", [id]);
    }
  });
}
