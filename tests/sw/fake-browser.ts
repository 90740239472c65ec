/*
 * Plays the browser and the site around the offline worker, all in memory. A scope built over a
 * fake site, fake caches and a map of open tabs goes to createWorker, so the real worker runs
 * against them. Workers of one browser share all of these, as a restarted worker would. Tests
 * steer by changing the site, the disk and the tabs directly, and read the statuses that each tab
 * has collected.
 */
import type { TabRequest, WorkerScope } from '../../public/sw/scope.ts';
import { createWorker } from '../../public/sw/worker.ts';

export const origin = 'https://zarlen.test';

type Files = Record<string, string>;

/** A browser with a site that it visits: caches, open tabs and workers, as far as the offline file cache sees them. */
export function fakeBrowser(files: Files = {}) {
  const site = fakeSite(files);
  const disk = { full: false };
  const caches = fakeCaches(disk);
  const tabs = new Map<string, Status[]>();
  let held: Promise<unknown> = Promise.resolve();

  const scope: WorkerScope = {
    origin,
    caches,
    clients: {
      get: async (id) => tabOf(id),
      matchAll: async () => [...tabs.keys()].flatMap((id) => tabOf(id) ?? []),
      claim: async () => {},
    },
    fetch: site.fetch,
    // Work is done one piece after another, in the order asked for, whatever the name, and across
    // all workers of this browser.
    exclusive: (_name, work) => {
      const turn = held.then(work);
      // The queue swallows a failure so that later work still runs, while the caller gets it
      // through the turn that is returned.
      held = turn.catch(() => {});
      return turn;
    },
    skipWaiting: async () => {},
  };

  // Gives undefined for a tab that isn't open. Messages land in the array that the map holds,
  // where the tests read them.
  function tabOf(id: string) {
    const heard = tabs.get(id);
    return (
      heard && { id, url: `${origin}/app.html`, postMessage: (status: unknown) => void heard.push(status as Status) }
    );
  }

  return {
    site,
    disk,
    caches,
    tabs,
    /** A worker as the site offers it now: it knows the files of this release. */
    worker() {
      // The list of paths is taken once, here. Files added to the site later are unknown to this
      // worker until it reads the site's own list.
      const worker = createWorker(scope, site.paths());
      const answer = (event: Partial<TabRequest>, path: string, request: Record<string, unknown>) => {
        // A plain object stands in for the request, because the Request constructor refuses the
        // mode "navigate".
        const full = { url: new URL(path, origin).href, method: 'GET', mode: 'cors', ...request } as unknown as Request;
        return worker.answer({ request: full, clientId: '', resultingClientId: '', waitUntil: () => {}, ...event });
      };
      return {
        ...worker,
        /** Opens a page in a new tab. */
        async open(id: string, path = '/app.html', headers = {}) {
          // The tab joins the map only after its page was answered, so the worker has to go by
          // resultingClientId until then.
          const page = await answer({ resultingClientId: id }, path, { mode: 'navigate', headers });
          tabs.set(id, tabs.get(id) ?? []);
          return page?.text();
        },
        /** What a tab gets for a file; null when the browser answers by itself. */
        get: (id: string, path: string, method = 'GET') => answer({ clientId: id }, path, { method }),
        /** Sends a message from a tab; gives the last status that the tab has heard. */
        async say(id: string, type: string, release?: string) {
          await worker.receive(tabOf(id) ?? null, { type, release });
          return tabs.get(id)?.at(-1);
        },
      };
    },
  };
}

interface Status {
  readonly type: string;
  readonly status: string;
  readonly message: string;
  readonly release?: string;
}

/**
 * RELEASE is replaced when the page is served, so its text, and with it its tag, changes with each
 * release.
 */
const startPage = '<script src="/start.js?v=RELEASE"></script>';

/** A static server whose release can change, and that can go away. */
function fakeSite(more: Files) {
  const site = {
    release: 'r1',
    online: true,
    files: {
      '/app.html': startPage,
      '/offline-fallback.html': 'offline page',
      '/start.js': 'start()',
      ...more,
    } as Files,
    /** Requests that carried a body back. */
    sent: [] as string[],
    paths: () => [...Object.keys(site.files), '/'],
    /** Changes an answer on its way. */
    tamper: (_path: string, answer: Response) => answer,

    async fetch(target: RequestInfo | URL, init: RequestInit = {}): Promise<Response> {
      // The same kind of error that a real fetch gives without a connection.
      if (!site.online) throw new TypeError('Failed to fetch');
      // The target is either a request or an address. Headers given with the call win over those
      // of the request.
      const request = typeof target === 'object' && 'url' in target ? target : { url: target, headers: undefined };
      const { pathname } = new URL(request.url);
      const condition = new Headers(init.headers ?? request.headers).get('If-None-Match');
      return site.tamper(pathname, site.answer(pathname, condition));
    },

    answer(path: string, condition: string | null) {
      const content = path === '/sw-assets.json' ? JSON.stringify(Object.keys(site.files)) : site.files[path];
      const text = path === '/' ? 'root page' : content?.replaceAll('RELEASE', site.release);
      // The tag is made from the text, so a file that stays the same keeps its tag across
      // releases. The "downloads only what changed" test builds on this.
      const headers = { 'X-Zarlen-Asset-Version': site.release, ETag: `"${text}"`, 'Content-Type': typeOf(path) };
      if (text === undefined) return new Response('Not found', { status: 404, headers });
      if (condition === headers.ETag) return new Response(null, { status: 304, headers });
      // Reached only by full answers: a 304 or a 404 isn't noted as sent.
      site.sent.push(path);
      return new Response(text, { headers });
    },
  };
  return site;
}

const typeOf = (path: string) =>
  path.endsWith('.js') ? 'text/javascript' : path.endsWith('.css') ? 'text/css' : 'text/html';

/**
 * All caches of a browser share one disk object, so filling it stops writing in each of them.
 */
function fakeCaches(disk: { full: boolean }) {
  const stores = new Map<string, ReturnType<typeof fakeCache>>();
  const caches = {
    async open(name: string) {
      const cache = stores.get(name) ?? fakeCache(disk);
      stores.set(name, cache);
      return cache;
    },
    delete: async (name: string) => stores.delete(name),
    keys: async () => [...stores.keys()],
    match: async (url: string, { cacheName = '' } = {}) => stores.get(cacheName)?.match(url),
  };
  return caches as unknown as CacheStorage;
}

function fakeCache(disk: { full: boolean }) {
  const entries = new Map<string, Response>();
  return {
    // A body can be read only once, so each match hands out a clone and keeps the stored answer
    // whole.
    match: async (url: string) => entries.get(url)?.clone(),
    async put(url: string, answer: Response) {
      // Only writing fails on a full disk. Reading and deleting go on, and deleting does not make
      // the disk less full.
      if (disk.full) throw new DOMException('Quota exceeded.', 'QuotaExceededError');
      entries.set(url, answer);
    },
    delete: async (url: string) => entries.delete(url),
    keys: async () => [...entries.keys()].map((url) => ({ url })),
  };
}
