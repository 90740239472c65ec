/*
 * Decides when one open book syncs and tells the page how that went, while the two managers move
 * the data. A sync that was asked for passes through `triggerManualSync`, `#goRound`, `#syncOnce`
 * and `#exchange`; the timer goes straight to `#exchange`, so it makes no task and sends no
 * started or complete event. Callers who ask at the same time share `#task`. `initialize` comes
 * first: it sets `integrity`, without which nothing is held back, and starts the listeners that
 * `destroy` stops.
 */
import type { BookAdapter } from '../../../packages/database/open-book.ts';
import type { Platform } from '../../platform/platform.ts';
import { ApiError } from '../../shared/api-error.ts';
import type { BookSync } from '../../shared/device-book.ts';
import { type IntegrityRecord, listen, type SyncStatus, send } from '../../shared/events.ts';
import { businessOwner, type OwnerSnapshot } from '../../shared/owner-snapshot.ts';
import { messageOf } from '../../shared/reason-of.ts';
import { syncsByItself, uploadsByItself } from './own-accord.ts';
import type { SyncPullManager } from './pull-manager.ts';
import type { SyncPushManager } from './push-manager.ts';
import { readSetting, writeSetting } from './settings.ts';

/** A sync that somebody asked for. Who asks during it shares it, and it goes round once more. */
interface Task {
  owner: OwnerSnapshot;
  /**
   * Once true it stays true for the task. A round reads it when it starts, so a change during a
   * round counts from the next one.
   */
  uploads: boolean;
  isAskedAgain: boolean;
  /** How far the book must come for those who only asked for that. */
  upTo: number | null;
  ended: Promise<void>;
}

const EVERY_MS = 300_000;
/**
 * If a sync ended at 50,000, a request at 57,000 for a point that the book has reached resolves at
 * once; at 60,000 the difference is no longer below the limit and a new sync runs.
 */
const JUST_NOW_MS = 10_000;
const LAST_SYNC = 'last_sync';
const UNSOUND = 'Local database integrity check failed; sync is disabled until the database is repaired or restored.';

/** Keeps one open book in step with the server: on request, every five minutes and when the connection comes back. */
export class SyncIntegration implements BookSync {
  readonly pullManager: SyncPullManager;
  readonly pushManager: SyncPushManager;
  /** ISO time of the last sync that brought everything up and down. */
  lastSync: string | null = null;
  /** What the audit of the book said when it was opened. A book that failed it is neither uploaded nor written into. */
  integrity: IntegrityRecord = { ok: true, issueCount: 0, issues: [] };
  #task: Task | null = null;
  /** When the last sync came to its end, as the clock's `elapsed`; null after one that failed. */
  #endedAt: number | null = null;
  #isDestroyed = false;
  #stops: (() => void)[] = [];
  readonly #platform: Platform;
  readonly #db: BookAdapter;

  constructor(platform: Platform, db: BookAdapter, pullManager: SyncPullManager, pushManager: SyncPushManager) {
    this.#platform = platform;
    this.#db = db;
    this.pullManager = pullManager;
    this.pushManager = pushManager;
  }

  initialize(): void {
    const { network, page, timers } = this.#platform;
    // The audit runs before any listener is set, because `#mayStart` reads its result. The
    // listeners are set even after a failed audit, so the offline flag still follows the
    // connection.
    this.integrity = this.#audit();
    if (!this.integrity.ok) {
      console.error('[sync-integration] The book failed its audit and will not sync:', this.integrity);
      send(page, 'zarlen:sync:integrity-error', this.integrity);
    }
    this.lastSync = readSetting(this.#db, LAST_SYNC) ?? null;
    this.#setOffline(!network.online());
    this.#tellProgressOf(this.pullManager);
    this.#tellProgressOf(this.pushManager);
    this.#stops = [
      listen(page, 'offline', () => {
        this.#setOffline(true);
        send(page, 'zarlen:sync:offline', this.getStatus());
      }),
      listen(page, 'online', () => {
        this.#setOffline(false);
        send(page, 'zarlen:sync:online', this.getStatus());
        if (this.#mayStart())
          this.triggerManualSync({ byItself: true }).catch((error) => this.#reportOwnFailure(error));
      }),
      timers.every(EVERY_MS, () => void this.#syncInBackground()),
    ];
  }

  /**
   * Starts a sync or joins the one under way. A plain request during a sync costs a further round;
   * one with `upTo` costs one only if the round fails or falls short. With requests for 120 and
   * 135 the task keeps 135, and a round that ends at 130 is followed by another.
   */
  triggerManualSync({ byItself = false, upTo }: Parameters<BookSync['triggerManualSync']>[0] = {}): Promise<void> {
    if (this.#isDestroyed) return Promise.reject(new Error('This sync session has ended'));
    // A person who asks gets an upload in any case; only a sync that starts by itself depends on
    // what the platform allows.
    const uploads = !byItself || uploadsByItself(this.#platform);
    if (this.#task) {
      if (!this.#task.owner.holds()) return Promise.reject(previousSession());
      this.#task.uploads ||= uploads;
      if (upTo === undefined) this.#task.isAskedAgain = true;
      else this.#task.upTo = Math.max(upTo, this.#task.upTo ?? 0);
      return this.#task.ended;
    }
    const isJustDone = this.#endedAt !== null && this.#platform.clock.elapsed() - this.#endedAt < JUST_NOW_MS;
    if (upTo !== undefined && isJustDone && this.#hasAll(upTo)) return Promise.resolve();
    const owner = businessOwner(() => [globalThis.__ZARLEN_V6_LOCAL__]);
    const task: Task = { owner, uploads, isAskedAgain: false, upTo: null, ended: Promise.resolve() };
    // The work starts in a later microtask, when `#task` is already set. The task is cleared
    // before `ended` settles, so whoever waited for it can start a new sync straight away.
    task.ended = task.ended
      .then(() => this.#goRound(task))
      .finally(() => {
        this.#task = null;
      });
    this.#task = task;
    return task.ended;
  }

  /**
   * Joins the state of both managers. The later of two retry times counts, and the 0 that stands
   * for none becomes null. An error of the download hides one of the upload, and both hide a
   * failed audit.
   */
  getStatus(): SyncStatus {
    const pull = this.pullManager.getStatus();
    const push = this.pushManager.getStatus();
    return {
      status: this.#isBusy() ? 'syncing' : 'idle',
      retryAt: Math.max(pull.retryAt ?? 0, push.retryAt ?? 0) || null,
      offline: pull.offline,
      cursor: pull.cursor,
      head: pull.head,
      percent: Math.max(pull.percent, push.percent),
      pagesFetched: pull.pagesFetched,
      rowsApplied: pull.rowsApplied,
      outboxCount: push.outboxCount,
      operationsPushed: push.operationsPushed,
      operationsFailed: push.operationsFailed,
      lastSync: this.lastSync,
      error: pull.error ?? push.error ?? (this.integrity.ok ? null : UNSOUND),
      integrity: this.integrity,
    };
  }

  /**
   * Waits for nothing. The offline flag lets a transfer stop before its next page or batch, and a
   * task still under way is rejected at its next `verify`.
   */
  destroy(): void {
    this.#isDestroyed = true;
    this.#setOffline(true);
    for (const stop of this.#stops) stop();
    this.#stops = [];
  }

  async #goRound(task: Task): Promise<void> {
    const verify = () => {
      if (this.#isDestroyed || !task.owner.holds()) throw previousSession();
    };
    do {
      // Cleared before the first wait, so that a request made at any time during the round is
      // noticed at its end. As `upTo` is forgotten here, a goal that stays out of reach leads to
      // one more round and not to an endless loop.
      Object.assign(task, { isAskedAgain: false, upTo: null });
      // Asking a manager that is already running only joins that run, which may have begun before
      // the newest entries were made. So runs under way must end first.
      await Promise.all([this.pullManager.settled(), this.pushManager.settled()]);
      verify();
      try {
        await this.#syncOnce(task.uploads, verify);
        if (task.upTo !== null && !this.#hasAll(task.upTo)) task.isAskedAgain = true;
      } catch (error) {
        // Who asked meanwhile has something to send of which this round knew nothing.
        if (task.upTo !== null) task.isAskedAgain = true;
        // A failure is dropped when another round follows; the outcome of the last round is what
        // all who share the task get.
        if (!task.isAskedAgain) throw error;
      }
    } while (task.isAskedAgain);
  }

  /** The book holds the server's changes up to there, and nothing waits in it. */
  #hasAll(upTo: number): boolean {
    return this.#db.cursor() >= upTo && this.pushManager.countOutbox() === 0;
  }

  async #syncOnce(uploads: boolean, verify: () => void): Promise<void> {
    if (!this.integrity.ok) throw new Error(UNSOUND);
    const { clock, page } = this.#platform;
    const outboxCount = this.pushManager.countOutbox();
    // Forgotten before the exchange, so that after a failure the next request isn't answered as
    // just done.
    this.#endedAt = null;
    send(page, 'zarlen:sync:started', { cursor: this.#db.cursor(), head: 0, outboxCount });
    try {
      await this.#exchange(uploads, verify);
      this.#endedAt = clock.elapsed();
      const status = this.getStatus();
      // The numbers are those of the last upload.
      send(page, 'zarlen:sync:complete', uploads ? status : { ...status, operationsPushed: 0, operationsFailed: 0 });
    } catch (error) {
      send(page, 'zarlen:sync:error', { status: 'error', error: messageOf(error) });
      throw error;
    }
  }

  /** A device that can't upload still downloads. */
  async #exchange(uploads: boolean, verify = () => {}): Promise<void> {
    // `allSettled` keeps a failed upload from stopping the download. Its error is thrown only
    // after the pull, and is lost if the pull itself fails. Without uploads the entry is `false`,
    // which counts as fulfilled.
    const [upload] = await Promise.allSettled([uploads && this.pushManager.startPush()]);
    verify();
    await this.pullManager.startPull({ givesWay: true });
    verify();
    if (upload.status === 'rejected') throw upload.reason;
    // A round that only downloaded counts as a full sync just when nothing waits to be uploaded.
    if (uploads || this.pushManager.countOutbox() === 0) this.#noteSync();
  }

  async #syncInBackground(): Promise<void> {
    // A tick that comes at a bad moment is skipped, not made up for; the next one comes five
    // minutes later.
    if (!this.#mayStart() || this.#isBusy()) return;
    try {
      await this.#exchange(uploadsByItself(this.#platform));
    } catch (error) {
      this.#reportOwnFailure(error);
    }
  }

  /** Fails when the connection went before all was done: nobody must believe that the books agree. */
  #noteSync(): void {
    // A run that was cut short ends without an error, so the flags are the only sign that
    // something is left to do.
    if (this.pushManager.isCutShort || this.pullManager.isCutShort) {
      throw new ApiError('You are offline. What you enter is kept here and uploads once you are connected.', {
        status: 0,
        code: 'DEVICE_OFFLINE',
      });
    }
    this.lastSync = this.#platform.clock.iso();
    try {
      // The exchange has succeeded by now, so a failure to store its time is only logged.
      writeSetting(this.#db, LAST_SYNC, this.lastSync);
    } catch (error) {
      console.warn('[sync-integration] The time of the last sync was not kept:', error);
    }
  }

  #reportOwnFailure(error: unknown): void {
    // What a business left behind when it was let go is no news for the next one.
    if (this.#isDestroyed) return;
    console.error('[sync-integration] A sync failed:', error);
    send(this.#platform.page, 'zarlen:sync:error', { error });
  }

  #audit(): IntegrityRecord {
    try {
      // Without a check on the page the record from before stands, which at first says ok.
      const record = globalThis.ZarlenDatabaseIntegrity?.run(this.#db) ?? this.integrity;
      if (this.#db.persistenceHealth().ok) return record;
      // Unhealthy storage counts as one more issue: a record with 2 becomes one with 3, and `ok`
      // turns false even if the check found nothing.
      const issues = [...record.issues, { code: 'PERSISTENCE_UNHEALTHY' }];
      return { ...record, ok: false, issueCount: record.issueCount + 1, issues };
    } catch (error) {
      const message = messageOf(error);
      return { ok: false, issueCount: 1, issues: [{ code: 'INTEGRITY_CHECK_FAILED', message }] };
    }
  }

  /**
   * Puts the page's event behind the callback that the manager already has, and sends it even when
   * that callback throws. Each call wraps once more, so a second one for the same manager would
   * double the events.
   */
  #tellProgressOf<Status>(manager: { onProgress: (status: Status) => void }): void {
    const { onProgress } = manager;
    manager.onProgress = (status) => {
      try {
        onProgress(status);
      } finally {
        send(this.#platform.page, 'zarlen:sync:progress', this.getStatus());
      }
    };
  }

  #setOffline(offline: boolean): void {
    this.pullManager.offline = this.pushManager.offline = offline;
  }

  #mayStart(): boolean {
    return this.integrity.ok && syncsByItself(this.#platform);
  }

  /**
   * Looks at the transfers and not at `#task`, so a background exchange counts too.
   */
  #isBusy(): boolean {
    return this.pullManager.status === 'pulling' || this.pushManager.status === 'pushing';
  }
}

const previousSession = () => new ApiError('Sync belongs to a previous session', { code: 'API_SESSION_CHANGED' });
