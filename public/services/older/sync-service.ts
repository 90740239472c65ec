/*
 * Posts handshakes, uploads, downloads, conflict decisions and acknowledgements to the server,
 * with a time limit and repeated attempts. Handshake, push and pull pass through a shared circuit
 * breaker, then the retry loop, then one timed request; resolve and ack skip the breaker. Push and
 * pull share a flag, so one is turned away while the other runs. A full sync chains handshake,
 * upload, download and acknowledgement in that order, because the acknowledgement names the cursor
 * that the download has just set. Steps leave entries in a short history and send notices to
 * callbacks.
 */
import { isRecord } from '../../../packages/shared/record.ts';
import { browserPlatform } from '../../platform/browser-platform.ts';
import type { Platform } from '../../platform/platform.ts';
import { ApiError } from '../../shared/api-error.ts';
import { messageOf } from '../../shared/reason-of.ts';
import { localKeys } from '../../shared/storage-keys.ts';
import { callServer } from '../api/sync-server-call.ts';
import { CircuitBreaker } from './circuit-breaker.ts';

export { CircuitBreaker };

/** What happened, for the callbacks; `timestamp` is ISO time. */
export interface SyncStatusNotice extends Details {
  readonly status: string;
  readonly timestamp: string;
}

/** What happened, for the history. */
export interface SyncHistoryEntry extends Details {
  readonly type: string;
  readonly timestamp: string;
}

type Details = Readonly<Record<string, unknown>>;

/**
 * The server's JSON is taken for these reply types without a check. That is why the fields are
 * optional and the readers fill in defaults.
 */
export interface HandshakeReply {
  syncCursor?: number;
  deviceId?: string;
  serverSequenceNumber?: number;
}

export interface PushReply {
  /** Only when another transfer was under way and nothing was sent. */
  status?: 'in_progress';
  accepted?: number;
  rejected?: number;
  conflicts?: readonly unknown[];
  sessionId?: string;
}

export interface PullReply {
  changes?: readonly unknown[];
  toSequence?: number;
  hasMore?: boolean;
}

export interface FullSyncResult {
  success: true;
  /**
   * The number of operations the server accepted. It is undefined when the reply has no such
   * number, as when another transfer was under way.
   */
  pushed: number | undefined;
  pulled: number;
  conflicts: readonly unknown[];
  serverChanges: readonly unknown[];
  /** In milliseconds. */
  duration: number;
}

const CLIENT_VERSION = '6.0.0-phase2a';
/**
 * The most changes asked for in one request. A caller learns from hasMore that another page is
 * waiting.
 */
const PULL_LIMIT = 500;
/**
 * Stands for an upload that had nothing to send or that failed. It has no sessionId, which keeps
 * fullSync from acknowledging a session that doesn't exist.
 */
const NOTHING_PUSHED = { accepted: 0, rejected: 0, conflicts: [] } as const;

/** Statuses with which the server has said no for good. */
const FINAL: ReadonlySet<unknown> = new Set([400, 401, 403]);

/**
 * Speaks the server's earlier sync protocol. It hands the changes that it gets to its caller and writes none into a
 * book, so it never moves the book's cursor either: the next download would miss them.
 * For other pages and the phone application: nothing here calls it.
 */
export class SyncService {
  /**
   * Set by push and pull for their whole duration, pauses between attempts included. Handshake,
   * resolve and ack neither set nor read it.
   */
  syncInProgress = false;
  readonly localDb: { cursor(): number } | null;
  readonly deviceId: string;
  readonly syncCallbacks: ((notice: SyncStatusNotice) => void)[] = [];
  /**
   * Counts attempts, the first one included: 3 means at most three requests with two pauses
   * between them.
   */
  readonly maxRetries = 3;
  readonly baseBackoffMs = 1_000;
  readonly maxBackoffMs = 30_000;
  readonly requestTimeoutMs = 30_000;
  /** Newest first. */
  syncHistory: SyncHistoryEntry[] = [];
  readonly maxHistorySize = 50;
  /**
   * The last toSequence that a pull brought, held in memory only. A pull doesn't start from it but
   * from localDb; fullSync uses it for the acknowledgement.
   */
  lastSyncCursor = 0;
  readonly circuitBreaker: CircuitBreaker;
  readonly #platform: Platform;

  constructor(localDb: { cursor(): number } | null = null, platform = browserPlatform()) {
    const { clock, random, storage } = platform;
    this.localDb = localDb;
    this.#platform = platform;
    this.circuitBreaker = new CircuitBreaker({}, clock);
    // An empty stored text is replaced as well as a missing one. Writing the id back lets the next
    // instance on this device find the same one.
    this.deviceId = storage.local.read(localKeys.syncClientDevice) || random.uuid();
    storage.local.write(localKeys.syncClientDevice, this.deviceId);
  }

  async handshake(businessId: string | number): Promise<HandshakeReply> {
    // Refuses 0 and an empty text too. The id is only checked here and isn't part of the request
    // body.
    if (!businessId) throw new Error('handshake: businessId is required');
    return this.#guarded('handshake', async () => {
      const body = { deviceId: this.deviceId, clientVersion: CLIENT_VERSION };
      try {
        const reply: HandshakeReply = await this.postWithTimeout('/sync/handshake', body);
        const { deviceId, serverSequenceNumber } = reply;
        this.#record('handshake_success', { deviceId, serverSequenceNumber, cursorUpdated: false });
        this.#notify('handshake_success', { deviceId, serverSequenceNumber });
        return reply;
      } catch (error) {
        // Runs inside the retry loop, so a handshake that times out three times leaves three of
        // these entries and notices.
        this.#both('handshake_failed', { error: messageOf(error) });
        throw error;
      }
    });
  }

  async push(_businessId: string | number, operations: readonly unknown[] = []): Promise<PushReply> {
    // Nothing is sent or queued in this case, so the caller still holds its operations and has to
    // look at the status.
    if (this.syncInProgress) return { status: 'in_progress' };
    return this.#transfer(async () => {
      this.#notify('push_start', { operationCount: operations.length });
      // An empty upload needs no request, so it touches neither the breaker nor the retry loop.
      if (operations.length === 0) {
        this.#record('push_empty', { operationCount: 0 });
        this.#notify('push_complete', { accepted: 0, rejected: 0, conflicts: 0 });
        // A copy, so that a caller who sets a field on the reply doesn't change the shared
        // constant.
        return { ...NOTHING_PUSHED };
      }
      return this.#guarded('push', async () => {
        const body = { deviceId: this.deviceId, operations };
        const reply: PushReply = await this.#told('push_failed', {}, () => this.postWithTimeout('/sync/push', body));
        const { accepted = 0, rejected = 0, conflicts = [] } = reply;
        const conflictCount = conflicts.length;
        this.#record('push_complete', {
          operationCount: operations.length,
          accepted,
          rejected,
          conflicts: conflictCount,
        });
        this.#notify('push_complete', { accepted, rejected, conflictCount });
        return reply;
      });
    });
  }

  async pull(_businessId: string | number, fromSequence: number | null = null): Promise<PullReply> {
    // While another transfer runs, the caller gets an empty page and the cursor stays where it is.
    if (this.syncInProgress) return { changes: [] };
    return this.#transfer(async () => {
      // Only null or undefined falls back to the stored cursor. An explicit 0 is kept and asks for
      // changes from the start.
      const from = fromSequence ?? this.#cursor();
      this.#notify('pull_start', { fromSequence: from });
      return this.#guarded('pull', async () => {
        const body = { deviceId: this.deviceId, fromSequence: from, limit: PULL_LIMIT };
        const reply: PullReply = await this.#told('pull_failed', {}, () => this.postWithTimeout('/sync/pull', body));
        const { changes = [], toSequence, hasMore = false } = reply;
        // A reply without toSequence, or with 0, leaves the earlier cursor in place.
        if (toSequence) this.lastSyncCursor = toSequence;
        const changeCount = changes.length;
        this.#record('pull_complete', { fromSequence: from, toSequence, changeCount, hasMore });
        this.#notify('pull_complete', { changeCount, hasMore });
        return reply;
      });
    });
  }

  async resolve(conflictId: string, resolution: string, mergedValues: unknown = null): Promise<unknown> {
    // Goes around the breaker: failures here don't count towards opening it, and an open breaker
    // doesn't hold back a decision on a conflict.
    return this.retryWithBackoff(async () => {
      const body = { conflictId, resolution, mergedValues };
      const reply = await this.#told('conflict_resolution_failed', { conflictId }, () =>
        this.postWithTimeout('/sync/resolve', body),
      );
      this.#both('conflict_resolved', { conflictId, resolution });
      return reply;
    }, 'resolve_conflict');
  }

  async ack(sessionId: string, fromSequence: number, toSequence: number): Promise<unknown> {
    return this.retryWithBackoff(async () => {
      const body = { sessionId, fromSequence, toSequence };
      const reply = await this.#told('sync_ack_failed', { sessionId }, () => this.postWithTimeout('/sync/ack', body));
      this.#both('sync_ack', { sessionId });
      return reply;
    }, 'acknowledge_sync');
  }

  /** Uploads, then downloads one page of changes. An upload that fails doesn't keep the changes away. */
  async fullSync(businessId: string | number, operations: readonly unknown[] = []): Promise<FullSyncResult> {
    const { clock } = this.#platform;
    const start = clock.elapsed();
    const elapsed = () => Math.round(clock.elapsed() - start);
    const operationCount = operations.length;
    this.#notify('full_sync_start', { operationCount });
    this.#record('full_sync_start', { businessId, operationCount });
    try {
      // Comes first because its failure ends the sync before anything is uploaded. A failed upload
      // is only a warning, while a failed download ends the sync too.
      await this.handshake(businessId);
      const pushed = operationCount > 0 ? await this.#pushOrWarn(businessId, operations) : NOTHING_PUSHED;
      const { changes: serverChanges = [] } = await this.#pullOrWarn(businessId);
      // Has to follow the pull, which moves lastSyncCursor. The acknowledgement is a courtesy at
      // this point: if it fails, the history notes it and the sync still succeeds, since the
      // changes are already here.
      if ('sessionId' in pushed && pushed.sessionId) {
        await this.ack(pushed.sessionId, 0, this.lastSyncCursor).catch((error) =>
          this.#record('ack_error_in_full_sync', { error: messageOf(error) }),
        );
      }
      const { accepted, conflicts = [] } = pushed;
      const duration = elapsed();
      const counts = { pushed: accepted, pulled: serverChanges.length, duration };
      this.#both('full_sync_complete', { ...counts, conflicts: conflicts.length });
      return { success: true, ...counts, conflicts, serverChanges };
    } catch (error) {
      const duration = elapsed();
      this.#both('full_sync_failed', { error: messageOf(error), duration });
      // The new message adds the business and the duration; the first failure stays reachable as
      // the cause.
      const message = `fullSync: ${businessId} failed after ${duration}ms: ${messageOf(error)}`;
      throw new Error(message, { cause: error });
    }
  }

  /**
   * The cached changes are judged only by whether a non-empty text is stored, not by what it says.
   * The event list is a copy of the ten newest entries.
   */
  getSyncStatus() {
    const { syncInProgress, lastSyncCursor, deviceId, syncHistory } = this;
    return {
      syncInProgress,
      lastSyncCursor,
      deviceId,
      hasCachedChanges: Boolean(this.#platform.storage.local.read(localKeys.olderPendingOperations)),
      lastSyncEvent: syncHistory[0] ?? null,
      syncHistory: syncHistory.slice(0, 10),
    };
  }

  getSyncHistory(limit = 50): SyncHistoryEntry[] {
    return this.syncHistory.slice(0, limit);
  }

  clearSyncHistory(): void {
    this.syncHistory = [];
  }

  onSyncStatusChange(callback: (notice: SyncStatusNotice) => void): void {
    this.syncCallbacks.push(callback);
  }

  getCircuitBreakerState() {
    return this.circuitBreaker.getState();
  }

  resetCircuitBreaker(): void {
    this.circuitBreaker.reset();
    this.#both('circuit_breaker_reset');
  }

  /** One request, given up when its whole answer isn't there in time. */
  async postWithTimeout<Reply>(path: string, body: object): Promise<Reply> {
    const { network, timers } = this.#platform;
    // The timer aborts this signal, and the signal is later asked whether the timer was the reason
    // for a failure.
    const silence = new AbortController();
    const stop = timers.after(this.requestTimeoutMs, () => silence.abort());
    try {
      const request = { method: 'POST', body: JSON.stringify(body), signal: silence.signal };
      const answer = await callServer(network, path, request);
      // The await matters: without it the finally block would stop the timer before the body had
      // arrived, and a stalled body could hang without limit.
      if (answer.ok) return await answer.json();
      throw new ApiError(`sync: ${path} returned HTTP ${answer.status}`, { status: answer.status });
    } catch (error) {
      // Replaces the abort error with a message that contains "timeout". isSilence looks for that
      // word, so a request that ran out of time is tried again.
      if (silence.signal.aborted) throw new Error(`sync: ${path} timeout after ${this.requestTimeoutMs}ms`);
      throw error;
    } finally {
      stop();
    }
  }

  /** Tries again only where no answer came: a server that has answered would answer the same. */
  async retryWithBackoff<Result>(fn: () => Promise<Result>, operationName: string): Promise<Result> {
    const { random, timers } = this.#platform;
    const { maxRetries } = this;
    // Has no end condition of its own: each round returns, throws or waits for the next one.
    for (let attempt = 1; ; attempt += 1) {
      this.#record('retry_attempt', { operationName, attempt, maxRetries });
      try {
        return await fn();
      } catch (failure) {
        const error = messageOf(failure);
        // Thrown unchanged, so the caller can still read the status, even on the last attempt.
        if (isRecord(failure) && FINAL.has(failure.status)) throw failure;
        if (attempt >= maxRetries) {
          this.#record('retry_exhausted', { operationName, error });
          throw new Error(`${operationName}: failed after ${maxRetries} retries: ${error}`, { cause: failure });
        }
        // An HTTP 500, for example, leaves here after the first attempt, while a 408 goes on to
        // the pause because isSilence finds the number in the message.
        if (!isSilence(failure)) throw failure;
        // The pause doubles with each attempt and gets a random part, so that many clients don't
        // return at the same moment. With a fraction of 0.5 it is 1500 ms after the first attempt
        // and 2500 ms after the second. The limit would first cut the sixth, from 32500 to 30000.
        const pause = this.baseBackoffMs * 2 ** (attempt - 1) + random.fraction() * 1_000;
        const backoffMs = Math.round(Math.min(pause, this.maxBackoffMs));
        this.#record('retry_backoff', { operationName, attempt, backoffMs, error });
        this.#notify('retry_scheduled', { operationName, attempt, backoffMs });
        await timers.wait(backoffMs);
      }
    }
  }

  /** All attempts of a call count as one for the breaker. */
  #guarded<Result>(operationName: string, fn: () => Promise<Result>): Promise<Result> {
    return this.circuitBreaker.execute(() => this.retryWithBackoff(fn, operationName));
  }

  async #transfer<Result>(work: () => Promise<Result>): Promise<Result> {
    // Set before the first await. The callers test the flag just before, also without an await, so
    // push and pull can't both get in.
    this.syncInProgress = true;
    try {
      return await work();
    } finally {
      this.syncInProgress = false;
    }
  }

  #cursor(): number {
    if (this.localDb) return this.localDb.cursor();
    console.warn('[sync-service] No localDb configured; cursor unavailable');
    return 0;
  }

  async #pushOrWarn(businessId: string | number, operations: readonly unknown[]): Promise<PushReply> {
    try {
      const reply = await this.push(businessId, operations);
      const { conflicts = [] } = reply;
      if (conflicts.length > 0) {
        // The notice carries the conflicts themselves for whoever shows them, while the history
        // only has their number.
        this.#notify('sync_conflicts_detected', { conflictCount: conflicts.length, conflicts });
      }
      return reply;
    } catch (failure) {
      const error = messageOf(failure);
      this.#record('push_error_in_full_sync', { error });
      this.#notify('sync_warning', { message: `Push failed: ${error} (continuing with pull)` });
      // The failure ends here, so fullSync goes on to the download and reports 0 pushed.
      return NOTHING_PUSHED;
    }
  }

  async #pullOrWarn(businessId: string | number): Promise<PullReply> {
    try {
      return await this.pull(businessId);
    } catch (failure) {
      const error = messageOf(failure);
      this.#record('pull_error_in_full_sync', { error });
      this.#notify('sync_warning', { message: `Pull failed: ${error}` });
      // Thrown on after the warning, because a sync without its download counts as failed.
      throw failure;
    }
  }

  /**
   * Notes a failed attempt in the history and passes on the same error object, whose status the
   * retry loop still needs.
   */
  async #told<Result>(failed: string, details: Details, work: () => Promise<Result>): Promise<Result> {
    try {
      return await work();
    } catch (error) {
      this.#record(failed, { ...details, error: messageOf(error) });
      throw error;
    }
  }

  #both(name: string, details: Details = {}): void {
    this.#record(name, details);
    this.#notify(name, details);
  }

  #notify(status: string, details: Details): void {
    // The details come last, so a field in them named status or timestamp would replace the one
    // set here.
    const notice = { status, timestamp: this.#platform.clock.iso(), ...details };
    for (const callback of this.syncCallbacks) {
      try {
        callback(notice);
      } catch (error) {
        console.error('[sync-service] Callback error:', error);
      }
    }
  }

  #record(type: string, details: Details): void {
    this.syncHistory.unshift({ type, timestamp: this.#platform.clock.iso(), ...details });
    // Cuts off the oldest entries at the end. The minimum matters while the list is short: setting
    // the length to 50 directly would stretch it with empty places.
    this.syncHistory.length = Math.min(this.syncHistory.length, this.maxHistorySize);
    console.info(`[sync-service] ${type}:`, details);
  }
}

/**
 * Made when the module loads, which already reads and writes the device id in storage. It has no
 * localDb, so a pull without a starting sequence logs a warning and begins at 0.
 */
export const syncService = new SyncService();

/** No answer came, or not in time. */
function isSilence(error: unknown): boolean {
  // fetch rejects with a TypeError when the network fails, so that type is taken as no answer.
  if (error instanceof TypeError || (isRecord(error) && error.status === 0)) return true;
  return /Failed to fetch|NetworkError|timeout|408/.test(messageOf(error));
}
