import { isRecord } from '../../packages/shared/record.ts';
import { answerOf, type IndexedStore } from '../platform/indexed-store.ts';
import { nextTurn } from '../platform/next-turn.ts';
import type { BookLock, HeldKey, SealedBytes, SealedRun } from '../shared/book-lock.ts';
import { messageOf } from '../shared/reason-of.ts';
import { BookFile } from './book-file.ts';
import {
  assertSame,
  BOOK_DAMAGED,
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

/** What is sealed as it lies in the store: it is stored and read several times faster as a blob. */
interface Stored extends Omit<SealedBytes, 'bytes'> {
  bytes: Bytes | Blob;
}

/** The sealed pieces of an image, one behind the other. The first has the seal of the record. */
export interface SealedImage extends Stored {
  /** Earlier releases sealed an image in one piece. */
  more?: { iv: string; size: number }[];
}

/** A sealed image and, in their order, the changes beside it. */
interface SealedBook {
  image: SealedImage;
  changes: readonly Stored[];
}

export const IMAGES = 'database';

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

  async function read(name: string): Promise<{ image: BookFile; stored: StoredImage | null } | null> {
    const place = placeOf(name);
    const { value, sealed } = await find(database, place).catch(unreadable);
    if (value === undefined) return null;
    if (!sealed) return { image: BookFile.of(plainImage(value)), stored: null };

    const runs = runsOf(place, sealed);
    // A browser may refuse to work beside the page, which says nothing of the book: what doesn't open here doesn't open.
    const pieces = await lock.openRuns(runs).catch(() => openInPage(runs));
    const changes = pieces.splice(pieces.length - sealed.changes.length);
    const image = new BookFile();
    for (const piece of pieces) image.append(piece);
    const { size } = image;
    writeChanges(image, changes);
    return { image, stored: storedImage(sealed.image.iv, size, changes) };
  }

  async function openInPage(runs: readonly SealedRun[]): Promise<Bytes[]> {
    const opened: Bytes[] = [];
    for (const { bytes: blob, pieces } of runs) {
      const bytes = new Uint8Array(await blob.arrayBuffer().catch(unreadable));
      let start = 0;
      for (const { place, iv, size } of pieces) {
        opened.push(
          await lock.openBytes(place, { alg: 'AES-256-GCM', iv, bytes: bytes.subarray(start, start + size) }),
        );
        start += size;
      }
    }
    return opened;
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
    const put = (changes: readonly Stored[]) =>
      database.transact(IMAGES, 'readwrite', async (transaction) => {
        const images = transaction.objectStore(IMAGES);
        // The browser or the person may have cleared its storage under the open page.
        if ((await answerOf(images.getKey(place))) === undefined) return null;
        for (const [at, change] of changes.entries()) images.put(change, [place, to.id, to.changes + at + 1]);
        return withMore(
          to,
          sealed.map(({ bytes }) => bytes),
        );
      });
    const blobs = sealed.map((change) => ({ ...change, bytes: new Blob([change.bytes]) }));
    // As with the whole image.
    return put(blobs).catch(() => put(sealed));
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
        add: (changes, to) => add(changes, to, sealing),
      });
      return true;
    },
    async keepCopy(label, image) {
      const name = copyName(names, label);
      const sealing = sealingKey();
      // On disk it would be the only readable book there.
      if (!sealing) return null;
      await write(name, piecesOf(image as Bytes), sealing);
      assertSame(image, (await read(name))?.image ?? null);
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

/** What lies in a place now. */
const find = (database: IndexedStore, place: string) =>
  database.transact(IMAGES, 'readonly', async (transaction) => {
    const images = transaction.objectStore(IMAGES);
    const value = await answerOf<unknown>(images.get(place));
    if (!isSealed(value)) return { value, sealed: null };
    const image = value.sealedImage;
    const changes = await answerOf<Stored[]>(images.getAll(changesOf(place, image.iv)));
    return { value, sealed: { image, changes } satisfies SealedBook };
  });

const placeOf = (name: string) => `${name}.sqlite`;

/** The keys of the changes beside one image, or beside any that was ever in its place. */
const changesOf = (...image: [place: string, id?: string]) => IDBKeyRange.bound(image, [...image, []]);

const changeName = (place: string, id: string, number: number) => `${place}.${id}.${number}`;

/** So many can be opened side by side. */
const RUNS = 3;

/** All pieces with their seals: those of the image, then each change. Many blobs are read fastest as a few. */
function runsOf(place: string, { image, changes }: SealedBook): SealedRun[] {
  const { iv: id, more = [] } = image;
  const first = more.reduce((rest, { size }) => rest - size, sizeOf(image));
  const pieces = [
    { place, iv: id, size: first },
    ...more.map((piece, at) => ({ ...piece, place: pieceName(place, id, at + 1) })),
    ...changes.map((change, at) => ({ place: changeName(place, id, at + 1), iv: change.iv, size: sizeOf(change) })),
  ];
  const all = new Blob([image, ...changes].map(({ bytes }) => bytes));
  const inRun = Math.ceil(pieces.length / RUNS);
  const runs: SealedRun[] = [];
  for (let start = 0; pieces.length > 0; ) {
    const own = pieces.splice(0, inRun);
    const end = own.reduce((sum, { size }) => sum + size, start);
    runs.push({ bytes: all.slice(start, end), pieces: own });
    start = end;
  }
  return runs;
}

const sizeOf = ({ bytes }: Stored) => (bytes instanceof Blob ? bytes.size : bytes.length);

/** The first piece is sealed for the place alone, as whole images were. Its seal ties the others to it. */
const pieceName = (place: string, id: string, at: number) => `${place}.${id}/${at}`;

function unreadable(cause: unknown): never {
  const failure = new Error(`Could not read the saved database: ${messageOf(cause)}`, { cause });
  // A full disk, or a browser that gives no answer, says nothing about the book.
  const isDamaged = !(cause instanceof Error) || FILE_IS_GONE.has(cause.name);
  throw isDamaged ? Object.assign(failure, { code: BOOK_DAMAGED }) : failure;
}

/** The browser keeps large records as files, and misses one. */
const FILE_IS_GONE = new Set(['NotFoundError', 'NotReadableError', 'DataError']);

const isSealed = (value: unknown): value is { sealedImage: SealedImage } =>
  isRecord(value) && isRecord(value.sealedImage);

/** Releases without a book lock stored the image as it is. */
function plainImage(value: unknown): Bytes {
  const image = value instanceof ArrayBuffer ? new Uint8Array(value) : value;
  return image instanceof Uint8Array && image.length > 0 ? (image as Bytes) : unreadable('it is damaged');
}
