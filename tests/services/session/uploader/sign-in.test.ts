/*
 * Drives the ways into and out of a session on a fake platform: password, second factor, sign-up,
 * recovery code, business switch, cookie restore and sign-out. A test sets the server's answers,
 * acts, and then compares what has to agree: the uploader's session, the tenant context behind the
 * global, and the events announced. Several answers given for one route are served in order, which
 * lets one test go through a failure and the attempt after it. Held answers and `settle` fix which
 * step is under way when something else interferes.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { connectionLost } from '../../../fakes/network.ts';
import { fakePhone } from '../../../fakes/phone.ts';
import { heldAnswer, identity, karim, me, openPage } from './page.ts';

let page: ReturnType<typeof openPage>;

// Opening a page also stubs the globals. A test that calls `openPage` itself replaces them, and
// from then on `context()` speaks of that later page.
beforeEach(() => {
  page = openPage();
});
afterEach(() => vi.unstubAllGlobals());

/**
 * Looks the global up at each call, because `openPage` puts a new tenant session there for each
 * test.
 */
const context = () => globalThis.ZarlenTenantSession?.context();
/**
 * The user id stays `karim`; only the business differs, so a mix-up shows in the tenant id and the
 * shop name.
 */
const otherShop = { ...karim, tenant_id: 'b'.repeat(36), shop_name: 'Second shop' };

test('a sign-in opens the book of the business', async () => {
  const { platform, openBook, updateCachedAuth, signIn } = page;
  // Answers whether the identity was already in session storage at the moment the book was opened.
  // The check of this result further down therefore holds an order: store first, then open.
  openBook.mockImplementation(async () => platform.storage.session.read('zarlen_auth_context') !== null);
  expect(await signIn()).toEqual({
    tenantId: karim.tenant_id,
    userId: 'karim',
    shopName: 'Karim General Store',
    role: 'owner',
    recoveryCodesRemaining: null,
  });
  // The server says `pkr` and the identity holds `PKR`: the code is put in capitals on the way in.
  expect(context()).toEqual(identity);
  expect(globalThis.__ZARLEN_ME__).toEqual(identity);
  expect(updateCachedAuth).toHaveBeenCalledWith(identity);
  expect(await openBook.mock.results[0]?.value).toBe(true);
  expect(platform.storage.session.readJson('zarlen_auth_context')).toEqual(identity);
});

test('whoever signs out while a busy page still has to forget the last business stays out', async () => {
  const { platform, uploader, asked, signIn } = page;
  let forget = () => {};
  const turn = new Promise<void>((resolve) => (forget = resolve));
  // Work handed to the scheduler waits for `turn`, so the sign-in stands still until the test
  // calls `forget`.
  vi.stubGlobal('scheduler', { postTask: () => turn });
  const signingIn = expect(signIn()).rejects.toThrow('Session changed');
  // Waits for the last question of the sign-in. A sign-out before that would interrupt a request,
  // and the waiting step would go untested.
  await vi.waitFor(() => expect(asked()).toContain('GET /api/regulated-stock-access'));
  await platform.settle();
  const signingOut = uploader.signOut();
  forget();
  await Promise.all([signingIn, signingOut]);
  expect(context()).toBeNull();
});

test('a cashier gets the server’s pages, and no book', async () => {
  page.network.answer('POST /api/auth/login', { body: { user: { ...karim, role: 'cashier' } } });
  // A server that gives null for modules and time zone leaves the identity with `core` and `UTC`.
  page.network.answer('GET /api/auth/me', { body: { ...me, role: 'cashier', modules: null, timezone: null } });
  await page.signIn();
  expect(context()).toMatchObject({ role: 'cashier', modules: ['core'], timezone: 'UTC' });
  expect([page.openBook.mock.calls.length, page.enterHosted.mock.calls.length]).toEqual([0, 1]);
});

test('whoever was overtaken by robots comes anew, and a refusal is final', async () => {
  const { network, platform, signIn, asked } = page;
  const logins = () => asked().filter((request) => request === 'POST /api/auth/login').length;
  // The first login is never answered. Within the seven seconds below it must be given up and sent
  // once more, and the second answer counts.
  network.answer('POST /api/auth/login', () => new Promise(() => {}), { body: { user: karim } });
  const signingIn = signIn();
  await platform.advance(7_000);
  expect(await signingIn).toMatchObject({ userId: 'karim' });
  expect(logins()).toBe(2);
  // A 403 is an answer, unlike silence, so the count goes from 2 to 3 and no further.
  network.answer('POST /api/auth/login', { status: 403, body: { error: 'Wrong' } });
  await expect(signIn()).rejects.toThrow('not accepted');
  expect(logins()).toBe(3);
});

test('wrong codes are asked for again until the server takes one', async () => {
  const { network, uploader } = page;
  network.answer('POST /api/auth/login', { body: { mfa_required: true, mfa_token: 'challenge' } });
  const wrong = { status: 422, body: { error: 'That code was not accepted.', code: 'MFA_CODE_REJECTED' } };
  network.answer('POST /api/auth/mfa/verify', wrong, wrong, { body: { user: karim, recovery_codes_remaining: 7 } });
  const askCode = vi.fn(async () => ' 123456 ');
  const signedIn = await uploader.signIn('karim@example.pk', 'x', { askCode });
  expect(signedIn.recoveryCodesRemaining).toBe(7);
  // The first question carries no complaint; the later ones carry the server's own words about the
  // code before.
  expect(askCode.mock.calls).toEqual([[''], ['That code was not accepted.'], ['That code was not accepted.']]);
  // The spaces around ` 123456 ` are gone before the code is sent.
  expect(network.requests.find(({ path }) => path.endsWith('verify'))?.body).toEqual({
    mfa_token: 'challenge',
    code: '123456',
  });

  // A blank code means giving up, while a caller without `askCode` cannot be asked at all. The two
  // get different codes, and neither ends the session that is already open.
  const giveUp = uploader.signIn('karim@example.pk', 'x', { askCode: () => '  ' });
  await expect(giveUp).rejects.toMatchObject({ code: 'MFA_CANCELLED', message: 'Sign-in was not finished.' });
  await expect(uploader.signIn('karim@example.pk', 'x')).rejects.toMatchObject({ code: 'MFA_REQUIRED' });
  expect(uploader.isAuthenticated()).toBe(true);
});

test('what cannot be right is not sent', async () => {
  const { uploader, network } = page;
  // Length is counted in characters as people see them: 13 letters and an emoji make 14, one too
  // few, although the string's `length` is 15. The business id in the last row is well formed; it
  // is refused because nobody is signed in.
  const refusals: [Promise<unknown>, string][] = [
    [uploader.signIn('karim', 'x'), 'Enter a valid email address.'],
    [uploader.signIn('k@x.pk', ''), 'Enter your password.'],
    [uploader.signUp('k@x.pk', `${'a'.repeat(13)}😀`, ''), 'Choose a passphrase of at least 15 characters.'],
    [uploader.recoverWithCode('k@x.pk', '', ''), 'Enter one of your recovery codes.'],
    [uploader.recoverWithCode('k@x.pk', 'code', 'short'), 'Choose a passphrase of at least 15 characters.'],
    [uploader.switchShop(karim.tenant_id), 'Choose a valid business while signed in.'],
  ];
  for (const [refused, message] of refusals) await expect(refused).rejects.toThrow(message);
  vi.stubGlobal('__ZARLEN_API_NATIVE__', true);
  await expect(uploader.signIn('k@x.pk', 'x')).rejects.toMatchObject({ code: 'API_BASE_NOT_CONFIGURED' });
  // Covers all the attempts above, including the native page without a server address.
  expect(network.requests).toEqual([]);
});

test('a wrong password ends nothing', async () => {
  const { uploader, network, signIn, events } = page;
  await signIn();
  network.answer('POST /api/auth/login', { status: 401, body: { error: 'No' } });
  await expect(signIn()).rejects.toThrow('That email and password were not accepted. Records stay on this device.');
  expect(uploader.isAuthenticated()).toBe(true);
  // No `zarlen:session-cleared` either, so the rest of the page does not act as if Karim had left.
  expect(events).toEqual([]);
});

test.each([
  ['another business', 'GET /api/auth/me', { ...me, tenant_id: otherShop.tenant_id }, 'mismatched accounting identity'],
  ['no word on medicines', 'GET /api/regulated-stock-access', {}, 'stock connection requirement is unavailable'],
  ['no session', 'POST /api/auth/login', {}, 'The server did not return a session.'],
])('a server that answers with %s signs nobody in', async (_, route, body, message) => {
  // Replaces one of the good answers from `openPage` and leaves the others, so the refusal can
  // only come from this route.
  page.network.answer(route, { body });
  await expect(page.signIn()).rejects.toThrow(message);
  expect(page.uploader.session()).toBeNull();
  expect(context()).toBeNull();
});

test('an account that was made but could not be opened still hands over its recovery codes', async () => {
  const { uploader, network } = page;
  network.answer('POST /api/auth/signup', { body: { user: karim, recovery_codes: ['one', 'two'] } });
  network.answer('GET /api/auth/me', { status: 503, body: { error: 'Try again later' } });
  // Message and status come from the failed `/me`, the codes from the sign-up answer before it.
  // Without the codes on the error, the caller would have no way to show them, since the sign-up
  // itself rejects.
  const failure = { message: 'Try again later', status: 503, body: { recovery_codes: ['one', 'two'] } };
  await expect(uploader.signUp('k@x.pk', 'a long passphrase', 'Karim')).rejects.toMatchObject(failure);
});

test('a right that is missing is not told as a wrong password', async () => {
  // By now the password has been accepted, so the server's sentence is passed on. The same status
  // from the login route would read as "not accepted".
  page.network.answer('GET /api/regulated-stock-access', { status: 403, body: { error: 'Ask the owner for access.' } });
  await expect(page.signIn()).rejects.toThrow('Ask the owner for access.');
  expect(page.uploader.session()).toBeNull();
});

test.each([
  ['a line that drops', () => Promise.reject(connectionLost())],
  ['a worker that finds no server', { status: 503, body: { error: 'Offline', code: 'SERVER_UNREACHABLE' } }],
])('%s after the password leaves an open offline book open', async (_, answer) => {
  const { uploader, network, signIn, events } = page;
  await signIn();
  // These two steps make a page that has no session with the server but an identity in use
  // offline.
  uploader.invalidateSession();
  await globalThis.ZarlenTenantSession?.activate(identity);
  const offline = context();
  // Emptied in place, because the listeners in `openPage` push to this very array.
  events.length = 0;
  network.answer('GET /api/auth/me', answer);
  await expect(signIn()).rejects.toThrow();
  expect(uploader.isAuthenticated()).toBe(false);
  // `toBe` asks for the same object: a context that was closed and built again with equal values
  // would fail.
  expect(context()).toBe(offline);
  expect(events).toEqual([]);
});

test.each(['POST /api/auth/login', 'GET /api/auth/me', 'GET /api/regulated-stock-access'] as const)(
  'nobody waits for ever when the line swallows %s',
  async (request) => {
    page.network.answer(request, heldAnswer({}).answer);
    // The expectation is attached before the clock moves, so that the rejection finds a handler
    // when it comes.
    const given = expect(page.signIn()).rejects.toMatchObject({ code: 'REQUEST_TIMEOUT' });
    // One minute has to cover the whole sign-in, including a second login attempt when the first
    // is swallowed.
    await page.platform.advance(60_000);
    await given;
    expect(page.uploader.isAuthenticated()).toBe(false);
  },
);

test('only the latest of two sign-ins holds', async () => {
  const { uploader, network } = page;
  const slow = heldAnswer({ user: otherShop });
  network.answer('POST /api/auth/login', slow.answer, { body: { user: karim } });
  const overtaken = expect(page.signIn()).rejects.toThrow('Session changed during sign-in');
  // Lets the first login take the held answer. Otherwise it would not be certain which sign-in
  // gets which business.
  await page.platform.settle();
  await page.signIn();
  slow.release();
  await overtaken;
  expect(uploader.session()).toMatchObject({ tenantId: karim.tenant_id });
  expect(page.events).toEqual([]);
});

test('typing the password again disturbs nothing, and checks of the earlier sign-in still end', async () => {
  const { uploader, network } = page;
  await page.signIn();
  // Remembers the present sign-in; calling the result later throws if another one has taken its
  // place.
  const check = uploader.captureAuthentication();
  const report = heldAnswer({ total: 1 });
  network.answer('GET /api/x', report.answer);
  const read = uploader.get('/x');
  await page.signIn();
  report.release();
  expect(await read).toEqual({ total: 1 });
  // The open read survived because person and business are the same. The check is stricter and
  // tells one sign-in from the next.
  expect(check).toThrow(expect.objectContaining({ code: 'API_SESSION_CHANGED' }));
});

test('a sign-up founds the business in the currency and zone of its owner', async () => {
  const { uploader, network } = page;
  network.answer('POST /api/auth/signup', { body: { user: karim, recovery_codes: ['one', 'two'] } });
  // 14 letters and one emoji are 15 characters, just enough. Counted by `length` it would be 16.
  const passphrase = `${'a'.repeat(14)}😀`;
  const location = { country_code: 'PK', subdivision: 'Punjab', registration_status: 'registered' };
  const signedUp = await uploader.signUp('k@x.pk', passphrase, '', 'pkr', location);
  expect(signedUp).toMatchObject({ role: 'owner', recoveryCodes: ['one', 'two'] });
  // The empty name became `My Business` and `pkr` became `PKR`. The whole body is compared, so an
  // extra field would fail too.
  expect(network.requests[0]?.body).toEqual({
    email: 'k@x.pk',
    password: passphrase,
    shop_name: 'My Business',
    currency: 'PKR',
    ...location,
    timezone: uploader.phoneTimeZone(),
  });

  network.answer('POST /api/auth/signup', { status: 409, body: { error: 'Taken' } });
  await expect(uploader.signUp('k@x.pk', passphrase, 'Shop', 'rupees')).rejects.toThrow(
    'An account already exists for that email. Sign in instead.',
  );
  // `rupees` is no currency code. It is left out of the request, and the sign-up is still sent.
  expect(network.requests.at(-1)?.body).not.toHaveProperty('currency');
});

test('a recovery code signs in with the new password', async () => {
  const { uploader, network } = page;
  const recover = () => uploader.recoverWithCode('k@x.pk', 'code', 'a new long passphrase');
  // One answer for each call below, in this order. The first two have no text of their own, so the
  // messages must come from the status.
  network.answer(
    'POST /api/auth/recover',
    { status: 401 },
    { status: 429 },
    { body: {} },
    { body: { user: karim, recovery_codes_remaining: 9 } },
  );
  await expect(recover()).rejects.toThrow('That email and recovery code were not accepted.');
  await expect(recover()).rejects.toThrow('Too many attempts. Wait a minute and try again.');
  await expect(recover()).rejects.toThrow('The server did not return a session.');
  expect(await recover()).toEqual({ shopName: 'Karim General Store', remaining: 9 });
  expect(uploader.isAuthenticated()).toBe(true);
});

test('a switch opens the other business, or ends the session when it cannot be verified', async () => {
  const { uploader, network, asked, events, openBook } = page;
  await page.signIn();
  const before = network.requests.length;
  await uploader.switchShop(karim.tenant_id);
  // Karim is already in this business, so the switch is done without a request.
  expect(asked(before)).toEqual([]);
  network.answer('POST /api/auth/switch-shop', { body: { user: otherShop } });
  network.answer('GET /api/auth/me', { body: { ...me, ...otherShop } });
  await uploader.switchShop(otherShop.tenant_id);
  expect(uploader.session()).toMatchObject({ shopName: 'Second shop', email: 'karim@example.pk' });
  expect(context()?.tenantId).toBe(otherShop.tenant_id);

  // The page that is loaded next asks for the PIN: nobody enters it twice.
  openBook.mockClear();
  network.answer('POST /api/auth/switch-shop', { body: { user: karim } });
  network.answer('GET /api/auth/me', { body: me });
  // With `reloads` the context moves to the other business but the book stays closed, since the
  // next page opens it. The earlier calls were cleared above, so the empty list speaks of this
  // switch alone.
  await uploader.switchShop(karim.tenant_id, { reloads: true });
  expect([context()?.tenantId, openBook.mock.calls]).toEqual([karim.tenant_id, []]);

  // The business is the right one, but the user is `sana` instead of `karim`, and that alone ends
  // the session.
  network.answer('POST /api/auth/switch-shop', { body: { user: { ...otherShop, id: 'sana' } } });
  await expect(uploader.switchShop(otherShop.tenant_id)).rejects.toThrow(
    'The new business identity could not be verified',
  );
  // The list covers the whole test: the two switches that worked announced nothing, and the failed
  // one is the single entry.
  expect(events).toEqual(['zarlen:session-cleared']);
});

test('who signs in again on an open page stays in its business, whichever was entered last', async () => {
  const { uploader, network, signIn } = page;
  await signIn();
  const before = context();
  // The login lands in the second shop while the page holds the first one's book. The sign-in then
  // switches back, and the context remains the same object.
  network.answer('POST /api/auth/login', { body: { user: otherShop } });
  network.answer('POST /api/auth/switch-shop', { body: { user: karim } });
  expect(await signIn()).toMatchObject({ tenantId: karim.tenant_id, shopName: 'Karim General Store' });
  expect(context()).toBe(before);

  // Who was shut out of it meanwhile comes into the other one.
  network.answer('POST /api/auth/switch-shop', { status: 403, body: { error: 'You do not belong to this business.' } });
  // `/me` must now name the second shop as well, because a sign-in is refused when its business
  // differs from the one in the login answer.
  network.answer('GET /api/auth/me', { body: { ...me, ...otherShop } });
  await signIn();
  expect(uploader.session()).toMatchObject({ shopName: 'Second shop' });
});

test('who acts right when the connection is back is recognised, and the page that asks at the same time is signed in, too', async () => {
  const { uploader, network, asked } = openPage();
  network.cut();
  // Without a connection both calls settle with a plain "no" instead of throwing.
  expect([await uploader.restoreFromServer(), await uploader.isRecognised()]).toEqual([null, false]);
  network.restore();
  const [isRecognised, session] = await Promise.all([uploader.isRecognised(), uploader.restoreFromServer()]);
  expect([isRecognised, session?.tenantId]).toEqual([true, karim.tenant_id]);
  // The count covers the whole test: the two calls shared one request, and the attempts without a
  // connection added none.
  expect(asked().filter((route) => route === 'GET /api/auth/me')).toHaveLength(1);
});

test('after a reload the cookie signs in, once with the answer that was asked for early', async () => {
  // Stubbed before the page is opened, so that it is there when the uploader is created.
  vi.stubGlobal('ZarlenEarlyShell', {});
  const { uploader, network, asked, platform } = openPage();
  expect(uploader.isAuthenticated()).toBe(false);
  const restored = uploader.restoreFromServer();
  expect(await uploader.isRecognised()).toBe(true);
  expect(await restored).toMatchObject({ tenantId: karim.tenant_id, role: 'owner' });
  const reads = () => asked().filter((route) => route === 'GET /api/auth/me').length;
  expect(reads()).toBe(1);
  await uploader.restoreFromServer();
  // The early answer is used up after one restore. This one has to ask anew, or a session that
  // ended meanwhile would go unnoticed.
  expect(reads()).toBe(2);
  network.answer('GET /api/auth/me', { status: 503, body: { error: '40% is done.', code: 'BOOK_RENEWED' } });
  // The elements are evaluated from left to right, so `isUnanswered` tells about the restore just
  // before it.
  expect([await uploader.restoreFromServer(), uploader.isUnanswered()]).toEqual([null, true]);
  network.cut();
  await platform.settle();
  expect([await uploader.restoreFromServer(), uploader.isUnanswered()]).toEqual([null, true]);
  // Neither the 503 nor the lost line says that the session is over, so it stays.
  expect(uploader.isAuthenticated()).toBe(true);
  network.restore();
  network.answer('GET /api/auth/me', { status: 401, body: { error: 'Sign in.', code: 'AUTH_REQUIRED' } });
  // A 401 also restores nobody, but it is a real answer, and so `isUnanswered` turns false.
  expect([await uploader.restoreFromServer(), uploader.isUnanswered()]).toEqual([null, false]);
});

test.each([
  ['no answer', 'GET /api/regulated-stock-access', connectionLost()],
  ['a book that does not open', 'book', new Error('The script did not load')],
])('a restore that ends with %s leaves nobody signed in, and the offline identity alone', async (_, what, error) => {
  // Serves both rows: as the network's answer it drops the request, as the book's implementation
  // it makes the opening throw.
  const fail = () => {
    throw error;
  };
  if (what === 'book') page.openBook.mockImplementation(fail);
  else page.network.answer(what, fail);
  // The restore gives null instead of passing the error on, and leaves neither a session nor a
  // context half set up.
  expect(await page.uploader.restoreFromServer()).toBeNull();
  expect(page.uploader.session()).toBeNull();
  expect(context()).toBeNull();
  expect(page.events).toEqual([]);
});

test('a sign-out that the server missed keeps the cookie out, and is repeated', async () => {
  const { uploader, network, platform, asked, events } = page;
  const { local } = platform.storage;
  await page.signIn();
  network.cut();
  await expect(uploader.signOut()).rejects.toThrow('Failed to fetch');
  expect(events).toEqual(['zarlen:session-cleared']);
  // The mark outlasts the failed request. While it is set, a restore asks nothing, since the
  // cookie could still be good and would sign Karim in again.
  expect(local.read('zarlen_logout_pending')).toBe('1');
  const before = network.requests.length;
  expect(await uploader.restoreFromServer()).toBeNull();
  expect(asked(before)).toEqual([]);

  // Set before the line returns, so that the repeated sign-out meets it. A 401 counts as signed
  // out, and the mark is removed.
  network.answer('POST /api/auth/logout', { status: 401 });
  network.restore();
  // Nothing is called here: the return of the connection alone sends the sign-out again.
  await platform.settle();
  expect(asked(before)).toEqual(['POST /api/auth/logout']);
  expect(local.read('zarlen_logout_pending')).toBeNull();
});

test('a sign-out is done at once, and the next sign-in waits for its answer', async () => {
  const { uploader, network, asked, platform } = page;
  await page.signIn();
  const goodbye = heldAnswer({});
  network.answer('POST /api/auth/logout', goodbye.answer);
  const before = network.requests.length;
  const left = uploader.signOut();
  // Checked without awaiting the sign-out: the page is signed out before the server has said
  // anything.
  expect(uploader.isAuthenticated()).toBe(false);
  const back = page.signIn();
  await platform.settle();
  // The new login is held back. If it overtook the sign-out, the late sign-out could end the
  // session just begun.
  expect(asked(before)).toEqual(['POST /api/auth/logout']);
  goodbye.release();
  await Promise.all([left, back]);
  expect(uploader.isAuthenticated()).toBe(true);
  expect(platform.storage.local.read('zarlen_logout_pending')).toBeNull();
});

test('a new sign-in on a phone ends the session that it replaces', async () => {
  const phone = openPage({ phone: fakePhone().bridge });
  await phone.signIn();
  phone.network.answer('POST /api/auth/login', { status: 401 }, { body: { user: karim, token: 'bearer-2' } });
  phone.network.answer('POST /api/auth/logout', { status: 401 });
  const before = phone.network.requests.length;
  await expect(phone.signIn()).rejects.toThrow('not accepted');
  // A failed login sends no sign-out, so the session in use is not given up for one that never
  // came.
  expect(phone.asked(before)).toEqual(['POST /api/auth/login']);
  await phone.signIn();
  const ended = phone.network.requests.find(({ path }) => path === '/api/auth/logout');
  // The sign-out must carry the replaced token. With `bearer-2` it would end the new session. Its
  // 401 does not disturb the sign-in.
  expect(ended?.headers.get('authorization')).toBe('Bearer bearer-1');
  expect(phone.uploader.isAuthenticated()).toBe(true);
  expect(globalThis.__ZARLEN_API_TOKEN).toBe('bearer-2');
});
