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

  // Others sell meanwhile, sooner than it is through: what was found stays there, and more is found all the same.
  const counts = Array.from({ length: 7 }, (_, more) => {
    search.of([...rows, ...Array(more + 1).fill('Tea')], readSlowly, true);
    return search.find().length;
  });
  expect(counts).toEqual([3, 3, 4, 4, 6, 6, 8]);
  vi.runAllTimers();
  expect([search.find().length, said()]).toEqual([10, '10 of 1007 found']);

  // Where a row can be tapped, others never come under the finger.
  search.of(rows, readSlowly);
  expect(search.find()).toHaveLength(3);
  // What isn't there yet may hold it.
  search.of(['Rice'], readSlowly, false, true);
  expect([search.find(), said()]).toEqual([[], 'Searching…']);
});
