import { storeCompiled } from './compiled-scripts.ts';
import { createMessages } from './messages.ts';
import { createMetadata } from './metadata.ts';
import { ask, receive } from './network.ts';
import { createPreparation } from './preparation.ts';
import { documentRelease } from './release.ts';
import { createRequests } from './requests.ts';
import type { WorkerScope } from './scope.ts';
import { createSnapshots, type Snapshots } from './snapshots.ts';
import { createNotify, createTabs } from './tabs.ts';

/**
 * The offline file cache: it keeps whole releases of the application's files, and gives every page the files of one
 * release only, with or without a connection. It never touches books, drafts or what waits to be sent.
 */
export function createWorker(scope: WorkerScope, assets: readonly string[]) {
  const metadata = createMetadata(scope);
  const tabs = createTabs(scope, metadata, async (release) => (await snapshots.snapshot(release)) !== null);
  const snapshots: Snapshots = createSnapshots(scope, metadata, tabs.liveReleases);
  const ensureSnapshot = createPreparation(scope, snapshots);
  const notifyClient = createNotify(scope);

  return {
    answer: createRequests(scope, { assets, snapshots, tabs, ensureSnapshot, notifyClient }),
    receive: createMessages(scope, { snapshots, tabs, notifyClient }),

    async install() {
      const answer = await ask(scope, `${scope.origin}/app.html`, { cache: 'no-store' });
      if (!answer.ok) throw new Error('The app shell could not be prepared.');
      const { copy } = await receive(answer);
      const page = await copy.clone().text();
      const snapshot = await ensureSnapshot(documentRelease(copy, page, scope.origin), copy);
      await storeCompiled(scope, snapshot, page).catch(() => {});
      await scope.skipWaiting();
    },

    async activate() {
      await snapshots.pruneSnapshots(0);
      await scope.clients.claim();
    },
  };
}
