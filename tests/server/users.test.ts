/*
 * Tries who may sign in, with what role, and who may change that. An owner's client manages
 * accounts, while separate visitors sign in as those people, so a change made by one is seen
 * through the open session of the other. Later tests cover recovery codes, locks after wrong
 * passwords, the limits of each role, and the audit trail. Several steps move the server's clock,
 * and the steps after them depend on it.
 */
import { expect } from 'vitest';
import { type Answer, test } from './harness.ts';

/**
 * Shared by the accounts that the tests create, and also the text that must not turn up in the
 * audit log.
 */
const password = 'rainy days in Lahore';

test('an owner takes somebody on, changes the role, and shuts them out', async ({ server }) => {
  const owner = await server.signUp();
  const account = { username: 'sana@shop.example', role: 'cashier', password };
  const made = await owner.post('/users', account);
  expect(made).toMatchObject({ username: account.username, role: 'cashier', active: true, locked_until: null });
  await expect(owner.post('/users', account)).rejects.toMatchObject({ code: 'ALREADY_STAFF' });

  const sana = server.visitor();
  await sana.post('/auth/login', { email: account.username, password });
  expect(await sana.get('/auth/me')).toMatchObject({ role: 'cashier' });
  await expect(sana.get('/users')).rejects.toMatchObject({ status: 403 });
  await owner.put(`/users/${made.id}`, { username: account.username, role: 'manager', active: 1 });
  // Sana did not sign in again: the new role applies to the session she already has.
  expect(await sana.get('/auth/me')).toMatchObject({ role: 'manager' });

  await owner.put(`/users/${made.id}`, { role: 'manager', active: 0 });
  // Deactivation ends the open session with 401, while a new sign-in with the right password gets
  // 409.
  await expect(sana.get('/auth/me')).rejects.toMatchObject({ status: 401 });
  await expect(sana.post('/auth/login', { email: account.username, password })).rejects.toMatchObject({ status: 409 });
  // Their devices hear that this is about them, by whatever way they ask, and keep no book open. Others hear nothing of it.
  const login = await sana.send('POST', '/auth/login', { email: account.username, password });
  // What a device still knows of its last user. A visitor without a session sends it along as
  // headers, so that the server can tell whom the refusal concerns.
  const kept = { 'x-kept-tenant': (await owner.get('/auth/me')).tenant_id, 'x-kept-user': made.id };
  const asked = await server.visitor().send('GET', '/auth/me', undefined, kept);
  const stranger = await server.visitor().send('GET', '/auth/me');
  // Sana's old session, her refused sign-in and the visitor with the headers are all told her id;
  // the stranger, who sent none, gets no such field.
  const told = [await sana.send('GET', '/auth/me'), login, asked, stranger].map(
    async (one) => (await one.json()).ended_for,
  );
  expect(await Promise.all(told)).toEqual([made.id, made.id, made.id, undefined]);
  expect(await owner.get('/users')).toMatchObject([{ role: 'owner' }, { id: made.id, active: false }]);
  const { logs } = await owner.get(`/audit-logs/user/${made.id}`);
  // This list runs from old to new, so the last record is the deactivation.
  expect(logs.at(-1)).toMatchObject({ before_state: { active: true }, after_state: { active: false } });
  expect(JSON.stringify(logs)).not.toContain(password);
});

test('recovery codes end with a password that somebody else knew', async ({ server }) => {
  const owner = await server.signUp();
  const { id, username: email } = await owner.post('/users', {
    username: 'sana@shop.example',
    role: 'cashier',
    password,
  });
  // Signs in with the password given and draws a fresh sheet of codes. Returns the client, still
  // signed in, and the first code.
  const fetchCode = async (known: string) => {
    const client = server.visitor();
    await client.post('/auth/login', { email, password: known });
    return [client, (await client.post('/auth/recovery-codes')).recovery_codes[0]];
  };
  // Comes from a new visitor each time, so no session helps and the code alone decides.
  const recover = (code: string) =>
    server.visitor().post('/auth/recover', { email, code, new_password: 'a stranger at the door' });

  const [sana, ofTheOwner] = await fetchCode(password);
  const own = 'the river is high in July';
  // The owner chose the first password and could have drawn codes with it. Once Sana sets her own,
  // those codes are void.
  await sana.post('/auth/change-password', { current_password: password, new_password: own });
  await expect(recover(ofTheOwner)).rejects.toMatchObject({ status: 401 });

  const [, ofAThief] = await fetchCode(own);
  // The same the other way round: a password set by the owner voids the codes drawn under the one
  // before.
  await owner.put(`/users/${id}`, { role: 'cashier', password });
  await expect(recover(ofAThief)).rejects.toMatchObject({ status: 401 });

  // Who alone knew the last password keeps the sheet.
  const { recovery_codes: sheet } = await owner.post('/auth/recovery-codes');
  // The owner's password was not set by anybody else, so the sheet outlives the change, and its
  // first code is accepted below.
  await owner.post('/auth/change-password', { current_password: owner.password, new_password: own });
  await server.visitor().post('/auth/recover', { email: owner.email, code: sheet[0], new_password: password });
});

test('wrong passwords lock an account until somebody opens it', async ({ server }) => {
  const owner = await server.signUp();
  const { id, username: email } = await owner.post('/users', {
    username: 'ali@shop.example',
    role: 'viewer',
    password,
  });
  const ali = server.visitor();
  // The tenth wrong try is still answered with 401; the lock shows from the next one on, even with
  // the right password.
  for (let tries = 0; tries < 10; tries++) {
    await expect(ali.post('/auth/login', { email, password: 'a guess' })).rejects.toMatchObject({ status: 401 });
  }
  await expect(ali.post('/auth/login', { email, password })).rejects.toMatchObject({ status: 429 });
  const accountOf = async (one = id) => (await owner.get('/users')).find((account: Answer) => account.id === one);
  expect(await accountOf()).toMatchObject({ failed_attempts: 10, locked_until: '2026-03-10 07:15:00' });
  const { logs } = await owner.get('/audit-logs?entity_type=sign_in&action=refuse');
  // Eleven tries were refused but ten are recorded: the one that met the lock is not among them.
  expect(logs).toHaveLength(10);
  expect(logs[0]).toMatchObject({ reference: email, ip_address: '127.0.0.1' });
  expect(await owner.post(`/users/${id}/unlock`, {})).toMatchObject({ locked_until: null, failed_attempts: 0 });
  await ali.post('/auth/login', { email, password });

  // Guesses at many accounts shut the address that all of them share, but for those of a business that works there.
  const zoya = { email: 'zoya@shop.example', password };
  const stranger = await server.signUp();
  await owner.post('/users', { username: zoya.email, role: 'viewer', password });
  server.pass({ minutes: 20 });
  // Each guess names another account, 0@ to 60@, so no single account collects enough to be
  // locked. It uses send, which hands back a refusal instead of throwing.
  const guess = (_: unknown, at: number) =>
    ali.send('POST', '/auth/login', { email: `${at}@shop.example`, password: 'a guess' });
  await Promise.all(Array.from({ length: 61 }, guess));
  await ali.post('/auth/login', { email, password });
  // Ali's account was not locked by the guesses, and his sign-in just before went through from the
  // same address.
  expect(await accountOf()).toMatchObject({ locked_until: null });
  await server.visitor().post('/auth/login', zoya);
  // The password is right, but this business has not worked from the address, so its owner is
  // turned away.
  await expect(ali.post('/auth/login', stranger)).rejects.toMatchObject({ status: 429 });
});

test('nobody gives more than they may, or takes over an account of another business', async ({ server }) => {
  const owner = await server.signUp();
  const admin = await server.hire(owner, 'admin');
  const list = await owner.get('/users');
  const idOf = (role: string) => list.find((account: Answer) => account.role === role).id;
  const account = { username: 'new@shop.example', password };
  // The calls start while this list is being built, not when the loop reaches them, so no case may
  // count on the outcome of another.
  const cases: [code: string, call: Promise<unknown>][] = [
    ['OWNER_REQUIRED', admin.post('/users', { ...account, role: 'owner' })],
    ['OWNER_REQUIRED', admin.post('/users', { ...account, role: 'accountant' })],
    ['OWNER_REQUIRED', admin.put(`/users/${idOf('owner')}`, { role: 'cashier' })],
    ['OWN_ACCOUNT', owner.put(`/users/${idOf('owner')}`, { role: 'cashier' })],
    // The administrator has a shop of their own, behind the same password.
    ['PASSWORD_NOT_YOURS', owner.put(`/users/${idOf('admin')}`, { role: 'admin', password })],
    ['WEAK_PASSWORD', owner.post('/users', { ...account, role: 'cashier', password: 'short' })],
    ['INVALID_FIELD', owner.post('/users', { ...account, role: 'cashier', username: 'cashier1' })],
    ['USER_NOT_FOUND', owner.put('/users/somebody', { role: 'cashier' })],
  ];
  for (const [code, call] of cases) await expect(call, code).rejects.toMatchObject({ code });

  const neighbour = await server.signUp();
  // Whoever has an account already joins under their existing password, so the typed one must be
  // theirs; a wrong one is refused with 409.
  const join = (typed: string) => owner.post('/users', { username: neighbour.email, role: 'cashier', password: typed });
  await expect(join(password)).rejects.toMatchObject({ status: 409, code: 'ACCOUNT_EXISTS' });
  expect(await join(neighbour.password)).toMatchObject({ username: neighbour.email, role: 'cashier' });
  // Their own shop and the one they have just joined.
  expect((await neighbour.get('/auth/shops')).shops).toHaveLength(2);
});

test('the trail is searched by what occurs in it', async ({ server }) => {
  const owner = await server.signUp();
  await owner.post('/users', { username: 'sana@shop.example', role: 'cashier', password });
  // One at night in Karachi.
  server.pass({ hours: 13 });
  await owner.put('/settings', { phone: '042 111 222' });
  const trail = (query: string) => owner.get(`/audit-logs?${query}`);
  // This list has the newest first. The three records are one each for the sign-in, the new user
  // and the setting.
  expect(await trail('limit=1&offset=0')).toMatchObject({
    logs: [{ entity_type: 'setting', action: 'update', user_email: owner.email }],
    pagination: { total: 3, limit: 1, offset: 0 },
  });
  // The address was written in small letters, so the search does not heed case.
  expect((await trail('q=SANA&action=create')).logs).toMatchObject([{ entity_type: 'user' }]);
  // Days follow the shop's own clock: the setting was changed on 11 March there, the two earlier
  // records belong to 10 March. Both bounds include their day.
  expect((await trail('start_date=2026-03-11')).pagination.total).toBe(1);
  expect((await trail('end_date=2026-03-10')).pagination.total).toBe(2);
  expect((await trail('end_date=2026-03-09')).logs).toEqual([]);
  expect(await owner.get('/audit-logs/facets')).toEqual({
    entity_types: ['setting', 'sign_in', 'user'],
    actions: ['create', 'update'],
    user_ids: [expect.any(String)],
    people: [{ id: expect.any(String), email: owner.email }],
  });
  const roles = await owner.get('/roles');
  expect(roles.find(({ role }: Answer) => role === 'cashier').permissions).toContain('pos.use');
});
