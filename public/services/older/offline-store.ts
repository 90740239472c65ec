import { isRecord } from '../../../packages/shared/record.ts';
import { browserPlatform } from '../../platform/browser-platform.ts';
import { messageOf } from '../../shared/reason-of.ts';
import { businessKeys } from '../../shared/storage-keys.ts';
import { callServer } from '../api/sync-server-call.ts';
import { isDocumentCreatePath, isIndexedDbMoneyStore, offlineIdentityBlockedError } from '../document-identity.ts';
import { Outbox, type OutboxOperation } from './local-database-outbox.ts';
import { LegacyLocalDatabase, type LegacyRecord, type LegacyStoreName, RECORD_STORES } from './local-database-store.ts';

/** The older store of the signed-in business, with its queue of requests. */
export interface OfflineStore {
  readonly db: LegacyLocalDatabase;
  readonly outbox: Outbox;
  readonly ready: Promise<void>;
  readonly generation: number | undefined;
}

declare global {
  var __offlineStore: OfflineStore | undefined;
}

export interface ReplayResult {
  synced: number;
  failed: number;
  conflicts: Record<string, unknown>[];
  /** Not there when nothing was waiting. */
  errors?: { operationId: string; status?: number; message?: string; error?: string }[];
}

export interface PullResult {
  downloaded: number;
  updated: number;
  errors: { changeId?: unknown; error: string }[];
}

interface ServerChange {
  readonly table: LegacyStoreName;
  readonly id: string;
  /** Null for a record that the server has deleted. */
  readonly record: LegacyRecord | null;
}

const PULL_LIMIT = 500;
const WRITES: ReadonlySet<string> = new Set(['POST', 'PUT', 'PATCH', 'DELETE']);

// Of the functions below, the pages here call only those that list what is kept and send what waits. The others are for
// other pages and the phone application.

let current: OfflineStore | undefined;

/** A new sign-in gets a store of its own. */
export function initOfflineStore(): OfflineStore {
  const generation = globalThis.ZarlenTenantSession?.generation();
  if (current?.generation === generation && current) return current;
  const db = new LegacyLocalDatabase();
  current = { db, outbox: new Outbox(db), ready: db.ready, generation };
  globalThis.__offlineStore = current;
  return current;
}

export const getOfflineStore = initOfflineStore;

export async function saveToOfflineStore(storeName: LegacyStoreName, record: LegacyRecord): Promise<IDBValidKey> {
  if (isIndexedDbMoneyStore(storeName)) throw offlineIdentityBlockedError();
  return initOfflineStore().db.put(storeName, { _createdAt: browserPlatform().clock.iso(), ...record });
}

export const loadFromOfflineStore = async (storeName: LegacyStoreName, id: string) =>
  initOfflineStore().db.get(storeName, id);

/** The products are those of the device book: this store never had any. */
export const loadAllFromOfflineStore = async (
  storeName: LegacyStoreName | 'products',
): Promise<Record<string, unknown>[]> =>
  storeName === 'products' ? listProducts() : initOfflineStore().db.getAll(storeName);

export const queryOfflineStore = async (...query: Parameters<LegacyLocalDatabase['query']>) =>
  initOfflineStore().db.query(...query);

export async function updateInOfflineStore(storeName: LegacyStoreName, record: LegacyRecord): Promise<LegacyRecord> {
  const { db } = initOfflineStore();
  const stored = await db.get(storeName, record.id);
  if (!stored) throw new Error(`Record ${record.id} not found in ${storeName}`);
  const merged = { ...stored, ...record, _updatedAt: browserPlatform().clock.iso() };
  await db.put(storeName, merged);
  return { ...merged, _synced: false, _localChange: true };
}

export const deleteFromOfflineStore = async (storeName: LegacyStoreName, id: string) =>
  initOfflineStore().db.delete(storeName, id);

export const bulkLoadToOfflineStore = async (storeName: LegacyStoreName, records: readonly LegacyRecord[]) =>
  initOfflineStore().db.bulkPut(storeName, records);

export const clearOfflineStore = async (storeName: LegacyStoreName) => initOfflineStore().db.clear(storeName);

export const isSynced = (record?: LegacyRecord | null): boolean => record?._synced === true;

export const hasLocalChanges = (record?: LegacyRecord | null): boolean => record?._localChange === true;

/** Queues a change of a record for the server. Documents are never queued here: the device book posts them. */
export async function queueForSync(type: string, operation: string, id: string | number, data: unknown): Promise<void> {
  if (isIndexedDbMoneyStore(type) || isDocumentCreatePath(`/${type}`)) throw offlineIdentityBlockedError();
  const method = operation.toUpperCase();
  if (!WRITES.has(method)) throw new Error(`Unknown operation: ${operation}`);
  const path = `/api/${encodeURIComponent(type)}/${encodeURIComponent(id)}`;
  await initOfflineStore().outbox.enqueue(method, path, data, { entityType: type, entityId: id });
}

export const getPendingSyncOperations = async () => initOfflineStore().outbox.getPending();

export const markSyncComplete = async (opId: string) => initOfflineStore().outbox.markSynced(opId);

/** Sends what waits, oldest first. One that is refused keeps nothing else from going, and goes again next time. */
export async function syncPendingOperations(): Promise<ReplayResult> {
  const { db, outbox } = initOfflineStore();
  const operations = await outbox.getPending();
  const [conflicts, errors]: [ReplayResult['conflicts'], NonNullable<ReplayResult['errors']>] = [[], []];
  if (operations.length === 0) return { synced: 0, failed: 0, conflicts };
  let synced = 0;
  for (const operation of operations) {
    const { id: operationId } = operation;
    try {
      // Sent after a change of business, it would land in the books of the next one.
      db.assertSession();
      const answer = await send(operation);
      const body: unknown = await answer.json().catch(() => null);
      if (answer.ok) {
        await outbox.markSynced(operationId);
        synced += 1;
        await noteAnswer(db, operation, body);
      } else if (answer.status === 409) conflicts.push({ operationId, ...(isRecord(body) && body) });
      else errors.push({ operationId, status: answer.status, message: answer.statusText });
    } catch (error) {
      errors.push({ operationId, error: messageOf(error) });
    }
  }
  return { synced, failed: operations.length - synced, conflicts, errors };
}

/** Brings what has changed on the server since last time. Never fails once there is a store: it tells in `errors`. */
export async function pullServerUpdates(): Promise<PullResult> {
  const { db } = initOfflineStore();
  const { network, storage } = browserPlatform();
  const result: PullResult = { downloaded: 0, updated: 0, errors: [] };
  try {
    const cursor = globalThis.ZarlenTenantSession?.key(businessKeys.olderSyncCursor) ?? '';
    const body = JSON.stringify({ fromSequence: storage.local.read(cursor) || 0, limit: PULL_LIMIT });
    const answer = await callServer(network, '/sync/pull', { method: 'POST', body });
    if (!answer.ok) throw new Error(`Pull failed: ${answer.statusText || answer.status}`);
    const page: unknown = await answer.json();
    db.assertSession();
    const { changes, toSequence } = isRecord(page) ? page : {};
    const isStored = await applyChanges(db, Array.isArray(changes) ? changes : [], result);
    // What could not be stored has to come again.
    if (toSequence && isStored) storage.local.write(cursor, String(toSequence));
  } catch (error) {
    result.errors.push({ error: messageOf(error) });
  }
  return result;
}

function send({ id, method, path, body }: OutboxOperation): Promise<Response> {
  if (!WRITES.has(method)) throw new Error(`Unknown operation: ${method}`);
  return callServer(browserPlatform().network, path.replace(/^\/api(?=\/)/, ''), {
    method,
    // A repeat after a lost answer changes nothing.
    headers: { 'Idempotency-Key': id },
    ...(method !== 'DELETE' && { body: JSON.stringify(body) }),
  });
}

/** Keeps the server's answer beside the record that was sent. The server has it either way. */
async function noteAnswer(db: LegacyLocalDatabase, operation: OutboxOperation, answer: unknown): Promise<void> {
  const { entityType, entityId } = operation;
  if (!isRecordStore(entityType) || !isRecord(answer) || !answer.id) return;
  try {
    const record = await db.get(entityType, String(entityId));
    if (record) await db.bulkPut(entityType, [{ ...record, _serverData: answer }]);
  } catch (error) {
    console.warn('[offline-store] The answer was not kept:', error);
  }
}

/** False when a change could not be stored that may be another time. */
async function applyChanges(db: LegacyLocalDatabase, changes: readonly unknown[], result: PullResult) {
  let isStored = true;
  result.downloaded = changes.length;
  for (const row of changes) {
    const change = readChange(row);
    if (!change) {
      const { id: changeId, table } = isRecord(row) ? row : {};
      result.errors.push({ changeId, error: `This device keeps no such record: ${table}` });
      continue;
    }
    try {
      if (await apply(db, change)) result.updated += 1;
    } catch (error) {
      isStored = false;
      result.errors.push({ changeId: change.id, error: messageOf(error) });
    }
  }
  return isStored;
}

/** False for a record that was changed here and not sent yet: the server's next version comes after that. */
async function apply(db: LegacyLocalDatabase, { table, id, record }: ServerChange): Promise<boolean> {
  const stored = await db.get(table, id);
  if (hasLocalChanges(stored) && !isSynced(stored)) return false;
  if (record) await db.bulkPut(table, [record]);
  else await db.delete(table, id);
  return true;
}

function readChange(row: unknown): ServerChange | null {
  if (!isRecord(row) || !isRecordStore(row.table)) return null;
  const record = row.operation === 'delete' ? null : row.data;
  const id = record === null ? row.id : isRecord(record) && record.id;
  if (typeof id !== 'string') return null;
  return { table: row.table, id, record: record as LegacyRecord | null };
}

/** No change of the server goes into the database's own stores. */
const isRecordStore = (name: unknown): name is LegacyStoreName => RECORD_STORES.some((store) => store === name);

async function listProducts(): Promise<Record<string, unknown>[]> {
  const read = globalThis.__ZarlenOfflineSales?.localSaleReferenceReader();
  if (!read) throw new Error('The device book is not open.');
  const products: Record<string, unknown>[] = [];
  for (let page = 1; ; page += 1) {
    const rows = await read(`/products?pageSize=1000&page=${page}`);
    if (!Array.isArray(rows) || rows.length === 0) return products;
    products.push(...rows);
  }
}
