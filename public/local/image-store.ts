import type { BookFile } from './book-file.ts';
import { createPacking } from './packing.ts';
import { type Pieces, piecesOf, type TrackedDatabase, writesOf } from './tracked-database.ts';

type Bytes = Uint8Array<ArrayBuffer>;

const { readHead } = createPacking();

/** The code of a saved book that was read and is none: no later try opens it. */
export const BOOK_DAMAGED = 'BOOK_DAMAGED';

/** Where the image of one business's book lies while it is closed. */
export interface ImageStore {
  /** Null only when there is no saved book. One that can't be read is a failure, and stays as it is. */
  load(): Promise<BookFile | null>;
  /** Takes what it stores before its first wait. False when this device may keep nothing of the books. */
  save(book: TrackedDatabase): Promise<boolean>;
  /** Takes one step towards an image that has no need of its changes. Others may save meanwhile. */
  renew(book: TrackedDatabase): Promise<Renewal>;
  /** How much longer the changes make the next start, as a part of what the image alone takes. */
  burden(): number;
  /** Keeps a copy beside the book and gives its name once it was read back; null where a device keeps no books. */
  keepCopy(label: string, image: Pieces): Promise<string | null>;
  discard(): Promise<void>;
}

/** `unsaved`: the book has something that is to be saved first. */
export type Renewal = 'under way' | 'unsaved' | 'done';

/** The names of a business's book: its own, and that of the single book of older releases if it is this business's. */
export type BookNames = readonly [own: string, ...older: string[]];

/**
 * Where a device keeps images in parts, and beside them their numbered changes. One of them is the book. Each call takes
 * effect as a whole or not at all.
 */
export interface Shelf {
  /** The length of every part but the last. */
  readonly partSize: number;
  /** Puts a part of an image in the place of the last one of its number, in packed pieces. */
  putPart(id: string, part: number, pieces: readonly Bytes[]): Promise<void>;
  /** Makes this image the book, and drops all others. Fails when one of its parts isn't there. */
  choose(id: string, parts: number): Promise<void>;
  /** Puts changes there from this number on, and gives how many numbers they took. Null when the book is gone. */
  addChanges(id: string, first: number, changes: Pieces): Promise<number | null>;
  /** The oldest one goes first: what it changed may be older than what a later one says of the same place. */
  dropChanges(id: string, first: number, last: number): Promise<void>;
  /** Drops what belongs to no book, or not yet: an image that was never completed. */
  dropRest(): Promise<void>;
}

/** An image as it was found on the device. */
export interface StoredImage {
  /** Tells it from others, also from equal ones: what belonged to them may still lie there. */
  readonly id: string;
  /** An earlier release stored it in one piece. Its parts count only once all are there. */
  readonly isOld: boolean;
  readonly size: number;
  /** Those that lie beside it, and the number of the first. */
  readonly changes: readonly Bytes[];
  readonly firstChange: number;
}

/** Each round of renewing stores nearly the whole image anew. */
export const WORTH_RENEWING = 1 / 8;
/** To find and open one more record takes as long as to read so much. */
const SIZE_OF_READING = 32 * 1024;
/** A smaller image counts as one of this size: to read a few more changes beside it takes no time that is felt. */
const SMALL_IMAGE = 32 * 2 ** 20;

interface OpenImage {
  readonly id: string;
  isOld: boolean;
  size: number;
  /** The numbers of the oldest change and of the next one. */
  first: number;
  next: number;
  changesSize: number;
}

/** What is still to be stored before the changes up to the last one can go. */
interface Renewing {
  readonly parts: number[];
  readonly size: number;
  readonly last: number;
  readonly changesSize: number;
}

/** Most of the book is new, as after a download: to store it whole takes no longer. */
const MOST_CHANGES = 1 / 2;

/**
 * How the open book lies on the device: an image, and all that was changed since. So a save costs what it changed, however
 * large the book is. Later the changes go into the image, one part at a time. A part may be newer than the changes beside it,
 * which say the same of it or something that a later one corrects. So they can go as soon as all parts that they touch were
 * stored after them, and at every moment image and changes together are the book as it was last saved.
 */
export class StoredBook {
  /** Null while no image is the open book. */
  #image: OpenImage | null = null;
  /** The parts that changes have touched, each with the number of the last one. */
  readonly #touched = new Map<number, number>();
  #renewal: Renewing | null = null;
  #step: Promise<unknown> = Promise.resolve();
  readonly #partSize: number;

  constructor({ partSize }: Pick<Shelf, 'partSize'>) {
    this.#partSize = partSize;
  }

  get burden(): number {
    if (!this.#image) return 0;
    const { isOld, size, first, next, changesSize } = this.#image;
    const burden = (changesSize + (next - first) * SIZE_OF_READING) / Math.max(size, SMALL_IMAGE);
    // Its changes are larger, too.
    return isOld ? Math.max(burden, WORTH_RENEWING) : burden;
  }

  found({ id, isOld, size, changes, firstChange: first }: StoredImage): void {
    const changesSize = changes.reduce((sum, { length }) => sum + length, 0);
    this.#image = { id, isOld, size, first, next: first + changes.length, changesSize };
    for (const [at, change] of changes.entries()) this.#note(change, first + at);
  }

  /** Stores what the device lacks of the book. */
  async save(book: TrackedDatabase, shelf: Shelf): Promise<void> {
    const changes = book.changes({ most: book.size() * MOST_CHANGES, inBlocks: this.#image?.isOld });
    if (!changes || !(await this.#add(changes, shelf))) {
      const image = book.image();
      // Unknown until the new image is stored: if that fails, either of the two may be the book.
      this.#image = null;
      await this.#step.catch(() => {});
      this.#renewal = null;
      this.#touched.clear();
      const { id, size } = await storeImage(image, shelf);
      this.#image = { id, isOld: false, size, first: 1, next: 1, changesSize: 0 };
    }
    book.stored();
  }

  async #add(changes: Pieces, shelf: Shelf): Promise<boolean> {
    const image = this.#image;
    if (!image) return false;
    let size = 0;
    const noted = eachSeen(changes, (change) => {
      this.#note(change, image.next);
      size += change.length;
    });
    const count = await shelf.addChanges(image.id, image.next, noted);
    if (count === null) return false;
    image.next += count;
    image.changesSize += size;
    return true;
  }

  #note(change: Bytes, number: number): void {
    for (const { start } of writesOf(change)) this.#touched.set(Math.floor(start / this.#partSize), number);
  }

  /** See `ImageStore.renew`. Not before the last step has ended. */
  renew(book: TrackedDatabase, shelf: Shelf): Promise<Renewal> {
    const image = this.#image;
    if (!image) return Promise.resolve('done');
    const step = this.#renew(image, book, shelf).catch(async (error) => {
      this.#renewal = null;
      // Beside an image in one piece the parts take up the room that the next sales need.
      await shelf.dropRest().catch(() => {});
      throw error;
    });
    this.#step = step;
    return step;
  }

  async #renew(image: OpenImage, book: TrackedDatabase, shelf: Shelf): Promise<Renewal> {
    if (!this.#renewal) {
      if (!book.storedPart(0, 0)) return 'unsaved';
      this.#renewal = this.#begin(image, book.size());
      await shelf.dropRest();
    }
    const { parts, size, last, changesSize } = this.#renewal;
    const [part] = parts;
    if (part !== undefined) {
      const bytes = book.storedPart(part * this.#partSize, (part + 1) * this.#partSize);
      if (!bytes) return 'unsaved';
      await shelf.putPart(image.id, part, bytes);
      parts.shift();
      return 'under way';
    }
    if (image.isOld) await shelf.choose(image.id, this.#countParts(size));
    image.isOld = false;
    if (last >= image.first) await shelf.dropChanges(image.id, image.first, last);
    this.#renewal = null;
    image.first = last + 1;
    image.size = size;
    image.changesSize -= changesSize;
    for (const [part, change] of this.#touched) if (change <= last) this.#touched.delete(part);
    return 'done';
  }

  #begin({ isOld, size: oldSize, next, changesSize }: OpenImage, size: number): Renewing {
    const lastOfOld = Math.floor(oldSize / this.#partSize);
    const isToStore = (part: number) => isOld || part >= lastOfOld || this.#touched.has(part);
    const parts = Array.from({ length: this.#countParts(size) }, (_, part) => part).filter(isToStore);
    return { parts, size, last: next - 1, changesSize };
  }

  #countParts(size: number): number {
    return Math.ceil(size / this.#partSize);
  }
}

function* eachSeen(pieces: Pieces, see: (piece: Bytes) => void): Pieces {
  for (const piece of pieces) {
    see(piece);
    yield piece;
  }
}

/** Stores an image beside all others and then puts it in their place. */
async function storeImage(image: Pieces, shelf: Shelf): Promise<{ id: string; size: number }> {
  const id = hex(crypto.getRandomValues(new Uint8Array(8)));
  let size = 0;
  let parts = 0;
  let part: Bytes[] = [];
  async function put() {
    if (part.length === 0) return;
    await shelf.putPart(id, parts, part);
    parts += 1;
    part = [];
  }
  try {
    for (const piece of image) {
      part.push(piece);
      size += readHead(piece)?.size ?? piece.length;
      if (size % shelf.partSize === 0) await put();
    }
    await put();
    await shelf.choose(id, parts);
    return { id, size };
  } catch (error) {
    await shelf.dropRest().catch(() => {});
    throw error;
  }
}

export const hex = (bytes: Uint8Array) => Array.from(bytes, (byte) => byte.toString(16).padStart(2, '0')).join('');

/** The numbers of what was found, in their order. Fails when one is missing: from `first` on there must be some. */
export function inOrder(found: readonly number[], first?: number): number[] {
  const numbers = [...found].sort((a, b) => a - b);
  const start = first ?? numbers[0];
  if (numbers.length > 0 || first === undefined) {
    if (numbers.every((number, at) => number === Number(start) + at)) return numbers;
  }
  throw Object.assign(new Error('A part of the saved database is missing'), { code: BOOK_DAMAGED });
}

export const copyName = ([own]: BookNames, label: string) => `${own}.quarantine.${label.replace(/[^\w-]/g, '')}`;

/** Stores a copy and reads it back: the live book is deleted on the strength of it. Nobody has both of them in memory. */
export async function storeCopy(
  image: Pieces,
  shelf: Shelf,
  readBack: () => Promise<BookFile | undefined>,
): Promise<void> {
  const digest = (piece: Bytes) => crypto.subtle.digest('SHA-256', piece).then((hash) => hex(new Uint8Array(hash)));
  const stored: Promise<string>[] = [];
  await storeImage(
    eachSeen(image, (piece) => void stored.push(digest(piece))),
    shelf,
  );
  const copy = await readBack();
  const kept = copy ? Array.from(piecesOf(copy), digest) : [];
  if (String(await Promise.all(stored)) === String(await Promise.all(kept))) return;
  throw new Error('The kept copy of the database could not be verified');
}
