/*
 * Builds the page that the sync tests share: a fake platform, an open book, and the push and pull
 * managers facing a server of two mocks. Uploads go from the book's queue through the push manager
 * and the stubbed uploader to `server.push`. Downloads come from `server.pull` and end in `apply`,
 * which leaves a row in `settings` for `applied` to read. The units find each other by global
 * names, so only one such page can be in place at a time. The small builders at the end make the
 * operations' answers and the feed that the mocks return.
 */
import { vi } from 'vitest';
import type { OperationType } from '../../../packages/database/open-book.ts';
import type { SyncApplier } from '../../../packages/sync/appliers/change.ts';
import type { SyncChange, SyncOperation, SyncPullPage, SyncResult } from '../../../packages/sync/wire.ts';
import { createDatabaseIntegrity } from '../../../public/local/database-integrity.ts';
import { createSyncCursor } from '../../../public/local/local-database.ts';
import { LocalDatabaseAdapter } from '../../../public/local/local-database-adapter.ts';
import { SyncPullManager } from '../../../public/local/sync/pull-manager.ts';
import { SyncPushManager } from '../../../public/local/sync/push-manager.ts';
import { listen, type PageEventName } from '../../../public/shared/events.ts';
import { idOf, openBook, SHOP } from '../../database/book.ts';
import { fakePlatform } from '../../fakes/platform.ts';

const person = { tenantId: SHOP, userId: '0190a000-0000-7000-8000-000000000001', role: 'owner', currency: 'PKR' };

/** A page with an open book, and a server that answers as the test says. End the test with `vi.unstubAllGlobals()`. */
export function openPage() {
  const platform = fakePlatform();
  const book = openBook();
  createSyncCursor(book.db);
  const adapter = new LocalDatabaseAdapter(book, platform);
  // The stubs read this object on every call, so a test can change the session in the middle of a
  // sync, for example by raising `generation`.
  const session = { generation: 1, context: person };
  // By default every operation is accepted and the feed has nothing new. Tests replace these
  // answers through the mocks.
  const server = {
    push: vi.fn(async (operations: SyncOperation[]): Promise<SyncResult[]> => operations.map(taken)),
    pull: vi.fn(async (since: number): Promise<SyncPullPage> => pageOf([], since)),
  };
  vi.stubGlobal('ZarlenTenantSession', { generation: () => session.generation, context: () => session.context });
  vi.stubGlobal('ZarlenUploader', {
    isAuthenticated: () => true,
    pushRaw: async (operations: SyncOperation[]) => ({ results: await server.push(operations) }),
    pull: server.pull,
  });
  vi.stubGlobal('ZarlenDatabaseIntegrity', createDatabaseIntegrity(platform));
  vi.stubGlobal('ZarlenDB', { db: adapter });
  vi.stubGlobal('__ZARLEN_V6_LOCAL__', book);

  // Serves as the default applier, whatever the entity type. A change whose `needs` names a record
  // that is not in `settings` yet throws, so a test can let a change arrive before the one it
  // depends on.
  const apply: SyncApplier = (db, { entity_id = '', payload }) => {
    const { needs = null } = payload as { needs?: string };
    const isThere = !needs || db.get('SELECT 1 FROM settings WHERE key = ?', [needs]);
    if (!isThere) throw new Error(`${entity_id} needs ${needs}`);
    db.run("INSERT INTO settings (key, value) VALUES (?, 'applied')", [entity_id]);
  };
  // Stays empty until `hear` is called; the listeners then push into this same array, so a test
  // that took it out of the page sees it grow.
  const events: string[] = [];
  return {
    platform,
    book,
    adapter,
    session,
    server,
    /** The names of what the server's changes brought, in the order in which it entered the book. */
    applied: () => book.db.all("SELECT key FROM settings WHERE value = 'applied' ORDER BY rowid").map(({ key }) => key),
    events,
    hear(...names: PageEventName[]) {
      for (const name of names) listen(platform.page, name, () => events.push(name));
    },
    push: new SyncPushManager(platform, book),
    pull: new SyncPullManager(platform, adapter, { default: apply }),
    /** Puts a customer of each name into the upload queue. */
    queue(...names: string[]) {
      for (const name of names) {
        const id = idOf(name);
        const operationType: OperationType = 'CREATE';
        // The empty `apply` means that only the operation is recorded, with no party written to
        // the book. The name in the payload is what `nameOf` reads back.
        book.mutate({ entityType: 'party', entityId: id, operationType, payload: { id, name }, apply: () => {} });
      }
    },
  };
}

export const nameOf = ({ payload }: SyncOperation) => String(payload.name);

/**
 * The result has to repeat the `op_id`, as that ties it to its operation.
 */
export const taken = ({ op_id }: SyncOperation): SyncResult => ({ op_id, status: 'applied' });

/**
 * The name holds type and id: `sale S1` becomes entity type `sale`, id `S1` and op type
 * `sale:CREATE`. Without `needs` the payload has no such key.
 */
export function change(server_seq: number, name: string, needs?: string): SyncChange {
  const [entity_type = '', entity_id = ''] = name.split(' ');
  const payload = { id: entity_id, ...(needs && { needs }) };
  // The same stamp for every change, so only `server_seq` puts them in order.
  const hlc = '019cd68b9d80:0000:server';
  return { server_seq, op_type: `${entity_type}:CREATE`, entity_type, entity_id, hlc, tenant_id: SHOP, payload };
}

/** A page of the feed; without a head it is the last one. */
export function pageOf(changes: SyncChange[], since = 0, head?: number): SyncPullPage {
  // The cursor is the sequence of the last change, or `since` for an empty page. A page ending at
  // 2 with head 3 gives cursor 2 and `has_more` true; without a head, head is 2 and there is no
  // more.
  const cursor = changes.at(-1)?.server_seq ?? since;
  return { changes, cursor, head: head ?? cursor, has_more: cursor < (head ?? cursor) };
}
