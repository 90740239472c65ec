import { createWorker } from './sw/worker.ts';

/** The addresses of this release's files, put in by the build. */
declare const OFFLINE_SALES_ASSETS: readonly string[];

/** What a device keeps for use without a connection: the generated list and the root page. */
const STATIC_ASSETS = [...OFFLINE_SALES_ASSETS, '/'];

const scope = self as unknown as ServiceWorkerScope;

const worker = createWorker(
  {
    origin: scope.location.origin,
    caches: scope.caches,
    clients: scope.clients,
    fetch: (...request) => scope.fetch(...request),
    exclusive: (name, work) => scope.navigator.locks.request(name, work),
    skipWaiting: () => scope.skipWaiting(),
  },
  STATIC_ASSETS,
);

scope.addEventListener('install', (event) => event.waitUntil(worker.install()));
scope.addEventListener('activate', (event) => event.waitUntil(worker.activate()));
scope.addEventListener('message', (event) => event.waitUntil(worker.receive(event.source, event.data)));
scope.addEventListener('fetch', (event) => {
  const answer = worker.answer(event);
  if (answer) event.respondWith(answer);
});

/** The worker's own side of the platform, which the types for pages leave out. */
interface ServiceWorkerScope extends WindowOrWorkerGlobalScope {
  readonly location: Location;
  readonly navigator: Navigator;
  readonly clients: Parameters<typeof createWorker>[0]['clients'];
  skipWaiting(): Promise<void>;
  addEventListener(type: 'install' | 'activate', listener: (event: WorkerEvent) => void): void;
  addEventListener(type: 'message', listener: (event: WorkerEvent & TabMessage) => void): void;
  addEventListener(type: 'fetch', listener: (event: WorkerEvent & TabRequest) => void): void;
}

interface WorkerEvent {
  waitUntil(work: Promise<unknown>): void;
}

type Worker = ReturnType<typeof createWorker>;

interface TabMessage {
  readonly source: Parameters<Worker['receive']>[0];
  readonly data: unknown;
}

type TabRequest = Parameters<Worker['answer']>[0] & { respondWith(answer: Promise<Response>): void };
