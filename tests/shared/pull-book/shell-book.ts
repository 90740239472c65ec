import { expect, vi } from 'vitest';
import { getCurrency } from '../../../packages/shared/currency.ts';
import { MoneyValue } from '../../../packages/shared/money.ts';
import type { SyncChange } from '../../../packages/sync/wire.ts';
import { emptyBook } from '../../../public/modules/offline-app/book/records.ts';
import { isAsItWas, makePart, type Part } from '../../../public/services/book/book-parts.ts';
import { hydration } from '../../../public/services/book/hydrate.ts';
import { pullBook } from '../../../public/services/book/pull-book.ts';
import { createMoney } from '../../../public/shared/money.ts';
import type { ShellBook } from '../../../public/shared/shell-records.ts';

/** A book of the shell on a page whose business keeps its books in this currency. */
export function openShellBook(lists: Partial<ShellBook> = {}, currency = 'PKR'): ShellBook {
  const engine = () => ({ getCurrency, Money: MoneyValue });
  vi.stubGlobal('Money', createMoney({ engine, identities: () => [{ currency }] }));
  return { ...emptyBook(), ...lists };
}

let seq = 0;

/** One change of the feed, each later than the last. */
export const change = (op: string, payload?: object | null, more: Partial<SyncChange> = {}): SyncChange =>
  ({ server_seq: ++seq, op_type: op, tenant_id: 'shop', hlc: '', ...(payload && { payload }), ...more }) as SyncChange;

/** What the book says, without when it was told. */
export const contentOf = (book: ShellBook): unknown =>
  JSON.parse(JSON.stringify(book, (field, value) => (field === 'sy' ? Boolean(value) : value)));

/** Fails where a row has changed that wasn't named: the next save would leave it out. */
export function naming<Result>(book: ShellBook, change: (touched: Set<unknown>) => Result): Result {
  // The journal isn't saved.
  const rows = Object.values({ ...book, journal: [] }).flat<object[][]>();
  const before = rows.map((row) => makePart('', [row as Part['rows'][number]], ''));
  const touched = new Set<unknown>();
  const result = change(touched);
  const unnamed = before.filter((part) => !touched.has(part.rows[0]) && !isAsItWas(part));
  expect(unnamed.map((part) => part.rows[0])).toEqual([]);
  return result;
}

export const apply: typeof pullBook.apply = (changes, book, options) =>
  naming(book, (touched) => pullBook.apply(changes, book, { ...options, touched }));

export const hydrate: typeof hydration.hydrate = (db, book, only) =>
  naming(book, (touched) => hydration.hydrate(db, book, only, touched));
