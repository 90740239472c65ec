import { browserPlatform } from '../../platform/browser-platform.ts';
import { fromBase64, toBase64 } from '../../shared/base64.ts';
import { passwordKey } from '../../shared/password-key.ts';
import { isFilledText, refuse } from '../answers/answer-reading.ts';

/** By this, a restore knows the file. Files that people keep bear it. */
export const ENCRYPTED_BACKUP = 'riridarez-encrypted-v1';

const ITERATIONS = 100_000;
const SHORTEST_PASSWORD = 4;
const DAMAGED = 'This file is no backup of Zarlen, or it is damaged.';

/** The head of a sealed file stands before this, in bytes. */
const HEAD = 4_096;
/** What is read or written at once: whole groups of base64. */
const BYTES_AT_ONCE = 3 * 1024 * 1024;
const SIGNS_AT_ONCE = 4 * 1024 * 1024;

/**
 * Seals a backup under a password, as a file. Nobody can open it without that password, we neither. The books of years are
 * longer than a text can be, so they are never one.
 */
export async function sealBackup(backup: Blob, password: string, { clock, random } = browserPlatform()): Promise<Blob> {
  if (!isFilledText(password) || password.length < SHORTEST_PASSWORD) {
    refuse('Encryption password must be at least 4 characters long.');
  }
  const salt = random.bytes(16);
  const iv = random.bytes(12);
  const key = await passwordKey(password, salt, ITERATIONS);
  const sealed = new Uint8Array(await crypto.subtle.encrypt({ name: 'AES-GCM', iv }, key, await backup.arrayBuffer()));
  const envelope = {
    format: ENCRYPTED_BACKUP,
    algorithm: 'AES-GCM',
    kdf: 'PBKDF2-SHA256-100k',
    exported_at: clock.iso(),
    salt: toBase64(salt),
    iv: toBase64(iv),
    ciphertext: '',
  };
  const [before = '', after = ''] = JSON.stringify(envelope, null, 2).split(/(?<="ciphertext": ")/);
  const pieces = [];
  for (let at = 0; at < sealed.length; at += BYTES_AT_ONCE) {
    // As a file of its own the piece leaves the memory of the page.
    pieces.push(new Blob([toBase64(sealed.subarray(at, at + BYTES_AT_ONCE))]));
  }
  return new Blob([before, ...pieces, after], { type: 'application/json' });
}

/** Opens such a file. */
export async function openBackup(file: Blob, password: string): Promise<Blob> {
  if (!isFilledText(password)) refuse('Decryption password is required.');
  const head = await file.slice(0, HEAD).text();
  const [salt, iv] = ['salt', 'iv'].map((name) => bytesOf(memberOf(head, name)));
  const start = /"ciphertext"\s*:\s*"/.exec(head);
  if (memberOf(head, 'format') !== ENCRYPTED_BACKUP || !salt || !iv || !start) refuse(DAMAGED);
  const sealed = await readSealed(file.slice(start.index + start[0].length));
  try {
    const key = await passwordKey(password, salt, ITERATIONS);
    return new Blob([await crypto.subtle.decrypt({ name: 'AES-GCM', iv }, key, sealed)], { type: 'application/json' });
  } catch {
    return refuse('Decryption failed: Incorrect password or tampered backup file.');
  }
}

/** The same for a backup that is no file. */
export const encryptBackupData = async (backup: object, password: string, platform = browserPlatform()) =>
  (await sealBackup(new Blob([JSON.stringify(backup)]), password, platform)).text();

export async function decryptBackupData(encrypted: unknown, password: string): Promise<unknown> {
  const text = typeof encrypted === 'string' ? encrypted : JSON.stringify(encrypted);
  return JSON.parse(await (await openBackup(new Blob([text]), password)).text());
}

/** None of these holds a sign that JSON escapes. */
const memberOf = (head: string, name: string) => new RegExp(`"${name}"\\s*:\\s*"([^"]*)"`).exec(head)?.[1];

/** Up to the quote that ends it. */
async function readSealed(file: Blob): Promise<Uint8Array<ArrayBuffer>> {
  const sealed = new Uint8Array(Math.ceil((file.size / 4) * 3));
  let length = 0;
  for (let at = 0; at < file.size; at += SIGNS_AT_ONCE) {
    const [signs = '', end] = (await file.slice(at, at + SIGNS_AT_ONCE).text()).split('"', 2);
    const bytes = signs || at === 0 ? bytesOf(signs) : new Uint8Array();
    sealed.set(bytes, length);
    length += bytes.length;
    if (end !== undefined) return sealed.subarray(0, length);
  }
  return refuse(DAMAGED);
}

function bytesOf(text: unknown): Uint8Array<ArrayBuffer> {
  if (!isFilledText(text)) refuse(DAMAGED);
  try {
    return fromBase64(text);
  } catch {
    return refuse(DAMAGED);
  }
}
