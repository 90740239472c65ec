import { join } from 'node:path';
import { expect } from 'vitest';
import { openSqlite } from '../../server/sqlite.ts';
import { type Client, test } from './harness.ts';

/** What one business enters must leave the server to all others. Here its end is the end of the test's own process. */

test('half an emoji can be searched, also where an earlier release kept it', async ({ server }) => {
  const owner = await server.signUp();
  const { tenant_id } = await owner.get('/auth/me');
  const half = 'Tea \ud83d';
  await owner.post('/modules/enable', { modules: ['workshop'] });
  const { id: customer_id } = await owner.post('/customers', { name: 'Bilal' });
  const { id: service_id } = await owner.post('/services', { name: 'Haircut', price: '500' });
  await owner.post('/expenses', { amount: '5', payment_method: 'cash', description: half });
  await owner.post('/jobs', { title: half, customer_id, lines: [{ service_id, quantity: '1', unit_price: '500' }] });
  const find = async (client: Client) => {
    for (const list of ['/expenses', '/jobs']) {
      expect(JSON.stringify(await client.get(`${list}?q=tea`)), list).toContain('Tea \ufffd');
    }
    expect((await client.get('/search?q=tea')).results).toHaveLength(1);
  };
  await find(owner);

  await server.restart(async () => {
    const book = openSqlite(join(server.dataDir, 'businesses', `${tenant_id}.sqlite`));
    book.exec(`UPDATE server_document_details SET details = replace(details, '\\ufffd', '\\ud83d');
      UPDATE server_documents SET content = replace(content, '\\ufffd', '\\ud83d');
      DELETE FROM server_migrations WHERE id = '2026-12-29 whole signs in documents'`);
    expect(book.get("SELECT COUNT(*) AS halves FROM server_documents WHERE content LIKE '%\\ud83d%'")).toEqual({
      halves: 1,
    });
    book.close();
  });
  await find(await server.signIn(owner));
});
