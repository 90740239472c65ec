import { divRound, magnitude } from '../shared/decimal.ts';
import { type Rows, ratePpm, type TaxRateRow, taxRulesOn } from './tax-review.ts';

/** A line of goods that a customer ordered, as it was agreed. Amounts are minor units. */
export interface AgreedLine {
  /** After its discount, without tax. */
  readonly net: bigint;
  readonly tax: bigint;
  readonly isZeroRated: boolean;
}

/** Goods are taxed on the day of their invoice: by its rate, where the line was agreed at that of the order's own day. */
export function invoicedTax(
  { net, tax, isZeroRated }: AgreedLine,
  rates: Rows<TaxRateRow>,
  { ordered, invoiced }: { readonly ordered: string; readonly invoiced: string },
): bigint {
  const [agreed] = taxRulesOn(rates, 'STD', ordered);
  const [present] = taxRulesOn(rates, 'STD', invoiced);
  if (!agreed || !present || isZeroRated) return tax;
  const taxBy = (rule: TaxRateRow) => divRound(net * ratePpm(rule), MILLION);
  // Who charged none before asks the same price now, if prices hold the tax.
  const isInPrice = tax === 0n && present.mode === 'inclusive';
  // Where prices held it, the rounding may lie on either side.
  const isFollowed = magnitude(taxBy(agreed) - tax) <= 1n;
  return isFollowed && agreed.rate_ppm !== present.rate_ppm && !isInPrice ? taxBy(present) : tax;
}

const MILLION = 1_000_000n;
