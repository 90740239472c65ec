import type { BookRows } from '../../../packages/database/open-book.ts';
import type { SqlRow } from '../../../packages/database/sqlite-like.ts';
import { TWINS } from '../../../packages/database/twins.ts';
import { wasSentHere } from '../../local/outbox-upload.ts';
import type { Hydration } from '../../shared/hydration.ts';
import { publish } from '../../shared/publish.ts';
import { HeldRows, heldRows } from '../../shared/pull-book/held-rows.ts';
import { put, removeRecord } from '../../shared/pull-book/merge.ts';
import type { RowOf } from '../../shared/pull-book/pulled-book.ts';
import type { ShellBook, SyncMarks } from '../../shared/shell-records.ts';
import { fromMinor } from './hydrate/amounts.ts';
import {
  ENTRIES,
  latestSales,
  mergeEntry,
  mergePayment,
  mergePurchase,
  mergeSale,
  PAYMENTS,
  PURCHASES,
  SALES,
} from './hydrate/documents.ts';
import { isAdrift, itemMerger, moveGoodsOf, PRODUCTS, PRODUCTS_MOVED } from './hydrate/items.ts';
import { mergeParty, partiesOf } from './hydrate/parties.ts';
import { among, type Book, type Reading, read } from './hydrate/read.ts';

/**
 * Completes the shell's lists from the device book, into which the book's own sync and the offline engine write. It merges
 * by the rules of the shell's pull, so that both mean the same record.
 */
export const hydration = {
  hydrate,
  index,
  portionsOf,
  allPortions,
  latestSales,
  fromMinor,
  /** Merges rows into a list by one of their fields. A list that isn't there stays away. */
  merge<Row extends SyncMarks>(list: Row[] | undefined, incoming: readonly Row[], key: keyof Row & string): number {
    const rows = new HeldRows(list ?? []);
    return list ? incoming.reduce((count, row) => count + put(rows, row, key), 0) : 0;
  },
};

export const installHydration = () => publish('ZarlenHydrate', hydration, { freeze: false });

/** As many rows as a slow phone merges before a tap has waited too long. */
const PORTION = 100;
/** The browser takes ten times as long for what it does for the first time, so the first portions are small and grow. */
const BEGINNING = 5;
/** News come while people work. */
const NEWS = 25;
/** What sells every day has moved thousands of times, and each time is read. */
const MOVED = 5;
/** Of more rows it takes longer to find their products than to read all of these. */
const MOST_MOVED = 1_500;

/**
 * The lists of each table, with the fields by which a record finds its row; in the order in which a till needs them. Of goods there
 * are too many for that: the few of each portion are looked for. Documents are found by their ids.
 */
const LISTS = {
  products: [['items']],
  parties: [
    ['customers', 'uid', 'c', 'n'],
    ['suppliers', 'uid', 'c', 'n'],
  ],
  sales: [['invoices']],
  payments: [['payments']],
  purchases: [['bills']],
  journal_entries: [['journal', 'uid']],
} as const;

const TABLES = Object.keys(LISTS);

/** Sales and purchases change the stock of goods in the lists. So they are merged before other news. */
const MOVING = ['sales', 'purchases'];
const NEWS_TABLES = [...MOVING, ...TABLES.filter((table) => !MOVING.includes(table))];

/**
 * All rows of the lists that are saved; first what was entered here last, which the lists may lack. Of the journal only news
 * come: pages read it in the device book, where it has most of the rows.
 */
function allPortions(db: Book): BookRows[] {
  const unsent = MOVING.map((table) => [table, new Set(read(db, UNSENT(table)).map(rowNumber))] as const);
  const all = TABLES.filter((table) => table !== 'journal_entries').flatMap((table) => {
    const { first, size } = allOf(db, table);
    const portions: BookRows[] = [];
    for (let at = 0, next = 0; at < size; at = next) {
      next = Math.min(size, at + Math.min(PORTION, at + BEGINNING));
      portions.push(new Map([[table, rowsFrom(first + at, next - at)]]));
    }
    return portions;
  });
  return [...portionsOf(db, new Map(unsent)), ...all];
}

const UNSENT = (table: string) =>
  `SELECT rowid AS row FROM ${table} WHERE id IN (SELECT entity_id FROM sync_outbox) ORDER BY rowid`;

/** There are a hundred thousand: to look for gaps between them takes longer than to find nothing there. */
function allOf(db: Book, table: string) {
  const [ends] = read(
    db,
    `SELECT (SELECT MIN(rowid) FROM ${table}) AS first, (SELECT MAX(rowid) FROM ${table}) AS last`,
  );
  const first = Number(ends?.first ?? 1);
  return rowsFrom(first, Number(ends?.last ?? 0) - first + 1);
}

/** Rows one after the other. To write down the numbers of a whole book, a slow phone would stop for a quarter of a second. */
const rowsFrom = (first: number, size: number) => ({
  first,
  size,
  *[Symbol.iterator]() {
    for (let at = 0; at < size; at += 1) yield first + at;
  },
});

/**
 * Rows to merge one portion after the other. What was bought and moved comes as the products that it is about, and what an
 * unsent edit kept out of the lists comes once more.
 */
function portionsOf(db: Book, rows: BookRows): BookRows[] {
  function numbers(table: string): number[] {
    const again = [...(keptOut.get(db)?.get(table) ?? [])];
    const found =
      again.length > 0 ? read(db, `SELECT rowid AS row FROM ${table} WHERE ${among('id')}`, [json(again)]) : [];
    return [...new Set([...(rows.get(table) ?? []), ...found.map(rowNumber)])];
  }
  const products = new Set([
    ...numbers('products'),
    ...aboutProducts(db, numbers('stock_movements'), numbers('purchases')),
  ]);
  return NEWS_TABLES.flatMap((table) => {
    const all = table === 'products' ? [...products] : numbers(table);
    const few = table === 'products' ? MOVED : NEWS;
    const size = all.length > MOST_MOVED ? PORTION : few;
    return Array.from({ length: Math.ceil(all.length / size) }, (_, at) => {
      return new Map([[table, new Set(all.slice(at * size, (at + 1) * size))]]);
    });
  });
}

function* index(D: ShellBook, portion: BookRows | undefined): Iterator<void> {
  for (const [table, lists] of Object.entries(LISTS)) {
    if (!portion?.get(table)?.size) continue;
    for (const [name, ...fields] of lists) {
      if (name === 'invoices' || name === 'payments' || name === 'bills')
        yield* heldRows<SyncMarks>(D[name]).learnIds();
      for (const field of fields) {
        const list: SyncMarks[] | undefined = D[name];
        const rows = list && heldRows(list);
        rows?.putAside();
        if (rows?.indexBy(field)) yield;
      }
    }
  }
}

/** After a long download it is as good as all of them. */
function aboutProducts(db: Book, moved: readonly number[], bought: readonly number[]): Iterable<number> {
  const count = moved.length + bought.length;
  if (count === 0) return [];
  if (count > MOST_MOVED) return allOf(db, 'products');
  return read(db, PRODUCTS_MOVED, [json(moved), json(bought)]).map(rowNumber);
}

const rowNumber = ({ row }: SqlRow) => Number(row);
const json = (values: unknown) => JSON.stringify(values);

/** The ids of records that met an unsent edit in the lists, by table. */
const keptOut = new WeakMap<Book, Map<string, Set<string>>>();

/**
 * What each row was last merged from. A book is read whole after every sale elsewhere, and most of it is as it was. With the
 * cost that an item had then: the shell's pull may have told one since that was taken back. In many maps, by the end of the id:
 * whenever a single one of a hundred thousand rows grew, it would hold up a phone for a tenth of a second and more.
 */
const merged = Array.from({ length: 256 }, () => new WeakMap<object, number>());

const mergedLike = ({ uid }: SyncMarks) =>
  merged[Math.abs(Number.parseInt(String(uid).slice(-2), 16)) || 0] as WeakMap<object, number>;

const costOf = (row: object) => ('k' in row ? row.k : undefined);

const isAsMerged = (row: SyncMarks, content: string) =>
  mergedLike(row).get(row) === signOf(row, content) && !('s' in row && isAdrift(row));

/** Stands for what a row was merged from: to remember the words of a hundred thousand takes more memory than the rows. */
function signOf(row: object, content: string): number {
  const text = content + costOf(row);
  let one = 0;
  let two = 1;
  for (let at = 0; at < text.length; at += 1) {
    const letter = text.charCodeAt(at);
    one = Math.imul(one ^ letter, 0x9e3779b1);
    two = Math.imul(two ^ letter, 0x5f356495);
    one ^= one >>> 15;
    two ^= two >>> 13;
  }
  return (one >>> 0) * 2 ** 21 + (two >>> 11);
}

type FilledList = (typeof LISTS)[keyof typeof LISTS][number][0];
type Merge<Row extends SyncMarks> = (rows: HeldRows<Row>, record: SqlRow, at: string) => number;

/** Takes out what another record stands for, once that is there. Bills follow the code of what they name. */
function replaceTwin(rows: HeldRows<SyncMarks & { c?: string }>, id: unknown, other: unknown): number {
  const [[twin], [meant]] = [rows.find('uid', id), rows.find('uid', other)];
  if (!twin || !meant || twin.fresh) return 0;
  rows.remove(twin);
  Object.assign(twin, { c: meant.c });
  return 1;
}

function hydrate(db: Book, D: ShellBook, only?: BookRows, touched?: Set<unknown>): ReturnType<Hydration['hydrate']> {
  if (!db || !D) return {};
  const at = new Date().toISOString();
  let changed = 0;

  const kept = keptOut.get(db) ?? new Map<string, Set<string>>();
  keptOut.set(db, kept);
  function unsentIn(table: string): Set<string> {
    const ids = kept.get(table) ?? new Set();
    kept.set(table, ids);
    return ids;
  }

  /** The row numbers as the queries want them; nothing where all rows are read. */
  const numbersIn = (table: string) => only && json([...(only.get(table) ?? [])]);

  /** Reads no list for which the portion brings nothing: behind the PIN, that of the documents may still be read. */
  function fill<Name extends FilledList>(
    name: Name,
    table: string,
    reading: Reading,
    merge: Merge<RowOf<Name>>,
    isNews: (record: SqlRow) => boolean = () => true,
  ): number {
    if (only && !only.get(table)?.size) return 0;
    const list: RowOf<Name>[] | undefined = D[name];
    if (!list) return 0;
    const numbers = numbersIn(table);
    const unsent = unsentIn(table);
    const rows = heldRows(list);
    // The journal isn't saved with the other lists.
    rows.touched = table === 'journal_entries' ? undefined : touched;
    let count = 0;
    const records = read(db, reading(only !== undefined), numbers ? [numbers] : []);
    const valuesOf = (column: string) => records.map((record) => record[column]);
    const twins = table === 'products' ? read(db, TWINS, []) : [];
    rows.lookFor('uid', [...valuesOf('id'), ...twins.flatMap(({ id, other }) => [id, other])]);
    if (table === 'products') rows.lookFor('c', valuesOf('sku'));
    for (const record of records) {
      const content = JSON.stringify(record);
      const [held] = rows.find('uid', record.id);
      // What was entered here comes back in the server's words. Nobody else's document is provisional.
      const isOwn = Boolean(record.provisional) || (held ? held.fresh === true : wasSentHere(record.id));
      if (held?.fresh) unsent.add(String(record.id));
      else unsent.delete(String(record.id));
      const before = rows.changes;
      if (record.gone) {
        // The engine's document was taken back or dropped before this list heard of its upload: it waits no more.
        if (held && 'v6' in held && held.v6) rows.update(held, { fresh: false });
        count += removeRecord(rows, String(record.id));
      } else if (held && isAsMerged(held, content)) count += 1;
      else if (merge(rows, record, at)) {
        count += 1;
        const [row] = rows.find('uid', record.id);
        if (row && !row.fresh) mergedLike(row).set(row, signOf(row, content));
      }
      if (!isOwn && isNews(record)) changed += rows.changes - before;
    }
    for (const { id, other } of twins) count += replaceTwin(rows, id, other);
    rows.putAside();
    return count;
  }

  /**
   * What this device sold or bought and the lists lack, because another page posted it or an earlier one ended before it had
   * saved them, comes with the stock that it moved: no save has one without the other. What the server has moves it by itself.
   */
  const withGoods =
    <Name extends 'invoices' | 'bills'>(name: Name, merge: Merge<RowOf<Name>>): Merge<RowOf<Name>> =>
    (rows, record, at) => {
      const { length } = D[name];
      const [held] = rows.find('uid', record.id);
      const isTakenBack = record.status === 'void' && held !== undefined && held.st !== 'void';
      const count = merge(rows, record, at);
      if (isTakenBack || (D[name].length > length && record.provisional)) moveGoodsOf(db, D, record, touched);
      return count;
    };

  const counts = {
    invoices: fill('invoices', 'sales', SALES, withGoods('invoices', mergeSale)),
    bills: fill('bills', 'purchases', PURCHASES, withGoods('bills', mergePurchase)),
    items: fill('items', 'products', PRODUCTS, itemMerger(db, D, numbersIn('products'))),
    customers: fill('customers', 'parties', partiesOf('customer'), mergeParty),
    suppliers: fill('suppliers', 'parties', partiesOf('supplier'), mergeParty),
    payments: fill('payments', 'payments', PAYMENTS, mergePayment),
    // A document is counted itself, and of a journal that is read whole nothing is new to the person.
    journal: fill(
      'journal',
      'journal_entries',
      ENTRIES,
      mergeEntry,
      ({ source_id }) => Boolean(only) && source_id === null,
    ),
  };
  return Object.defineProperty(counts, 'changed', { value: changed });
}
