/*
 * Checks which problem, if any, stops a posting because of its tax rules, and how typed
 * percentages become parts per million. Each case spreads one argument list into both
 * taxReviewProblem and taxReviewRefusal, so the code and the message are judged on the same input.
 * The cases differ from one reviewed standard rule and one location that start on the same day.
 */
import { expect, test } from 'vitest';
import {
  percentToPpm,
  type TaxLocationRow,
  type TaxRateRow,
  taxReviewProblem,
  taxReviewRefusal,
} from '../../packages/accounting-core/tax-review.ts';

const DAY = '2026-03-02';
const at = (registration_status: string, effective_from = '2026-01-01'): TaxLocationRow => ({
  registration_status,
  effective_from,
});
/**
 * It ends on DAY itself, so the first case also proves that the last day counts, while 2026-03-03
 * is past it.
 */
const std: TaxRateRow = {
  tax_code: 'STD',
  rate_ppm: '180000',
  mode: 'exclusive',
  valid_from: '2026-01-01',
  valid_to: DAY,
  review_state: 'recorded',
};
/**
 * Drops the key altogether, as in a row that carries no review state.
 */
const { review_state: _, ...unreviewed } = std;

// The last two arguments, the codes used and the rates the document was made with, may be left
// out. A location that starts on 2026-02-01 makes the rule from 2026-01-01 need another review;
// one starting after DAY changes nothing yet.
test.each<[string, string | null, Parameters<typeof taxReviewProblem>]>([
  ['a reviewed rule', null, [[at('registered')], [std], DAY, ['STD'], { STD: 180_000 }]],
  ['missing lists', 'TAX_CONTROLS_UNAVAILABLE', [null, [std], DAY, ['STD']]],
  ['tax before the registration is confirmed', 'TAX_LOCATION_UNCONFIGURED', [[at('unconfigured')], [std], DAY]],
  ['no tax until it is confirmed', null, [[at('unconfigured')], [{ ...std, rate_ppm: '0' }], DAY, ['STD'], { STD: 0 }]],
  ['a move that is still to come', null, [[at('unconfigured', '2026-03-03'), at('registered')], [std], DAY, ['STD']]],
  ['a rule from before a move', 'TAX_RULE_REVIEW_REQUIRED', [[at('registered', '2026-02-01')], [std], DAY, ['STD']]],
  ['two rules', 'TAX_RULE_REVIEW_REQUIRED', [[at('registered')], [std, std], DAY, ['STD']]],
  ['an ended rule', 'TAX_RULE_REVIEW_REQUIRED', [[at('registered')], [std], '2026-03-03', ['STD']]],
  ['no review', 'TAX_RULE_REVIEW_REQUIRED', [[at('registered')], [unreviewed], DAY]],
  ['no review where none is needed', null, [[at('not_registered')], [unreviewed], DAY, ['STD']]],
  [
    'a review that the rule asks for',
    'TAX_RULE_REVIEW_REQUIRED',
    [[], [{ ...unreviewed, review_required: true }], DAY, ['STD']],
  ],
  ['the registration alone', null, [[at('not_registered')], [], DAY]],
  ['another rate', 'TAX_RULE_RATE_CHANGED', [[at('registered')], [std], DAY, ['STD'], { STD: 170_000n }]],
])('posting with %s: %s', (_name, code, document) => {
  const problem = taxReviewProblem(...document);
  expect(problem?.code ?? null).toBe(code);
  expect(taxReviewRefusal(...document)).toBe(problem?.message ?? null);
  // The fallback text satisfies the pattern, so cases without a problem pass here and real
  // messages must end with that sentence.
  expect(problem?.message ?? 'Your draft is kept.').toMatch(/Your draft is kept\.$/);
});

test('a typed percentage is exact', () => {
  // One percent is 10000 ppm, so 17.5 gives 175000 and 0.0001 gives 1, the smallest step. A fifth
  // decimal is refused below, not rounded.
  expect([' 17.5 ', '18.', '', '100', '0.0001'].map(percentToPpm)).toEqual([175_000, 180_000, 0, 1_000_000, 1]);
  for (const text of ['18.12345', '1000', '-1', '1e2', '17,5']) {
    expect(() => percentToPpm(text)).toThrow('Invalid tax percentage');
  }
});
