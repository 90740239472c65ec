/** Answers what is asked of a page that works against its device book, apart from documents and sales reads. */
export interface OfflineAdapter {
  handleOfflineRequest(method: string, path: string, body?: unknown): Promise<AdapterAnswer>;
  handle(method: string, path: string, body?: unknown): Promise<AdapterAnswer>;
}

export interface AdapterAnswer {
  data?: unknown;
  status?: number;
  /** Why the call was refused. */
  error?: string;
  code?: string;
}

declare global {
  var OfflineAdapter: (new (monitor: object | undefined) => OfflineAdapter) | undefined;
  /** The adapter of the business that is signed in. */
  var __offlineAdapter: OfflineAdapter | null | undefined;
}
