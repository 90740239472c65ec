import { ask, plainHeaders, receive } from './network.ts';
import {
  assetUrl,
  documentRelease,
  isChunk,
  isPage,
  isScript,
  isStyle,
  RELEASE_HEADER,
  validRelease,
} from './release.ts';
import type { WorkerScope } from './scope.ts';
import { type ReleaseRecord, type Snapshot, type Snapshots, UI_CACHE_PREFIX } from './snapshots.ts';

/** 24 MiB. */
const MAX_SNAPSHOT_BYTES = 25_165_824;
const DOWNLOADERS = 6;
/** Whoever holds this lock may delete what belongs to no release. */
export const PREPARATION = 'zarlen-ui-preparation';
/** Where the server lists the files of its release, as the build lists them for the worker. */
const ASSET_LIST = '/sw-assets.json';

/**
 * Makes the snapshot of the release that the server offers; whoever needs it meanwhile waits for the same one. The
 * list of files comes from the server: the running worker may be older than the release and not know its new files.
 */
export function createPreparation(scope: WorkerScope, snapshots: Snapshots) {
  const { origin, caches } = scope;
  const builds = new Map<string, Promise<Snapshot>>();

  /** `shell` is the answer for the start page, if it was fetched already. */
  return async function ensureSnapshot(release: string, shell?: Response): Promise<Snapshot> {
    const ready = await snapshots.snapshot(release, { verify: true });
    if (ready) {
      await snapshots.setLatest(release);
      return ready;
    }
    const running = builds.get(release);
    if (running) return running;
    const build = scope.exclusive(PREPARATION, () => prepare(release, shell));
    builds.set(release, build);
    return build.finally(() => builds.delete(release));
  };

  async function prepare(release: string, shell: Response | undefined): Promise<Snapshot> {
    const ready = await snapshots.snapshot(release, { verify: true });
    if (ready) return ready;
    const damaged = await snapshots.recordOf(release);
    await snapshots.pruneSnapshots(damaged ? 0 : 1);
    const previous = await snapshots.latestSnapshot().catch(() => null);

    const cacheName = `${UI_CACHE_PREFIX}${release}-${crypto.randomUUID()}`;
    const cache = await caches.open(cacheName);
    let record: ReleaseRecord;
    try {
      const assets = await assetPaths(release);
      const bytes = await fill(cache, release, assets, (path) =>
        path === '/app.html' && shell ? shell.clone() : fetchAsset(path, release, previous),
      );
      const start = await cache.match(assetUrl(origin, '/app.html', release));
      if (!start) throw changed();
      documentRelease(start, await start.clone().text(), origin);
      record = { release, cacheName, assets, createdAt: Date.now(), bytes };
      await snapshots.publish(record, cache);
    } catch (failure) {
      await snapshots.drop(cacheName);
      // The next page tries again, with the room of releases that nobody needs any more.
      if (isFull(failure)) await snapshots.pruneSnapshots(2).catch(() => {});
      throw failure;
    }
    await snapshots.setLatest(release);
    if (damaged) await snapshots.drop(damaged.cacheName);
    return { record, cache };
  }

  /** Fetches and keeps every file; the result is their size. After the first failure no further one is begun. */
  async function fill(
    cache: Cache,
    release: string,
    paths: readonly string[],
    obtain: (path: string) => Response | Promise<Response>,
  ) {
    const queue = [...paths];
    const failures: unknown[] = [];
    let total = 0;

    const keep = async (path: string) => {
      const answer = await obtain(path);
      check(answer, path, release);
      const { copy, bytes } = await receive(answer);
      total += bytes;
      if (total > MAX_SNAPSHOT_BYTES) throw new Error('This UI release exceeds the supported offline cache budget.');
      await cache.put(assetUrl(origin, path, release), copy);
    };
    const download = async () => {
      while (failures.length === 0) {
        const path = queue.shift();
        if (!path) return;
        await keep(path).catch((failure) => failures.push(failure));
      }
    };
    await Promise.all(Array.from({ length: DOWNLOADERS }, download));
    if (failures.length > 0) throw failures[0];
    return total;
  }

  async function assetPaths(release: string): Promise<string[]> {
    const answer = await ask(scope, assetUrl(origin, ASSET_LIST, release));
    check(answer, ASSET_LIST, release);
    const listed: unknown = await (await receive(answer)).copy.json().catch(() => null);
    if (!Array.isArray(listed) || !listed.every((path) => typeof path === 'string' && path.startsWith('/'))) {
      throw changed();
    }
    return [...new Set([...listed, '/'])].filter((path) => path !== '/sw.js');
  }

  async function fetchAsset(path: string, release: string, previous: Snapshot | null): Promise<Response> {
    const address = assetUrl(origin, path, release);
    const unchanged = await unchangedAsset(previous, path, release, address);
    if (unchanged) return unchanged;
    // A stamped address names one content, so the browser may still have it; a page's address doesn't.
    if (!isChunk(path)) return ask(scope, address, isPage(path) ? { cache: 'no-store' } : {});
    // The page has loaded its chunks under their plain addresses, perhaps when an older release was served.
    const chunk = await ask(scope, origin + path);
    return chunk.ok && validRelease(chunk.headers.get(RELEASE_HEADER)) ? ofRelease(release, chunk) : chunk;
  }

  /** The file of the release before, where its name or the server says that it is still the same. */
  async function unchangedAsset(previous: Snapshot | null, path: string, release: string, address: string) {
    if (!previous || previous.record.release === release || !previous.record.assets.includes(path)) return null;
    const held = await previous.cache.match(assetUrl(origin, path, previous.record.release));
    if (held?.ok && isChunk(path)) return ofRelease(release, held);
    const tag = held?.headers.get('ETag');
    if (!held?.ok || !tag || tag.startsWith('W/')) return null;

    const answer = await ask(scope, address, { cache: 'no-store', headers: { 'If-None-Match': tag } });
    if (answer.status !== 304) return answer;
    if (answer.headers.get(RELEASE_HEADER) !== release || answer.headers.get('ETag') !== tag) return null;
    return ofRelease(release, held);
  }

  function check(answer: Response, path: string, release: string) {
    const ours = !answer.url || new URL(answer.url).origin === origin;
    if (!answer.ok || !ours || answer.headers.get(RELEASE_HEADER) !== release) throw changed();
    const type = answer.headers.get('Content-Type') ?? '';
    if ((isScript(path) && !/(?:java|ecma)script/i.test(type)) || (isStyle(path) && !/text\/css/i.test(type))) {
      throw new Error('A UI asset has an incorrect content type.');
    }
  }
}

function ofRelease(release: string, answer: Response) {
  const headers = plainHeaders(answer);
  headers.set(RELEASE_HEADER, release);
  return new Response(answer.body, { status: 200, statusText: 'OK', headers });
}

const isFull = (failure: unknown) => failure instanceof Error && failure.name === 'QuotaExceededError';

const changed = () => new Error('UI assets changed or became unavailable during update preparation.');
