/*
 * Seals book values and images under one AES key and opens them again. The sealing side is an
 * object bound to its key, while the opening functions are handed theirs. Storage key and label,
 * 'value' or 'image', go into the cipher call on both sides, so opening needs the same pair as
 * sealing.
 */
import { CodedError } from '../../../packages/shared/coded-error.ts';
import type { Random } from '../../platform/platform.ts';
import { fromBase64, toBase64 } from '../../shared/base64.ts';
import type { Bytes, HeldKey, SealedBytes, SealedValue } from '../../shared/book-lock.ts';
import { decrypt, encrypt } from './book-lock-key.ts';
import { sealPieces, storeTexts } from './seal-beside.ts';

/** Seals with this key, even when the book is locked meanwhile. */
export const heldKey = (key: CryptoKey, random: Random): HeldKey => ({
  sealJson: (storageKey, json) => sealText(key, random, storageKey, json),
  sealBytes: (storageKey, bytes) => sealImage(key, random, storageKey, bytes),
  sealPieces: (pieces, placeOf) => sealPieces(key, random, pieces, placeOf),
  storeTexts: (texts) => storeTexts(key, random, texts),
});

async function sealImage(
  key: CryptoKey,
  random: Random,
  storageKey: string,
  bytes: Uint8Array<ArrayBuffer>,
): Promise<SealedBytes> {
  // AES-GCM loses its protection when a key meets the same iv twice, so every seal draws 12 new
  // bytes.
  const iv = random.bytes(12);
  const sealed = await encrypt(key, iv, 'image', storageKey, bytes);
  return { alg: 'AES-256-GCM', iv: toBase64(iv), bytes: sealed };
}

async function sealText(key: CryptoKey, random: Random, storageKey: string, json: Bytes): Promise<SealedValue<Bytes>> {
  const iv = random.bytes(12);
  const data = await encrypt(key, iv, 'value', storageKey, json);
  return { alg: 'AES-256-GCM', iv: toBase64(iv), data };
}

export async function openValue(
  key: CryptoKey,
  storageKey: string,
  { iv, data }: SealedValue<string | Bytes>,
): Promise<unknown> {
  try {
    // Text is taken as base64, while bytes go to decryption unchanged.
    const bytes = typeof data === 'string' ? fromBase64(data) : data;
    const json = await decrypt(key, fromBase64(iv), 'value', storageKey, bytes);
    return JSON.parse(new TextDecoder().decode(json));
  } catch {
    // JSON that does not parse ends here too, like a failed decryption.
    throw new CodedError('BOOK_UNREADABLE', 'This saved book was sealed with a different key');
  }
}

export async function openImage(key: CryptoKey, storageKey: string, { iv, bytes }: SealedBytes): Promise<Bytes> {
  try {
    // Without this await, a rejected decryption would bypass the catch below.
    return await decrypt(key, fromBase64(iv), 'image', storageKey, bytes);
  } catch {
    throw new CodedError('BOOK_UNREADABLE', 'This saved database was sealed with a different key');
  }
}
