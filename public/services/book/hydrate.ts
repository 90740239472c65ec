import type { SqlRow } from '../../../packages/database/sqlite-like.ts';
import type { Hydration } from '../../shared/hydration.ts';
import { publish } from '../../shared/publish.ts';
import type { ShellBook, SyncMarks } from '../../shared/shell-records.ts';
import { fromMinor } from './hydrate/amounts.ts';
import {
  ENTRIES,
  mergeEntry,
  mergePayment,
  mergePurchase,
  mergeSale,
  PAYMENTS,
  PURCHASES,
  SALES,
} from './hydrate/documents.ts';
import { itemMerger, PRODUCTS } from './hydrate/items.ts';
import { mergeParty, partiesOf } from './hydrate/parties.ts';
import { type Book, read } from './hydrate/read.ts';
import { HeldRows } from './pull-book/held-rows.ts';
import { put, removeRecord } from './pull-book/merge.ts';

/**
 * Completes the shell's lists from the device book, into which the book's own sync and the offline engine write. It merges
 * by the rules of the shell's pull, so that both mean the same record.
 */
export const hydration = {
  hydrate,
  fromMinor,
  /** Merges rows into a list by one of their fields. A list that isn't there stays away. */
  merge<Row extends SyncMarks>(list: Row[] | undefined, incoming: readonly Row[], key: keyof Row & string): number {
    const rows = new HeldRows(list ?? []);
    return list ? incoming.reduce((count, row) => count + put(rows, row, key), 0) : 0;
  },
};

export const installHydration = () => publish('ZarlenHydrate', hydration, { freeze: false });

/** What each row was last merged from. A book is read whole after every sale elsewhere, and most of it is as it was. */
const merged = new WeakMap<object, string>();

/**
 * The journal isn't saved with the other lists. When it is read after a start, nothing of it is new to the person; later on
 * only what has no document, which is counted itself.
 */
function isNewsInJournal(journal: object = []): (entry: SqlRow) => boolean {
  const isFirst = !readJournals.has(journal);
  readJournals.add(journal);
  return ({ source_id }) => !isFirst && source_id === null;
}
const readJournals = new WeakSet<object>();

function hydrate(db: Book, D: ShellBook): ReturnType<Hydration['hydrate']> {
  if (!db || !D) return {};
  const at = new Date().toISOString();
  let changed = 0;

  function fill<Row extends SyncMarks>(
    list: Row[] | undefined,
    sql: string,
    merge: (rows: HeldRows<Row>, record: SqlRow, at: string) => number,
    isNews: (record: SqlRow) => boolean = () => true,
  ): number {
    if (!list) return 0;
    const rows = new HeldRows(list);
    let count = 0;
    for (const record of read(db, sql)) {
      const content = JSON.stringify(record);
      const [held] = rows.find('uid', record.id);
      // What was entered here comes back in the server's words.
      const isOwn = held?.fresh === true;
      const before = rows.changes;
      if (record.gone) {
        // The engine's document was taken back or dropped before this list heard of its upload: it waits no more.
        if (held && 'v6' in held && held.v6) held.fresh = false;
        count += removeRecord(rows, String(record.id));
      } else if (held && merged.get(held) === content) count += 1;
      else if (merge(rows, record, at)) {
        count += 1;
        const [row] = rows.find('uid', record.id);
        if (row && !row.fresh) merged.set(row, content);
      }
      if (!isOwn && isNews(record)) changed += rows.changes - before;
    }
    return count;
  }

  const counts = {
    items: fill(D.items, PRODUCTS, itemMerger(db, D)),
    customers: fill(D.customers, partiesOf('customer'), mergeParty),
    suppliers: fill(D.suppliers, partiesOf('supplier'), mergeParty),
    invoices: fill(D.invoices, SALES, mergeSale),
    bills: fill(D.bills, PURCHASES, mergePurchase),
    payments: fill(D.payments, PAYMENTS, mergePayment),
    journal: fill(D.journal, ENTRIES, mergeEntry, isNewsInJournal(D.journal)),
  };
  return Object.defineProperty(counts, 'changed', { value: changed });
}
