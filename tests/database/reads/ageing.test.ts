/*
 * Checks the ageing rules on plain facts, without a database. ageLedger takes dated charges and
 * payments with their targets and returns four bands for each party, and the helpers here build
 * such facts for one buyer. The other functions prepare its input: allocationTargets reads stored
 * allocations, functionalTargets converts their amounts to the home currency, and
 * historicalDueDate picks the due date known on a given day. Amounts are text in whole minor
 * units, and bad input has to throw.
 */
import { expect, test } from 'vitest';
import { type AgeingFact, ageLedger } from '../../../packages/database/reads/ageing.ts';
import { historicalDueDate } from '../../../packages/database/reads/ageing-due-date.ts';
import {
  type AgeingTarget,
  allocationTargets,
  functionalTargets,
} from '../../../packages/database/reads/ageing-targets.ts';

const MARCH_31 = '2026-03-31';

/**
 * A bare entry is due on its own date and settles nothing in particular. Positive amounts are owed
 * by the party and negative ones are settled.
 */
const entry = (entryId: string, date: string, amount: string, more: Partial<AgeingFact> = {}): AgeingFact => ({
  entryId,
  partyId: 'buyer',
  date,
  dueDate: date,
  sourceType: null,
  sourceId: null,
  reversalOf: null,
  amount,
  targets: [],
  ...more,
});
const sale = (id: string, date: string, amount: string, dueDate = date) =>
  entry(id, date, amount, { sourceType: 'sale', sourceId: id, dueDate });
const onSale = (id: string, amount: string): AgeingTarget => ({ kind: 'sale', id, amount });
/**
 * A party without facts up to that day is missing from the result, which gives undefined here and
 * not four zeros.
 */
const age = (facts: AgeingFact[], asOf = MARCH_31) => ageLedger(facts, asOf).get('buyer')?.map(Number);

const [a, b] = [sale('a', '2026-01-10', '10000', '2026-01-20'), sale('b', '2026-02-15', '5000', '2026-02-25')];

test('a payment settles what it was allocated to, and what is left of it the oldest charge', () => {
  const paid = entry('p', '2026-03-01', '-7000', { targets: [onSale('b', '3000')] });
  // The facts are out of date order on purpose: the oldest charge has to be found by date, not by
  // position.
  const facts = [paid, sale('c', '2026-03-20', '2000', '2026-04-19'), b, a];
  // The payment puts 3,000 on b and leaves 2,000 of it. Its other 4,000 goes to a, the oldest, and
  // leaves 6,000. The sale c is not due yet and counts in the first band.
  expect(age(facts)).toEqual([2_000, 2_000, 6_000, 0]);
  expect(age(facts, '2026-02-28')).toEqual([5_000, 10_000, 0, 0]);
  expect(ageLedger(facts, '2026-01-09').size).toBe(0);

  // The document is settled already, or was never there.
  const twice = entry('q', '2026-03-02', '-6000', { targets: [onSale('b', '5000'), onSale('x', '1000')] });
  // Just 2,000 of b is still open and x does not exist, so 4,000 of the 6,000 is left over. It
  // goes to a, which drops from 6,000 to 2,000.
  expect(age([...facts, twice])).toEqual([2_000, 0, 2_000, 0]);
  // A service sale is a sale to those who pay for it.
  expect(
    age([a, { ...b, sourceType: 'service_sale' }, entry('r', MARCH_31, '-5000', { targets: [onSale('b', '5000')] })]),
  ).toEqual([0, 0, 10_000, 0]);
});

// The days sit on the edges of the bands: 30 days late is still band 0, 31 and 60 are band 1, 61
// and 90 are band 2, and 91 is band 3.
test.each([
  ['2026-04-30', 0],
  ['2026-03-01', 0],
  ['2026-02-28', 1],
  ['2026-01-30', 1],
  ['2026-01-29', 2],
  ['2025-12-31', 2],
  ['2025-12-30', 3],
])('due on %s is band %i at the end of March', (dueDate, band) => {
  expect(age([sale('a', '2025-12-01', '1', dueDate)])?.indexOf(1)).toBe(band);
});

test('more paid than owed is a negative first band', () => {
  expect(age([a, entry('note', '2026-03-01', '-12000')])).toEqual([-2_000, 0, 0, 0]);
});

test('a charge and its reversal drop out together, once both are there', () => {
  const back = entry('back', '2026-03-05', '-10000', { reversalOf: 'a' });
  expect(age([a, b, back])).toEqual([0, 5_000, 0, 0]);
  // The reversal is dated 5 March, so a day earlier the full 10,000 still stands.
  expect(age([a, b, back], '2026-03-04')).toEqual([5_000, 10_000, 0, 0]);
  expect(() => age([a, { ...back, amount: '-9000' }])).toThrow('A reversal does not cancel its original party balance');
});

// Targets may not add up to more than the payment, as 101 does against 100. A date must exist in
// the calendar, which 30 February does not.
test.each<[string, AgeingFact]>([
  ['Invalid ageing settlement allocation', entry('p', '2026-03-01', '-100', { targets: [onSale('a', '101')] })],
  ['Invalid ageing settlement allocation', entry('p', '2026-03-01', '-100', { targets: [onSale('a', '-1')] })],
  ['Invalid ageing minor units', entry('p', '2026-03-01', '1.5')],
  ['Invalid ageing date', entry('p', '2026-02-30', '1')],
  ['Invalid ageing date', entry('p', '2026-02-28', '1', { dueDate: 'soon' })],
])('%s', (message, fact) => {
  expect(() => age([a, fact])).toThrow(message);
});

test('the parts of a foreign payment add up to its worth at home', () => {
  const three = ['c', 'a', 'b'].map((id) => onSale(id, '1'));
  // The parts come back ordered by id and add up to exactly 100. Rounding the running totals gives
  // 33, 67 and 100, and so 33, 34 and 33.
  expect(functionalTargets(three, '-3', '-100')).toEqual([onSale('a', '33'), onSale('b', '34'), onSale('c', '33')]);
  expect(functionalTargets([onSale('a', '7')], '-9', '-9')).toEqual([onSale('a', '7')]);
  expect(functionalTargets([], '0', '5')).toEqual([]);
  expect(() => functionalTargets(three, '-2', '-100')).toThrow('Allocation exceeds payment');
  // The two amounts of one payment must have the same sign.
  expect(() => functionalTargets(three, '3', '-100')).toThrow('Invalid settlement currency amounts');
});

test('an allocation names one document and an exact amount', () => {
  // Columns that are null do not count as a document, and an amount of zero is accepted.
  expect(
    allocationTargets([
      { id: 'x', sale_id: null, invoice_id: 'i', amount_minor: '5' },
      { bill_id: 'b', amount_minor: '0' },
    ]),
  ).toEqual([
    { kind: 'invoice', id: 'i', amount: '5' },
    { kind: 'bill', id: 'b', amount: '0' },
  ]);
  const [sale_id, amount_minor] = ['s', '1'];
  // These lack a document, lack an amount, give the amount as a number, have an empty id, or are
  // no object at all.
  for (const wrong of [{ amount_minor }, { sale_id }, { sale_id, amount_minor: 1 }, { sale_id: '', amount_minor }, 5]) {
    expect(() => allocationTargets([wrong])).toThrow('Invalid historical allocation');
  }
  expect(() => allocationTargets([{ sale_id, bill_id: 'b', amount_minor }])).toThrow('Invalid historical allocation');
});

test('a past day has the due date that was known on it', () => {
  // The newest item comes first, so the order of the list must not decide which date is found.
  const history = [
    { server_seq: 12, received_at: '2026-03-05T00:00:00.000Z', known: true, due_date: MARCH_31 },
    { server_seq: 10, received_at: '2026-01-15T08:00:00.000Z', known: true, due_date: '2026-02-14' },
  ];
  // The rest parameter keeps an omitted current due date apart from one that is null.
  const due = (asOf: string, ...current: [(string | null)?]) =>
    historicalDueDate(history, asOf, '2026-01-15', ...current);
  // An item counts from the day it was received, even at midnight: 4 March still has the old date
  // and 5 March the new one.
  expect([due('2026-02-28'), due('2026-03-04'), due('2026-03-05')]).toEqual(['2026-02-14', '2026-02-14', MARCH_31]);
  // Before the first item the current due date is used, and null falls back to the date of the
  // document. With none passed, the call has to throw.
  expect([due('2026-01-14', '2026-05-01'), due('2026-01-14', null)]).toEqual(['2026-05-01', '2026-01-15']);
  expect(() => due('2026-01-14')).toThrow(expect.objectContaining({ code: 'AGING_HISTORY_UNAVAILABLE', status: 409 }));
  const [latest] = history;
  expect(() => historicalDueDate([{ ...latest, received_at: 'then' }] as never, MARCH_31, MARCH_31)).toThrow(
    'Invalid due-date history',
  );
});
