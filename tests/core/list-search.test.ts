// @vitest-environment happy-dom
import { expect, test, vi } from 'vitest';
import { openListSearch } from '../../public/core/list-search.ts';

test('a ledger of years is searched bit by bit, so a phone answers taps meanwhile, and each row is read once', ({
  onTestFinished,
}) => {
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  const frame = document.body.appendChild(document.createElement('div'));
  let read = 0;
  const changed = vi.fn();
  const search = openListSearch<string>(frame, { typed: 'tea' }, changed);
  const rows = Array.from({ length: 1000 }, (_, at) => (at % 400 === 0 ? `Tea ${at}` : `Rice ${at}`));
  const readSlowly = (some: readonly string[]) => {
    read += some.length;
    vi.advanceTimersByTime(40);
    return some;
  };
  search.of(rows, readSlowly, true);
  const said = () => document.querySelector('.list-found')?.textContent;

  expect(search.find()).toBe(rows);
  expect([said(), read < 1000]).toEqual(['Searching…', true]);
  vi.runAllTimers();
  expect(changed).toHaveBeenCalledOnce();
  expect(search.find()).toEqual(['Tea 0', 'Tea 400', 'Tea 800']);
  expect([said(), read]).toEqual(['3 of 1000 found', 1000]);

  // Where a row can be tapped, others never come under the finger.
  search.of(rows, readSlowly);
  expect(search.find()).toHaveLength(3);
});
