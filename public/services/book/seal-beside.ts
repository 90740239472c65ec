import type { Random } from '../../platform/platform.ts';
import { toBase64 } from '../../shared/base64.ts';
import type { Bytes, HeldKey, PieceSeal, SealedTexts } from '../../shared/book-lock.ts';
import { sealedAs } from './book-lock-key.ts';
import { makeBeside } from './start-worker.ts';

interface Sealing {
  readonly key: CryptoKey;
  readonly pieces: readonly { readonly algorithm: AesGcmParams; readonly bytes: Bytes }[];
}

/** Less is sealed sooner than a worker has started, and isn't felt. */
const LEAST_FOR_WORKER = 2 ** 20;
/** By which AES-GCM tells that nobody has changed a piece. */
const TAG = 16;

/**
 * See `HeldKey.sealPieces`. Whoever sets a PIN has all books sealed at once. In the page that would leave behind as much memory as
 * they take, since browsers tidy late, and a cheap phone ends such a page. A worker takes what it used along when it ends.
 */
export async function sealPieces(
  key: CryptoKey,
  random: Random,
  ...[given, placeOf]: Parameters<HeldKey['sealPieces']>
): ReturnType<HeldKey['sealPieces']> {
  const seals = given.map(({ length }): PieceSeal => ({ iv: toBase64(random.bytes(12)), size: length + TAG }));
  const first = seals[0]?.iv ?? '';
  const pieces = given.map((bytes, at) => {
    const algorithm = sealedAs('image', placeOf(at, first), seals[at]?.iv ?? '');
    return { algorithm, bytes };
  });
  const size = given.reduce((sum, { length }) => sum + length, 0);
  const inPage = () => sealAll({ key, pieces });
  const isLarge = globalThis.Worker && size >= LEAST_FOR_WORKER;
  // Some pages may start no workers.
  const bytes = await (isLarge ? makeBeside(sealAll, { key, pieces }).catch(inPage) : inPage());
  return { bytes, seals };
}

/** Also runs in the worker, as text: it may use nothing but what every page has. */
async function sealAll({ key, pieces }: Sealing): Promise<Blob> {
  const sealed: ArrayBuffer[] = [];
  for (const { algorithm, bytes } of pieces) sealed.push(await crypto.subtle.encrypt(algorithm, key, bytes));
  return new Blob(sealed);
}

interface Storing extends Pick<SealedTexts, 'database' | 'store' | 'saved_at'> {
  readonly key: CryptoKey;
  readonly texts: readonly {
    readonly at: IDBValidKey;
    readonly iv: string;
    readonly algorithm: AesGcmParams;
    readonly json: Bytes;
  }[];
}

/** See `HeldKey.storeTexts`. */
export async function storeTexts(key: CryptoKey, random: Random, { records, ...rest }: SealedTexts): Promise<void> {
  const texts = records.map(({ at, place, json }) => {
    const iv = toBase64(random.bytes(12));
    return { at, iv, algorithm: sealedAs('value', place, iv), json };
  });
  const given = texts.map(({ json }) => json.buffer);
  await makeBeside(storeAll, { ...rest, key, texts }, given);
}

/** Runs in the worker, as text: it may use nothing but what every page has. */
async function storeAll({ key, database, store, saved_at, texts }: Storing): Promise<void> {
  const opened = await new Promise<IDBDatabase>((resolve, reject) => {
    const asking = indexedDB.open(database);
    asking.onerror = reject;
    asking.onblocked = reject;
    // It was there a moment ago.
    asking.onupgradeneeded = () => asking.transaction?.abort();
    asking.onsuccess = () => resolve(asking.result);
  });
  const sealed: { iv: string; at: IDBValidKey; data: Bytes }[] = [];
  for (const { at, iv, algorithm, json } of texts) {
    sealed.push({ at, iv, data: new Uint8Array(await crypto.subtle.encrypt(algorithm, key, json)) });
  }
  await new Promise<void>((resolve, reject) => {
    // On a full disk the browser closes the database, and may tell nothing else.
    opened.onclose = reject;
    const transaction = opened.transaction(store, 'readwrite', { durability: 'strict' });
    transaction.oncomplete = () => resolve();
    transaction.onabort = reject;
    const records = transaction.objectStore(store);
    for (const { at, iv, data } of sealed) {
      records.put({ v: 2, saved_at, sealed: { alg: 'AES-256-GCM', iv, data } }, at);
    }
  });
  opened.close();
}
