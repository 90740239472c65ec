/*
 * Checks how the router answers API paths inside the page. Ordinary routes run the handler
 * registered for them, while posts of sales and invoices pass the handlers by and go to the
 * offline authority, which is followed by a flush of the database. The tests steer this through
 * stubbed globals that the router reads when it dispatches, so their order within a test matters.
 */
import { afterEach, expect, test, vi } from 'vitest';
import { createLocalRouter } from '../../../public/services/offline/local-router.ts';

afterEach(() => void vi.unstubAllGlobals());

test('handlers answer what they registered for', async () => {
  const router = createLocalRouter();
  const ask = (method: string, path: string) => router.dispatch(method, path, null, { q: '1' });
  expect(router.hasRoutes()).toBe(false);
  router.get('/api/parties/:id', ({ params, query }, response) => response.json({ ...params, ...query }));
  router.get('/api/export', (_, response) => response.status(201).setHeader('Content-Type', 'text/csv').send('a,b'));
  router.get('/api/late', async (_, response) => response.json('late'));
  router.get('/api/broken', () => {
    throw new Error('Broken');
  });

  expect(await ask('GET', '/api/parties/a%20b')).toEqual({ status: 200, json: { id: 'a b', q: '1' } });
  expect(await ask('get', '/api/export')).toEqual({ status: 201, raw: 'a,b', headers: { 'Content-Type': 'text/csv' } });
  expect(await ask('GET', '/api/late')).toEqual({ status: 200, json: 'late' });
  expect(await ask('GET', '/api/broken')).toEqual({ status: 500, json: { error: 'Broken' } });
  expect(await ask('POST', '/api/late')).toEqual({ status: 404, json: { error: 'No local route: POST /api/late' } });
  // The same route answered 200 above, so the health check is asked on dispatch and comes before
  // the handler.
  vi.stubGlobal('ZarlenDB', { healthCheck: () => ({ ok: false, reason: 'database not initialized' }) });
  expect(await ask('GET', '/api/late')).toMatchObject({ status: 503 });
});

test('a financial document has one writer, and is answered once it is stored', async () => {
  const router = createLocalRouter();
  const handler = vi.fn();
  for (const path of ['/api/sales', '/api/invoices']) router.post(path, handler);
  const blocked = { status: 503, json: { code: 'OFFLINE_IDENTITY_BLOCKED' } };
  const sell = () => router.dispatch('post', '/api/sales/?x=1', { id: 's' }, {});
  expect(await sell()).toMatchObject(blocked);

  const flush = vi.fn(async () => true);
  vi.stubGlobal('ZarlenDB', { db: { flush } });
  const create = (_path: string, body: object) => ({ ...body, total: '1.00' });
  // Registration installs the authority only when it is called, so the router has to call it and
  // then read the global again.
  vi.stubGlobal('__registerZarlenV6Offline', () => vi.stubGlobal('__ZARLEN_V6_OFFLINE__', { create }));
  expect(await sell()).toEqual({ status: 200, json: { id: 's', total: '1.00' } });
  flush.mockResolvedValueOnce(false);
  expect(await sell()).toMatchObject({ status: 503, json: { code: 'OFFLINE_SAVE_UNCONFIRMED' } });
  // A synchronous answer cannot wait for the flush, so it stays blocked although the authority is
  // now installed.
  expect(router.dispatchSync('POST', '/api/invoices')).toMatchObject(blocked);
  expect(handler).not.toHaveBeenCalled();
});
