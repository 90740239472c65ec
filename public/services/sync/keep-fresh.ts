import { isOffline } from '../../core/state.ts';
import { browserPlatform } from '../../platform/browser-platform.ts';
import { atEnd } from '../../shared/at-end.ts';
import { listen } from '../../shared/events.ts';
import { hearsChanges } from './change-stream.ts';

const EVERY_MS = 30_000;
/** One piece of work often brings several news. */
const SETTLES_MS = 1_000;

interface Shown {
  /** Aborts when it has gone for good. */
  readonly signal: AbortSignal;
  active(): boolean;
}

/**
 * Reads again what others change, while it is on the screen: when somebody comes back to it, and as soon as the server has told of
 * a change, but then not before `restMs` are over. Without its line, and after a `refresh` that gave `false`, it looks every half
 * minute.
 */
export function keepFresh({ signal, active }: Shown, refresh: () => unknown, restMs = EVERY_MS): void {
  const { clock, page, timers } = browserPlatform();
  // What happened while it was read may have been told before anybody listened here.
  let isDue = true;
  let isComing = false;
  let heardAt = Number.NEGATIVE_INFINITY;
  const look = async () => {
    if (page.document.visibilityState !== 'visible' || !active() || isOffline()) return;
    isDue = !hearsChanges();
    if ((await refresh()) === false) isDue = true;
  };
  const hear = () => {
    isDue = true;
    if (isComing) return;
    isComing = true;
    timers.after(Math.max(SETTLES_MS, heardAt + restMs - clock.elapsed()), () => {
      isComing = false;
      heardAt = clock.elapsed();
      if (isDue) void look();
    });
  };
  atEnd(
    signal,
    timers.every(EVERY_MS, () => (isDue || !hearsChanges()) && look()),
  );
  for (const news of ['zarlen:remote-change', 'zarlen:work-changed'] as const) listen(page, news, hear, { signal });
  listen(page, 'visibilitychange', look, { signal });
}
