/**
 * A ready-made book for a new device: the SQLite file that the appliers make of the feed. The device takes it instead of
 * applying a hundred thousand changes. `GET /api/sync/copy` gives it, or 204 where there is none.
 */
export const COPY_PATH = '/sync/copy';
/** The shell's lists as of the same change, as lines of JSON. An empty line ends them. */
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
  'party_sums',
  'stock_sums',
  'goods_sold',
  'sales_days',
  'journal_aging_context',
  // These three only with rows that come from the feed: the tax class and unit of products, and held changes.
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
