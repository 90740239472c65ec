/*
 * Draws the screen on which a person copies the app's pages to this device and sees how each copy
 * stands. Opening it puts up fixed markup, mounts the panel of offline changes, and then one
 * function fills in the parts that vary. That function reads the download service anew each time
 * and keeps nothing between calls, so the button, the window events and the first showing can all
 * share it. The helpers below it turn a status into phrases or table rows and change nothing.
 */
import { actionButton, serveActions } from '../components/actions.ts';
import { definePage } from '../components/page.ts';
import { pageHead } from '../components/page-head.ts';
import { part } from '../core/part.ts';
import { inMarkup, type Phrase, say, tell } from '../core/phrases.ts';
import { html, safeHtml } from '../core.ts';
import { idInPath } from '../services/offline/offline-commands-routes.ts';
import { mountOfflineCommands } from '../services/offline-commands-panel.ts';
import {
  type DownloadedPage,
  downloadBlocked,
  downloadForOffline,
  downloadPages,
  downloadProgress,
  downloadStatus,
  setAutoDownload,
} from '../services/offline-download.ts';
import { savedTime } from '../services/values/saved-time.ts';
import { listen } from '../shared/events.ts';

/** Where a change is corrected, unless its page has the same path. */
const PAGES: Readonly<Record<string, string>> = { '/purchase-orders': '/purchases', '/appointments': '/calendar' };

/** What this device keeps so that the server's screens open without a connection. It reads the device alone. */
export const offlineDownloadPage = definePage(async ({ root, signal, ...page }) => {
  // The parts looked up below are in this markup, so it has to be set before them.
  root.innerHTML = MARKUP();
  // A change whose path holds an id gets no way to open it. Otherwise the hash is set:
  // '/purchase-orders' leads to '#/purchases', and a path that isn't in PAGES is used as it
  // stands.
  mountOfflineCommands(part(root, '[data-offline]'), {
    open: ({ path }) => (idInPath(path) ? undefined : () => location.assign(`#${PAGES[path] ?? path}`)),
    signal,
  });
  const automatic = part<HTMLInputElement>(root, '[type="checkbox"]');
  const button = part<HTMLButtonElement>(root, '[data-act="download"]');

  function paint(): void {
    const { auto, pages } = downloadStatus();
    // Setting this from code fires no change event, so painting doesn't call setAutoDownload.
    automatic.checked = auto;
    // A running download doesn't disable it: whoever has pressed it by keyboard would lose their place on the page.
    button.disabled = downloadBlocked() !== null;
    tell(part(root, '[role="status"]'), ...stateNow());
    const rows = downloadPages().map(({ id, label }) => rowMarkup(id, label, pages[id]));
    // No rows join to an empty string, which brings in the one row that says so. Only the table
    // body is replaced, so the checkbox and the button keep their focus.
    part(root, 'tbody').innerHTML = rows.join('') || NO_SCREENS();
  }

  automatic.addEventListener('change', () => setAutoDownload(automatic.checked));
  serveActions({ ...page, signal }, root, {
    async download() {
      // Why it was refused stands in the status.
      const run = downloadForOffline().catch(() => {});
      // Painted once before the wait, to show a run that has just begun, and once after it. The
      // catch above keeps a failed run from skipping the second.
      paint();
      await run;
      paint();
    },
  });
  // The window outlives this page, so the listeners are tied to its signal.
  for (const event of ['zarlen:offline-download', 'online', 'offline'] as const) {
    listen(window, event, paint, { signal });
  }
  paint();
});

/** What is under way, or when the last download was and why there can be none now. */
function stateNow(): readonly Phrase[] {
  const { last_run } = downloadStatus();
  const progress = downloadProgress();
  if (progress) {
    const { done, total, page } = progress;
    // Counts the screen being worked on, not those finished: 3 done of 12 shows 4 / 12. The
    // minimum keeps 12 done of 12 from showing 13.
    const count = { number: Math.min(done + 1, total), total };
    return [
      page
        ? ['Downloading {number} / {total} · {screen}…', { ...count, screen: say(page) }]
        : ['Downloading {number} / {total}…', count],
    ];
  }
  const blocked = downloadBlocked();
  return [
    last_run ? ['Last downloaded {time}.', { time: timeOf(last_run) }] : 'Not downloaded on this device yet.',
    ...(blocked ? [blocked] : []),
  ];
}

const timeOf = (iso: string) => savedTime(iso);

const MARKUP = () =>
  html`${safeHtml(
    pageHead({
      title: 'Download for offline',
      about:
        'Keeps a read-only copy of each screen on this device, so it opens without internet. New Sale, Khata and your offline book are kept by sync already.',
    }),
  )}
    <div data-offline></div>
    <section class="card">
      <p role="status"></p>
      <div class="toolbar">
        ${safeHtml(actionButton('download', 'Download now', { icon: 'download', isMain: true }))}
        <label class="check"><input type="checkbox">${inMarkup('Download automatically every 6 hours while the app is open and connected')}</label>
      </div>
      <p class="muted">${inMarkup('Copies are sealed with this device’s book key and can be read, not changed, offline. Purchases, purchase orders, new supplier bills and stock changes can be made offline and are listed above until uploaded; offline sales, expenses and Khata entries upload by themselves too. Other changes need a connection.')}</p>
      <div class="table-wrap"><table class="table">
        <thead><tr><th scope="col">${inMarkup('Screen')}</th><th scope="col">${inMarkup('Saved on this device')}</th></tr></thead>
        <tbody></tbody>
      </table></div>
    </section>`;

const NO_SCREENS = () =>
  html`<tr><td colspan="2">${inMarkup('No screens to download for this business and role.')}</td></tr>`;

/**
 * A screen without an entry in the status gets an empty one here, and so reads "Not saved yet".
 */
const rowMarkup = (id: string, label: string, kept: DownloadedPage = {}) =>
  html`<tr data-download="${id}"><th scope="row">${inMarkup(label)}</th><td>${safeHtml(keptMarkup(kept))}</td></tr>`;

/**
 * Both can be set: a copy from an earlier time stays listed beside the failure of the last try.
 * Without such a copy, the failure is worded as "Could not save".
 */
function keptMarkup({ saved_at, error }: DownloadedPage): string {
  const told: Phrase[] = [];
  if (saved_at) told.push(['Saved {time}', { time: timeOf(saved_at) }]);
  if (error) told.push([saved_at ? 'Last try failed: {reason}' : 'Could not save: {reason}', { reason: say(error) }]);
  // The caller inserts this text as finished markup, so each phrase must go through inMarkup here.
  return told.length === 0 ? inMarkup('Not saved yet').markup : told.map((one) => inMarkup(one).markup).join(' · ');
}
