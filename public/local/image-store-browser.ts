import { isRecord } from '../../packages/shared/record.ts';
import { answerOf, type IndexedStore } from '../platform/indexed-store.ts';
import type { BookLock, HeldKey, SealedBytes } from '../shared/book-lock.ts';
import { messageOf } from './device-book-encryption.ts';
import {
  assertSame,
  type BookNames,
  copyName,
  type ImageStore,
  type StoredImage,
  storeBook,
  storedImage,
} from './image-store.ts';
import { withChanges } from './tracked-database.ts';

type Bytes = Uint8Array<ArrayBuffer>;

/** Images of this size are stored and read several times faster as a blob. */
type StoredBytes = Omit<SealedBytes, 'bytes'> & { bytes: Bytes | Blob };

export const IMAGES = 'database';

/** Copies from browsers without a PIN. On disk each would be the only readable book there. */
const copiesInMemory = new Map<string, Uint8Array>();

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

  async function read(name: string): Promise<{ image: Bytes; stored: StoredImage | null } | null> {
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
    if (!isSealed(value)) return { image: plainImage(value), stored: null };

    const { bytes, ...sealed } = value.sealedImage;
    const whole = bytes instanceof Blob ? new Uint8Array(await bytes.arrayBuffer().catch(unreadable)) : bytes;
    const [image, ...later] = await Promise.all([
      lock.openBytes(place, { ...sealed, bytes: whole }),
      ...changes.map((change, at) => lock.openBytes(changeName(place, sealed.iv, at + 1), change)),
    ]);
    return { image: withChanges(image, later), stored: storedImage(sealed.iv, image, later) };
  }

  async function write(name: string, image: Bytes, { sealBytes }: HeldKey): Promise<StoredImage> {
    const place = placeOf(name);
    const { bytes, ...sealed } = await sealBytes(place, image);
    const put = (stored: StoredBytes['bytes']) =>
      database.transact(IMAGES, 'readwrite', (transaction) => {
        const images = transaction.objectStore(IMAGES);
        images.delete(changesOf(place));
        images.put({ sealedImage: { ...sealed, bytes: stored } satisfies StoredBytes }, place);
      });
    // Some browsers take no blobs in private windows.
    await put(new Blob([bytes])).catch(() => put(bytes));
    return storedImage(sealed.iv, image);
  }

  async function add(changes: Bytes, number: number, id: string, { sealBytes }: HeldKey): Promise<boolean> {
    const place = placeOf(own);
    const sealed = await sealBytes(changeName(place, id, number), changes);
    return database.transact(IMAGES, 'readwrite', async (transaction) => {
      const images = transaction.objectStore(IMAGES);
      // The browser or the person may have cleared its storage under the open page.
      if ((await answerOf(images.getKey(place))) === undefined) return false;
      images.put(sealed, [place, id, number]);
      return true;
    });
  }

  return {
    async load() {
      // A browser without this store can never have kept a book.
      if (!globalThis.indexedDB) return null;
      for (const name of names) {
        const found = await read(name);
        if (!found) continue;
        if (name === own) stored = found.stored;
        return found.image;
      }
      return null;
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
        add: (changes, number, id) => add(changes, number, id, sealing),
      });
      return true;
    },
    async keepCopy(label, image) {
      const name = copyName(names, label);
      const sealing = sealingKey();
      if (sealing) {
        await write(name, image as Bytes, sealing);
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

function unreadable(cause: unknown): never {
  throw new Error(`Could not read the saved database: ${messageOf(cause)}`, { cause });
}

const isSealed = (value: unknown): value is { sealedImage: StoredBytes } =>
  isRecord(value) && isRecord(value.sealedImage);

/** Releases without a book lock stored the image as it is. */
function plainImage(value: unknown): Bytes {
  const image = value instanceof ArrayBuffer ? new Uint8Array(value) : value;
  return image instanceof Uint8Array && image.length > 0 ? (image as Bytes) : unreadable('it is damaged');
}
