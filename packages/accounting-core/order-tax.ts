import { divRound, magnitude } from '../shared/decimal.ts';
import { PPM, QTY_SCALE } from './calculators/exact-units.ts';
import { divideUp, priceComingTo } from './calculators/order-line.ts';
import type { OrderPartLine } from './calculators/order-part.ts';
import { type Rows, ratePpm, type TaxRateRow, taxRulesOn } from './tax-review.ts';

/** A line of goods as a customer ordered it. */
export interface AgreedLine extends Pick<OrderPartLine, 'ordered' | 'price' | 'discount' | 'tax'> {
  readonly isZeroRated: boolean;
}

/**
 * Goods are taxed on the day of their invoice: by its rate, where the line was agreed at that of the order's own day. A price
 * that holds its tax stays what the customer pays.
 */
export function invoicedTerms(
  { ordered: qty, price, discount, tax, isZeroRated }: AgreedLine,
  rates: Rows<TaxRateRow>,
  { ordered, invoiced }: { readonly ordered: string; readonly invoiced: string },
): Pick<OrderPartLine, 'price' | 'discount' | 'tax' | 'agreed'> {
  const terms = { price, discount, tax };
  const [former] = taxRulesOn(rates, 'STD', ordered);
  const [present] = taxRulesOn(rates, 'STD', invoiced);
  if (!former || !present || isZeroRated || ratePpm(former) === ratePpm(present)) return terms;
  const net = divRound(price * qty, QTY_SCALE) - discount;
  const taxBy = (rule: TaxRateRow) => taxOn(net, rule);
  // Where prices held it, the rounding may lie on either side.
  if (magnitude(taxBy(former) - tax) > 1n) return terms;
  // Who charged none before asks the same price now, if prices hold the tax.
  const holdsTax = (tax === 0n ? present : former).mode === 'inclusive';
  if (!holdsTax) return { ...terms, tax: taxBy(present) };
  const withTax = PPM + ratePpm(present);
  const presentNet = divRound((net + tax) * PPM, withTax);
  const unit = divideUp(price * (PPM + ratePpm(former)), withTax);
  return { ...priceComingTo(presentNet, unit, qty), tax: net + tax - presentNet, agreed: { price, discount } };
}

/**
 * A tax that was agreed as one amount for the whole order: where it is what the rate of the order's own day comes to, that of the
 * invoice's day takes its place.
 */
export function invoicedOrderTax(
  { net, discount, tax }: { readonly net: bigint; readonly discount: bigint; readonly tax: bigint },
  rates: Rows<TaxRateRow>,
  { ordered, invoiced }: { readonly ordered: string; readonly invoiced: string },
): bigint {
  const [former] = taxRulesOn(rates, 'STD', ordered);
  const [present] = taxRulesOn(rates, 'STD', invoiced);
  if (!former || !present || tax === 0n || ratePpm(former) === ratePpm(present)) return tax;
  const taxed = [net - discount, net].find((base) => magnitude(taxOn(base, former) - tax) <= 1n);
  return taxed === undefined ? tax : taxOn(taxed, present);
}

const taxOn = (net: bigint, rule: TaxRateRow): bigint => divRound(net * ratePpm(rule), PPM);
