/*
 * Paints the frame's line about connection and sync, and runs a sync by button or after an outage.
 * `paintSync` reads the state anew at each call, so events, timers and finished runs need only
 * call it. `leftOver` is the one thing remembered here: `countLeftOver` refreshes it, and the
 * painting adds it to what waits in the book. Both ways to sync go through `syncAndTell`, but only
 * the button takes the older store along.
 */
import { say } from '../../core/phrases.ts';
import { ui } from '../../core.ts';
import { syncsByItself, uploadsByItself } from '../../local/sync/own-accord.ts';
import type { Platform } from '../../platform/platform.ts';
import { listen, type SyncStatus } from '../../shared/events.ts';
import { isHostedAccess } from '../../shared/offline-access.ts';
import { reasonOf } from '../../shared/reason-of.ts';
import { reachesServer } from '../api/network-manager.ts';
import { keeping } from '../offline/offline-records.ts';
import { getPendingSyncOperations, pullServerUpdates, syncPendingOperations } from '../older/offline-store.ts';
import { showBadge } from './hosted-chrome.ts';
import { hosted } from './hosted-frame.ts';

/** What the frame says of the connection and of the device book's sync, and the button that starts one. */

const MOVES = [
  'online',
  'offline',
  'zarlen:book-ready',
  'zarlen:sync:started',
  'zarlen:sync:complete',
  'zarlen:sync:error',
  'zarlen:offline-sale-saved',
] as const;
/**
 * No event in `MOVES` reports a change in the older queue, so it is counted again at this pace.
 */
const EVERY_MS = 30_000;

/** Requests that an earlier release left in its own queue. */
let leftOver = 0;

/**
 * Meant to run once for a page: nothing here takes the listeners or the timer away, and a second
 * call would double them.
 */
export function setupSync(platform: Platform): void {
  const { page, timers } = platform;
  for (const move of MOVES) listen(page, move, () => paintSync(platform));
  listen(page, 'zarlen:tenant-active', () => void countLeftOver(platform));
  timers.every(EVERY_MS, () => void countLeftOver(platform));
  void countLeftOver(platform);
  globalThis.networkManager?.onStatusChange(({ status }) => {
    paintSync(platform);
    if (status === 'auto_sync_triggered') void syncAgain(platform);
  });
  hosted('syncBtn')?.addEventListener('click', ({ currentTarget }) => {
    // The button is taken while the event is handled, since `currentTarget` is null once that is
    // over.
    if (currentTarget instanceof HTMLButtonElement) void syncNow(platform, currentTarget);
  });
  // Counting may have to wait for the older queue; this fills the line until then.
  paintSync(platform);
}

export function paintSync({ network }: Pick<Platform, 'network'>): void {
  const [dot, label, button] = [hosted('syncDot'), hosted('footMode'), hosted('syncBtn')];
  if (!dot || !label || !button) return;
  const isReached = reachesServer({ network });
  // Under hosted access there is no sync to start, and the line speaks of the connection alone.
  button.hidden = isHostedAccess();
  if (isHostedAccess()) {
    dot.className = isReached ? 'dot dot--ok' : 'dot dot--offline';
    label.textContent = isReached ? 'Hosted access · connection required' : 'Offline · hosted access unavailable';
    return;
  }
  const status = globalThis.ZarlenDB?.sync?.getStatus();
  // 3 operations in the book and 2 left over make 5, in the badge and in the button's title.
  const waiting = (globalThis.__ZARLEN_V6_LOCAL__?.pendingCount() ?? 0) + leftOver;
  const [kind, text] = standing(isReached, status, waiting);
  dot.className = `dot dot--${kind}`;
  label.textContent = text;
  showBadge('syncBadge', waiting);
  button.title =
    waiting > 0 ? say(['Sync: {count} pending operation(s)', { count: waiting }]) : say('Manual sync (up to date)');
}

/** "Up to date" only when nothing waits and nothing went wrong. */
function standing(isOnline: boolean, status: SyncStatus | undefined, waiting: number): readonly [string, string] {
  // The first case that holds wins. A running sync comes before a missing connection, and offline
  // with 4 waiting reads "Offline · SQLite", not "Uploads waiting".
  if (status?.status === 'syncing') return ['syncing', 'Syncing...'];
  if (!isOnline) return ['offline', 'Offline · SQLite'];
  if (!globalThis.ZarlenUploader?.isAuthenticated()) return ['offline', 'Sign in to sync'];
  if (status?.error) return ['offline', 'Sync failed'];
  if (waiting > 0) return ['offline', 'Uploads waiting'];
  return ['ok', globalThis.__ZARLEN_LOCAL__ ? 'Up to date · Local SQLite' : 'Up to date · Cloud Active'];
}

async function syncNow(platform: Platform, button: HTMLButtonElement): Promise<void> {
  // Keeps a second click from starting another run. `syncAndTell` catches a failed sync itself, so
  // the button is enabled again after that too.
  button.disabled = true;
  await syncAndTell(platform, 'Already up to date', syncOlderStore);
  button.disabled = false;
  await countLeftOver(platform);
}

/** After an outage the person hears whether the books agree again. */
async function syncAgain(platform: Platform): Promise<void> {
  // Without an open book `syncAndTell` would report a failure that nobody asked about, so this
  // leaves quietly.
  if (isHostedAccess() || !globalThis.ZarlenDB?.sync || !syncsByItself(platform) || !uploadsByItself(platform)) return;
  // The book's sync hears of the connection after the monitor, and would still take itself for offline.
  await platform.timers.wait(0);
  await syncAndTell(platform, 'Sync complete');
}

/** `nothingNew` is said when nothing had to be sent or fetched. */
async function syncAndTell(
  platform: Platform,
  nothingNew: string,
  syncMore = async () => ({ synced: 0, failed: 0, updated: 0 }),
): Promise<void> {
  try {
    const sync = globalThis.ZarlenDB?.sync;
    if (!sync) throw new Error('The device book is not open.');
    // Started but not yet awaited, so that the painting in the next step can already show the
    // running sync.
    const running = sync.triggerManualSync();
    paintSync(platform);
    await running;
    // Read only after the run has ended, because these counts are its result.
    const { operationsPushed, operationsFailed, rowsApplied } = sync.getStatus();
    const older = await syncMore();
    // 2 pushed from the book and 1 from the older store are told as 3.
    const sent = operationsPushed + older.synced;
    const refused = operationsFailed + older.failed;
    const received = rowsApplied + older.updated;
    if (sent > 0) ui.toast([sent === 1 ? 'Synced {count} operation' : 'Synced {count} operations', { count: sent }]);
    // Sent operations get their own message in any case. Refused ones hide the downloads: 3 sent
    // and 4 received give two messages, while 1 refused and 4 received give only the warning.
    // `nothingNew` is left for when all three are zero.
    if (refused > 0) {
      const message =
        refused === 1
          ? '{count} operation was not accepted. It stays on this device.'
          : '{count} operations were not accepted. They stay on this device.';
      ui.toast([message, { count: refused }], 'warn');
    } else if (received > 0)
      ui.toast([received === 1 ? 'Downloaded {count} update' : 'Downloaded {count} updates', { count: received }]);
    else if (sent === 0) ui.toast(nothingNew);
  } catch (error) {
    ui.toast(`${say('Sync failed:')} ${say(reasonOf(error))}`, 'warn');
  }
}

async function syncOlderStore(): Promise<{ synced: number; failed: number; updated: number }> {
  // What waits here is sent before anything is fetched.
  const { synced, failed } = await syncPendingOperations();
  // The older store can't seal what it keeps. Where records must be sealed, it downloads nothing.
  const { updated } = keeping() === 'plain' ? await pullServerUpdates() : { updated: 0 };
  return { synced, failed, updated };
}

async function countLeftOver(platform: Platform): Promise<void> {
  // Without a tenant's session, or under hosted access, the older queue isn't read and counts as
  // empty.
  const isOwn = !isHostedAccess() && globalThis.ZarlenTenantSession?.context();
  try {
    leftOver = isOwn ? (await getPendingSyncOperations()).length : 0;
  } catch {
    // A queue that can't be read counts as empty, and the line is painted all the same.
    leftOver = 0;
  }
  paintSync(platform);
}
