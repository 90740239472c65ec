import type { OfflineSales } from '../../shared/offline-sales.ts';
import { getV6OfflineCreate, offlineIdentityBlockedError } from '../document-identity.ts';
import { isObject, routeOf } from './call.ts';
import { createStored } from './device-save.ts';

/** The one road on which screens create financial documents without the server. */
export interface DeviceDocuments {
  /** The device book can take documents now. */
  available(): boolean;
  /** Ends when the document is stored on this device. */
  create(path: string, body: unknown, verify: () => void): Promise<unknown>;
  /** The answer is that of a sale or a purchase that this device has made. */
  isSaleResult(answer: unknown): boolean;
}

type DurableCreate = Extract<keyof OfflineSales, `createDurable${string}`>;

/** These are stored together with the request, so that a repeat finds its document. */
const DURABLE: Readonly<Record<string, DurableCreate>> = {
  '/sales': 'createDurableOfflineSale',
  '/pos/checkout': 'createDurableOfflineSale',
  '/purchases': 'createDurableOfflinePurchase',
};

export function createDeviceDocuments(): DeviceDocuments {
  const made = new WeakSet<object>();

  function available(): boolean {
    globalThis.__ZarlenOfflineSales?.ensureV6OfflineAuthority();
    return getV6OfflineCreate() !== undefined;
  }

  async function createDurable(durable: DurableCreate, path: string, body: unknown, verify: () => void) {
    const book = globalThis.__ZarlenOfflineSales;
    if (!book) throw offlineIdentityBlockedError();
    await book.authorizeLocalSaleReferences();
    verify();
    const answer = await book[durable](path, body);
    made.add(answer);
    return answer;
  }

  async function createPlain(path: string, body: unknown) {
    const create = getV6OfflineCreate();
    if (!create) throw offlineIdentityBlockedError();
    return createStored(create, path, body);
  }

  return {
    available,
    async create(path, body, verify) {
      if (!available()) throw offlineIdentityBlockedError();
      const durable = DURABLE[routeOf(path).replace(/\/$/, '')];
      try {
        const answer = await (durable ? createDurable(durable, path, body, verify) : createPlain(path, body));
        verify();
        return answer;
      } catch (error) {
        verify();
        if (durable === 'createDurableOfflineSale' && isObject(error))
          Object.assign(error, { offlineSaleAttempt: true });
        await keepRefusedStock(path, body, error);
        throw error;
      }
    },
    isSaleResult: (answer) => isObject(answer) && made.has(answer),
  };
}

/** Goods that the law ties to a connection are kept as a draft, unless the writer has done that. */
async function keepRefusedStock(path: string, body: unknown, error: unknown): Promise<void> {
  const book = globalThis.__ZarlenOfflineSales;
  const isKept = isObject(error) && 'draftSaved' in error && error.draftSaved;
  if (book?.isOfflineStockRefusal(error) && !isKept) await book.retainOfflineStockDraft(path, body, error);
}
