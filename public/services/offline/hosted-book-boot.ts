import { LOCAL_SCHEMA_VERSION } from '../../../packages/database/migrations.ts';
import { isRecord } from '../../../packages/shared/record.ts';
import type { IntegrityReport } from '../../local/database-integrity.ts';
import { BOOK_DAMAGED } from '../../local/image-store.ts';
import { nextTurn } from '../../platform/next-turn.ts';
import { type PageUse, useOf } from '../../platform/page-use.ts';
import type { Platform } from '../../platform/platform.ts';
import { type BookBoot, OPENED_TOO_LATE } from '../../shared/device-book.ts';
import { send } from '../../shared/events.ts';
import { fullBookAllowed } from '../../shared/offline-access.ts';
import { oncePerOwner } from '../../shared/owner-flight.ts';
import type { OwnerSnapshot } from '../../shared/owner-snapshot.ts';
import { publish } from '../../shared/publish.ts';
import { codeOf, messageOf } from '../../shared/reason-of.ts';
import { sessionKeys } from '../../shared/storage-keys.ts';
import { startBookRefresh } from '../book/book-refresh.ts';
import { ensureV6OfflineAuthorityAsync } from './offline-authority-registration.ts';

/**
 * Opens the device book of an owner or accountant, with all that works on it: its audit, writers, readers and sync. The
 * returned function never fails and gives false when the book did not open; `__ZARLEN_CANONICAL_BOOT__` says why. A book
 * that is open gets its readers again.
 */
export function createBookOpening(platform: Platform): () => Promise<boolean> {
  const { clock, network, page, storage } = platform;
  const use = useOf(platform);
  /** The book on which every step of the opening succeeded. */
  let complete: unknown;

  const mayKeepBook = () => {
    const identity = storage.session.readJson(sessionKeys.identity);
    return (
      isRecord(identity) && Boolean(identity.tenantId && identity.userId) && fullBookAllowed(String(identity.role))
    );
  };

  function record(state: BookBoot['state'], reason: string | null = null): void {
    globalThis.__ZARLEN_CANONICAL_BOOT__ = { state, reason, at: clock.now() };
  }

  async function openBook(owner: OwnerSnapshot): Promise<void> {
    const device = globalThis.ZarlenDB;
    if (!device) throw new Error('ZarlenDB not loaded');
    await device.boot();
    await nextStep(owner);
    const health = device.healthCheck();
    if (!health.ok) throw new Error(`Database health check failed: ${health.reason}`);
    const { ZarlenRouter: router, __ZARLEN_BRIDGE_INTERNALS__: bridge } = globalThis;
    if (router) bridge?.Bridge.interceptRouter(router);
    const hasAuthority = await ensureV6OfflineAuthorityAsync();
    stillFor(owner);
    if (!hasAuthority) throw new Error('Canonical accounting authority did not initialize');
    // The sync audits the book as well, and has the answer as long as nothing is written in between.
    await audit(use);
    stillFor(owner);
    if (!device.sync) await startSync(platform);
    stillFor(owner);
    complete = globalThis.__ZARLEN_V6_LOCAL__;
  }

  const open = oncePerOwner(async (owner) => {
    try {
      const generation = globalThis.ZarlenTenantSession?.generation() ?? 0;
      record('initializing');
      if (!globalThis.__ZARLEN_V6_LOCAL__ || globalThis.__ZARLEN_V6_LOCAL__ !== complete) await openBook(owner);
      const book = globalThis.__ZARLEN_V6_LOCAL__;
      if (!book) throw new Error('Your books can’t be opened');
      const isRegistered = await globalThis.zarlenRegisterV6Offline?.(book);
      await nextStep(owner);
      if (!isRegistered) throw new Error('Canonical readers did not initialize');
      const sync = globalThis.ZarlenDB?.sync;
      const canSync = network.online() && globalThis.ZarlenUploader?.isAuthenticated();
      if (sync && canSync) startBookRefresh(platform, sync, book, generation);
      record('booted');
      send(page, 'zarlen:book-ready');
      return true;
    } catch (error) {
      // Whoever has gone on to another business misses nothing.
      if (owner.holds()) console.error('[canonical bootstrap]', error);
      record('failed', reasonOf(error));
      send(page, 'zarlen:book-error');
      if (codeOf(error) === 'SCHEMA_AHEAD') void replaceIfServerWentBack(owner).catch(() => {});
      return false;
    }
  });

  return async () => mayKeepBook() && open();
}

export const installBookOpening = (platform: Platform) =>
  publish('__zarlenBootCanonicalDatabase', createBookOpening(platform));

/**
 * A later release has opened this book. Either this page is old, and reloading it helps; or the server went back to the page's
 * release: then the book has to be made anew, as after a restore.
 */
async function replaceIfServerWentBack(owner: OwnerSnapshot): Promise<void> {
  const uploader = globalThis.ZarlenUploader;
  if (!(await uploader?.isRecognised())) return;
  const status = await uploader?.get('/sync/status');
  const isOfThisRelease = isRecord(status) && Number(status.schema_version) <= LOCAL_SCHEMA_VERSION;
  if (owner.holds() && isOfThisRelease) uploader?.markEpochChanged();
}

/** How long the audit stands back behind somebody who sells. The sync waits for its end, and so do unfinished entries. */
const LONGEST_AUDIT_REST_MS = 3_000;

/** Looks for faults and leaves the book as it is: what is wrong with it is for a person to judge. */
async function audit(use: PageUse): Promise<void> {
  try {
    const report = await globalThis.ZarlenDatabaseIntegrity?.runBeside(
      globalThis.ZarlenDB?.db,
      use.behindKeys(LONGEST_AUDIT_REST_MS),
    );
    if (!report) return;
    globalThis.__ZARLEN_DB_INTEGRITY__ = report;
    if (!report.ok) console.error('[boot] The book has faults:', report.issues);
  } catch (error) {
    console.warn('[boot] The book could not be audited:', error);
  }
}

/** A book that can't sync still takes sales; they wait in its queue. */
async function startSync({ page }: Platform): Promise<void> {
  try {
    const { SyncPullManager, syncAppliers, initializeSyncPull, ZarlenDB: device } = globalThis;
    if (!device?.db) throw new Error('LocalDatabase not initialized');
    if (!SyncPullManager) throw new Error('SyncPullManager failed to load; refusing to pull with no pull manager.');
    if (!syncAppliers?.default || !initializeSyncPull) {
      throw new Error('Sync appliers failed to load; refusing to pull with no applier map.');
    }
    const pull = new SyncPullManager(device.db, syncAppliers);
    const sync = await initializeSyncPull(device.db, syncAppliers, pull);
    send(page, 'sync:infrastructure-ready', { sync, pull });
  } catch (error) {
    console.error('[boot] The sync of the book did not start:', error);
  }
}

/** Lets taps through between two steps, for each goes through a large book. Fails when the business has gone meanwhile. */
async function nextStep(owner: OwnerSnapshot): Promise<void> {
  await nextTurn();
  stillFor(owner);
}

function stillFor(owner: OwnerSnapshot): void {
  if (!owner.holds()) throw new Error(OPENED_TOO_LATE);
}

/** What device and engine say of these is for the log. */
const REASONS: Readonly<Record<string, string>> = {
  [BOOK_DAMAGED]: 'The books saved on this device are damaged. Press Retry to try once more.',
  BOOK_FILE_UNREADABLE: 'The books saved on this phone could not be read. Nothing was changed. Try again.',
  BOOK_KEY_UNREADABLE:
    'This phone did not give out the key of its books. Nothing was changed. Close the app and open it again.',
  BOOK_KEY_MISSING: 'This phone has lost the key of its books, so they cannot be opened.',
  SCHEMA_AHEAD: 'A newer version of the app has opened these books. Reload the page; on a phone, update the app.',
};

const NO_MEMORY =
  'This device has too little free memory for the books. Nothing is lost. Close other tabs and apps, then press Retry.';

/** The reason in words that people understand. A browser that gives a page no more memory says so in its own way. */
const reasonOf = (error: unknown): string =>
  error instanceof RangeError ? NO_MEMORY : (REASONS[String(isRecord(error) && error.code)] ?? messageOf(error));

declare global {
  /** What the audit of the open book found. */
  var __ZARLEN_DB_INTEGRITY__: IntegrityReport | undefined;
}
