/*
 * Checks what the uploader sends to and accepts from the sync routes. The upload tests follow a
 * batch from the caller to the request: it is copied, checked against the session and the server's
 * abilities, and sent under the device id and data epoch. The pull tests cover sharing a page
 * between books and refusing one that would leave a gap. The common thread is that changes of one
 * person or business never travel under another, and that a doubtful page is refused whole.
 */
import { afterEach, expect, test, vi } from 'vitest';
import type { QueuedOperation } from '../../../../public/shared/uploader.ts';
import type { FakeRequest } from '../../../fakes/network.ts';
import { heldAnswer, me, openPage } from './page.ts';

afterEach(() => vi.unstubAllGlobals());

function sale(id: number, payload: Record<string, unknown> = {}): QueuedOperation {
  return { op_id: `op-${id}`, entity_type: 'sale', operation_type: 'CREATE', entity_id: `s-${id}`, hlc: '', payload };
}

/**
 * Builds the results from the operations in the request, so it fits a batch of whatever size and
 * shows by `op_id` what arrived.
 */
const accept = ({ body }: FakeRequest) => ({
  body: {
    results: (body as { operations: QueuedOperation[] }).operations.map(({ op_id }) => ({ op_id, status: 'applied' })),
  },
});

/**
 * Pushes are accepted unless a test sets another answer, and `asked` lists only what was requested
 * after the sign-in.
 */
async function signedIn() {
  const page = openPage();
  await page.signIn();
  page.network.answer('POST /api/sync/push', accept);
  const before = page.network.requests.length;
  return { ...page, asked: () => page.asked(before) };
}

test('changes go up under the device of the person and the epoch of the book', async () => {
  const { uploader, network, asked } = await signedIn();
  const operations = [sale(1, { total: '10' })];
  const pushed = uploader.pushRaw(operations);
  // Changes the caller's object while the push is under way. The request below must still say 10,
  // so the batch is copied when `pushRaw` is called.
  Object.assign(operations[0]?.payload ?? {}, { total: '0' });
  expect((await pushed).results).toEqual([{ op_id: 'op-1', status: 'applied' }]);
  expect(network.requests.at(-1)?.body).toEqual({
    device_id: uploader.deviceId(),
    data_epoch: 0,
    sent_at: expect.any(Number),
    operations: [sale(1, { total: '10' })],
  });
  expect(asked()).toEqual(['POST /api/sync/push']);
  // An empty batch is answered on the spot, and one over the limit is refused on the spot; the
  // count stays at 1.
  expect(await uploader.pushRaw([])).toEqual({ results: [] });
  await expect(uploader.pushRaw(Array.from({ length: 201 }, (_, at) => sale(at)))).rejects.toThrow(
    'Batch of 201 exceeds the server limit of 200.',
  );
  expect(asked()).toHaveLength(1);
  expect((await uploader.push(Array.from({ length: 201 }, (_, at) => sale(at)))).applied).toHaveLength(201);
  // `push` splits what `pushRaw` refuses: 201 changes go as 200 and 1, two requests on top of the
  // first.
  expect(asked()).toHaveLength(3);
});

test('a sale that the server cannot post yet is not sent', async () => {
  const { uploader, network, asked } = await signedIn();
  // The first status does not list `bank_sale`, the second does. The refusal must not be
  // remembered, or the later push would fail as well.
  network.answer(
    'GET /api/sync/status',
    { body: { financial_intents: {} } },
    { body: { financial_intents: { bank_sale: 1 } } },
  );
  const sales = [sale(1, { payment_method: 'bank' })];
  await expect(uploader.pushRaw(sales)).rejects.toMatchObject({ code: 'SYNC_ENGINE_UPGRADE_REQUIRED' });
  expect(asked()).toEqual(['GET /api/sync/status']);
  expect((await uploader.push(sales)).applied).toHaveLength(1);
});

test('changes queued by one person never go up for the next', async () => {
  const { uploader, network, asked, platform } = await signedIn();
  const status = heldAnswer({ financial_intents: { bank_sale: 1 } });
  network.answer('GET /api/sync/status', status.answer);
  const pushed = expect(uploader.pushRaw([sale(1, { payment_method: 'bank' })])).rejects.toMatchObject({
    code: 'SESSION_CHANGED',
  });
  // Lets the push reach its status question, so that the session ends between the check and the
  // upload.
  await platform.settle();
  uploader.invalidateSession();
  status.release();
  await pushed;
  expect(asked()).toEqual(['GET /api/sync/status']);
  // Even an empty list needs a session, so the sign-in is checked before the contents.
  await expect(uploader.push([])).rejects.toThrow('Sign in before syncing.');
});

test('while another business is being opened, nothing of the last one reaches it', async () => {
  const { uploader, network, platform, asked } = await signedIn();
  const second = { ...me, tenant_id: 'b'.repeat(36), shop_name: 'Second shop' };
  const confirmed = heldAnswer(second);
  network.answer('POST /api/auth/switch-shop', { body: { user: second } });
  network.answer('GET /api/auth/me', confirmed.answer);
  // Not awaited: `/me` is held, which keeps the page between the two businesses for the loop
  // below.
  const switched = uploader.switchShop(second.tenant_id);
  await platform.settle();
  const before = asked();
  // The page still holds the first one's books: their position in the feed would look like a lost past.
  for (const sent of [
    uploader.pull(40),
    uploader.pushRaw([sale(1)]),
    uploader.push([sale(2)]),
    uploader.handshake(),
    uploader.post('/customers', { name: 'Asma' }),
  ]) {
    await expect(sent).rejects.toMatchObject({ code: 'SESSION_CHANGED' });
  }
  // The calls were turned down on the device; not one of them reached the server.
  expect(asked()).toEqual(before);
  confirmed.release();
  await switched;
  // The block lasts only as long as the switch, so uploads work again once the second business is
  // confirmed.
  expect((await uploader.pushRaw([sale(3)])).results).toHaveLength(1);
});

test('a device id of somebody else is replaced, once for each refusal', async () => {
  vi.spyOn(console, 'warn').mockImplementation(() => {});
  const { uploader, network, asked } = await signedIn();
  const foreign = { status: 403, body: { error: 'Not yours', code: 'DEVICE_OWNED_BY_ANOTHER_USER' } };
  // The first batch meets a refusal and then `accept`; the second one starts with a refusal again.
  network.answer('POST /api/sync/push', foreign, accept, foreign);
  const before = uploader.deviceId();
  await uploader.pushRaw([sale(1)]);
  // The new id is introduced by a handshake before the same batch is sent again.
  expect(asked()).toEqual(['POST /api/sync/push', 'POST /api/sync/handshake', 'POST /api/sync/push']);
  expect(uploader.deviceId()).not.toBe(before);
  expect(network.requests.at(-1)?.body).toMatchObject({ device_id: uploader.deviceId() });
  // A refusal that persists reaches the caller instead of starting an endless round of new ids.
  await expect(uploader.pushRaw([sale(2)])).rejects.toMatchObject({ code: 'DEVICE_OWNED_BY_ANOTHER_USER' });
});

test('an upload that nobody answers frees the queue behind it', async () => {
  const { uploader, network, platform } = await signedIn();
  network.answer('POST /api/sync/push', heldAnswer({}).answer);
  const stalled = expect(uploader.pushRaw([sale(1)])).rejects.toMatchObject({ code: 'REQUEST_TIMEOUT' });
  // The answer is never released, so only the uploader's own time limit can end the push within
  // these two minutes.
  await platform.advance(120_000);
  await stalled;
});

test('two books that ask for the same page get it from one request, each a copy', async () => {
  const { uploader, network, asked } = await signedIn();
  network.answer('GET /api/sync/pull', { body: { changes: [{ server_seq: 1 }], cursor: 1, head: 1, has_more: false } });
  // `pull()` means from 0 with a limit of 200, so both calls name the same page.
  const [one, other] = await Promise.all([uploader.pull(), uploader.pull(0, 200)]);
  expect(asked()).toEqual(['GET /api/sync/pull']);
  expect(String(network.requests.at(-1)?.query)).toBe('since=0&limit=200&data_epoch=0');
  // Emptying one caller's list must leave the other's alone, or the second book would miss the
  // change.
  one.changes.length = 0;
  expect(other.changes).toHaveLength(1);
});

test('a full page also serves the book that asks a little later, and the last page is always new', async () => {
  const { uploader, network, asked } = await signedIn();
  vi.stubGlobal('ZarlenDB', { db: {} });
  const full = { changes: [{ server_seq: 1 }], cursor: 1, head: 2, has_more: true };
  network.answer('GET /api/sync/pull', { body: full }, { body: { ...full, cursor: 2, has_more: false } });
  // Each pull is awaited, so none can join a request under way. Page 0 is full and is asked for
  // once; page 1 is the last and is asked for twice: 1 + 2.
  for (const since of [0, 0, 1, 1]) await uploader.pull(since);
  expect(asked()).toHaveLength(3);
});

/**
 * The good page after cursor 10: nothing new, and the cursor stands at the head. The rows below
 * change it one way at a time.
 */
const page = { changes: [], cursor: 10, head: 10, has_more: false };

// A page must not go back, and its cursor must not pass the head. With more to come it has to move
// on, as from 10 to 11, or the book would ask for the same page for ever. An end at 10 with the
// head at 12 would lose what lies between.
test.each([
  ['caught up', page, true],
  ['more to come', { ...page, cursor: 11, head: 12, has_more: true }, true],
  ['no progress', { ...page, head: 12, has_more: true }, false],
  ['a step back', { ...page, cursor: 9 }, false],
  ['a head behind the cursor', { ...page, cursor: 12, head: 11 }, false],
  ['an end before the head', { ...page, head: 12 }, false],
  ['no cursor', { changes: [], head: 10, has_more: false }, false],
  ['no changes', { ...page, changes: undefined }, false],
  ['nothing', undefined, false],
])('a page after cursor 10 with %s', async (_, body, complete) => {
  const { uploader, network } = await signedIn();
  network.answer('GET /api/sync/pull', { body });
  const pulled = uploader.pull(10);
  // A good page comes through unchanged. A bad one rejects as a whole, so the caller gets no
  // changes that it could apply in part.
  if (complete) expect(await pulled).toEqual(body);
  else await expect(pulled).rejects.toThrow('incomplete sync page; no records were applied');
});
