import type { CanonicalReader } from '../../local/canonical-reads.ts';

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
