import { accessSync, constants, rmSync, statSync, truncateSync } from 'node:fs';
import { dirname } from 'node:path';
import Database from 'libsql';
import type { SqliteLike, SqlRow, SqlValue } from '../packages/database/sqlite-like.ts';
import { callLibrary } from './end-thread.ts';

const STATEMENTS_KEPT = 500;
/** How many kilobytes of a book stay in memory: the parts of a large one that every posting touches. */
const CACHE = 32_000;

const MB = 1024 * 1024;
const PAGE = 4096;
/** How large a book may become, so that nobody fills the disk for all others. */
const LARGEST = (Number(process.env.ZARLEN_BOOK_MB) || 10_240) * MB;
/**
 * What SQLite may take of this process's memory. Whatever needs more fails alone; without a limit, the process would end. It ends,
 * too, over a text that is longer than a script's can be, which is 512 MB: with no more memory than that, there is none.
 */
const MEMORY = 512 * MB;
/**
 * From the soft limit on, open books give their caches to what is asked: full of caches, the memory would refuse the next book. What
 * is sorted for long lists goes to a file once it is large, or they would fail. That is quicker, too, for writes within others, as
 * rows of a list: in memory, each statement would go through all pages that the row has changed so far.
 */
const LIMITS = `
      PRAGMA max_page_count = ${LARGEST / PAGE};
      PRAGMA hard_heap_limit = ${MEMORY};
      PRAGMA soft_heap_limit = ${MEMORY * 0.75};
      PRAGMA temp_store = FILE;`;

const WRITES = /^\s*(?:INSERT|UPDATE|DELETE|REPLACE)\b/i;
const SETTING = /^\s*(?:PRAGMA|SAVEPOINT|RELEASE) [^;]*$/i;
/** How long a write waits for one of another thread or server. */
const BUSY_MS = 5000;

const LASTING = 'PRAGMA journal_mode = WAL; PRAGMA synchronous = FULL;';
/** For a file that nobody needs after a sudden end, so that it doesn't wait for the disk. */
const PASSING = 'PRAGMA journal_mode = MEMORY; PRAGMA synchronous = OFF;';

export const openPassing = (path: string): SqliteLike => openSqlite(path, undefined, PASSING);

/**
 * Takes away a closed file that nobody needs. The library lets go of it when memory is cleared, and SQLite stops all threads for as
 * long as that takes: with gigabytes in it, every shop would wait for the disk to free them.
 */
export function dropPassing(path: string): void {
  try {
    truncateSync(path);
    rmSync(path);
  } catch {
    // There is none, or the disk keeps it until the next start. What was done with it is done: a restore hasn't failed over that.
  }
}

/**
 * Opens a SQLite file (or ":memory:") that keeps every commit it has answered for, also through a power cut. `enter` is
 * called before each statement.
 */
export function openSqlite(path: string, enter?: () => void, safety = LASTING): SqliteLike {
  const call = <T>(work: () => T): T => {
    try {
      return callLibrary(work);
    } catch (error) {
      if (isFull(error) && isLargest(path)) throw Object.assign(error, { code: 'BOOK_FULL' });
      throw isClosedFile(error) ? new ClosedFileError(path, error) : error;
    }
  };
  const file = call(() => new Database(path));
  const execute = (sql: string) => call(() => file.exec(sql));
  const isWriting = () => callLibrary(() => file.inTransaction);
  try {
    // First the patience: another server may be opening or closing the very file. Without recursive triggers, a REPLACE would delete
    // posted rows behind the back of their guards.
    execute(`
      PRAGMA busy_timeout = ${BUSY_MS};
      ${safety}
      ${LIMITS}
      PRAGMA foreign_keys = ON;
      PRAGMA recursive_triggers = ON;
      PRAGMA cache_size = -${CACHE};`);
  } catch (error) {
    callLibrary(() => file.close());
    throw error;
  }
  const statements = new Map<string, Prepared>();
  let depth = 0;
  let lost: unknown;
  /** What is written after SQLite itself has ended the transaction would be kept without the rest of it. */
  const needWhole = () => {
    if (lost) throw lost;
  };

  const prepared = (sql: string) => {
    enter?.();
    const known = statements.get(sql);
    if (known) return known;
    if (statements.size >= STATEMENTS_KEPT) statements.clear();
    const made = callLibrary(() => {
      const statement = file.prepare(sql);
      const columns = statement.columns().map(({ name }) => name);
      // The library takes three times as long over a row with names.
      if (columns.length > 0) statement.raw();
      return { statement, columns };
    });
    statements.set(sql, made);
    return made;
  };

  const transaction: SqliteLike['transaction'] = (body) => {
    needWhole();
    const [begin, commit, undo] =
      depth === 0
        ? ['BEGIN IMMEDIATE', 'COMMIT', 'ROLLBACK']
        : [`SAVEPOINT s${depth}`, `RELEASE s${depth}`, `ROLLBACK TO s${depth}; RELEASE s${depth}`];
    execute(begin);
    depth += 1;
    try {
      const value = body();
      execute(commit);
      return value;
    } catch (error) {
      // SQLite itself ends the transaction on a full disk, for example.
      if (isWriting()) execute(undo);
      else lost = error;
      throw error;
    } finally {
      depth -= 1;
      if (depth === 0) lost = undefined;
    }
  };
  /**
   * A statement that gave up waiting for the write of another server stays open in this library, and from then on the file is read as it
   * was at that moment. What begins a transaction doesn't, so that does the waiting.
   */
  const whole = <T>(sql: string, work: () => T): T => (WRITES.test(sql) && !isWriting() ? transaction(work) : work());

  return {
    transaction,
    exec(sql) {
      // It may change a table's columns, of which kept statements would know nothing. A setting doesn't: who changed one for each write
      // would leave thousands of statements, and memory that the library gives back only much later.
      if (!SETTING.test(sql)) statements.clear();
      enter?.();
      execute(sql);
    },
    run(sql, params = []) {
      needWhole();
      const { statement } = prepared(sql);
      whole(sql, () => call(() => statement.run(bound(params))));
    },
    get(sql, params = []) {
      const { statement, columns } = prepared(sql);
      const values = whole(sql, () => callLibrary(() => statement.get(bound(params)))) as RawRow | undefined;
      return values && named(columns, values);
    },
    all(sql, params = []) {
      const { statement, columns } = prepared(sql);
      const rows = whole(sql, () => callLibrary(() => statement.all(bound(params)))) as RawRow[];
      return rows.map((values) => named(columns, values));
    },
    close() {
      if (!file.open) return;
      statements.clear();
      try {
        // A snapshot leaves the log to those who write. Left open, its transaction would hold the log until memory is cleared.
        // And who writes elsewhere takes care of it: nobody here waits for them.
        execute(isWriting() ? 'ROLLBACK' : 'PRAGMA busy_timeout = 0; PRAGMA wal_checkpoint(TRUNCATE)');
      } catch {
        // On a full disk, for example. Nothing is lost: the next opening reads the log beside the file.
      }
      callLibrary(() => file.close());
    },
  };
}

/** Writes at once or, while another server writes to the book, not at all: `isBusy` knows that error. */
export function withoutWaiting(book: SqliteLike, write: () => void): void {
  book.exec('PRAGMA busy_timeout = 0');
  try {
    write();
  } finally {
    book.exec(`PRAGMA busy_timeout = ${BUSY_MS}`);
  }
}

/** Reads a file as it is at this moment, whatever is written to it until `close`. Nothing can be written through it. */
export function openSnapshot(path: string): SqliteLike {
  const file = openSqlite(path);
  // The open transaction also tells `close` not to move the log into the file, for which others would have to wait.
  file.exec('PRAGMA query_only = ON; BEGIN');
  file.get('SELECT 1 FROM sqlite_schema');
  return file;
}

/** Reads a book as it stands at this moment, whatever others write to it meanwhile. */
export function inOneLook<T>(book: SqliteLike, read: () => T): T {
  book.exec('SAVEPOINT look');
  try {
    return read();
  } finally {
    book.exec('RELEASE look');
  }
}

export const isFull = (error: unknown): error is Error =>
  error instanceof Error && 'code' in error && error.code === 'SQLITE_FULL';

/** SQLite says the same of a full disk. What was to be written is taken back, so the file is somewhat smaller than it may be. */
const isLargest = (path: string) => 2 * (statSync(path, { throwIfNoEntry: false })?.size ?? 0) > LARGEST;

/** The library has no code for a file that it can't even open. */
const isClosedFile = (error: unknown): boolean =>
  error instanceof Error && 'code' in error && /^$|^SQLITE_(CANTOPEN|READONLY)/.test(String(error.code));

/** SQLite has only a number for it, such as 14. Whoever reads the log needs the file, and what is wrong with it. */
class ClosedFileError extends Error {
  readonly code = 'SQLITE_CANTOPEN';

  constructor(path: string, cause: unknown) {
    const reasons = [path, `${path}-wal`, `${path}-shm`, dirname(path)].flatMap(refusalOfSystem);
    super(reasons.join(' ') || `The file ${path} can't be opened or written.`, { cause });
  }
}

function refusalOfSystem(path: string): string[] {
  try {
    accessSync(path, constants.R_OK | constants.W_OK);
    return [];
  } catch (error) {
    const { code, message } = error as NodeJS.ErrnoException;
    if (code === 'ENOENT') return [];
    return [code === 'EACCES' ? `${path} belongs to another user: give it to the one that runs the server.` : message];
  }
}

interface Prepared {
  readonly statement: Database.Statement;
  readonly columns: readonly string[];
}

type RawRow = readonly SqlValue[];

/**
 * Half an emoji, as JSON writes it. Taken out of the JSON it is no text, and over that the library ends the whole process.
 * What stands before it tells what isn't one: an escaped backslash, and two halves that make one sign.
 */
const HALF_SIGN = /\\\\|\\ud[89ab][\da-f]{2}\\ud[c-f][\da-f]{2}|(\\ud[89a-f][\da-f]{2})/gi;
const inWholeSigns = (text: string) => text.replace(HALF_SIGN, (found, half) => (half ? '\\ufffd' : found));

/**
 * The library binds every number as a real; a whole one must arrive as an integer, as it does in the page. Over a
 * boolean, which only careless code hands in, it would end the whole process. Text is read up to its first NUL: two codes
 * that differ behind it would come back as one, and a backup with both could not be restored.
 */
const bound = (params: readonly (SqlValue | boolean)[]) =>
  params.map((value) => {
    if (typeof value === 'string') return inWholeSigns(value.replaceAll('\0', ''));
    return typeof value === 'boolean' || Number.isSafeInteger(value) ? BigInt(value as number) : value;
  });

function named(columns: readonly string[], values: RawRow): SqlRow {
  const row: SqlRow = {};
  columns.forEach((column, at) => {
    const value = values[at] ?? null;
    row[column] = value instanceof Uint8Array ? new Uint8Array(value) : value;
  });
  return row;
}
