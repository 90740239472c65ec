/**
 * What the device book does for the pages while the server can't be reached: it answers the reads of the sales screens
 * and takes documents. There once the book's engine is registered. Each refuses with a sentence for the person.
 */
export interface OfflineSales {
  /** Registers the device book's way to create documents, if a book is open that can take them. */
  ensureV6OfflineAuthority(): boolean;
  /** Ends when the book may answer for the server: it is complete, saved and open to this person. */
  authorizeLocalSaleReferences(): Promise<void>;
  /** Gives a reader of the paths that `isOfflineSalesReadPath` names. */
  localSaleReferenceReader(): (path: string) => Promise<unknown>;
  /** The document is stored on this device when these end. */
  createDurableOfflineSale(path: string, body: unknown): Promise<object>;
  createDurableOfflinePurchase(path: string, body: unknown): Promise<object>;
  /** The refusal concerns stock that needs a connection by law. */
  isOfflineStockRefusal(error: unknown): boolean;
  /** Keeps what was refused as a draft and says so in the error. */
  retainOfflineStockDraft(path: string, body: unknown, error: unknown): Promise<void>;

  /** Note in the book what it needs to sell these without a connection. They don't store the book. */
  cacheProducts(products: readonly unknown[]): void;
  cacheAccounts(accounts: readonly unknown[]): void;
  cacheServices(services: readonly unknown[]): void;
  /** Reads again from the server which stock needs a connection; gives the number of products. */
  refreshStockPolicy(): Promise<number>;
}

const READ_PATH =
  /^(?:\/api)?\/(?:products|customers|suppliers|parties|accounts|locations|settings|tax|services)(?![^/?])/;

/** True for the reads that the sales screens make, which the device book can answer. */
export const isOfflineSalesReadPath = (path: string): boolean => READ_PATH.test(path);
