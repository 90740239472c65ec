/*
 * Sets up a device on which a whole rebuild can run: the vault, database adapter, pull manager and
 * rebuild are the real ones, over a fake platform and a scripted server. `blockedDevice()` puts
 * the page's globals in place and returns handles to them. The rebuild pulls the server's one
 * change, checks it against the manifest and hands the new shell book to `adoptRebuiltBook`. `D`,
 * `device` and `server` live on between runs, so a second run starts from what the first one left.
 */
import { vi } from 'vitest';
import { syncAppliers } from '../../../../packages/sync/appliers/sync-appliers.ts';
import type { SyncManifest } from '../../../../packages/sync/manifest.ts';
import type { SyncChange } from '../../../../packages/sync/wire.ts';
import { LocalDatabaseAdapter } from '../../../../public/local/local-database-adapter.ts';
import { SyncPullManager } from '../../../../public/local/sync/pull-manager.ts';
import { idDigest } from '../../../../public/services/book/device-rebuild/verify.ts';
import { createDeviceRebuild } from '../../../../public/services/book/device-rebuild.ts';
import { pullBook } from '../../../../public/services/book/pull-book.ts';
import { createVault } from '../../../../public/services/book/vault.ts';
import type { ShellBook } from '../../../../public/shared/shell-records.ts';
import { businessKey } from '../../../../public/shared/storage-keys.ts';
import { openBook, SHOP } from '../../../database/book.ts';
import { fakePlatform } from '../../../fakes/platform.ts';
import { installPageMoney } from '../../../shared/money/fixture.ts';

installPageMoney('PKR');

const emptyBook = (): ShellBook => ({
  accounts: [],
  customers: [],
  suppliers: [],
  items: [],
  banks: [],
  assets: [],
  employees: [],
  invoices: [],
  bills: [],
  payments: [],
  returns: [],
});

/**
 * A device whose server was reset: it holds a blocked book, and the server one location and nothing else. What the test
 * changes in `server` is what the server says from then on.
 */
export function blockedDevice() {
  const platform = fakePlatform();
  const vault = createVault(platform);
  // `epochs` is a queue of answers that are given first, one for each question; when it is empty,
  // `epoch` is the answer.
  const server = { epoch: 1, epochs: [] as number[], head: 7, isBlocked: true, onManifest: () => {} };
  const context = { tenantId: SHOP, userId: 'me', role: 'owner', currency: 'PKR' };
  const session = { generation: 1 };
  let D = emptyBook();

  const store: SyncChange = {
    server_seq: 7,
    op_type: 'warehouse:CREATE',
    tenant_id: SHOP,
    hlc: '0000018f00000000:0000:server',
    payload: { id: 'store', code: 'MAIN', name: 'Main store', is_default: true, active: true },
  };
  const manifest = async (upto: number): Promise<SyncManifest> => {
    // Called before the answer is put together, so that a head which the test sets here is already
    // in this manifest.
    server.onManifest();
    const head = { tenant_id: SHOP, data_epoch: server.epoch, upto, head_seq: server.head };
    // Made with the same digest function that the rebuild's check uses, over the id of the one
    // location in `store`.
    const entities = { warehouse: { count: 1, digest: await idDigest(['store']) } };
    return { ...head, entities, stock: { products: 0, digest: await idDigest([]) } };
  };
  const uploader = {
    isAuthenticated: () => true,
    isEpochBlocked: () => server.isBlocked,
    serverEpoch: vi.fn(async () => server.epochs.shift() ?? server.epoch),
    beginRebuild: vi.fn(),
    finishRebuild: vi.fn(() => {
      // Ends the block as a finished rebuild does; a test that wants another run has to set
      // `isBlocked` again.
      server.isBlocked = false;
    }),
    newOpId: () => 'attempt',
    post: vi.fn(async () => ({})),
    // A pull from before 7 gets the location, one from 7 on gets nothing. The clone keeps `store`
    // as it is, whatever the receiver does to its copy.
    pull: async (since: number) => ({
      changes: since < 7 ? [structuredClone(store)] : [],
      cursor: 7,
      head: 7,
      has_more: false,
    }),
    // Takes what follows `upto=` as the number, 7 for `upto=7`, so `upto` has to be the last
    // parameter. Any other path answers with no rows, which makes the server's side of a
    // comparison empty.
    get: async (path: string) =>
      path.startsWith('/sync/manifest') ? manifest(Number(path.split('upto=')[1])) : { rows: [] },
  };

  const device = { db: null as LocalDatabaseAdapter | null, sync: null, push: null, pull: null as unknown };
  async function boot() {
    // A book that is open is kept; a new, empty one is made just when `db` is null.
    if (device.db) return true;
    const book = openBook();
    const adapter = new LocalDatabaseAdapter(book, platform);
    // Replaces the storage of the old image: the name depends on the label alone, and nothing is
    // written or deleted.
    adapter.quarantineImage = async (label) => `book.quarantine.${label}`;
    adapter.discardStoredImage = async () => {};
    vi.stubGlobal('__ZARLEN_V6_LOCAL__', book);
    device.db = adapter;
    device.pull = new SyncPullManager(platform, adapter, syncAppliers);
    return true;
  }

  vi.stubGlobal('ZarlenTenantSession', {
    context: () => context,
    // Read anew at each call, so a test can change the business in the middle of a run.
    generation: () => session.generation,
    key: (base: string) => businessKey(base, SHOP),
  });
  vi.stubGlobal('ZarlenUploader', uploader);
  vi.stubGlobal('ZarlenVault', vault);
  vi.stubGlobal('ZarlenPullBook', pullBook);
  vi.stubGlobal('ZarlenDB', device);
  vi.stubGlobal('__zarlenBootCanonicalDatabase', boot);
  vi.stubGlobal('__ZarlenCanonicalRead', { available: () => true, accountBalances: () => [] });
  const snapshot = () => ({ v: 1, tenantId: SHOP, data: structuredClone(D) });
  vi.stubGlobal('ZarlenOpeningBooks', {
    snapshot,
    blankBook: emptyBook,
    storeKey: () => 'shell',
    accountInUse: () => false,
    async adoptRebuiltBook(staged: ShellBook, pull_cursor: number) {
      // Must come before the save, because `snapshot()` copies `D`: the other way round, the old
      // book would be saved with the new cursor.
      D = staged;
      return (await vault.save('shell', { ...snapshot(), pull_cursor })).ok;
    },
  });

  return {
    platform,
    server,
    session,
    uploader,
    device,
    boot,
    rebuild: createDeviceRebuild(platform),
    // A function, since a rebuild puts another object into `D`; a plain field would go on showing
    // the old book.
    book: () => D,
    /** An operation that waits in the device book. */
    sell(op_id: string) {
      // Does nothing while no book is open, so `boot()` has to come first; the same holds for
      // `keepDraft`.
      device.db?.localDb.raw().run(
        `INSERT INTO sync_outbox (op_id, tenant_id, op_type, payload, hlc, engine_version, schema_version, created_at)
           VALUES (?, ?, 'sale:CREATE', '{}', ?, '1', 1, '')`,
        [op_id, SHOP, op_id],
      );
    },
    /** A purchase that was kept for review instead of posted. */
    keepDraft(id: string) {
      // The shop and user are those of the session's context. For 'medicines' the key is the JSON
      // list, a colon and then `medicines`.
      const key = `${JSON.stringify(['offline-stock-draft-v1', SHOP, 'me'])}:${id}`;
      const value = JSON.stringify({ version: 1, path: '/purchases', body: { id } });
      device.db?.localDb.raw().run('INSERT INTO settings (key, value) VALUES (?, ?)', [key, value]);
    },
    /** Runs a rebuild while the clock goes on. */
    async run(onStatus?: (text: string) => void) {
      // A failure is turned into a value at once. Otherwise the promise could reject while the
      // loop below is still moving the clock, with nobody handling it.
      const result = this.rebuild.run(onStatus).then(
        (value) => ({ value, error: undefined }),
        (error) => ({ value: undefined, error }),
      );
      let done = false;
      void result.then(() => {
        done = true;
      });
      while (!done) {
        await platform.advance(1_000);
        // The fake clock moves timers only; work that needs real turns of the event loop, such as
        // storage callbacks, gets them here.
        await new Promise((resolve) => setImmediate(resolve));
      }
      const { value, error } = await result;
      if (error) throw error;
      return value;
    },
  };
}
