import { ratePpm, type TaxRateRow, taxRulesOn } from '../../../packages/accounting-core/tax-review.ts';
import { divRound } from '../../../packages/shared/decimal.ts';
import { readTaxRates } from '../../services/values/tax-settings-contract.ts';
import { codeOf } from '../../shared/reason-of.ts';
import type { Place } from '../page.ts';

/** What the standard rate of a day adds to a price, in minor units. The tax with which `billFields` begin. */
export async function readDueTax(place: Pick<Place, 'get'>, net: string, day: string): Promise<bigint> {
  const taxOn = await readDueRate(place, day);
  return taxOn(BigInt(net));
}

/** The same for prices that are still being typed. */
export async function readDueRate(place: Pick<Place, 'get'>, day: string): Promise<(net: bigint) => bigint> {
  const rates: readonly TaxRateRow[] = readTaxRates(await place.get('/tax/rates').catch(noRates));
  const [rule] = taxRulesOn(rates, 'STD', day);
  return (net) => (rule?.mode === 'exclusive' ? divRound(net * ratePpm(rule), 1_000_000n) : 0n);
}

/** On a device that has no copy of the rates, the person knows the tax. */
function noRates(error: unknown): [] {
  if (codeOf(error) === 'OFFLINE_COPY_MISSING') return [];
  throw error;
}
