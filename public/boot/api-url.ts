/** Keeps server addresses working when the unit that normally builds them did not load. */
import type { localKeys } from '../shared/storage-keys.ts';

declare global {
  /** What went wrong while the page started. */
  var __BOOT_ERRORS__: string[] | undefined;
  /** Puts the book server's address in front of a path. Absolute addresses stay as they are. */
  var __zarlenApiUrl: ((path: string) => string) | undefined;
}

const ERRORS_KEY: typeof localKeys.bootErrors = 'boot_errors';

const errors: string[] = [];
globalThis.__BOOT_ERRORS__ = errors;

function recordError(message: string): void {
  console.error('[boot-error]', message);
  errors.push(message);
  try {
    localStorage.setItem(ERRORS_KEY, JSON.stringify(errors));
  } catch {
    // The list on the page is enough where nothing may be stored.
  }
}

function addressesFromPage(): (path: string) => string {
  const setting = document.querySelector<HTMLMetaElement>('meta[name="zarlen-api-base-url"]');
  const base = (setting?.content || '/').replace(/\/$/, '');
  console.log('[boot] API base URL:', base);
  return (path) => (/^https?:\/\//i.test(path) ? path : `${base}${path.startsWith('/') ? '' : '/'}${path}`);
}

if (typeof globalThis.__zarlenApiUrl === 'function') {
  const base: unknown = Reflect.get(globalThis, '__ZARLEN_API_BASE_URL__');
  console.log('[boot] API routing already installed:', base || 'same-origin');
} else {
  try {
    globalThis.__zarlenApiUrl = addressesFromPage();
  } catch (error) {
    recordError(`Failed to setup API URL: ${error instanceof Error ? error.message : error}`);
    globalThis.__zarlenApiUrl = (path) => path;
  }
}
