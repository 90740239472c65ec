/**
 * The book of a new device, ready-made by the server: the SQLite file that the appliers make of the feed, with its indexes and
 * guards. So a device takes it as its own in place of a hundred thousand changes. `GET /api/sync/copy` gives it, or 204 where
 * there is none.
 */
export const COPY_PATH = '/sync/copy';
/** The lists of the shell as they stand at the same change, in lines. An empty one says that no more come. */
export const LISTS_PATH = '/sync/copy/lists';

/** The server makes a copy, or a new one, once the feed is so many changes ahead. */
export const COPY_AFTER = 5000;

/** The tables into which the feed comes, each after those that it names. */
export const COPY_TABLES = [
  'accounts',
  'warehouses',
  'parties',
  'products',
  'sales',
  'sale_items',
  'sale_service_items',
  'purchases',
  'purchase_items',
  'expenses',
  'payments',
  'payment_allocations',
  'payment_document_allocations',
  'payment_allocation_history',
  'stock_movements',
  'journal_entries',
  'journal_lines',
  'account_days',
  'goods_sold',
  'sales_days',
  'journal_aging_context',
  // Of these three only what the feed brings: what a sale must know of a product, and changes that wait for another.
  'settings',
  'sync_metadata',
  'sync_conflicts',
] as const;

/** The one row of a copy's table `copy_state`. */
export interface CopyState {
  readonly tenant_id: string;
  readonly data_epoch: number;
  /** The change of the feed up to which the copy goes, and the same as `number:op_id`. */
  readonly upto: number;
  readonly last_change: string;
  /** The `LOCAL_SCHEMA_VERSION` of the book that it was made in. */
  readonly schema_version: number;
}
