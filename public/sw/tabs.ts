import type { Metadata } from './metadata.ts';
import { validRelease } from './release.ts';
import type { WorkerScope } from './scope.ts';

const MAX_CLIENTS = 128;
const BINDING_WAIT_MS = 5_000;

export type Tabs = ReturnType<typeof createTabs>;

/** Which release each open page runs on. A page keeps its release for life, so it never mixes code of two. */
export function createTabs(
  { clients }: WorkerScope,
  metadata: Metadata,
  isKept: (release: string) => Promise<boolean>,
) {
  const bindings = new Map<string, string>();
  const waiters = new Map<string, Set<(release: string) => void>>();

  async function clientRelease(id: string): Promise<string | null> {
    if (!id) return null;
    const bound = bindings.get(id);
    if (bound) return bound;
    const release = (await metadata.read(bindingKey(id)))?.release;
    if (!validRelease(release)) return null;
    bindings.set(id, release);
    return release;
  }

  async function bindClient(id: string, release: string) {
    if (!id) return;
    const bound = await clientRelease(id);
    if (bound && bound !== release) {
      throw new Error('The page UI release changed. Finish or save work before reloading.');
    }
    if (!(await isKept(release))) {
      throw new Error('This page UI release is not available offline. Finish or save work, then reload online.');
    }
    if (isFull(id)) await liveReleases();
    if (isFull(id)) throw new Error('Close unused app tabs before opening another.');
    await metadata.write(bindingKey(id), { release });
    bindings.set(id, release);
    for (const goOn of waiters.get(id) ?? []) goOn(release);
    waiters.delete(id);
  }

  const isFull = (id: string) => bindings.size >= MAX_CLIENTS && !bindings.has(id);

  /**
   * The release of a page that is about to be bound, or that a full device had no room to note: the page is asked for it. Null when
   * that takes too long.
   */
  async function awaitBinding(id: string): Promise<string | null> {
    const bound = bindings.get(id);
    if (bound) return bound;
    return new Promise((resolve) => {
      const waiting = waiters.get(id) ?? new Set();
      waiters.set(id, waiting);
      const goOn = (release: string | null) => {
        clearTimeout(timer);
        waiting.delete(goOn);
        if (waiting.size === 0 && waiters.get(id) === waiting) waiters.delete(id);
        resolve(release);
      };
      const timer = setTimeout(goOn, BINDING_WAIT_MS, null);
      waiting.add(goOn);
      void clients.get(id).then((tab) => tab?.postMessage({ type: 'ZARLEN_UI_RELEASE_ASKED' }));
    });
  }

  /** Learns anew what a worker that was stopped on a full device has forgotten. */
  async function askOpenPages() {
    const open = await clients.matchAll({ type: 'window', includeUncontrolled: true });
    await Promise.all(open.map(async ({ id }) => (await clientRelease(id)) ?? awaitBinding(id)));
  }

  /** The releases that open pages run on. Forgets the pages that were closed. */
  async function liveReleases(): Promise<Set<string>> {
    const open = new Set((await clients.matchAll({ type: 'window', includeUncontrolled: true })).map(({ id }) => id));
    const live = new Set<string>();
    for (const id of (await metadata.list('clients/')).map(decodeURIComponent)) {
      const release = open.has(id) && (await metadata.read(bindingKey(id)))?.release;
      if (validRelease(release)) live.add(release);
      if (open.has(id)) continue;
      await metadata.remove(bindingKey(id));
      await metadata.remove(noticeKey(id));
      bindings.delete(id);
    }
    return live;
  }

  return {
    clientRelease,
    bindClient,
    awaitBinding,
    askOpenPages,
    liveReleases,

    /** Why a page didn't get the server's own release. */
    async notice(id: string) {
      const message = (await metadata.read(noticeKey(id)))?.message;
      return typeof message === 'string' ? message : null;
    },
    writeNotice: (id: string, message: string) => metadata.write(noticeKey(id), { message }),
  };
}

const bindingKey = (id: string) => `clients/${encodeURIComponent(id)}`;
const noticeKey = (id: string) => `notices/${encodeURIComponent(id)}`;

export type Notify = ReturnType<typeof createNotify>;

/** Tells a page where it stands, in a sentence for the person. A page that was closed meanwhile needs none. */
export const createNotify =
  ({ clients }: WorkerScope) =>
  async (id: string, status: 'ready' | 'update' | 'retained' | 'blocked', message: string, release?: string) => {
    const tab = id ? await clients.get(id) : undefined;
    tab?.postMessage({ type: 'ZARLEN_UI_RELEASE_STATUS', status, message, ...(release && { release }) });
  };
