import type { LocalBook } from '../../packages/database/open-book.ts';

/**
 * Documents that are posted in the open book and not yet known to be stored on this device. While there is one, nothing
 * of that book is uploaded: after a reload the device might not know any more what it sold or bought, and the person
 * would enter it again.
 */
type Unconfirmed = 'sale' | 'purchase' | 'other';

declare global {
  /** True while a counter sale is unconfirmed. To be read only. */
  var __zarlenCounterSaveUnconfirmed: boolean | undefined;
  /** True while a purchase is unconfirmed. To be read only. */
  var __zarlenOfflinePurchaseSaveUnconfirmed: boolean | undefined;
}

/** What the person is told when uploads were asked for meanwhile. */
export const UPLOADS_HELD =
  'Not everything was uploaded: the last document is not stored on this device yet. Make room on the device and try again.';

/** Documents by their id. They go with their book. */
const unconfirmed = new WeakMap<LocalBook, Map<string, Unconfirmed>>();

/**
 * Uploads nothing of the book until this document is known to be stored. Call it right after the posting, without any wait in
 * between: an upload could begin there.
 */
export function holdUploads(document: Unconfirmed, id: string): void {
  const book = globalThis.__ZARLEN_V6_LOCAL__;
  if (book) unconfirmed.set(book, new Map(unconfirmed.get(book)).set(id, document));
}

/** Call it after the document was stored, or when it turned out that it was not posted. */
export function releaseUploads(id: string): void {
  const book = globalThis.__ZARLEN_V6_LOCAL__;
  if (book) unconfirmed.get(book)?.delete(id);
}

/** Whether nothing of the book may be uploaded now. */
export const areUploadsHeld = (book: LocalBook): boolean => Boolean(unconfirmed.get(book)?.size);

/** Tries once more to store what could not be stored before, so that one bad save doesn't hold the uploads for good. */
export async function confirmSaves(book: LocalBook): Promise<void> {
  const waiting = [...(unconfirmed.get(book)?.keys() ?? [])];
  if (waiting.length === 0 || !(await isStored(book))) return;
  for (const id of waiting) unconfirmed.get(book)?.delete(id);
}

/** Stores the book if it must be, and gives true when all that it holds now is on this device. */
export async function isStored(book: LocalBook): Promise<boolean> {
  const adapter = globalThis.ZarlenDB?.db;
  return adapter?.getLocalDatabase() === book && (await adapter.flush()) === true;
}

/** Shows on the page what is unconfirmed. */
export function installUnconfirmedSaves(): void {
  showFlag('__zarlenCounterSaveUnconfirmed', 'sale');
  showFlag('__zarlenOfflinePurchaseSaveUnconfirmed', 'purchase');
}

function showFlag(name: string, document: Unconfirmed): void {
  const get = () => {
    const book = globalThis.__ZARLEN_V6_LOCAL__;
    return [...((book && unconfirmed.get(book)?.values()) ?? [])].includes(document);
  };
  Object.defineProperty(globalThis, name, { get, enumerable: true, configurable: true });
}
