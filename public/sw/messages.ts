import { ask } from './network.ts';
import { PREPARATION } from './preparation.ts';
import { RELEASE_HEADER, validRelease } from './release.ts';
import { messageOf, type Tab, type WorkerScope } from './scope.ts';
import type { Snapshots } from './snapshots.ts';
import type { Notify, Tabs } from './tabs.ts';

interface Parts {
  snapshots: Snapshots;
  tabs: Tabs;
  notifyClient: Notify;
}

/** Answers what the pages say. */
export function createMessages(scope: WorkerScope, { snapshots, tabs, notifyClient }: Parts) {
  const handlers = new Map<unknown, (id: string, release: string) => Promise<void>>([
    ['ZARLEN_UI_RELEASE_HELLO', hello],
    ['ZARLEN_UI_RELEASE_CHECK', check],
    ['ZARLEN_UI_ROOM_NEEDED', makeRoom],
    ['SKIP_WAITING', () => scope.skipWaiting()],
  ]);

  return async function receive(sender: Tab | null, data: unknown) {
    if (!sender?.id || !sender.url || new URL(sender.url).origin !== scope.origin) return;
    const { type, release } = (data ?? {}) as Record<string, unknown>;
    try {
      await handlers.get(type)?.(sender.id, String(release));
    } catch (failure) {
      await notifyClient(sender.id, 'blocked', messageOf(failure));
    }
  };

  async function hello(id: string, release: string) {
    await tabs.bindClient(id, release);
    const notice = await tabs.notice(id);
    if (notice) return notifyClient(id, 'retained', notice, release);
    if ((await snapshots.latestRelease()) === release) {
      return notifyClient(id, 'ready', 'This page UI is available offline.', release);
    }
    const update = 'A newer UI is ready. Finish or save current work before reloading.';
    return notifyClient(id, 'update', update, release);
  }

  /** Tells a page that the server has another release. Nothing is fetched for it before the next navigation. */
  async function check(id: string) {
    const answer = await ask(scope, `${scope.origin}/app.html`, { method: 'HEAD', cache: 'no-store' }).catch(
      () => null,
    );
    // Without a connection there is nothing to tell: a warning would stay on the page after the connection is back.
    if (!answer?.ok) return;
    const offered = answer.headers.get(RELEASE_HEADER);
    const own = await tabs.clientRelease(id);
    if (!validRelease(offered) || !own || own === offered) return;
    await notifyClient(id, 'update', 'A newer UI is available. Finish or save current work before reloading.', own);
  }

  /** The device has no room for the books. Tabs that are open keep their releases. */
  async function makeRoom(id: string) {
    await tabs.askOpenPages();
    await scope.exclusive(PREPARATION, () => snapshots.pruneSnapshots(2)).catch(() => {});
    (await scope.clients.get(id))?.postMessage({ type: 'ZARLEN_UI_ROOM_MADE' });
  }
}
