import {
  type OfflineSalesContext,
  offlineSalesKeys,
  type ServiceCatalogue,
  type ServiceRow,
} from '../../accounting-core/offline-sales-context.ts';
import type { Book } from './posting.ts';

/** Tax rules and services against which a sale is checked. The server hands in its own. */
export interface SaleReferences {
  /** The reviewed tax rules and the business's tax locations. */
  taxContext(): Pick<OfflineSalesContext, 'tenantId' | 'rates' | 'location'> | null;
  service(id: string): ServiceRow | undefined;
  /** What was agreed on may cost nothing, such as a repair under warranty. At a till, it is a price that is missing. */
  readonly mayBeFree?: boolean;
}

/** The references that the device copied while it was online. */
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
