/*
 * Checks how a device comes to know which products it may sell while the server is out of reach.
 * The refresh asks the server about the products in the device's local book and stores the answer
 * there; the eligibility check then decides from that book. So each change on the server needs a
 * refresh before the check can see it.
 */
import { afterEach, expect, vi } from 'vitest';
import { LocalDatabase } from '../../packages/database/local-database.ts';
import { assertOfflineStockEligibility } from '../../public/services/offline/offline-stock-policy.ts';
import { refreshOfflineStockPolicy } from '../../public/services/offline/offline-stock-policy-refresh.ts';
import { openSqlite } from '../../server/sqlite.ts';
import { openSql } from '../database/book.ts';
import { test } from './harness.ts';
import { openShop } from './ledger/device.ts';

// The stubbed session and database are globals, and would otherwise stay in place for the next
// test.
afterEach(() => void vi.unstubAllGlobals());

test('a device learns from the server what it may sell without it', async ({ server }) => {
  const owner = await server.signUp();
  const { till, sale } = await openShop(owner);
  const { id: userId, tenant_id: tenantId } = await owner.get('/auth/me');
  const book = new LocalDatabase(openSql(), { tenantId, userId, deviceId: 'till', functionalCurrency: 'PKR' });
  book.migrate();
  // The product is copied by hand from the feed, with the server's id and version, so that both
  // sides mean the same row.
  const { payload: rice } = (await till.pull()).find(({ op_type }) => op_type === 'product:CREATE');
  const row = [rice.id, tenantId, rice.version];
  book.db.run(
    "INSERT INTO products (id, tenant_id, sku, name, currency, base_version) VALUES (?, ?, 'RICE', 'Rice', 'PKR', ?)",
    row,
  );
  // A product that hasn't reached the server yet.
  book.db.run("INSERT INTO products (id, tenant_id, sku, name, currency) VALUES ('new', ?, 'NEW', 'New', 'PKR')", [
    tenantId,
  ]);
  const context = { tenantId, userId, role: 'owner' };
  vi.stubGlobal('ZarlenTenantSession', { context: () => context, generation: () => 1 });
  vi.stubGlobal('ZarlenDB', { db: { getLocalDatabase: () => book, flush: async () => true } });
  const refresh = () => refreshOfflineStockPolicy(book, owner.get);
  const check = () => assertOfflineStockEligibility('offlineSale', sale('1'), book);

  // Before the first refresh the device knows nothing about the pharmacy module, and it refuses
  // the sale instead of assuming that the module is off.
  expect(() => check()).toThrow('Pharmacy capability selection');
  expect(await refresh()).toBe(0);
  expect(check()).toMatchObject({ enabled: false });

  await owner.post('/modules/enable', { modules: ['pharmacy'] });
  // The count covers both products in the local book, also the one the server has never seen.
  expect(await refresh()).toBe(2);
  expect(check()).toMatchObject({ enabled: true });

  const books = openSqlite(await server.bookOf(owner));
  books.run('INSERT INTO server_regulated_products VALUES (?)', [rice.id]);
  // Both books get the same version, so the refusal below comes from the registration and not from
  // a difference between the copies.
  for (const { run } of [books, book.db]) run('UPDATE products SET base_version = 9 WHERE id = ?', [rice.id]);
  books.close();
  await refresh();
  expect(() => check()).toThrow('Rice is registered pharmacy stock.');
});

test('at most a hundred products at once, each named once', async ({ server }) => {
  const owner = await server.signUp();
  const ask = (ids: string[]) => owner.get(`/offline-stock-policy?product_ids=${encodeURIComponent(ids.join(','))}`);
  const ids = Array.from({ length: 101 }, (_, at) => `p${at}`);
  // None of these ids exists in the books, yet each gets its answer. The 101 ids and the pair of
  // equal ones below are refused whole, not cut down.
  expect((await ask(ids.slice(1))).products).toHaveLength(100);
  for (const wrong of [ids, ['p1', 'p1']]) await expect(ask(wrong)).rejects.toMatchObject({ code: 'INVALID_FIELD' });
});
