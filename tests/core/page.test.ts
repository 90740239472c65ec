/*
 * Checks three helpers of a page: reading path and parameters from the address, running a burst of
 * calls once, and telling whether the server can be used. Globals are stubbed for this and
 * restored after each test.
 */
import { afterEach, expect, test, vi } from 'vitest';
import { debounce, hashParts, isOffline } from '../../public/core.ts';

afterEach(() => void vi.unstubAllGlobals());

test.for([
  ['#/sales?tab=so', '/sales', 'tab=so'],
  ['#sales?q=a%20b?tab=so', '/sales', 'q=a+b'],
  ['', '/dashboard', ''],
  ['#', '/dashboard', ''],
  ['#/', '/dashboard', ''],
  ['#/?tab=so', '/dashboard', 'tab=so'],
])('the address %s names %s', ([hash, path, params]) => {
  vi.stubGlobal('location', { hash });
  const parts = hashParts();
  expect([parts.path, String(parts.params)]).toEqual([path, params]);
});

test('a burst of calls runs once, after the last one', () => {
  vi.useFakeTimers();
  const search = vi.fn();
  const type = debounce(search);
  for (const text of ['r', 'ri', 'rice']) {
    type(text);
    // Each call starts the wait of 250 ms again, so 747 ms pass without a run. One more
    // millisecond completes the last wait.
    vi.advanceTimersByTime(249);
  }
  expect(search).not.toHaveBeenCalled();
  vi.advanceTimersByTime(1);
  expect(search.mock.calls).toEqual([['rice']]);
  vi.useRealTimers();
});

test('server-only actions are refused without a connection and on the device book', () => {
  expect(isOffline()).toBe(true);
  vi.stubGlobal('networkManager', { isOnline: true });
  expect(isOffline()).toBe(false);
  vi.stubGlobal('__ZARLEN_LOCAL__', true);
  expect(isOffline()).toBe(true);
});
