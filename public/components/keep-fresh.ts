import { browserPlatform } from '../platform/browser-platform.ts';
import { atEnd } from '../shared/at-end.ts';
import { listen } from '../shared/events.ts';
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
