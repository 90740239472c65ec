/*
 * Recognises and opens the older sealed identity record; offline-auth.ts then rewrites what comes
 * out in the present form.
 */
import { isRecord } from '../../../packages/shared/record.ts';
import { fromBase64 } from '../../shared/base64.ts';
import { passwordKey } from '../../shared/password-key.ts';

/** The offline identity of earlier releases: sealed, under a key whose text lay beside it. */
export type LegacyRecord = Record<'data' | 'salt' | 'iv', string>;

export function isLegacyRecord(record: unknown): record is LegacyRecord {
  return isRecord(record) && record.v === 1 && Boolean(record.data && record.salt && record.iv);
}

export async function decryptLegacyRecord({ data, salt, iv }: LegacyRecord, keyText: string): Promise<unknown> {
  const key = await passwordKey(keyText, fromBase64(salt), 100_000);
  // AES-GCM checks integrity while decrypting, so a wrong key or altered data rejects here instead
  // of yielding garbage; `opened` turns that into null.
  const plain = await crypto.subtle.decrypt({ name: 'AES-GCM', iv: fromBase64(iv) }, key, fromBase64(data));
  return JSON.parse(new TextDecoder().decode(plain));
}
