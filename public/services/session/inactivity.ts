import type { Platform } from '../../platform/platform.ts';
import { isUploaderNotice, listen } from '../../shared/events.ts';
import { localKeys } from '../../shared/storage-keys.ts';

/** After so many minutes without anybody, a person is signed out, or the books are locked where there is a PIN. */
export const INACTIVE_MINUTES = 15;

const SIGNS_OF_LIFE = ['mousemove', 'keydown', 'click', 'scroll', 'touchstart'] as const;
/** A moving mouse tells it a hundred times a second. */
const NOTED_EVERY_MS = 1_000;
/** How much later other tabs may hear of an activity. */
const TOLD_EVERY_MS = 5_000;
/** What kept the person signed in may be over by then. */
const AGAIN_AFTER_MS = 60_000;

export interface InactivityOptions {
  isSignedIn(): boolean;
  /** Called when nobody has touched any tab for so long. False: not now, ask again. */
  expire(): Promise<boolean>;
  /** Somebody is back, in this tab. */
  onReturn?(): void;
}

/**
 * Watches for a person who has walked away. Every tab of the browser counts, and the clock decides, not the timer: a
 * device that slept is asked about as soon as it wakes.
 */
export function watchInactivity({ clock, page, storage, timers }: Platform, options: InactivityOptions): void {
  let lastActivity = clock.now();
  let lastTold = 0;
  let stopTimer: (() => void) | undefined;
  let isExpiring = false;

  /** A time that lies ahead was written before somebody set the clock back. */
  const toldByTabs = () => {
    const told = Number(storage.local.read(localKeys.lastActivity));
    return told <= clock.now() ? told : 0;
  };
  const left = () => INACTIVE_MINUTES * 60_000 - (clock.now() - Math.max(lastActivity, toldByTabs()));

  function note(): void {
    lastActivity = clock.now();
    if (Math.abs(lastActivity - lastTold) >= TOLD_EVERY_MS) {
      lastTold = lastActivity;
      storage.local.write(localKeys.lastActivity, String(lastActivity));
    }
    if (!stopTimer) void check();
  }

  async function check(): Promise<void> {
    stopTimer?.();
    stopTimer = undefined;
    if (isExpiring || !options.isSignedIn()) return;
    const rest = left();
    if (rest > 0) {
      stopTimer = timers.after(rest, () => void check());
      return;
    }
    isExpiring = true;
    const isOver = await options.expire().finally(() => {
      isExpiring = false;
    });
    if (!isOver) stopTimer = timers.after(AGAIN_AFTER_MS, () => void check());
  }

  function live(): void {
    const quiet = clock.now() - lastActivity;
    if (quiet >= 0 && quiet < NOTED_EVERY_MS) return;
    // The movement that wakes a device comes after its sleep, not in place of it.
    if (options.isSignedIn() && !isExpiring && left() <= 0) {
      void check();
      return;
    }
    note();
    options.onReturn?.();
  }

  for (const sign of SIGNS_OF_LIFE) page.window.addEventListener(sign, live, { capture: true, passive: true });
  for (const event of ['visibilitychange', 'focus', 'pageshow'] as const) listen(page, event, () => void check());
  listen(page, 'zarlen:tenant-active', note);
  // Whoever waits for a payment to be posted is still there.
  listen(page, 'zarlen:server-write', (_, event) => {
    if (!isUploaderNotice(event)) note();
  });
  void check();
}
