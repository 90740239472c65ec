/*
 * Sets up the signed-in page that the offline tests share: a till's book, a flush that succeeds,
 * and the globals through which the services find them. The caller must remove the stubbed globals
 * after each test.
 */
import { vi } from 'vitest';
import type { LocalDatabase } from '../../../packages/database/local-database.ts';
import { cacheOfflineStockPolicy, type StockClass } from '../../../public/services/offline/offline-stock-policy.ts';
import type { TenantIdentity } from '../../../public/shared/tenant-identity.ts';
import { identity } from '../../database/book.ts';
import { openTill } from '../../database/posting/till.ts';
import { moneyIn } from '../../shared/money/fixture.ts';

/** A page on which the owner of the till's shop is signed in, with the till's book open and stored. */
export function openCounter(currency = 'PKR') {
  const book = openTill(currency);
  const flush = vi.fn(async () => true);
  const { tenantId, userId } = book.identity;
  vi.stubGlobal('Money', moneyIn(currency));
  vi.stubGlobal('__ZARLEN_V6_LOCAL__', book);
  vi.stubGlobal('ZarlenDB', { db: { getLocalDatabase: () => book, flush } });
  const signIn = (changes: Partial<TenantIdentity> = {}) => {
    // The changes come last, so a test can replace just the role or the user.
    const context = { tenantId, userId, role: 'owner', currency, ...changes };
    vi.stubGlobal('ZarlenTenantSession', { context: () => context, generation: () => 1 });
  };
  signIn();
  // With the capability off, rice sells like ordinary goods until a test caches another policy.
  cacheOfflineStockPolicy(stockPolicy({ enabled: false }), book);
  return { book, flush, signIn };
}

/** The server's answer on which products need a connection. */
export const stockPolicy = ({ enabled = true, revision = '1' }, products: StockClass[] = []) => ({
  version: 1,
  tenant_id: identity.tenantId,
  user_id: identity.userId,
  source: 'canonical_pharmacy_registry',
  capability: { module_id: 'pharmacy', enabled, revision },
  products,
});

/**
 * A table name cannot be a bound parameter and goes into the SQL as it is, so pass only fixed
 * names.
 */
export const countOf = ({ db }: Pick<LocalDatabase, 'db'>, table: string) =>
  Number(db.get(`SELECT COUNT(*) AS n FROM ${table}`)?.n);
