import type { Database } from 'sql.js';
import type { LocalBook } from '../../packages/database/open-book.ts';
import type { SqliteLike, SqlStatements } from '../../packages/database/sqlite-like.ts';
import { COPY_TABLES } from '../../packages/sync/copy.ts';
import { claimForTenant } from './book-owner.ts';
import { createSyncCursor } from './local-database.ts';

/**
 * A book of the same business that the server has made ready. It catches up beside the open one, on which people work
 * meanwhile, and then takes its place.
 */
export interface BookBeside {
  readonly book: LocalBook;
  /** Does nothing and gives false while the open book has any work that this one lacks. */
  takePlace(): boolean;
  /** Lets go of it, unless it has taken the place. */
  drop(): void;
}

/** `moveIn` does what `takePlace` promises. */
export async function openBeside(
  database: Database,
  book: LocalBook,
  moveIn: (book: LocalBook) => boolean,
): Promise<BookBeside> {
  let isIn = false;
  let isClosed = false;
  function drop(): void {
    if (!isIn && !isClosed) database.close();
    isClosed = true;
  }
  try {
    if ('assertUsable' in book && typeof book.assertUsable === 'function') book.assertUsable();
    await claimForTenant(book.raw(), book.identity.tenantId);
    createSyncCursor(book.raw());
  } catch (error) {
    drop();
    throw error;
  }
  return {
    book,
    drop,
    takePlace() {
      isIn ||= !isClosed && moveIn(book);
      return isIn;
    },
  };
}

/** What the feed tells each device anew, and what belongs to the file itself. */
const NOT_CARRIED: ReadonlySet<string> = new Set([
  ...COPY_TABLES.filter((table) => table !== 'settings'),
  'local_schema_version',
  'sync_state',
  'sync_cursor',
  // Of the device's own entries. The server's, which replace them, don't need it.
  'journal_cash_flow_evidence',
]);

/**
 * Brings over what only this device knows, such as the tax rules and policies that it keeps for offline sales. It is
 * little: the open book has hardly begun its first download.
 */
export function carryOwn(from: SqlStatements, to: SqliteLike): void {
  const schemaOf = (db: SqlStatements) =>
    db.all("SELECT type, name, sql FROM sqlite_schema WHERE sql IS NOT NULL AND name NOT LIKE 'sqlite_%'");
  const known = new Set(schemaOf(to).map(({ name }) => name));
  const schema = schemaOf(from);
  to.transaction(() => {
    to.exec('PRAGMA defer_foreign_keys = ON');
    for (const { name, sql } of schema) if (!known.has(name ?? null)) to.exec(String(sql));
    for (const { type, name } of schema) {
      if (type !== 'table' || NOT_CARRIED.has(String(name))) continue;
      // What a sale must know of a product comes with the product.
      const own = name === 'settings' ? " WHERE key NOT LIKE '%:sales-product:%'" : '';
      for (const row of from.all(`SELECT * FROM "${name}"${own}`)) {
        const columns = Object.keys(row);
        const places = columns.map(() => '?').join(', ');
        to.run(`INSERT OR IGNORE INTO "${name}" (${columns.join(', ')}) VALUES (${places})`, Object.values(row));
      }
    }
  });
  countOn(from, to);
}

/** Who remembers sums of the book tells by its count of changes whether they still hold. It must never come to the same again. */
function countOn(from: SqlStatements, to: SqliteLike): void {
  const changesOf = (db: SqlStatements) => Number(db.get('SELECT total_changes() AS n')?.n);
  const missing = changesOf(from) - changesOf(to) + 1;
  if (missing <= 0) return;
  // Without a rowid nobody is told of each row.
  to.exec('CREATE TEMP TABLE counted (n INTEGER PRIMARY KEY) WITHOUT ROWID');
  to.run(
    'WITH RECURSIVE up (n) AS (SELECT 1 UNION ALL SELECT n + 1 FROM up WHERE n < ?) INSERT INTO counted SELECT n FROM up',
    [missing],
  );
  to.exec('DROP TABLE counted');
}
