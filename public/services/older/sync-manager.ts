/*
 * Drains an outbox through the online adapter and reports each step to registered callbacks. A run
 * begins with a status change to online or a direct call, reads the pending operations once, and
 * marks each as synced or failed before it turns to the next. Progress goes to one list of
 * callbacks and failures to another. A single flag keeps runs from overlapping, and the outbox
 * holds what a run didn't reach.
 */
import { isRecord } from '../../../packages/shared/record.ts';
import type { Clock } from '../../platform/platform.ts';
import { businessOwner } from '../../shared/owner-snapshot.ts';
import { messageOf } from '../../shared/reason-of.ts';
import type { NetworkManager } from '../api/network-manager.ts';
import type { OfflineAdapter } from './local-database-adapter.ts';
import type { Outbox, OutboxOperation } from './local-database-outbox.ts';

export interface SyncFailure {
  readonly operationId: string;
  readonly path: string;
  readonly error: string;
}

/** What a run tells as it goes. Times are in milliseconds since 1970. */
export type SyncNotice = { readonly timestamp: number } & (
  | { status: 'sync_started' | 'auth_failed' }
  | { status: 'offline_during_sync'; processedCount: number }
  | {
      status: 'operation_synced';
      operationId: string;
      method: string;
      path: string;
      processedCount: number;
      totalCount: number;
    }
  /** Nothing was waiting. */
  | { status: 'sync_complete'; count: 0 }
  | { status: 'sync_complete'; successCount: number; failureCount: number; totalCount: number; errors?: SyncFailure[] }
  | { status: 'sync_error'; error: string }
);

export type SyncErrorNotice = { readonly timestamp: number } & (
  | { failureCount: number; totalAttempted: number; errors: SyncFailure[] }
  /** The run failed as a whole. */
  | { error: string }
);

/**
 * The conditional type spreads over the union, so each variant loses its timestamp but keeps its
 * own fields. A plain Omit on the union would keep only the fields that all variants share.
 */
type Notice<T> = T extends unknown ? Omit<T, 'timestamp'> : never;

/**
 * Sends the requests of an older queue, one at a time, whenever the connection comes back.
 * For other pages and the phone application: nothing here calls it.
 */
export class SyncManager {
  /**
   * Works as the lock of a run: set before the first await and cleared in a finally block, so a
   * failed run can't leave it on.
   */
  isSyncing = false;
  /** When the last run ended, in milliseconds since 1970. */
  lastSyncTime = 0;
  readonly #monitor: Pick<NetworkManager, 'isOnline' | 'onStatusChange'>;
  readonly #adapter: Pick<OfflineAdapter, 'handleOnlineRequest'>;
  readonly #outbox: Outbox;
  readonly #token: string | null;
  readonly #clock: Pick<Clock, 'now'>;
  readonly #onProgress: ((notice: SyncNotice) => void)[] = [];
  readonly #onError: ((notice: SyncErrorNotice) => void)[] = [];

  constructor(
    monitor: Pick<NetworkManager, 'isOnline' | 'onStatusChange'>,
    adapter: Pick<OfflineAdapter, 'handleOnlineRequest'>,
    outbox: Outbox,
    token: string | null = null,
    clock: Pick<Clock, 'now'> = Date,
  ) {
    this.#monitor = monitor;
    this.#adapter = adapter;
    this.#outbox = outbox;
    this.#token = token;
    this.#clock = clock;
    // The promise can be dropped because flushOutbox catches what its run throws. A change to
    // online during a run is ignored by the check of isSyncing.
    monitor.onStatusChange(({ status }) => {
      if (status === 'online') void this.flushOutbox();
    });
  }

  onSyncProgress(callback: (notice: SyncNotice) => void): void {
    if (typeof callback === 'function') this.#onProgress.push(callback);
  }

  onSyncError(callback: (notice: SyncErrorNotice) => void): void {
    if (typeof callback === 'function') this.#onError.push(callback);
  }

  syncNow(): Promise<void> {
    return this.flushOutbox();
  }

  getSyncStatus() {
    const { isSyncing, lastSyncTime } = this;
    return { isSyncing, lastSyncTime, pendingOperations: this.#outbox.size(), isOnline: this.#monitor.isOnline };
  }

  /** Never fails: the callbacks hear of it. */
  async flushOutbox(): Promise<void> {
    // No await stands between this check and the next line, so two calls in a row can't both pass.
    // A call turned away here resolves at once, without a notice, and isn't repeated later.
    if (this.isSyncing || !this.#monitor.isOnline) return;
    this.isSyncing = true;
    try {
      this.#tell({ status: 'sync_started' });
      await this.#run();
    } catch (failure) {
      const error = messageOf(failure);
      // A run that failed as a whole has no counts to tell, only the error. Both kinds of
      // callbacks hear of it, and lastSyncTime keeps its earlier value.
      this.#tell({ status: 'sync_error', error });
      this.#tellError({ error });
    } finally {
      this.isSyncing = false;
    }
  }

  async #run(): Promise<void> {
    // Taken before the first await, so that later checks compare with the business for which the
    // run began.
    const owner = businessOwner();
    const operations = await this.#outbox.getPending();
    if (operations.length === 0) return this.#tell({ status: 'sync_complete', count: 0 });

    const [totalCount, errors]: [number, SyncFailure[]] = [operations.length, []];
    let successCount = 0;
    for (const operation of operations) {
      // Asked again before each operation, since the connection can drop during the run. The break
      // still leads to the closing notice: with 5 waiting and 2 sent, it carries successCount 2,
      // failureCount 0 and totalCount 5.
      if (!this.#monitor.isOnline) {
        this.#tell({ status: 'offline_during_sync', processedCount: successCount });
        break;
      }
      // Sent after a change of business, it would land in the books of the next one.
      owner.verify();
      const failure = await this.#send(operation);
      const { id: operationId, method, path } = operation;
      if (failure === null) {
        successCount += 1;
        const counts = { processedCount: successCount, totalCount };
        this.#tell({ status: 'operation_synced', operationId, method, path, ...counts });
        continue;
      }
      // One refused operation doesn't hold up the ones behind it; the loop goes on unless the
      // status below is 401.
      errors.push({ operationId, path, error: messageOf(failure.cause) });
      // The remaining operations would go out with the same token, so the run stops here. The
      // refused one is already marked as failed and counted.
      if (isRecord(failure.cause) && failure.cause.status === 401) {
        this.#tell({ status: 'auth_failed' });
        break;
      }
    }

    // Reached after a break too, but not when the outbox was empty or something threw.
    this.lastSyncTime = this.#clock.now();
    const failureCount = errors.length;
    const counts = { successCount, failureCount, totalCount };
    this.#tell({ status: 'sync_complete', ...counts, ...(failureCount > 0 && { errors }) });
    // Operations that were not reached are left out: with 5 waiting, 2 sent and a 401 on the
    // third, totalAttempted is 3 while totalCount is 5.
    if (failureCount > 0) this.#tellError({ failureCount, totalAttempted: successCount + failureCount, errors });
  }

  /** Null when the server has it. */
  async #send({ id, method, path, body }: OutboxOperation): Promise<{ cause: unknown } | null> {
    // The thrown value is wrapped in an object so that a failure differs from success even if null
    // was thrown. The operation's own id goes along as the key, so a repeated send carries the
    // same one.
    try {
      await this.#adapter.handleOnlineRequest(method, path, body, { token: this.#token, key: id });
    } catch (cause) {
      await this.#outbox.markFailed(id, cause);
      return { cause };
    }
    // Stands outside the try, so an outbox that can't store the success doesn't mark a delivered
    // operation as failed. Such an error ends the whole run instead.
    await this.#outbox.markSynced(id);
    return null;
  }

  #tell(notice: Notice<SyncNotice>): void {
    callAll(this.#onProgress, { ...notice, timestamp: this.#clock.now() }, 'Sync progress callback error:');
  }

  #tellError(notice: Notice<SyncErrorNotice>): void {
    callAll(this.#onError, { ...notice, timestamp: this.#clock.now() }, 'Sync error callback error:');
  }
}

/**
 * Each callback has its own try, so one that throws stops neither the callbacks after it nor the
 * run that is reporting.
 */
function callAll<Value>(callbacks: readonly ((value: Value) => void)[], value: Value, failure: string): void {
  for (const callback of callbacks) {
    try {
      callback(value);
    } catch (error) {
      console.error(failure, error);
    }
  }
}
