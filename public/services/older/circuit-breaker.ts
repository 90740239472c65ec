/*
 * Wraps calls to a server and counts how they end. `execute` is the way in: it refuses or runs the
 * call, then passes the outcome to the private note methods, which count and may change the state.
 * Time comes from the injected clock and no timer runs, so an open breaker turns half-open only
 * when a call arrives late enough.
 */
import type { Clock } from '../../platform/platform.ts';

export interface CircuitBreakerOptions {
  failureThreshold?: number;
  successThreshold?: number;
  /** How long it stays open, in milliseconds. */
  timeout?: number;
}

/** Spares a server that keeps failing: after some failures in a row it refuses further calls for a while. */
export class CircuitBreaker {
  readonly failureThreshold: number;
  readonly successThreshold: number;
  readonly timeout: number;
  state: 'CLOSED' | 'OPEN' | 'HALF_OPEN' = 'CLOSED';
  failureCount = 0;
  successCount = 0;
  /** In milliseconds since 1970. */
  nextAttemptTime: number;
  readonly #clock: Pick<Clock, 'now'>;

  constructor(options: CircuitBreakerOptions = {}, clock: Pick<Clock, 'now'> = Date) {
    // With `||` a threshold or timeout of 0 also gives the default.
    this.failureThreshold = options.failureThreshold || 5;
    this.successThreshold = options.successThreshold || 2;
    this.timeout = options.timeout || 60_000;
    this.#clock = clock;
    this.nextAttemptTime = clock.now();
  }

  async execute<Result>(fn: () => Promise<Result>): Promise<Result> {
    if (this.state === 'OPEN') {
      // Opened at 1,000 with the default timeout, it refuses calls through 60,999 and lets them
      // try again from 61,000.
      if (this.#clock.now() < this.nextAttemptTime) throw new Error('Circuit breaker is OPEN: service unavailable');
      // `failureCount` isn't reset here: still at its threshold, it makes a failure of the first
      // trial open the breaker again at once.
      this.state = 'HALF_OPEN';
    }
    try {
      const result = await fn();
      this.#noteSuccess();
      return result;
    } catch (error) {
      this.#noteFailure();
      throw error;
    }
  }

  getState() {
    const { state, failureCount, successCount, nextAttemptTime } = this;
    return { state, failureCount, successCount, nextAttemptTime: state === 'OPEN' ? nextAttemptTime : null };
  }

  reset(): void {
    this.state = 'CLOSED';
    this.failureCount = this.successCount = 0;
    this.nextAttemptTime = this.#clock.now();
  }

  #noteSuccess(): void {
    this.failureCount = 0;
    if (this.state !== 'HALF_OPEN') return;
    this.successCount += 1;
    if (this.successCount < this.successThreshold) return;
    this.state = 'CLOSED';
    this.successCount = 0;
  }

  #noteFailure(): void {
    this.successCount = 0;
    this.failureCount += 1;
    if (this.failureCount < this.failureThreshold) return;
    this.state = 'OPEN';
    this.nextAttemptTime = this.#clock.now() + this.timeout;
  }
}
