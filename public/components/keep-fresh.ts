import { browserPlatform } from '../platform/browser-platform.ts';
import { atEnd } from '../shared/at-end.ts';
import { listen, type SyncPresentation } from '../shared/events.ts';
import type { Place } from './page.ts';

const EVERY_MS = 30_000;

/** Reads again what others change, while the page is on the screen: every half minute, and when somebody comes back to it. */
export function keepFresh({ signal, active }: Pick<Place, 'signal' | 'active'>, refresh: () => unknown): void {
  const { page, timers } = browserPlatform();
  const look = () => {
    if (page.document.visibilityState === 'visible' && active()) refresh();
  };
  atEnd(signal, timers.every(EVERY_MS, look));
  listen(page, 'visibilitychange', look, { signal });
}

/** Reads again once the server has taken, or refused, what this device had still to send. */
export function readAfterUpload({ signal }: Pick<Place, 'signal'>, refresh: () => unknown): void {
  let waiting = globalThis.__ZARLEN_V6_LOCAL__?.pendingCount() ?? 0;
  const hear = ({ pending, held }: SyncPresentation) => {
    if (pending === null || held === null) return;
    // What was refused stays in the queue, and is held there.
    const before = waiting;
    waiting = pending - held;
    if (waiting < before) void refresh();
  };
  listen(browserPlatform().page, 'zarlen:sync-presented', hear, { signal });
}
