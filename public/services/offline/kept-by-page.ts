import { keeping } from './offline-records.ts';

/** How much of what waits for the server would be lost with this page. */
export const keptByPage = (): number =>
  (globalThis.ZarlenOfflineCommands?.keptByPage() ?? 0) + (globalThis.ZarlenRestaurantOrders?.keptByPage() ?? 0);

/** What is said of something that waits here now: a browser without a PIN writes nothing down. */
export const savedHere = (onDevice: string): string =>
  keeping() === 'memory' ? 'Kept only by this page: leave it open until it is uploaded.' : onDevice;
