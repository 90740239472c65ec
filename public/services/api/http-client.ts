/*
 * Builds the one object through which the page reads and writes its data, and publishes it as a
 * global. Reads and writes meet in `request`, which passes them on to the pipeline; a plain `post`
 * may instead end in the device's own documents, without touching `request`. A document sent by
 * `post` is stamped before it leaves and confirmed only once an answer has come. Warnings in the
 * answer to a POST or a keyed write are announced as a page event, and the caller still gets the
 * answer itself.
 */
import type { Platform } from '../../platform/platform.ts';
import { type ServerWarning, send } from '../../shared/events.ts';
import type { HttpClient, RequestOptions } from '../../shared/http-client.ts';
import { isHostedAccess } from '../../shared/offline-access.ts';
import { worksSignedOut } from '../../shared/opening-books.ts';
import { publish } from '../../shared/publish.ts';
import { isDocumentCreatePath } from '../document-identity.ts';
import { classifyOfflineCreate } from '../offline/offline-authority.ts';
import { recoverablePath } from '../recovery/submission-routes.ts';
import { sendWrite } from '../session/writes-first.ts';
import { isRead } from './attempts.ts';
import { createReadSources, routeOf } from './call.ts';
import { createCommandReviews } from './command-review.ts';
import { confirmCreated, stampBody } from './creates.ts';
import { createDeviceDocuments } from './device-documents.ts';
import { createDeviceRoutes, type DeviceRoutes } from './device-routes.ts';
import { captureOwner, createExchange } from './exchange.ts';
import { createOfflineCatalogue } from './offline-catalogue.ts';
import { createOfflineMode } from './offline-mode.ts';
import { askWhilePending } from './pending-first.ts';
import { createPipeline } from './pipeline.ts';
import { notifySettingsSave } from './settings-save-notice.ts';
import { createServerReads } from './shared-reads.ts';

declare global {
  /** Saves a text as a file: a download in a browser, the share sheet on a phone. */
  var __zarlenDownloadLocal: DeviceRoutes['download'] | undefined;
}

/** The lists of what an owner also enters on the device. */
const CHOSEN_FROM: ReadonlySet<string> = new Set(['/customers', '/suppliers', '/products', '/accounts']);

/** `address` is the page's own, where an ended session leads to the sign-in. */
export function createHttpClient(platform: Platform, address: { hash: string }) {
  const { page } = platform;
  const sources = createReadSources();
  // One mode object serves the routes, the exchange and the pipeline. It remembers a silent
  // server, so separate ones could disagree about whether the device book stands in.
  const mode = createOfflineMode(platform);
  const documents = createDeviceDocuments();
  const routes = createDeviceRoutes(platform, { mode, documents, sources });
  const learn = createOfflineCatalogue(platform);
  const exchange = createExchange(platform, { mode, routes, sources, learn, address });
  const ask = createPipeline(page, mode, exchange);
  const request: typeof ask = async (path, options) => {
    // The write is handed over as a function, so it hasn't started when `sendWrite` receives it.
    if (!isRead(options?.method)) return sendWrite(platform, () => ask(path, options));
    // An owner's new ones reach the server a moment after they were entered, and a form that opens then would lack them.
    if (CHOSEN_FROM.has(routeOf(path))) await globalThis.ZarlenOpeningBooks?.sendNewRecords?.();
    return ask(path, options);
  };
  // Built on `request`, not on `ask`, so that what it sends this way also waits for the owner's
  // new records.
  const getFromServer = createServerReads(page, sources, request);

  function announceWarnings<Answer>(answer: Answer): Answer {
    const warnings = warningsOf(answer);
    if (warnings.length > 0) send(page, 'zarlen:server-warnings', warnings);
    return answer;
  }

  async function post(path: string, body: unknown, options: RequestOptions = {}): Promise<unknown> {
    stampBody(path, body);
    // `method` and `body` follow the spread, so the caller's options can't replace them.
    const answer = await request(path, { ...options, method: 'POST', body });
    // Not reached when the request fails, so a create without an answer stays unconfirmed.
    confirmCreated(path, body);
    return announceWarnings(answer);
  }

  /** Sales have an entry of their own to the device book, because an earlier one may still wait for the server. */
  const staysOnDevice = (path: string) =>
    !isHostedAccess() &&
    isDocumentCreatePath(path) &&
    routeOf(path) !== '/sales' &&
    (mode.isLocal() || globalThis.networkManager?.isOnline === false || (worksSignedOut() && isTakenByBook(path)));

  async function postOnDevice(path: string, body: unknown): Promise<unknown> {
    stampBody(path, body);
    await askWhilePending(page, { path, body });
    // The owner is captured after the wait, so it is whoever is current when the document is
    // created. If the wait rejects, nothing is created.
    const answer = await documents.create(path, body, captureOwner());
    confirmCreated(path, body);
    return answer;
  }

  async function writeOnce(method: string, path: string, key: string, options: RequestOptions): Promise<unknown> {
    // The key comes after the caller's headers and wins over an `Idempotency-Key` among them.
    const headers = { ...options.headers, 'Idempotency-Key': String(key) };
    const answer = await request(path, { ...options, method, headers });
    // PUT and PATCH come through here too, but only a POST creates something to confirm.
    if (method === 'POST') confirmCreated(path, options.body);
    return announceWarnings(answer);
  }

  const toServerOnce =
    (method: string): HttpClient['postOnceToServer'] =>
    async (path, body, key, options) => {
      // Refuses an empty key as well. Without this, a missing one would be sent as the text
      // "undefined", the same for every such write.
      if (!key) throw new Error('A stable retry key is required');
      // `serverOnly` stands last, so the options can't switch it off.
      return writeOnce(method, path, key, { ...options, body, serverOnly: true });
    };

  async function put(path: string, body?: unknown, options: RequestOptions = {}): Promise<unknown> {
    const save = () => request(path, { ...options, method: 'PUT', body });
    // Only this exact path gives notices; with a query added, it would be saved like any other.
    if (path !== '/settings') return save();
    // Turns a missing body into an empty object, so the notices always get an object.
    const fields = Object(body);
    const id = notifySettingsSave(page, 'saving', fields);
    try {
      const answer = await save();
      notifySettingsSave(page, 'saved', fields, id);
      return answer;
    } catch (error) {
      // The notice carries the id of its "saving" notice, and the error still reaches the caller.
      notifySettingsSave(page, 'failed', fields, id);
      throw error;
    }
  }

  const direct = {
    get: request,
    getFromServer,
    // The only entry that may choose the device. With the network manager offline, a document
    // other than a sale stays here, while `/sales` still goes through `post`.
    post: (path, body) => (staysOnDevice(path) ? postOnDevice(path, body) : post(path, body)),
    postToServer: (path, body, options) => post(path, body, { ...options, serverOnly: true }),
    postOnceToServer: toServerOnce('POST'),
    putOnceToServer: toServerOnce('PUT'),
    patchOnceToServer: toServerOnce('PATCH'),
    // Unlike `postOnceToServer`, this doesn't set `serverOnly`.
    async postOnce(path, body, key) {
      if (!key) throw new Error('postOnce needs an idempotency key');
      return writeOnce('POST', path, key, { body });
    },
    put,
    patch: (path, body, options = {}) => request(path, { ...options, method: 'PATCH', body }),
    del: (path) => request(path, { method: 'DELETE' }),
    async recoverOriginalSubmission(path, options) {
      if (!options.headers?.['Idempotency-Key'] || !recoverablePath(path, options)) {
        throw new Error('Recover only a supported original financial request with its saved key');
      }
      // The options go out unchanged, so the repeat carries the saved key and not a new one.
      return announceWarnings(await request(path, options));
    },
    announceWarnings,
    setApiToken: exchange.setApiToken,
    referenceReadSource: sources.sourceOf,
    isOfflineSalesSession: mode.sellsOffline,
    isOfflineSaleResult: documents.isSaleResult,
  } satisfies Omit<HttpClient, 'prepareCommand' | 'commandReviewTransport'>;

  // The reviews need a working client, so `direct` is complete first and they are merged into it
  // afterwards.
  const reviews = createCommandReviews(platform, { client: direct, request });
  const client: HttpClient = { ...direct, ...reviews };
  return { client, download: routes.download };
}

export function installHttpClient(platform: Platform): HttpClient {
  const { client, download } = createHttpClient(platform, location);
  publish('__zarlenDownloadLocal', download);
  return publish('ZarlenHttpClient', client);
}

/** Whether the device's book can take such a document. For any other one, the person has to sign in. */
const isTakenByBook = (path: string) => classifyOfflineCreate(path) !== undefined;

const warningsOf = (answer: unknown): readonly ServerWarning[] => {
  // `Object` makes null or undefined an empty object, so an empty answer yields no warnings
  // instead of an error.
  const { warnings } = Object(answer) as { warnings?: unknown };
  return Array.isArray(warnings) ? warnings : [];
};
