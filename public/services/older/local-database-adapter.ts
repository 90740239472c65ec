/*
 * Answers requests from three sources: the device's create functions, the server and the sales
 * kept offline. `handle` picks among them in a fixed order: document creation first, then a known
 * offline state, then the network, with the offline reader as fallback for reads that got no
 * answer. A request that can't be served on the device is returned as a refusal with an error,
 * while a failed server call throws, so callers have to handle both.
 */
import { isRecord } from '../../../packages/shared/record.ts';
import { browserPlatform } from '../../platform/browser-platform.ts';
import type { Network } from '../../platform/platform.ts';
import { ApiError } from '../../shared/api-error.ts';
import type { OfflineAdapter as Adapter, AdapterAnswer } from '../../shared/offline-adapter.ts';
import { publish } from '../../shared/publish.ts';
import { callServer } from '../api/sync-server-call.ts';
import { getV6OfflineCreate, isDocumentCreatePath, offlineIdentityBlockedError } from '../document-identity.ts';
import { readOfflineSales } from '../offline/offline-sales-reads.ts';
import type { Outbox } from './local-database-outbox.ts';
import type { LegacyLocalDatabase } from './local-database-store.ts';

export interface AdapterOptions {
  token?: string | null;
  signal?: AbortSignal | null;
  /** The operation of the adapter's queue that this request sends. */
  outboxId?: string;
  /** For a request that may go twice: the server does it once. Then its success counts, whether or not it can be read. */
  key?: string;
}

/**
 * Takes `/sales`, `/api/sales` and either with a closing slash, but not `/sales/12` or a path with
 * a query.
 */
const SALES = /^(?:\/api)?\/sales\/?$/;

/**
 * Decides what becomes of a request while sales go on without the server. Documents are created in the device book, also
 * when the server can be reached; nothing is queued here.
 */
export class OfflineAdapter implements Adapter {
  readonly #monitor: { readonly isOnline?: boolean } | undefined;
  readonly #outbox: Outbox | null;
  readonly #network: Network;

  constructor(
    monitor: object | undefined,
    _store: LegacyLocalDatabase | null = null,
    outbox: Outbox | null = null,
    network = browserPlatform().network,
  ) {
    this.#monitor = monitor;
    this.#outbox = outbox;
    this.#network = network;
  }

  async handle(method: string, path: string, body?: unknown, options: AdapterOptions = {}): Promise<AdapterAnswer> {
    if (method === 'POST' && isDocumentCreatePath(path)) return createOnDevice(path, body);
    // Only an explicit false counts as offline; without a monitor or its `isOnline` the network is
    // tried.
    if (this.#monitor?.isOnline === false) return this.handleOfflineRequest(method, path);
    let answer: AdapterAnswer;
    try {
      answer = await this.handleOnlineRequest(method, path, body, options);
    } catch (error) {
      // A write gets no fallback: the server may have carried it out before the answer got lost.
      if (method === 'GET' && isSilence(error)) return this.handleOfflineRequest(method, path);
      throw error;
    }
    // Reached only after a successful answer, as `handleOnlineRequest` throws on the others, so a
    // refused operation isn't marked as synced.
    if (options.outboxId) await this.#outbox?.markSynced(options.outboxId);
    return answer;
  }

  async handleOfflineRequest(method: string, path: string): Promise<AdapterAnswer> {
    if (method !== 'GET') return refusal();
    return { data: await readOfflineSales(path), status: 200 };
  }

  async handleOnlineRequest(
    method: string,
    path: string,
    body?: unknown,
    { token, signal, key }: AdapterOptions = {},
  ): Promise<AdapterAnswer> {
    const answer = await callServer(this.#network, path, {
      method,
      headers: { ...(token && { Authorization: `Bearer ${token}` }), ...(key && { 'Idempotency-Key': key }) },
      ...(body !== undefined && { body: JSON.stringify(body) }),
      ...(signal && { signal }),
    });
    // Runs before the status check, so an unreadable body of a refusal becomes null and the caller
    // still gets the status.
    const data: unknown = await answer.json().catch((error) => {
      if (answer.ok && !key) throw error;
      return null;
    });
    if (answer.ok) return { data, status: answer.status };
    throw new ApiError('Request failed', { status: answer.status });
  }
}

export const installOfflineAdapter = () => publish('OfflineAdapter', OfflineAdapter);

async function createOnDevice(path: string, body: unknown): Promise<AdapterAnswer> {
  const create = getV6OfflineCreate();
  if (!create) return refusal();
  // Sales have their own durable create function; other documents go to the general one. The check
  // above holds for both: without `create`, a sale is refused too.
  if (!SALES.test(path)) return { data: await create(path, body), status: 200 };
  const sales = globalThis.__ZarlenOfflineSales;
  return sales ? { data: await sales.createDurableOfflineSale(path, body), status: 200 } : refusal();
}

function refusal(): AdapterAnswer {
  const { message, status, code } = offlineIdentityBlockedError();
  return { error: message, ...(status && { status }), ...(code && { code }) };
}

/** No answer arrived. A server that refuses has answered. */
const isSilence = (error: unknown) => error instanceof TypeError || (isRecord(error) && error.code === 'NETWORK_ERROR');
