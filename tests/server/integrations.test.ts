import { createHmac, randomUUID } from 'node:crypto';
import { readdir, readFile } from 'node:fs/promises';
import { join } from 'node:path';
import { expect, vi } from 'vitest';
import {
  readCredentials,
  readDeliveries,
  readEndpoints,
  readIntegrationHealth,
} from '../../public/services/integration-management-contract.ts';
import { isServiceKey } from '../../public/shared/service-key.ts';
import { postPublicly } from '../../server/integrations/deliver-webhooks.ts';
import { isPublicAddress, publicUrl } from '../../server/integrations/public-address.ts';
import type { Outcome } from '../../server/store/webhooks.ts';
import { type Client, startTestServer, type TestServer, test } from './harness.ts';

async function issueKey(owner: Client, { server, ...more }: { server: TestServer; scopes?: string[]; days?: number }) {
  const { scopes = ['reports.read'], days = 30 } = more;
  server.pass({ seconds: 1 });
  const expires_at = new Date(server.now().getTime() + days * 86_400_000).toISOString();
  const asked = { id: randomUUID(), name: 'Board report', scopes, expires_at };
  const { token, ...answer } = await owner.post('/integrations/credentials', asked, { 'idempotency-key': asked.id });
  expect(answer).toEqual(asked);
  expect(isServiceKey(token, asked.id)).toBe(true);
  const read = async (path: string, method = 'GET') => {
    const headers = { authorization: `Bearer ${token}` };
    const response = await fetch(`${server.url}/api${path}`, { method, headers });
    return { status: response.status, headers: response.headers, ...(await response.json()) };
  };
  return { id: asked.id, token, read };
}

test('a service key reads what it names, for as long as it and its issuer hold', async ({ server }) => {
  const owner = await server.signUp();
  const admin = await server.hire(owner, 'admin');
  const key = await issueKey(admin, { server });
  expect(await key.read('/v1/ledger/trial-balance')).toMatchObject({ status: 200, rows: expect.any(Array) });
  const denied = { status: 403, code: 'INTEGRATION_SCOPE_DENIED' };
  for (const path of ['/v1/products', '/v1/settings', '/v1/auth/me', '/v1/nothing']) {
    expect(await key.read(path)).toMatchObject(denied);
  }
  expect(await key.read('/v1/ledger/trial-balance', 'POST')).toMatchObject(denied);
  // It is no session: the screens' own routes don't know it.
  for (const path of ['/auth/me', '/products']) expect((await key.read(path)).status).toBe(401);

  // Whoever lost a right took it from the key, too.
  const { id } = (await owner.get('/users')).find(({ username }: { username: string }) => username === admin.email);
  await owner.put(`/users/${id}`, { role: 'cashier' });
  expect(await key.read('/v1/ledger/trial-balance')).toMatchObject({ status: 403, code: 'FORBIDDEN' });
  await owner.put(`/users/${id}`, { role: 'admin', active: 0 });
  expect((await key.read('/v1/ledger/trial-balance')).status).toBe(401);

  const other = await issueKey(owner, { server, days: 2 });
  expect((await other.read('/v1/ledger/pl')).status).toBe(200);
  const policy = { version: 1, revision: 0, disabled: ['data.integrations'], role_denied: {} };
  await owner.put('/capabilities', policy);
  expect(await other.read('/v1/ledger/pl')).toMatchObject({ status: 409, code: 'MODULE_NOT_ENABLED' });
  await owner.put('/capabilities', { ...policy, revision: 1, disabled: [] });
  const path = `/integrations/credentials/${other.id}/revoke`;
  const revoked = await owner.post(path, { reason: 'The board has its report.' });
  server.pass({ minutes: 1 });
  expect(await owner.post(path, { reason: 'Once more, to be sure.' })).toEqual(revoked);
  expect((await other.read('/v1/ledger/pl')).status).toBe(401);
  const stranger = await server.signUp();
  await expect(stranger.post(path, { reason: 'Not mine to revoke.' })).rejects.toMatchObject({ status: 404 });

  const last = await issueKey(owner, { server, days: 3 });
  expect(readIntegrationHealth(await owner.get('/integrations/health')).credentials).toEqual({
    unrevoked_unexpired: 2,
    expires_within_7_days: 1,
    expired: 0,
    revoked: 1,
  });
  server.pass({ days: 4 });
  expect((await last.read('/v1/ledger/pl')).status).toBe(401);
  expect(readCredentials(await owner.get('/integrations/credentials')).map(({ id: one }) => one)).toEqual([
    last.id,
    other.id,
    key.id,
  ]);
  await expect(issueKey(owner, { server, days: 91 })).rejects.toMatchObject({ code: 'INVALID_EXPIRY' });
  const cashier = await server.hire(owner, 'manager');
  await expect(issueKey(cashier, { server })).rejects.toMatchObject({ status: 403 });
});

test('no key lies on the disk, and one that asks too often waits', async ({ server }) => {
  const owner = await server.signUp();
  const { token, read } = await issueKey(owner, { server, scopes: ['reports.read', 'products.read'] });
  for (let asked = 1; asked <= 60; asked += 1) expect((await read('/v1/ledger/gl/none')).status).not.toBe(429);
  const refused = await read('/v1/ledger/pl');
  expect([refused.status, refused.code, refused.headers.get('retry-after')]).toEqual([429, 'RATE_LIMITED', '60']);
  expect((await read('/v1/products')).status).toBe(200);
  server.pass({ minutes: 1 });
  expect((await read('/v1/ledger/pl')).status).toBe(200);

  await server.restart(async () => {
    const secret = token.split('.')[1];
    for (const file of await readdir(server.dataDir, { recursive: true, withFileTypes: true })) {
      if (!file.isFile()) continue;
      // A log that was emptied goes a moment after its book has closed.
      const content = await readFile(join(file.parentPath, file.name)).catch(() => '');
      expect([file.name, content.includes(secret)]).toEqual([file.name, false]);
    }
  });
  expect((await read('/v1/ledger/pl')).status).toBe(200);
});

test.for([
  ['https://203.0.112.9/hook', true],
  ['https://books.example/hook?key=1', true],
  ['http://203.0.112.9/hook', false],
  ['https://me:secret@books.example/', false],
  ['https://127.0.0.1/', false],
  ['https://0x7f.1/', false],
  ['https://10.1.2.3/', false],
  ['https://192.168.1.1/', false],
  ['https://169.254.169.254/latest', false],
  ['https://[::1]/', false],
  ['https://[::ffff:10.0.0.1]/', false],
  ['https://[fd00::1]/', false],
  ['https://[2002:7f00:1::]/', false],
  ['https://[2606:4700::1111]/', true],
  ['file:///etc/passwd', false],
] as const)('whether messages may go to %s: %s', ([address, may]) => {
  expect(publicUrl(address) !== undefined).toBe(may);
  expect(isPublicAddress('books.example')).toBe(false);
});

test('a name that leads into our own network is found when the message leaves', async () => {
  expect(await postPublicly('https://localhost/', {}, '{}')).toEqual({ error: 'localhost is no public address' });
});

test('changes are no longer sent once whoever asked for them has lost that right, until somebody else does', async () => {
  const sent: string[] = [];
  const server = await startTestServer({
    async postWebhook(url) {
      sent.push(url);
      return { status: 204 };
    },
  });
  try {
    const owner = await server.signUp();
    const admin = await server.hire(owner, 'admin');
    const { id: personId } = await admin.get('/auth/me');
    const { id } = await admin.post('/webhooks', { id: randomUUID(), url: 'https://203.0.112.9/leaver' });
    await owner.post('/webhooks', { id: randomUUID(), url: 'https://203.0.112.9/owner' });
    const isActive = async () =>
      (await owner.get('/webhooks')).find((webhook: { id: string }) => webhook.id === id).active;
    expect(await isActive()).toBe(true);
    await owner.put(`/users/${personId}`, { role: 'accountant' });
    expect(await isActive()).toBe(false);
    expect((await owner.get('/integrations/health')).webhooks).toMatchObject({ active_endpoints: 1 });
    await owner.post('/categories', { name: 'Grains' });
    await vi.waitFor(() => expect(sent).toEqual(['https://203.0.112.9/owner']), { interval: 200 });

    await owner.patch(`/webhooks/${id}`, { active: true });
    expect(await isActive()).toBe(true);
    await owner.post('/categories', { name: 'Spices' });
    await vi.waitFor(() => expect(sent).toContain('https://203.0.112.9/leaver'), { interval: 200 });
  } finally {
    await server.close();
  }
});

test('a change is sent to who asked for it, signed, and again until somebody takes it', async () => {
  const sent: { url: string; headers: Readonly<Record<string, string>>; body: string }[] = [];
  let outcome: Outcome = { status: 503, error: 'The receiver answered 503.' };
  const server = await startTestServer({
    async postWebhook(url, headers, body) {
      if (url.endsWith('/silent')) return new Promise(() => {});
      sent.push({ url, headers, body });
      return outcome;
    },
  });
  try {
    const owner = await server.signUp();
    await owner.post('/categories', { name: 'Before' });
    const ask = (url: string, more = {}) => owner.post('/webhooks', { id: randomUUID(), url, ...more });
    for (const url of ['https://127.0.0.1/', 'http://203.0.112.9/', 'https://localhost/']) {
      await expect(ask(url)).rejects.toMatchObject({ status: 422 });
    }
    const full = await ask('https://203.0.112.9/all?key=1', { event_types: ['product.create'], payload_mode: 'full' });
    await ask('https://203.0.112.9/ids', { description: 'Stock list' });
    // Who never answers keeps the others from nothing.
    const silent = await ask('https://203.0.112.9/silent', { event_types: ['category.create'] });
    const deliveries = async (to = (id: string) => id !== silent.id) =>
      readDeliveries(await owner.get('/webhooks/deliveries?limit=20')).filter((one) => to(one.endpoint_id));
    await owner.post('/categories', { name: 'Grains' });
    const isWaiting = async () =>
      expect(await deliveries((id) => id === silent.id)).toMatchObject([{ status: 'processing' }]);
    await vi.waitFor(isWaiting, { interval: 200 });
    const { id } = await owner.post('/products', { name: 'Rice 5 kg', selling_price: '1500' });

    await vi.waitFor(() => expect(sent.length).toBeGreaterThanOrEqual(2), { interval: 200 });
    const [message] = sent.filter(({ url }) => url.endsWith('key=1'));
    const { headers = {}, body = '' } = message ?? {};
    const signature = createHmac('sha256', full.signing_secret).update(`${headers['x-zarlen-timestamp']}.${body}`);
    expect(headers['x-zarlen-signature']).toBe(`sha256=${signature.digest('hex')}`);
    expect(JSON.parse(body)).toMatchObject({ type: 'product.create', record: { id }, data: { name: 'Rice 5 kg' } });
    const others = sent.filter(({ url }) => url.endsWith('/ids')).map((one) => JSON.parse(one.body));
    expect(others.find(({ type }) => type === 'product.create')).toEqual({
      id: expect.any(String),
      type: 'product.create',
      business_id: expect.any(String),
      occurred_at: server.now().toISOString(),
      record: { kind: 'product', id },
    });

    expect((await deliveries())[0]).toMatchObject({
      status: 'pending',
      attempts: 1,
      last_status_code: 503,
      has_error: true,
    });
    outcome = { status: 204 };
    server.pass({ minutes: 2 });
    const isDelivered = async () =>
      expect((await deliveries()).every(({ status }) => status === 'delivered')).toBe(true);
    await vi.waitFor(isDelivered, { interval: 200 });
    const ofEvent = sent.filter(
      ({ headers: sentWith }) => sentWith['x-zarlen-event-id'] === headers['x-zarlen-event-id'],
    );
    expect(ofEvent).toHaveLength(2);
    expect(readIntegrationHealth(await owner.get('/integrations/health')).webhooks).toMatchObject({
      active_endpoints: 3,
      active_full_payload_endpoints: 1,
      pending: 0,
      failed: 0,
    });
    expect(readEndpoints(await owner.get('/webhooks')).map(({ address }) => address)).toContain(
      'https://203.0.112.9/all',
    );

    // What stands behind the question mark is told nobody, also not who reads with a key.
    expect(JSON.stringify(await owner.get('/webhooks'))).not.toContain('key=1');

    await owner.patch(`/webhooks/${full.id}`, { active: false });
    expect(readEndpoints(await owner.get('/webhooks')).find(({ id: one }) => one === full.id)?.active).toBe(false);
  } finally {
    await server.close();
  }
});
