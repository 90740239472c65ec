import { createCipheriv, createDecipheriv, createHash, randomBytes } from 'node:crypto';
import { readFileSync, writeFileSync } from 'node:fs';

/** Seals what the server must read again but nobody may read from a copy of its database. */
export interface Secrets {
  seal(text: string): string;
  open(sealed: string): string;
}

/** The key lies in a file of its own beside the database, made on the first start. */
export function openSecrets(keyFile: string): Secrets {
  const key = readOrCreate(keyFile);
  return {
    seal(text) {
      const nonce = randomBytes(12);
      const cipher = createCipheriv('aes-256-gcm', key, nonce);
      const body = Buffer.concat([cipher.update(text, 'utf8'), cipher.final()]);
      return Buffer.concat([nonce, cipher.getAuthTag(), body]).toString('base64url');
    },
    open(sealed) {
      const bytes = Buffer.from(sealed, 'base64url');
      const cipher = createDecipheriv('aes-256-gcm', key, bytes.subarray(0, 12));
      cipher.setAuthTag(bytes.subarray(12, 28));
      return Buffer.concat([cipher.update(bytes.subarray(28)), cipher.final()]).toString('utf8');
    },
  };
}

function readOrCreate(keyFile: string): Buffer {
  try {
    const key = readFileSync(keyFile);
    if (key.length === 32) return key;
    throw new Error('the key in server.key is damaged');
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code !== 'ENOENT') throw error;
  }
  const key = randomBytes(32);
  writeFileSync(keyFile, key, { mode: 0o600, flag: 'wx', flush: true });
  return key;
}

/** A random token, for a cookie, a bearer or a challenge. Only its digest is kept. */
export const newToken = (): string => randomBytes(32).toString('base64url');

export const digestOf = (...parts: string[]): string =>
  createHash('sha256').update(parts.join('\n')).digest('base64url');
