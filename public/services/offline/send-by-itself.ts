import type { Platform } from '../../platform/platform.ts';
import { listen } from '../../shared/events.ts';

const AFTER_RECONNECTION_MS = 1_500;
const FIRST_CHECK_MS = 5_000;
const CHECK_EVERY_MS = 30_000;

/** Calls `send` whenever the server can be asked: soon after the connection has returned, and every now and then. */
export function sendByItself({ network, page, timers }: Platform, send: () => Promise<unknown>): void {
  function check(): void {
    const isAway = !network.online() || globalThis.ZarlenOpeningBooks?.isOnline() === false;
    if (!isAway && globalThis.ZarlenUploader?.isAuthenticated() === true) void send().catch(() => {});
  }

  listen(page, 'online', () => timers.after(AFTER_RECONNECTION_MS, check));
  // An application that was opened with a connection hears of none.
  timers.after(FIRST_CHECK_MS, () => {
    check();
    timers.every(CHECK_EVERY_MS, check);
  });
}
