/*
 * Checks how a purchase tax catalogue is copied into the book and which rule is then found for a
 * code on a given day. Each test first caches codes and rates, then asks for a rule, which comes
 * back as a row, as undefined, or as an error. A refused catalogue has to leave the earlier copy
 * usable, and the shop's registration history can still change whether a stored rule lets tax be
 * claimed back.
 */
import { expect, test } from 'vitest';
import { offlineSalesKeys } from '../../../packages/accounting-core/offline-sales-context.ts';
import { cachedPurchaseTaxRule } from '../../../packages/database/posting/purchase-tax-rules.ts';
import { cachePurchaseTaxRules } from '../../../packages/database/posting/tax-catalogue.ts';
import { idOf, openBook, SHOP } from '../book.ts';
import { remember } from './till.ts';

const code = { id: 'std', code: 'STD', name: 'GST', tax_type: 'purchase', recoverable: true };
const rate = { id: 'r1', tax_code_id: 'std', rate_ppm: '180000', mode: 'exclusive', valid_from: '2026-01-01' };
/**
 * The form a rule has once cached: the rate given as text is now a number, 180,000 parts per
 * million or 18%, and the true of the code is now 1.
 */
const stored = { rate_ppm: 180_000, mode: 'exclusive', tax_type: 'purchase', recoverable: 1 };

const outcome = (work: () => unknown) => {
  try {
    return work();
  } catch (error) {
    return (error as Error).message;
  }
};

// All cases ask for 2 March 2026. The last day of a rate still counts, so valid_to on 2 March is
// covered and 1 March is not. A rate with no review fields is usable, but one that requires a
// review has to be recorded.
test.each<[string, object, object[], unknown]>([
  ['a rule without a review', {}, [rate], stored],
  ['its last day', {}, [{ ...rate, valid_to: '2026-03-02' }], stored],
  ['the day after', {}, [{ ...rate, valid_to: '2026-03-01' }], 'No tax rate covers this purchase date'],
  ['two rules', {}, [rate, { ...rate, id: 'r2' }], 'Tax rates overlap for this purchase date'],
  ['a reviewed rule', {}, [{ ...rate, review_required: true, review_state: 'recorded' }], stored],
  [
    'a rule that waits for its review',
    {},
    [{ ...rate, review_required: true, review_state: 'unreviewed' }],
    'No tax rate covers this purchase date',
  ],
  ['a rule out of use', {}, [{ ...rate, review_state: 'disabled' }], 'No tax rate covers this purchase date'],
  ['a code out of use', { active: false }, [rate], 'No tax rate covers this purchase date'],
])('%s', (_, change, rates, expected) => {
  const book = openBook();
  cachePurchaseTaxRules(book, [{ ...code, ...change }], rates);
  expect(outcome(() => cachedPurchaseTaxRule(book, 'STD', '2026-03-02'))).toEqual(expected);
  // Caching a catalogue is a local matter and must queue nothing for sending.
  expect(book.pendingCount()).toBe(0);
});

test('a code that the book does not have has no rule, and one from before the reviews waits for them', () => {
  const book = openBook();
  // An unknown code gives undefined, whereas a known code without a usable rate throws.
  expect(cachedPurchaseTaxRule(book, 'STD', '2026-03-02')).toBeUndefined();
  cachePurchaseTaxRules(book, [code], [rate]);
  // The settings row written along with the catalogue goes, while codes and rates stay. They must
  // then be refused, not used as if their reviews were known.
  book.db.run('DELETE FROM settings');
  expect(outcome(() => cachedPurchaseTaxRule(book, 'STD', '2026-03-02'))).toBe(
    'Reconnect to refresh tax rule reviews before posting',
  );
});

// Rates may run up to 1,000,000 parts per million, which is 100%, so 1,000,001 is refused. The
// last case passes the checks on the input and fails on the table's own constraint, so it needs a
// rollback to leave the old copy whole.
test.each<[string, unknown, unknown]>([
  ['Tax catalogue is unavailable', [code], undefined],
  ['Invalid tax catalogue', [{ ...code, code: 'std' }], []],
  ['Invalid tax catalogue', [{ ...code, recoverable: 1 }], []],
  ['Invalid tax catalogue', [{ ...code, tenant_id: idOf('other') }], []],
  ['Invalid tax review metadata', [code], [{ ...rate, review_state: 'perhaps' }]],
  ['Invalid tax rate catalogue', [code], [{ ...rate, tax_code_id: 'gone' }]],
  ['Invalid tax rate catalogue', [code], [{ ...rate, rate_ppm: '-1' }]],
  ['Invalid tax rate catalogue', [code], [{ ...rate, rate_ppm: 1_000_001 }]],
  ['Invalid tax rate catalogue', [code], [{ ...rate, valid_from: 'January' }]],
  // Refused by the book itself, midway.
  ['UNIQUE', [code, { ...code, id: 'again' }], []],
])('%s: the copy stays as it was (%#)', (message, codes, rates) => {
  const book = openBook();
  cachePurchaseTaxRules(book, [code], [rate]);
  expect(() => cachePurchaseTaxRules(book, codes, rates)).toThrow(message);
  expect(cachedPurchaseTaxRule(book, 'STD', '2026-03-02')).toEqual(stored);
  expect(book.db.get('SELECT value FROM settings')).toEqual({ value: '1' });
  // The rates passed in name no tenant; the stored row has to carry the shop's.
  expect(book.db.all('SELECT tenant_id FROM tax_rates')).toEqual([{ tenant_id: SHOP }]);
});

test('who is not registered on that day claims nothing back', () => {
  const book = openBook();
  cachePurchaseTaxRules(book, [code], [rate]);
  // The status applies from its first day on: 1 March comes before the entry and keeps the rule's
  // 1, 2 March gives 0.
  const history = [{ effective_from: '2026-03-02', registration_status: 'not_registered' }];
  remember(book, offlineSalesKeys.context(SHOP), { location: { history } });
  const isClaimed = (day: string) => cachedPurchaseTaxRule(book, 'STD', day)?.recoverable;
  expect([isClaimed('2026-03-01'), isClaimed('2026-03-02')]).toEqual([1, 0]);
});
