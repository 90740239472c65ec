import { runsOnPhone } from '../../platform/phone-bridge.ts';
import type { Platform } from '../../platform/platform.ts';
import { listen } from '../../shared/events.ts';
import { publish } from '../../shared/publish.ts';

const WORKER = '/sw.js';
const FIRST_VISIT_WAIT_MS = 6_000;
/** So long somebody takes to sign in. */
const SIGN_IN_MS = 24_000;
const CHECK_PAUSE_MS = 60_000;
const WORKER_CHECK_MS = 3_600_000;
const LONGEST_MESSAGE = 600;

const STATUSES = ['ready', 'update', 'retained', 'blocked'] as const;

/** How the page stands to the offline file cache. The person decides when to reload; the page never does it by itself. */
export interface UiRelease {
  /** The release of the page, for its whole life; null when the server named none. */
  readonly release: string | null;
  readonly status: 'preparing' | (typeof STATUSES)[number];
}

declare global {
  var ZarlenUiRelease: UiRelease | undefined;
}

/** `script` is the address of a script of the page: the server puts the release there. */
export function installUiRelease(platform: Platform, script: string): void {
  if (!('serviceWorker' in navigator)) return;
  const workers = navigator.serviceWorker;
  const delivery = document.querySelector<HTMLMetaElement>('meta[name=zarlen-ui-delivery]')?.content;
  if (delivery === 'apk' || runsOnPhone()) {
    retireWebsiteWorker(workers, location.origin);
    return;
  }
  const release = new URL(script).searchParams.get('v');
  publish('ZarlenUiRelease', createUiRelease(platform, workers, release, showNote));
}

/** `show` gets the sentence for the person, or null when there is nothing to say. */
export function createUiRelease(
  platform: Platform,
  workers: ServiceWorkerContainer,
  release: string | null,
  show: (message: string | null, status: UiRelease['status']) => void,
): UiRelease {
  const { clock, network, timers, page } = platform;
  let status: UiRelease['status'] = 'preparing';
  let checkedAt = Number.NEGATIVE_INFINITY;
  let registered = false;
  let hasFailed = false;
  let stopUpdates: (() => void) | undefined;
  let stopRetry: (() => void) | undefined;

  function enter(next: UiRelease['status'], message: string) {
    status = next;
    // Without a connection a page comes from the device as a matter of course.
    const isOrdinary = next === 'ready' || (next === 'retained' && !network.online());
    show(isOrdinary ? null : message, next);
  }

  function hello() {
    if (release) workers.controller?.postMessage({ type: 'ZARLEN_UI_RELEASE_HELLO', release });
  }

  async function register() {
    if (registered) return;
    registered = true;
    stopRetry?.();
    try {
      const registration = await workers.register(WORKER, { scope: '/' });
      console.info('[bootstrap] ServiceWorker registered');
      workers.ready.then(hello);
      stopUpdates?.();
      stopUpdates = timers.every(WORKER_CHECK_MS, () => registration.update().catch(() => {}));
      const { installing } = registration;
      installing?.addEventListener('statechange', () => {
        // The connection broke, or the device is full. Where an older worker goes on, nothing is lost.
        if (installing.state === 'redundant' && !registration.active) retryOrFail();
      });
    } catch (error) {
      fail(error);
    }
  }

  /** On a weak line the many files often need a second go. Nobody has to hear of the first. */
  function retryOrFail() {
    hasFailed ? fail('The worker was not installed') : retryLater();
    hasFailed = true;
  }

  function fail(reason: unknown) {
    enter('blocked', 'Offline UI preparation failed. Keep current drafts open and reconnect before reloading.');
    console.warn('[bootstrap] ServiceWorker registration failed:', reason);
    retryLater();
  }

  /** A line that broke comes back, and nobody thinks of a reload then. */
  function retryLater() {
    registered = false;
    stopRetry = timers.after(CHECK_PAUSE_MS, register);
  }

  hello();
  listen(page, 'zarlen:server-reached', () => {
    if (status === 'blocked' || hasFailed) void register();
  });
  workers.addEventListener('controllerchange', hello);
  workers.addEventListener('message', ({ source, data }) => {
    if (!source || source !== workers.controller) return;
    if (data?.type === 'ZARLEN_UI_RELEASE_ASKED') hello();
    if (data?.type !== 'ZARLEN_UI_RELEASE_STATUS') return;
    const known = STATUSES.find((name) => name === data.status);
    if (known && typeof data.message === 'string') enter(known, data.message.slice(0, LONGEST_MESSAGE));
  });
  page.window.addEventListener('focus', () => {
    if (clock.elapsed() - checkedAt < CHECK_PAUSE_MS) return;
    checkedAt = clock.elapsed();
    workers.controller?.postMessage({ type: 'ZARLEN_UI_RELEASE_CHECK' });
  });
  page.window.addEventListener('load', () => {
    hello();
    // It tells at once where the page stands.
    if (workers.controller) return register();
    enter('preparing', 'Preparing this UI for offline access. Keep this page open.');
    // On a first visit the dashboard has the connection for itself, and before it whoever signs in. Some never come to one.
    listen(page, 'zarlen:workspace-ready', register);
    timers.after(FIRST_VISIT_WAIT_MS, () => {
      if (globalThis.ZarlenTenantSession?.context()) void register();
      else timers.after(SIGN_IN_MS, register);
    });
  });

  return {
    release,
    get status() {
      return status;
    },
  };
}

/** The phone application brings its own files. A worker that the website left behind would answer with older ones. */
export async function retireWebsiteWorker(workers: ServiceWorkerContainer, origin: string): Promise<void> {
  try {
    const registrations = await workers.getRegistrations();
    const website = registrations.filter(({ active, waiting, installing }) =>
      [active, waiting, installing].some((worker) => worker?.scriptURL.split('?')[0] === origin + WORKER),
    );
    await Promise.all(website.map((registration) => registration.unregister()));
  } catch (error) {
    console.warn('[bootstrap] Could not retire the website worker from this APK:', error);
  }
}

/** What asks nothing of anybody has one line of a phone, above the shop's name. */
const IN_SHORT: Readonly<Partial<Record<UiRelease['status'], string>>> = {
  preparing: 'Getting ready for work without internet',
  retained: 'You have the version from your last visit',
  blocked: 'Save your work, then reload this page while you have internet',
};

/** The note is seen for some seconds over whatever the page shows, so a new sentence needs a new note. */
function showNote(said: string | null, status: UiRelease['status']) {
  const message = said && (IN_SHORT[status] ?? said);
  const id = 'zarlenUiReleaseStatus';
  const shown = document.getElementById(id);
  if (shown?.textContent === message) return;
  shown?.remove();
  if (message === null) return;
  const note = Object.assign(document.createElement('p'), { id, className: 'note', textContent: message });
  note.setAttribute('role', 'status');
  note.dataset.status = status;
  document.body.append(note);
}
