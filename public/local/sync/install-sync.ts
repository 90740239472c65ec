/*
 * Publishes the sync functions and classes as globals of the page, all bound to one platform.
 * Setting up an opened book builds its upload and joins it with the download into one integration,
 * which is started and hung on `ZarlenDB`. The manual trigger and the status look there at each
 * call, so they follow whichever book was set up last and need that setup to have come first.
 */
import type { BookAdapter } from '../../../packages/database/open-book.ts';
import type { SqlStatements } from '../../../packages/database/sqlite-like.ts';
import type { SyncAppliers } from '../../../packages/sync/appliers/change.ts';
import { syncAppliers as appliers } from '../../../packages/sync/appliers/sync-appliers.ts';
import type { Platform } from '../../platform/platform.ts';
import type { SyncStatus } from '../../shared/events.ts';
import { publish } from '../../shared/publish.ts';
import { SyncIntegrityChecker as IntegrityChecker } from './integrity-checker.ts';
import { SyncPullManager as PullManager } from './pull-manager.ts';
import { SyncPushManager } from './push-manager.ts';
import { SyncIntegration } from './sync-integration.ts';

declare global {
  var syncAppliers: SyncAppliers | undefined;
  var SyncPullManager: (new (db: BookAdapter, appliers: SyncAppliers) => PullManager) | undefined;
  /** Sets up the sync of a book that was just opened, and hangs it on `ZarlenDB`. */
  var initializeSyncPull:
    | ((db: BookAdapter, appliers: SyncAppliers, pull?: PullManager) => Promise<SyncIntegration>)
    | undefined;
  /** Syncs the open book now. */
  var triggerSync: (() => Promise<void>) | undefined;
  /** Null while no book is open. */
  var getSyncStatus: (() => SyncStatus | null) | undefined;
  /** For whoever looks into a book that doesn't sync. */
  var SyncIntegrityChecker: (new (db: Pick<SqlStatements, 'get' | 'all'>) => IntegrityChecker) | undefined;
}

export function installSync(platform: Platform): void {
  // Whoever constructs it from the global passes only a book and appliers; the platform comes from
  // the enclosing call.
  class PagePullManager extends PullManager {
    constructor(db: BookAdapter, appliers: SyncAppliers) {
      super(platform, db, appliers);
    }
  }

  publish('syncAppliers', appliers);
  publish('SyncPullManager', PagePullManager);
  // The appliers serve only to build the default download; a `pull` that is passed in keeps its
  // own.
  publish('initializeSyncPull', async (db, appliers, pull = new PagePullManager(db, appliers)) =>
    startSync(platform, db, pull),
  );
  publish('triggerSync', async () => {
    const sync = globalThis.ZarlenDB?.sync;
    if (!sync) throw new Error('The books aren’t open yet');
    return sync.triggerManualSync();
  });
  // No `ZarlenDB` and a `ZarlenDB` without sync both end as null here, where `triggerSync` throws.
  publish('getSyncStatus', () => globalThis.ZarlenDB?.sync?.getStatus() ?? null);
  publish('SyncIntegrityChecker', IntegrityChecker);
}

function startSync(platform: Platform, db: BookAdapter, pull: PullManager): SyncIntegration {
  const push = new SyncPushManager(platform, db.localDb);
  const sync = new SyncIntegration(platform, db, pull, push);
  const device = globalThis.ZarlenDB;
  // The integration of the book before is ended ahead of the new one's start, and while `device`
  // still refers to it; the assignment below replaces it.
  device?.sync?.destroy();
  sync.initialize();
  // Without a `ZarlenDB` the sync still runs, but only the caller holds it.
  if (device) Object.assign(device, { sync, push, pull });
  return sync;
}
