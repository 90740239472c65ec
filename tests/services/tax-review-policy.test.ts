/*
 * Checks how the tax on a sale or a purchase is settled from the shop's registration, the recorded
 * rates and the choice made. Sales either give complete terms or throw the sentence the user is to
 * read, whereas purchases return such a sentence as a problem beside a null rate. The helpers date
 * both registrations and rates from the first day of 2026, so they are in force on the day used
 * here. Rates are in parts per million: 180000 is 18 %.
 */
import { expect, test } from 'vitest';
import type { TaxRateRow } from '../../packages/accounting-core/tax-review.ts';
import {
  purchaseTaxReview,
  saleTaxTerms,
  savedTaxLabel,
  serviceTaxCode,
  type TaxCodeRow,
} from '../../public/services/tax-review-policy.ts';

const DAY = '2026-03-02';
const at = (registration_status: string) => [{ registration_status, effective_from: '2026-01-01' }];
const rule = (tax_code: string, rate_ppm: string | number): TaxRateRow => ({
  tax_code,
  rate_ppm,
  mode: 'exclusive',
  valid_from: '2026-01-01',
  review_state: 'recorded',
});

const goods = {};
const zeroRated = { zero_rated: true };
const service = { tax_code: 'SVC' };
const untaxed = { non_taxable: true };

// The rate may come as text but leaves as a number. A lone service line already counts as mixed
// when it is sold as taxable, while choosing zero or exempt sets the rate to 0 whatever rate is
// passed in. 1,000,000, or 100 %, is the highest rate allowed; one more is refused further down.
test.each([
  ['auto', [goods], 0, ['STD', 0, 'taxable', false]],
  ['auto', [goods, zeroRated], '180000', ['STD', 180_000, 'taxable', true]],
  ['auto', [service], 180_000, ['STD', 180_000, 'taxable', true]],
  ['standard', [zeroRated], 1_000_000, ['STD', 1_000_000, 'taxable', false]],
  ['standard', [service], 180_000, ['STD', 180_000, 'taxable', true]],
  ['zero', [service], 180_000, ['ZERO', 0, 'zero', false]],
  ['exempt', [untaxed], 180_000, ['EXEMPT', 0, 'exempt', false]],
] as const)(
  'a registered business sells "%s" %j at %s',
  (selection, lines, ppm, [code, rate, classification, mixed]) => {
    const terms = { tax_code: code, tax_rate_ppm: rate, classification, mixed };
    expect(saleTaxTerms(selection, lines, at('registered'), DAY, ppm)).toEqual(terms);
  },
);

test('a business that is not registered sells without tax, whatever is chosen', () => {
  // The classification reads not_registered even when "zero" was chosen, so the registration
  // outweighs the choice.
  const terms = { tax_code: 'STD', tax_rate_ppm: 0, classification: 'not_registered', mixed: false };
  for (const selection of ['auto', 'zero', 'not_registered']) {
    expect(saleTaxTerms(selection, [service], at('not_registered'), DAY, '0')).toEqual(terms);
  }
});

// Null means the registration couldn't be read, an empty list that none is recorded, and they are
// refused in different words. 'toString' is a name that plain objects inherit, so a bare lookup in
// a table of choices would wrongly find something.
test.each([
  ['auto', null, 0, 'Connect to read tax registration before choosing a classification.'],
  ['auto', at('registered'), '1000001', 'Review the exact tax rate.'],
  ['auto', at('registered'), '18.5', 'Review the exact tax rate.'],
  ['auto', at('registered'), -1, 'Review the exact tax rate.'],
  ['not_registered', [], 0, 'Confirm non-registration in Accounting & Taxes before using this classification.'],
  ['zero', at('not_registered'), 180_000, 'A non-registered business cannot collect output tax.'],
  ['auto', at('registered'), 0, 'Choose the classification for non-taxable services: exempt or outside scope.'],
  ['toString', at('registered'), 0, 'Choose a supported tax classification.'],
])('selling "%s" from %j at %s is refused', (selection, locations, ppm, refusal) => {
  expect(() => saleTaxTerms(selection, [untaxed], locations, DAY, ppm)).toThrow(refusal);
});

test('services have their own code where there is one rule for it', () => {
  const services = rule('SVC', '160000');
  expect(serviceTaxCode([services, rule('STD', '180000')], DAY)).toBe('SVC');
  // Two rules for the same code on the same day are ambiguous, so neither is taken.
  expect(serviceTaxCode([services, services], DAY)).toBeNull();
  // One day before the rule becomes valid.
  expect(serviceTaxCode([services], '2025-12-31')).toBeNull();
  expect(serviceTaxCode(null, DAY)).toBeNull();
});

test('a saved sale says once how it was taxed', () => {
  const lines = ['taxable', 'zero', 'taxable', 'levy'].map((classification) => ({ classification, code: 'LEVY' }));
  // The second taxable line adds nothing, and a classification without words of its own falls back
  // to its code.
  expect(savedTaxLabel({ version: 1, lines })).toBe('Taxable / standard · Zero-rated · Tax code LEVY');
  // A current record without lines is told apart from an old or absent one.
  expect(savedTaxLabel({ version: 1 })).toBe('Tax classification unavailable');
  for (const old of [null, { version: 2, lines }]) {
    expect(savedTaxLabel(old)).toBe('Tax classification not recorded on this historical document');
  }
});

const codes: TaxCodeRow[] = [
  { code: 'STDP', tax_type: 'purchase', recoverable: true },
  { code: 'COST', tax_type: 'purchase', recoverable: false },
  { code: 'ZERO', tax_type: 'sales' },
  { code: 'OLD', tax_type: 'purchase', active: false },
  { code: 'NEW', tax_type: 'purchase' },
];
/**
 * NEW has no rate here on purpose: it is an active code that still lacks a reviewed rule.
 */
const rates = [rule('STDP', '180000'), rule('COST', 180_000), rule('ZERO', 0), rule('OLD', 0)];

// An unregistered buyer needs a code whose tax can't be recovered, such as COST, or one without
// any tax. ZERO passes for the second reason, although it is listed as a sales code.
test.each([
  ['registered', 'STDP', 'Buyer is tax registered. Reviewed supplier tax is recorded separately as input tax.'],
  [
    'not_registered',
    'COST',
    'Buyer is not registered. Supplier tax is included in stock/service cost; no input tax is claimed.',
  ],
  [
    'not_registered',
    'ZERO',
    'Buyer is not registered. Selected supplier rule has no tax amount. Zero rate alone does not establish an exemption.',
  ],
])('a %s buyer buys under %s', (status, code, explanation) => {
  const rate = rates.find((row) => row.tax_code === code);
  expect(purchaseTaxReview(at(status), rates, codes, DAY, code)).toEqual({ rate, problem: null, explanation });
});

test.each([
  ['registered', '', /^Buyer is tax registered\. Choose the supplier’s tax treatment;/],
  ['registered', 'OLD', /This tax code is unavailable\./],
  ['registered', 'NEW', /Record the NEW tax rule review for 2026-03-02 .* Your draft is kept\.$/],
  ['not_registered', 'STDP', /^Buyer is not registered\. Supplier-charged tax requires a reviewed nonrecoverable/],
  ['unconfigured', 'STDP', /^Buyer registration is not confirmed yet\. Supplier-charged tax requires/],
])('a %s buyer can not buy under "%s"', (status, code, problem) => {
  const review = purchaseTaxReview(at(status), rates, codes, DAY, code);
  expect(review).toEqual({ rate: null, problem: expect.stringMatching(problem) });
});
