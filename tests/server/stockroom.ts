/*
 * Builds a throwaway book for stock tests by calling the ledger functions directly. The business
 * comes first, then its costing method, then the product and the second place, so nothing is
 * entered under another method. The returned `call` carries the book and a fixed clock for further
 * ledger calls.
 */
import { randomUUID } from 'node:crypto';
import { mkdtemp, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { onTestFinished } from 'vitest';
import { readFamilies } from '../../server/families.ts';
import { createMaster } from '../../server/ledger/masters.ts';
import { createProduct } from '../../server/ledger/products.ts';
import { mainPlace } from '../../server/ledger/stock/stock.ts';
import { migrationsOf } from '../../server/start.ts';
import { createBusinesses } from '../../server/store/businesses.ts';
import type { Method } from './storekeeper.ts';

const MIGRATIONS = migrationsOf(await readFamilies());

export const TODAY = '2026-03-10';

export type Stockroom = Awaited<ReturnType<typeof openStockroom>>;

/** A shop with one product and two places, without a server around it. */
export async function openStockroom(method: Method) {
  const folder = await mkdtemp(join(tmpdir(), 'zarlen-'));
  const businesses = createBusinesses(folder, MIGRATIONS);
  // Registered as soon as the store is open, so that a later step that fails still cleans up. The
  // store is closed before its folder is removed.
  onTestFinished(async () => {
    businesses.close();
    await rm(folder, { recursive: true });
  });
  const profile = { name: 'Shop', currency: 'PKR', timezone: 'Asia/Karachi', countryCode: null };
  const tenant = businesses.createBusiness(randomUUID(), { ...profile, subdivision: null, registrationStatus: null });
  const { book } = tenant;
  book.run('UPDATE server_ledger SET costing_method = ?', [method]);
  // 07:00 UTC is 12:00 in Karachi, so the instant and `today` name the same day.
  const call = { book, tenant, now: new Date(`${TODAY}T07:00:00Z`), today: TODAY };
  const [rice, branch] = [randomUUID(), randomUUID()];
  createProduct(call, rice, { name: 'Rice', selling_price_minor: 2000 });
  createMaster(call, 'warehouse', branch, { code: 'B', name: 'Branch' });
  return { call, rice, main: mainPlace(call), branch };
}
