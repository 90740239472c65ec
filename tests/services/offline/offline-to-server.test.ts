/*
 * Runs a day's work at a till whose server cannot be counted on, then uploads it and compares
 * trial balances. Records and documents go into the local book and its outbox. Each document first
 * meets a failed save, then a held upload, and is sent again by the screen. The upload itself
 * loses its answer once and is repeated, so any document posted twice would show in the number
 * uploaded or in the balances.
 */
import { afterEach, expect, test, vi } from 'vitest';
import { offlineEngine } from '../../../packages/database/engine.ts';
import { offlineUpsertParty, offlineUpsertProduct } from '../../../packages/database/posting/master-records.ts';
import { localTrialBalance } from '../../../packages/database/reads/balances.ts';
import type { SyncOperation } from '../../../packages/sync/wire.ts';
import { uploadBatch } from '../../../public/local/outbox-upload.ts';
import { createLocalRouter } from '../../../public/services/offline/local-router.ts';
import { attachV6OfflineAuthority } from '../../../public/services/offline/offline-authority-registration.ts';
import { cacheOfflineStockPolicy } from '../../../public/services/offline/offline-stock-policy.ts';
import { idOf } from '../../database/book.ts';
import { moneyIn } from '../../shared/money/fixture.ts';
import { openBusiness } from '../../sync/appliers/devices.ts';
import { stockPolicy } from './offline-counter.ts';

afterEach(() => void vi.unstubAllGlobals());

const DAY = '2026-03-10';

test('what was posted without the server gets there once, also when a save fails and an answer is lost', async () => {
  const { owner, device, read } = await openBusiness();
  const till = device('till');
  await till.pull();
  const { tenantId, userId } = till.identity;
  const context = { tenantId, userId, role: 'owner', currency: 'PKR' };
  vi.stubGlobal('ZarlenTenantSession', { context: () => context, generation: () => 1 });
  vi.stubGlobal('Money', moneyIn('PKR'));
  // The fixture's tenant and user are replaced by the till's own, since a policy for another
  // person is refused. With the capability off, rice can be sold without a classification.
  cacheOfflineStockPolicy({ ...stockPolicy({ enabled: false }), tenant_id: tenantId, user_id: userId }, till);

  const [buyer, mill, rice, sale] = ['buyer', 'mill', 'rice', 'sale'].map((name) => idOf(name));
  offlineUpsertParty(till, { id: buyer, partyType: 'customer', name: 'Ayesha Traders' });
  offlineUpsertParty(till, { id: mill, partyType: 'supplier', name: 'Ravi Mills' });
  offlineUpsertProduct(till, { id: String(rice), sku: 'RICE', name: 'Rice', sellingPriceMinor: 15_000 });
  // Saves succeed unless a single failure is queued, and each queued failure is used up by the
  // next flush.
  const flush = vi.fn(async () => true);
  vi.stubGlobal('ZarlenDB', { db: { flush, getLocalDatabase: () => till }, healthCheck: () => ({ ok: true }) });
  vi.stubGlobal('__ZARLEN_V6_LOCAL__', till);
  vi.stubGlobal('__registerZarlenV6Offline', () => attachV6OfflineAuthority(() => till, offlineEngine));
  const router = createLocalRouter();
  const push = (operations: SyncOperation[]) =>
    owner.post('/sync/push', { device_id: 'till', data_epoch: 0, operations });
  /** As a screen does that was told to try again. */
  async function create(path: string, body: object) {
    const save = () => router.dispatch('POST', `/api${path}`, body, {});
    flush.mockResolvedValueOnce(false);
    expect(await save()).toMatchObject({ status: 503, json: { code: 'OFFLINE_SAVE_UNCONFIRMED' } });
    // The first failure is spent by now, so another is queued for the upload. It must hold back:
    // sending what the device may still lose would leave the server ahead of the book.
    flush.mockResolvedValueOnce(false);
    expect(await uploadBatch(till, push)).toMatchObject({ held: true });
    // The same body is sent again and now succeeds. It must stand for the entry already made and
    // not for a second one.
    expect(await save()).toMatchObject({ status: 200 });
  }
  const items = [{ product_id: rice, qty: '2', unit_price: '150', cost: '100.05' }];
  const terms = { tax_rate_ppm: 0, items };
  // Five are bought before anything is sold. The two sales below take two each, so one is left and
  // stock does not go negative.
  const bought = [{ ...items[0], qty: '5' }];
  await create('/purchases', { ...terms, items: bought, id: idOf('bill'), supplier_id: mill, purchase_date: DAY });
  // This body has no id of its own, yet the repeated request must still come to one sale.
  await create('/pos/checkout', { ...terms, sale_date: DAY });
  // Two at 150 make 300.00. The discount is in minor units, so '500' takes off 5.00 and leaves
  // 295.00; the 100 received here and the 50 paid next leave 145.00 owed.
  await create('/sales', {
    ...terms,
    id: sale,
    customer_id: buyer,
    sale_date: DAY,
    // As the counter writes it.
    discount_minor: '500',
    amount_received: '100',
    payment_id: idOf('paid-1'),
  });
  await create(`/sales/${sale}/pay`, { id: idOf('paid-2'), amount: '50', payment_date: DAY, method: 'bank' });
  await create('/expenses', { id: idOf('tea'), expense_date: DAY, amount: '12.50', category: 'Tea' });
  const lines = [
    { accountCode: '1010', debit: '20' },
    { accountCode: '1000', credit: '20' },
  ];
  await create('/journal', { id: idOf('moved'), entry_date: DAY, lines });
  // Taken before anything is uploaded, so it holds only what the till worked out by itself.
  const balance = localTrialBalance(till.db);

  // The server has handled the operations by the time the error is thrown, so the till cannot tell
  // this from a request that never arrived.
  const unheard = async (operations: SyncOperation[]) => {
    await push(operations);
    throw new Error('No connection');
  };
  await expect(uploadBatch(till, unheard)).rejects.toThrow('No connection');
  // All ten are sent again and count as uploaded, though the server has seen them before. The
  // equal balances below show that it did not post them twice.
  expect(await uploadBatch(till, push)).toEqual({ held: false, uploaded: 10, reasons: [] });
  expect(till.pendingCount()).toBe(0);
  expect(read(localTrialBalance)).toEqual(balance);
});
