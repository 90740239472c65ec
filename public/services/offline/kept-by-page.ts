import { keeping, recordsOwner } from './offline-records.ts';

/** How much of what waits for the server would be lost with this page. */
export const keptByPage = (owner?: string): number =>
  (globalThis.ZarlenOfflineCommands?.keptByPage(owner) ?? 0) +
  (globalThis.ZarlenRestaurantOrders?.keptByPage(owner) ?? 0);

/** How much of the signed-in person's work would go with the page. Nobody stays signed in for what others have left here. */
export const ownKeptByPage = (): number => keptByPage(recordsOwner() ?? undefined);

/** What is said of something that waits here now: a browser without a PIN writes nothing down. */
export const savedHere = (onDevice: string): string =>
  keeping() === 'memory' ? 'Kept only by this page: leave it open until it is uploaded.' : onDevice;
