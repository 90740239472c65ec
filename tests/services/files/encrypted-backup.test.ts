/*
 * Checks encrypted backups both by a round trip through the module and by opening one with Node's
 * own crypto. That second way matters: a change made alike to encryption and decryption would pass
 * every round trip but leave older files unreadable. The cases share one small backup, sealed
 * under a fixed clock by default with the same password.
 */
import { createDecipheriv, pbkdf2Sync } from 'node:crypto';
import { expect, test } from 'vitest';
import { decryptBackupData, encryptBackupData } from '../../../public/services/files/encrypted-backup.ts';
import { fakePlatform } from '../../fakes/platform.ts';

const backup = { tenant_id: 'shop', products: [{ name: 'گھی', price: '1250.00' }] };
const platform = fakePlatform({ now: '2026-03-02T09:00:00.000Z' });
const seal = (password = 'چاول1') => encryptBackupData(backup, password, platform);

test('a file opens with its password only, and by the published recipe', async () => {
  const file = await seal();
  const envelope = JSON.parse(file);
  // Object.keys keeps the order of the JSON text, so this fixes the order of the fields as well as
  // their names.
  expect(Object.keys(envelope)).toEqual(['format', 'algorithm', 'kdf', 'exported_at', 'salt', 'iv', 'ciphertext']);
  expect(file).toMatch(/^\{\n {2}"format": "riridarez-encrypted-v1",\n/);
  expect(envelope.exported_at).toBe('2026-03-02T09:00:00.000Z');

  const [salt, iv, sealed] = [envelope.salt, envelope.iv, envelope.ciphertext].map((text) =>
    Buffer.from(text, 'base64'),
  );
  const decipher = createDecipheriv(
    'aes-256-gcm',
    pbkdf2Sync('چاول1', salt as Buffer, 100_000, 32, 'sha256'),
    iv as Buffer,
  );
  // The last 16 bytes are the GCM tag, not text. It must be set before final(), which throws if
  // the tag doesn't fit.
  decipher.setAuthTag((sealed as Buffer).subarray(-16));
  expect(`${decipher.update((sealed as Buffer).subarray(0, -16), undefined, 'utf8')}${decipher.final('utf8')}`).toBe(
    JSON.stringify(backup),
  );

  expect(await decryptBackupData(file, 'چاول1')).toEqual(backup);
  // An envelope may also come already parsed, and the text in kdf has no part in opening it.
  expect(await decryptBackupData({ ...envelope, kdf: 'edited' }, 'چاول1')).toEqual(backup);
  const failed = 'Decryption failed: Incorrect password or tampered backup file.';
  await expect(decryptBackupData(file, 'چاول2')).rejects.toThrow(failed);
  // Changing one Base64 character keeps the text readable, so it is the tag that fails. An A
  // becomes B because replacing it with A would change nothing.
  const changed = envelope.ciphertext.replace(/^./, (first: string) => (first === 'A' ? 'B' : 'A'));
  await expect(decryptBackupData({ ...envelope, ciphertext: changed }, 'چاول1')).rejects.toThrow(failed);
});

test('no two files share a salt or a vector, and a large book is sealed like a small one', async () => {
  // Both hold the same backup under the same password, so only fresh random values can make them
  // differ.
  const [one, other] = (await Promise.all([seal(), seal()])).map((file) => JSON.parse(file));
  for (const part of ['salt', 'iv', 'ciphertext']) expect(one[part]).not.toBe(other[part]);
  // Two million characters are more than engines take as the arguments of a single call, such as
  // String.fromCharCode(...bytes).
  const large = { rows: 'x'.repeat(2_000_000) };
  const opened = await decryptBackupData(await encryptBackupData(large, '1234', platform), '1234');
  expect(opened).toEqual(large);
});

test.each([
  ['{"format"', 'This file is no backup of Zarlen, or it is damaged.'],
  ['[]', 'This file is no backup of Zarlen, or it is damaged.'],
  [{ format: 'riridarez-encrypted-v2', salt: 'AA==', iv: 'AA==', ciphertext: 'AA==' }, 'This file is no backup'],
  [{ format: 'riridarez-encrypted-v1', salt: 'AA==', iv: '', ciphertext: 'AA==' }, 'This file is no backup'],
  [{ format: 'riridarez-encrypted-v1', salt: 'AA==', iv: 'AA==', ciphertext: 'é' }, 'This file is no backup'],
])('a file that is none of ours is refused: %#', async (file, refusal) => {
  await expect(decryptBackupData(file, '1234')).rejects.toThrow(refusal);
});

test('a password is needed', async () => {
  await expect(seal('123')).rejects.toThrow('Encryption password must be at least 4 characters long.');
  // The file is sealed with exactly four characters, the shortest password allowed.
  await expect(decryptBackupData(await seal('1234'), '')).rejects.toThrow('Decryption password is required.');
});
