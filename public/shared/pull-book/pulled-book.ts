import type { BookDocument, BookListName, ShellBook, SyncMarks } from '../shell-records.ts';
import { isAbsent, type Payload } from './amounts.ts';
import { type HeldRows, heldRows } from './held-rows.ts';
import { type Incoming, putDoc, putRecord, removeRecord } from './merge.ts';

/** How many rows each list gained or had updated. */
export interface PullBookCounts extends Record<CountedList, number> {
  bankAccounts: number;
  customerOrders: number;
  /** Changes that were passed over. */
  skipped: number;
  /** The latest change of the server that was decided. */
  cursor: number;
}

const COUNTED_AS = { banks: 'bankAccounts', salesOrders: 'customerOrders', purchaseOrders: 'customerOrders' } as const;

type PulledList = Exclude<BookListName, 'acctTombs' | 'unsettled'>;
type CountedList = Exclude<PulledList, keyof typeof COUNTED_AS>;
export type RowOf<Name extends BookListName> = NonNullable<ShellBook[Name]>[number];

/** The lists of a book as an earlier portion of the same download left them. */
export type KnownRows = Map<BookListName, HeldRows>;

/** The shell's book while changes of the server enter it. */
export class PulledBook {
  readonly counts = noCounts();
  /** The `sy` of every row that comes from the server. Without it the row would be sent back. */
  readonly at = new Date().toISOString();
  readonly lists: ShellBook;
  /** Whether this device has something on the account that may not have been sent. */
  readonly accountInUse: (code: string) => boolean;
  /** The change under way: what it is, such as `sale:CREATE`, and its number. */
  operation = '';
  seq = 0;
  readonly #rows = new Map<BookListName, HeldRows>();
  readonly #known: KnownRows;
  readonly #touched: Set<unknown> | undefined;
  /** The records that will come, by their ids. */
  coming: readonly unknown[] = [];

  constructor(
    lists: ShellBook,
    accountInUse: (code: string) => boolean,
    known: KnownRows = new Map(),
    touched?: Set<unknown>,
  ) {
    this.lists = lists;
    this.accountInUse = accountInUse;
    this.#known = known;
    this.#touched = touched;
  }

  rows<Name extends PulledList>(name: Name): HeldRows<RowOf<Name>> {
    let rows = this.#rows.get(name);
    if (!rows) {
      const list: SyncMarks[] = this.lists[name] ?? [];
      const known = this.#known.get(name);
      rows = known?.stillFits(list) ? known : heldRows(list);
      rows.putAside();
      rows.touched = this.#touched;
      rows.lookFor('uid', this.coming);
      this.#rows.set(name, rows);
      this.#known.set(name, rows);
    }
    return rows as HeldRows<RowOf<Name>>;
  }

  count(name: PulledList, rows: number): void {
    const counted = Object.hasOwn(COUNTED_AS, name) ? COUNTED_AS[name as keyof typeof COUNTED_AS] : name;
    this.counts[counted as CountedList] += rows;
  }
}

/** How one kind of record of the server enters the book. */
export interface PulledKind {
  readonly merge: (record: Payload, book: PulledBook) => void;
  /** The server no longer has it. */
  readonly remove: (record: Payload, book: PulledBook) => void;
}

export type Read<Row> = (record: Payload, book: PulledBook) => Incoming<Row>;

export type DocumentList = 'invoices' | 'bills' | 'payments' | 'returns' | 'gdns';

/** Documents are found by their id, and by their number while they have none. */
export function documentsIn<Name extends DocumentList>(name: Name, read: Read<RowOf<Name>>): PulledKind {
  return {
    merge(record, book) {
      const row: Incoming<BookDocument> = { ...read(record, book), uid: text(record, 'id'), sy: book.at };
      book.count(name, putDoc<BookDocument>(book.rows(name), row, 'no'));
    },
    remove: removeFrom(name),
  };
}

/** Records that are found by their id, and by `key` while they have none. `seed` is what only a new one gets. */
export function recordsIn<Name extends PulledList>(
  name: Name,
  key: keyof RowOf<Name> & string,
  read: Read<RowOf<Name>>,
  { seed, isTwin }: { readonly seed?: Read<RowOf<Name>>; readonly isTwin?: (held: SyncMarks) => boolean } = {},
): PulledKind {
  return {
    merge(record, book) {
      const row = { ...read(record, book), uid: text(record, 'id'), sy: book.at };
      const options = { ...(seed && { seed: () => seed(record, book) }), ...(isTwin && { isTwin }) };
      book.count(name, putRecord<SyncMarks>(book.rows(name), row, key as keyof SyncMarks, options));
    },
    remove: removeFrom(name),
  };
}

export const removeFrom =
  (...names: readonly PulledList[]): PulledKind['remove'] =>
  (record, book) => {
    for (const name of names) book.count(name, removeRecord<SyncMarks>(book.rows(name), text(record, 'id') ?? ''));
  };

/** The first of these fields that says something. */
export function text(record: Payload, ...fields: readonly string[]): string | undefined {
  const field = fields.find((name) => !isAbsent(record[name]));
  return field && String(record[field]);
}

export const mark = (isSo: unknown): 0 | 1 => (isSo ? 1 : 0);

export const linesOf = ({ items }: Payload): readonly Payload[] => (Array.isArray(items) ? items : []);

const noCounts = (): PullBookCounts => ({
  accounts: 0,
  items: 0,
  customers: 0,
  suppliers: 0,
  invoices: 0,
  bills: 0,
  payments: 0,
  journal: 0,
  returns: 0,
  gdns: 0,
  assets: 0,
  employees: 0,
  attendance: 0,
  creditNotes: 0,
  customerOrders: 0,
  categories: 0,
  adjustments: 0,
  bankAccounts: 0,
  periods: 0,
  warehouses: 0,
  openingStock: 0,
  stockMoves: 0,
  skipped: 0,
  cursor: 0,
});
