import { isRecord } from '../../../packages/shared/record.ts';
import type { Platform } from '../../platform/platform.ts';
import { ApiError, definiteRefusal } from '../../shared/api-error.ts';
import { businessOwner } from '../../shared/owner-snapshot.ts';

/**
 * What the upload and the download of an open book have in common: one run at a time, shared by all who ask for it, and
 * patience with a server that is busy or out of reach. It belongs to the sign-in under which it was made.
 */
export abstract class Transfer<Running extends string, Status> {
  status: 'idle' | Running | 'error' = 'idle';
  /** While true, a run stops before its next page or batch. */
  offline = false;
  /** The last run stopped like that, before all was done. */
  isCutShort = false;
  lastError: Error | null = null;
  /** When a run that waits goes on, in milliseconds since 1970. */
  retryAt: number | null = null;
  /** Hears of every step. */
  onProgress: (status: Status) => void = () => {};

  protected readonly platform: Platform;
  readonly #running: Running;
  readonly #owner = businessOwner();
  #run: Promise<void> | null = null;

  constructor(platform: Platform, running: Running) {
    this.platform = platform;
    this.#running = running;
  }

  abstract getStatus(): Status;

  /** Ends when nothing is under way any more, however that went. */
  async settled(): Promise<void> {
    await this.#run?.catch(() => {});
  }

  /** Joins the run under way, or begins one as soon as this call has returned. */
  protected run(work: () => Promise<void>): Promise<void> {
    this.#run ??= Promise.resolve()
      .then(() => this.#carryOut(work))
      .finally(() => {
        this.#run = null;
      });
    return this.#run;
  }

  async #carryOut(work: () => Promise<void>): Promise<void> {
    this.verifyOwner('Sync belongs to a previous session');
    Object.assign(this, { status: this.#running, lastError: null, isCutShort: false });
    try {
      await work();
      this.status = 'idle';
    } catch (error) {
      this.lastError = error instanceof Error ? error : new Error(String(error));
      this.status = 'error';
      throw this.lastError;
    } finally {
      // Many a run ends with no other word, and the last one said that it was under way. A session that is over has no books.
      if (this.#owner.holds()) this.#progressIfHeard();
    }
  }

  /** Call it after every wait: what was asked for one business must not end up in another's book. */
  protected verifyOwner(message = 'Session changed during sync'): void {
    if (!this.#owner.holds()) throw new ApiError(message, { code: 'API_SESSION_CHANGED' });
  }

  protected progress(): void {
    this.onProgress(this.getStatus());
  }

  /** Sends again what may go better the next time. A server that names a pause gets it, and it counts as no attempt. */
  protected async retry<T>(ask: () => Promise<T>): Promise<T> {
    let pauses = 0;
    for (let failures = 0; ; ) {
      try {
        const answer = await ask();
        this.verifyOwner();
        return answer;
      } catch (error) {
        const isPaused = isRecord(error) && error.status === 429 && pauses < MAX_PAUSES;
        const pause = isPaused ? pauseOf(error.body) : RETRY_AFTER_MS[failures];
        if (pause === undefined || isFinal(error)) throw error;
        if (isPaused) pauses += 1;
        else failures += 1;
        await this.#waitForRetry(pause);
      }
    }
  }

  async #waitForRetry(ms: number): Promise<void> {
    this.retryAt = this.platform.clock.now() + ms;
    this.#progressIfHeard();
    await this.platform.timers.wait(ms);
    this.retryAt = null;
    // The book of somebody who has gone tells nothing any more.
    this.verifyOwner();
    this.#progressIfHeard();
  }

  /** Tells how the run stands. A listener that fails to show it must not end the run. */
  #progressIfHeard(): void {
    try {
      this.progress();
    } catch (error) {
      console.error('[sync] Progress could not be shown:', error);
    }
  }
}

const RETRY_AFTER_MS = [1_000, 2_000];
const MAX_PAUSES = 5;
const MAX_PAUSE_MS = 60_000;

function pauseOf(body: unknown): number {
  const seconds = Number(isRecord(body) ? body.retry_after : undefined) || 2;
  return Math.min(MAX_PAUSE_MS, Math.max(0, seconds * 1_000 + 250));
}

/** Sending the same again would change nothing. */
const FINAL_CODES: ReadonlySet<unknown> = new Set([
  'API_SESSION_CHANGED',
  'SESSION_CHANGED',
  'DATA_EPOCH_CHANGED',
  'DATA_EPOCH_DAMAGED',
  'SYNC_EVIDENCE_INVALID',
  'STEP_UP_CANCELLED',
  'API_BASE_NOT_CONFIGURED',
]);

export const isFinal = (error: unknown): boolean =>
  definiteRefusal(error) || (isRecord(error) && FINAL_CODES.has(error.code));
