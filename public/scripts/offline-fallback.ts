/*
 * Sends a device with a saved offline identity straight to the offline start, and lets any other
 * wait here for the server. Two paths look for the server side by side: a check at a fixed
 * interval for as long as the page is open, and attempts that begin with a tap on the retry button
 * and go on by timer up to a limit. Both ask `serverAnswers` and finish in `reload`.
 */
import { keyValueStore } from '../platform/key-value-store.ts';
import { localKeys } from '../shared/storage-keys.ts';

/** The page that stands in for one that could be neither fetched nor found on the device. */

const ATTEMPTS = 3;
const WAITS_MS = [1_000, 2_000, 4_000, 8_000];
const RELOAD_AFTER_MS = 500;
const CHECK_EVERY_MS = 5_000;
const OFFLINE_START = '/app.html?offline=1';

const element = (id: string) => document.getElementById(id) as HTMLElement;
const retryButton = element('retryBtn') as HTMLButtonElement;
const offlineButton = element('offlineBtn');

let attempts = 0;
let nextAttempt: ReturnType<typeof setTimeout> | undefined;

// Has to stay below the constants and elements above, which it uses at once.
start();

function start() {
  document.body.classList.toggle('dark', matchMedia('(prefers-color-scheme: dark)').matches);
  if (hasOfflineIdentity()) {
    console.info('[offline-fallback] Cached auth found — starting offline mode directly');
    location.assign(OFFLINE_START);
    return;
  }
  offlineButton.hidden = true;
  offlineButton.addEventListener('click', () => location.assign(OFFLINE_START));
  retryButton.addEventListener('click', retry);
  setInterval(async () => {
    if (await serverAnswers()) reload('Connection restored! Reloading...');
  }, CHECK_EVERY_MS);
}

async function retry() {
  // A tap during the wait takes the place of the planned attempt; without this both would run.
  clearTimeout(nextAttempt);
  attempts += 1;
  element('spinner').hidden = false;
  element('retryText').textContent = 'Retrying...';
  retryButton.disabled = true;
  element('statusText').textContent = `Attempt ${attempts} of ${ATTEMPTS}...`;
  element('retryInfo').textContent = '';
  if (await serverAnswers()) return reload('Connected! Reloading...');

  element('spinner').hidden = true;
  retryButton.disabled = false;
  // Ends only the attempts by timer. The button works on, and so does the interval from `start`.
  if (attempts >= ATTEMPTS) return pause();
  const wait = WAITS_MS[attempts] ?? 0;
  element('retryText').textContent = `Retry Again (${wait / 1_000}s)`;
  element('statusText').textContent = `Attempt ${attempts} failed • Waiting before next try...`;
  nextAttempt = setTimeout(retry, wait);
}

function pause() {
  element('title').textContent = 'Server Still Unavailable';
  element('message').replaceChildren(
    'The server is not responding. Use ',
    bold('Offline Mode'),
    " if you've used this device before, or check your connection and try again later.",
  );
  element('retryText').textContent = 'Try Again';
  element('statusText').textContent = `Retried ${ATTEMPTS} times • No response`;
  element('retryInfo').replaceChildren('Auto-retry paused. Use ', bold('Offline Mode'), ' or manually retry.');
  // `start` found no identity, so one can only be there now if it was saved since, for example by
  // another tab.
  if (!hasOfflineIdentity()) return;
  offlineButton.classList.add('offline-available');
  offlineButton.hidden = false;
}

/** Asks for what no device keeps: the root page would come from the offline copy, with the server down. */
function serverAnswers() {
  // Never rejects: a network failure, a timeout and an error status all count as no answer. The
  // time limit equals the check interval, so checks of a hanging server don't pile up.
  return fetch('/healthz', { cache: 'no-store', signal: AbortSignal.timeout(CHECK_EVERY_MS) }).then(
    ({ ok }) => ok,
    () => false,
  );
}

function reload(status: string) {
  element('statusText').textContent = status;
  setTimeout(() => location.reload(), RELOAD_AFTER_MS);
}

function hasOfflineIdentity() {
  // A storage that refuses counts as having no identity.
  return Boolean(keyValueStore(() => localStorage).read(localKeys.offlineIdentity));
}

function bold(text: string) {
  const words = document.createElement('b');
  words.textContent = text;
  return words;
}
