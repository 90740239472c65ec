/*
 * Checks what start-up records about itself: the times of its steps, the times sent by the phone
 * application, the last log lines, and failures of single units. The timing tests share a fake
 * platform whose clock moves only through `advance`, and `beforeEach` sets it to 1,000 ms. Every
 * time expected below is counted from there.
 */
import { afterEach, beforeEach, describe, expect, test, vi } from 'vitest';
import { startLogRing } from '../../public/boot/startup/log-ring.ts';
import { createStartupTiming, type StartupMark, type StartupTiming } from '../../public/boot/startup/timing.ts';
import { installInOrder } from '../../public/boot/startup/units.ts';
import { send } from '../../public/shared/events.ts';
import { type FakePlatform, fakePlatform } from '../fakes/platform.ts';

afterEach(() => vi.unstubAllGlobals());

describe('start-up times', () => {
  const stopWatching = vi.fn();
  let platform: FakePlatform;
  let timing: StartupTiming;
  const marks = () => timing.snapshot().marks;

  beforeEach(async () => {
    stopWatching.mockClear();
    platform = fakePlatform();
    timing = createStartupTiming(platform, { seen: { count: 0, totalMs: 0, maxMs: 0 }, stop: stopWatching });
    await platform.advance(1_000);
  });

  // The clock stands at 1,000, so 400 is kept and the later 900 ignored. 1,001 still passes, being
  // 1 ms ahead, while 1,002 doesn't. A negative time, NaN and a name that isn't a known step leave
  // no mark.
  test('a step keeps its first time, and only a time that has been', () => {
    timing.mark('sale-usable', 400);
    timing.mark('sale-usable', 900);
    timing.mark('login-ready', 1_001);
    timing.mark('shell-visible', 1_002);
    timing.mark('stock-rendered', -1);
    timing.mark('sync-started', Number.NaN);
    timing.mark('sale-total-1250' as StartupMark, 5);
    expect(marks()).toEqual({ 'sale-usable': 400, 'login-ready': 1_001 });
  });

  // `document-start` belongs to the page and outlives every change. The other marks belong to the
  // generation: a second sign-in at 1,500 within generation 1 changes nothing, but in generation 2
  // it drops `sale-usable` and sets `authorized-context` to 1,500.
  test('the times of one business never pass for those of the next', async () => {
    let generation = 1;
    vi.stubGlobal('ZarlenTenantSession', { generation: () => generation });
    const signIn = () => platform.page.window.dispatchEvent(new CustomEvent('zarlen:tenant-active'));
    timing.mark('document-start', 10);
    signIn();
    timing.mark('sale-usable');
    await platform.advance(500);

    signIn();
    expect(marks()).toEqual({ 'document-start': 10, 'authorized-context': 1_000, 'sale-usable': 1_000 });
    generation = 2;
    signIn();
    expect(marks()).toEqual({ 'document-start': 10, 'authorized-context': 1_500 });
    send(platform.page, 'zarlen:session-cleared');
    expect(marks()).toEqual({ 'document-start': 10 });
  });

  const native = { activityCreatedMs: 1, nativeShellReadyMs: 20, snapshotAgeMs: 3_600_000 };
  test.for([
    ['a sound record', { ...native, maxFrameMs: 90 }, 100, 200, { ...native, maxFrameMs: 90 }],
    ['a frame time below zero is left out', { ...native, maxFrameMs: -1 }, 100, 200, native],
    ['an age of more than an hour', { ...native, snapshotAgeMs: 3_600_001 }, 100, 200, null],
    ['an answer before its question', native, 200, 100, null],
    ['an answer from the future', native, 100, 1_002, null],
    ['no answer', undefined, undefined, undefined, null],
  ] as const)('times of the phone application: %s', ([, value, start, end, kept]) => {
    // A sound record goes in first, so the cases that expect null also show that a bad answer
    // removes the earlier one instead of leaving it.
    timing.setNativeTiming(native, 1, 2);
    timing.setNativeTiming(value, start, end);
    expect(timing.snapshot().native).toEqual(kept && { ...kept, jsSnapshotStartMs: start, jsSnapshotEndMs: end });
  });

  // With the first 1,000 ms from `beforeEach`, 28,999 more make 29,999, and one more reaches the
  // 30,000 at which watching stops. The reset calls `stop` again, so it must bear a second call.
  test('long tasks are counted for half a minute, or until the business goes', async () => {
    await platform.advance(28_999);
    expect(stopWatching).not.toHaveBeenCalled();
    await platform.advance(1);
    expect(stopWatching).toHaveBeenCalledTimes(1);
    send(platform.page, 'zarlen:tenant-reset');
    expect(stopWatching).toHaveBeenCalledTimes(2);
  });
});

test('the start-up log keeps the last 50 lines', () => {
  vi.spyOn(console, 'log').mockImplementation(() => {});
  vi.stubGlobal('__BOOT_LOG__', undefined);
  const log = startLogRing();
  for (let line = 1; line <= 51; line += 1) log(`line ${line}`);
  expect(globalThis.__BOOT_LOG__).toHaveLength(50);
  expect(globalThis.__BOOT_LOG__?.[0]).toBe('line 2');
});

test('a unit that fails is reported and keeps no other from starting', () => {
  const report = vi.spyOn(console, 'error').mockImplementation(() => {});
  const failure = new Error('no charts today');
  const till = vi.fn();
  const charts = () => {
    throw failure;
  };
  // The failing unit stands first, since only then does a call of `till` show that the failure was
  // contained.
  installInOrder(fakePlatform(), [charts, till]);
  expect(till).toHaveBeenCalled();
  expect(report).toHaveBeenCalledWith(expect.any(String), failure);
});
