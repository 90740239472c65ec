import { isRecord } from '../../packages/shared/record.ts';
import { isMissing, type PhoneBridge } from '../platform/phone-bridge.ts';
import { fromBase64, toBase64 } from '../shared/base64.ts';
import { messageOf } from '../shared/reason-of.ts';
import { BookFile } from './book-file.ts';
import { bookFile, type DeviceBookEncryption, replaceFile } from './device-book-encryption.ts';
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
import { type Pieces, writeChanges } from './tracked-database.ts';

type Bytes = Uint8Array<ArrayBuffer>;

/**
 * On a phone the image is an encrypted file of the application, with or without a PIN. What has changed since lies in
 * numbered files beside it. They name the image to which they belong: the next one may be in its place before they are
 * deleted.
 */
export function phoneImageStore(
  files: NonNullable<PhoneBridge['files']>,
  encryption: DeviceBookEncryption,
  names: BookNames,
): ImageStore {
  const [own] = names;
  let stored: StoredImage | null = null;

  const changeFiles = async () => (await files.list('DATA', '')).filter((name) => name.startsWith(`${bookFile(own)}.`));
  const changeFile = (id: string, number: number | '' = '') => `${bookFile(own)}.${id}.${number}`;

  async function read(): Promise<BookFile | null> {
    for (const name of names) {
      const key = await encryption.deriveEncryptionKey(name);
      const image = await encryption.loadEncryptedDatabase(key, name);
      if (image) return name === own ? readChanges(image as Bytes, key) : BookFile.of(image);
    }
    return null;
  }

  async function readChanges(image: Bytes, key: string): Promise<BookFile> {
    const id = await idOf(image);
    const found = (await changeFiles()).filter((name) => name.startsWith(changeFile(id)) && !name.endsWith('.new'));
    const changes = await Promise.all(
      found.map(async (_, at) => {
        const envelope = await files.read('DATA', changeFile(id, at + 1));
        return fromBase64(await encryption.decryptData(envelope, key));
      }),
    );
    stored = storedImage(id, image.length, changes);
    const file = new BookFile();
    file.append(image);
    writeChanges(file, changes);
    return file;
  }

  async function write(name: string, image: Uint8Array): Promise<string> {
    const key = await encryption.deriveEncryptionKey(own);
    await encryption.persistEncryptedDatabase({ export: () => image }, key, name);
    return key;
  }

  async function deleteFiles(paths: readonly string[]): Promise<void> {
    for (const path of paths) {
      await files.delete('DATA', path).catch((error: unknown) => {
        if (!isMissing(error) && !/not found|no such/i.test(messageOf(error))) throw error;
      });
    }
  }

  return {
    async load() {
      try {
        const image = await read();
        const what = image ? 'Loaded encrypted database from device' : 'Creating new encrypted database';
        console.info(`[createLocalDatabaseAdapter] ${what}`);
        return image;
      } catch (cause) {
        const failure = new Error(`FATAL: Cannot load encrypted database: ${messageOf(cause)}`, { cause });
        throw Object.assign(failure, isRecord(cause) && 'code' in cause ? { code: cause.code } : {});
      }
    },
    async save(book) {
      stored = await storeBook(book, {
        stored,
        async whole(pieces) {
          stored = null;
          const image = joined(pieces);
          markImage(image);
          const id = await idOf(image);
          await write(own, image);
          // Those that stay behind belong to no image any more.
          await changeFiles()
            .then(deleteFiles)
            .catch(() => {});
          return storedImage(id, image.length);
        },
        async add(pieces, to) {
          const changes = joined(pieces);
          const key = await encryption.deriveEncryptionKey(own);
          await replaceFile(
            files,
            changeFile(to.id, to.changes + 1),
            await encryption.encryptData(toBase64(changes), key),
          );
          return withMore(to, [changes]);
        },
      });
      return true;
    },
    async keepCopy(label, image) {
      const name = copyName(names, label);
      const key = await write(name, image);
      const copy = await encryption.loadEncryptedDatabase(key, name);
      assertSame(image, copy && BookFile.of(copy));
      return name;
    },
    async discard() {
      await deleteFiles([...names.map(bookFile), ...(await changeFiles())]);
    },
  };
}

function joined(pieces: Pieces): Bytes {
  const all = [...pieces];
  const bytes = new Uint8Array(all.reduce((length, piece) => length + piece.length, 0));
  let at = 0;
  for (const piece of all) {
    bytes.set(piece, at);
    at += piece.length;
  }
  return bytes;
}

/**
 * Equal books give equal images, and the changes of the last one may still lie there. SQLite's count of commits, which
 * stands twice in its header, may start anywhere.
 */
function markImage(image: Bytes): void {
  const [mark = 0] = crypto.getRandomValues(new Uint32Array(1));
  const header = new DataView(image.buffer, image.byteOffset);
  for (const at of [24, 92]) header.setUint32(at, mark);
}

/** Enough of the digest to tell one image of a book from another. */
async function idOf(image: Bytes): Promise<string> {
  const digest = new Uint8Array(await crypto.subtle.digest('SHA-256', image));
  return Array.from(digest.subarray(0, 8), (byte) => byte.toString(16).padStart(2, '0')).join('');
}
