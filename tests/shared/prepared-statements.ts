import type { BookAdapter } from '../../packages/database/open-book.ts';
import { openSql } from '../database/book.ts';

/** An empty database behind prepared statements, as hosts of the shared rule files give it. */
export function openStatements(tables: string): Pick<BookAdapter, 'prepare'> {
  const db = openSql();
  db.exec(tables);
  return {
    prepare: (sql) => ({
      run(...params) {
        db.run(sql, params);
        const row = db.get('SELECT last_insert_rowid() AS id, changes() AS changes');
        return { lastInsertRowid: Number(row?.id), changes: Number(row?.changes) };
      },
      get: (...params) => db.get(sql, params),
      all: (...params) => db.all(sql, params),
    }),
  };
}
