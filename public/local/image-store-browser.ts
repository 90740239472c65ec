import { isRecord } from '../../packages/shared/record.ts';
import { answerOf, type IndexedStore } from '../platform/indexed-store.ts';
import { nextTurn } from '../platform/next-turn.ts';
import type { BookLock, HeldKey, PieceSeal, SealedBytes, SealedRun } from '../shared/book-lock.ts';
import { codeOf, messageOf } from '../shared/reason-of.ts';
import { BookFile, PART } from './book-file.ts';
import {
  BOOK_DAMAGED,
  type BookNames,
  copyName,
  type ImageStore,
  inOrder,
  type Shelf,
  StoredBook,
  type StoredImage,
  storeCopy,
} from './image-store.ts';
import { createPacking } from './packing.ts';
import { writeChanges } from './tracked-database.ts';

type Bytes = Uint8Array<ArrayBuffer>;

/** What is sealed as it lies in the store: it is stored and read several times faster as a blob. */
interface Stored extends Omit<SealedBytes, 'bytes'> {
  bytes: Bytes | Blob;
}

/** Sealed pieces, one behind the other. The first has the seal of the record. */
interface SealedPieces extends Stored {
  /** Earlier releases sealed an image in one piece. */
  more?: readonly PieceSeal[];
}

/** An image with its changes, as it lies in the store. */
interface SealedBook {
  id: string;
  isOld: boolean;
  image: readonly { name: string; sealed: SealedPieces }[];
  changes: readonly Stored[];
  firstChange: number;
}

export const IMAGES = 'database';

const { packPiece } = createPacking();

/**
 * In a browser the image is sealed with the business's key. Without a PIN there is no key, and nothing is stored. In the place
 * of the book lies the id of its image; the parts and the changes have keys of their own that begin with place and id. Earlier
 * releases kept the image itself in that place. They fail on the parts, and leave the book as it is.
 */
export function browserImageStore(
  database: IndexedStore,
  lock: BookLock,
  tenantId: string,
  names: BookNames,
  partSize = PART_SIZE,
): ImageStore {
  const [own] = names;
  const shelf = (name: string, key: HeldKey) => shelfOf(database, name, key, partSize);
  const book = new StoredBook({ partSize });
  let key: HeldKey | null = null;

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
    const image = await BookFile.join(pieces);
    await nextTurn();
    const { size } = image;
    writeChanges(image, changes);
    const { id, isOld, firstChange } = sealed;
    return { image, stored: { id, isOld, size, changes, firstChange } };
  }

  async function openInPage(runs: readonly SealedRun[]): Promise<Bytes[]> {
    const opened: Bytes[] = [];
    for (const { bytes: blob, pieces } of runs) {
      const bytes = new Uint8Array(await blob.arrayBuffer().catch(unreadable));
      let start = 0;
      for (const { place, iv, size, isOfImage } of pieces) {
        const sealed = { alg: 'AES-256-GCM', iv, bytes: bytes.subarray(start, start + size) } as const;
        const piece = await lock.openBytes(place, sealed);
        opened.push(isOfImage ? packPiece(piece) : piece);
        start += size;
      }
    }
    return opened;
  }

  return {
    async load() {
      // A browser without this store can never have kept a book.
      if (!globalThis.indexedDB) return null;
      for (const name of names) {
        const found = await read(name);
        if (!found) continue;
        if (name === own && found.stored) book.found(found.stored);
        return found.image;
      }
      // It may be one that was being stored for the first time.
      await dropRest(database, placeOf(own)).catch(() => {});
      return null;
    },
    async save(tracked) {
      const sealing = sealingKey();
      if (!sealing) return false;
      await book.save(tracked, shelf(own, sealing));
      return true;
    },
    async renew(tracked) {
      const sealing = sealingKey();
      return sealing ? book.renew(tracked, shelf(own, sealing)) : 'done';
    },
    burden: () => book.burden,
    async keepCopy(label, image) {
      const name = copyName(names, label);
      const sealing = sealingKey();
      // Without a key nothing is copied: on disk, it would be a book that anybody can read.
      if (!sealing) return null;
      await storeCopy(image, shelf(name, sealing), async () => (await read(name))?.image);
      return name;
    },
    async discard() {
      if (!globalThis.indexedDB) return;
      await database.transact(IMAGES, 'readwrite', (transaction) => {
        const images = transaction.objectStore(IMAGES);
        for (const place of names.map(placeOf)) {
          images.delete(place);
          images.delete(allOf(place));
        }
      });
    },
  };
}

/** Each part is a record: many small ones are read far more slowly than a few large ones. */
const PART_SIZE = 16 * PART;

/** What is smaller, as a sale is, lands in a third of the time without a file of its own. */
const MOST_AS_BYTES = 256 * 1024;

function shelfOf(database: IndexedStore, name: string, key: HeldKey, partSize: number): Shelf {
  const place = placeOf(name);
  const change = <Result>(work: (images: IDBObjectStore) => Promise<Result> | Result) =>
    database.transact(IMAGES, 'readwrite', (transaction) => work(transaction.objectStore(IMAGES)));

  return {
    partSize,
    async putPart(id, part, pieces) {
      const own = partName(place, id, part);
      // The seal of the first piece ties the others to it.
      const placeOfPiece = (at: number, first: string) => (at === 0 ? own : pieceName(own, first, at));
      const { bytes: blob, seals } = await key.sealPieces(pieces, placeOfPiece);
      const [first, ...more] = seals;
      if (!first) throw new Error('There is nothing to seal');
      const sealed: SealedPieces = { alg: 'AES-256-GCM', iv: first.iv, bytes: blob, more };
      const put = (sealed: SealedPieces) =>
        change((images) => void images.put({ part: sealed }, [place, id, PARTS, part]));
      // Some browsers take no blobs in private windows.
      await put(sealed).catch(async () => put({ ...sealed, bytes: await bytesOf(sealed) }));
    },
    choose: (id, parts) =>
      change(async (images) => {
        if ((await answerOf(images.count(partsOf(place, id)))) < parts) {
          throw new Error('The browser has cleared away a part of the saved database');
        }
        images.put(chosen(id), place);
        dropOthers(images, place, id);
      }),
    async addChanges(id, first, changes) {
      const sealed: SealedBytes[] = [];
      for (const piece of changes) {
        if (sealed.length > 0) await nextTurn();
        sealed.push(await key.sealBytes(changeName(place, id, first + sealed.length), piece));
      }
      const put = (changes: readonly Stored[]) =>
        change(async (images) => {
          const book = answerOf(images.getKey(place));
          // Its failure is that of the transaction.
          book.catch(() => {});
          for (const [at, change] of changes.entries()) images.put(change, [place, id, first + at]);
          if ((await book) !== undefined) return changes.length;
          // The browser or the person has cleared its storage under the open page.
          images.delete(changesOf(place, id));
          return null;
        });
      const blobs = sealed.map(({ bytes, ...seal }) => ({
        ...seal,
        bytes: bytes.length > MOST_AS_BYTES ? new Blob([bytes]) : bytes,
      }));
      // As with the parts.
      return put(blobs).catch(() => put(sealed));
    },
    dropChanges: (id, first, last) =>
      change((images) => void images.delete(IDBKeyRange.bound([place, id, first], [place, id, last]))),
    dropRest: () => dropRest(database, place),
  };
}

const dropRest = (database: IndexedStore, place: string) =>
  database.transact(IMAGES, 'readwrite', async (transaction) => {
    const images = transaction.objectStore(IMAGES);
    const value = await answerOf<unknown>(images.get(place));
    if (!isSealed(value)) return void images.delete(allOf(place));
    const { sealedImage } = value;
    dropOthers(images, place, sealedImage.iv);
    if (sizeOf(sealedImage) > 0) images.delete(partsOf(place, sealedImage.iv));
    // The next parts of it are packed.
    else images.put(chosen(sealedImage.iv), place);
  });

/**
 * Tells which image is the book. A tab may still run an earlier release, which takes packed parts for damage and offers to delete the
 * book with all that waits in it. So it finds no `bytes` here, and without them it leaves the book alone.
 */
const chosen = (iv: string) => ({ sealedImage: { alg: 'AES-256-GCM', iv } });

function dropOthers(images: IDBObjectStore, place: string, id: string): void {
  images.delete(IDBKeyRange.bound([place], [place, id], false, true));
  images.delete(IDBKeyRange.bound([place, id, []], [place, []]));
}

/** What lies in a place now. */
const find = (database: IndexedStore, place: string) =>
  database.transact(IMAGES, 'readonly', async (transaction) => {
    const images = transaction.objectStore(IMAGES);
    const value = await answerOf<unknown>(images.get(place));
    if (!isSealed(value)) return { value, sealed: null };
    const image = value.sealedImage;
    const id = image.iv;
    const isOld = sizeOf(image) > 0;
    const all = async <Found>(range: IDBKeyRange, first?: number) => {
      const [keys, values] = await Promise.all([
        answerOf(images.getAllKeys(range)),
        answerOf<Found[]>(images.getAll(range)),
      ]);
      const [start = 1] = inOrder(
        keys.map((key) => Number((key as IDBValidKey[]).at(-1))),
        first,
      );
      return { start, values };
    };
    const parts = isOld ? [] : (await all<{ part: SealedPieces }>(partsOf(place, id), 0)).values;
    const changes = await all<Stored>(changesOf(place, id));
    return {
      value,
      sealed: {
        id,
        isOld,
        image: isOld
          ? [{ name: place, sealed: image }]
          : parts.map(({ part }, at) => ({ name: partName(place, id, at), sealed: part })),
        changes: changes.values,
        firstChange: changes.start,
      } satisfies SealedBook,
    };
  });

const placeOf = (name: string) => `${name}.sqlite`;

const PARTS = 'part';

/** The keys of what belongs to any image in a place. */
const allOf = (place: string) => IDBKeyRange.bound([place], [place, []]);

/** The keys of what belongs to an image. A number comes before any text, and a list behind both. */
const changesOf = (place: string, id: string) => IDBKeyRange.bound([place, id], [place, id, '']);
const partsOf = (place: string, id: string) => IDBKeyRange.bound([place, id, PARTS], [place, id, PARTS, []]);

const changeName = (place: string, id: string, number: number) => `${place}.${id}.${number}`;
const partName = (place: string, id: string, part: number) => `${place}.${id}.part${part}`;
const pieceName = (place: string, first: string, at: number) => `${place}.${first}/${at}`;

/** So many can be opened side by side. */
const RUNS = 3;

/** All pieces with their seals: those of the image, then each change. Many blobs are read fastest as a few. */
function runsOf(place: string, { id, image, changes, firstChange }: SealedBook): SealedRun[] {
  const pieces = [
    ...image.flatMap(({ name, sealed }) => {
      const { iv, more = [] } = sealed;
      const first = more.reduce((rest, { size }) => rest - size, sizeOf(sealed));
      return [
        { place: name, iv, size: first, isOfImage: true },
        ...more.map((piece, at) => ({ ...piece, place: pieceName(name, iv, at + 1), isOfImage: true })),
      ];
    }),
    ...changes.map((change, at) => ({
      place: changeName(place, id, firstChange + at),
      iv: change.iv,
      size: sizeOf(change),
    })),
  ];
  const all = new Blob([...image.map(({ sealed }) => sealed), ...changes].map(({ bytes }) => bytes));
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

const sizeOf = ({ bytes }: Partial<Stored>) => (bytes instanceof Blob ? bytes.size : (bytes?.length ?? 0));

const bytesOf = async ({ bytes }: Stored) =>
  bytes instanceof Blob ? new Uint8Array(await bytes.arrayBuffer()) : bytes;

function unreadable(cause: unknown): never {
  const failure = new Error(`Could not read the saved database: ${messageOf(cause)}`, { cause });
  // A full disk, or a browser that gives no answer, says nothing about the book.
  const isDamaged = !(cause instanceof Error) || FILE_IS_GONE.has(cause.name) || codeOf(cause) === BOOK_DAMAGED;
  throw isDamaged ? Object.assign(failure, { code: BOOK_DAMAGED }) : failure;
}

/** The browser keeps large records as files, and misses one. */
const FILE_IS_GONE = new Set(['NotFoundError', 'NotReadableError', 'DataError']);

const isSealed = (value: unknown): value is { sealedImage: SealedPieces } =>
  isRecord(value) && isRecord(value.sealedImage);

/** Releases without a book lock stored the image as it is. */
function plainImage(value: unknown): Bytes {
  const image = value instanceof ArrayBuffer ? new Uint8Array(value) : value;
  return image instanceof Uint8Array && image.length > 0 ? (image as Bytes) : unreadable('it is damaged');
}
