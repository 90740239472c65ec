import type { Database } from 'sql.js';
import type { LocalDatabase } from '../../packages/database/local-database.ts';
import {
  bringUpToDate,
  LOCAL_SCHEMA_VERSION,
  layOutNewBook,
  schemaVersion,
} from '../../packages/database/migrations.ts';
import type { DeviceIdentity } from '../../packages/database/open-book.ts';
import type { SqliteLike, SqlStatements } from '../../packages/database/sqlite-like.ts';
import { nextTurn } from '../platform/next-turn.ts';
import type { Platform } from '../platform/platform.ts';
import { carryOwn, openBeside } from './book-beside.ts';
import type { BookClaim } from './book-claims.ts';
import type { BookFile } from './book-file.ts';
import { claimForTenant } from './book-owner.ts';
import { renewWhileQuiet } from './image-renewal.ts';
import type { ImageStore } from './image-store.ts';
import { BrowserLocalDatabase, createSyncCursor } from './local-database.ts';
import { LocalDatabaseAdapter } from './local-database-adapter.ts';
import { createSqliteAdapter, wrapSqliteLikeImmediate } from './sqlite-adapter.ts';
import { lastNumberIn } from './sync/last-change.ts';
import { piecesOf, type TrackedDatabase } from './tracked-database.ts';

const AT_ONCE_MS = 10;

export interface BookOpening {
  tracked: TrackedDatabase;
  /** Opens the file of another book, of which nothing is stored. */
  openFile(file: BookFile): TrackedDatabase;
  identity: DeviceIdentity;
  store: ImageStore;
  claim: BookClaim;
  /** Asks for the right to the stored book again after it was closed. */
  claimAgain(): Promise<BookClaim>;
  /** Changes nothing in it. So a copy can be kept of a book that doesn't open, as that of a later release. */
  asItIs?: boolean;
}

/** Brings a loaded book up to date, and from then on stores whatever is written into it. */
export async function openStoredBook(
  platform: Platform,
  { tracked: first, openFile, identity, store, claim, claimAgain, asItIs = false }: BookOpening,
): Promise<LocalDatabaseAdapter> {
  let tracked = first;
  const plain = handleOf(tracked.database);
  let adapter: LocalDatabaseAdapter | null = null;
  /** False when the last save didn't reach the device, or may not. */
  let stored = claim.unsaved === null;
  let saving: Promise<unknown> = Promise.resolve();
  let stopRenewing: () => Promise<void> = async () => {};

  const saveAfter = <T>(work: () => T): T => (adapter ? adapter._saveAfter(work) : work());

  const noted = (sql: string, work: () => void) =>
    saveAfter(() => {
      work();
      adapter?._noteWrite(sql);
    });

  /** What the book writes through. The engine and the downloads never see the adapter, so the watch stands here. */
  const watched: SqliteLike = {
    ...plain,
    exec: (sql) => noted(sql, () => plain.exec(sql)),
    run: (sql, params) => noted(sql, () => plain.run(sql, params)),
    transaction: (body) => saveAfter(() => plain.transaction(body)),
    close,
  };

  function close(): void {
    if (!adapter) return;
    let unsaved: BookFile | null = null;
    try {
      if (adapter._hasOpenTransaction()) plain.exec('ROLLBACK');
      if ((adapter._dirty || !stored) && holdsUnsentWork(plain)) unsaved = tracked.file();
    } finally {
      adapter = null;
      tracked.database.close();
      claim.release(unsaved, Promise.allSettled([saving, stopRenewing()]));
    }
  }

  const book = new (bookClass())(watched, identity);
  const isBroughtUpToDate = !asItIs && (await makeReady(book, plain, stored, platform));

  adapter = new LocalDatabaseAdapter(book, platform);
  adapter._rawDb = tracked.database;
  adapter.writtenRows = () => tracked.writtenRows();
  adapter._persist = async () => {
    if (!adapter) return;
    stored = false;
    const save = store.save(tracked);
    saving = save;
    stored = await save;
  };
  adapter.quarantineImage = async (label) => {
    await adapter?.flush();
    return store.keepCopy(label, piecesOf(tracked.file().copy()));
  };
  adapter.discardStoredImage = async () => {
    const again = await claimAgain();
    let left = again.unsaved;
    try {
      await store.discard();
      left = null;
    } finally {
      again.release(left);
    }
  };
  const save = () => adapter?.flush() ?? Promise.resolve(false);
  if (!asItIs) stopRenewing = renewWhileQuiet(platform, { store, tracked: () => tracked, save });
  adapter.openBeside = (file) => {
    const next = openFile(file);
    return openBeside(next.database, new (bookClass())(handleOf(next.database), identity), (ready) => {
      if (!adapter || adapter._hasOpenTransaction() || holdsUnsentWork(plain)) return false;
      if (lastNumberIn(plain) > ready.cursor()) return false;
      carryOwn(plain, ready.raw());
      tracked.database.close();
      tracked = next;
      plain.moveTo(next.database);
      adapter._rawDb = next.database;
      adapter._dirty = true;
      void adapter._schedulePersist();
      return true;
    });
  };
  // What comes from the page's memory may be kept on the device by now. And no sale should have to wait for all that a new
  // release has changed in a large book.
  if ((!stored && !asItIs) || isBroughtUpToDate) {
    adapter._dirty = true;
    void adapter._schedulePersist();
  }
  return adapter;
}

const isOfLaterRelease = (db: SqlStatements): boolean =>
  db.get("SELECT 1 FROM sqlite_schema WHERE name = 'local_schema_version'") !== undefined &&
  schemaVersion(db) > LOCAL_SCHEMA_VERSION;

/** Brings a book to this release, and tells whether that has changed much. */
async function makeReady(
  book: LocalDatabase,
  db: SqliteLike,
  isStored: boolean,
  platform: Pick<Platform, 'clock'>,
): Promise<boolean> {
  const { tenantId } = book.identity;
  const hasEngine = Boolean(globalThis.ZarlenV6LocalDatabase);
  // What this release would write into the tables of a later one could spoil them.
  if (hasEngine && isOfLaterRelease(db)) book.assertUsable();
  await claimForTenant(db, tenantId);
  // Each step takes long enough for a tap to wait.
  await nextTurn();
  let isBroughtUpToDate = false;
  if (hasEngine) {
    await startNewBook(db, platform);
    // To be able to undo it, the engine would hold the old book and the new one, and never give that memory back. The book that is
    // stored stays as it was until all is done.
    if (isStored) db.exec('PRAGMA journal_mode = OFF; PRAGMA cache_spill = ON');
    isBroughtUpToDate = await inTurns(bringUpToDate(db, tenantId), platform);
    db.exec('PRAGMA cache_spill = OFF; PRAGMA journal_mode = MEMORY');
  }
  await nextTurn();
  book.migrate();
  if ('assertUsable' in book) book.assertUsable();
  await nextTurn();
  createSyncCursor(db);
  await nextTurn();
  return isBroughtUpToDate;
}

const handleOf = (database: Database) => wrapSqliteLikeImmediate(createSqliteAdapter(database));

/** The engine has hardly started when it makes its first book, and is slow for so long. */
export async function startNewBook(db: SqlStatements, platform: Pick<Platform, 'clock'>): Promise<void> {
  db.exec('BEGIN');
  await inTurns(layOutNewBook(db), platform);
  db.exec('COMMIT');
}

/** Lets the page answer between the steps. False when there were none. */
async function inTurns(steps: Iterable<unknown>, { clock }: Pick<Platform, 'clock'>): Promise<boolean> {
  let isAny = false;
  let began = clock.elapsed();
  for (const _ of steps) {
    isAny = true;
    if (clock.elapsed() - began < AT_ONCE_MS) continue;
    await nextTurn();
    began = clock.elapsed();
  }
  return isAny;
}

/**
 * Without the engine the page has only its upload queue. Whoever needs more of a book asks first whether it is the
 * engine's, so the type says what they find then.
 */
const bookClass = () => globalThis.ZarlenV6LocalDatabase ?? (BrowserLocalDatabase as unknown as typeof LocalDatabase);

/** Work that is lost for good if this book is the only place that has it. */
const holdsUnsentWork = (db: SqlStatements) =>
  db.get('SELECT 1 FROM sync_outbox UNION ALL SELECT 1 FROM sync_conflicts WHERE resolved_at IS NULL LIMIT 1') !==
    undefined || holdsDrafts(db);

/** Documents that were refused and kept for review. */
function holdsDrafts(db: SqlStatements): boolean {
  if (!db.get("SELECT 1 FROM sqlite_schema WHERE name = 'settings'")) return false;
  const posted = 'SELECT id FROM sales UNION ALL SELECT id FROM purchases';
  return (
    db.get(
      `SELECT 1 FROM settings WHERE key LIKE '["offline-stock-draft-%' AND substr(key, -36) NOT IN (${posted})`,
    ) !== undefined
  );
}
