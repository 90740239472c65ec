/*
 * Sends requests to a test server to pin down what the shared route layer does around a handler:
 * session checks, reading of bodies and queries, rollback, idempotency keys, origin rules,
 * compression and step-up. The server is started once with the application's own routes plus a
 * small family under /tools, whose handlers write, fail, wait or answer at length on purpose. One
 * signed-up owner is shared by many tests, while tests that name the exact notes they expect sign
 * up a shop of their own. Order matters where a test restarts the server or moves its clock, since
 * later tests use the same one.
 */
import { PassThrough } from 'node:stream';
import { gzipSync } from 'node:zlib';
import { afterAll, beforeAll, describe, expect, test, vi } from 'vitest';
import type { ReadAs } from '../../public/services/answers/answer-reading.ts';
import { readFamilies } from '../../server/families.ts';
import { digits, optional, record, text } from '../../server/http/read.ts';
import { refuse } from '../../server/http/refusal.ts';
import { defineRoutes, get, post, Reply, type Route } from '../../server/http/route.ts';
import { type Client, startTestServer, type TestServer } from './harness.ts';

/**
 * The limit of 20 is what the 422 case below oversteps with 21 characters.
 */
const body = record({ text: text(20) });
/**
 * The slow handler puts the resolve function of its promise here, so that a test decides when that
 * request goes on.
 */
let letGo = () => {};
/**
 * Nothing is ever written to this stream and nothing ends it, so an answer made of it finishes
 * only when the stream is destroyed.
 */
const endless = new PassThrough();

/** A small family of routes that shows what `registerRoutes` does for all of them. */
const notes = {
  migrations: [{ id: '9999 notes', sql: 'CREATE TABLE notes (text TEXT)' }],
  default: defineRoutes(
    get(
      '/tools/notes',
      { who: 'session', query: record({ limit: optional(digits({ min: 1, max: 100 })) }) },
      ({ book, query: { limit = 100 } }) =>
        book.all('SELECT text FROM notes LIMIT ?', [limit]).map((note) => note.text),
    ),
    post('/tools/notes', { who: 'session', body }, ({ book, body }) => {
      // The row goes in before either failure below, so only a rollback can keep the list as it
      // was.
      book.run('INSERT INTO notes VALUES (?)', [body.text]);
      if (body.text === 'refused') refuse(409, 'NO_SUCH_NOTE', 'Not this one.');
      // No migration here creates this table, so the statement fails as an unexpected error, and
      // its name is a mark to look for in the answer.
      if (body.text === 'broken') book.run('INSERT INTO secret_table VALUES (1)');
      // The count includes the row just written: the first note of a new shop gives 1.
      return { count: book.all('SELECT text FROM notes').length };
    }),
    post('/tools/slow-notes', { who: 'session', body, ownWrites: true }, async ({ write, book, body }) => {
      // With `ownWrites` the handler calls `write` itself, so it can wait here before anything is
      // inserted.
      await new Promise<void>((resolve) => {
        letGo = resolve;
      });
      return write(() => {
        book.run('INSERT INTO notes VALUES (?)', [body.text]);
        return { written: body.text };
      });
    }),
    get('/tools/endless', { who: 'session' }, () => new Reply(endless, { headers: { 'content-type': 'text/plain' } })),
    post('/tools/long', { who: 'session' }, () => ({ written: 'x'.repeat(2000) })),
    post('/tools/dangerous', { who: 'session', stepUp: true }, () => ({ done: true })),
  ),
};

/**
 * The one origin besides the server's own that the tests register for phone pages.
 */
const PHONE = 'https://phone.example';
let server: TestServer;
let owner: Client;
let routes: readonly Route[];

beforeAll(async () => {
  server = await startTestServer({ families: [notes], phoneOrigins: [PHONE] });
  owner = await server.signUp();
  // The same routes that the server was given, so a route added to a family is covered by the
  // checks on every route without a test of its own.
  routes = [...(await readFamilies()), notes].flatMap((family) => family.default);
});
afterAll(() => server.close());

test('whoever asks for the head of an endless answer leaves nothing behind', async () => {
  // HEAD reaches the GET handler, which hands over the stream, but no body is sent, so the server
  // has to destroy the stream itself.
  expect((await owner.send('HEAD', '/tools/endless')).status).toBe(200);
  expect(endless.destroyed).toBe(true);
});

test('the compiler finds a name that pages ask for and an answer lacks', () => {
  const archived = { id: '', version: 2, active: false, archive_reason: '' };
  post('/rentals/:id/archive', () => archived);
  // @ts-expect-error: pages take the write for unsaved without the reason
  post('/rentals/:id/archive', () => ({ id: '', version: 2, active: false }));
  archived satisfies ReadAs<{ active: boolean; version: number }>;
  // @ts-expect-error: the page reads a name that nobody tells
  archived satisfies ReadAs<{ active: boolean; identity: string }>;
});

/**
 * Turns '/rentals/:id/archive' into '/rentals/x/archive', which is enough to reach the route
 * without any such record.
 */
const fill = (path: string) => path.replace(/:\w+/g, 'x');

describe('every route', () => {
  test('answers 401 without a session, and only then', async () => {
    for (const { method, path, who } of routes) {
      // The body is broken JSON on purpose. A route with a session must answer 401 before it
      // complains about the body, and a route for anyone must find some other answer. A new
      // visitor each time keeps a session from leaking into the next request.
      const { status } = await server.visitor().send(method, fill(path), method === 'GET' ? undefined : '{');
      expect(status === 401, `${method} ${path}`).toBe(who !== 'anyone');
    }
  });

  test.each([
    ['another business', 'TENANT_CHANGED', 'x-expected-tenant', 'tenant_id'],
    ['another person', 'PERSON_CHANGED', 'x-expected-user', 'id'],
  ])('refuses a page that still works for %s', async (_, code, header, id) => {
    // A second sign-up gives a real person and business that are not the owner's; the last column
    // of the table picks which of the two ids goes into the header.
    const other = await (await server.signUp()).get('/auth/me');
    for (const { method, path, who, anyBusiness } of routes) {
      // A route that works for any business may ignore a changed tenant, but it still has to
      // notice a changed person.
      if (who === 'anyone' || (anyBusiness && code === 'TENANT_CHANGED')) continue;
      const answer = await owner.send(method, fill(path), undefined, { [header]: other[id] });
      // POST routes are called without a body here, so the 409 has to come before the body is
      // checked.
      expect([answer.status, (await answer.json()).code], `${method} ${path}`).toEqual([409, code]);
    }
  });

  test('refuses an unreadable or foreign body with a sentence and a code', async () => {
    for (const { method, path } of routes.filter((route) => route.body)) {
      // The first is not JSON, the next three are JSON but no records, and the last is a record
      // with a key that could replace its prototype.
      for (const content of ['{', '[]', '7', '"text"', '{"__proto__":{"role":"owner"}}']) {
        const answer = await owner.send(method, fill(path), content);
        const place = `${method} ${path} ${content}`;
        expect(await answer.json(), place).toEqual(
          expect.objectContaining({ error: expect.stringMatching(/^[A-Z].*\.$/), code: expect.any(String) }),
        );
        expect(answer.status, place).toBeGreaterThanOrEqual(400);
        expect(answer.status, place).toBeLessThan(500);
        // A 401 would fit the range above, yet the owner has a session, and a page would take it
        // as signed out.
        expect(answer.status, place).not.toBe(401);
      }
    }
  });
});

test('a write holds whole or not at all, and a failure tells nothing about the inside', async () => {
  // The list is read first instead of taken as empty, because other tests write notes through the
  // same owner.
  const before = await owner.get('/tools/notes');
  await expect(owner.post('/tools/notes', { text: 'refused' })).rejects.toMatchObject({ code: 'NO_SUCH_NOTE' });
  // Keeps the expected error out of the test output and counts it: the details belong in the log,
  // once, and not in the answer.
  const log = vi.spyOn(console, 'error').mockReturnValue();
  const broken = await owner.send('POST', '/tools/notes', { text: 'broken' });
  expect(broken.status).toBe(500);
  expect(log).toHaveBeenCalledOnce();
  expect(await broken.text()).not.toMatch(/secret_table|SQL|\.ts/);
  // 21 characters are readable but break the field's limit, hence 422; nine million are refused
  // for their size alone, hence 413.
  await expect(owner.post('/tools/notes', { text: 'x'.repeat(21) })).rejects.toMatchObject({ status: 422 });
  await expect(owner.post('/tools/notes', { text: 'x'.repeat(9e6) })).rejects.toMatchObject({ status: 413 });
  expect(await owner.get('/tools/notes')).toEqual(before);
});

test('a query is read like a body, and an empty value is none', async () => {
  const shop = await server.signUp();
  for (const text of ['tea', 'sugar']) await shop.post('/tools/notes', { text });
  // The unknown name `other` is ignored, not refused.
  expect(await shop.get('/tools/notes?limit=1&other=2')).toEqual(['tea']);
  // An empty limit counts as absent, so the handler's default of 100 applies and both notes come
  // back.
  expect(await shop.get('/tools/notes?limit=')).toEqual(['tea', 'sugar']);
  // 0 and 101 lie just outside 1 to 100. The rest are not plain digits, even '1e1', which `Number`
  // would read as 10.
  for (const limit of ['0', '101', '1.5', 'x', '1e1']) {
    await expect(shop.get(`/tools/notes?limit=${limit}`), limit).rejects.toMatchObject({ status: 422 });
  }
});

test('a key is bound to the write that was accepted under it', async () => {
  const shop = await server.signUp();
  const key = { 'idempotency-key': 'recovery-1' };
  // A refused write must not use up its key: the next line sends another text under the same key
  // and is accepted.
  await expect(shop.post('/tools/notes', { text: 'refused' }, key)).rejects.toMatchObject({ status: 409 });
  const first = await shop.post('/tools/notes', { text: 'tea' }, key);
  await shop.post('/tools/notes', { text: 'sugar' }, { 'idempotency-key': 'recovery-2' });
  // The kept answers have to outlive the running server, so holding them in memory would not do.
  await server.restart();
  // The first answer was a count of 1. If the handler ran again, it would count tea, sugar and tea
  // and answer 3.
  expect(await shop.post('/tools/notes', { text: 'tea' }, key)).toEqual(first);
  await expect(shop.post('/tools/notes', { text: 'rice' }, key)).rejects.toMatchObject({
    status: 409,
    code: 'IDEMPOTENCY_CONFLICT',
  });
  const other = await server.signUp();
  // Keys are kept apart by business: the same key with the text refused above is a new write in
  // another shop.
  expect(await other.post('/tools/notes', { text: 'rice' }, key)).toEqual({ count: 1 });
  expect(await shop.get('/tools/notes')).toEqual(['tea', 'sugar']);
});

test('a repeat that comes while the first is in work posts nothing twice', async () => {
  const send = () => owner.post('/tools/slow-notes', { text: 'slow' }, { 'idempotency-key': 'slow-1' });
  const first = send();
  // The first request is still waiting for `letGo`, so there is no answer to repeat yet and the
  // second is refused instead of held.
  await expect(send()).rejects.toMatchObject({ status: 409, code: 'IDEMPOTENCY_IN_FLIGHT' });
  // This must come after the refusal above; otherwise the first could finish and the second would
  // get its answer.
  letGo();
  expect(await first).toEqual({ written: 'slow' });
  // The kept answer comes back without the handler, which would otherwise wait again for a `letGo`
  // that nobody calls.
  expect(await send()).toEqual({ written: 'slow' });
  expect((await owner.get('/tools/notes')).filter((note: string) => note === 'slow')).toHaveLength(1);
});

// Requests with no browser headers pass as programs. The phone's origin is known and so not a 403,
// but a cookie does not count as a session from there, which leaves 401.
test.each([
  ['another site', { origin: 'https://evil.example' }, 403],
  ['a frame without an origin', { origin: 'null' }, 403],
  ['another port of this machine', { 'sec-fetch-site': 'same-site' }, 403],
  ['the own page', { 'sec-fetch-site': 'same-origin' }, 200],
  ['a program', {}, 200],
  ["the phone's pages with a browser's cookie", { origin: PHONE }, 401],
])('a write from %s', async (_from, headers, status) => {
  expect((await owner.send('POST', '/tools/notes', { text: 'from' }, headers as Record<string, string>)).status).toBe(
    status,
  );
});

test('pages of other sites and ports can not even read, which may count as news from a device', async () => {
  for (const site of ['same-site', 'cross-site']) {
    expect((await owner.send('GET', '/auth/me', undefined, { 'sec-fetch-site': site })).status, site).toBe(403);
  }
});

test('the phone calls from its own origin with a token, and without cookies', async () => {
  const phone = server.visitor('android');
  // The client object itself is the body, so its own fields serve as the login.
  await phone.post('/auth/login', owner, { origin: PHONE });
  const answer = await phone.send('GET', '/auth/me', undefined, { origin: PHONE });
  expect(answer.status).toBe(200);
  expect(answer.headers.get('access-control-allow-origin')).toBe(PHONE);
  // Without this header a browser withholds from the page any answer to a request made with
  // cookies.
  expect(answer.headers.has('access-control-allow-credentials')).toBe(false);
  // This is the preflight a browser sends first. For a foreign origin it is the missing header
  // that stops the page, so the status is not checked.
  const asks = (origin: string) => server.visitor().send('OPTIONS', '/auth/login', undefined, { origin });
  expect((await asks(PHONE)).status).toBe(204);
  expect((await asks('https://evil.example')).headers.has('access-control-allow-origin')).toBe(false);
});

// Each text has a valid `text` field, so the 400 comes from reading the content and not from the
// 422 check of its fields.
test.each([
  ['cut off', '{"text": "a"'],
  ['nested too deeply', `{"text": "a", "more": ${'['.repeat(100)}${']'.repeat(100)}}`],
  ['a record with a parent of its own', '{"text": "a", "__proto__": {}}'],
])('content that is %s is refused', async (_what, text) => {
  const answer = await owner.send('POST', '/tools/notes', Buffer.from(text));
  expect([answer.status, (await answer.json()).code]).toEqual([400, 'UNREADABLE_REQUEST']);
});

test('a compressed body counts as what comes out of it', async () => {
  const send = (content: Uint8Array, encoding = 'gzip') =>
    owner.send('POST', '/tools/notes', content, { 'content-encoding': encoding });
  const packed = (text: string) => gzipSync(JSON.stringify({ text }));
  expect((await send(packed('small'))).status).toBe(200);
  // Nine million equal letters pack into a few kilobytes, so only a limit on the unpacked size can
  // refuse them.
  expect((await send(packed('x'.repeat(9e6)))).status).toBe(413);
  // Small to send, large to hold: also where much may be sent.
  const bomb = gzipSync(`[${'{},'.repeat(1e6)}{}]`);
  const headers = { 'content-encoding': 'gzip' };
  // The text is about 3 MB, but it would become a million and one objects in memory.
  expect((await owner.send('POST', '/import/customers', bomb, headers)).status).toBe(413);
  const viewer = await server.hire(owner, 'viewer');
  // The role is checked before the content counts: the same body gives 403 here, not 413.
  expect((await viewer.send('POST', '/backup/verify', bomb, headers)).status).toBe(403);
  // Refused by what came out so far, it goes on unpacking; that must not end the server.
  const stranger = server.visitor();
  // A million spaces hold no value at all, so only the number of bytes can refuse them.
  for (const content of [bomb, gzipSync(' '.repeat(1e6))]) {
    expect((await stranger.send('POST', '/auth/login', content, headers)).status).toBe(413);
  }
  // The first 20 bytes hold the gzip header and little more, so unpacking ends too early.
  expect((await send(packed('cut off').subarray(0, 20))).status).toBe(400);
  expect((await send(packed('small'), 'br')).status).toBe(415);
});

test('a long answer travels compressed to whoever takes that, and reads the same', async () => {
  const shop = await server.signUp();
  const key = { 'idempotency-key': 'long-1' };
  const ask = async (method: string, path: string, accepted: string, body?: unknown) => {
    // Only the requests with a body carry the key, so the second POST below is a repeat of the
    // first.
    const answer = await shop.send(method, path, body, { 'accept-encoding': accepted, ...(body ? key : {}) });
    // Takes the number after the equals sign. A missing header gives NaN, which is not greater
    // than 0, so the check fails then too.
    expect(Number.parseFloat(answer.headers.get('server-timing')?.split('=')[1] ?? '')).toBeGreaterThan(0);
    return [answer.headers.get('content-encoding'), await answer.text()];
  };
  // Four letters five times make exactly the 20 allowed, and each takes more than one byte, which
  // would show text damaged on the way.
  const text = 'چائے'.repeat(5);
  for (let count = 0; count < 60; count += 1) await shop.post('/tools/notes', { text });
  const notes = JSON.stringify(Array(60).fill(text));
  expect(await ask('GET', '/tools/notes', 'gzip, deflate, br')).toEqual(['gzip', notes]);
  expect(await ask('GET', '/tools/notes', 'identity')).toEqual([null, notes]);
  // One note is too short to be compressed, even for a client that accepts it.
  expect(await ask('GET', '/tools/notes?limit=1', 'gzip')).toEqual([null, JSON.stringify([text])]);
  // The answer that is kept for a repeat is the text itself.
  const long = JSON.stringify({ written: 'x'.repeat(2000) });
  expect(await ask('POST', '/tools/long', 'gzip', {})).toEqual(['gzip', long]);
  // The first answer went out as gzip. Had those bytes been kept, this repeat could not be read as
  // plain text.
  expect(await ask('POST', '/tools/long', 'identity', {})).toEqual([null, long]);
});

test('an address that nobody serves is answered in JSON', async () => {
  // Paths match as a whole: the start of a served path, other capitals or a slash at the end do
  // not count.
  for (const path of ['/nothing', '/auth', '/AUTH/me', '/auth/me/']) {
    await expect(owner.get(path)).rejects.toMatchObject({ status: 404, code: 'ROUTE_NOT_FOUND' });
  }
  // %zz is no valid percent encoding, so the address cannot be read at all, which is 400 and not
  // 404.
  await expect(owner.get('/%zz')).rejects.toMatchObject({ status: 400, code: 'UNREADABLE_REQUEST' });
});

test('what cannot be undone wants the password again after a while', async () => {
  expect(await owner.post('/tools/dangerous')).toEqual({ done: true });
  // Moves the server's time past the span for which an entered password counts; the first call
  // above still fell within it.
  server.pass({ minutes: 11 });
  await expect(owner.post('/tools/dangerous')).rejects.toMatchObject({ status: 403, code: 'STEP_UP_REQUIRED' });
  await expect(owner.post('/auth/step-up', { password: 'wrong' })).rejects.toMatchObject({
    status: 403,
    code: 'STEP_UP_FAILED',
  });
  await owner.post('/auth/step-up', owner);
  expect(await owner.post('/tools/dangerous')).toEqual({ done: true });
});

test('a person enters another of their businesses with the role they have there', async () => {
  const worker = await server.hire(owner, 'cashier');
  expect(await worker.get('/auth/me')).toMatchObject({ shop_name: 'Corner shop', role: 'cashier' });
  const { shops } = await worker.get('/auth/shops');
  // Someone who is hired also has a business of their own; `current` marks the one the session is
  // in.
  const own = shops.find(({ current }: { current: boolean }) => !current);
  expect(own.shop_name).toBe('Own shop');
  const { user } = await worker.post('/auth/switch-shop', own);
  expect(user).toMatchObject({ tenant_id: own.tenant_id, role: 'owner' });
  // The session itself has moved, so a later request that names no business lands in the new one.
  expect(await worker.get('/auth/me')).toMatchObject({ tenant_id: own.tenant_id, role: 'owner' });
  await expect(worker.post('/auth/switch-shop', { tenant_id: 'x' })).rejects.toMatchObject({ code: 'NOT_A_MEMBER' });
});
