/*
 * Checks how sales posted on the device travel to the sync server, and how the shell's own rows
 * follow the server's answers. sell() posts through the write-through seam into the counter's book
 * and adds a matching row, marked fresh, to the shell's invoices. A test then sets the fake
 * server's answer to the push route and calls the shell, which sends the queue, reports counts and
 * reasons and clears fresh on what was taken. That answer has to be in place before the upload
 * starts. The sender is shared module state, opened anew before each test, while stubbed globals
 * are removed after it.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { offlineEngine } from '../../../../packages/database/engine.ts';
import type { SyncOperation } from '../../../../packages/sync/wire.ts';
import { createV6OfflineCreate } from '../../../../public/services/offline/offline-authority.ts';
import { createOfflineStockDrafts } from '../../../../public/services/offline/offline-stock-policy-drafts.ts';
import { createWriteThrough } from '../../../../public/services/offline/post-to-engine.ts';
import type { BookDocument } from '../../../../public/shared/shell-records.ts';
import { idOf } from '../../../database/book.ts';
import type { FakeRequest } from '../../../fakes/network.ts';
import { openCounter } from '../../../services/offline/offline-counter.ts';
import { openSender, type Sender } from '../sender.ts';

let sender: Sender;

beforeEach(async () => {
  sender = await openSender();
});
afterEach(() => void vi.unstubAllGlobals());

/** Posts sales into the real device book; the shell keeps its own row of each. */
function sell(...names: string[]) {
  // Read before the counter opens and stubbed back at the end, so code that runs after sell()
  // finds the session that was in force before it.
  const session = globalThis.ZarlenTenantSession;
  const { book } = openCounter();
  vi.stubGlobal('__ZARLEN_V6_OFFLINE__', { create: createV6OfflineCreate(() => book, offlineEngine) });
  const seam = createWriteThrough(sender.platform, createOfflineStockDrafts(sender.platform));
  vi.stubGlobal('__ZarlenWriteThrough', seam);
  // One line costs 0.01 × 500 = 5 minor units, and even the 402 sales of the longest test take
  // just 4.02 units of rice.
  const items = [{ product_id: idOf('rice'), qty: '0.01', unit_price_minor: 500 }];
  const rows = names.map((name) => {
    const { ok, id = '' } = seam.writeThrough('/pos/checkout', { id: idOf(name), tax_rate_ppm: 0, items });
    expect(ok).toBe(true);
    return { no: name, uid: id, v6: true, fresh: true };
  });
  // The shell gets the same row objects that are returned, so a test can watch fresh change on its
  // own copy of the list.
  sender.shell.D.invoices.push(...rows);
  vi.stubGlobal('ZarlenTenantSession', session);
  return rows;
}

/**
 * Builds the answer from the request itself: one result per operation, in the order sent, with the
 * given sale rejected and the others applied.
 */
const refuseOnly = (id: string) => (request: FakeRequest) => ({
  body: {
    results: (request.body as { operations: SyncOperation[] }).operations.map(({ op_id, entity_id }) =>
      entity_id === id ? { op_id, status: 'rejected', reason: 'Period closed' } : { op_id, status: 'applied' },
    ),
  },
});

test('an upload sends the engine’s sales too, and lets the server’s copy replace only those that it took', async () => {
  const rows = sell('taken', 'refused');
  sender.network.answer('POST /api/sync/push', refuseOnly(idOf('refused')));
  const said: string[] = [];
  expect(await sender.shell.uploadNow((message) => said.push(message))).toMatchObject({
    applied: 1,
    failed: 1,
    reasons: ['Period closed'],
  });
  expect(said).toEqual(['Uploading 2…']);
  // The refused row stays fresh, which keeps the server's copy from replacing it.
  expect(rows.map(({ fresh }) => fresh)).toEqual([false, true]);
  // One save covers the whole upload, not one per sale.
  expect(sender.book.persist).toHaveBeenCalledOnce();
});

test('a sale that is about to be taken back goes up first, behind all that was sold before it', async () => {
  const names = Array.from({ length: 401 }, (_, at) => `s${at}`);
  // The 401 names run from s0 to s400 and 'no' comes after them, so the last two rows are s400,
  // with 400 sales ahead of it, and the one the server refuses.
  const [last, refused] = sell(...names, 'no').slice(-2) as [BookDocument, BookDocument];
  sender.network.answer('POST /api/sync/push', refuseOnly(idOf('no')));
  expect(await sender.shell.sendDocument(last)).toBe(true);
  expect(await sender.shell.sendDocument(refused)).toBe(false);
  // Nobody is asked about what the server has, though its copy hasn't come back yet.
  const { length } = sender.network.requests;
  // The elements are evaluated from left to right, so the requests are counted after the second
  // call has ended. An equal count means that it was answered without the network.
  expect([await sender.shell.sendDocument(last), sender.network.requests.length]).toEqual([true, length]);
});

test('nothing goes up while the counter doesn’t know whether its last sale is stored here', async () => {
  sell('sale');
  sender.network.answer('POST /api/sync/push', refuseOnly(''));
  const { COUNTER_STATE, drainV6Outbox } = sender.shell;
  // While a sale is under review the drain reports why it is held, and counts nothing as failed.
  // Clearing the review is enough to let the same sale go up.
  COUNTER_STATE.saleReview = { no: 'INV-1', id: idOf('sale') };
  expect(await drainV6Outbox()).toEqual({ uploaded: 0, failed: 0, held: 'counter-save-unconfirmed' });
  COUNTER_STATE.saleReview = null;
  expect(await drainV6Outbox()).toMatchObject({ uploaded: 1, failed: 0 });
});

test('a queue that can’t be sent is told, never thrown, and each reason once', async () => {
  const { drainV6Outbox, v6Reasons } = sender.shell;
  expect(await drainV6Outbox()).toEqual({ uploaded: 0, failed: 0 });
  sell('one', 'two');
  // The rejection carries no count, yet the result says failed: 2, matching the two sales posted
  // above.
  vi.stubGlobal('__ZarlenWriteThrough', { drainOutbox: () => Promise.reject(new Error('The book is closed')) });
  expect(await drainV6Outbox()).toEqual({ uploaded: 0, failed: 2, error: 'The book is closed' });
  // The error and the reasons are merged without repeats: x, then x, y, x gives x, y. With
  // failures but no reason a general sentence stands in, and with failed at 0 the reasons are
  // dropped.
  expect(v6Reasons({ uploaded: 0, failed: 2, error: 'x', reasons: ['x', 'y', 'x'] })).toEqual(['x', 'y']);
  expect(v6Reasons({ uploaded: 0, failed: 1 })).toEqual(['The server didn’t take the sales of the till']);
  expect(v6Reasons({ uploaded: 2, failed: 0, reasons: ['x'] })).toEqual([]);
});

test('whoever has lost the right to keep the books is told that their sales no longer arrive', async () => {
  sell('late');
  const { shell, network } = sender;
  const toast = vi.fn();
  Object.assign(shell, { toast });
  network.answer('POST /api/sync/push', {
    status: 403,
    body: { code: 'HOSTED_ACCESS_REQUIRED', error: 'Owners only' },
  });
  expect(await shell.drainV6Outbox()).toMatchObject({ uploaded: 0, failed: 1 });
  expect(toast.mock.lastCall?.[0]).toMatch(/^Not uploaded: your role was changed/);
});

test('documents reach the engine on their own roads, or are refused where it did not load', () => {
  const { shell } = sender;
  const notLoaded = { ok: false, reason: 'no-bridge', engaged: false };
  expect(shell.writeThroughExpense({})).toEqual(notLoaded);
  // The sale id is checked before the bridge is looked for: nothing is loaded here either, yet the
  // answer is engaged.
  expect(shell.writeThroughInvoicePayment('', {})).toEqual({ ok: false, reason: 'missing-sale-id', engaged: true });

  const create = vi.fn(() => ({ ok: true }));
  vi.stubGlobal('DodevaVhellPosting', { create });
  const body = { amount: '5' };
  shell.writeThroughInvoicePayment('a/b', body);
  shell.writeThroughInvoice(body);
  // The id is escaped as one path segment, so the slash in a/b becomes %2F and can't add a segment
  // to the route.
  expect(create.mock.calls).toEqual([
    [{ authority: undefined }, '/sales/a%2Fb/pay', body],
    [{ authority: undefined }, '/sales', body],
  ]);
});

test('zero-rated sales have their own tax code only while the business is registered', () => {
  const { shell } = sender;
  const location = (effective_from: string, registration_status: string) => ({
    effective_from,
    registration_status,
    country_code: 'PK',
  });
  shell.S.taxLocationPolicy = [location('2026-07-01', 'not_registered'), location('2025-01-01', 'registered')];
  // A policy counts from its effective day on: the day before the first one gives nothing,
  // 2026-06-30 still falls under the 2025 entry, and 2026-07-01 already under the new one.
  expect(['2024-12-31', '2026-06-30', '2026-07-01'].map(shell.taxRegistrationOn)).toEqual([
    '',
    'registered',
    'not_registered',
  ]);
  vi.stubGlobal('__zarlenZeroTaxCode', true);
  expect(shell.postingDependencies().zeroTaxCode).toBe(true);
  // The global flag is still true here, so the false below comes from the registration alone.
  shell.S.taxLocationPolicy = [location('2026-01-01', 'not_registered')];
  expect(shell.postingDependencies().zeroTaxCode).toBe(false);
});
