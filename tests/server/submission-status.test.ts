/*
 * Exercises the questions a client can ask about a write whose answer it lost: whether it is
 * missing, in progress, completed or given up. Each test sends a write under an idempotency key
 * and then describes the same write to `/submission-status`, by key, method, path and body. The
 * shared constants keep the write and the question alike, and the tests vary one part at a time to
 * see what still counts as the same write.
 */
import { expect } from 'vitest';
import { uuidv7 } from '../../packages/shared/uuid.ts';
import { defineRoutes, post } from '../../server/http/route.ts';
import { startTestServer, test } from './harness.ts';

const key = 'recovery-1';
const body = { timezone: 'Asia/Dubai' };
const sent = { key, method: 'PUT', path: '/settings/timezone', body };
const missing = { state: 'missing' };

test('a lost answer can be asked for, by whoever sent the write and by nobody else', async ({ server }) => {
  const owner = await server.signUp();
  const partner = await server.hire(owner, 'admin');
  expect(await owner.post('/submission-status', sent)).toEqual(missing);

  const answer = await owner.put('/settings/timezone', body, { 'idempotency-key': key });
  const completed = { state: 'completed', response_status: 200, response_body: answer };
  expect(await owner.post('/submission-status', sent)).toEqual(completed);

  // The same key leads to nothing for another user or another path. With the same user, key and
  // path but a different body, the question is a conflict and not merely missing.
  expect(await partner.post('/submission-status', sent)).toEqual(missing);
  expect(await owner.post('/submission-status', { ...sent, path: '/settings' })).toEqual(missing);
  const other = { ...sent, body: { timezone: 'UTC' } };
  await expect(owner.post('/submission-status', other)).rejects.toMatchObject({ code: 'IDEMPOTENCY_CONFLICT' });
});

test('a write without a body is found again', async ({ server }) => {
  const owner = await server.signUp();
  // The write was sent with `undefined` as its body, so the question leaves the body out as well.
  const disable = (id: string) => ({ key, method: 'POST', path: `/modules/${id}/disable` });
  await owner.post('/modules/pharmacy/disable', undefined, { 'idempotency-key': key });
  expect(await owner.post('/submission-status', disable('pharmacy'))).toMatchObject({ state: 'completed' });
});

test('a refusal that nobody received can be asked for, and binds nobody', async ({ server }) => {
  const owner = await server.signUp();
  const zone = (timezone: string) => ({ ...sent, body: { timezone } });
  const put = (timezone: string) => owner.put('/settings/timezone', { timezone }, { 'idempotency-key': key });
  await expect(put('Nowhere')).rejects.toThrow();
  // The refusal is kept as a completed answer, with its status and error text.
  const refused = { state: 'completed', response_status: 422, response_body: { error: expect.any(String) } };
  expect(await owner.post('/submission-status', zone('Nowhere'))).toMatchObject(refused);
  // After an accepted write another body under the same key is a conflict; after a refusal it is
  // just missing. That is why the corrected zone can go out under the same key below.
  expect(await owner.post('/submission-status', zone('Asia/Dubai'))).toEqual(missing);

  await put('Asia/Dubai');
  expect(await owner.post('/submission-status', zone('Asia/Dubai'))).toMatchObject({ response_status: 200 });

  // Only the last ones are remembered.
  await expect(owner.put('/settings/timezone', {}, { 'idempotency-key': 'old' })).rejects.toThrow();
  // This puts 100 newer refusals on top of `old`, which is then forgotten. `new 0` has only 99
  // newer ones and is still known.
  for (let n = 0; n < 100; n += 1) {
    await expect(owner.put('/settings/timezone', {}, { 'idempotency-key': `new ${n}` })).rejects.toThrow();
  }
  expect(await owner.post('/submission-status', { ...sent, key: 'old', body: {} })).toEqual(missing);
  expect(await owner.post('/submission-status', { ...sent, key: 'new 0', body: {} })).toMatchObject({
    state: 'completed',
  });
});

test('a sale that was refused stays so when its first sending arrives last; saved once more it is judged anew', async ({
  server,
}) => {
  const owner = await server.signUp();
  const cashier = await server.hire(owner, 'cashier');
  const { id: product_id } = await owner.post('/products', { name: 'Tea', purchase_price: '50', selling_price: '120' });
  const sale = { payment_method: 'cash', items: [{ product_id, qty: '1', unit_price: '120' }] };
  // Gives the saved sale, or the bare code when it is refused, so that two refusals can be
  // compared. The key stays the same and only the request id tells one attempt from another.
  const send = (request: string) =>
    cashier.post('/sales', sale, { 'idempotency-key': key, 'x-request-id': request }).catch(({ code }) => code);
  const ask = (request: string) =>
    cashier.post(
      '/submission-status',
      { key, method: 'POST', path: '/sales', body: sale },
      { 'x-request-id': request },
    );

  const refused = await send('first');
  expect(refused).toEqual(expect.any(String));
  // Tea was created without a quantity. The five that come in would now allow the sale, yet the
  // repeated `first` must still get its old refusal.
  await owner.post(`/products/${product_id}/adjust`, { id: uuidv7(), delta: '5', note: 'Came in', date: '2026-03-10' });
  expect(await send('first')).toBe(refused);
  // The refusal belongs to the request id `first`. Under `second` the same key is unknown, so the
  // sale is tried afresh and goes through.
  expect([await ask('first'), await ask('second')]).toMatchObject([{ state: 'completed' }, missing]);
  expect(await send('second')).toMatchObject({ id: expect.any(String) });
});

test('what somebody gives up is refused when it arrives after all; what was accepted before stays', async ({
  server,
}) => {
  const owner = await server.signUp();
  const partner = await server.hire(owner, 'admin');
  const put = (client: typeof owner) => client.put('/settings/timezone', body, { 'idempotency-key': key });
  const giveUp = () => owner.post('/submission-status/give-up', sent);
  // Giving up twice gives the same result, so this call may itself be repeated when its answer is
  // lost.
  expect([await giveUp(), await giveUp()]).toEqual([{ state: 'given_up' }, { state: 'given_up' }]);
  await expect(put(owner)).rejects.toMatchObject({ status: 409, code: 'SUBMISSION_GIVEN_UP' });
  // The late arrival was itself answered, so the question now finds a completed write with status
  // 409, and the setting is unchanged.
  expect(await owner.post('/submission-status', sent)).toMatchObject({ state: 'completed', response_status: 409 });
  expect(await owner.get('/settings')).not.toMatchObject(body);

  // It binds nobody else.
  await put(partner);
  // This write was accepted before it was given up, so it is reported as completed, and sending it
  // again still returns the saved settings.
  expect(await partner.post('/submission-status/give-up', sent)).toEqual({ state: 'completed' });
  expect(await put(partner)).toMatchObject(body);
});

test('a write that is still in work is not called missing', async () => {
  let finish = () => {};
  // The handler waits before it calls `write`, so the request is in work while nothing has been
  // written yet.
  const slow = post('/tools/slow', { who: 'session', ownWrites: true }, async ({ write }) => {
    await new Promise<void>((resolve) => {
      finish = resolve;
    });
    return write(() => ({ done: true }));
  });
  // The slow route has to be handed over at the start, so this test runs a server of its own and
  // closes it in `finally`.
  const server = await startTestServer({ families: [{ default: defineRoutes(slow) }] });
  try {
    const owner = await server.signUp();
    const question = { key, method: 'POST', path: '/tools/slow' };
    const answer = owner.post('/tools/slow', undefined, { 'idempotency-key': key });
    // Until the handler runs, `finish` is an empty function, and calling it then would leave the
    // request waiting for good. The poll first sees the request in work.
    await expect.poll(() => owner.post('/submission-status', question)).toEqual({ state: 'in_progress' });
    expect(await owner.post('/submission-status/give-up', question)).toEqual({ state: 'in_progress' });
    finish();
    expect(await answer).toEqual({ done: true });
    expect(await owner.post('/submission-status', question)).toMatchObject({ response_body: { done: true } });
  } finally {
    await server.close();
  }
});
