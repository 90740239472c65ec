/*
 * Checks the deferred tax that `measureDeferredTax` gives for a carrying amount, all in pence.
 * Each case lays a few changes over `FACTS`, so a row shows only what matters to it. The first
 * table expects an amount, positive for a provision and negative for an asset. The second expects
 * a list of reasons instead, for facts that cannot be measured.
 */
import { expect, test } from 'vitest';
import type { CapitalAllowanceFacts, DeferredTaxFacts } from '../../../public/shared/uk/accounts-data.ts';
import { measureDeferredTax } from '../../../server/ledger/uk/deferred-tax.ts';

/**
 * A carrying amount of 1,000,000 gives (1,000,000 - 400,000) x 25% = 150,000. Once a case has
 * `capital_allowances`, what is left of the pools takes the place of the 400,000.
 */
const FACTS: DeferredTaxFacts = {
  tax_written_down_value_minor: '400000',
  losses_carried_forward_minor: '0',
  losses_recovery_probable: false,
  asset_recovery_probable: false,
  other_differences: [],
  rate_basis: 'main',
  rate_ppm: '250000',
  rate_source_reference: 'Finance Act',
};

/**
 * With `fya_50` half the cost goes at once, and the other half joins the special pool without a
 * further 6% off this year: 820,000 + 94,000 + 50,000 = 964,000, and 36,000 x 25% = 9,000.
 */
const plant = { reference: 'Plant', date: '2025-06-01', cost_minor: '100000', new_unused: true, car: false };
/**
 * The proceeds are above the cost, so only 50,000 leaves the pool: 950,000 x 82% + 94,000 =
 * 873,000, and 127,000 x 25% = 31,750.
 */
const sold = { reference: 'Old plant', date: '2025-06-01', proceeds_minor: '90000', original_cost_minor: '50000' };

/** Facts with pools of 10,000 and 1,000 pounds. */
const pools = (more: Partial<CapitalAllowanceFacts> = {}): Partial<DeferredTaxFacts> => ({
  capital_allowances: {
    ...{
      period: { start: '2025-04-01', end: '2026-03-31' },
      opening: { main_minor: '1000000', special_minor: '100000' },
    },
    claim_small_pools: false,
    additions: [],
    disposals: [],
    ...more,
  },
});

// Half a penny rounds up: 2 x 25% = 0.5 gives 1.
test.each<[what: string, carrying: bigint, facts: Partial<DeferredTaxFacts>, provision: bigint]>([
  ['what the assets stand at above their tax value', 1_000_000n, {}, 150_000n],
  ['an odd penny, rounded once', 400_002n, {}, 1n],
  [
    'losses that will be used',
    1_000_000n,
    { losses_carried_forward_minor: '200000', losses_recovery_probable: true },
    100_000n,
  ],
  ['losses that may not be', 1_000_000n, { losses_carried_forward_minor: '200000' }, 150_000n],
  ['an asset that nobody expects to recover', 0n, {}, 0n],
  ['an asset that will be recovered', 0n, { asset_recovery_probable: true }, -100_000n],
  // 8,200 and 940 are left of the pools.
  ['both pools after a year', 1_000_000n, pools(), 21_500n],
  ['a small pool, written off', 1_000_000n, pools({ claim_small_pools: true }), 45_000n],
  ['an addition to the pool', 1_000_000n, pools({ additions: [{ ...plant, pool: 'main', claim: 'pool' }] }), 1_000n],
  ['half an allowance', 1_000_000n, pools({ additions: [{ ...plant, pool: 'special', claim: 'fya_50' }] }), 9_000n],
  [
    'a sale, at no more than its cost',
    1_000_000n,
    pools({ disposals: [{ ...sold, pool: 'main', original_claim: 'pool' }] }),
    31_750n,
  ],
])('deferred tax is measured on %s', (_what, carrying, facts, provision) => {
  expect(measureDeferredTax(carrying, { ...FACTS, ...facts })).toBe(provision);
});

test.each<[Partial<DeferredTaxFacts>, string]>([
  [{ rate_ppm: '190000' }, 'deferred tax rate 190000 ppm is not one of main'],
  [
    pools({ period: { start: '2025-07-01', end: '2026-03-31' } }),
    'capital allowances are computed here for twelve months only',
  ],
  [
    pools({ period: { start: '2025-07-01', end: '2026-06-30' } }),
    'capital allowances after 2026-03-31 are not supported',
  ],
  [pools({ additions: [{ ...plant, car: true, pool: 'main', claim: 'aia' }] }), 'Plant does not qualify for aia'],
])('what can not be measured is named', (facts, reason) => {
  // The list must hold this reason and no other, so a case may break just one rule: the period to
  // June 2026 is twelve months long, and the nine months end in time.
  expect(measureDeferredTax(1_000_000n, { ...FACTS, ...facts })).toEqual([reason]);
});
