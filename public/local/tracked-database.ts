/// <reference lib="es2024.arraybuffer" />
import type { Database, SqlJsStatic } from 'sql.js';

/**
 * A database in memory that knows which parts of its image the stored one lacks. A year's book is too large to be stored
 * whole after every sale.
 */
export interface TrackedDatabase {
  readonly database: Database;
  export(): Uint8Array;
  /**
   * What the stored image lacks, for `withChanges`. Null when that is longer than `most` bytes or isn't known: the whole
   * image must be stored, exported in this very turn. Not within a transaction.
   */
  changes(most: number): Uint8Array<ArrayBuffer> | null;
  /** Tells that the last of them, or that image, is stored. */
  stored(): void;
}

type Bytes = Uint8Array<ArrayBuffer>;

const BLOCK = 4_096;
/** A block with its number before it. */
const ENTRY = 4 + BLOCK;
const MEGABYTE = 1024 * 1024;
/** What a file has left to grow, whenever it must be made longer. */
const ROOM = 4 * MEGABYTE;
/** How far a file can grow in its place. Only what it needs is taken from the device. */
const LONGEST_FILE = 512 * MEGABYTE;

export function openTracked(SQL: SqlJsStatic, image = emptyImage(SQL)): TrackedDatabase {
  const changed = new Set<number>();
  const leaving = new Set<number>();
  const file = fileOf(image, (block) => changed.add(block));
  // The engine takes as its file whatever the image gives it as a copy.
  const database = new SQL.Database(Object.assign(image.subarray(), { slice: () => file }));
  // What is undone never reaches the file: the engine would cut it back into another one.
  // Undoing needs no file: nothing here outlives the page. Written to one, every commit takes twice as long.
  database.run('PRAGMA cache_spill = OFF; PRAGMA journal_mode = MEMORY');

  /** The engine moves to another file when it shortens one. Every commit writes the first block, also an idle one. */
  function isInUse(): boolean {
    changed.delete(0);
    const [version] = database.exec('PRAGMA user_version');
    database.run(`PRAGMA user_version = ${version?.values[0]?.[0]}`);
    return changed.has(0);
  }

  return {
    database,
    export: () => database.export(),
    changes(most) {
      const isKnown = isInUse();
      for (const block of changed) leaving.add(block);
      changed.clear();
      return isKnown && leaving.size * ENTRY <= most ? entriesOf(file, leaving) : null;
    },
    stored: () => leaving.clear(),
  };
}

/** The image with the changes that were stored after it, in their order. */
export function withChanges(image: Bytes, changes: readonly Bytes[]): Bytes {
  const entries = changes.flatMap((bytes) =>
    Array.from({ length: bytes.length / ENTRY }, (_, at) => {
      const entry = bytes.subarray(at * ENTRY, (at + 1) * ENTRY);
      return { start: new DataView(entry.buffer, entry.byteOffset).getUint32(0) * BLOCK, block: entry.subarray(4) };
    }),
  );
  const length = entries.reduce((longest, { start }) => Math.max(longest, start + BLOCK), image.length);
  const whole = length > image.length ? new Uint8Array(length) : image;
  if (whole !== image) whole.set(image);
  for (const { start, block } of entries) whole.set(block, start);
  return whole;
}

function emptyImage(SQL: SqlJsStatic): Uint8Array {
  const database = new SQL.Database();
  database.run('PRAGMA user_version = 0');
  const image = database.export();
  database.close();
  return image;
}

/**
 * A file that grows in its place. The engine would copy the whole book into a longer one, in the middle of the sale that
 * needs the room.
 */
function fileOf(image: Uint8Array, onWrite: (block: number) => void): Bytes {
  const buffer = growingBuffer(image.length + ROOM);
  const file = new Uint8Array(buffer);
  file.set(image);
  const write = file.set.bind(file);
  // To the engine it is never full.
  if (buffer.resizable) Object.defineProperty(file, 'length', { value: buffer.maxByteLength });
  return Object.assign(file, {
    set(bytes: ArrayLike<number>, start = 0) {
      const end = start + bytes.length;
      if (end > buffer.byteLength) buffer.resize(Math.min(end + ROOM, buffer.maxByteLength));
      write(bytes, start);
      for (let block = Math.floor(start / BLOCK); block * BLOCK < end; block += 1) onWrite(block);
    },
  });
}

/** On devices without so much address space, and in older browsers, it keeps the length that it has. */
function growingBuffer(length: number): ArrayBuffer {
  try {
    return new ArrayBuffer(length, { maxByteLength: Math.max(length, LONGEST_FILE) });
  } catch {
    return new ArrayBuffer(length);
  }
}

function entriesOf(file: Bytes, blocks: ReadonlySet<number>): Bytes {
  const entries = new Uint8Array(blocks.size * ENTRY);
  const view = new DataView(entries.buffer);
  let at = 0;
  for (const block of blocks) {
    view.setUint32(at, block);
    entries.set(file.subarray(block * BLOCK, (block + 1) * BLOCK), at + 4);
    at += ENTRY;
  }
  return entries;
}
