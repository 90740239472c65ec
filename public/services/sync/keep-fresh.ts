import { browserPlatform } from '../../platform/browser-platform.ts';
import { atEnd } from '../../shared/at-end.ts';
import { listen } from '../../shared/events.ts';
import { hearsChanges } from './change-stream.ts';

const EVERY_MS = 30_000;

interface Shown {
  /** Aborts when it has gone for good. */
  readonly signal: AbortSignal;
  active(): boolean;
}

/**
 * Reads again what others change, while it is on the screen: when somebody comes back to it, and within half a minute after the
 * server has told of a change. Without its line, and after a `refresh` that gave `false`, it looks every half minute.
 */
export function keepFresh({ signal, active }: Shown, refresh: () => unknown): void {
  const { page, timers } = browserPlatform();
  // What happened while it was read may have been told before anybody listened here.
  let isDue = true;
  const look = async () => {
    if (page.document.visibilityState !== 'visible' || !active()) return;
    isDue = !hearsChanges();
    if ((await refresh()) === false) isDue = true;
  };
  atEnd(
    signal,
    timers.every(EVERY_MS, () => (isDue || !hearsChanges()) && look()),
  );
  const hear = () => {
    isDue = true;
  };
  listen(page, 'zarlen:remote-change', hear, { signal });
  listen(page, 'visibilitychange', look, { signal });
}
