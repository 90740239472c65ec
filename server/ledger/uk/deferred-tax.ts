import { divRound, sum } from '../../../packages/shared/decimal.ts';
import type { CapitalAllowanceFacts, DeferredTaxFacts } from '../../../public/shared/uk/accounts-data.ts';
import { shift } from '../accounts/periods.ts';

const MILLION = 1_000_000n;
/**
 * The parts of a penny in which the pools are counted, so that nothing is rounded on the way: 82% of 101 pence are 82.82 pence, or
 * 16564 parts, and half an allowance of 101 pence is 50.5 pence, or 10100 parts.
 */
const PARTS = 200n;

/**
 * The deferred tax to be provided for the differences between the books and the tax, in pence: below zero it is an asset. It goes
 * by what the assets stand at in the ledger, and is rounded once. Gives the reasons instead where the facts can't be measured.
 */
export function measureDeferredTax(carrying: bigint, facts: DeferredTaxFacts): bigint | readonly string[] {
  const { capital_allowances: allowances, tax_written_down_value_minor: typed } = facts;
  if (!allowances && typed === undefined) return ['deferred tax has no tax written down value'];
  const written = allowances ? writtenDown(allowances) : BigInt(typed ?? 0) * PARTS;
  if (typeof written !== 'bigint') return written;
  const rate = BigInt(facts.rate_ppm);
  const [lowest = 0n, highest = 0n] = RATES[facts.rate_basis];
  if (rate < lowest || rate > highest) return [`deferred tax rate ${rate} ppm is not one of ${facts.rate_basis}`];

  const revalued = facts.revaluations ?? [];
  const uplift = sum(revalued.map((one) => BigInt(one.revalued_amount_minor) - BigInt(one.tax_base_minor)));
  const ordinary = carrying - sum(revalued.map((one) => BigInt(one.revalued_amount_minor)));
  const others = facts.other_differences.map(({ direction, amount_minor }) =>
    direction === 'taxable' ? BigInt(amount_minor) : -BigInt(amount_minor),
  );
  const losses = facts.losses_recovery_probable ? BigInt(facts.losses_carried_forward_minor) : 0n;
  const difference = (ordinary + uplift + sum(others) - losses) * PARTS - written;
  if (difference < 0n && !facts.asset_recovery_probable) return 0n;
  return divRound(difference * rate, PARTS * MILLION);
}

const RATES = {
  main: [250_000n, 250_000n],
  small_profits: [190_000n, 190_000n],
  marginal_average: [190_000n, 250_000n],
};

/** Main rate pools are written down by 18% until this day. */
const LAST_DAY = '2026-03-31';
/** The day from which new plant could be written off at once, or by half. */
const FIRST_YEAR_FROM = '2023-04-01';
const ANNUAL_INVESTMENT = 100_000_000n;
const SMALL_POOL = 100_000n;
/** What a year's writing down leaves in a pool, in percent. */
const KEPT = { main: 82n, special: 94n };

/** What both pools hold after the year's allowances, in `PARTS`; or why that can't be told here. */
function writtenDown(facts: CapitalAllowanceFacts): bigint | readonly string[] {
  const { period, opening, additions, disposals, claim_small_pools } = facts;
  const wrong: string[] = [];
  const isYear = shift(shift(period.end, { days: 1 }), { months: -12 }) === period.start;
  if (!isYear) wrong.push('capital allowances are computed here for twelve months only');
  if (period.end > LAST_DAY) wrong.push(`capital allowances after ${LAST_DAY} are not supported`);
  const isOutside = ({ date }: { readonly date: string }) => date < period.start || date > period.end;
  for (const { reference } of [...additions, ...disposals].filter(isOutside)) {
    wrong.push(`capital allowance of ${reference} is dated outside its period`);
  }
  const invested = additions.filter(({ claim }) => claim === 'aia').map(({ cost_minor }) => BigInt(cost_minor));
  if (sum(invested) > ANNUAL_INVESTMENT) wrong.push('annual investment allowance exceeds its yearly limit');
  for (const { reference, claim, car, new_unused, pool, date } of additions) {
    const isFirstYear = claim === 'full_expensing' || claim === 'fya_50';
    const isRightPool = !isFirstYear || pool === (claim === 'fya_50' ? 'special' : 'main');
    if ((claim !== 'pool' && car) || (isFirstYear && (!new_unused || date < FIRST_YEAR_FROM)) || !isRightPool) {
      wrong.push(`${reference} does not qualify for ${claim}`);
    }
  }
  if (wrong.length > 0) return wrong;

  const left = { main: BigInt(opening.main_minor) * 2n, special: BigInt(opening.special_minor) * 2n };
  for (const { claim, pool, cost_minor } of additions) {
    if (claim === 'pool') left[pool] += BigInt(cost_minor) * 2n;
  }
  for (const { pool, proceeds_minor, original_cost_minor, original_claim } of disposals) {
    const [proceeds, cost] = [BigInt(proceeds_minor), BigInt(original_cost_minor)];
    const brought = proceeds < cost ? proceeds : cost;
    // What was written off at once is taxed at once, and never was in the pool.
    if (original_claim !== 'full_expensing') left[pool] -= original_claim === 'fya_50' ? brought : brought * 2n;
  }
  const afterwards = (['main', 'special'] as const).map((pool) => {
    const held = left[pool];
    if (held <= 0n || (claim_small_pools && held <= SMALL_POOL * 2n)) return 0n;
    return held * KEPT[pool];
  });
  // The other half of a half allowance joins its pool after the year.
  const halves = additions.filter(({ claim }) => claim === 'fya_50').map(({ cost_minor }) => BigInt(cost_minor) * 100n);
  return sum([...afterwards, ...halves]);
}
