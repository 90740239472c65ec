import { element } from '../../core/element.ts';
import type { Platform } from '../../platform/platform.ts';
import type { DownloadScreen } from '../../shared/opening-books.ts';
import { getFromServer } from '../api.ts';
import { furtherReads } from './offline-download-reads.ts';

/** How long a page may take for its first drawing. */
const PAGE_LIMIT_MS = 25_000;
/** A screen has settled when it kept nothing new for so long. */
const SETTLE_MS = 1_200;
const SETTLE_MAX_MS = 8_000;
const POLL_MS = 300;
const MAX_ERROR = 160;

/** Opens a screen where nobody sees it and gives the number of answers that were kept. */
export async function loadOutOfSight(
  platform: Pick<Platform, 'clock' | 'timers'>,
  { id, path, params }: DownloadScreen,
  isValid: () => boolean,
): Promise<number> {
  const { clock, timers } = platform;
  const copies = globalThis.ZarlenOfflineCopies;
  const route = globalThis.ZarlenModules?.routes[path];
  if (!route || !copies) throw new Error(`This build has no screen for ${path}.`);
  const body = element('div', { class: 'mod-body' });
  const place = element('div', { 'data-offline-download': id, hidden: '', 'aria-hidden': 'true' }, body);
  place.style.display = 'none';

  async function settle(): Promise<void> {
    const start = clock.elapsed();
    let last = { kept: copies?.keptForDownload(id), at: start };
    while (clock.elapsed() - start < SETTLE_MAX_MS && clock.elapsed() - last.at < SETTLE_MS) {
      await timers.wait(POLL_MS);
      const kept = copies?.keptForDownload(id);
      if (kept !== last.kept) last = { kept, at: clock.elapsed() };
    }
  }

  document.body.append(place);
  copies.downloadingFor(id);
  try {
    const isWanted = () => place.isConnected && isValid();
    await inTime(platform, route(body, new URLSearchParams(params), isWanted));
    await settle();
    // What its form reads is no copy of its list.
    const failed = place.querySelector('[data-reading-failed]');
    const reads = await furtherReads(id);
    for (const read of reads) {
      if (!isValid()) break;
      // A role without this list has a form that says so offline too.
      await getFromServer(read).catch(() => {});
    }
    // The last answers are still being written.
    if (reads.length > 0) await timers.wait(POLL_MS);
    const kept = copies.keptForDownload(id);
    const problem = (kept === 0 ? body : failed)?.querySelector('[role="alert"]')?.textContent;
    if (problem) throw new Error(problem.replace(/\s+/g, ' ').trim().slice(0, MAX_ERROR));
    return kept;
  } finally {
    copies.downloadingFor(null);
    place.remove();
  }
}

async function inTime({ timers }: Pick<Platform, 'timers'>, drawing: Promise<void>): Promise<void> {
  const drawn = new AbortController();
  const limit = timers.wait(PAGE_LIMIT_MS, drawn.signal).then(() => {
    throw new Error('The server took too long.');
  });
  try {
    await Promise.race([drawing, limit]);
  } finally {
    limit.catch(() => {});
    drawn.abort();
  }
}
