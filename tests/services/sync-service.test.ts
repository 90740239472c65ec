/*
 * Drives a SyncService against a fake platform, where each test scripts the network's answers and
 * moves time on by hand. The usual handshake and pull answers are laid down before each test, and
 * a test overrides the ones it is about. From there a call runs through the service, and the
 * checks read its result, the requests the network recorded and the state of the circuit breaker.
 * Calls that pause between tries have to be started first and awaited only after time has moved.
 */
import { beforeEach, expect, test, vi } from 'vitest';
import { connectionLost } from '../fakes/network.ts';
import { type FakePlatform, fakePlatform } from '../fakes/platform.ts';

vi.mock(import('../../public/platform/browser-platform.ts'), () => ({ browserPlatform: () => fakePlatform() }));
vi.spyOn(console, 'info').mockImplementation(() => {});
/**
 * Loaded only here, after the console spy is set, so that anything logged while the module loads
 * is swallowed too.
 */
const { SyncService } = await import('../../public/services/sync-service.ts');

const [HANDSHAKE, PUSH, PULL] = ['POST /api/sync/handshake', 'POST /api/sync/push', 'POST /api/sync/pull'];
let platform: FakePlatform;

beforeEach(() => {
  vi.spyOn(console, 'info').mockImplementation(() => {});
  platform = fakePlatform();
  platform.network.answer(HANDSHAKE, { body: { deviceId: 'd', serverSequenceNumber: 9, syncCursor: 9 } });
  platform.network.answer(PULL, { body: { changes: [{}, {}], toSequence: 7 } });
});

/** What a call gives or how it fails, once every pause is over. */
async function outcome(call: Promise<unknown>): Promise<unknown> {
  // The catch is attached before time moves; a rejection during the advance would otherwise count
  // as unhandled.
  const ended = call.catch((error: Error) => error.message);
  await platform.advance(40_000);
  return ended;
}

test('a full sync hands over the changes and leaves the book’s place in them alone', async () => {
  const book = { cursor: () => 3, setCursor: vi.fn() };
  const service = new SyncService(book, platform);
  const heard: string[] = [];
  service.onSyncStatusChange(({ status }) => heard.push(status));
  platform.network.answer(PUSH, { body: { accepted: 1, rejected: 0, conflicts: [], sessionId: 's' } });
  // The acknowledgement fails on purpose: the sync below still has to report success.
  platform.network.answer('POST /api/sync/ack', { status: 500 });
  const result = await service.fullSync('5', [{ op_id: 'a' }]);
  expect(result).toMatchObject({ success: true, pushed: 1, pulled: 2, conflicts: [], serverChanges: [{}, {}] });
  expect(book.setCursor).not.toHaveBeenCalled();
  const { requests } = platform.network;
  expect(requests.map(({ path }) => path.replace('/api/sync/', ''))).toEqual(['handshake', 'push', 'pull', 'ack']);
  // The 3 comes from the book's cursor, not from the 9 the handshake answered.
  expect(requests[2]?.body).toEqual({ deviceId: service.deviceId, fromSequence: 3, limit: 500 });
  expect(requests[3]?.body).toEqual({ sessionId: 's', fromSequence: 0, toSequence: 7 });
  expect([heard[0], heard.at(-1)]).toEqual(['full_sync_start', 'full_sync_complete']);
  // A second service on the same platform gets the same device id, so the id must outlive the
  // instance.
  expect(new SyncService(null, platform).deviceId).toBe(service.deviceId);

  // A failed push doesn't stop the pull: nothing counts as pushed, yet both changes arrive.
  platform.network.answer(PUSH, { status: 500 });
  expect(await service.fullSync('5', [{}])).toMatchObject({ pushed: 0, pulled: 2 });
});

/**
 * A function, so that each try gets a fresh rejection and none exists before a request is made.
 */
const lost = () => Promise.reject(connectionLost());
test.for([
  ['a refusal', { status: 401 }, 1, 'sync: /sync/pull returned HTTP 401'],
  ['a fault of the server', { status: 500 }, 1, 'sync: /sync/pull returned HTTP 500'],
  ['an answer too late', { status: 408 }, 3, 'pull: failed after 3 retries: sync: /sync/pull returned HTTP 408'],
  ['a lost connection', lost, 3, 'pull: failed after 3 retries: Failed to fetch'],
] as const)('%s is tried as often as it makes sense', async ([, answer, tries, message]) => {
  const service = new SyncService({ cursor: () => 0 }, platform);
  platform.network.answer(PULL, answer);
  expect(await outcome(service.pull('5'))).toBe(message);
  expect(platform.network.requests).toHaveLength(tries);
  // Three tries of one call count as a single failure for the breaker.
  expect(service.getCircuitBreakerState().failureCount).toBe(1);
});

test('silence ends after 30 seconds, and nobody starts a second transfer meanwhile', async () => {
  const service = new SyncService({ cursor: () => 0 }, platform);
  // The first try gets no answer at all, the second an empty body, so the pull ends well after one
  // timeout and a pause, within 33 seconds.
  platform.network.answer(PULL, () => new Promise(() => {}), { body: {} });
  const pull = service.pull('5');
  expect(await service.pull('5')).toEqual({ changes: [] });
  expect(await service.push('5', [{}])).toEqual({ status: 'in_progress' });
  await platform.advance(33_000);
  expect(await pull).toEqual({});
  expect(service.getSyncHistory().map(({ error }) => error)).toContain('sync: /sync/pull timeout after 30000ms');
});

test('a server that keeps failing is left alone for a minute', async () => {
  const service = new SyncService(null, platform);
  platform.network.answer(HANDSHAKE, { status: 500 });
  for (let time = 0; time < 5; time += 1) await expect(service.fullSync('5')).rejects.toThrow(/^fullSync: 5 failed/);
  await expect(service.fullSync('5')).rejects.toThrow('Circuit breaker is OPEN: service unavailable');
  // Five failures made five requests; the sixth call was turned away before reaching the network.
  expect(platform.network.requests).toHaveLength(5);

  await platform.advance(60_000);
  platform.network.answer(HANDSHAKE, { body: {} });
  await service.handshake('5');
  // One success after the minute only half opens the breaker; it takes the second to close it and
  // clear the count.
  expect(service.getCircuitBreakerState()).toMatchObject({ state: 'HALF_OPEN', nextAttemptTime: null });
  await service.handshake('5');
  expect(service.getCircuitBreakerState()).toMatchObject({ state: 'CLOSED', failureCount: 0 });
});
