/*
 * Records and documents posted on a device without the server are uploaded, and both books must
 * end with the same trial balance. The till pulls first, then the session, the money helper and
 * the stock policy are set up before anything is created. Local writers fill the till's outbox,
 * and uploadBatch sends it through a function that the test supplies. The first such function
 * loses the server's answer and the second returns it.
 */
import { afterEach, expect, test, vi } from 'vitest';
import { offlineEngine } from '../../packages/database/engine.ts';
import { offlineUpsertParty, offlineUpsertProduct } from '../../packages/database/offline/master-records.ts';
import { localTrialBalance } from '../../packages/database/reads/ledger.ts';
import type { SyncOperation } from '../../packages/sync/wire.ts';
import { uploadBatch } from '../../public/local/outbox-upload.ts';
import { createV6OfflineCreate } from '../../public/services/offline-authority.ts';
import { cacheOfflineStockPolicy } from '../../public/services/offline-stock-policy.ts';
import { idOf } from '../database/book.ts';
import { openBusiness } from '../local/sync-appliers/devices.ts';
import { moneyIn } from '../shared/money/fixture.ts';
import { stockPolicy } from './offline-counter.ts';

afterEach(() => void vi.unstubAllGlobals());

const DAY = '2026-03-10';

test('what was posted without the server gets there once, also when an answer is lost', async () => {
  const { owner, device, read } = await openBusiness();
  const till = device('till');
  await till.pull();
  const { tenantId, userId } = till.identity;
  const context = { tenantId, userId, role: 'owner', currency: 'PKR' };
  vi.stubGlobal('ZarlenTenantSession', { context: () => context, generation: () => 1 });
  vi.stubGlobal('Money', moneyIn('PKR'));
  // The policy carries the same business and user ids as the session stubbed above.
  cacheOfflineStockPolicy({ ...stockPolicy({ enabled: false }), tenant_id: tenantId, user_id: userId }, till);

  const [buyer, mill, rice, sale] = ['buyer', 'mill', 'rice', 'sale'].map((name) => idOf(name));
  offlineUpsertParty(till, { id: buyer, partyType: 'customer', name: 'Ayesha Traders' });
  offlineUpsertParty(till, { id: mill, partyType: 'supplier', name: 'Ravi Mills' });
  // Minor units are hundredths here: 15,000 is the 150 that the item below has as its unit price.
  offlineUpsertProduct(till, { id: String(rice), sku: 'RICE', name: 'Rice', sellingPriceMinor: 15_000 });
  const create = createV6OfflineCreate(() => till, offlineEngine);
  const items = [{ product_id: rice, qty: '2', unit_price: '150', cost: '100.05' }];
  const terms = { tax_rate_ppm: 0, items };
  // The purchase comes first, so the two units that the sale takes are in stock. It costs 2 ×
  // 100.05, which is 200.10.
  create('/purchases', { ...terms, id: idOf('bill'), supplier_id: mill, purchase_date: DAY });
  create('/sales', {
    ...terms,
    id: sale,
    customer_id: buyer,
    sale_date: DAY,
    // As the counter writes it.
    discount_minor: '500',
    amount_received: '100',
    payment_id: idOf('paid-1'),
  });
  // The sale is 2 × 150 less a discount of 5, so 295. With 100 received at once and 50 paid here,
  // 145 stays open.
  create(`/sales/${sale}/pay`, { id: idOf('paid-2'), amount: '50', payment_date: DAY, method: 'bank' });
  create('/expenses', { id: idOf('tea'), expense_date: DAY, amount: '12.50', category: 'Tea' });
  const lines = [
    { accountCode: '1010', debit: '20' },
    { accountCode: '1000', credit: '20' },
  ];
  create('/journal', { id: idOf('moved'), entry_date: DAY, lines });
  const balance = localTrialBalance(till.db);

  const push = (operations: SyncOperation[]) =>
    owner.post('/sync/push', { device_id: 'till', data_epoch: 0, operations });
  // The server does receive and process the batch, but the device sees an error and has to keep
  // its operations pending.
  const unheard = async (operations: SyncOperation[]) => {
    await push(operations);
    throw new Error('No connection');
  };
  await expect(uploadBatch(till, unheard)).rejects.toThrow('No connection');
  // The batch goes a second time to a server that already has it, and is still accepted in full,
  // which empties the outbox.
  expect(await uploadBatch(till, push)).toEqual({ held: false, uploaded: 9, reasons: [] });
  expect(till.pendingCount()).toBe(0);
  // Anything posted twice by the repeated upload would make the server's figures differ from those
  // taken before it.
  expect(read(localTrialBalance)).toEqual(balance);
});
