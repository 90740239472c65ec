/** What the worker uses of the browser; tests bring their own. */
export interface WorkerScope {
  readonly origin: string;
  readonly caches: CacheStorage;
  readonly clients: {
    get(id: string): Promise<Tab | undefined>;
    matchAll(options: { type: 'window'; includeUncontrolled: true }): Promise<readonly Tab[]>;
    claim(): Promise<void>;
  };
  readonly fetch: typeof fetch;
  /** Runs work of this name one after another, over all workers of the origin: an update brings a second one. */
  exclusive<T>(name: string, work: () => Promise<T>): Promise<T>;
  skipWaiting(): Promise<void>;
}

/** An open page. A reload makes a new one. */
export interface Tab {
  readonly id: string;
  readonly url: string;
  postMessage(message: unknown): void;
}

/** A request of a page. */
export interface TabRequest {
  readonly request: Request;
  /** The page that asks; empty for a navigation. */
  readonly clientId: string;
  /** The page that a navigation creates. */
  readonly resultingClientId: string;
  /** Keeps the worker running until the work has ended. */
  waitUntil(work: Promise<unknown>): void;
}

export const messageOf = (failure: unknown) => (failure instanceof Error ? failure.message : String(failure));
