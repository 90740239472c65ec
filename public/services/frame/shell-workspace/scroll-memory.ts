import type { Platform } from '../../../platform/platform.ts';
import { localKeys } from '../../../shared/storage-keys.ts';

const REST_MS = 200;

/** Finds the menu after a reload where the person had scrolled it. */
export function keepScroll({ storage: { local }, timers }: Platform, side: HTMLElement): void {
  const kept = Number(local.read(localKeys.menuScroll)) || 0;
  const groups = side.querySelector('.workspace-nav-list');
  if (kept > 0 && groups) {
    // Until somebody has signed in the menu is out of sight, and what is out of sight can't be scrolled.
    new ResizeObserver(([size], watcher) => {
      if (!size?.contentRect.height) return;
      watcher.disconnect();
      side.scrollTop = kept;
    }).observe(groups);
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
