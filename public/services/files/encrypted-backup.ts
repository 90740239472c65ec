import { isRecord } from '../../../packages/shared/record.ts';
import { browserPlatform } from '../../platform/browser-platform.ts';
import { fromBase64, toBase64 } from '../../shared/base64.ts';
import { passwordKey } from '../../shared/password-key.ts';
import { isFilledText, refuse } from '../values/answer-reading.ts';

/** By this, a restore knows the file. Files that people keep bear it. */
export const ENCRYPTED_BACKUP = 'riridarez-encrypted-v1';

const ITERATIONS = 100_000;
const SHORTEST_PASSWORD = 4;
const DAMAGED = 'This file is no backup of Zarlen, or it is damaged.';

/** Seals a backup under a password, as the text of a file. Nobody can open it without that password, we neither. */
export async function encryptBackupData(
  backup: object,
  password: string,
  { clock, random } = browserPlatform(),
): Promise<string> {
  if (!isFilledText(password) || password.length < SHORTEST_PASSWORD) {
    refuse('Encryption password must be at least 4 characters long.');
  }
  const plain = new TextEncoder().encode(JSON.stringify(backup));
  const salt = random.bytes(16);
  const iv = random.bytes(12);
  const key = await passwordKey(password, salt, ITERATIONS);
  const sealed = await crypto.subtle.encrypt({ name: 'AES-GCM', iv }, key, plain);
  const envelope = {
    format: ENCRYPTED_BACKUP,
    algorithm: 'AES-GCM',
    kdf: 'PBKDF2-SHA256-100k',
    exported_at: clock.iso(),
    salt: toBase64(salt),
    iv: toBase64(iv),
    ciphertext: toBase64(new Uint8Array(sealed)),
  };
  return JSON.stringify(envelope, null, 2);
}

/** Opens the text of such a file, or what it says. */
export async function decryptBackupData(encrypted: unknown, password: string): Promise<unknown> {
  if (!isFilledText(password)) refuse('Decryption password is required.');
  const { salt, iv, ciphertext } = readEnvelope(encrypted);
  try {
    const key = await passwordKey(password, salt, ITERATIONS);
    const plain = await crypto.subtle.decrypt({ name: 'AES-GCM', iv }, key, ciphertext);
    return JSON.parse(new TextDecoder().decode(plain));
  } catch {
    return refuse('Decryption failed: Incorrect password or tampered backup file.');
  }
}

function readEnvelope(encrypted: unknown) {
  const envelope = typeof encrypted === 'string' ? readJson(encrypted) : encrypted;
  if (!isRecord(envelope) || envelope.format !== ENCRYPTED_BACKUP) refuse(DAMAGED);
  const { salt, iv, ciphertext } = envelope;
  return { salt: bytesOf(salt), iv: bytesOf(iv), ciphertext: bytesOf(ciphertext) };
}

function readJson(text: string): unknown {
  try {
    return JSON.parse(text);
  } catch {
    return refuse('This file is no backup of Zarlen, or it is damaged.');
  }
}

function bytesOf(text: unknown): Uint8Array<ArrayBuffer> {
  if (!isFilledText(text)) refuse(DAMAGED);
  try {
    return fromBase64(text);
  } catch {
    return refuse(DAMAGED);
  }
}
