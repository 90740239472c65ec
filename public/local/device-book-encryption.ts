import { CodedError } from '../../packages/shared/coded-error.ts';
import { isRecord } from '../../packages/shared/record.ts';
import { type AppFiles, type AppFolder, isMissing } from '../platform/phone-bridge.ts';
import type { Platform } from '../platform/platform.ts';
import { fromBase64, toBase64 } from '../shared/base64.ts';
import { publish } from '../shared/publish.ts';
import { messageOf } from '../shared/reason-of.ts';
import { BOOK_DAMAGED } from './image-store.ts';

/** Anything that can give a whole book as an SQLite file, such as an open database. */
export interface ImageSource {
  export(): Uint8Array;
}

/**
 * Keeps a phone's books in encrypted files, and their keys in the phone's keystore. A saved book is never replaced by an
 * empty one and never made unreadable: what is there but can't be read is a failure, not a first run.
 */
export interface DeviceBookEncryption {
  /** The key of a book: 64 hexadecimal digits. It is made only when the phone holds neither the key nor the book. */
  deriveEncryptionKey(name: string): Promise<string>;
  encryptData(text: string, key: string): Promise<string>;
  decryptData(envelope: string, key: string): Promise<string>;
  persistEncryptedDatabase(source: ImageSource, key: string, name?: string): Promise<void>;
  /** Null when there is no saved book. */
  loadEncryptedDatabase(key: string, name?: string): Promise<Uint8Array | null>;
  readonly CIPHER_VERSION: string;
}

declare global {
  var DeviceBookEncryption: DeviceBookEncryption | undefined;
}

const CIPHER_VERSION = '2025-aes-256-gcm-fixed';
const DEFAULT_NAME = 'dodevav';
const SQLITE_HEADER = 'SQLite format 3\0';

/** The name of a book's file. */
export const bookFile = (name: string) => `${name}.db.enc`;

export function createDeviceBookEncryption({
  phone,
  random,
}: Pick<Platform, 'phone' | 'random'>): DeviceBookEncryption {
  const { files, secureStorage } = phone ?? {};
  const findingKey = new Map<string, Promise<string>>();

  /** Two first requests for one name must not make two keys. */
  function deriveEncryptionKey(name: string): Promise<string> {
    const finding = findingKey.get(name) ?? findKey(name).finally(() => findingKey.delete(name));
    findingKey.set(name, finding);
    return finding;
  }

  async function findKey(name: string): Promise<string> {
    if (!secureStorage) throw new Error('SecureStorage plugin not available for encryption');
    const entry = `encryption_key_${name}`;
    const stored = await unlessMissing(secureStorage.get(entry), (cause) => unreadable('key', name, cause));
    if (stored) {
      console.info(`[encryption] Retrieved key from Keystore for ${name}`);
      return stored;
    }
    if ((await savedFileState(name)) === 'present') {
      throw new CodedError(
        'BOOK_KEY_MISSING',
        `The key for the book saved on this phone (${name}) is missing. The saved book was kept unchanged; it cannot be opened without its key.`,
      );
    }
    try {
      await secureStorage.set(entry, hex(random.bytes(32)));
      const made = await secureStorage.get(entry);
      if (!made) throw new Error('the keystore did not keep it');
      console.info(`[encryption] Made and stored a new key for ${name}`);
      return made;
    } catch (cause) {
      throw new Error(`Failed to generate/store encryption key: ${messageOf(cause)}`, { cause });
    }
  }

  async function savedFileState(name: string): Promise<'present' | 'absent'> {
    if (!files) return 'absent';
    const found = await unlessMissing(files.stat('DATA', bookFile(name)), (cause) => unreadable('file', name, cause));
    return found ? 'present' : 'absent';
  }

  async function encryptData(text: string, key: string): Promise<string> {
    try {
      const iv = random.bytes(12);
      const cipher = { name: 'AES-GCM', iv };
      const sealed = await crypto.subtle.encrypt(cipher, await aesKey(key), new TextEncoder().encode(text));
      const envelope = { version: CIPHER_VERSION, iv: toBase64(iv), ciphertext: toBase64(new Uint8Array(sealed)) };
      return btoa(JSON.stringify(envelope));
    } catch (cause) {
      throw new Error(`Encryption failed: ${messageOf(cause)}`, { cause });
    }
  }

  async function decryptData(envelope: string, key: string): Promise<string> {
    try {
      const { version, iv, ciphertext } = readEnvelope(envelope);
      if (version !== CIPHER_VERSION) throw new Error(`Unsupported cipher version: ${version}`);
      const cipher = { name: 'AES-GCM', iv: fromBase64(String(iv)) };
      const plain = await crypto.subtle.decrypt(cipher, await aesKey(key), fromBase64(String(ciphertext)));
      return new TextDecoder().decode(plain);
    } catch (cause) {
      const altered = cause instanceof DOMException && cause.name === 'OperationError';
      const reason = altered ? 'authentication tag validation failed' : messageOf(cause);
      throw new Error(`Decryption failed: ${reason}`, { cause });
    }
  }

  async function persistEncryptedDatabase(source: ImageSource, key: string, name = DEFAULT_NAME): Promise<void> {
    if (!files) return;
    try {
      await replaceFile(files, bookFile(name), await encryptData(toBase64(source.export()), key));
      console.info('[encryption] Database persisted (encrypted)');
    } catch (cause) {
      throw new Error(`Encrypted database persistence failed: ${messageOf(cause)}`, { cause });
    }
  }

  async function loadEncryptedDatabase(key: string, name = DEFAULT_NAME): Promise<Uint8Array | null> {
    if (!files) return null;
    try {
      const read = files.read('DATA', bookFile(name));
      const envelope = await unlessMissing(read, (cause) => unreadable('file', name, cause));
      if (envelope === null) return null;
      if (!envelope) throw unreadable('file', name, 'the saved file is empty');
      const image = imageIn(await decryptData(envelope, key));
      console.info('[encryption] Database loaded (decrypted)');
      return image;
    } catch (cause) {
      const message = `Encrypted database load failed: ${messageOf(cause)}`;
      console.warn(`[encryption] Load failed: ${messageOf(cause)}`);
      // Whatever else fails here has read the file.
      throw coded(cause instanceof CodedError ? cause.code : BOOK_DAMAGED, message, cause);
    }
  }

  return {
    deriveEncryptionKey,
    encryptData,
    decryptData,
    persistEncryptedDatabase,
    loadEncryptedDatabase,
    CIPHER_VERSION,
  };
}

export const installDeviceBookEncryption = (platform: Platform) =>
  publish('DeviceBookEncryption', createDeviceBookEncryption(platform));

/** The old file stays whole until the new one is proven: the phone may be switched off at any moment. */
export async function replaceFile(
  files: AppFiles,
  path: string,
  text: string,
  folder: AppFolder = 'DATA',
): Promise<void> {
  const beside = `${path}.new`;
  await files.write(folder, beside, text);
  if ((await files.read(folder, beside)) !== text) throw new Error('the phone did not keep what was written');
  await files.rename(folder, beside, path);
}

/** Null when the phone says that it isn't there. Every other failure leaves open what the phone holds. */
async function unlessMissing<T>(reading: Promise<T>, failure: (cause: unknown) => Error): Promise<T | null> {
  try {
    return await reading;
  } catch (error) {
    if (isMissing(error)) return null;
    throw failure(error);
  }
}

function unreadable(what: 'key' | 'file', name: string, cause: unknown): CodedError {
  const [code, subject] =
    what === 'key'
      ? ['BOOK_KEY_UNREADABLE', `The key for the book saved on this phone (${name})`]
      : ['BOOK_FILE_UNREADABLE', `The book saved on this phone (${name})`];
  const advice = 'Nothing was changed; close the app and open it again.';
  return coded(code, `${subject} could not be read: ${messageOf(cause)}. ${advice}`, cause);
}

const coded = (code: string, message: string, cause: unknown) =>
  Object.assign(new CodedError(code, message), { cause });

function readEnvelope(text: string): Record<string, unknown> {
  const envelope: unknown = JSON.parse(atob(text));
  if (!isRecord(envelope)) throw new Error('the saved file holds no book');
  return envelope;
}

/** Older releases sealed the image itself as text, one character a byte. */
function imageIn(text: string): Uint8Array {
  const image = fromBase64(text.startsWith(SQLITE_HEADER) ? btoa(text) : text);
  const header = String.fromCharCode(...image.subarray(0, SQLITE_HEADER.length));
  if (header !== SQLITE_HEADER) throw new Error('Encrypted file is not a SQLite database');
  return image;
}

const hex = (bytes: Uint8Array) => Array.from(bytes, (byte) => byte.toString(16).padStart(2, '0')).join('');

function aesKey(key: string): Promise<CryptoKey> {
  const bytes = Uint8Array.from(key.match(/../g) ?? [], (pair) => Number.parseInt(pair, 16));
  return crypto.subtle.importKey('raw', bytes, 'AES-GCM', false, ['encrypt', 'decrypt']);
}
