import type { BookAdapter, BookRows } from '../../packages/database/open-book.ts';
import type { SalesInvoice, ShellBook } from './shell-records.ts';

/** Records merged by list, also those that were the same already. Nothing is counted when there was no book to read. */
export interface HydrationCounts {
  readonly [list: string]: number;
}

/** Merges the records of the device book into the shell's lists; what holds an unsent edit stays as it is. */
export interface Hydration {
  /** `changed` counts what really arrived. It can't be enumerated, so that the other counts add up without it. */
  hydrate(
    db: Pick<BookAdapter, 'all'>,
    book: ShellBook,
    /** A portion; without it everything is read at once, and the page stands still. */
    only?: BookRows,
    /** Gets the rows that came, went or changed. */
    touched?: Set<unknown>,
  ): HydrationCounts & { readonly changed?: number };
  /** Gets large lists ready for a portion, step by step. Steps that are left out are done when it is merged. */
  index(book: ShellBook, portion: BookRows | undefined): Iterator<void>;
  /** Rows to merge one after the other, so that the page answers in between. */
  portionsOf(db: Pick<BookAdapter, 'all'>, rows: BookRows): BookRows[];
  /** The whole book in portions to merge one after the other. */
  allPortions(db: Pick<BookAdapter, 'all'>): BookRows[];
  /** At least so many, and all of their days; none where there are fewer, or where invoices stand between them. They stand in no list. */
  latestSales(db: Pick<BookAdapter, 'all'>, least: number): SalesInvoice[];
}

declare global {
  var ZarlenHydrate: Hydration | undefined;
}
