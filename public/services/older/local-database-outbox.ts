import { browserPlatform } from '../../platform/browser-platform.ts';
import type { Platform } from '../../platform/platform.ts';
import { messageOf } from '../../shared/reason-of.ts';
import type { LegacyLocalDatabase, LegacyRecord } from './local-database-store.ts';

/** A request that waits for the server in the older store. */
export interface OutboxOperation extends LegacyRecord {
  readonly method: string;
  readonly path: string;
  readonly body: unknown;
  /** In milliseconds since 1970, as is `syncedAt`. */
  readonly timestamp: number;
  readonly retries: number;
  readonly status: 'pending' | 'synced' | 'failed';
  readonly syncedAt?: number;
  readonly lastError?: string;
}

const MOST_TRIES = 3;

/** The older store's queue of requests. What the device book has to send waits in the book's own queue. */
export class Outbox {
  readonly #store: LegacyLocalDatabase;
  readonly #platform: Pick<Platform, 'clock' | 'random'>;
  /** Queued through this object, and neither synced nor removed since. */
  readonly #waiting = new Map<string, OutboxOperation>();

  constructor(store: LegacyLocalDatabase, platform: Pick<Platform, 'clock' | 'random'> = browserPlatform()) {
    this.#store = store;
    this.#platform = platform;
  }

  async enqueue(method: string, path: string, body: unknown, options: object = {}): Promise<OutboxOperation> {
    const operation: OutboxOperation = {
      id: this.generateId(),
      method,
      path,
      body,
      timestamp: this.#platform.clock.now(),
      retries: 0,
      status: 'pending',
      ...options,
    };
    await this.#store.put('outbox', operation);
    this.#waiting.set(operation.id, operation);
    return operation;
  }

  /** Oldest first. */
  async getPending(): Promise<OutboxOperation[]> {
    const all = (await this.#store.getAll('outbox')) as OutboxOperation[];
    return all.filter(({ status }) => status === 'pending').sort((a, b) => a.timestamp - b.timestamp);
  }

  async markSynced(opId: string): Promise<void> {
    const isKnown = await this.#change(opId, () => ({ status: 'synced', syncedAt: this.#platform.clock.now() }));
    if (isKnown) this.#waiting.delete(opId);
  }

  /** The third failure is the last: the operation no longer waits. */
  async markFailed(opId: string, error: unknown): Promise<void> {
    const lastError = messageOf(error);
    await this.#change(opId, (operation) => {
      const retries = operation.retries + 1;
      return { retries, lastError, status: retries >= MOST_TRIES ? 'failed' : 'pending' };
    });
  }

  async remove(opId: string): Promise<void> {
    await this.#store.delete('outbox', opId);
    this.#waiting.delete(opId);
  }

  generateId(): string {
    const { clock, random } = this.#platform;
    return `${clock.now()}-${random.fraction().toString(36).slice(2, 11)}`;
  }

  size(): number {
    return this.#waiting.size;
  }

  async #change(opId: string, next: (operation: OutboxOperation) => Partial<OutboxOperation>): Promise<boolean> {
    const operation = (await this.#store.get('outbox', opId)) as OutboxOperation | undefined;
    if (!operation) return false;
    await this.#store.put('outbox', { ...operation, ...next(operation) });
    return true;
  }
}
