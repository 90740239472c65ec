import type { BookFile } from './book-file.ts';
import type { Pieces, TrackedDatabase } from './tracked-database.ts';

/** The code of a saved book that was read and is none: no later try opens it. */
export const BOOK_DAMAGED = 'BOOK_DAMAGED';

/** Where the image of one business's book lies while it is closed. */
export interface ImageStore {
  /** Null only when there is no saved book. One that can't be read is a failure, and stays as it is. */
  load(): Promise<BookFile | null>;
  /** Takes what it stores before its first wait. False when this device may keep nothing of the books. */
  save(book: TrackedDatabase): Promise<boolean>;
  /** Keeps a copy beside the book and gives its name once it was read back; null where a device keeps no books. */
  keepCopy(label: string, image: Uint8Array): Promise<string | null>;
  discard(): Promise<void>;
}

/** The names of a business's book: its own, and that of the single book of older releases if it is this business's. */
export type BookNames = readonly [own: string, ...older: string[]];

/** How a book lies in its place: the image as it was last stored whole, and beside it what each later save changed. */
export interface StoredImage {
  /** Names this very image, also among equal ones: changes of another may lie beside it. */
  readonly id: string;
  readonly size: number;
  readonly changes: number;
  readonly changesSize: number;
}

interface Writing {
  /** Null while the open book has no image in its place. */
  stored: StoredImage | null;
  /** Stores the image and drops the changes. */
  whole(image: Pieces): Promise<StoredImage>;
  /** Puts the changes beside their image, in the place of any others of their numbers. Null when the image is gone. */
  add(changes: Pieces, to: StoredImage): Promise<StoredImage | null>;
}

/** Once the changes take up such a part of the image, it is stored whole again. */
const MOST_CHANGES = 1 / 4;

/** Stores what the stored image lacks, or all when that is little less. Gives what is stored then. */
export async function storeBook(book: TrackedDatabase, { stored, whole, add }: Writing): Promise<StoredImage> {
  const changes = book.changes(stored ? stored.size * MOST_CHANGES - stored.changesSize : 0);
  const now = (stored && changes && (await add(changes, stored))) || (await whole(book.image()));
  book.stored();
  return now;
}

export const storedImage = (id: string, size: number, changes: readonly Uint8Array[] = []): StoredImage =>
  withMore({ id, size, changes: 0, changesSize: 0 }, changes);

export const withMore = (image: StoredImage, changes: readonly Uint8Array[]): StoredImage => ({
  ...image,
  changes: image.changes + changes.length,
  changesSize: changes.reduce((size, { length }) => size + length, image.changesSize),
});

export const copyName = ([own]: BookNames, label: string) => `${own}.quarantine.${label.replace(/[^\w-]/g, '')}`;

/** The live book is deleted on the strength of this copy. */
export function assertSame(image: Uint8Array, copy: BookFile | null): void {
  const kept = copy?.subarray(0, copy.size);
  if (kept?.length === image.length && kept.every((byte, at) => byte === image[at])) return;
  throw new Error('The kept copy of the database could not be verified');
}
