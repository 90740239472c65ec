// For other pages and the phone application: nothing here calls it.
import { browserPlatform } from '../../platform/browser-platform.ts';
import type { DeviceBook } from '../../shared/device-book.ts';
import { createOfflineRecords, type OfflineRecords, recordsOwner } from '../offline/offline-records.ts';

/** A record that waits here for the server. */
export interface StoredRecord {
  readonly id: string | number;
  readonly [field: string]: unknown;
}

type Kind = 'transaction' | 'product' | 'customer';

/**
 * Set by `initOfflineStorage` and then kept; until then the global book is looked up on each call.
 */
let book: DeviceBook | undefined;
let records: OfflineRecords<StoredRecord> | undefined;

export function initOfflineStorage(): DeviceBook | undefined {
  // While there is no global book this stays undefined, so a later call can still find one.
  book ??= globalThis.ZarlenDB;
  return book;
}

export function getOfflineDB(): DeviceBook {
  const device = book ?? globalThis.ZarlenDB;
  if (!device) throw new Error('Offline database not initialized');
  return device;
}

/**
 * The three kinds share one store and differ by key, so transaction 7 and product 7 don't clash.
 */
export const saveTransaction = (record: StoredRecord) => save('transaction', record);
export const saveProduct = (record: StoredRecord) => save('product', record);
export const saveCustomer = (record: StoredRecord) => save('customer', record);

/** Everybody gets their own records only, whoever is asked for. */
export const getTransactions = (userId?: string) => list('transaction', userId);
export const getProducts = (userId?: string) => list('product', userId);
export const getCustomers = (userId?: string) => list('customer', userId);

export async function getPendingSyncItems(userId?: string) {
  const [transactions, products, customers] = await Promise.all([
    getTransactions(userId),
    getProducts(userId),
    getCustomers(userId),
  ]);
  return { transactions, products, customers };
}

export async function markAsSynced(type: Kind, id: string | number): Promise<void> {
  if (!hasBook()) return console.error('[offline-storage] Nothing was removed: there is no device book');
  // A record waits only as long as it is stored, so marking it as synced means removing it.
  await stored().remove(keyOf(type, id));
  console.info(`[offline-storage] The server has the ${type}`);
}

export async function clearOfflineData(userId?: string): Promise<void> {
  if (!hasBook()) return console.error('[offline-storage] Nothing was removed: there is no device book');
  for (const kind of ['transaction', 'product', 'customer'] as const) {
    // `list` gives nothing for another user's id, so only own records are removed here.
    for (const { id } of await list(kind, userId)) await stored().remove(keyOf(kind, id));
  }
  console.info('[offline-storage] Cleared');
}

async function save(kind: Kind, record: StoredRecord): Promise<StoredRecord | undefined> {
  await stored().put(keyOf(kind, record.id), record, {});
  console.info(`[offline-storage] Kept a ${kind}`);
  // Undefined tells that there is no device book, in which case `list` gives nothing either.
  return hasBook() ? record : undefined;
}

async function list(kind: Kind, userId?: string): Promise<StoredRecord[]> {
  // Leaving out the id means the signed-in user. A given id has to match the session's; without a
  // session it doesn't, and the list is empty.
  const isOwn = userId === undefined || userId === globalThis.ZarlenTenantSession?.context()?.userId;
  // With an empty id the key is the beginning shared by all keys of that kind, ending in
  // `|product_` for products.
  return hasBook() && isOwn ? stored().list(keyOf(kind, '')) : [];
}

/** Kept as the book lock allows: readable, sealed, or only as long as the page. */
function stored(): OfflineRecords<StoredRecord> {
  records ??= createOfflineRecords(browserPlatform(), {
    database: 'zarlen-offline-storage',
    store: 'records',
    seal: 'offline-storage',
  });
  return records;
}

/**
 * The owner is read anew on each call, so records kept under one owner aren't found under the
 * next.
 */
const keyOf = (kind: Kind, id: string | number) => `${recordsOwner()}|${kind}_${id}`;

const hasBook = () => Boolean(book ?? globalThis.ZarlenDB);
