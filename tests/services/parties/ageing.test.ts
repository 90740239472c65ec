/*
 * Checks how readAgeing joins parties to their four age bands by uid and adds them up as bigints.
 * Credit is netted against debt, a party whose opening balance isn't in the bands is counted as
 * unavailable, and contradictory or inexact input throws.
 */
import { expect, test } from 'vitest';
import { readAgeing } from '../../../public/services/parties/ageing.ts';

const parties = [
  { c: 'CUST-001', n: 'Ayesha', uid: 'a' },
  { c: 'CUST-002', n: 'Bilal', uid: 'b' },
  { c: 'CUST-003', n: 'Danish', uid: 'd' },
];
/**
 * Danish has no entry here, which reads as owing nothing.
 */
const bands = new Map([
  ['a', ['100', '0', '0', '50']],
  ['b', ['-30', '0', '0', '0']],
]);

test('who has paid ahead lowers the total, and owes nothing', () => {
  const { rows, ...sums } = readAgeing(parties, bands);
  expect(rows.map(({ total }) => total)).toEqual([150n, -30n, 0n]);
  // Bilal's credit lowers the first band to 100 − 30 = 70 and the sum to 150 − 30 = 120. Only
  // Ayesha counts as positive.
  expect(sums).toEqual({ totals: [70n, 0n, 0n, 50n], total: 120n, positiveCount: 1, unavailable: 0 });
});

test('a customer whose opening balance isn’t in the book yet withholds the totals', () => {
  const withNew = (party: object) => readAgeing([...parties, { c: 'CUST-004', n: 'New', ...party }], bands);
  expect(withNew({ obm: '0' })).toMatchObject({ total: 120n, unavailable: 0 });
  // With a record and no opening balance, nothing is outstanding.
  expect(withNew({ uid: 'n', sy: 'today' }).unavailable).toBe(0);
  const justTaken = { obm: '5000', uid: 'n', sy: 'today' };
  for (const owing of [{}, { obm: '5000' }, { obm: '5000', uid: 'sent, not taken yet' }, justTaken]) {
    expect(withNew(owing).unavailable).toBe(1);
  }
});

test('what the book can’t tell for certain refuses the whole list', () => {
  expect(() => readAgeing([...parties, { c: 'CUST-009', n: 'Again', uid: 'a' }], bands)).toThrow('the same record');
  expect(() => readAgeing(parties, new Map([['a', ['1', '2', '3']]]))).toThrow('how old the debts are');
  expect(() => readAgeing(parties, new Map([['a', ['1.5', '0', '0', '0']]]))).toThrow('inexact');
});
