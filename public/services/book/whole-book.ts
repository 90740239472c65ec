import { CodedError } from '../../../packages/shared/coded-error.ts';
import type { CanonicalReader } from '../../local/canonical-reads.ts';
import { openingOr } from '../../shared/device-book.ts';

type Book = Pick<CanonicalReader, 'snapshotStatus'>;

/** A download hasn't come to its end: figures are shown with this beside them. */
export const UPDATING = 'Device copy is updating; totals may be incomplete';

/** Fails with the reason why the device's book can't be trusted. It is partial while it lacks the latest of the server. */
export function readyBook(book: Book): { readonly isPartial: boolean } {
  const status = book.snapshotStatus();
  if (!status.ready) throw new Error(status.reason);
  return { isPartial: status.partial === true };
}

/** The book for what a customer or supplier is told. Fails while it lacks anything: what was paid since would be asked for again. */
export function wholeBook<Reader extends Book>(book: Reader): Reader {
  if (readyBook(book).isPartial) throw new Error(UPDATING);
  return book;
}

/**
 * The book for whoever shows figures of it. Fails with `NO_CANONICAL_BOOK` where there is none, and until its first download has come
 * to its end: nobody may take the figures of half a book for those of the whole.
 */
export function bookFigures(): CanonicalReader {
  const reader = openBook();
  const status = reader.snapshotStatus?.();
  if (status?.ready === false && !status.isUnsaved) throw new CodedError(NO_BOOK, status.reason);
  return reader;
}

/** The book for what stands in it by itself, such as an entry, however much of it has come. */
export function openBook(): CanonicalReader {
  const reader = globalThis.__ZarlenCanonicalRead;
  if (reader?.available?.()) return reader;
  throw new CodedError(NO_BOOK, openingOr('Your books aren’t on this device yet, so no figures are shown.'));
}

const NO_BOOK = 'NO_CANONICAL_BOOK';

/** How much of the book is there to be read. */
export type BookExtent = 'none' | 'partial' | 'whole';

export function bookExtent(book: Book | undefined): BookExtent {
  try {
    if (!book) return 'none';
    return readyBook(book).isPartial ? 'partial' : 'whole';
  } catch {
    return 'none';
  }
}
