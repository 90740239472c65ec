/*
 * Replays pairs of request body and server answer through `confirmResult`, which hands back the
 * very answer it was given when that answer proves the write and throws otherwise. The recorded
 * writes are tested first, by changing the fields of each answer in turn. `variant` then merges
 * small overrides into the same recorded writes, so each row of the second table states only what
 * differs. The remaining tests call `confirmResult` directly for shapeless answers, a missing user
 * and an unknown currency, and check the path predicates of the UK modules. Page money is
 * installed as PKR before any test runs, because amounts in the answers are compared in that
 * currency.
 */
import { beforeAll, describe, expect, test } from 'vitest';
import { confirmResult } from '../../../../public/services/recovery/submission-results/confirm-result.ts';
import { ukPreparationWritePath } from '../../../../public/services/recovery/uk-preparation-result.ts';
import { ukVATWritePath } from '../../../../public/services/recovery/uk-vat-result.ts';
import { installPageMoney } from '../../../shared/money/fixture.ts';
import { changesOf } from './another.ts';
import { id, PROVEN_WRITES, USER } from './answers.ts';
import { WORKSPACE_WRITES } from './workspace-answers.ts';

const user = () => USER;
/**
 * Only the code is matched, so the wording of the refusal may change without breaking the tests.
 */
const unconfirmed = expect.objectContaining({ code: 'SUBMISSION_UNCONFIRMED' });

/**
 * Tests identity rather than equality: an equal copy of the answer would count as not proved.
 * Every throw becomes false, whatever its cause, so tests that care about the reason for a refusal
 * call `confirmResult` themselves.
 */
const isProved = (path: string, body: unknown, answer: unknown) => {
  try {
    return confirmResult(answer, { path, body }, user) === answer;
  } catch {
    return false;
  }
};

beforeAll(() => {
  installPageMoney('PKR');
});

// An entry without `free` gets an empty list, which means that no changed field may be accepted.
describe.each([...PROVEN_WRITES, ...WORKSPACE_WRITES])('$path', ({ path, body, answer, free = [] }) => {
  test('is proved by its own answer and by no other', () => {
    expect(confirmResult(answer, { path, body }, user)).toBe(answer);
    const changes = changesOf(answer);
    // Compared as sets, so order and repeated field names do not matter. The match is strict both
    // ways: an accepted field that `free` does not list fails the test, and so does a listed field
    // that is refused.
    const accepted = changes.filter(({ another }) => isProved(path, body, another)).map(({ field }) => field);
    expect(new Set(accepted)).toEqual(new Set(free));
    // Being free covers another value, not a broken one: even the fields in `free` must refuse
    // this.
    expect(changes.filter(({ broken }) => isProved(path, body, broken))).toEqual([]);
  });
});

/** A write that was proved above, with other fields in its body and its answer. */
const variant = (path: string, body: Record<string, unknown>, answer: Record<string, unknown>) => {
  // Takes the first entry with exactly this path, so a second entry under the same path can't be
  // reached from here. The merge is shallow: overriding `profile` or `terms` replaces the whole
  // nested object, and an override of undefined hides the recorded value instead of keeping it.
  const write = [...PROVEN_WRITES, ...WORKSPACE_WRITES].find((one) => one.path === path);
  return isProved(path, { ...write?.body, ...body }, { ...write?.answer, ...answer });
};

/**
 * These ids are built into the paths below. `variant` looks a path up by its exact text, so an id
 * that differed from the recorded one would find no entry and leave the overrides to stand alone.
 */
const [P, Q, B, C] = [id('1'), id('2'), id('3'), id('4')];
const returnLine = { original_line_id: id('7'), quantity: '1' };

// Each row holds a label, a path, body overrides, answer overrides and whether the pair is proved.
// Amounts compare by value: '010.50' is met by '10.5' but not by '10.51'. Null and undefined
// differ: a void note that released '0' needs `entry_id` to be null, and a missing one proves
// nothing.
test.each<[string, string, Record<string, unknown>, Record<string, unknown>, boolean]>([
  [
    'an id in capitals is another id where only the document is named',
    '/sales',
    {},
    { id: id('a').toUpperCase() },
    false,
  ],
  ['no id was sent', '/sales', { id: undefined }, { id: undefined, total: '5' }, true],
  ['a path id in capitals', `/cashbook/${P}/reverse`, { id: id('a') }, { id: id('a').toUpperCase() }, true],
  ['a payment without a party is named by its id', '/payments', { party_id: '' }, { party_id: null }, true],
  ['leading zeros of a payment', '/payments', { amount: '010.50' }, { amount: '10.5' }, true],
  ['a payment of another amount', '/payments', {}, { amount: '10.51' }, false],
  ['a reference with blanks', '/payments', { reference: ' R-1 ' }, { reference: 'R-1' }, true],
  ['a blank reference', '/payments', { reference: ' ' }, { reference: null }, true],
  ['a payment held for approval', '/payments', {}, { status: 'pending_approval', posted_entry_id: null }, true],
  ['a held payment with an entry', '/payments', {}, { status: 'pending_approval' }, false],
  ['an earlier reversal', `/payments/${P}/reverse`, {}, { replayed: true, reversal_entry_id: C }, true],
  ['an earlier reversal', `/payments/${P}/reverse`, {}, { already_reversed: true, reversal_entry_id: C }, true],
  ['an advance of nothing', `/payments/${P}/apply-advance`, {}, { applied_minor: '0' }, false],
  [
    'a run that was paid in full',
    `/payroll/runs/${P}/pay`,
    {},
    { payment_id: null, replayed: true, remaining_minor: '0' },
    true,
  ],
  [
    'a part payment without an id',
    `/payroll/runs/${P}/pay`,
    { amount_minor: '5' },
    { payment_id: null, replayed: true, remaining_minor: '0' },
    false,
  ],
  [
    'an allowance that stays',
    '/receivables/allowance',
    {},
    { adjustment: '0.00', target: '4', held: '4', posted: false, entry_id: null },
    true,
  ],
  ['a posted allowance of nothing', '/receivables/allowance', {}, { adjustment: '0.00', target: '4' }, false],
  ['a void note that released nothing', `/credit-notes/${P}/void`, {}, { released: '0', entry_id: null }, true],
  ['a void note without its entry', `/credit-notes/${P}/void`, {}, { released: '0', entry_id: undefined }, false],
  ['a February', '/budgets', { period: '2023-02' }, { period_start: '2023-02-01', period_end: '2023-02-28' }, true],
  ['the year 0000', '/budgets', { period: '0000-05' }, { period_start: '0000-05-01', period_end: '0000-05-31' }, false],
  ['a 13th month', '/budgets', { period: '2024-13' }, { period_start: '2024-13-01', period_end: undefined }, false],
  ['fewer lines than uncounted items', '/stock-adjustments', {}, { line_count: 1 }, false],
  [
    'all counted',
    '/stock-adjustments',
    { items: [{ counted_qty: '1' }, { counted_qty: null }] },
    { line_count: 1 },
    true,
  ],
  ['a revision under the old id', `/boms/${P}/revisions`, {}, { bom: { id: P, status: 'draft' } }, false],
  [
    'work that cost nothing',
    `/production-orders/${P}/complete`,
    {},
    { total_cost_minor: '0', journal_entry_id: null },
    true,
  ],
  ['a copy under the id of its source', '/budget-plans/copy', { source_plan_id: C }, { id: C }, false],
  ['a plan whose status was left alone', `/budget-plans/${P}`, { status: undefined }, { status: 'archived' }, true],
  ['101 percent', `/budget-plans/${P}`, { warn_percent: undefined }, { warn_percent: 101 }, false],
  [
    'a payload without its blanks',
    '/compliance/cases',
    { data: { note: ' Asked ', days: [1, 2], by: '', on: null } },
    {},
    true,
  ],
  ['a bank payment with change', `/orders/${P}/settle`, { payment_method: 'bank' }, { payment_method: 'bank' }, false],
  ['work without a list of labour', '/job-cards', { labour: undefined }, { terms: { parts: [] } }, false],
  ['a contract without a day', `/contracts/${P}/status`, { event_date: undefined }, { return_date: null }, true],
  ['a pharmacy id in capitals', '/pharmacy/medicines', {}, { id: B.toUpperCase() }, false],
  [
    'a cleared tax reference',
    '/compliance/uk-company',
    { data: { utr: null } },
    { profile: { company: { utr_masked: null } } },
    true,
  ],
  [
    'a reference that stayed',
    '/compliance/uk-company',
    { data: { utr: null } },
    { profile: { company: { utr_masked: '******1234' } } },
    false,
  ],
  [
    'an item that came back twice',
    '/compliance/uk-vat/returns',
    { document: { id: C, sale_id: id('5'), items: [returnLine, returnLine] } },
    {},
    false,
  ],
])('%s: %s', (_, path, body, answer, proved) => {
  expect(variant(path, body, answer)).toBe(proved);
});

test('an empty answer, a list and an answer with an error prove nothing', () => {
  // The last answer carries the id that was sent and is still refused, because an `error` key
  // spoils the proof even when it holds null.
  for (const answer of [{}, [{ id: B }], null, 'ok', { id: B, error: null }]) {
    expect(() => confirmResult(answer, { path: '/sales', body: { id: B } }, user)).toThrow(unconfirmed);
  }
});

test('what names the person fails plainly when nobody is signed in', () => {
  const answer = { id: P, approvedBy: USER, status: 'posted', postedEntryId: Q };
  // No user function is passed. The answer names its approver, which can't be checked without one,
  // so the call fails with its own message and not as an unconfirmed submission.
  expect(() => confirmResult(answer, { path: `/disbursement-approvals/${P}/approve` })).toThrow(
    'Sign in before saving a financial submission',
  );
});

test('an amount in an unknown currency fails as such, and its write stays kept', () => {
  // At two decimals '80.5' and '8050' would agree, so the currency is what stops this answer.
  const answer = { id: C, version: 1, name: 'Tea', active: true, product_id: Q, unit_minor: '8050', currency: 'XXQ' };
  const sent = { path: '/menu', body: { name: 'Tea', product_id: Q, unit_price: '80.5' } };
  expect(() => confirmResult(answer, sent, user)).toThrow('Unknown currency "XXQ"');
});

test('the write paths of the UK workspaces are exactly these', () => {
  // The ids in these paths must have the full form, so `7` is refused, as is a trailing slash.
  // Neither predicate accepts a path of the other, and `review` and `transitions` are not
  // interchangeable between accounts and corporation tax.
  const paths = [
    '/compliance/uk-vat/sales',
    `/compliance/uk-vat/bills/${P}/post`,
    `/compliance/uk-vat/bills/7/post`,
    `/compliance/uk-vat/sales/`,
    `/compliance/uk-accounts/packages/${P}/transitions`,
    `/compliance/uk-accounts/packages/${P}/review`,
    `/compliance/uk-ct/computations/${P}/settlements`,
    `/compliance/uk-ct/computations/${P}/transitions`,
    `/compliance/uk-ct/computations/7`,
  ];
  expect(paths.filter(ukVATWritePath)).toEqual([paths[0], paths[1]]);
  expect(paths.filter(ukPreparationWritePath)).toEqual([paths[4], paths[6]]);
});
