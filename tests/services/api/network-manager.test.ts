/*
 * Pins how the monitor decides whether the server is reached, and whom it tells. Health checks,
 * events of the device and answers to other requests feed one state, and listeners collect its
 * changes in heard. Time is the fake platform's, so intervals and timeouts pass when a test
 * advances the clock. The last answer given to the fake network serves all later requests, which
 * lets one entry cover every attempt of a check.
 */
import { beforeEach, expect, test, vi } from 'vitest';
import { NetworkManager, type NetworkStatus, noteServerAnswer } from '../../../public/services/api/network-manager.ts';
import { connectionLost } from '../../fakes/network.ts';
import { type FakePlatform, fakePlatform } from '../../fakes/platform.ts';

const HEALTH = 'GET /healthz';
const up = { status: 200 };
const down = { status: 503 };

let platform: FakePlatform;
let monitor: NetworkManager;
let heard: NetworkStatus['status'][];
/** What the device itself says. */
const tell = (event: 'online' | 'offline') => platform.page.window.dispatchEvent(new Event(event));

beforeEach(() => {
  vi.spyOn(console, 'info').mockImplementation(() => {});
  platform = fakePlatform();
  monitor = new NetworkManager(platform);
  heard = [];
  monitor.onStatusChange(({ status }) => heard.push(status));
});

test('a server that stops answering is noticed once and asked less and less often', async () => {
  platform.network.answer(HEALTH, up);
  // Nobody calls checkConnectivity here; 33 seconds are enough for a scheduled check to run by
  // itself.
  await platform.advance(33_000);
  expect(monitor).toMatchObject({ isOnline: true, failureCount: 0, lastCheckTime: expect.any(Number) });
  expect(monitor.lastCheckTime).toBeGreaterThan(0);

  platform.network.answer(HEALTH, down);
  const asked = platform.network.requests.length;
  await monitor.checkConnectivity();
  // One check makes three attempts before it gives the server up, so a single lost request does
  // not take the device offline.
  expect(platform.network.requests.length).toBe(asked + 3);
  expect(monitor).toMatchObject({ isOnline: false, currentCheckInterval: 60_000 });
  await monitor.checkConnectivity();
  await monitor.checkConnectivity();
  // The wait grows from 60 seconds after one failed check to 120 seconds after three, while
  // listeners have heard of the loss once.
  expect(monitor).toMatchObject({ failureCount: 3, currentCheckInterval: 120_000 });
  expect(heard).toEqual(['offline']);

  // The hotel's sign-in page.
  platform.network.answer(HEALTH, new Response('<h1>Welcome</h1>', { headers: { 'content-type': 'text/html' } }));
  // The page comes with status 200, so a good status alone must not count as the server's answer.
  await monitor.checkConnectivity();
  expect(monitor.isOnline).toBe(false);

  // The first attempt fails and the second succeeds within the same check. That is enough to be
  // online, and it resets both the failure count and the 30-second interval.
  platform.network.answer(HEALTH, down, up);
  await monitor.checkConnectivity();
  expect(monitor).toMatchObject({ isOnline: true, failureCount: 0, currentCheckInterval: 30_000 });
  expect(heard).toEqual(['offline', 'online', 'auto_sync_triggered']);
});

test('an answer to anybody ends the wait for the next check, unless it comes from something in between', async () => {
  // noteServerAnswer takes no monitor and finds it through this global.
  vi.stubGlobal('networkManager', monitor);
  platform.network.answer(HEALTH, down);
  await monitor.checkConnectivity();
  platform.network.answer(HEALTH, up);
  // Health would already answer well, so staying offline shows that a 502 starts no check. A 403
  // does, since a refusal still shows that the server is there.
  noteServerAnswer(new Response(null, { status: 502 }));
  await platform.settle();
  expect(monitor.isOnline).toBe(false);
  noteServerAnswer(new Response(null, { status: 403 }));
  await platform.settle();
  expect(monitor.isOnline).toBe(true);
  // The beforeEach of these tests returns no cleanup, so the global is removed here.
  vi.unstubAllGlobals();
});

test('whoever waits at a button has the server looked for at once, for five seconds on a silent line', async () => {
  platform.network.answer(HEALTH, down);
  await monitor.checkConnectivity();
  platform.network.answer(HEALTH, up);
  expect(await monitor.isReached()).toBe(true);
  platform.network.answer(HEALTH, down);
  await monitor.checkConnectivity();
  platform.network.answer(HEALTH, () => new Promise(() => {}));
  // Not awaited yet: the answer never comes, and the promise settles once the clock has moved five
  // seconds.
  const asked = monitor.isReached();
  await platform.advance(5_000);
  expect(await asked).toBe(false);
});

test('a silent server is given five seconds for each of three attempts', async () => {
  platform.network.answer(HEALTH, () => new Promise(() => {}));
  monitor.scheduleImmediateCheck();
  // Three attempts of 5,000 ms end at 15,000 ms. One millisecond earlier the check is still
  // running and the old state stands.
  await platform.advance(14_999);
  expect(monitor).toMatchObject({ isOnline: true, checkInProgress: true });
  await platform.advance(1);
  expect(monitor).toMatchObject({ isOnline: false, checkInProgress: false });
});

test('the device is believed at once, and the next check has the last word', async () => {
  platform.network.answer(HEALTH, () => {
    throw connectionLost();
  });
  // Without this the return to online would also put auto_sync_triggered into heard.
  monitor.setAutoSync(false);
  tell('offline');
  tell('online');
  await monitor.checkConnectivity();
  expect(heard).toEqual(['offline', 'online', 'offline']);
});

test('a network that is lost and found during a check is announced', async () => {
  platform.network.answer(HEALTH, () => {
    // The device reports the loss while the answer is on its way. The check began online and ends
    // online, yet it must announce the return because listeners have heard offline in between.
    tell('offline');
    return up;
  });
  await monitor.checkConnectivity();
  expect(monitor.isOnline).toBe(true);
  expect(heard).toEqual(['offline', 'online', 'auto_sync_triggered']);
});

test('a listener that fails keeps nobody else from hearing, and the history stays short', () => {
  const late = vi.fn();
  monitor.onStatusChange(() => {
    throw new Error('broken screen');
  });
  monitor.onStatusChange(late);
  tell('offline');
  expect(late).toHaveBeenCalledWith({ status: 'offline', timestamp: platform.clock.iso() });
  expect(monitor.getConnectionHistory(1)).toMatchObject([
    { type: 'callback_error', details: { error: 'broken screen' } },
  ]);
  // More changes than the history holds: 20 entries remain, and a call without a count returns 10
  // of them.
  for (let change = 0; change < 25; change += 1) monitor.setAutoSync(true);
  expect(monitor.connectionHistory).toHaveLength(20);
  expect(monitor.getConnectionHistory()).toHaveLength(10);
});

test('a change of the connection is checked at once', async () => {
  platform.network.answer(HEALTH, up);
  const connection = Object.assign(new EventTarget(), { type: 'cellular', effectiveType: '2g' });
  const phone = new NetworkManager(platform, connection);
  connection.dispatchEvent(new Event('change'));
  await platform.settle();
  expect(platform.network.requests).toHaveLength(1);
  expect(phone.getStatus()).toMatchObject({ isOnline: true, connection: { effectiveType: '2g' } });
  // The other monitor was built without a connection object, hence unknown.
  expect([phone, monitor].map((one) => one.getEffectiveConnectionType())).toEqual(['2g', 'unknown']);
});

test.for([
  ['one', [() => new Promise<never>(() => {}), up], 0],
  ['each', [() => new Promise<never>(() => {})], 1],
] as const)('%s of the lines that a browser keeps is dead', async ([, answers, needed]) => {
  let told = 0;
  platform.page.window.addEventListener('zarlen:lines-needed', () => {
    told += 1;
  });
  // In the first row one request hangs and the rest are answered, so no event is needed. In the
  // second all hang, and the page is told once that lines are needed.
  platform.network.answer(HEALTH, ...answers);
  // Two who wait share one look.
  const found = Promise.all([monitor.dropDead(), monitor.dropDead()]);
  await platform.advance(2_500);
  // Six requests serve both callers, and both get true even when every line was silent.
  expect([await found, platform.network.requests.length, told]).toEqual([[true, true], 6, needed]);
});
