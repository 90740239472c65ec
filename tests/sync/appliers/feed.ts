/*
 * Builds changes in the shape of the server's feed, and a device book to take them in, without a
 * server. A payload from one of the builders goes through change, which gives it a place in the
 * feed, and then through receive into the book. Overrides are spread last, so a field given there
 * replaces the whole default, lists included. The default ids come from idOf, which lets the
 * payloads refer to one another.
 */
import type { LocalDatabase } from '../../../packages/database/local-database.ts';
import { applyPage as applyNext } from '../../../packages/sync/appliers/sync-appliers.ts';
import type { SyncChange } from '../../../packages/sync/wire.ts';
import { idOf, openBook, openShop, SHOP } from '../../database/book.ts';

export const applyPage = (book: LocalDatabase, changes: readonly SyncChange[], cursor = book.cursor()) =>
  applyNext(book, changes, cursor);

/**
 * Grows for as long as the module is loaded and is not reset between tests. The first change gets
 * 1001 and the id op-1001.
 */
let seq = 1000;

/** One change of the feed, each later than the last. */
export function change(op: string, payload: SyncChange['payload'] | null, more: Partial<SyncChange> = {}): SyncChange {
  seq += 1;
  return {
    server_seq: seq,
    op_type: op as SyncChange['op_type'],
    tenant_id: SHOP,
    hlc: '019cd68b9d80:0000:server',
    op_id: `op-${seq}`,
    payload: payload as SyncChange['payload'],
    received_at: '2026-03-09T20:30:00.000Z',
    ...more,
  };
}

/** A device book with something to trade with, and the server's changes entering it. */
export function openDevice() {
  const book = openBook();
  openShop(book.db);
  return Object.assign(book, {
    receive: (...changes: SyncChange[]) => applyPage(book, changes),
    /** What is there of a product, in whole things. */
    onHand: (product = 'rice') =>
      Number(
        book.db.get('SELECT SUM(qty_delta_scaled) AS qty FROM stock_movements WHERE product_id = ?', [idOf(product)])
          ?.qty ?? 0,
      ) / 10_000,
    conflicts: () => book.openConflicts().map(({ op_id, reason }) => `${op_id} ${reason}`),
  });
}

/**
 * The amounts fit together: 2 at 1500 make 3000, and with no discount or tax the total stays 3000.
 * Nothing here recalculates, so a test that overrides one amount must override those that depend
 * on it.
 */
export const sale = (more: object = {}) => ({
  id: idOf('sale'),
  invoice_no: 'INV-000001',
  customer_id: idOf('buyer'),
  warehouse_id: idOf('store'),
  sale_date: '2026-03-09',
  subtotal_minor: '3000',
  discount_minor: '0',
  tax_minor: '0',
  total_minor: '3000',
  cogs_minor: '2000',
  currency: 'PKR',
  status: 'posted',
  items: [saleLine('2')],
  service_items: [],
  ...more,
});

/**
 * Only qty follows the argument: saleLine('3') still has a line total of 3000 unless more replaces
 * it.
 */
export const saleLine = (qty: string, more: object = {}) => ({
  id: idOf('line'),
  line_no: 1,
  product_id: idOf('rice'),
  qty,
  unit_price_minor: '1500',
  line_total_minor: '3000',
  cogs_minor: '2000',
  ...more,
});

export const product = (name: string, more: object = {}) => ({
  id: idOf(name),
  sku: name.toUpperCase(),
  name,
  selling_price_minor: '300',
  cost_price_minor: '250',
  currency: 'PKR',
  ...more,
});

/**
 * Debit and credit are both 3000, so the entry balances. Its source_id is the id that sale() has
 * by default.
 */
export const entry = (more: object = {}) => ({
  id: idOf('entry'),
  entry_date: '2026-03-09',
  currency: 'PKR',
  source_type: 'sale',
  source_id: idOf('sale'),
  lines: [
    { line_no: 1, account_id: idOf('1000'), debit_minor: '3000', credit_minor: '0' },
    { line_no: 2, account_id: idOf('4000'), debit_minor: '0', credit_minor: '3000' },
  ],
  ...more,
});
