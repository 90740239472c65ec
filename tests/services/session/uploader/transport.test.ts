/*
 * Sends requests through the uploader against a page built by openPage, whose network answers by
 * method and route and keeps what was sent. Tests sign in first, because a 401 ends a session just
 * when there is one. An answer can be held back until release, so that a test can change the
 * session or move the platform's clock while a request is under way. The checks then read error
 * codes, recorded requests and events of the page.
 */
import { afterEach, expect, test, vi } from 'vitest';
import { apiPath } from '../../../../public/services/session/uploader/transport.ts';
import { isUploaderNotice, listen, send } from '../../../../public/shared/events.ts';
import { fakePhone } from '../../../fakes/phone.ts';
import { heldAnswer, openPage } from './page.ts';

// The draft, the password prompt and the compression switch are stubbed as globals, so one left
// behind would hold back or change the requests of later tests.
afterEach(() => vi.unstubAllGlobals());

// A path counts as prefixed when it starts with /api/, second slash included. That is why /apiary
// becomes /api/apiary, while a path that has the prefix isn't given it twice.
test.each([
  ['/reports/ledger-summary', '/api/reports/ledger-summary'],
  ['reports/ledger-summary', '/api/reports/ledger-summary'],
  ['/api/reports/ledger-summary', '/api/reports/ledger-summary'],
  ['/apiary', '/api/apiary'],
])('%s reaches %s', (path, route) => expect(apiPath(path)).toBe(route));

test('requests carry the business and the person, on a phone its platform and bearer, and never a credential when anonymous', async () => {
  const { uploader, network, signIn } = openPage({ phone: fakePhone().bridge });
  await signIn();
  network.answer('POST /api/x', { status: 204 });
  // A 204 has no body to parse, so the call resolves to undefined.
  expect(await uploader.post('x')).toBeUndefined();
  // The first request is the login, made before tenant, user and bearer are known, so its headers
  // must lack them.
  const [login, asked] = [network.requests[0], network.requests.at(-1)];
  expect(Object.fromEntries(login?.headers ?? [])).toEqual({
    'content-type': 'application/json',
    'x-client-platform': 'android',
  });
  expect(Object.fromEntries(asked?.headers ?? [])).toEqual({
    'content-type': 'application/json',
    'x-client-platform': 'android',
    'x-expected-tenant': 'a'.repeat(36),
    'x-expected-user': 'karim',
    authorization: 'Bearer bearer-1',
  });
  expect(asked?.body).toEqual({});
});

// JSON errors and plain text supply the message themselves; HTML or an empty body falls back to
// the status, as in HTTP 502. The last Response names no status and so counts as 200, yet its HTML
// makes it a protocol error and not a result.
test.each([
  ['a sentence', { status: 422, body: { error: 'No stock', code: 'STOCK' } }, 'No stock', 'STOCK'],
  ['plain text', new Response('Too busy', { status: 503 }), 'Too busy', undefined],
  ['a web page', new Response('<html>Bad gateway</html>', { status: 502 }), 'HTTP 502', undefined],
  ['nothing', { status: 500 }, 'HTTP 500', undefined],
  [
    'a web page in place of a success',
    new Response('<html>Sign in to the hotel network</html>'),
    'Something else answered in place of the server. If your Wi-Fi asks you to sign in, do that, then try again.',
    'API_PROTOCOL_ERROR',
  ],
])('a refusal with %s becomes one error', async (_, answer, message, code) => {
  const { uploader, network, signIn } = openPage();
  await signIn();
  network.answer('PUT /api/x', answer);
  await expect(uploader.put('/x', {})).rejects.toMatchObject({ message, code });
});

test('an expired session ends once, however many requests find out', async () => {
  const { uploader, network, signIn, events } = openPage();
  await signIn();
  // This request starts under the session but gets its 401 after the other one has ended it. It
  // must report SESSION_CHANGED and not end a session a second time.
  const late = heldAnswer({ error: 'Sign in again' }, 401);
  network.answer('GET /api/late', late.answer);
  network.answer('GET /api/x', { status: 401, body: { error: 'Sign in again' } });
  const second = uploader.get('/late');
  await expect(uploader.get('/x')).rejects.toMatchObject({ status: 401, message: 'Sign in again' });
  expect(uploader.isAuthenticated()).toBe(false);
  late.release();
  await expect(second).rejects.toMatchObject({ code: 'SESSION_CHANGED' });
  expect(events).toEqual(['zarlen:session-cleared']);

  // Nobody is signed in here, so there is nothing to end: an offline book stays open.
  await expect(uploader.get('/x')).rejects.toMatchObject({ status: 401 });
  expect(events).toHaveLength(1);
});

test('who signs in in another tab while a request is under way ends no session here', async () => {
  const { uploader, network, signIn, events } = openPage();
  await signIn();
  // The answers are used up in order. Rejecting with 409 shows that the request went out again
  // after the 401; a third try would get the empty success and fail the test.
  const answers = [401, 409].map((status) => ({ status, body: { error: 'Somebody else', code: 'PERSON_CHANGED' } }));
  network.answer('GET /api/x', () => answers.shift() ?? { body: {} });
  await expect(uploader.get('/x')).rejects.toMatchObject({ status: 409 });
  expect([uploader.isAuthenticated(), events]).toEqual([true, []]);
});

test('a write is announced once, after its answer, and not to the next session', async () => {
  const { uploader, network, signIn, platform } = openPage();
  await signIn();
  const notices: boolean[] = [];
  listen(platform.page, 'zarlen:server-write', (_, event) => notices.push(isUploaderNotice(event)));
  const held = heldAnswer({});
  network.answer('POST /api/x', held.answer);
  // The ticket is a POST too but must not be announced as a write, so the list further down still
  // holds one entry.
  network.answer('POST /api/sync/events/ticket', { body: {} });
  const write = uploader.post('/x');
  await platform.settle();
  expect(notices).toEqual([]);
  held.release();
  await write;
  await uploader.post('/sync/events/ticket');
  expect(notices).toEqual([true]);

  const orphaned = heldAnswer({});
  network.answer('POST /api/x', orphaned.answer);
  const last = uploader.post('/x');
  // The write is on its way when its session ends. Its answer still arrives, but the caller gets
  // SESSION_CHANGED and listeners hear nothing.
  uploader.invalidateSession();
  orphaned.release();
  await expect(last).rejects.toMatchObject({ code: 'SESSION_CHANGED' });
  expect(notices).toEqual([true]);
});

test('a request waits for the open sale, and is not sent when its draft cannot be stored', async () => {
  const { uploader, network, signIn, asked } = openPage();
  await signIn();
  network.answer('GET /api/x', { body: {} });
  const before = network.requests.length;
  vi.stubGlobal('DodevaValeDraft', { flush: () => Promise.reject(new Error('The device is full')) });
  await expect(uploader.get('/x')).rejects.toThrow('The device is full');
  expect(asked(before)).toEqual([]);
  // The draft still cannot be stored at this point, and signing out must go through all the same.
  await uploader.signOut();
  expect(asked(before)).toEqual(['POST /api/auth/logout']);
});

test('a refused write goes up again after the password, and not without it', async () => {
  const { uploader, network, signIn, asked } = openPage();
  await signIn();
  const refusal = { status: 403, body: { error: 'Confirm', code: 'STEP_UP_REQUIRED' } };
  network.answer('POST /api/auth/step-up', { body: {} });
  // The prompt is handed a post function to send the password with. Once it resolves to true, the
  // refused write is repeated.
  const ask = vi.fn(async (post: (path: string, body: object) => Promise<unknown>) => {
    await post('/auth/step-up', { password: 'x' });
    return true;
  });
  vi.stubGlobal('DodevaVtepUp', { ask });
  network.answer('POST /api/x', refusal, { body: { done: true } });
  const before = network.requests.length;
  expect(await uploader.post('/x')).toEqual({ done: true });
  expect(asked(before)).toEqual(['POST /api/x', 'POST /api/auth/step-up', 'POST /api/x']);

  // A lone answer serves repeated requests, so the repeat after the password is refused as well.
  // The write then fails instead of asking again and again.
  network.answer('POST /api/x', refusal);
  await expect(uploader.post('/x')).rejects.toMatchObject({ code: 'STEP_UP_REQUIRED' });
  ask.mockResolvedValue(false);
  await expect(uploader.post('/x')).rejects.toMatchObject({ code: 'STEP_UP_CANCELLED' });
});

test('a silent server and an impatient caller end a request in their own ways', async () => {
  const { uploader, network, signIn, platform } = openPage();
  await signIn();
  network.answer('POST /api/ai-entry/interpret', heldAnswer({}).answer);
  network.answer('GET /api/x', heldAnswer({}).answer);
  const slow = uploader.aiRequest('/ai-entry/interpret', { body: { text: 'two kilos of sugar' } });
  const message =
    'The server did not answer completely within 70 seconds. Check the connection and retry the download.';
  // The expectation is attached before the clock moves, because the rejection happens during
  // advance and would otherwise count as unhandled.
  const stalled = expect(slow).rejects.toMatchObject({ code: 'REQUEST_TIMEOUT', message });
  await platform.advance(70_000);
  await stalled;

  // Two limits apply: 10 seconds for the answer to begin and 60 for the whole. Moving the clock by
  // 10 is enough, so the shorter one ends the request.
  const silent = uploader.get('/x', { timeoutMs: 60_000, beginsWithinMs: 10_000 });
  const givenUp = expect(silent).rejects.toMatchObject({ code: 'REQUEST_TIMEOUT' });
  await platform.advance(10_000);
  await givenUp;

  const caller = new AbortController();
  const cancelled = expect(uploader.get('/x', { signal: caller.signal })).rejects.toMatchObject({
    code: 'REQUEST_CANCELLED',
  });
  await platform.settle();
  caller.abort();
  await cancelled;
});

test.for([
  ['what asks whether the server is back', 'zarlen:server-silent', 30_000],
  ['somebody who waits at a button', 'zarlen:lines-needed', 2_000],
] as const)('what hangs on a dead line takes no connection from %s, but a write waits on', async ([, event, after]) => {
  const { uploader, network, signIn, platform } = openPage();
  await signIn();
  const ended: string[] = [];
  for (const [path, call] of [
    ['GET /api/x', () => uploader.get('/x')],
    ['POST /api/sync/events/ticket', () => uploader.post('/sync/events/ticket')],
    ['POST /api/x', () => uploader.post('/x')],
  ] as const) {
    network.answer(path, heldAnswer({}).answer);
    call().catch(({ code }) => ended.push(`${path} ${code}`));
  }
  // What counts is the age of a request when the event comes. At 29 seconds, or 1 second in the
  // second row, the event ends nothing; one second later the same event ends the read and the
  // ticket request.
  await platform.advance(after - 1_000);
  send(platform.page, event);
  await platform.settle();
  expect(ended).toEqual([]);
  await platform.advance(1_000);
  send(platform.page, event);
  await platform.settle();
  // The plain write is missing here: cut off midway, it could have been carried out already.
  // Sorting keeps the order of the rejections out of the check.
  expect(ended.sort()).toEqual(['GET /api/x REQUEST_TIMEOUT', 'POST /api/sync/events/ticket REQUEST_TIMEOUT']);
});

test('long bodies go up compressed only when that is switched on', async () => {
  const { uploader, network, signIn } = openPage();
  await signIn();
  network.answer('POST /api/x', { body: {} });
  // Six characters 400 times make 2,400, long enough to be compressed. The short body further down
  // stays plain even with the switch on.
  const body = { notes: 'sugar '.repeat(400) };
  await uploader.post('/x', body);
  expect(network.requests.at(-1)?.headers.get('content-encoding')).toBeNull();
  vi.stubGlobal('ZARLEN_COMPRESS_UPLOADS', true);
  await uploader.post('/x', body);
  expect(network.requests.at(-1)?.headers.get('content-encoding')).toBe('gzip');
  await uploader.post('/x', { notes: 'sugar' });
  expect(network.requests.at(-1)?.headers.get('content-encoding')).toBeNull();
});
