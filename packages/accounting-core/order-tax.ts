import { divRound, magnitude } from '../shared/decimal.ts';
import { PPM, QTY_SCALE } from './calculators/exact-units.ts';
import { divideUp, priceComingTo } from './calculators/order-line.ts';
import type { OrderPartLine } from './calculators/order-part.ts';
import { ratePpm, type TaxRateRow } from './tax-review.ts';

/** A line of goods as a customer ordered it. */
export interface AgreedLine extends Pick<OrderPartLine, 'ordered' | 'price' | 'discount' | 'tax'> {
  readonly isZeroRated: boolean;
}

export interface OrderTaxRules {
  /**
   * The rates by which the order may have been taxed, also those that were replaced as wrong since: nobody is charged by them.
   */
  readonly agreed: readonly TaxRateRow[];
  /** The rate on the invoice's day. */
  readonly present: TaxRateRow | undefined;
}

/**
 * Goods are taxed on the day of their invoice: by its rate, where the line was agreed at one of the business's own. A price that
 * holds its tax stays what the customer pays.
 */
export function invoicedTerms(
  { ordered: qty, price, discount, tax, isZeroRated }: AgreedLine,
  { agreed, present }: OrderTaxRules,
): Pick<OrderPartLine, 'price' | 'discount' | 'tax' | 'agreed'> {
  const terms = { price, discount, tax };
  const net = divRound(price * qty, QTY_SCALE) - discount;
  const former = agreed.find(givesTax(net, tax));
  if (!former || !present || isZeroRated || ratePpm(former) === ratePpm(present)) return terms;
  // Who charged none before asks the same price now, if prices hold the tax.
  const holdsTax = (tax === 0n ? present : former).mode === 'inclusive';
  if (!holdsTax) return { ...terms, tax: taxOn(net, present) };
  const withTax = PPM + ratePpm(present);
  const presentNet = divRound((net + tax) * PPM, withTax);
  const unit = divideUp(price * (PPM + ratePpm(former)), withTax);
  return { ...priceComingTo(presentNet, unit, qty), tax: net + tax - presentNet, agreed: { price, discount } };
}

/** The tax of an invoice whose order agreed on one amount for the whole: by the rate of the invoice's day, too. */
export function invoicedOrderTax(
  { net, discount, tax }: { readonly net: bigint; readonly discount: bigint; readonly tax: bigint },
  { agreed, present }: OrderTaxRules,
): bigint {
  if (!present || tax === 0n) return tax;
  for (const taxed of [net - discount, net]) {
    const former = agreed.find(givesTax(taxed, tax));
    if (former) return ratePpm(former) === ratePpm(present) ? tax : taxOn(taxed, present);
  }
  return tax;
}

const taxOn = (net: bigint, rule: TaxRateRow): bigint => divRound(net * ratePpm(rule), PPM);

/** Whether a rate gives this tax. Where prices held it, the rounding may lie on either side. */
const givesTax = (net: bigint, tax: bigint) => (rule: TaxRateRow) => magnitude(taxOn(net, rule) - tax) <= 1n;
