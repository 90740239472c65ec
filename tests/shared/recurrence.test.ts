/*
 * Checks the days on which a repeating entry comes due, with and without a pause, and that the
 * instruction texts name each frequency on offer.
 */
import { readFileSync } from 'node:fs';
import { expect, test } from 'vitest';
import { ENTRY_FREQUENCIES, type FrequencyWord, keptDay, recurrence } from '../../public/shared/recurrence.ts';

test.for<[FrequencyWord, string, string[]]>([
  ['Monthly', '2027-12-31', ['2028-01-31', '2028-02-29', '2028-03-31', '2028-04-30', '2028-05-31']],
  ['quarterly', '2027-11-30', ['2028-02-29', '2028-05-30', '2028-08-30']],
  ['Yearly', '2028-02-29', ['2029-02-28', '2030-02-28', '2031-02-28', '2032-02-29']],
  ['weekly', '2028-02-24', ['2028-03-02', '2028-03-09']],
  ['daily', '2028-02-28', ['2028-02-29', '2028-03-01']],
])('%s from %s on keeps its day, also after shorter months', ([frequency, first, days]) => {
  const { after, from } = recurrence(frequency, keptDay(first));
  const reached = [first];
  // Each step starts from the day reached before, so 2028-02-29 has to lead to 2028-03-31. Only
  // the day kept from the first date can tell that.
  for (const _ of days) reached.push(after(reached.at(-1) ?? ''));
  expect(reached.slice(1)).toEqual(days);
  // A pause leaves out what came due in it, and nothing before.
  const [since = '', until = ''] = [days[0], days.at(-1)];
  // The pause runs from the first repeat to the last one listed. For the monthly row, 2028-01-31
  // is left out and 2028-05-31 is due again, so the end of a pause isn't part of it.
  const paused = recurrence(frequency, keptDay(first), [{ since, until }]);
  expect([from(first), paused.from(first), paused.from(since), paused.after(first)]).toEqual([
    first,
    first,
    until,
    until,
  ]);
});

test('texts that say how often an entry may come again name every choice', () => {
  const texts = readFileSync('texts/instructions.txt', 'utf8').split('\n');
  const listing = texts.filter((text) => /^\S.*Weekly.*Yearly/.test(text));
  // Without this count the loop below would pass on no lines at all.
  expect(listing).toHaveLength(2);
  for (const text of listing) for (const choice of ENTRY_FREQUENCIES) expect(text).toContain(choice);
});
