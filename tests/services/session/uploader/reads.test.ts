/*
 * Checks when the uploader answers a GET from what it already has, when it asks the server again,
 * and what it does with a report whose figures changed on the way. The tests start from a
 * signed-in page and count the requests sent since then, so a shared answer shows as a count that
 * does not grow. Time belongs to the fake platform: `advance` moves the clock, and `settle` lets
 * started requests get on their way before the next step.
 */
import { afterEach, expect, test, vi } from 'vitest';
import { send, sendServerWrite } from '../../../../public/shared/events.ts';
import { heldAnswer, openPage } from './page.ts';

afterEach(() => vi.unstubAllGlobals());

/**
 * Settles before it takes the count, so that requests the sign-in leaves running are not charged
 * to the test.
 */
async function signedIn() {
  const page = openPage();
  await page.signIn();
  await page.platform.settle();
  const before = page.network.requests.length;
  return { ...page, sent: () => page.asked(before).length };
}

test('screens that ask for settings at the same time share one answer for two seconds', async () => {
  const { uploader, network, platform, sent } = await signedIn();
  network.answer('GET /api/settings', { body: { gst_rate: 18 } });
  const [one, other] = await Promise.all([uploader.get('/settings'), uploader.get('/api/settings')]);
  // Spoils one caller's object. The other caller, and the kept answer read below, must still say
  // 18.
  Object.assign(one as object, { gst_rate: 0 });
  expect(other).toEqual({ gst_rate: 18 });
  await platform.advance(1_999);
  expect(await uploader.get('/settings')).toEqual({ gst_rate: 18 });
  expect(sent()).toBe(1);
  // At 2,000 ms the answer is no longer kept, though it was at 1,999.
  await platform.advance(1);
  await uploader.get('/settings');
  expect(sent()).toBe(2);
});

test.each(['hashchange', 'zarlen:route-change', 'zarlen:remote-change', 'zarlen:server-write'])(
  'after %s settings are asked for again',
  async (event) => {
    const { uploader, network, platform, sent } = await signedIn();
    network.answer('GET /api/settings', { body: {} });
    await uploader.get('/settings');
    // Without the event, the second read would fall within the two seconds and send nothing.
    platform.page.window.dispatchEvent(new Event(event));
    await uploader.get('/settings');
    expect(sent()).toBe(2);
  },
);

test('who comes back to see what changed elsewhere joins no read that was on its way before', async () => {
  const { uploader, network, sent } = await signedIn();
  network.answer('GET /api/fiscal-periods', { body: ['closed'] }, { body: ['open'] });
  const before = uploader.get('/fiscal-periods');
  uploader.forgetKeptReads();
  // The newer read gets the second answer and the older one its own. The overtaken `closed` must
  // not become the kept answer either, which the next read checks.
  expect([await uploader.get('/fiscal-periods'), await before]).toEqual([['open'], ['closed']]);
  expect(await uploader.get('/fiscal-periods')).toEqual(['open']);
  expect(sent()).toBe(2);
});

test('a failed read serves nobody else, and a read with a query is nobody else’s', async () => {
  const { uploader, network, sent } = await signedIn();
  network.answer('GET /api/settings', { status: 503 }, { body: {} });
  await expect(uploader.get('/settings')).rejects.toMatchObject({ status: 503 });
  await uploader.get('/settings');
  await Promise.all([uploader.get('/settings?full=1'), uploader.get('/settings?full=1')]);
  // One failure, one new attempt and two reads with a query that do not join: 1 + 1 + 2.
  expect(sent()).toBe(4);
});

test('a report that a write overtook is read once more, then refused if the write was this device’s', async () => {
  const { uploader, network, platform, sent } = await signedIn();
  const answers = [1, 2, 3, 4, 5, 6].map((total) => heldAnswer({ total }));
  network.answer('GET /api/reports/summary', ...answers.map(({ answer }) => answer));
  const both = Promise.all([uploader.get('/reports/summary'), uploader.get('/reports/summary')]);
  await platform.settle();
  // The shared read is already waiting for total 1, so the change makes that answer stale and both
  // callers get the second one.
  send(platform.page, 'zarlen:remote-change');
  for (const { release } of answers.slice(0, 2)) release();
  expect(await both).toEqual([{ total: 2 }, { total: 2 }]);
  expect(sent()).toBe(2);

  const third = expect(uploader.get('/reports/summary')).rejects.toMatchObject({ code: 'REPORT_CHANGED' });
  // Answers 3 and 4 are each overtaken by this device's own write. Settling first makes sure that
  // the read is under way when the write is announced.
  for (const { release } of answers.slice(2, 4)) {
    await platform.settle();
    sendServerWrite(platform.page);
    release();
  }
  await third;

  const busy = uploader.get('/reports/summary');
  for (const { release } of answers.slice(4)) {
    await platform.settle();
    send(platform.page, 'zarlen:remote-change');
    release();
  }
  // Answer 6 was overtaken as well, but by somebody else's change, so it is given out instead of
  // refused.
  expect(await busy, 'though others sell all the time').toEqual({ total: 6 });
});

test('a report doesn’t outlive its business', async () => {
  const { uploader, network, platform } = await signedIn();
  const held = heldAnswer({ total: 1 });
  network.answer('GET /api/dashboard', held.answer);
  const report = expect(uploader.get('/dashboard')).rejects.toMatchObject({ code: 'API_SESSION_CHANGED' });
  await platform.settle();
  // The answer still arrives after this, but it belongs to a session that has ended.
  uploader.invalidateSession();
  held.release();
  await report;
});

test('a dashboard leaves lines to the server free, and answers that never come hold up no other report', async () => {
  const { uploader, network, platform, sent } = await signedIn();
  const names = ['a', 'b', 'c', 'd', 'e'];
  const held = names.map((name) => heldAnswer({ name }));
  for (const [at, name] of names.entries()) network.answer(`GET /api/reports/${name}`, held[at]?.answer ?? {});
  const all = names.map((name) => uploader.get(`/reports/${name}`));
  await platform.settle();
  expect(sent()).toBe(3);
  held[1]?.release();
  expect(await all[1]).toEqual({ name: 'b' });
  await platform.settle();
  expect(sent()).toBe(4);
  // A silent report gives up its place after 15 seconds, not its answer: the fifth request goes
  // out, and the slow ones still deliver below.
  await platform.advance(15_000);
  expect(sent()).toBe(5);
  for (const { release } of held) release();
  expect(await Promise.all(all)).toEqual(names.map((name) => ({ name })));
});
