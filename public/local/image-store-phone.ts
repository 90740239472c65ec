/*
 * Keeps a book's image on the phone as encrypted files: numbered parts, numbered changes, and a
 * small mark holding the id that ties them together. Loading reads the mark, gathers the files
 * with its id, decrypts them, appends the parts and writes the changes over them. `StoredBook`
 * decides what a save or a renewal has to store, and the shelf built here turns that into files.
 * Loading tells `StoredBook` what it found under the book's own name; without that, the next save
 * stores the whole image anew.
 */
import { isRecord } from '../../packages/shared/record.ts';
import { type AppFiles, isMissing, type PhoneBridge } from '../platform/phone-bridge.ts';
import { fromBase64, toBase64 } from '../shared/base64.ts';
import { messageOf } from '../shared/reason-of.ts';
import { BookFile, PART } from './book-file.ts';
import { bookFile, type DeviceBookEncryption, replaceFile } from './device-book-encryption.ts';
import {
  type BookNames,
  copyName,
  hex,
  type ImageStore,
  inOrder,
  type Shelf,
  StoredBook,
  type StoredImage,
  storeCopy,
} from './image-store.ts';
import { writeChanges } from './tracked-database.ts';

type Bytes = Uint8Array<ArrayBuffer>;

/**
 * On a phone the image is an encrypted file of the application, with or without a PIN. In the file of the book lies the id of
 * its image; parts and changes are files beside it that bear this id and their numbers. Earlier releases kept the image itself
 * in that file.
 */
export function phoneImageStore(
  files: NonNullable<PhoneBridge['files']>,
  encryption: DeviceBookEncryption,
  names: BookNames,
): ImageStore {
  const [own] = names;
  const shelf = shelfOf(files, encryption, own, own);
  const book = new StoredBook(shelf);

  /** Copies have the key of the book. */
  async function read(name: string, keyName = name): Promise<{ image: BookFile; stored: StoredImage } | null> {
    const key = await encryption.deriveEncryptionKey(keyName);
    const found = (await encryption.loadEncryptedDatabase(key, name)) as Bytes | null;
    if (!found) return null;
    const isOld = !isMark(found);
    // An image in one piece carries no id, so its own bytes give one: the same at each load while
    // the file is unchanged, so changes stored beside it are found again.
    const id = isOld ? hex(new Uint8Array(await crypto.subtle.digest('SHA-256', found)).subarray(0, 8)) : idIn(found);
    const lying = await numbersOf(files, name, id);

    async function open(path: string): Promise<Bytes> {
      return fromBase64(await encryption.decryptData(await files.read('DATA', path), key));
    }
    const image = new BookFile();
    // Parts beside an old image are not read, as they may be incomplete. Otherwise they must run
    // from 0 without a gap: 0 and 2, or none at all, fail as damaged.
    if (isOld) image.append(found);
    else for (const part of inOrder(lying.parts, 0)) image.append(await open(partFile(name, id, part)));
    // Taken before the changes are written in, which may lengthen the image: `StoredBook` needs
    // the size that the stored parts cover.
    const { size } = image;
    const changes: Bytes[] = [];
    // Changes may start at any number, since renewing drops the oldest: 4, 5 is fine, 4, 6 fails.
    const numbers = inOrder(lying.changes);
    for (const number of numbers) changes.push(await open(changeFile(name, id, number)));
    writeChanges(image, changes);
    return { image, stored: { id, isOld, size, changes, firstChange: numbers[0] ?? 1 } };
  }

  async function readFirst(): Promise<BookFile | null> {
    for (const name of names) {
      const found = await read(name);
      if (!found) continue;
      // An image under an older name isn't reported, so the first save stores it whole under the
      // own name, which is looked up first from then on.
      if (name === own) book.found(found.stored);
      return found.image;
    }
    // It may be one that was being stored for the first time.
    await shelf.dropRest().catch(() => {});
    return null;
  }

  return {
    async load() {
      try {
        const image = await readFirst();
        const what = image ? 'Loaded encrypted database from device' : 'Creating new encrypted database';
        console.info(`[createLocalDatabaseAdapter] ${what}`);
        return image;
      } catch (cause) {
        const failure = new Error(`FATAL: Cannot load encrypted database: ${messageOf(cause)}`, { cause });
        // Keeps the code of the cause, such as `BOOK_DAMAGED`, readable on the new error.
        throw Object.assign(failure, isRecord(cause) && 'code' in cause ? { code: cause.code } : {});
      }
    },
    async save(tracked) {
      await book.save(tracked, shelf);
      return true;
    },
    renew: (tracked) => book.renew(tracked, shelf),
    burden: () => book.burden,
    async keepCopy(label, image) {
      const name = copyName(names, label);
      await storeCopy(image, shelfOf(files, encryption, name, own), async () => (await read(name, own))?.image);
      return name;
    },
    async discard() {
      for (const name of names) {
        await deleteFiles(files, [bookFile(name), ...(await filesBeside(files, name))]);
      }
    },
  };
}

function shelfOf(files: AppFiles, encryption: DeviceBookEncryption, name: string, keyName: string): Shelf {
  const key = () => encryption.deriveEncryptionKey(keyName);
  const put = async (path: string, bytes: Bytes) =>
    replaceFile(files, path, await encryption.encryptData(toBase64(bytes), await key()));

  return {
    partSize: PART,
    putPart: (id, part, bytes) => put(partFile(name, id, part), joined(bytes)),
    async choose(id, parts) {
      // Checked before the mark is written: with 3 parts expected, 0 and 1 fail the count below,
      // while 0 and 2 already fail in `inOrder`.
      const lying = await numbersOf(files, name, id);
      if (inOrder(lying.parts, 0).length < parts) throw new Error('The phone did not keep a part of the database');
      // This write makes the switch: until then the former mark or old image is still the book.
      await encryption.persistEncryptedDatabase({ export: () => markOf(id) }, await key(), name);
      // What stays behind belongs to no book any more.
      const others = (await filesBeside(files, name)).filter((path) => !path.startsWith(`${bookFile(name)}.${id}.`));
      // A failure here does no harm to the choice: the leftovers bear other ids, which reading
      // passes over.
      await deleteFiles(files, others).catch(() => {});
    },
    async addChanges(id, first, changes) {
      // Runs through the pieces before the first wait, so later writes to the book can't mix in.
      // All of them share one file and so one number; no bytes use up none, which leaves no gap.
      const all = joined(changes);
      if (all.length === 0) return 0;
      await put(changeFile(name, id, first), all);
      return 1;
    },
    async dropChanges(id, first, last) {
      // From 3 to 5 this gives 3, 4, 5, deleted in that order. If it stops midway, the rest is
      // still an unbroken run.
      const numbers = Array.from({ length: last - first + 1 }, (_, at) => first + at);
      await deleteFiles(
        files,
        numbers.map((number) => changeFile(name, id, number)),
      );
    },
    async dropRest() {
      const beside = await filesBeside(files, name);
      if (beside.length === 0) return;
      const { size } = await files.stat('DATA', bookFile(name)).catch((error: unknown) => {
        if (isMissing(error)) return { size: 0 };
        throw error;
      });
      // Too large for a mark, so this is an image in one piece. Its changes are part of the book
      // and must stay; only the parts can go.
      if (size > MOST_OF_MARK)
        return deleteFiles(
          files,
          beside.filter((path) => PART_FILE.test(path)),
        );
      const mark = size > 0 ? await encryption.loadEncryptedDatabase(await key(), name) : null;
      const own = mark && `${bookFile(name)}.${idIn(mark)}.`;
      await deleteFiles(
        files,
        beside.filter((path) => !own || !path.startsWith(own)),
      );
    },
  };
}

const partFile = (name: string, id: string, part: number) => `${bookFile(name)}.${id}.part${part}`;
const changeFile = (name: string, id: string, number: number) => `${bookFile(name)}.${id}.${number}`;
/**
 * Matches `.part12` and `.part12.new`, but not a change such as `.12`.
 */
const PART_FILE = /\.part\d+(\.new)?$/;

const filesBeside = async (files: AppFiles, name: string) =>
  (await files.list('DATA', '')).filter((path) => path.startsWith(`${bookFile(name)}.`));

/** The numbers of the parts and changes of an image. */
async function numbersOf(files: AppFiles, name: string, id: string) {
  const start = `${bookFile(name)}.${id}.`;
  const ends = (await filesBeside(files, name))
    .filter((path) => path.startsWith(start))
    .map((path) => path.slice(start.length));
  // `part3` counts as part 3 and `7` as change 7; `part3.new` is neither. The numbers come
  // unsorted.
  const numbers = (kind: RegExp) => ends.flatMap((end) => kind.exec(end)?.[1] ?? []).map(Number);
  return { parts: numbers(/^part(\d+)$/), changes: numbers(/^(\d+)$/) };
}

async function deleteFiles(files: AppFiles, paths: readonly string[]): Promise<void> {
  for (const path of paths) {
    // A file that is already gone counts as deleted, so a deletion can be repeated. Another
    // failure stops the loop and leaves the later paths in place.
    await files.delete('DATA', path).catch((error: unknown) => {
      if (!isMissing(error) && !/not found|no such/i.test(messageOf(error))) throw error;
    });
  }
}

/** The id of an image as a file that begins like every database: so it is read, and its faults are told, like one. */
const HEADER = 'SQLite format 3\0';
const markOf = (id: string) => new TextEncoder().encode(HEADER + id);
/**
 * The header takes 16 bytes and the id 16 hex digits, so a mark has 32 bytes and its id starts at
 * byte 16.
 */
const idIn = (mark: Uint8Array) => new TextDecoder().decode(mark.subarray(HEADER.length));
/**
 * The header of an SQLite database alone takes 100 bytes, so no real image is this short.
 */
const isMark = (image: Uint8Array) => image.length < 100;
/** Sealed and written as text, it is longer than itself. An image is longer still. */
const MOST_OF_MARK = 1_000;

function joined(pieces: Iterable<Bytes>): Bytes {
  // Collected first, because a generator can be run through only once and the pieces are needed
  // twice: for the total length and for copying.
  const all = [...pieces];
  const bytes = new Uint8Array(all.reduce((length, piece) => length + piece.length, 0));
  let at = 0;
  for (const piece of all) {
    bytes.set(piece, at);
    at += piece.length;
  }
  return bytes;
}
