import { isRecord } from '../../packages/shared/record.ts';
import { answerOf, type IndexedStore } from '../platform/indexed-store.ts';
import type { BookLock, HeldKey, SealedBytes } from '../shared/book-lock.ts';
import { BookFile } from './book-file.ts';
import { messageOf } from './device-book-encryption.ts';
import {
  assertSame,
  type BookNames,
  copyName,
  type ImageStore,
  type StoredImage,
  storeBook,
  storedImage,
  withMore,
} from './image-store.ts';
import { type Pieces, piecesOf, writeChanges } from './tracked-database.ts';

type Bytes = Uint8Array<ArrayBuffer>;

/** The sealed pieces of an image, one behind the other. The first has the seal of the record. */
export interface SealedImage extends Omit<SealedBytes, 'bytes'> {
  /** Images of this size are stored and read several times faster as a blob. */
  bytes: Bytes | Blob;
  /** Earlier releases sealed an image in one piece. */
  more?: { iv: string; size: number }[];
}

export const IMAGES = 'database';

/** Copies from browsers without a PIN. On disk each would be the only readable book there. */
const copiesInMemory = new Map<string, Uint8Array>();

/** Fetches the sealed image while the person still enters the PIN: that is a third of the opening. */
export async function readAhead(database: IndexedStore, [own]: BookNames): Promise<SealedImage | null> {
  try {
    const read = (transaction: IDBTransaction) => answerOf<unknown>(transaction.objectStore(IMAGES).get(placeOf(own)));
    const value = await database.transact(IMAGES, 'readonly', read);
    return isSealed(value) ? { ...value.sealedImage, bytes: await bytesOf(value.sealedImage) } : null;
  } catch {
    // The opening itself reads again, and says why it can't.
    return null;
  }
}

/**
 * In a browser the image is sealed with the business's key. Without a PIN there is no key, and nothing is stored. What
 * has changed since lies beside it, each save under the key of the image, what tells this image from others, and its
 * number.
 */
export function browserImageStore(
  database: IndexedStore,
  lock: BookLock,
  tenantId: string,
  names: BookNames,
  ahead: Promise<SealedImage | null> | null = null,
): ImageStore {
  const [own] = names;
  let key: HeldKey | null = null;
  /** Null while the book that is open has no sealed image in its place. */
  let stored: StoredImage | null = null;

  /** The key of this business. Its book is saved once more after the lock has turned to nobody or to another business. */
  function sealingKey(): HeldKey | null {
    // While the lock is being read again it has no key, though the book has.
    if (lock.status().scope === tenantId) key = lock.holdKey() ?? key;
    return key;
  }
  sealingKey();

  async function read(name: string): Promise<{ image: BookFile; stored: StoredImage | null } | null> {
    const place = placeOf(name);
    const [value, changes] = await database
      .transact(IMAGES, 'readonly', async (transaction) => {
        const images = transaction.objectStore(IMAGES);
        const value = await answerOf<unknown>(images.get(place));
        const later = isSealed(value) ? images.getAll(changesOf(place, value.sealedImage.iv)) : null;
        return [value, later ? await answerOf<SealedBytes[]>(later) : []] as const;
      })
      .catch(unreadable);
    if (value === undefined) return null;
    if (!isSealed(value)) return { image: BookFile.of(plainImage(value)), stored: null };

    const early = await ahead;
    // The book may have been open in another tab since.
    const isCurrent = early?.iv === value.sealedImage.iv;
    const image = await open(place, isCurrent ? early : value.sealedImage);
    const { size } = image;
    const id = value.sealedImage.iv;
    const later = await Promise.all(changes.map((change, at) => lock.openBytes(changeName(place, id, at + 1), change)));
    writeChanges(image, later);
    return { image, stored: storedImage(id, size, later) };
  }

  async function open(place: string, sealedImage: SealedImage): Promise<BookFile> {
    const { alg, iv, more = [] } = sealedImage;
    const sealed = await bytesOf(sealedImage);
    const image = new BookFile();
    let end = more.reduce((rest, { size }) => rest - size, sealed.length);
    image.append(await lock.openBytes(place, { alg, iv, bytes: sealed.subarray(0, end) }));
    for (const [at, piece] of more.entries()) {
      const start = end;
      end += piece.size;
      const part = { alg, iv: piece.iv, bytes: sealed.subarray(start, end) };
      image.append(await lock.openBytes(pieceName(place, iv, at + 1), part));
    }
    return image;
  }

  async function write(name: string, image: Pieces, { sealBytes }: HeldKey): Promise<StoredImage> {
    const place = placeOf(name);
    const seals: { alg: SealedBytes['alg']; iv: string; size: number }[] = [];
    const parts: Blob[] = [];
    let length = 0;
    for (const piece of image) {
      const [first] = seals;
      if (first) await nextTurn();
      const { bytes, ...seal } = await sealBytes(first ? pieceName(place, first.iv, seals.length) : place, piece);
      seals.push({ ...seal, size: bytes.length });
      parts.push(new Blob([bytes]));
      length += piece.length;
    }
    const [first, ...more] = seals;
    if (!first) throw new Error('The database is empty');
    const { alg, iv } = first;
    const put = (bytes: SealedImage['bytes']) =>
      database.transact(IMAGES, 'readwrite', (transaction) => {
        const images = transaction.objectStore(IMAGES);
        images.delete(changesOf(place));
        images.put({ sealedImage: { alg, iv, bytes, more } satisfies SealedImage }, place);
      });
    const whole = new Blob(parts);
    // Some browsers take no blobs in private windows.
    await put(whole).catch(async () => put(new Uint8Array(await whole.arrayBuffer())));
    return storedImage(iv, length);
  }

  async function add(changes: Pieces, to: StoredImage, { sealBytes }: HeldKey): Promise<StoredImage | null> {
    const place = placeOf(own);
    const sealed: SealedBytes[] = [];
    for (const piece of changes) {
      if (sealed.length > 0) await nextTurn();
      sealed.push(await sealBytes(changeName(place, to.id, to.changes + sealed.length + 1), piece));
    }
    return database.transact(IMAGES, 'readwrite', async (transaction) => {
      const images = transaction.objectStore(IMAGES);
      // The browser or the person may have cleared its storage under the open page.
      if ((await answerOf(images.getKey(place))) === undefined) return null;
      for (const [at, change] of sealed.entries()) images.put(change, [place, to.id, to.changes + at + 1]);
      return withMore(
        to,
        sealed.map(({ bytes }) => bytes),
      );
    });
  }

  return {
    async load() {
      // A browser without this store can never have kept a book.
      if (!globalThis.indexedDB) return null;
      try {
        for (const name of names) {
          const found = await read(name);
          if (!found) continue;
          if (name === own) stored = found.stored;
          return found.image;
        }
        return null;
      } finally {
        ahead = null;
      }
    },
    async save(book) {
      const sealing = sealingKey();
      if (!sealing) return false;
      stored = await storeBook(book, {
        stored,
        whole(image) {
          // Whether it lands or not is known only when it has: until then there is none to which changes belong.
          stored = null;
          return write(own, image, sealing);
        },
        add: (changes, to) => add(changes, to, sealing),
      });
      return true;
    },
    async keepCopy(label, image) {
      const name = copyName(names, label);
      const sealing = sealingKey();
      if (sealing) {
        await write(name, piecesOf(image as Bytes), sealing);
        assertSame(image, (await read(name))?.image ?? null);
      } else {
        copiesInMemory.set(name, image);
      }
      return name;
    },
    async discard() {
      if (!globalThis.indexedDB) return;
      await database.transact(IMAGES, 'readwrite', (transaction) => {
        const images = transaction.objectStore(IMAGES);
        for (const place of names.map(placeOf)) {
          images.delete(place);
          images.delete(changesOf(place));
        }
      });
    },
  };
}

const placeOf = (name: string) => `${name}.sqlite`;

/** The keys of the changes beside one image, or beside any that was ever in its place. */
const changesOf = (...image: [place: string, id?: string]) => IDBKeyRange.bound(image, [...image, []]);

const changeName = (place: string, id: string, number: number) => `${place}.${id}.${number}`;

const bytesOf = async ({ bytes }: SealedImage): Promise<Bytes> =>
  bytes instanceof Blob ? new Uint8Array(await bytes.arrayBuffer().catch(unreadable)) : bytes;

/** The first piece is sealed for the place alone, as whole images were. Its seal ties the others to it. */
const pieceName = (place: string, id: string, at: number) => `${place}.${id}/${at}`;

function unreadable(cause: unknown): never {
  throw new Error(`Could not read the saved database: ${messageOf(cause)}`, { cause });
}

const isSealed = (value: unknown): value is { sealedImage: SealedImage } =>
  isRecord(value) && isRecord(value.sealedImage);

/** Releases without a book lock stored the image as it is. */
function plainImage(value: unknown): Bytes {
  const image = value instanceof ArrayBuffer ? new Uint8Array(value) : value;
  return image instanceof Uint8Array && image.length > 0 ? (image as Bytes) : unreadable('it is damaged');
}

/** Sealing may keep the page busy. Between two pieces it answers whoever taps. */
function nextTurn(): Promise<void> {
  const { port1, port2 } = new MessageChannel();
  return new Promise<void>((resolve) => {
    port1.onmessage = () => {
      port1.close();
      resolve();
    };
    port2.postMessage(null);
  });
}
