import type { Platform } from '../../platform/platform.ts';
import { ApiError } from '../../shared/api-error.ts';
import { send } from '../../shared/events.ts';
import { isHostedAccess } from '../../shared/offline-access.ts';
import type { OfflineSales } from '../../shared/offline-sales.ts';
import { messageOf } from '../../shared/reason-of.ts';
import { onRelease } from '../../shared/release-events.ts';
import { type Call, routeOf } from './call.ts';

/** Keeps the device book ready to sell without a connection, from what the server answers on the way. */
export type LearnForOfflineSales = (call: Call, answer: unknown) => Promise<void>;

type Cache = Extract<keyof OfflineSales, `cache${string}`>;

const CATALOGUES: Readonly<Record<string, Cache>> = {
  '/products': 'cacheProducts',
  '/accounts': 'cacheAccounts',
  '/services': 'cacheServices',
};

export function createOfflineCatalogue({ page }: Pick<Platform, 'page'>): LearnForOfflineSales {
  const told = new Set<string>();
  onRelease(page, 'identity', () => told.clear());

  /**
   * The server has answered, and the person gets that answer whatever happens here. Only a download for offline use
   * fails, because that is all it was for.
   */
  function tell(error: unknown): void {
    if (globalThis.ZarlenOfflineCopies?.downloading()) throw error;
    const message = messageOf(error);
    console.warn('[api] Selling without a connection is not ready:', message);
    if (told.has(message)) return;
    told.add(message);
    send(page, 'zarlen:server-warnings', [{ code: 'OFFLINE_SALES_NOT_READY', message }]);
  }

  return async (call, answer) => {
    const step = stepFor(call, answer);
    if (!step) return;
    try {
      await step();
    } catch (error) {
      call.verify();
      tell(error);
    }
    call.verify();
  };
}

function stepFor({ path, method }: Call, answer: unknown): (() => Promise<unknown>) | undefined {
  const book = globalThis.__ZarlenOfflineSales;
  if (!book || !globalThis.__ZARLEN_V6_LOCAL__ || isHostedAccess()) return undefined;
  const route = routeOf(path);
  if (method === 'POST' && /^\/modules(?:\/|$)/.test(route)) return () => book.refreshStockPolicy();

  const cache = method === 'GET' ? CATALOGUES[route] : undefined;
  // A filtered list of services would take the others out of the catalogue, and some ask only for a few fields.
  const isPart = /[?&]fields=/.test(path) || (route === '/services' && path.includes('?'));
  if (!cache || isPart || !Array.isArray(answer)) return undefined;
  return async () => {
    book[cache](answer);
    if ((await globalThis.ZarlenDB?.db?.flush()) === true) return;
    throw new ApiError(
      'The synchronized catalogue could not be saved for offline use. Free storage and retry synchronization.',
      { code: 'OFFLINE_SAVE_UNCONFIRMED' },
    );
  };
}
