/*
 * Request paths and response headers become log rows that hold a coarse category and bounded
 * numbers, and these tests fix what is kept, how many rows stay and what empties them. The tests
 * of recording share a fresh log on a fake clock, whose owner they can swap to play another
 * person. The last one installs the log on a whole page with a phone instead, so the cleanup
 * removes the stubbed globals and the page-wide log as well.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import {
  createPerformanceLog,
  installPerformanceLog,
  performanceEndpoint,
  responseTimings,
  serverProcessingMs,
  timingCategory,
} from '../../../public/services/api/performance-log.ts';
import type { PerformanceLog } from '../../../public/shared/performance-log.ts';
import { fakePhone } from '../../fakes/phone.ts';
import { type FakePlatform, fakePlatform } from '../../fakes/platform.ts';

let platform: FakePlatform;
/**
 * The log reads this through a closure, so assigning another array changes the owner without
 * building a new log.
 */
let owner: unknown[];
let log: PerformanceLog;

beforeEach(() => {
  platform = fakePlatform();
  owner = ['session', 1];
  log = createPerformanceLog(() => owner, platform.clock);
});
afterEach(() => {
  vi.unstubAllGlobals();
  // Vitest restores only what stubGlobal has set; this global is set without it and needs a
  // removal of its own.
  Reflect.deleteProperty(globalThis, '__PERF_LOGS__');
});

// Ids and queries don't survive: '/api/v1/sales/42?x=1' loses its prefix, version and query, and
// 42 turns into :operation. '/locations' is kept as a whole, but with an id behind it the path
// falls back to the general form, as does a value that is no text.
test.each([
  ['/api/v1/sales/42?x=1', 'sales', '/sales/:operation'],
  ['#/sales', 'sales', '/other/:operation'],
  ['/api/sync/pull?after=5', 'sync', '/sync/pull'],
  ['/locations', 'other', '/locations'],
  ['/locations/9', 'other', '/other/:operation'],
  ['/api', 'other', '/other/:operation'],
  [7, 'other', '/other/:operation'],
])('of %s only what it is about is kept', (path, category, endpoint) => {
  expect([timingCategory(path), performanceEndpoint(path)]).toEqual([category, endpoint]);
});

// The name has to be exactly app and dur has to follow it directly. 3600001 is one millisecond
// over an hour. The long header has 10 + 503 = 513 characters, and the good figure at its front
// doesn't save it.
test.each([
  ['app;dur=12.5', 12.5],
  ['db;dur=3, app ; dur=40', 40],
  ['app;desc=x;dur=5', null],
  ['application;dur=5', null],
  ['app;dur=5ms', null],
  ['app;dur=3600001', null],
  [`app;dur=5,${'x'.repeat(503)}`, null],
  [null, null],
])('the server worked, says "%s", for %s ms', (header, duration) => {
  expect(serverProcessingMs(header)).toBe(duration);
});

test('a server’s own figures are taken only in the form that it gives them', () => {
  const trace = '0123456789abcdef'.repeat(2);
  const sound = { 'x-performance-trace': trace, 'x-performance-queries': '7', 'content-length': '1073741824' };
  // Two entries of 4 ms stand here, yet dbMs comes out as 4 and not 8: the pool isn't added.
  const timing = { 'server-timing': 'db;dur=4, pool ;dur=4, handler;dur=2.5' };
  expect(responseTimings(new Headers({ ...sound, ...timing }))).toEqual({
    traceId: trace,
    queryCount: 7,
    transferBytes: 1_073_741_824,
    dbMs: 4,
    handlerMs: 2.5,
  });
  const unsound = { 'x-performance-trace': trace.toUpperCase(), 'x-performance-bytes': '1e3' };
  // The length is one byte over 1 GiB, the size that was still accepted above.
  expect(responseTimings(new Headers({ ...unsound, 'content-length': '1073741825' }))).toEqual({});
  expect(responseTimings(null)).toEqual({});
});

test('a row holds bounded figures; what isn’t one is left out', () => {
  // A negative duration leaves no row at all, whereas one that is too long is cut to an hour.
  // Status 700 becomes 0 and the impossible server time is dropped; 80.5 is rounded to 81 and
  // 12.34 to 12.3.
  log.recordApi('/sales/secret', -1, 200);
  log.recordApi('/sales/secret', 5_000_000, 700, 5_000_002);
  log.recordApi('/sales/secret', 80.5, null, 12.34);
  const transport = { retryCount: 1, concurrentRequests: -1, source: 'network' } as const;
  log.recordResponse('/sync/pull', 3, 200, new Headers({ 'server-timing': 'app;dur=9' }), transport);
  const row = { path: 'sales', route: 'sales', endpoint: '/sales/:operation', time: '2026-03-02T09:00:00.000Z' };
  expect(log.apiRequests).toEqual([
    {
      ...row,
      path: 'sync',
      route: 'sync',
      endpoint: '/sync/pull',
      durationMs: 3,
      status: 200,
      retryCount: 1,
      source: 'network',
    },
    { ...row, durationMs: 81, status: 0, serverMs: 12.3 },
    { ...row, durationMs: 3_600_000, status: 0 },
  ]);
  log.recordRender('#/sales', 12);
  expect(log.pageRenders[0]).not.toHaveProperty('status');
});

test('only the newest rows are kept, and nobody can change them', () => {
  // Of 51 rows the oldest falls out, which leaves the durations 51 down to 2, newest first.
  for (let ms = 1; ms <= 51; ms += 1) log.recordApi('/sales', ms);
  const rows = log.apiRequests;
  expect([rows.length, rows[0]?.durationMs, rows.at(-1)?.durationMs]).toEqual([50, 51, 2]);
  for (const row of rows) row.durationMs = 0;
  expect(log.snapshot().apiRequests[0]?.durationMs).toBe(51);
});

test('the steps of a save are timed from its beginning until it has ended', async () => {
  // No save has begun yet, so this stage is dropped.
  log.recordInvoiceStage('api-send');
  expect(log.snapshot()).not.toHaveProperty('invoiceStages');
  log.recordInvoiceStage('validating', 30);
  // The save began at 30 ms, so 20 ms on the clock put the next stage at 50 without an explicit
  // time.
  await platform.advance(20);
  log.recordInvoiceStage('api-send');
  log.recordInvoiceStage('paid');
  log.recordInvoiceStage('acknowledged', 70);
  log.recordInvoiceStage('navigation');
  expect(log.invoiceStages).toEqual([
    { phase: 'validating', elapsedMs: 30 },
    { phase: 'api-send', elapsedMs: 50 },
    { phase: 'acknowledged', elapsedMs: 70 },
  ]);
  // The three stages of the ended save are gone from the list, which holds just these hundred,
  // from 0 to 99.
  for (let step = 0; step < 100; step += 1) log.recordInvoiceStage('editing', step);
  expect([log.invoiceStages.length, log.invoiceStages[0]]).toEqual([100, { phase: 'editing', elapsedMs: 0 }]);
});

test('nothing of one person is left for the next', async () => {
  log.recordApi('/sales', 5, 200);
  log.recordInvoiceStage('validating', 1);
  await platform.advance(1_000);
  // The change is noticed on the next read, and startedAt moves to that moment.
  owner = ['session', 2];
  expect(log.snapshot()).toEqual({ startedAt: '2026-03-02T09:00:01.000Z', apiRequests: [], pageRenders: [] });
  log.recordInvoiceStage('api-send');
  expect(log.invoiceStages).toEqual([]);
});

test('the page has one log; a lock empties it, and another screen ends the save', async () => {
  const timed = vi.fn();
  vi.stubGlobal('DodevaVtartup', { setNativeTiming: timed });
  const phone = fakePlatform({ phone: fakePhone().bridge });
  const installed = installPerformanceLog(phone);
  expect(installPerformanceLog(phone)).toBe(installed);
  await phone.settle();
  expect(timed.mock.calls).toEqual([[expect.objectContaining({ activityCreatedMs: 40 }), 0, 0]]);

  installed.recordInvoiceStage('validating', 0);
  // Another screen ends the save but leaves its stages readable; the lock of the book removes
  // them.
  phone.page.window.dispatchEvent(new Event('zarlen:route-change'));
  installed.recordInvoiceStage('api-send');
  expect(installed.invoiceStages).toHaveLength(1);
  phone.page.window.dispatchEvent(new Event('zarlen:book-lock'));
  expect(installed.invoiceStages).toEqual([]);

  // No event tells of a new token; comparing it on reading is enough to drop the rows of the
  // former one.
  vi.stubGlobal('__ZARLEN_API_TOKEN', 'one');
  installed.recordApi('/sales', 1);
  vi.stubGlobal('__ZARLEN_API_TOKEN', 'two');
  expect(installed.apiRequests).toEqual([]);
});
