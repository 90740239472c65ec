import type { Random } from '../../platform/platform.ts';
import { fromBase64, toBase64 } from '../../shared/base64.ts';
import { passwordKey } from '../../shared/password-key.ts';

/** The book key as it is stored: encrypted with a key that is derived from the PIN. */
export interface WrappedKey {
  kdf: 'PBKDF2-SHA256';
  iterations: number;
  /** These three are Base64. */
  salt: string;
  iv: string;
  data: string;
}

type Bytes = Uint8Array<ArrayBuffer>;

const ITERATIONS = 600_000;

/** Ties what is sealed to its kind and its place. Changing one makes everything unreadable that was sealed under it. */
const LABELS = { key: 'lockwrap|', value: 'seal|', image: 'image|' } as const;

/** Takes the 32 bytes of a book key and wipes them. */
export async function importBookKey(raw: Bytes): Promise<CryptoKey> {
  try {
    return await crypto.subtle.importKey('raw', raw, 'AES-GCM', true, ['encrypt', 'decrypt']);
  } finally {
    raw.fill(0);
  }
}

export async function wrapKey(key: CryptoKey, pin: string, scope: string, random: Random): Promise<WrappedKey> {
  const salt = random.bytes(16);
  const iv = random.bytes(12);
  const pinKey = await passwordKey(pin, salt, ITERATIONS);
  const raw = new Uint8Array(await crypto.subtle.exportKey('raw', key));
  const data = await encrypt(pinKey, iv, 'key', scope, raw);
  raw.fill(0);
  return {
    kdf: 'PBKDF2-SHA256',
    iterations: ITERATIONS,
    salt: toBase64(salt),
    iv: toBase64(iv),
    data: toBase64(data),
  };
}

/** What a PIN stands for, whether it is right or wrong. To make it takes long on purpose. */
export const pinKeyOf = ({ salt, iterations }: WrappedKey, pin: string): Promise<CryptoKey> =>
  passwordKey(pin, fromBase64(salt), iterations);

/** Fails when the PIN was wrong. */
export async function unwrapKey(wrapped: WrappedKey, pinKey: CryptoKey, scope: string): Promise<CryptoKey> {
  return importBookKey(await decrypt(pinKey, fromBase64(wrapped.iv), 'key', scope, fromBase64(wrapped.data)));
}

export async function encrypt(key: CryptoKey, iv: Bytes, kind: keyof typeof LABELS, place: string, plain: Bytes) {
  return new Uint8Array(await crypto.subtle.encrypt(algorithm(iv, kind, place), key, plain));
}

/** Fails with another key, in another place and when a byte has changed. */
export async function decrypt(key: CryptoKey, iv: Bytes, kind: keyof typeof LABELS, place: string, sealed: Bytes) {
  return new Uint8Array(await crypto.subtle.decrypt(algorithm(iv, kind, place), key, sealed));
}

/** How a piece of that kind was sealed for its place, for those who open many. */
export const sealedAs = (kind: keyof typeof LABELS, place: string, iv: string) =>
  algorithm(fromBase64(iv), kind, place);

/** What ties something sealed to its kind and its place. */
export const labelOf = (kind: keyof typeof LABELS, place: string) => LABELS[kind] + place;

const algorithm = (iv: Bytes, kind: keyof typeof LABELS, place: string): AesGcmParams => ({
  name: 'AES-GCM',
  iv,
  additionalData: new TextEncoder().encode(labelOf(kind, place)),
});
