import { isRecord } from '../../../packages/shared/record.ts';

/** The offline identity of earlier releases: sealed, under a key whose text lay beside it. */
export type LegacyRecord = Record<'data' | 'salt' | 'iv', string>;

export function isLegacyRecord(record: unknown): record is LegacyRecord {
  return isRecord(record) && record.v === 1 && Boolean(record.data && record.salt && record.iv);
}

export async function decryptLegacyRecord({ data, salt, iv }: LegacyRecord, keyText: string): Promise<unknown> {
  const { subtle } = globalThis.crypto;
  const password = await subtle.importKey('raw', new TextEncoder().encode(keyText), 'PBKDF2', false, ['deriveKey']);
  const derivation = { name: 'PBKDF2', hash: 'SHA-256', salt: bytesOf(salt), iterations: 100_000 };
  const key = await subtle.deriveKey(derivation, password, { name: 'AES-GCM', length: 256 }, false, ['decrypt']);
  const plain = await subtle.decrypt({ name: 'AES-GCM', iv: bytesOf(iv) }, key, bytesOf(data));
  return JSON.parse(new TextDecoder().decode(plain));
}

const bytesOf = (base64: string) => Uint8Array.from(atob(base64), (letter) => letter.charCodeAt(0));
