/*
 * Pins how amounts are rounded to two decimals and which journal lines are accepted or refused,
 * and with what message.
 */
import { expect, test } from 'vitest';
import { accountingRules } from '../../public/local/accounting-rules.ts';

const { money2, validateJournalLines } = accountingRules;

test('amounts are rounded to two decimals, halves upwards', () => {
  // 1.005 comes to 1 and not 1.01, as the nearest double lies just below it; -0.125 goes up to
  // -0.12; what is no finite number counts as 0.
  const amounts = [0.125, -0.125, 1.005, '2.5', -0.004, '', null, undefined, 'x', Infinity];
  expect(amounts.map(money2)).toEqual([0.13, -0.12, 1, 2.5, 0, 0, 0, 0, 0, 0]);
});

test('an entry balances after rounding', () => {
  expect(validateJournalLines([{ debit: 10.004 }, { credit: '10' }])).toEqual({ debit: 10, credit: 10 });
  expect(validateJournalLines([])).toEqual({ debit: 0, credit: 0 });
});

test.each([
  ['A line cannot have both a debit and a credit', [{ debit: 1, credit: 1 }]],
  ['A line must have a debit or a credit', [{ debit: 0.004, credit: 0 }]],
  ['Entry is not balanced (debit 100 ≠ credit 99.99)', [{ debit: 100 }, { credit: 99.99 }]],
])('%s', (message, lines) => {
  expect(() => validateJournalLines(lines)).toThrow(message);
});
