import { messageOf } from '../../shared/reason-of.ts';
import type { PersistenceAnswer, StorageEstimate } from '../../shared/vault.ts';

/** What some browsers offer besides their stores. */
export type BrowserStorage = Partial<Pick<StorageManager, 'estimate' | 'persist' | 'persisted'>>;

const APP_FILES = 'This phone keeps your books.';
export const NO_PROMISE = 'This browser may delete your books when it runs out of space. Save a backup now and then.';
const NOT_GRANTED =
  'Not granted — this browser only grants it to installed sites. Add Zarlen to your home screen (browser menu → Add to Home screen) and ask again, or use the Android app, which stores the books in app-private files that are never reclaimed. Until then the books are still saved; export a backup regularly.';

/** Only there a site can be added to it, and browsers then keep what it stores. */
export const hasHomeScreen = (): boolean => globalThis.matchMedia?.('(pointer: coarse)').matches ?? false;

/** The space that is in use; never fails. */
export async function estimateStorage(browser: BrowserStorage): Promise<StorageEstimate> {
  try {
    const { usage = 0, quota = 0 } = (await browser.estimate?.()) ?? {};
    const percent = quota === 0 ? 0 : Math.round((usage / quota) * 1_000) / 10;
    return { supported: browser.estimate !== undefined, usage, quota, percent };
  } catch {
    return { supported: false, usage: 0, quota: 0, percent: 0 };
  }
}

/** Asks the browser never to evict what is stored here; never fails. `isInFiles`: a phone's own files have the books. */
export async function requestPersistence(browser: BrowserStorage, isInFiles: boolean): Promise<PersistenceAnswer> {
  const answer = (persisted: boolean, reason: string) => ({ supported: true, persisted, reason });
  if (!browser.persist) {
    return { supported: false, persisted: false, reason: isInFiles ? APP_FILES : NO_PROMISE };
  }
  try {
    if (await browser.persisted?.()) return answer(true, 'Already granted.');
    if (await browser.persist()) return answer(true, 'This device keeps your books.');
    return answer(false, hasHomeScreen() ? NOT_GRANTED : NO_PROMISE);
  } catch (error) {
    return answer(false, `Could not ask for durable storage: ${messageOf(error)}`);
  }
}
