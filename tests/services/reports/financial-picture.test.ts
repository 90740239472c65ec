/*
 * Tests the two pictures drawn from revenue and expenses: a bar comparing them, and a breakdown of
 * expenses by account. Both replace a misleading drawing with a note when the figures are
 * unavailable, negative or don't add up, and the cases pin which note appears.
 */
import { expect, test } from 'vitest';
import { breakdownOf, comparisonOf } from '../../../public/services/reports/financial-picture.ts';
import { fillMessage } from '../../../public/shared/fill-message.ts';

const values = (revenueMinor: bigint, expenseMinor: bigint, accounts?: readonly bigint[], more: object = {}) => ({
  available: true,
  revenueMinor,
  expenseMinor,
  formatMinor: String,
  expenseAccounts: accounts?.map((minor, at) => ({ name: `Account ${at}`, code: `60${at}0`, minor })),
  ...more,
});

/**
 * A note is either a finished text or a pair of a template and its values; the pair is filled so
 * that both can be compared as text.
 */
const text = (phrase: unknown) => (Array.isArray(phrase) ? fillMessage(phrase[0], phrase[0], phrase[1]) : phrase);

// The share is cut, so 999 of 1000 gives 99 and a full bar means that everything was spent. Beyond
// that the bar stays at 100 and the note changes.
test.each([
  [1000n, 999n, 99, 'Of what you sold, about 99% went out again.'],
  [1000n, 1000n, 100, 'Of what you sold, about 100% went out again.'],
  [1000n, 1001n, 100, 'You spent more than you sold.'],
  [0n, 0n, 0, 'Nothing sold and nothing spent yet.'],
  [0n, 50n, 0, 'This can’t be compared yet.'],
  [-5n, 0n, 0, 'This can’t be compared yet.'],
  [1000n, -1n, 0, 'This can’t be compared yet.'],
])('earned %s and spent %s fills %s %%', (revenue, spent, fill, note) => {
  const comparison = comparisonOf(values(revenue, spent));
  expect([comparison.fill, text(comparison.note)]).toEqual([fill, note]);
});

test('figures that aren’t there are never nothing', () => {
  expect(comparisonOf(null)).toMatchObject({ fill: 0, bar: 'This can’t be compared now' });
  expect(breakdownOf(values(9n, 9n, [9n], { available: false }))).toHaveProperty('note');
  // Two zeros would otherwise read as nothing sold and nothing spent, so the loading state has to
  // be looked at first.
  expect(comparisonOf(values(0n, 0n, [], { partial: true })).note).toMatch(/^Still loading/);
});

test('the four largest accounts have names, the rest stands together', () => {
  // The zero account drops out and five remain. Four keep their names, and the fifth forms the
  // rest, with 10 of 100 as its share.
  const { rows } = breakdownOf(values(0n, 100n, [10n, 40n, 0n, 10n, 30n, 10n])) as unknown as {
    rows: { minor: bigint }[];
  };
  expect(rows.map(({ minor }) => minor)).toEqual([40n, 30n, 10n, 10n, 10n]);
  expect(rows.at(-1)).toMatchObject({ others: 1, share: 10 });
});

// 120 and -20 do add up to 100, so the sign needs a check of its own.
test.each([
  [[99n], /does not match the total/],
  [[120n, -20n], /negative or adjusting/],
  [undefined, /^Open Expenses/],
])('accounts of %s against 100 show no bars', (accounts, note) => {
  expect(breakdownOf(values(500n, 100n, accounts))).toEqual({ note: expect.stringMatching(note) });
});
