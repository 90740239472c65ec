/*
 * Checks how local route calls become operations in the upload queue and how the sync loop uploads
 * them. The router tests go from a path to its record, then through `dispatch`, which keeps a
 * route's write and its queued operation together or drops both. The loop test runs against the
 * page from `openPage`, whose server mock decides the fate of each operation. That page lives in
 * global names, which are removed after each test.
 */
import { afterEach, expect, test, vi } from 'vitest';
import { classify, interceptRouter, shouldQueue } from '../../../public/local/sync/bridge-router.ts';
import { createSyncLoop } from '../../../public/local/sync/bridge-sync.ts';
import { createLocalRouter } from '../../../public/services/offline/local-router.ts';
import { SHOP } from '../../database/book.ts';
import { openPage, taken } from './page.ts';

afterEach(() => void vi.unstubAllGlobals());

test.each([
  ['/api/sales-orders/7', 'sales_order', '7'],
  [`/api/sales/${SHOP}/pay?x=1`, 'sale', SHOP],
  ['/api/pos/checkout', 'sale', null],
  ['/suppliers/12/notes', 'party', '12'],
  ['/api/cashbook/move/4', 'journal_entry', null],
])('a request tells which record it is about: %s', (path, entity, id) => {
  // The query is not part of the id, and words such as `checkout` or `move` are not taken for one:
  // those paths give null.
  expect(classify(path)).toEqual({ entity, id });
});

test('a change that nothing can carry to the server is refused', () => {
  expect(shouldQueue('get', '/api/sales')).toBe(false);
  expect(shouldQueue('PUT', '/api/settings/tax')).toBe(false);
  expect(shouldQueue('PATCH', '/api/products/7')).toBe(true);
  expect(() => shouldQueue('post', '/api/invoices')).toThrow(
    '[bridge] Unsupported offline mutation: POST /api/invoices',
  );
});

test('what a route changes leaves with its place in the upload queue, or not at all', async () => {
  const { book } = openPage();
  const note = (id: string) => book.db.run('INSERT INTO settings (key, value) VALUES (?, ?)', [id, 'kept']);
  const router = createLocalRouter();
  router.patch('/api/products/:id', ({ params }, response) => {
    note(String(params.id));
    // Record 8 is written before the 422 is set, so its row disappears only if a failing status
    // rolls the write back.
    response.status(params.id === '8' ? 422 : 200).json({ id: params.id });
  });
  // An async function runs at once up to its first await, so `late` is written before the route
  // turns out to be asynchronous. The refusal has to undo it.
  router.post('/api/categories', async () => note('late'));
  router.post('/api/budgets', (_request, response) => {
    note('nameless');
    // The reply carries no id and the path has none either, so there is no record to queue the
    // change under.
    response.json({});
  });
  // Wrapped twice on purpose: one PATCH must still queue one operation, which the empty `others`
  // below confirms.
  const { dispatch } = interceptRouter(interceptRouter(router));

  expect(await dispatch('patch', '/api/products/7', { name: 'Rice' }, {})).toMatchObject({ status: 200 });
  expect(await dispatch('PATCH', '/api/products/8', {}, {})).toEqual({ status: 422, json: { id: '8' } });
  await expect(dispatch('POST', '/api/categories', {}, {})).rejects.toThrow('is an asynchronous route');
  await expect(dispatch('POST', '/api/budgets', {}, {})).rejects.toThrow('names no record');
  // Four routes wrote a row, and only the one whose operation was queued kept it.
  expect(book.db.all("SELECT key FROM settings WHERE value = 'kept'")).toEqual([{ key: '7' }]);
  const [operation, ...others] = book.pending();
  expect(others).toEqual([]);
  expect(operation).toMatchObject({ entity_type: 'product', entity_id: '7', operation_type: 'UPDATE' });
  expect(JSON.parse(String(operation?.payload))).toEqual({
    path: '/api/products/7',
    method: 'PATCH',
    body: { name: 'Rice' },
    result: { id: '7' },
  });
  // Documents have a writer of their own.
  expect(await dispatch('POST', '/api/sales', {}, {})).toMatchObject({ json: { code: 'OFFLINE_IDENTITY_BLOCKED' } });
});

test('a phone uploads every minute what waits, in the same run as everybody else', async () => {
  const { platform, book, push, server, queue } = openPage();
  const sync = { getStatus: () => ({ integrity: { ok: true } }) };
  // The additions go onto the object that `openPage` stubbed, so they disappear together with it.
  Object.assign(globalThis.ZarlenDB ?? {}, { push, sync });
  const loop = createSyncLoop(platform);
  queue('Asma', 'Bilal');
  expect(await loop.run()).toEqual({ skipped: 'not signed in' });

  vi.stubGlobal('__ZARLEN_API_TOKEN', 'bearer');
  // Answers the first operation with applied and the second with rejected. Either may be absent,
  // so a batch of one or none gets a matching answer too.
  server.push.mockImplementation(async ([first, second]) => [
    ...(first ? [taken(first)] : []),
    ...(second ? [{ op_id: second.op_id, status: 'rejected' as const, reason: 'Closed' }] : []),
  ]);
  // Not awaited, so that the next call meets a run that is still under way.
  const run = loop.run();
  expect(await loop.run()).toEqual({ skipped: 'already running' });
  await platform.advance(1_000);
  expect(await run).toEqual({ pushed: 2, applied: 1, duplicate: 0, rejected: 1, pulled: 0 });
  // Of the two operations, the rejected one is still in the queue and counts as held.
  expect(book.queueSummary()).toMatchObject({ pending: 1, held: 1 });

  queue('Celina');
  server.push.mockImplementation(async (operations) => operations.map(taken));
  // Nobody calls `run` here: the upload has to come from the loop's own timer within this minute.
  await platform.advance(60_000);
  expect(book.pendingCount()).toBe(0);
  platform.network.cut();
  expect(await loop.run()).toEqual({ skipped: 'offline' });
});
