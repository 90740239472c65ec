import type { Database, SqlJsStatic } from 'sql.js';
import type { BookRows } from '../../packages/database/open-book.ts';
import { BookFile, PART } from './book-file.ts';
import { BLOCK } from './packing.ts';

/**
 * A database in memory that knows which parts of its image the stored one lacks. A year's book is too large to be stored
 * whole after every sale.
 */
export interface TrackedDatabase {
  readonly database: Database;
  /**
   * What the stored image lacks, each piece for `writeChanges`. Null when that is longer than `most` bytes or isn't known:
   * the whole image must be stored, taken in this very turn. Not within a transaction. Earlier releases read changes only in
   * whole blocks.
   */
  changes(options?: { most?: number; inBlocks?: boolean | undefined }): Pieces | null;
  /** The whole image, in packed pieces. */
  image(): Pieces;
  /** These bytes of the image as they are now, in packed pieces. Null while the stored image, with its changes, isn't the book as it is now. */
  storedPart(start: number, end: number): readonly Bytes[] | null;
  /** The file itself. It outlives the database. */
  file(): BookFile;
  /** The length of the image. */
  size(): number;
  /** Tells that the last of them is stored. */
  stored(): void;
  /** The rows of the tables in lists that were written since the last call, also those that were undone. */
  writtenRows(): BookRows;
}

/**
 * Bytes of a book as they stood when they were asked for, whatever has been written since. A piece is copied when its turn
 * comes, so that nobody waits for all of them at once. Those that were asked for before can't be read any more.
 */
export type Pieces = Iterable<Bytes>;

type Bytes = Uint8Array<ArrayBuffer>;

/** A block with its number before it. */
const ENTRY = 4 + BLOCK;
const BLOCKS_IN_PIECE = PART / BLOCK;
/**
 * Added to the number of a block of which only a run of bytes follows, behind its start and length: a row that is added to a
 * block moves little of it.
 */
const RUN = 2 ** 31;
/** Of so many blocks it is known how they were. After a download, and where nothing is stored, there may be all. */
const MOST_REMEMBERED = 2_048;
/** A sale changes some hundred blocks. */
const MOST_SPARE = 512;

/** `isStored`: false when the stored book, if there is one, has nothing in common with this file. */
export function openTracked(SQL: SqlJsStatic, file = emptyFile(SQL), { isStored = true } = {}): TrackedDatabase {
  /** Each block as it was when the book was last stored. Null where nobody remembers. */
  const changed = new Map<number, Bytes | null>();
  const leaving = new Map<number, Bytes | null>();
  /** Nothing of the file is stored. To note each of its blocks would hold up a phone for longer than a tap may wait. */
  let isAllNew = !isStored;
  let isLeavingWhole = false;
  /** What has been written over since the last pieces were asked for. */
  let replaced: Map<number, Bytes> | null = null;
  /** Blocks that nobody needs any more. To get new memory for each takes many times as long as to fill it. */
  const spare: Bytes[] = [];
  file.beforeWrite = (start, end) => {
    for (let block = Math.floor(start / BLOCK); block * BLOCK < end; block += 1) {
      const isNew = !changed.has(block);
      const isAsked = replaced !== null && !replaced.has(block);
      if (!isNew && !isAsked) continue;
      const before = isAsked || (!isAllNew && changed.size < MOST_REMEMBERED) ? copyOf(blockOf(block)) : null;
      // An idle commit changes the first one, too, and isn't remembered.
      if (isNew) changed.set(block, block === 0 ? null : before);
      if (isAsked && before) replaced?.set(block, before);
    }
  };
  const blockOf = (block: number) => file.subarray(block * BLOCK, (block + 1) * BLOCK);
  function copyOf(block: Bytes): Bytes {
    const copy = block.length === BLOCK && spare.pop();
    if (!copy) return block.slice();
    copy.set(block);
    return copy;
  }
  // The engine takes as its file whatever the image gives it as a copy.
  const image = { length: { value: file.size }, slice: { value: () => file } };
  const database = new SQL.Database(Object.defineProperties(new Uint8Array(), image));
  // What is undone never reaches the file: the engine would cut it back into another one.
  // Undoing and sorting need no files: nothing here outlives the page. With files every commit takes twice as long, and
  // so does every sum by account.
  database.run(
    'PRAGMA cache_spill = OFF; PRAGMA journal_mode = MEMORY; PRAGMA temp_store = MEMORY; PRAGMA locking_mode = EXCLUSIVE',
  );

  let written = noRows();
  database.updateHook((_change, _database, table, row) => written.get(table)?.add(row));

  /** The engine moves to another file when it shortens one. Every commit writes the first block, also an idle one. */
  function isInUse(): boolean {
    const first = changed.get(0);
    changed.delete(0);
    const [version] = database.exec('PRAGMA user_version');
    database.run(`PRAGMA user_version = ${version?.values[0]?.[0]}`);
    const isWritten = changed.has(0);
    // An idle commit is nothing to store.
    if (first === undefined) changed.delete(0);
    else changed.set(0, first);
    return isWritten;
  }

  /** What is stored next holds all that was changed until now. */
  function take(): void {
    for (const [block, before] of changed) if (!leaving.has(block)) leaving.set(block, before);
    changed.clear();
    isLeavingWhole ||= isAllNew;
    isAllNew = false;
  }

  /** What will have been written over. With it the file is read as it stands now. */
  function beforeWrites(): ReadonlyMap<number, Bytes> {
    replaced = new Map();
    return replaced;
  }

  return {
    database,
    changes({ most = Infinity, inBlocks = false } = {}) {
      const isKnown = isInUse();
      take();
      if (!isKnown || isLeavingWhole || leaving.size * ENTRY > most) return null;
      const before = beforeWrites();
      const blocks = inBlocks ? [...leaving.keys()].map((block) => [block, null] as const) : [...leaving];
      return entriesOf(blocks, (block) => before.get(block) ?? blockOf(block));
    },
    image() {
      const isKnown = isInUse();
      take();
      return isKnown ? piecesOf(file, beforeWrites()) : piecesOf(BookFile.of(database.export()));
    },
    storedPart(start, end) {
      if (isAllNew || isLeavingWhole || changed.size > 0 || leaving.size > 0 || !isInUse()) return null;
      const parts: Bytes[] = [];
      for (let at = start; at < Math.min(end, file.size); at += PART) parts.push(file.piece(at, at + PART));
      return parts;
    },
    file: () => (isInUse() ? file : BookFile.of(database.export())),
    size: () => file.size,
    stored() {
      for (const before of leaving.values()) {
        if (before?.length === BLOCK && spare.length < MOST_SPARE) spare.push(before);
      }
      leaving.clear();
      isLeavingWhole = false;
      replaced = null;
    },
    writtenRows() {
      const rows = written;
      written = noRows();
      return rows;
    },
  };
}

/** The tables from which the page makes its lists. The others have most of the rows. */
const LISTED = ['products', 'parties', 'sales', 'purchases', 'payments', 'journal_entries', 'stock_movements'];

const noRows = () => new Map(LISTED.map((table) => [table, new Set<number>()]));

/** Brings a stored image up to date with the changes that were stored after it, in their order. */
export function writeChanges(image: BookFile, changes: readonly Bytes[]): void {
  for (const change of changes) for (const { start, bytes } of writesOf(change)) image.set(bytes, start);
}

/** Where a change writes into the image, and what. */
export function* writesOf(change: Bytes): Iterable<{ start: number; bytes: Bytes }> {
  const view = new DataView(change.buffer, change.byteOffset);
  for (let at = 0; at < change.length; ) {
    const first = view.getUint32(at);
    if (first < RUN) {
      yield { start: first * BLOCK, bytes: change.subarray(at + 4, at + ENTRY) };
      at += ENTRY;
      continue;
    }
    const length = view.getUint16(at + 6);
    yield { start: (first - RUN) * BLOCK + view.getUint16(at + 4), bytes: change.subarray(at + 8, at + 8 + length) };
    at += 8 + length;
  }
}

/** All of a file that nobody writes into, or as it was before: also its size is that of the call, not of the first piece. */
export function* piecesOf(file: BookFile, before?: ReadonlyMap<number, Bytes>, { size } = file): Pieces {
  for (let at = 0; at < size; at += PART) yield file.piece(at, Math.min(at + PART, size), before);
}

function emptyFile(SQL: SqlJsStatic): BookFile {
  const database = new SQL.Database();
  database.run('PRAGMA user_version = 0');
  const image = database.export();
  database.close();
  return BookFile.of(image);
}

/** Most of what a sale writes here is left out in the end: with new memory each time, a day's sales would take up as much as the book. */
const draft = new Uint8Array(BLOCKS_IN_PIECE * ENTRY);

function* entriesOf(blocks: readonly (readonly [number, Bytes | null])[], read: (block: number) => Bytes): Pieces {
  for (let first = 0; first < blocks.length; first += BLOCKS_IN_PIECE) {
    const part = blocks.slice(first, first + BLOCKS_IN_PIECE);
    const view = new DataView(draft.buffer);
    let at = 0;
    for (const [block, before] of part) {
      const now = read(block);
      const runs = before?.length === now.length ? runsBetween(before, now) : null;
      if (!runs) {
        view.setUint32(at, block);
        draft.set(now, at + 4);
        at += ENTRY;
        continue;
      }
      for (const [from, to] of runs) {
        view.setUint32(at, RUN + block);
        view.setUint16(at + 4, from);
        view.setUint16(at + 6, to - from);
        draft.set(now.subarray(from, to), at + 8);
        at += 8 + to - from;
      }
    }
    yield draft.slice(0, at);
  }
}

/** The runs of bytes that differ, with what lies closely between two. Null when they take up no less than the block. */
function runsBetween(before: Bytes, now: Bytes): [from: number, to: number][] | null {
  const runs: [number, number][] = [];
  let size = 0;
  for (let at = 0; at < now.length; at += 1) {
    if (now[at] === before[at]) continue;
    const last = runs.at(-1);
    if (last && at - last[1] < 8) {
      size += at + 1 - last[1];
      last[1] = at + 1;
    } else {
      size += 9;
      runs.push([at, at + 1]);
    }
  }
  return size < ENTRY ? runs : null;
}
