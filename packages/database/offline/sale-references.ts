import {
  type OfflineSalesContext,
  offlineSalesKeys,
  type ServiceCatalogue,
  type ServiceRow,
} from '../../accounting-core/offline-sales-context.ts';
import type { Book } from './posting.ts';

/** What a sale is checked against beside the book's own tables. The server hands in its own. */
export interface SaleReferences {
  /** The reviewed tax rules and the business's tax locations. */
  taxContext(): Pick<OfflineSalesContext, 'tenantId' | 'rates' | 'location'> | null;
  service(id: string): ServiceRow | undefined;
}

/** What the device copied while it was online. */
export function cachedReferences(book: Book): SaleReferences {
  const { tenantId } = book.identity;
  const read = (key: string) => {
    const row = book.raw().get('SELECT value FROM settings WHERE key = ?', [key]);
    return row ? JSON.parse(String(row.value)) : null;
  };
  return {
    taxContext: () => read(offlineSalesKeys.context(tenantId)),
    service(id) {
      const catalogue: Partial<ServiceCatalogue> | null = read(offlineSalesKeys.services(tenantId));
      return catalogue?.rows?.find((row) => row.id === id);
    },
  };
}
