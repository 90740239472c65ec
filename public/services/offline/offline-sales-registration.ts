import type { LocalBook } from '../../../packages/database/open-book.ts';
import { canonicalReads } from '../../local/canonical-reads.ts';
import type { Platform } from '../../platform/platform.ts';
import { send } from '../../shared/events.ts';
import { publish } from '../../shared/publish.ts';
import {
  attachV6OfflineAuthority,
  isV6PackageLocalDatabase,
  resolveV6LocalDatabase,
  resolveV6Ops,
} from './offline-authority-registration.ts';
import { createDurableDocuments } from './offline-durable.ts';
import { createDurableWriteThrough } from './offline-durable-write-through.ts';
import { createOfflineSales } from './offline-sales.ts';
import { installOfflineStockDraftUI } from './offline-stock-drafts.ts';
import { createOfflineStockDrafts } from './offline-stock-policy-drafts.ts';

declare global {
  /** Gives a book its writers and readers; the open one unless another is named. False when it can't have them. */
  var zarlenRegisterV6Offline: ((book?: unknown) => Promise<boolean>) | undefined;
}

/**
 * Joins the open device book to the engine: from then on the page can post into it and read figures from it. Whoever
 * opens a book calls one of the two registrations; calling again changes nothing.
 */
export function installOfflineSales(platform: Platform): void {
  const drafts = createOfflineStockDrafts(platform);
  const documents = createDurableDocuments(platform, drafts);
  let readyLocal: LocalBook | undefined;
  const sales = createOfflineSales(platform, drafts, documents, () => readyLocal);

  function registerV6OfflineFromLocal(book: unknown = resolveV6LocalDatabase()): boolean {
    const engine = resolveV6Ops();
    if (!engine || !isV6PackageLocalDatabase(book)) return false;
    globalThis.__ZARLEN_V6_OPS__ = engine;
    globalThis.__ZARLEN_V6_LOCAL__ = book;
    attachV6OfflineAuthority(() => globalThis.__ZARLEN_V6_LOCAL__, engine);
    globalThis.__ZarlenCanonicalRead = canonicalReads(engine, resolveV6LocalDatabase);
    if (readyLocal === book) return true;
    readyLocal = book;
    installOfflineStockDraftUI(platform, sales);
    send(platform.page, 'zarlen:offline-sales-ready');
    return true;
  }

  publish('__ZarlenWriteThrough', createDurableWriteThrough(platform, drafts, documents));
  publish('__ZarlenOfflineSales', sales);
  // Screens find it from the start; it has no figures before a book is registered.
  globalThis.__ZarlenCanonicalRead = canonicalReads(null, resolveV6LocalDatabase);
  globalThis.zarlenRegisterV6Offline = async (book) => registerV6OfflineFromLocal(book);
  globalThis.__registerZarlenV6Offline = () => void registerV6OfflineFromLocal();
}
