import { vi } from 'vitest';
import { getCurrency } from '../../../packages/shared/currency.ts';
import { MoneyValue } from '../../../packages/shared/money.ts';
import type { SyncChange } from '../../../packages/sync/wire.ts';
import { emptyBook } from '../../../public/modules/offline-app/book/records.ts';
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
