import type { Platform } from '../../../platform/platform.ts';
import { localKeys } from '../../../shared/storage-keys.ts';

const REST_MS = 200;

/** Finds the menu after a reload where the person had scrolled it. */
export function keepScroll({ storage: { local }, timers }: Platform, side: HTMLElement): void {
  const kept = Number(local.read(localKeys.menuScroll)) || 0;
  if (kept > 0) {
    // Until somebody has signed in the menu is out of sight, and what is out of sight can't be scrolled.
    new ResizeObserver((_, watcher) => {
      if (side.clientHeight === 0) return;
      watcher.disconnect();
      side.scrollTop = kept;
    }).observe(side);
  }
  let stop = () => {};
  const save = () => local.write(localKeys.menuScroll, String(Math.round(side.scrollTop)));
  side.addEventListener(
    'scroll',
    () => {
      stop();
      stop = timers.after(REST_MS, save);
    },
    { passive: true },
  );
}
