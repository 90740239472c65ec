// Takes the place of the offline copy's worker, also of one that an earlier `npm start` left in this browser: it
// answers no request, so that every page and script comes fresh from the server.

interface WorkerScope extends EventTarget {
  skipWaiting(): Promise<void>;
  clients: { claim(): Promise<void> };
}

const worker = self as unknown as WorkerScope;

worker.addEventListener('install', () => worker.skipWaiting());
worker.addEventListener('activate', (event) => (event as ExtendableEvent).waitUntil(worker.clients.claim()));
worker.addEventListener('message', (event) => {
  const { data, source } = event as MessageEvent;
  if (data?.type !== 'ZARLEN_UI_RELEASE_HELLO') return;
  const message = 'In development the files come straight from the server.';
  source?.postMessage({ type: 'ZARLEN_UI_RELEASE_STATUS', status: 'ready', release: data.release, message }, {});
});

interface ExtendableEvent extends Event {
  waitUntil(work: Promise<unknown>): void;
}
