/*
 * Checks how a page uploads its queued operations and downloads changes into its book while a fake
 * server loses answers, refuses requests or hands out awkward pages. A test opens a page, scripts
 * `server.push` or `server.pull`, starts a transfer and then moves the fake clock by hand. A run
 * that has to wait is therefore started first, the clock advanced next and the promise awaited
 * last; awaiting it earlier would hang. Results are read from the book, its cursor, the status and
 * the events heard. The table at the end checks `validatePage` alone, with neither page nor clock.
 */
import { afterEach, expect, test, vi } from 'vitest';
import { syncAppliers } from '../../../packages/sync/appliers/sync-appliers.ts';
import type { SyncOperation, SyncPullPage } from '../../../packages/sync/wire.ts';
import { SyncPullManager } from '../../../public/local/sync/pull-manager.ts';
import { validatePage } from '../../../public/local/sync/pull-page.ts';
import { useOf } from '../../../public/platform/page-use.ts';
import { ApiError } from '../../../public/shared/api-error.ts';
import { idOf, openShop, SHOP } from '../../database/book.ts';
import { connectionLost } from '../../fakes/network.ts';
import { change, nameOf, openPage, pageOf, taken } from './page.ts';

// A stubbed global outlives its test, so the next page would otherwise open on what the one before
// left behind.
afterEach(() => void vi.unstubAllGlobals());

const refusal = (status: number, body?: unknown) => new ApiError(`HTTP ${status}`, { status, body });

test('a lost answer is asked for again after one and two seconds, and then the queue waits for the next run', async () => {
  const { platform, book, push, server, queue } = openPage();
  queue('Asma');
  server.push.mockRejectedValue(connectionLost());
  const pauses: unknown[] = [];
  // `retryAt` is null while no pause is running, and `&&` passes that null on; during a pause the
  // distance from the fake clock is kept, such as 1,000.
  push.onProgress = ({ retryAt }) => pauses.push(retryAt && retryAt - platform.clock.now());
  const run = push.startPush();
  expect(push.startPush()).toBe(run);
  // Attached before the clock moves, because the run fails during `advance`, and a rejection that
  // nobody handles by then is reported as an error of its own.
  const ended = expect(run).rejects.toThrow('Failed to fetch');
  // Requests go out at 0, 1,000 and 3,000 ms, so this reaches the third and last.
  await platform.advance(3_000);
  await ended;
  expect(pauses).toEqual([null, 1_000, null, 2_000, null, null]);
  expect(server.push).toHaveBeenCalledTimes(3);
  expect(push.getStatus()).toMatchObject({ status: 'error', outboxCount: 1, error: 'Failed to fetch' });
  // A lost connection says nothing about the operation itself, so the queued row keeps zero
  // attempts and no error; the error stands in the status alone.
  expect(book.pending()).toMatchObject([{ attempts: 0, last_error: null }]);
});

test('a pause that the server asks for is kept, and is no attempt', async () => {
  const { platform, pull, server } = openPage();
  const busy = refusal(429, { retry_after: 100 });
  // Five refusals are more than the three requests after which a lost connection ends a run.
  for (let times = 0; times < 5; times += 1) server.pull.mockRejectedValueOnce(busy);
  const run = pull.startPull();
  // The five waits together end at exactly 300 seconds, which makes 60 for one and not the 100
  // asked for: five requests are out by 240 seconds, and the sixth goes through at 300.
  await platform.advance(5 * 60_000 - 1);
  expect(server.pull).toHaveBeenCalledTimes(5);
  await platform.advance(1);
  await run;
});

test.each([refusal(400), refusal(401), new ApiError('', { code: 'DATA_EPOCH_CHANGED' })])(
  'what would be refused again is not asked again (%#)',
  async (error) => {
    const { push, server, queue } = openPage();
    queue('Asma');
    server.push.mockRejectedValue(error);
    // The clock stands still here, so a run that paused before a second try would not settle.
    // `toBe` asks for the very same error object, not a wrapped one.
    await expect(push.startPush()).rejects.toBe(error);
    expect(server.push).toHaveBeenCalledTimes(1);
  },
);

test('an operation that is too large for the server stays behind alone', async () => {
  const { platform, book, push, server, queue } = openPage();
  queue('Asma', 'Bilal', 'Celina', 'Dawud', 'Erum');
  server.push.mockImplementation(async (operations: SyncOperation[]) => {
    // A batch with this operation in it is refused whole, so the other four get through only if
    // the batch is cut until Celina stands alone.
    if (operations.map(nameOf).includes('Celina')) throw refusal(413);
    return operations.map(taken);
  });
  const run = push.startPush();
  await platform.advance(1_000);
  await run;
  // The operation left behind counts as dealt with, so 4 pushed and 1 failed make 100 percent.
  expect(push.getStatus()).toMatchObject({ status: 'idle', operationsPushed: 4, operationsFailed: 1, percent: 100 });
  // Held operations are part of the pending ones, not added to them.
  expect(book.queueSummary()).toMatchObject({ pending: 1, held: 1 });
});

test('an upload ends with the business for which it began, and takes no answer for it any more', async () => {
  const { book, push, session, server, queue } = openPage();
  queue('Asma');
  server.push.mockImplementation(async (operations) => {
    // The session changes while the request is under way: the server has taken the operation, but
    // its answer returns to a session that is over.
    session.generation += 1;
    return operations.map(taken);
  });
  await expect(push.startPush()).rejects.toThrow('Session changed during sync');
  expect(book.pendingCount()).toBe(1);
  // The manager stays tied to the generation it began with, so a fresh start is refused too.
  await expect(push.startPush()).rejects.toThrow('Sync belongs to a previous session');
});

test('changes enter the book together with the place up to which it holds them', async () => {
  const { platform, book, pull, server, applied, hear, events } = openPage();
  hear('sync:applied', 'zarlen:device-copy-ready');
  // P1 has the lowest sequence but needs S1, which follows it. The second page brings no change
  // and still moves the cursor from 5 to 7; the third request is refused for good.
  server.pull
    .mockResolvedValueOnce(pageOf([change(1, 'payment P1', 'S1'), change(2, 'sale S1'), change(5, 'sale S2')], 0, 9))
    // The server steps over what it refused.
    .mockResolvedValueOnce({ changes: [], cursor: 7, head: 9, has_more: true })
    .mockRejectedValueOnce(refusal(400));
  let run = pull.startPull();
  const failed = expect(run).rejects.toThrow('HTTP 400');
  await platform.advance(1_000);
  await failed;
  expect(applied()).toEqual(['S1', 'S2', 'P1']);
  // What the finished pages brought is kept, up to 7, and is announced. The copy is not called
  // ready, because the head at 9 was not reached.
  expect([book.cursor(), events]).toEqual([7, ['sync:applied']]);

  server.pull.mockResolvedValue(pageOf([change(9, 'sale S3')], 7));
  run = pull.startPull();
  await platform.advance(1_000);
  await run;
  expect(server.pull).toHaveBeenLastCalledWith(7, 500, undefined);
  expect([book.cursor(), events]).toEqual([9, ['sync:applied', 'sync:applied', 'zarlen:device-copy-ready']]);

  // Nothing new came and the copy was reported before, so no event is added to the three.
  server.pull.mockResolvedValue(pageOf([], 9));
  await pull.startPull();
  expect(events).toHaveLength(3);
});

test('a payment at the end of a page waits for the sale that begins the next', async () => {
  const { platform, book, pull, server, applied } = openPage();
  server.pull
    .mockResolvedValueOnce(pageOf([change(1, 'sale S1'), change(2, 'payment P2', 'S2')], 0, 3))
    .mockResolvedValueOnce(pageOf([change(3, 'sale S2')], 2));
  const run = pull.startPull();
  await platform.advance(1_000);
  await run;
  // P2 with sequence 2 was kept back until S2 arrived with sequence 3; the cursor stands at 3 with
  // both written.
  expect([applied(), book.cursor()]).toEqual([['S1', 'S2', 'P2'], 3]);

  // No page follows this one, so S3 cannot arrive any more. The cursor has to stay at 3, or change
  // 4 would not be asked for again and the payment would be lost.
  server.pull.mockResolvedValue(pageOf([change(4, 'payment P3', 'S3')], 3));
  await expect(pull.startPull()).rejects.toThrow('P3 needs S3');
  expect(book.cursor()).toBe(3);
});

test('documents of many lines are written one by one, so that the page answers in between', async () => {
  const { platform, pull, server } = openPage();
  const changes = [1, 2, 3, 4].map((at) => change(at, `sale S${at}`));
  for (const { payload } of changes.slice(0, 2)) Object.assign(payload, { items: Array(1_000).fill({}) });
  server.pull.mockResolvedValueOnce(pageOf(changes));
  const apply = vi.spyOn(pull, 'applyPage');
  const run = pull.startPull();
  await platform.advance(1_000);
  await run;
  // The lines decide where a page is cut, not the documents: each sale of 1,000 lines is a part of
  // its own, and the two small ones share the third.
  expect(apply.mock.calls.map(([part]) => part.length)).toEqual([1, 1, 2]);
});

test('a download that is told to stop writes nothing more, and goes on from there', async () => {
  const { platform, book, pull, server, applied } = openPage();
  const changes = Array.from({ length: 120 }, (_, at) => change(at + 1, `sale S${at}`));
  server.pull.mockResolvedValueOnce(pageOf(changes));
  const write = pull.applyPage.bind(pull);
  vi.spyOn(pull, 'applyPage').mockImplementationOnce((...portion) => {
    write(...portion);
    pull.offline = true;
  });
  let run = pull.startPull();
  await platform.advance(1_000);
  await run;
  const reached = book.cursor();
  // Sequences run from 1 without a gap, so the number of sales written must equal the cursor.
  // Being stopped is no error: the run resolves, and `isCutShort` tells that something is left.
  expect([applied().length, pull.isCutShort, reached < 120]).toEqual([reached, true, true]);

  pull.offline = false;
  server.pull.mockImplementation(async (since) => pageOf(changes.slice(since), since));
  run = pull.startPull();
  await platform.advance(1_000);
  await run;
  expect([applied().length, pull.isCutShort, book.cursor()]).toEqual([120, false, 120]);
});

test('what comes first is there at once, the rest waits for whoever is selling, but for nobody who needs it', async () => {
  const { platform, applied, pull, server } = openPage();
  const sales = (from: number, to: number) =>
    Array.from({ length: to - from }, (_, at) => change(from + at + 1, `sale S${from + at}`));
  // The mock reads this same array at each request, so sales pushed onto it later are there for
  // the next download.
  const changes = sales(0, 1);
  server.pull.mockImplementation(async (since) => pageOf(changes.slice(since), since));
  useOf(platform);
  const press = () => platform.page.window.dispatchEvent(new Event('keydown'));
  await pull.startPull();
  changes.push(...sales(1, 16));
  press();
  const run = pull.startPull({ givesWay: true });
  await platform.advance(300);
  // This key puts the rest off again: at 600 ms there are 1 + 10 = 11 sales with five still
  // waiting, and by 700 ms all 16.
  press();
  await platform.advance(300);
  expect(applied()).toHaveLength(11);
  await platform.advance(100);
  await run;
  expect(applied()).toHaveLength(16);

  // A sale to somebody new needs what was still to come.
  changes.push(...sales(16, 36));
  press();
  void pull.startPull({ givesWay: true });
  await platform.advance(300);
  press();
  // This call does not give way and joins while the other still waits. All 36 are there 100 ms
  // after the key, where the run above was still waiting after 300.
  const needed = pull.startPull();
  await platform.advance(100);
  await needed;
  expect(applied()).toHaveLength(36);
});

test('a download that stops within a long opening stock goes on there, and counts each line once', async () => {
  const { platform, book, adapter, server } = openPage();
  openShop(book.db);
  // Built with the real appliers, since the result is read from the stock movements that they
  // write.
  const pull = new SyncPullManager(platform, adapter, syncAppliers);
  const items = Array(300).fill({ product_id: idOf('rice'), unit_cost_minor: '100', qty: '1' });
  const stock = { ...change(1, 'opening_stock O1'), payload: { id: 'O1', opening_date: '2026-03-01', items } };
  server.pull.mockImplementation(async (since) => pageOf([stock].slice(since), since));
  const onHand = () =>
    book.db.get('SELECT SUM(qty_delta_scaled) / 10000 AS qty, COUNT(*) AS lines FROM stock_movements');

  const write = pull.applyPage.bind(pull);
  vi.spyOn(pull, 'applyPage').mockImplementationOnce((...portion) => {
    write(...portion);
    pull.offline = true;
  });
  await pull.startPull();
  const part = Number(onHand()?.lines);
  // The cursor stays at 0 while the document is half written, so the next run is sent the whole of
  // it again and has to pass over the lines already there.
  expect([part > 0 && part < 300, book.cursor(), pull.isCutShort]).toEqual([true, 0, true]);

  pull.offline = false;
  await pull.startPull();
  expect([onHand(), book.cursor()]).toEqual([{ qty: 300, lines: 300 }, 1]);
});

test('a download is called complete only when this device has stored it', async () => {
  const { adapter, book, pull, hear, events } = openPage();
  hear('zarlen:device-copy-ready');
  const flush = vi.spyOn(adapter, 'flush').mockResolvedValue(false);
  await expect(pull.startPull()).rejects.toThrow('The downloaded book is not durably saved.');
  // Neither the event nor a stored mark may claim a complete download while `flush` answers false.
  expect(book.db.get("SELECT 1 FROM settings WHERE key LIKE '%completed-pull%'")).toBeUndefined();
  flush.mockResolvedValue(true);
  await pull.startPull();
  expect(events).toHaveLength(1);
});

const good = pageOf([change(3, 'sale S1')], 2);
const withChange = (fields: object): SyncPullPage => ({ ...good, changes: [{ ...change(3, 'sale S1'), ...fields }] });

// Each row breaks one rule against `good`, which runs from cursor 2 to 3. The empty page that
// promises more leaves the cursor at 2, so a download would ask for the same place forever; the
// empty page further up moved from 5 to 7 and was accepted.
test.each<[string, unknown]>([
  ['Invalid changes page', null],
  ['Invalid cursor 1; expected >= 2', { ...good, cursor: 1 }],
  ['Invalid sync head 2; expected >= cursor 3', { ...good, head: 2 }],
  ['Invalid has_more', { ...good, has_more: true }],
  ['Invalid has_more', { changes: [], cursor: 2, head: 5, has_more: true }],
  ['Invalid/non-monotonic server sequence 2', withChange({ server_seq: 2 })],
  ['Invalid/non-monotonic server sequence 4', withChange({ server_seq: 4 })],
  ['Invalid operation type sale', withChange({ op_type: 'sale' })],
  ['Invalid HLC on server_seq 3', withChange({ hlc: 'now' })],
  ['Missing tenant_id on server_seq 3', withChange({ tenant_id: '' })],
  ['Row 3 belongs to tenant next door', withChange({ tenant_id: 'next door' })],
])('no change is taken from a page with a fault: %s', (message, page) => {
  // The unchanged page has to pass first, so that the error below comes from the altered field
  // alone.
  expect(() => validatePage(good, 2, SHOP)).not.toThrow();
  expect(() => validatePage(page as SyncPullPage, 2, SHOP)).toThrow(`[pull] ${message}`);
});
