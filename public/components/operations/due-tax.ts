import { taxInside } from '../../../packages/accounting-core/calculators/purchase-line.ts';
import {
  labourTaxCode,
  ratePpm,
  serviceTaxCode,
  type TaxRateRow,
  taxRulesOn,
} from '../../../packages/accounting-core/tax-review.ts';
import { divRound, sum } from '../../../packages/shared/decimal.ts';
import { readTaxRates } from '../../services/answers/tax-settings-contract.ts';
import { codeOf } from '../../shared/reason-of.ts';
import type { Place } from '../page.ts';

/** The tax of a day, with which `billFields` begin. */
export interface DueTax {
  readonly code: string;
  /** What it adds to a price, in minor units. */
  on(net: bigint): bigint;
  /** What of these prices it is, where prices hold their tax; by another code, if one is named. */
  inside(prices: readonly bigint[], code?: string): bigint;
}

/** The tax of dishes, and what it would be by another code: guests who pay by card may owe less. */
export interface DishTax extends DueTax {
  /** Undefined for a code without a rate of that day. */
  by(code: string): DueTax['on'] | undefined;
  /** Whether somebody still has to check the rate of a code before anything is sold by it. */
  isUnchecked(code: string): boolean;
}

/** A restaurant that knows no standard rate sells its dishes as a service. */
export async function readDishTax(place: Pick<Place, 'get'>, day: string): Promise<DishTax> {
  const rates = await readRates(place);
  const code = taxRulesOn(rates, 'STD', day).length > 0 ? 'STD' : (serviceTaxCode(rates, day) ?? 'STD');
  const by = (other: string) => (taxRulesOn(rates, other, day).length > 0 ? taxBy(rates, other, day) : undefined);
  const isUnchecked = (other: string) =>
    taxRulesOn(rates, other, day).some((rule) => rule.review_required && rule.review_state !== 'recorded');
  return { code, on: taxBy(rates, code, day), inside: insideBy(rates, code, day), by, isUnchecked };
}

/** The tax of services: many businesses have one of their own for them. */
export async function readServiceTax(place: Pick<Place, 'get'>, day: string): Promise<DueTax> {
  const rates = await readRates(place);
  const code = serviceTaxCode(rates, day) ?? 'STD';
  return { code, on: taxBy(rates, code, day), inside: insideBy(rates, code, day) };
}

type Priced = readonly { readonly net_minor: string; readonly taxable: boolean }[];

/** The tax of parts and of the labour with them, in minor units. Where each has its own code, that of the bill is the parts'. */
export async function readWorkshopTax(
  place: Pick<Place, 'get'>,
  { parts, labour }: { readonly parts: Priced; readonly labour: Priced },
  day: string,
): Promise<{ readonly code: string; readonly amount: bigint; readonly inside: bigint }> {
  const rates = await readRates(place);
  const netsOf = (lines: Priced) => lines.flatMap(({ taxable, net_minor }) => (taxable ? [BigInt(net_minor)] : []));
  const [goods, work] = [netsOf(parts), netsOf(labour)];
  const own = labourTaxCode(rates, day, { hasGoods: goods.length > 0 });
  if (goods.length === 0 || work.length === 0 || own === 'STD') {
    const code = work.length > 0 ? own : 'STD';
    const all = [...goods, ...work];
    return { code, amount: taxBy(rates, code, day)(sum(all)), inside: insideBy(rates, code, day)(all) };
  }
  // Rounded line by line, as they are posted.
  const amount = sum([...goods.map(taxBy(rates, 'STD', day)), ...work.map(taxBy(rates, own, day))]);
  const inside = insideBy(rates, 'STD', day);
  return { code: 'STD', amount, inside: inside(goods) + inside(work, own) };
}

const readRates = async (place: Pick<Place, 'get'>): Promise<readonly TaxRateRow[]> =>
  readTaxRates(await place.get('/tax/rates').catch(noRates));

function taxBy(rates: readonly TaxRateRow[], code: string, day: string): (net: bigint) => bigint {
  const [rule] = taxRulesOn(rates, code, day);
  return (net) => (rule?.mode === 'exclusive' ? divRound(net * ratePpm(rule), 1_000_000n) : 0n);
}

const insideBy =
  (rates: readonly TaxRateRow[], code: string, day: string): DueTax['inside'] =>
  (prices, other = code) => {
    const [rule] = taxRulesOn(rates, other, day);
    return rule?.mode === 'inclusive' ? taxInside(prices, ratePpm(rule)) : 0n;
  };

/** On a device that has no copy of the rates, the person knows the tax. */
function noRates(error: unknown): [] {
  if (codeOf(error) === 'OFFLINE_COPY_MISSING') return [];
  throw error;
}
