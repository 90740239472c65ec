import type { BookListName, BusinessSettings, DocumentCounters, ShellBook } from './shell-records.ts';

/** The lists that are saved with a business's book, in the order in which they are written. */
export const SAVED_LISTS = [
  'accounts',
  'customers',
  'suppliers',
  'items',
  'banks',
  'assets',
  'employees',
  'invoices',
  'bills',
  'payments',
  'returns',
  'gdns',
  'creditNotes',
  'categories',
  'adjustments',
  'openingStock',
  'stockMoves',
  'periods',
  'warehouses',
  'salesOrders',
  'purchaseOrders',
  'attendance',
  // Deletions that the server doesn't know yet: without them a deleted account would come back.
  'acctTombs',
  // Documents that were sent and have no answer yet: without them, the same goods could be entered again.
  'unsettled',
] as const satisfies readonly BookListName[];

/** The chart of accounts that books have now. Version 1 was the shell's older private one. */
export const CHART_VERSION = 2;

/** One business's shell book as it is saved. */
export interface BookSnapshot {
  v: 1;
  tenantId: string;
  chart: number;
  /** UTC text with milliseconds; the later text is the newer copy. */
  saved_at: string;
  tenant: string;
  settings: Partial<BusinessSettings>;
  seq: DocumentCounters;
  /** Up to which change of the server's feed the lists go; null when nobody knows. */
  pull_cursor: number | null;
  data: Partial<Pick<ShellBook, (typeof SAVED_LISTS)[number]>>;
}
