/*
 * Checks how addresses are completed and how calls to `fetch` are rerouted, for a web page and for
 * the phone app. `createApiBase` gets plain facts about the page, and its `routed` wraps a network
 * function; the helper `fetched` puts a mock in that place and returns what the mock was called
 * with. No real request is made, so the tests can compare addresses and settings exactly.
 */
import { expect, test, vi } from 'vitest';
import { createApiBase } from '../../public/services/api-base.ts';

/**
 * A setting of blanks counts as no server at all. The `v` in the script's address is the version
 * that page files are stamped with.
 */
const web = { page: 'https://shop.pk/app.html#/sales', script: '/start.js?v=6.7.6-a1', setting: ' ', onPhone: false };
const phone = {
  page: 'zarlen://app/index.html',
  script: '/start.js?v=6.7.6-a1',
  setting: ' https://books.pk// ',
  onPhone: true,
};

/** What reaches the network when a page calls `fetch`. */
function fetched(facts: typeof web, ...call: Parameters<typeof fetch>) {
  // The mock is declared without parameters, so its recorded calls need the cast before their
  // arguments can be read.
  const network = vi.fn(async () => new Response());
  return createApiBase(facts)
    .routed(network)(...call)
    .then(() => (network.mock.calls as unknown as Parameters<typeof fetch>[])[0]);
}

test('the phone names its server, the web needs none', () => {
  expect(createApiBase(web)).toMatchObject({ base: '', error: null });
  expect(createApiBase(web).apiUrl('/api/me')).toBe('/api/me');
  const { base, error, apiUrl } = createApiBase(phone);
  expect([base, error]).toEqual(['https://books.pk', null]);
  // An address with its own scheme is left alone, even in capitals, and an empty one stays empty
  // instead of becoming the server's root.
  expect(['api/me', '/api/me', 'HTTPS://other.pk/x', ''].map(apiUrl)).toEqual([
    'https://books.pk/api/me',
    'https://books.pk/api/me',
    'HTTPS://other.pk/x',
    '',
  ]);
  // Without a server the phone gets a message to show, and `apiUrl` still answers with the plain
  // path instead of throwing.
  const unfinished = createApiBase({ ...phone, setting: '' });
  expect(unfinished.error).toMatch(/^Mobile API server is not configured for this build\. Rebuild the APK/);
  expect(unfinished.apiUrl('/api/me')).toBe('/api/me');
});

// The version is added to page files of this site when they are read, so 'head' in small letters
// counts too. It joins with '&' where a query exists, and an address that already has a `v` keeps
// it.
test.each([
  ['/modules/sales.js', undefined, 'https://shop.pk/modules/sales.js?v=6.7.6-a1'],
  ['https://shop.pk/styles/a.css?x=1', { method: 'head' }, 'https://shop.pk/styles/a.css?x=1&v=6.7.6-a1'],
  ['/modules/sales.js?v=old', undefined, '/modules/sales.js?v=old'],
  ['/modules/sales.js', { method: 'POST' }, '/modules/sales.js'],
  ['/api/modules/', undefined, '/api/modules/'],
  ['/healthz', undefined, '/healthz'],
  ['https://other.pk/modules/sales.js', undefined, 'https://other.pk/modules/sales.js'],
])('a web page that fetches %s with %o asks for %s', async (address, settings, asked) => {
  expect(await fetched(web, address, settings)).toEqual([asked, settings]);
});

// On the phone a call to its own server loses its cookies and the part after '#'. An address that
// can't be parsed goes to the network as it came, so the failure is left to `fetch`.
test.each([
  ['/api/sales?limit=5#top', 'https://books.pk/api/sales?limit=5', 'omit'],
  ['https://books.pk/api/sales', 'https://books.pk/api/sales', 'omit'],
  // Another server must not get our calls, nor ours the headers that were meant for another.
  ['https://bank.pk/api/accounts', 'https://bank.pk/api/accounts', 'include'],
  ['/styles/app.css', '/styles/app.css', 'include'],
  ['http://[broken/api/', 'http://[broken/api/', 'include'],
])('a phone page that calls %s reaches %s and sends cookies: %s', async (address, reached, credentials) => {
  const call = await fetched(phone, address, { credentials: 'include', method: 'POST' });
  expect(call).toEqual([reached, { credentials, method: 'POST' }]);
});

test('a page that its own server serves under a named address keeps its cookies', async () => {
  // The setting names the page's own origin. The address becomes a full one, but 'include' stays,
  // unlike on the phone.
  const own = { ...web, setting: 'https://shop.pk' };
  expect(await fetched(own, '/api/me', { credentials: 'include' })).toEqual([
    'https://shop.pk/api/me',
    { credentials: 'include' },
  ]);
});

test('a whole request is sent on with its method, headers, body and the right to cancel it', async () => {
  const cancel = new AbortController();
  const request = new Request('https://books.pk/api/sales', {
    method: 'PUT',
    headers: { 'Idempotency-Key': 'k1' },
    body: '{"total":"5.00"}',
    signal: cancel.signal,
  });
  // A `Request` carries its settings inside it, so the first argument is enough here.
  const [sent] = (await fetched(phone, request)) ?? [];
  if (!(sent instanceof Request)) throw new Error('No request was sent');
  expect([sent.method, sent.headers.get('Idempotency-Key'), await sent.text()]).toEqual([
    'PUT',
    'k1',
    '{"total":"5.00"}',
  ]);
  // Cancelled after sending: the request that went out must still follow the caller's signal, or a
  // page could no longer stop it.
  cancel.abort();
  expect(sent.signal.aborted).toBe(true);
});
