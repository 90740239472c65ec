/*
 * Sends the open book's upload queue from the page, when asked, when the network returns and once
 * a minute. A run passes its guards, hands the work to the push manager and turns that manager's
 * answers into counts. The book, the push manager and the sign-in token are looked up on the
 * global object at each call, so the loop can be installed before a book is open and follows
 * whichever one is open later.
 */
import type { SqlRow } from '../../../packages/database/sqlite-like.ts';
import type { Platform } from '../../platform/platform.ts';
import { listen } from '../../shared/events.ts';
import { publish } from '../../shared/publish.ts';
import { messageOf } from '../../shared/reason-of.ts';
import { classify, interceptRouter, shouldQueue } from './bridge-router.ts';
import { syncsByItself, uploadsByItself } from './own-accord.ts';
import { SyncPushManager } from './push-manager.ts';

/** The phone's own uploads, between the syncs: what was sold should not wait for minutes in a pocket. */
export interface SyncLoop {
  readonly running: boolean;
  /** Never fails. */
  run(): Promise<SyncLoopReport>;
}

export type SyncLoopReport =
  | { skipped: 'already running' | 'offline' | 'not signed in' }
  | { pushed: number; applied: number; duplicate: number; rejected: number; pulled: 0; error?: string };

/** What there is to know of the open book's uploads. */
export interface PhoneBridgeSync {
  readonly deviceId: string | null;
  readonly encrypted: boolean;
  readonly onDevice: boolean;
  pending(): number;
  conflicts(): SqlRow[];
  sync(): Promise<SyncLoopReport>;
}

const internals = { Bridge: { interceptRouter }, shouldQueue, classify };

declare global {
  var __ZARLEN_SYNC__: SyncLoop | undefined;
  var __ZARLEN_BRIDGE__: PhoneBridgeSync | undefined;
  var __ZARLEN_BRIDGE_INTERNALS__: typeof internals | undefined;
}

const EVERY_MS = 60_000;

export function createSyncLoop(platform: Platform): SyncLoop {
  let running = false;

  async function run(): Promise<SyncLoopReport> {
    if (running) return { skipped: 'already running' };
    if (!platform.network.online()) return { skipped: 'offline' };
    if (!globalThis.__ZARLEN_API_TOKEN) return { skipped: 'not signed in' };
    const push = globalThis.ZarlenDB?.push;
    if (!(push instanceof SyncPushManager)) return { ...countsOf({}), error: 'The books aren’t open yet' };
    // Nothing is awaited between the check of this flag and here, so two calls can't both get
    // through.
    running = true;
    try {
      await push.startPush();
      return countsOf(push.answers);
    } catch (error) {
      // What was answered before the failure still counts; only the message is added.
      return { ...countsOf(push.answers), error: messageOf(error) };
    } finally {
      running = false;
    }
  }

  // Without an open book the status is undefined and nothing starts. A call to run itself, as
  // through the bridge's sync, passes by these three conditions.
  const runByItself = () => {
    const isSound = globalThis.ZarlenDB?.sync?.getStatus().integrity.ok;
    if (isSound && syncsByItself(platform) && uploadsByItself(platform)) void run();
  };
  listen(platform.page, 'online', runByItself);
  platform.timers.every(EVERY_MS, runByItself);
  return {
    // A getter, because a copied value would stay false.
    get running() {
      return running;
    },
    run,
  };
}

export function installBridgeSync(platform: Platform): void {
  const loop = createSyncLoop(platform);
  publish('__ZARLEN_SYNC__', loop);
  publish('__ZARLEN_BRIDGE_INTERNALS__', internals);
  publish('__ZARLEN_BRIDGE__', {
    get deviceId() {
      return globalThis.__ZARLEN_DEVICE_IDENTITY?.deviceId ?? null;
    },
    get encrypted() {
      return globalThis.ZarlenDB?.encrypted ?? false;
    },
    get onDevice() {
      return globalThis.ZarlenDB?.onDevice ?? false;
    },
    // Unlike the getters above, which fall back to null or false, these two throw while no book is
    // open.
    pending: () => openBook().pendingCount(),
    conflicts: () => openBook().openConflicts(),
    sync: loop.run,
  });
}

/**
 * Failures count as pushed too: 3 applied, 1 duplicate and 2 failed give pushed 6.
 */
function countsOf(answers: SyncPushManager['answers']) {
  const { applied = 0, duplicate = 0, rejected = 0, error = 0, failed = 0 } = answers;
  return { pushed: applied + duplicate + rejected + error + failed, applied, duplicate, rejected, pulled: 0 as const };
}

function openBook() {
  const book = globalThis.ZarlenDB?.db?.localDb;
  if (!book) throw new Error('database not initialized');
  return book;
}
