import { jsonAnswer, type Metadata } from './metadata.ts';
import { assetUrl, validRelease } from './release.ts';
import type { WorkerScope } from './scope.ts';

export const UI_CACHE_PREFIX = 'riridarez-ui-v4-';
const MANIFEST_PATH = '/__zarlen_ui_snapshot_manifest__';
const MAX_RELEASES = 3;
const MAX_PATHS = 2048;

/** What is known of a kept release. */
export interface ReleaseRecord {
  readonly release: string;
  readonly cacheName: string;
  /** Its paths, in the order in which they were fetched. */
  readonly assets: readonly string[];
  readonly createdAt: number;
  readonly bytes: number;
}

/** A whole release as this device keeps it. Once published it never changes. */
export interface Snapshot {
  readonly record: ReleaseRecord;
  readonly cache: Cache;
}

export type Snapshots = ReturnType<typeof createSnapshots>;

/** The releases that this device keeps: at most three, never one that an open page still runs on. */
export function createSnapshots(scope: WorkerScope, metadata: Metadata, liveReleases: () => Promise<Set<string>>) {
  const { origin, caches } = scope;
  /** Those that were found whole. A page asks for dozens of files at once, and each look into a cache takes its time. */
  const known = new Map<string, Snapshot>();

  /** The snapshot of a release, if it is complete; `verify` also counts its files. */
  async function snapshot(release: unknown, { verify = false } = {}): Promise<Snapshot | null> {
    if (!validRelease(release)) return null;
    const remembered = verify ? undefined : known.get(release);
    if (remembered) return remembered;

    const record = await recordOf(release);
    const found = record && (await open(record));
    if (!found || (verify && !(await holdsEveryFile(found)))) {
      known.delete(release);
      return null;
    }
    known.set(release, found);
    return found;
  }

  /** The snapshot that a page gets when the server's own release can't be had. */
  async function latestSnapshot(): Promise<Snapshot | null> {
    const newestFirst = (await allRecords()).reverse().map(({ release }) => release);
    for (const release of [await latestRelease(), ...newestFirst]) {
      const found = await snapshot(release, { verify: true });
      if (found) return found;
    }
    return null;
  }

  async function latestRelease() {
    return (await metadata.read('latest'))?.release;
  }

  /** Makes room for `reserve` more snapshots; 2 leaves those in use and the one with which pages open without a connection. */
  async function pruneSnapshots(reserve: 0 | 1 | 2) {
    const inUse = new Set<unknown>([...(await liveReleases()), (await latestSnapshot())?.record.release]);
    const kept = await allRecords();
    for (const record of [...kept]) {
      if (kept.length <= MAX_RELEASES - reserve) break;
      if (inUse.has(record.release)) continue;
      await metadata.remove(`releases/${record.release}`);
      known.delete(record.release);
      await drop(record.cacheName);
      kept.splice(kept.indexOf(record), 1);
    }
    const named = new Set(kept.map(({ cacheName }) => cacheName));
    for (const name of await caches.keys()) {
      if (name.startsWith(UI_CACHE_PREFIX) && !named.has(name)) await drop(name);
    }
    if (kept.length > MAX_RELEASES - reserve) {
      throw new Error('Close unused app tabs before preparing another UI update. Open drafts have been kept.');
    }
  }

  /**
   * Deletes a cache, file by file: of a whole one, browsers give the room back only once no worker holds it any more. Until then a
   * full device could save no sale.
   */
  async function drop(name: string) {
    const cache = await caches.open(name);
    await Promise.all((await cache.keys()).map(({ url }) => cache.delete(url)));
    await caches.delete(name);
  }

  /** Makes a filled cache the snapshot of its release. The order matters: requests believe the record. */
  async function publish(record: ReleaseRecord, cache: Cache) {
    const { release, assets } = record;
    await cache.put(origin + MANIFEST_PATH, jsonAnswer({ release, complete: true, assets: assets.length }));
    await metadata.mustWrite(`releases/${release}`, record);
    known.set(release, { record, cache });
  }

  async function open(record: ReleaseRecord): Promise<Snapshot | null> {
    const { release, cacheName, assets } = record;
    if (!cacheName.startsWith(`${UI_CACHE_PREFIX}${release}-`) || assets.length > MAX_PATHS) return null;
    const entry = await caches.match(origin + MANIFEST_PATH, { cacheName });
    const marker = await entry?.json().catch(() => null);
    const whole = marker?.release === release && marker.complete === true && marker.assets === assets.length;
    return whole ? { record, cache: await caches.open(cacheName) } : null;
  }

  async function holdsEveryFile({ record, cache }: Snapshot) {
    const held = new Set((await cache.keys()).map(({ url }) => url));
    return record.assets.every((path) => held.has(assetUrl(origin, path, record.release)));
  }

  async function recordOf(release: string) {
    const record = readRecord(await metadata.read(`releases/${release}`));
    return record?.release === release ? record : null;
  }

  /** Oldest first. */
  async function allRecords() {
    const found = await Promise.all((await metadata.list('releases/')).map(recordOf));
    return found.filter((record) => record !== null).sort((a, b) => a.createdAt - b.createdAt);
  }

  return {
    snapshot,
    latestSnapshot,
    latestRelease,
    pruneSnapshots,
    drop,
    publish,
    recordOf,
    /** Every page that opens says it; to write it down anew would hold the page up. */
    async setLatest(release: string) {
      if ((await latestRelease()) !== release) await metadata.write('latest', { release });
    },
  };
}

function readRecord(value: Record<string, unknown> | null): ReleaseRecord | null {
  const { release, cacheName, assets, createdAt, bytes } = value ?? {};
  if (!validRelease(release) || typeof cacheName !== 'string') return null;
  if (typeof createdAt !== 'number' || typeof bytes !== 'number') return null;
  if (!Array.isArray(assets) || !assets.every((path) => typeof path === 'string')) return null;
  return { release, cacheName, assets, createdAt, bytes };
}
