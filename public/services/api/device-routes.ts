/*
 * Decides whether the device answers a request, either before anything is sent or after the server
 * has failed. `answer` tries the book's sales reads, the creation of documents, the offline
 * adapter and the local router in that order, and gives undefined when the request belongs to the
 * server. `standIn` helps only reads, from a kept copy or from the book, and otherwise fails. Both
 * lean on the call's own `verify` after waiting, so that data read for one owner isn't handed to
 * the next.
 */
import { isRecord } from '../../../packages/shared/record.ts';
import { saveFile } from '../../core/save-file.ts';
import type { Platform } from '../../platform/platform.ts';
import { ApiError, gotNoAnswer } from '../../shared/api-error.ts';
import { send } from '../../shared/events.ts';
import type { LocalRouter } from '../../shared/local-router.ts';
import { isHostedAccess } from '../../shared/offline-access.ts';
import type { OfflineAdapter } from '../../shared/offline-adapter.ts';
import { isOfflineSalesReadPath } from '../../shared/offline-sales.ts';
import { worksSignedOut } from '../../shared/opening-books.ts';
import { codeOf, messageOf } from '../../shared/reason-of.ts';
import { isDocumentCreatePath } from '../document-identity.ts';
import { type Call, type ReadSources, routeOf } from './call.ts';
import type { DeviceDocuments } from './device-documents.ts';
import type { OfflineMode } from './offline-mode.ts';

/** Which requests the device answers in place of the server. */
export interface DeviceRoutes {
  /** Before anything is sent. Nothing: the request goes to the server. */
  answer(call: Call): Promise<{ answer: unknown } | undefined>;
  /** After a read that the server didn't answer, or refuses to whoever works without a sign-in. Fails with `error` when the device can't help either. */
  standIn(call: Call, error: unknown): Promise<unknown>;
  /** Saves a text as a file. */
  download(name: string, text: string, type?: string): Promise<unknown>;
}

interface Collaborators {
  mode: OfflineMode;
  documents: DeviceDocuments;
  sources: ReadSources;
}

export function createDeviceRoutes(platform: Platform, { mode, documents, sources }: Collaborators): DeviceRoutes {
  const { clock, page } = platform;
  // Belongs to one generation of the tenant session. Once the generation moves on, the next
  // request that needs an adapter builds a new one.
  let adapter: { generation: number | undefined; own: OfflineAdapter } | null = null;

  async function answer(call: Call): Promise<{ answer: unknown } | undefined> {
    const { path, method, options } = call;
    if (options.serverOnly) return undefined;
    const isSalesRead = method === 'GET' && isOfflineSalesReadPath(path);
    // Stands before the `isLocal` test, so the book answers these reads even while other requests
    // still go to the server.
    if (isSalesRead && globalThis.__ZarlenOfflineSales && mode.sellsOffline()) {
      const data = await readFromBook(call);
      call.timed(200);
      return { answer: data };
    }
    // A call marked `offlineSale` skips both tests. Any other goes to the server unless the mode
    // is local, and a recovery-wrapped sale goes there even then.
    if (!options.offlineSale && (!mode.isLocal() || mayHaveReachedServer(call))) return undefined;
    // A failed creation is thrown and not passed on to the adapter or the router, so one document
    // isn't tried on two roads.
    if (method === 'POST' && isDocumentCreatePath(path)) return { answer: await createDocument(call) };

    const ownAdapter = adapterOfNow();
    // The adapter's word is final here, even when it is an error. The router gets its turn only
    // without an adapter or when the device doesn't sell offline.
    if (ownAdapter && mode.sellsOffline()) return { answer: await askAdapter(ownAdapter, call) };
    const router = globalThis.ZarlenRouter;
    // A sales read that the book didn't take isn't left to the router either; it falls through to
    // the server.
    if (router?.hasRoutes() && !isOfflineSalesReadPath(path)) return { answer: await askRouter(router, call) };
    return undefined;
  }

  async function readFromBook(call: Call): Promise<unknown> {
    const read = globalThis.__ZarlenOfflineSales?.localSaleReferenceReader();
    const data = await read?.(call.path);
    call.verify();
    return sources.tag(data, 'device');
  }

  async function createDocument(call: Call): Promise<unknown> {
    try {
      const created = await documents.create(call.path, call.options.body, call.verify);
      call.timed(200);
      return created;
    } catch (error) {
      if (error instanceof ApiError && error.code === 'OFFLINE_IDENTITY_BLOCKED') call.timed(503);
      throw error;
    }
  }

  function adapterOfNow(): OfflineAdapter | null {
    const generation = globalThis.ZarlenTenantSession?.generation();
    if (adapter?.generation !== generation) adapter = null;
    try {
      // If the constructor throws, `adapter` stays null: this request goes on without it, and the
      // next one tries to build it again.
      adapter ??= globalThis.OfflineAdapter
        ? { generation, own: new globalThis.OfflineAdapter(globalThis.networkManager) }
        : null;
    } catch (error) {
      console.error('Failed to initialize offline adapter:', error);
    }
    // Written on each pass, also with null, so that the global doesn't keep the adapter of an
    // earlier session.
    globalThis.__offlineAdapter = adapter?.own ?? null;
    return adapter?.own ?? null;
  }

  async function askAdapter(own: OfflineAdapter, call: Call): Promise<unknown> {
    const { path, method, options } = call;
    // The method is taken off its object here, so it has to be called with `own` as its `this`
    // below.
    const ask = method === 'GET' ? own.handleOfflineRequest : own.handle;
    const result = await ask.call(own, method, path, options.body).catch((error: unknown) => {
      call.verify();
      // A status that is missing, zero or not a number is timed as 500. The error itself goes on
      // unchanged.
      call.timed(Number(isRecord(error) && error.status) || 500);
      throw error;
    });
    call.verify();
    // Rows may come wrapped or bare: `{ data: [1] }` gives `[1]`, while `{ total: 3 }` has no
    // `data` and is itself the answer.
    const { error, code, data = result } = result;
    const status = result.status ?? (error ? 400 : 200);
    call.timed(status);
    // Only `error` makes it a failure. A result with status 404 and no `error` is returned as
    // data.
    if (error) throw new ApiError(error, { status, code });
    return sources.tag(data, 'device');
  }

  async function askRouter(router: LocalRouter, call: Call): Promise<unknown> {
    const { path, method, options } = call;
    const route = `/api${routeOf(path)}`;
    // Of a repeated key the last value stays: `?page=2&page=3` gives `{ page: '3' }`. Without a
    // question mark the query is empty.
    const query = Object.fromEntries(new URLSearchParams(path.split('?')[1]));
    const result = await router.dispatch(method, route, options.body, query).catch((cause: unknown) => {
      const reason = messageOf(cause);
      throw new ApiError(`Local route ${route} threw: ${reason}`, { status: 500, cause });
    });
    call.verify();
    call.timed(result?.status ?? 500);
    if (!result) throw new ApiError('Local engine returned nothing');
    // A raw text becomes a file at once, so the caller gets an empty object and not the text.
    if (result.raw !== undefined) {
      const type = result.headers?.['Content-Type'] ?? 'text/plain';
      await download(`export-${clock.now()}.${type.includes('csv') ? 'csv' : 'txt'}`, result.raw, type);
      return {};
    }
    const { status, error } = result;
    const data = result.json ?? (error ? { error } : {});
    // A result without a status counts as refused, even if it brings `json`; it was timed as 500
    // above for the same reason.
    if (status !== undefined && status < 400) return data;
    const reason = isRecord(data) && data.error ? String(data.error) : 'Request failed';
    const refusal = new ApiError(reason, { status, notImplemented: status === 501 });
    throw Object.assign(refusal, { serviceUnavailable: status === 503 });
  }

  const download = (name: string, text: string, type = 'application/octet-stream') =>
    saveFile(new Blob([text], { type }), name, platform);

  async function standIn(call: Call, error: unknown): Promise<unknown> {
    const { path, method, options } = call;
    const isCutOff = gotNoAnswer(error);
    const isOutOfReach = isCutOff || (codeOf(error) === 'AUTH_REQUIRED' && worksSignedOut());
    // A write is thrown back even without an answer: the server may have carried it out, and no
    // copy can tell.
    if (!isOutOfReach || method !== 'GET' || isHostedAccess()) throw error;

    const isSalesRead = isOfflineSalesReadPath(path);
    const copies = globalThis.ZarlenOfflineCopies;
    // A sales read prefers the book, so it takes a copy only where `serverOnly` rules the book
    // out.
    if (copies?.copyable(path) && (options.serverOnly || !isSalesRead)) {
      const copy = await copies.recallCopy(path);
      call.verify();
      // Someone who is cut off learns that no copy exists. After a refused sign-in the first error
      // stays, since signing in is what would help.
      if (!copy) throw isCutOff ? copies.missingCopy() : error;
      send(page, 'zarlen:offline-copy', { path, saved_at: copy.saved_at });
      return sources.tag(copy.data, 'offline-copy');
    }
    if (!isSalesRead || options.serverOnly || !globalThis.__ZarlenOfflineSales) throw error;
    const data = await readFromBook(call);
    // Reached only once the book has answered, so a failed read of the book doesn't note the
    // silence here.
    mode.noteSilence();
    return data;
  }

  return { answer, standIn, download };
}

/** A sale that was kept for the server stays with the server until its outcome is known. */
const mayHaveReachedServer = ({ path, method, options }: Call) =>
  method === 'POST' && routeOf(path) === '/sales' && options.recoveryWrapped === true;
