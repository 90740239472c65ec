import type { OfflineSalesContext } from '../../../packages/accounting-core/offline-sales-context.ts';
import type { LocalBook } from '../../../packages/database/open-book.ts';
import type { Platform } from '../../platform/platform.ts';
import { listen, send } from '../../shared/events.ts';
import type { OfflineSales } from '../../shared/offline-sales.ts';
import { messageOf } from '../../shared/reason-of.ts';
import { ensureV6OfflineAuthority } from './offline-authority-registration.ts';
import type { DurableDocuments } from './offline-durable.ts';
import {
  authorizeLocalSaleReferences,
  authorizeOfflineSaleView,
  localSaleReferenceReader,
} from './offline-sales-access.ts';
import { isBookLocked, offlineSalesBook } from './offline-sales-book.ts';
import {
  cacheOfflineAccountMetadata,
  cacheOfflineProductMetadata,
  cacheOfflineSalesContext,
  cacheOfflineServiceMetadata,
  offlineSalesContext,
  type SalesConfiguration,
} from './offline-sales-caches.ts';
import { checkOfflineSalePeriod } from './offline-sales-checks.ts';
import { isOfflineStockRefusal, needsServer } from './offline-stock-policy.ts';
import type { OfflineStockDraft, OfflineStockDrafts } from './offline-stock-policy-drafts.ts';
import { refreshOfflineStockPolicy } from './offline-stock-policy-refresh.ts';

/** Selling without the server, as the HTTP client, New Sale and the shell have it. */
export interface OfflineSalesDesk extends OfflineSales {
  /** Notes in the book how the server taxes and which days are open. It doesn't store the book. */
  cacheContext(configuration: SalesConfiguration, book?: LocalBook): OfflineSalesContext;
  cacheAccounts(accounts: unknown, book?: LocalBook): void;
  cacheServices(services: unknown, book?: LocalBook): void;
  context(book?: LocalBook): OfflineSalesContext;
  /** Fails for a day on which nothing may be sold. */
  checkPeriod(day: string, book?: LocalBook): void;
  /** Ends when New Sale may open without the server. */
  authorizeView(): Promise<void>;
  /** Whether one of these products is sold by the server alone. */
  needsServer(products: readonly string[]): boolean;
  /** Sales and purchases that were kept instead of posted. */
  stockDrafts(): OfflineStockDraft[];
  discardStockDraft(id: string): Promise<void>;
  /** The book that sells now. */
  readonly readyLocal: LocalBook | undefined;
  /** Why the products could not be classified after the last sync. */
  readonly stockPolicyError: string | undefined;
  /** Why the accounts and services could not be copied last time; written by who copies them. */
  catalogueError: string | undefined;
}

declare global {
  var __ZarlenOfflineSales: OfflineSalesDesk | undefined;
}

/** `readyLocal` gives the book that was registered last. */
export function createOfflineSales(
  { clock, network, page }: Pick<Platform, 'clock' | 'network' | 'page'>,
  drafts: OfflineStockDrafts,
  documents: DurableDocuments,
  readyLocal: () => LocalBook | undefined,
): OfflineSalesDesk {
  let stockPolicyError: string | undefined;
  let catalogueError: string | undefined;

  async function refreshStockPolicy(): Promise<number> {
    const uploader = globalThis.ZarlenUploader;
    if (!uploader) throw new Error('Sign in before refreshing product checks.');
    return refreshOfflineStockPolicy(offlineSalesBook(), (path) => uploader.get(path));
  }

  /** Products may have become medicines since, and without a class of today nothing can be sold offline. */
  async function classifyAgain(): Promise<void> {
    const canAsk = network.online() && globalThis.ZarlenUploader?.isAuthenticated();
    if (!canAsk || !globalThis.__ZARLEN_V6_LOCAL__ || isBookLocked()) return;
    try {
      await refreshStockPolicy();
      stockPolicyError = undefined;
    } catch (error) {
      stockPolicyError = messageOf(error);
    }
  }
  for (const event of ['zarlen:sync:complete', 'zarlen:offline-sales-ready'] as const)
    listen(page, event, classifyAgain);

  return {
    ensureV6OfflineAuthority,
    authorizeView: authorizeOfflineSaleView,
    authorizeLocalSaleReferences,
    localSaleReferenceReader,
    ...documents,
    async createDurableOfflinePurchase(path, given) {
      const { tenantId } = offlineSalesBook().identity;
      const answer = await documents.createDurableOfflinePurchase(path, given);
      send(page, 'zarlen:offline-purchase-saved', { id: answer.id, tenantId });
      return answer;
    },

    isOfflineStockRefusal,
    async retainOfflineStockDraft(path, body, error) {
      await drafts.retainOfflineStockDraft(globalThis.__ZARLEN_V6_LOCAL__, path, body, error);
    },
    stockDrafts: () => drafts.offlineStockDrafts(offlineSalesBook()),
    discardStockDraft: (id) => drafts.discardStockDraft(offlineSalesBook(), id),
    refreshStockPolicy,
    needsServer: (products) => needsServer(products, globalThis.__ZARLEN_V6_LOCAL__),

    cacheContext: (configuration, book) => cacheOfflineSalesContext(configuration, clock.iso(), book),
    cacheProducts: cacheOfflineProductMetadata,
    cacheAccounts: cacheOfflineAccountMetadata,
    cacheServices: cacheOfflineServiceMetadata,
    context: offlineSalesContext,
    checkPeriod: checkOfflineSalePeriod,

    get readyLocal() {
      return readyLocal();
    },
    get stockPolicyError() {
      return stockPolicyError;
    },
    // A pair, because the object is frozen.
    get catalogueError() {
      return catalogueError;
    },
    set catalogueError(reason) {
      catalogueError = reason;
    },
  };
}
