import { refusedAsset, serverUnreachable, unavailableDocument } from './answers.ts';
import { ask, inTime, receive } from './network.ts';
import { assetUrl, documentRelease, RELEASE_HEADER, validRelease } from './release.ts';
import { messageOf, type TabRequest, type WorkerScope } from './scope.ts';
import type { Snapshot, Snapshots } from './snapshots.ts';
import type { Notify, Tabs } from './tabs.ts';

interface Parts {
  assets: readonly string[];
  snapshots: Snapshots;
  tabs: Tabs;
  ensureSnapshot: (release: string, shell?: Response) => Promise<Snapshot>;
  notifyClient: Notify;
}

const UNAVAILABLE = 'This UI module is unavailable in the page release. Finish or save work, then reopen online.';

/** The settings of the public pages belong to the server, not to a release. */
const LEFT_TO_BROWSER = new Set(['/sw.js', '/site-config.js', '/api/sync/events', '/healthz']);

/** Answers what the pages ask for. Null leaves a request to the browser. */
export function createRequests(scope: WorkerScope, { assets, snapshots, tabs, ensureSnapshot, notifyClient }: Parts) {
  const { origin } = scope;
  const kept = new Set(assets);

  function answer(event: TabRequest): Promise<Response> | null {
    const { request } = event;
    const { origin: home, pathname } = new URL(request.url);
    if (home !== origin || LEFT_TO_BROWSER.has(pathname) || pathname.startsWith('/downloads/')) return null;
    if (/^\/(?:api|auth|sync)\//.test(pathname)) return networkFirstStrategy(request);
    if (request.mode === 'navigate') return networkFirstDocumentStrategy(event);
    const reads = request.method === 'GET' || request.method === 'HEAD';
    if (kept.has(pathname) && reads) return releaseAsset(event);
    if (/\.(?:m?js|css|wasm|woff2?|ttf)$/.test(pathname)) return unknownAsset(event, reads);
    return null;
  }

  /** Server calls pass unchanged; only a missing answer gets one of ours. */
  const networkFirstStrategy = (request: Request) => scope.fetch(request).catch(serverUnreachable);

  /** A page comes in the release that the server offers now, else in the newest one that this device keeps whole. */
  async function networkFirstDocumentStrategy(event: TabRequest) {
    const { request, resultingClientId } = event;
    const { pathname } = new URL(request.url);
    let page: Response;
    let snapshot: Snapshot | null;
    let reason: string | null = null;
    // Most often the server still has the release that is here. To find that out takes as long as its answer.
    const newest = snapshots.latestSnapshot().catch(() => null);
    try {
      // By its address alone: Safari's request asks whether its own copy is still good, and gets no page when it is.
      const fetched = await ask(scope, request.url, { cache: 'no-store' });
      // An address without a page is an answer too: the fallback page would wait for a server that is there.
      if (!fetched.ok && fetched.status !== 404) throw new Error('The UI server is unavailable.');
      const { copy } = await receive(fetched);
      const release = documentRelease(copy, await copy.clone().text(), origin);
      snapshot = await newest;
      if (snapshot?.record.release === release) await snapshots.setLatest(release);
      else {
        const preparation = ensureSnapshot(release, pathname === '/app.html' ? copy.clone() : undefined);
        // On a slow line it goes on without the page, which has the release before: nobody waits minutes for a till.
        event.waitUntil(preparation.catch(() => {}));
        snapshot = await inTime(preparation);
      }
      page = (await copyOf(snapshot, pathname)) ?? copy;
    } catch (failure) {
      reason = messageOf(failure);
      snapshot = await snapshots.latestSnapshot().catch(() => null);
      page =
        (snapshot && ((await copyOf(snapshot, pathname)) ?? (await copyOf(snapshot, '/offline-fallback.html')))) ??
        unavailableDocument();
    }
    if (!snapshot || !resultingClientId) return page;
    await tabs.bindClient(resultingClientId, snapshot.record.release);
    if (reason !== null) {
      const notice = `A UI update could not be prepared. This page keeps its verified release. ${reason}`;
      await tabs.writeNotice(resultingClientId, notice);
    }
    return page;
  }

  /** A file comes from the page's own release and from nowhere else, with or without a connection. */
  async function releaseAsset(event: TabRequest): Promise<Response> {
    const { request, clientId } = event;
    const { pathname, searchParams } = new URL(request.url);
    const stamp = searchParams.get('v');
    const known = await tabs.clientRelease(clientId);
    const bound = known ?? (stamp || !clientId ? null : await tabs.awaitBinding(clientId));
    if (bound && stamp && stamp !== bound) {
      return rejectAsset(
        event,
        'A module requested another UI release. Keep the current draft and reload after saving.',
      );
    }
    const release = bound ?? stamp;
    if (!release) {
      return rejectAsset(event, 'This older page has no verified UI release. Finish or save work, then reload online.');
    }
    try {
      const copy = await verifiedCopy(pathname, release);
      const { status, statusText, headers } = copy;
      return request.method === 'HEAD' ? new Response(null, { status, statusText, headers }) : copy;
    } catch (failure) {
      return rejectAsset(event, messageOf(failure));
    }
  }

  async function verifiedCopy(path: string, release: string) {
    if (!validRelease(release)) {
      throw new Error('The page UI release is unknown. Keep drafts open and reload after saving.');
    }
    const snapshot = await snapshots.snapshot(release);
    const copy = snapshot && (await copyOf(snapshot, path));
    if (!copy) {
      throw new Error(UNAVAILABLE);
    }
    if (copy.headers.get(RELEASE_HEADER) !== release) {
      throw new Error('The UI release changed. Keep drafts open until finished or saved, then reload.');
    }
    return copy;
  }

  /** Code that this worker's own list lacks may still belong to the page's release, when that came after the worker. */
  async function unknownAsset(event: TabRequest, reads: boolean) {
    const { pathname, searchParams } = new URL(event.request.url);
    const release = (await tabs.clientRelease(event.clientId)) ?? searchParams.get('v');
    const snapshot = reads ? await snapshots.snapshot(release) : null;
    if (snapshot?.record.assets.includes(pathname)) return releaseAsset(event);
    // Whoever looks at the page needs to know what to do about it.
    await notifyClient(event.clientId, 'blocked', UNAVAILABLE);
    return refusedAsset('This UI asset is not part of the verified page release.');
  }

  async function rejectAsset({ clientId }: TabRequest, message: string) {
    await notifyClient(clientId, 'blocked', message);
    return refusedAsset(message);
  }

  const copyOf = async ({ record, cache }: Snapshot, path: string) =>
    (await cache.match(assetUrl(origin, path, record.release))) ?? null;

  return answer;
}
