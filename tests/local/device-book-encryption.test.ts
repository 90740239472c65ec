/*
 * Checks how a phone's book is encrypted into one file and read back, with a memory disk and a
 * fake phone in place of the device. The disk is the state that a test's parts share: it outlives
 * each call of `start`, so a test can start the application again and see what the last run left.
 * The key is derived first and then handed to saving and loading. Missing keys, interrupted writes
 * and content that is no book must end in an error or in the earlier book.
 */
import { beforeEach, expect, test, vi } from 'vitest';
import { createDeviceBookEncryption } from '../../public/local/device-book-encryption.ts';
import { toBase64 } from '../../public/shared/base64.ts';
import { openSql } from '../database/book.ts';
import { fakePhone } from '../fakes/phone.ts';
import { memoryDisk, type PhoneDisk } from '../fakes/phone-disk.ts';
import { fakePlatform } from '../fakes/platform.ts';

const FILE = 'DATA/shop.db.enc';
const KEY = 'keystore/encryption_key_shop';

let disk: PhoneDisk;

beforeEach(() => {
  disk = memoryDisk();
  for (const level of ['info', 'warn'] as const) vi.spyOn(console, level).mockImplementation(() => {});
});

/** The application started anew on the same phone. */
function start() {
  const { bridge, controls } = fakePhone({ disk });
  return { ...createDeviceBookEncryption(fakePlatform({ phone: bridge })), phone: controls };
}

function image(note: string): Uint8Array {
  const db = openSql();
  db.exec(`CREATE TABLE note (text); INSERT INTO note VALUES ('${note}')`);
  return db.getDb().export();
}

/**
 * `export` is a function, so the image is built only when the save asks for it.
 */
const save = ({ persistEncryptedDatabase }: ReturnType<typeof start>, key: string, note: string) =>
  persistEncryptedDatabase({ export: () => image(note) }, key, 'shop');

test.each([
  ['no book', null, null, 'a new key'],
  ['an empty entry', null, '', 'a new key'],
  ['a book', 'book', null, 'BOOK_KEY_MISSING'],
  ['a book and an empty entry', 'book', '', 'BOOK_KEY_MISSING'],
  ['a busy keystore', null, 'busy', 'BOOK_KEY_UNREADABLE'],
  ['files that cannot be asked', 'unreadable', null, 'BOOK_FILE_UNREADABLE'],
])('a key is made only where neither key nor book can exist: %s', async (_, file, entry, outcome) => {
  if (file) await disk.set(FILE, file);
  // Compared with null because an empty string is a case of its own: the entry then exists but
  // holds no key.
  if (entry !== null) await disk.set(KEY, entry);
  const { deriveEncryptionKey, phone } = start();
  if (entry === 'busy') await phone.fail('keystore busy');
  if (file === 'unreadable') await phone.fail('file unreadable');

  // Both calls start before either has ended, so two callers at once must share one key, or one
  // refusal, and not each make a key of their own.
  const [first, second] = await Promise.allSettled([deriveEncryptionKey('shop'), deriveEncryptionKey('shop')]);
  expect(second).toEqual(first);
  if (first.status === 'rejected') {
    expect(first.reason.code).toBe(outcome);
    // A refusal leaves the keystore as it was: the same entry, or none where there was none.
    expect(await disk.get(KEY)).toBe(entry ?? undefined);
  } else {
    expect(outcome).toBe('a new key');
    expect(first.value).toMatch(/^[0-9a-f]{64}$/);
    expect(await disk.get(KEY)).toBe(first.value);
  }
});

test.each(['crash before rename', 'storage full'] as const)(
  'a save that ends in a %s leaves the last one whole',
  async (fault) => {
    const phone = start();
    const key = await phone.deriveEncryptionKey('shop');
    expect(await phone.loadEncryptedDatabase(key, 'shop')).toBeNull();
    await save(phone, key, 'first');
    await phone.phone.fail(fault);
    // The error is caught at once, because the test goes on while this save runs. Only with full
    // storage is its end awaited.
    const second = save(phone, key, 'second').catch((error) => error.message);
    if (fault === 'storage full') {
      expect(await second).toBe('Encrypted database persistence failed: No space left on device');
    }
    // The new file lies beside the old one, which shows that the fault struck after writing had
    // begun and before the old file was replaced.
    await vi.waitFor(async () => expect(await disk.names()).toContain(`${FILE}.new`));

    await phone.phone.heal();
    const restarted = start();
    const book = await restarted.loadEncryptedDatabase(await restarted.deriveEncryptionKey('shop'), 'shop');
    expect(book && openSql(book).all('SELECT text FROM note')).toEqual([{ text: 'first' }]);
  },
);

test('files of earlier releases open, and each writing looks different', async () => {
  const { encryptData, loadEncryptedDatabase, decryptData } = start();
  const key = 'a1'.repeat(32);
  const old = image('old');
  // The sealed text here has one character for each byte of the image, unlike the base64 used in
  // the test of unreadable books below.
  await disk.set(FILE, await encryptData(Buffer.from(old).toString('latin1'), key));
  expect(await loadEncryptedDatabase(key, 'shop')).toEqual(old);

  const envelope = await encryptData('اردو', key);
  expect(Object.keys(JSON.parse(atob(envelope)))).toEqual(['version', 'iv', 'ciphertext']);
  // The same text under the same key must give another envelope, so no iv may be fixed or derived
  // from the text.
  expect(await encryptData('اردو', key)).not.toBe(envelope);
  expect(await decryptData(envelope, key)).toBe('اردو');
});

test.each([
  ['', 'The book saved on this phone (shop) could not be read: the saved file is empty. Nothing was changed'],
  ['sealed with another key', 'Decryption failed: authentication tag validation failed'],
  [btoa('{"version":"2031"}'), 'Decryption failed: Unsupported cipher version: 2031'],
  ['no book', 'Encrypted file is not a SQLite database'],
])('what is no readable book is never taken for an empty one: %s', async (content, reason) => {
  const { encryptData, loadEncryptedDatabase } = start();
  const [key, other] = ['a1'.repeat(32), 'b2'.repeat(32)];
  // Only the two named cases have a function here. Other contents, the empty one included, find
  // nothing and are written to the file as they stand.
  const sealed = {
    'sealed with another key': () => encryptData(toBase64(image('x')), other),
    'no book': () => encryptData(btoa('hello'), key),
  }[content];
  await disk.set(FILE, sealed ? await sealed() : content);
  await expect(loadEncryptedDatabase(key, 'shop')).rejects.toThrow(`Encrypted database load failed: ${reason}`);
});
