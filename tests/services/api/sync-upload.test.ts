/*
 * Queued operations are cut into batches, sent in order and sorted by what the server
 * acknowledged. The tests check this with fake dependencies that note the size of each batch and
 * the length of each pause, so the course of an upload can be read from two lists. What push
 * couldn't get confirmed ends in failed, which means that it stays queued. The rest covers the
 * checks around it: proof in the answer, abilities the server must declare, and the cursor of a
 * download.
 */
import { expect, test, vi } from 'vitest';
import {
  assertIntents,
  pullArguments,
  push,
  reply,
  requiredIntents,
} from '../../../public/services/api/sync-upload.ts';
import { ApiError } from '../../../public/shared/api-error.ts';
import type { QueuedOperation } from '../../../public/shared/uploader.ts';

function operation(id: number | string, payload: QueuedOperation['payload'] = {}): QueuedOperation {
  return {
    op_id: `op-${id}`,
    entity_type: 'sale',
    operation_type: 'CREATE',
    entity_id: `sale-${id}`,
    hlc: '',
    payload,
  };
}

const queue = (count: number) => Array.from({ length: count }, (_, at) => operation(at));
const accept = (batch: readonly QueuedOperation[], server_seq?: number) => ({
  results: batch.map(({ op_id, entity_id }) => ({ op_id, entity_id, status: 'applied' })),
  server_seq,
});
const refused = (status?: number, code?: string) => new ApiError(`Refused with ${status}`, { status, code });

/** An upload whose batches meet these answers; the last one serves all that follow. */
function upload(...answers: ((batch: readonly QueuedOperation[]) => unknown)[]) {
  const sizes: number[] = [];
  const waits: number[] = [];
  const deps = {
    batchSize: 200,
    current: vi.fn(() => true),
    // Returns at once and only notes the length, so the pauses of several seconds cost the tests
    // no time.
    wait: async (ms: number) => void waits.push(ms),
    send: async (batch: readonly QueuedOperation[]) => {
      sizes.push(batch.length);
      const answer = answers.length > 1 ? answers.shift() : answers[0];
      return answer?.(batch);
    },
  };
  return { deps, sizes, waits };
}

/**
 * Thrown inside the async send, the error reaches push as a rejected promise, just as a failed
 * request would.
 */
const refuseWith = (error: unknown) => () => {
  throw error;
};

test('a long queue goes up in order, batch after batch, also when nobody can draw the progress', async () => {
  vi.spyOn(console, 'error').mockImplementation(() => {});
  const { deps, sizes } = upload((batch) => accept(batch, batch.length));
  // Throws on each of its three calls, and still the next batch goes out and is reported.
  const progress = vi.fn(() => {
    throw new Error('The screen has gone');
  });
  const summary = await push(deps, queue(450), progress);
  expect(sizes).toEqual([200, 200, 50]);
  expect(progress.mock.calls).toEqual([
    [200, 450],
    [400, 450],
    [450, 450],
  ]);
  expect(summary.applied.map(({ op_id }) => op_id)).toEqual(queue(450).map(({ op_id }) => op_id));
  // The batches answer with 200, 200 and 50: the last sequence counts, not the highest.
  expect(summary.serverSeq).toBe(50);
});

// Only silence and a busy server are worth another try: one attempt and three more after 1, 2 and
// 4 seconds. The other failures would come back the same, so they end after one. An ended session
// is also flagged in authLost.
test.each([
  ['no answer', refused(), 4, [1_000, 2_000, 4_000]],
  ['a busy server', refused(503), 4, [1_000, 2_000, 4_000]],
  ['a refusal', refused(422), 1, []],
  ['an ended session', refused(401), 1, []],
  ['another epoch', refused(undefined, 'DATA_EPOCH_CHANGED'), 1, []],
])('%s leaves the batch queued', async (_, error, attempts, pauses) => {
  const { deps, sizes, waits } = upload(refuseWith(error));
  const summary = await push(deps, [operation(1)]);
  expect(summary.failed).toEqual([{ op_id: 'op-1', entity_id: 'sale-1', reason: error.message }]);
  expect(summary.authLost).toBe(error.status === 401 ? true : undefined);
  expect([sizes.length, waits]).toEqual([attempts, pauses]);
});

test.each([
  ['no answer', refused()],
  ['an answer of the worker in its place', refused(503, 'SERVER_UNREACHABLE')],
])('nothing overtakes a batch that got %s', async (_, error) => {
  const { deps, sizes } = upload(refuseWith(error));
  const progress = vi.fn();
  const { failed } = await push(deps, queue(450), progress);
  expect(failed.map(({ op_id }) => op_id)).toEqual(queue(450).map(({ op_id }) => op_id));
  // The first batch is tried four times and the other 250 operations are never sent, as a later
  // record must not arrive before an earlier one. All 450 stay queued in their order, and progress
  // jumps to the end in one step.
  expect(sizes).toEqual([200, 200, 200, 200]);
  expect(progress.mock.calls).toEqual([[450, 450]]);
});

test('a batch that is too large is halved until only the record that is too large stays', async () => {
  const { deps, sizes } = upload((batch) => {
    if (batch.some(({ op_id }) => op_id === 'op-0')) throw refused(413);
    return accept(batch, 7);
  });
  const summary = await push(deps, queue(5));
  // The first half takes the odd one and is finished before the second starts: 5 splits into 3 and
  // 2, 3 into 2 and 1, and 2 into 1 and 1. op-0 then fails alone, op-1 and op-2 pass singly, and
  // op-3 and op-4 pass together, so the order is kept.
  expect(sizes).toEqual([5, 3, 2, 1, 1, 1, 2]);
  expect(summary.failed.map(({ op_id }) => op_id)).toEqual(['op-0']);
  expect(summary.applied).toHaveLength(4);
  expect(summary.serverSeq).toBe(7);
});

test('each operation ends where the server put it, and a damaged one holds nobody back', async () => {
  // The last one is no outcome that push knows, so its operation stays queued instead of counting
  // as done.
  const statuses = ['applied', 'duplicate', 'rejected', 'error', 'queued'];
  const { deps } = upload((batch) => ({
    results: batch.map(({ op_id }, at) => ({ op_id, status: statuses[at], reason: at === 2 ? 'Closed period' : null })),
  }));
  // Cut JSON is sorted out before sending. Were it part of the batch, each status would move on by
  // one operation and op-0 would not be the applied one.
  const damaged = operation('damaged', '{"total":');
  const { applied, duplicate, rejected, failed } = await push(deps, [damaged, ...queue(5)]);
  expect([applied, duplicate].map((list) => list.map(({ op_id }) => op_id))).toEqual([['op-0'], ['op-1']]);
  expect(rejected).toEqual([{ op_id: 'op-2', entity_id: null, reason: 'Closed period' }]);
  expect(failed.map(({ op_id, reason }) => [op_id, reason])).toEqual([
    ['op-damaged', 'This entry can’t be read. It stays on this device.'],
    ['op-3', 'The server could not apply this operation.'],
    ['op-4', 'The upload acknowledgement status is unavailable; keep this record queued.'],
  ]);
});

const done = (id: number) => ({ op_id: `op-${id}`, status: 'applied' });

// Each answer is held against the same two operations. One bad row spoils the whole answer, the
// good rows included, because removing a record from the queue on doubtful evidence could lose it.
test.each([
  ['no list', {}, 'omitted upload acknowledgements'],
  ['one row too few', { results: [done(0)] }, 'did not acknowledge every submitted operation'],
  ['a foreign row', { results: [done(0), done(1), done(2)] }, 'unknown or duplicate upload acknowledgement'],
  ['a row twice', { results: [done(0), done(0)] }, 'unknown or duplicate upload acknowledgement'],
  ['a reason that is no text', { results: [{ ...done(0), reason: 5 }, done(1)] }, 'acknowledgement is incomplete'],
  ['a broken sequence', { results: [done(0), done(1)], server_seq: 1.5 }, 'invalid upload sequence'],
])('an answer with %s proves nothing', (_, answer, message) => {
  expect(() => reply(queue(2), answer)).toThrow(message);
  expect(() => reply(queue(2), answer)).toThrow(expect.objectContaining({ code: 'SYNC_EVIDENCE_INVALID' }));
});

test('an upload stops with its session, and needs an id of its own for each operation', async () => {
  const { deps, sizes } = upload(accept);
  // The session still holds when the first batch leaves and has changed when its answer is back.
  // That answer is dropped although the server accepted the batch, and the second batch isn't sent
  // at all.
  deps.current.mockReturnValueOnce(true).mockReturnValue(false);
  const { failed } = await push({ ...deps, batchSize: 1 }, queue(2));
  expect(failed.map(({ reason }) => reason)).toEqual([
    'Session changed; discarded stale upload acknowledgements.',
    'Session changed; upload stays queued.',
  ]);
  expect(sizes).toEqual([1]);
  await expect(push(deps, [operation(1), operation(1)])).rejects.toThrow('distinct stable operation ids');
  // Still the one batch from before: the doubled id is noticed before anything is sent.
  expect(sizes).toEqual([1]);
});

// What a sale contains decides what the server must be able to do. A payload stored as text is
// parsed first, and empty lists and empty text ask for nothing.
test.each([
  [{ calculation_version: 2 }, ['sale_amounts_v2']],
  [
    { payment_method: 'bank', settlement_version: 1, service_items: [{}] },
    ['bank_sale', 'sale_receipts', 'service_sale'],
  ],
  [JSON.stringify({ due_date: '2026-04-01' }), ['sale_headers']],
  [{ payment_method: 'cash', service_items: [], notes: '' }, []],
])('a sale with %j needs %j of the server', (payload, keys) => {
  const sales = [operation(1, payload)];
  expect(requiredIntents(sales)).toEqual(keys);
  expect(() =>
    assertIntents(sales, { financial_intents: Object.fromEntries(keys.map((key) => [key, 1])) }),
  ).not.toThrow();
  // A sale without needs can't miss anything, so the refusal below wouldn't come.
  if (keys.length === 0) return;
  // The keys are there, but true is no version number; only the 1 from above counts as a
  // declaration.
  const almost = { financial_intents: Object.fromEntries(keys.map((key) => [key, true])) };
  expect(() => assertIntents(sales, almost)).toThrow(
    expect.objectContaining({ code: 'SYNC_ENGINE_UPGRADE_REQUIRED', status: 409 }),
  );
});

test('a sale of a later calculation is never sent', () => {
  // Version 2 only needs a server that declares it; 3 stops here, before any server's declaration
  // is looked at.
  expect(() => requiredIntents([operation(1, { calculation_version: 3 })])).toThrow(
    'This sale calculation version needs a supported app and accounts server. The original ticket stays pending; no write was sent.',
  );
});

test('a download starts only from a cursor that can be read', () => {
  expect(pullArguments()).toEqual({ since: 0, limit: 200 });
  expect(pullArguments('12', 50)).toEqual({ since: 12, limit: 50 });
  // A leading zero, a fraction or null is refused, not read as some number. Leaving the cursor out
  // is the one way to begin at 0 without naming it.
  for (const cursor of ['012', -1, 1.5, null, '']) {
    expect(() => pullArguments(cursor)).toThrow('Invalid sync cursor; the download cursor was not changed.');
  }
  expect(() => pullArguments(0, 0)).toThrow('Invalid sync page size');
});
