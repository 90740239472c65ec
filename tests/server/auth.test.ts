/*
 * Covers accounts from sign-up to sign-out through the server's own requests: sessions, limits on
 * guessing, two-step sign-in, recovery codes, changes of password, and the errors of a server that
 * can't start. Each visitor is a browser or phone of its own, while a client from signUp or hire
 * also carries its email and password and can be posted as the body of a sign-in. Restarts show
 * what outlives the process, and moving the server's clock shows what expires. The helper for
 * two-step sign-in at the end plays the part of the authenticator app and follows that same clock.
 */
import { readFile, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { Secret, TOTP } from 'otpauth';
import { expect } from 'vitest';
import { openSqlite } from '../../server/sqlite.ts';
import { startServer } from '../../server/start.ts';
import { type Client, type TestServer, test } from './harness.ts';

const NEW_PASSWORD = 'quite another long password';

test('a new owner is signed in, and stays so over a restart', async ({ server }) => {
  // Some browsers say UTC wherever they are.
  const owner = await server.signUp({ shop_name: 'Bahar Traders', country_code: 'PK', timezone: 'UTC' });
  const identity = await owner.get('/auth/me');
  expect(identity).toMatchObject({
    email: owner.email,
    shop_name: 'Bahar Traders',
    role: 'owner',
    currency: 'PKR',
    timezone: 'Asia/Karachi',
    modules: expect.arrayContaining(['core']),
  });
  // Asked for before the restart, since the book is edited while the restart is under way.
  const path = await server.bookOf(owner);
  await server.restart(async () => {
    const book = openSqlite(path);
    // As an earlier release left it.
    book.run("UPDATE server_business SET timezone = 'UTC'");
    // Without its row the migration counts as not yet run, so the start repeats it and turns UTC
    // back into Asia/Karachi. Otherwise the identity would no longer equal the one read before.
    book.run("DELETE FROM server_migrations WHERE id = '2027-01-01 zone of the country'");
    book.close();
  });
  expect(await owner.get('/auth/me')).toEqual(identity);
  // The restart left the session alone, but 31 days without a request end it.
  server.pass({ days: 31 });
  await expect(owner.get('/auth/me')).rejects.toMatchObject({ status: 401 });
});

test('a sign-up that the browser sends again by itself makes one account, and tells its recovery codes', async ({
  server,
}) => {
  const account = { email: 'zoya@shop.example', password: 'a long password for the test', shop_name: 'Zoya' };
  const send = (change = {}) => server.visitor().post('/auth/signup', { ...account, ...change });
  // Two at the same moment and one later, each from a new visitor without a cookie: all three get
  // the same ten codes, so none of them made a second account or a second set.
  const [first, repeat] = await Promise.all([send(), send()]);
  expect(first.recovery_codes).toHaveLength(10);
  expect([repeat, await send()]).toEqual([first, first]);
  // Email and password together make it a repeat. With another password it is somebody who meets
  // an account that is already there.
  await expect(send({ password: 'another long password' })).rejects.toMatchObject({ code: 'ACCOUNT_EXISTS' });
});

test('sign-up takes real places only, and no passphrase that is easily guessed', async ({ server }) => {
  // An offset such as +05:00 is no place, so it is refused as a zone. The weak passwords are one
  // of 14 characters, one letter repeated, one word twice, digits in a row, and the account's own
  // address in other capitals.
  const cases: [Record<string, unknown>, string][] = [
    [{ currency: 'ABC' }, 'INVALID_FIELD'],
    [{ timezone: 'Asia/Atlantis' }, 'INVALID_FIELD'],
    [{ timezone: '+05:00' }, 'INVALID_FIELD'],
    [{ country_code: 'XQ' }, 'INVALID_FIELD'],
    [{ registration_status: 'maybe' }, 'INVALID_FIELD'],
    [{ email: 'nobody' }, 'INVALID_FIELD'],
    [{ password: 'fourteen signs' }, 'WEAK_PASSWORD'],
    [{ password: 'aaaaaaaaaaaaaaaaaaaa' }, 'WEAK_PASSWORD'],
    [{ password: 'Password password' }, 'WEAK_PASSWORD'],
    [{ password: '123456789012345' }, 'WEAK_PASSWORD'],
    [{ password: 'Me@Long-Address.Example', email: 'me@long-address.example' }, 'WEAK_PASSWORD'],
  ];
  for (const [details, code] of cases) {
    // The details serve as the message, so a failure names the case it belongs to.
    await expect(server.signUp(details), JSON.stringify(details)).rejects.toMatchObject({ status: 422, code });
  }
  const owner = await server.signUp({ currency: 'usd', country_code: 'US', timezone: 'America/New_York' });
  expect(await owner.get('/auth/me')).toMatchObject({ currency: 'USD', timezone: 'America/New_York' });
  // Spaces and capitals make no new address: this one meets the account that exists and gets 409.
  await expect(server.signUp({ email: ` ${owner.email.toUpperCase()}` })).rejects.toMatchObject({ status: 409 });
});

test('a browser gets a cookie that no script reads, the phone a token, and neither lies readable on the disk', async ({
  server,
}) => {
  const owner = await server.signUp();
  const inBrowser = await server.visitor().send('POST', '/auth/login', owner);
  const cookie = inBrowser.headers.get('set-cookie') ?? '';
  // The pattern ends at SameSite, so over plain http the cookie must not carry Secure; a browser
  // could refuse to keep it then.
  expect(cookie).toMatch(/; Path=\/api; HttpOnly; SameSite=Strict$/);
  expect(await inBrowser.json()).not.toHaveProperty('token');

  // Makes the phone's sign-in plainly the latest; its session is expected ahead of the two from
  // the web, the sign-up and the browser.
  server.pass({ minutes: 1 });
  const phone = server.visitor('android');
  const { token } = await phone.post('/auth/login', owner);
  expect((await phone.get('/auth/sessions')).sessions).toMatchObject([
    { platform: 'android', current: true },
    { platform: 'web' },
    { platform: 'web' },
  ]);
  const { secret } = await owner.post('/auth/mfa/setup');
  await server.restart();
  // Read as latin1, each byte becomes one character, so a binary file can be searched for text.
  const disk = await readFile(join(server.dataDir, 'people.sqlite'), 'latin1');
  // That the address is found proves that the right file was read with the account in it. Without
  // this, the missing secrets below would prove nothing.
  expect(disk).toContain(owner.email);
  // The second part of the split is what stands between the first equals sign and the first
  // semicolon: the value of the cookie.
  for (const hidden of [token, cookie.split(/[=;]/)[1], secret, owner.password]) expect(disk).not.toContain(hidden);

  expect(await phone.post('/auth/sessions/end-others')).toEqual({ ended: 2 });
  await expect(owner.get('/auth/me')).rejects.toMatchObject({ status: 401 });
  await phone.post('/auth/logout');
  await expect(phone.get('/auth/me')).rejects.toMatchObject({ status: 401 });
  // Signing out without a session is no error, so repeating it does no harm.
  await phone.post('/auth/logout');

  // The server itself still listens on http. The https origin is how it learns that the browser's
  // side is encrypted, and then the cookie does carry Secure.
  const origin = server.url.replace('http', 'https');
  const encrypted = await server.visitor().send('POST', '/auth/login', owner, { origin });
  expect(encrypted.headers.get('set-cookie')).toMatch(/; Secure$/);
});

test('guessing ends after a few tries, also over a restart, and nobody learns who has an account', async ({
  server,
}) => {
  const { email, password } = await server.signUp();
  // Each path is tried with an address that has an account and one that has none. Both get the
  // same number of tries, ten to sign in and five to recover, so the limit gives nothing away
  // either.
  const guesses: [string, Record<string, string>, number][] = [
    ['/auth/login', { email, password: 'wrong' }, 10],
    ['/auth/login', { email: 'nobody@shop.example', password: 'wrong' }, 10],
    ['/auth/recover', { email, code: '0000', new_password: NEW_PASSWORD }, 5],
    ['/auth/recover', { email: 'nobody@shop.example', code: '0000', new_password: NEW_PASSWORD }, 5],
  ];
  for (const [path, body, allowed] of guesses) {
    const guess = () => server.visitor().send('POST', path, body);
    // Sent all at once, so the tries have to be counted correctly while others are under way: of
    // 13 sign-ins exactly 10 are answered with 401 and 3 with 429.
    const answers = await Promise.all(Array.from({ length: allowed + 3 }, guess));
    const refused = answers.filter(({ status }) => status === 401);
    expect(refused, `${path} ${body.email}`).toHaveLength(allowed);
    expect(answers.filter(({ status }) => status === 429)).toHaveLength(3);
  }
  await server.restart();
  const signIn = () => server.visitor().post('/auth/login', { email, password });
  // Even the right password is turned away now, and the restart hasn't cleared the count. The 900
  // seconds are the 15 minutes that pass next.
  await expect(signIn()).rejects.toMatchObject({ status: 429, body: { retry_after: 900 } });
  server.pass({ minutes: 15 });
  expect(await signIn()).toHaveProperty('user');
});

test('behind a proxy a stranger who guesses shuts out nobody else, whatever address they claim', async ({ server }) => {
  const { email, password } = await server.signUp();
  const from = (address: string, body: object) =>
    server.visitor().send('POST', '/auth/login', body, { 'x-forwarded-for': address });
  const guess = (address: string) => from(address, { email, password: 'wrong' }).then(({ status }) => status);
  // In the first header the last address stays the same and the claimed one before it changes, so
  // the last must be what counts. In the second the first four groups stay the same, 2001:db8:0:7,
  // and that whole network counts as one.
  for (let guesses = 0; guesses < 10; guesses += 1) {
    expect(await guess(`198.51.100.${guesses}, 203.0.113.9`)).toBe(401);
    // Whoever has one of the new addresses has as many more as they like.
    expect(await guess(`2001:db8:0:7::${guesses}`)).toBe(401);
  }
  // The eleventh guess from each is stopped. The second is the same network in another spelling,
  // where the double colon stands for a single group of zeros.
  expect([await guess('198.51.100.77, 203.0.113.9'), await guess('2001:0db8::7:1:2:3:4')]).toEqual([429, 429]);
  // The neighbouring address and the neighbouring network still get in with the right password,
  // though twenty guesses were made at this very account.
  for (const address of ['203.0.113.10', '2001:db8:0:8::1']) {
    expect((await from(address, { email, password })).status, address).toBe(200);
  }
});

test('guesses in the shop shut out nobody who has signed in in that browser, nor whoever is hired today', async ({
  server,
}) => {
  const owner = await server.signUp();
  // The owner's client keeps standing for a browser in which somebody has signed in, even after
  // signing out.
  await owner.post('/auth/logout');
  const statusOf = (client: Client, email: string, password = 'wrong') =>
    client.send('POST', '/auth/login', { email, password }).then(({ status }) => status);
  // One more than the ten tries at a single account, and then 61 more, each for a different
  // address: 72 wrong guesses from the same place.
  for (let at = 0; at < 11; at += 1) await statusOf(server.visitor(), owner.email);
  for (let at = 0; at < 61; at += 1) await statusOf(server.visitor(), `somebody${at}@shop.example`);
  // The same account and password at the same moment: refused in a new browser, accepted in the
  // one the owner has used before.
  expect(await statusOf(server.visitor(), owner.email, owner.password)).toBe(429);
  expect(await statusOf(owner, owner.email, owner.password)).toBe(200);

  const hired = { username: 'cashier@shop.example', role: 'cashier', password: 'a password for the first day' };
  await owner.post('/users', hired);
  // The cashier's first sign-in comes from a browser that nobody has used, after all those
  // guesses, and still goes through.
  expect(await statusOf(server.visitor(), hired.username, hired.password)).toBe(200);
  for (let at = 0; at < 11; at += 1) await statusOf(server.visitor(), hired.username);
  expect(await statusOf(server.visitor(), hired.username, hired.password)).toBe(429);
  await owner.post('/auth/logout');
  // At the till of the shop, where only the owner has signed in so far.
  expect(await statusOf(owner, hired.username, hired.password)).toBe(200);
  // A known browser isn't free to guess either: it has ten tries of its own at the account, and
  // the eleventh gets 429.
  for (let at = 0; at < 10; at += 1) expect(await statusOf(owner, owner.email)).toBe(401);
  expect(await statusOf(owner, owner.email)).toBe(429);
});

test('two-step sign-in asks for a code, takes each once, and a recovery code in its place', async ({ server }) => {
  const owner = await server.signUp();
  const { codes, code } = await turnOnTwoSteps(server, owner);
  expect(await owner.get('/auth/mfa')).toEqual({
    enabled: true,
    enrolled_at: server.now().toISOString(),
    recovery_codes_remaining: 10,
  });

  const start = async () => (await server.visitor().post('/auth/login', owner)).mfa_token;
  const finish = (mfa_token: string, code: string) => server.visitor().post('/auth/mfa/verify', { mfa_token, code });
  const rejected = { status: 422, code: 'MFA_CODE_REJECTED' };
  // The code of this moment was already spent on turning two-step sign-in on, so it is rejected
  // here. Thirty seconds later the app shows a new one.
  const first = await start();
  await expect(finish(first, code())).rejects.toMatchObject(rejected);
  server.pass({ seconds: 30 });
  const now = code();
  // As an Urdu keyboard writes it.
  const typed = ` ${now.slice(0, 3)} ${now.slice(3)}`.replace(/\d/g, (digit) => '۰۱۲۳۴۵۶۷۸۹'.charAt(Number(digit)));
  expect(await finish(first, typed)).toHaveProperty('user');
  // The mfa_token was used up by the sign-in that worked, so it fails before the code matters.
  // With a fresh token, the next line shows that the code is spent too.
  await expect(finish(first, now)).rejects.toMatchObject({ code: 'MFA_EXPIRED' });
  await expect(finish(await start(), now)).rejects.toMatchObject(rejected);
  // A recovery code is taken in small letters as well. It leaves 9 of 10 and doesn't work again.
  expect(await finish(await start(), codes[0].toLowerCase())).toMatchObject({ recovery_codes_remaining: 9 });
  await expect(finish(await start(), codes[0])).rejects.toMatchObject(rejected);
});

test('one code proves who turns two-step sign-in off, and turns it off', async ({ server }) => {
  const owner = await server.signUp();
  const { code } = await turnOnTwoSteps(server, owner);
  // By then the proof that came with signing up has lapsed, so turning it off first asks for the
  // password and a code.
  server.pass({ minutes: 11 });
  const turnOff = () => owner.post('/auth/mfa/disable', { code: code() });
  await expect(turnOff()).rejects.toMatchObject({ code: 'STEP_UP_REQUIRED' });
  const prove = (proof: object) => owner.post('/auth/step-up', { password: owner.password, ...proof });
  await expect(prove({})).rejects.toMatchObject({ status: 403, code: 'MFA_CODE_REQUIRED' });
  await expect(prove({ code: '000000' })).rejects.toMatchObject({ status: 403, code: 'STEP_UP_FAILED' });
  // The clock stands at the same moment, so this is the same code that the refused attempt carried
  // and that turnOff sends again. Were it spent by the proof, the owner would have to wait for the
  // next one.
  await prove({ code: code() });
  await turnOff();
  expect(await owner.get('/auth/mfa')).toMatchObject({ enabled: false, enrolled_at: null });
});

test('a recovery code sets a new password once, and ends every other session', async ({ server }) => {
  const owner = await server.signUp();
  const { recovery_codes: old } = await owner.post('/auth/recovery-codes');
  // A new set replaces the one before it, so a code from the first no longer works.
  const { recovery_codes: codes } = await owner.post('/auth/recovery-codes');
  const recover = (code: string, new_password = NEW_PASSWORD) =>
    server.visitor().post('/auth/recover', { email: owner.email, code, new_password });
  await expect(recover(old[0])).rejects.toMatchObject({ status: 401 });
  const entered = await recover(codes[0]);
  expect(entered).toMatchObject({ user: { role: 'owner' }, recovery_codes_remaining: 9 });
  // Same code and same new password: it counts as a repeat and gets the first answer again, with 9
  // codes left. With a different password the spent code is refused.
  expect(await recover(codes[0]), 'sent again by the browser itself').toEqual(entered);
  await expect(recover(codes[0], 'yet another long password')).rejects.toMatchObject({ status: 401 });
  await expect(owner.get('/auth/me')).rejects.toMatchObject({ status: 401 });
  await expect(server.visitor().post('/auth/login', owner)).rejects.toMatchObject({ status: 401 });
  await server.visitor().post('/auth/login', { email: owner.email, password: NEW_PASSWORD });

  const browser = server.visitor();
  await browser.post('/auth/login', { email: owner.email, password: NEW_PASSWORD });
  // Recovering ends the session this browser is sending, and the same answer has to give it a new
  // one. If the old cookie won, the next request would get 401.
  await browser.post('/auth/recover', { email: owner.email, code: codes[1], new_password: owner.password });
  expect(await browser.get('/auth/me'), 'in a browser whose session ended with it').toMatchObject({ role: 'owner' });
});

test('who proves the password again keeps session and business, for the requests that are under way', async ({
  server,
}) => {
  const worker = await server.hire(await server.signUp(), 'accountant');
  // Kept as a raw answer from before the second sign-in, to compare the identity with afterwards.
  const tab = await worker.send('GET', '/auth/me');
  const elsewhere = server.visitor();
  await elsewhere.post('/auth/login', worker);
  const { shops } = await elsewhere.get('/auth/shops');
  // Elsewhere the same person moves to their other business. A sign-in that simply took the last
  // one used would now carry the first browser there as well.
  await elsewhere.post(
    '/auth/switch-shop',
    shops.find(({ current }: { current: boolean }) => !current),
  );

  expect(await worker.post('/auth/login', worker)).toMatchObject({ user: { role: 'accountant' } });
  expect(await worker.get('/auth/me')).toEqual(await tab.json());
  // The first browser's session and the one elsewhere: proving the password again added no third.
  expect((await worker.get('/auth/sessions')).sessions).toHaveLength(2);
});

test('a clock that ran ahead and was set right leaves nobody out and nothing open', async ({ server }) => {
  const owner = await server.signUp();
  // Everything up to the step back is recorded 900 days ahead. The old session has run out by
  // then, so the owner signs in anew.
  server.pass({ days: 900 });
  await owner.post('/auth/login', owner);
  const { code } = await turnOnTwoSteps(server, owner);
  for (let guess = 0; guess < 10; guess += 1) {
    await server.visitor().send('POST', '/auth/login', { email: owner.email, password: 'wrong' });
  }
  server.pass({ days: -900 });
  // The proof was given at a time that now lies ahead, and must not count as recent until the
  // clock gets there again.
  await expect(owner.post('/auth/recovery-codes')).rejects.toMatchObject({ code: 'STEP_UP_REQUIRED' });
  // The code spent on turning two-step sign-in on belongs to a later time than this one. Taking
  // only codes newer than the last would shut the owner out for 900 days.
  await owner.post('/auth/step-up', { password: owner.password, code: code() });
  // The ten wrong guesses were made ahead as well. They don't hold up this sign-in, which gets as
  // far as the second step.
  expect(await server.visitor().post('/auth/login', owner)).toMatchObject({ mfa_required: true });
  // The session ends after 31 days by the corrected clock, though it was begun at a date far
  // ahead.
  server.pass({ days: 31 });
  await expect(owner.get('/auth/me')).rejects.toMatchObject({ status: 401 });
});

test('a password changes for somebody who knows it', async ({ server }) => {
  const owner = await server.signUp();
  const change = (current_password: string, new_password = NEW_PASSWORD) =>
    owner.post('/auth/change-password', { current_password, new_password });
  // Each refusal leaves the old password valid, which is why the last change can still prove
  // itself with it.
  await expect(change('wrong')).rejects.toMatchObject({ status: 403 });
  await expect(change(owner.password, 'short')).rejects.toMatchObject({ code: 'WEAK_PASSWORD' });
  await expect(change(owner.password, owner.password)).rejects.toMatchObject({ code: 'PASSWORD_UNCHANGED' });
  await change(owner.password);
  await server.visitor().post('/auth/login', { email: owner.email, password: NEW_PASSWORD });
});

test('a server that cannot start says why', async ({ server }) => {
  const port = Number(new URL(server.url).port);
  const file = join(server.dataDir, 'a file');
  // A plain file where the server needs a folder, so it can't write there.
  await writeFile(file, '');
  // The running test server holds its own folder, and a second one must not open the same books.
  await expect(startServer({ dataDir: server.dataDir })).rejects.toMatchObject({ code: 'DATA_FOLDER_IN_USE' });
  await expect(startServer({ dataDir: file })).rejects.toMatchObject({ code: 'DATA_FOLDER_UNWRITABLE' });
  const free = join(server.dataDir, 'free');
  await expect(startServer({ dataDir: free, port })).rejects.toMatchObject({ code: 'PORT_TAKEN' });
  await expect(startServer({ dataDir: free, port: Number.NaN })).rejects.toMatchObject({ code: 'PORT_UNUSABLE' });
  // Starts in the very folder of the two refused attempts, so those must have let go of it.
  // Closing it frees the folder for the start after next.
  await (await startServer({ dataDir: free })).close();
  await writeFile(join(free, 'people.sqlite'), 'no book at all, but something quite different');
  await expect(startServer({ dataDir: free })).rejects.toMatchObject({ code: 'DATA_FOLDER_UNREADABLE' });
});

async function turnOnTwoSteps(server: TestServer, owner: Client) {
  const { secret } = await owner.post('/auth/mfa/setup');
  const app = new TOTP({ secret: Secret.fromBase32(secret) });
  // Made for the server's time and not the machine's, so the codes move on with server.pass and
  // stay the same while it stands still.
  const code = () => app.generate({ timestamp: server.now().getTime() });
  // Turning it on spends the code of this moment, so a caller has to let 30 seconds pass before
  // code() gives one that is accepted for a sign-in.
  const { recovery_codes: codes } = await owner.post('/auth/mfa/enable', { code: code() });
  return { codes, code };
}
