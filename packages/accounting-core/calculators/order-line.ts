import { writeDecimal } from '../../shared/decimal.ts';
import { MoneyValue } from '../../shared/money.ts';
import { BPS, divRoundHalfAwayFromZero, QTY_SCALE, toQtyScaled } from './exact-units.ts';

export interface OrderLineTotals {
  gross: bigint;
  net: bigint;
  tax: bigint;
  total: bigint;
}

const MAX_QUANTITY_TEXT = 64;
const POSITIVE_QUANTITY = /^(?=.*[1-9])\d+(?:\.\d{1,4})?$/;

/** What one line of a sales or purchase order commits to. The discount is that of the whole line. */
export function orderCommitmentLine(
  priceMinor: bigint,
  quantity: string,
  discountMinor: bigint,
  taxBps: bigint,
  currency: string,
  asOf?: string,
): OrderLineTotals {
  if (typeof quantity !== 'string' || quantity.length > MAX_QUANTITY_TEXT || !POSITIVE_QUANTITY.test(quantity)) {
    throw new Error('Order quantity requires positive exact text with at most four decimal places');
  }
  if (priceMinor < 0n || discountMinor < 0n || taxBps < 0n || taxBps > BPS) {
    throw new Error('Order price, discount and tax must be non-negative and tax cannot exceed 100 percent');
  }
  const gross = MoneyValue.ofMinor(priceMinor, currency, asOf).times(quantity);
  const net = gross.minus(MoneyValue.ofMinor(discountMinor, currency, asOf));
  if (net.isNegative()) throw new Error('Line discount exceeds its exact gross amount');
  const tax = net.percent(writeDecimal(taxBps, 2));
  return { gross: gross.amount, net: net.amount, tax: tax.amount, total: net.plus(tax).amount };
}

/** How a line is kept whose price and discount held their tax. */
export interface OrderLineHoldingTax extends OrderLineTotals {
  readonly price: bigint;
  readonly discount: bigint;
}

/**
 * An order line whose price includes tax: its total is just what the customer was told. Orders keep prices without tax. That
 * price is rounded up, never down, so that a discount can take off what the rounding has added.
 */
export function orderLineHoldingTax(...given: Parameters<typeof orderCommitmentLine>): OrderLineHoldingTax {
  const [priceMinor, quantity, , taxBps] = given;
  const { net: total } = orderCommitmentLine(...given);
  const withTax = BPS + taxBps;
  const net = divRoundHalfAwayFromZero(total * BPS, withTax);
  const unit = divideUp(priceMinor * BPS, withTax);
  const kept = priceComingTo(net, unit, toQtyScaled(quantity));
  return { gross: net + kept.discount, net, tax: total - net, total, ...kept };
}

/** The price and the discount with which a line comes to just `net`, if its price is to be about `unit`, or a little more. */
export function priceComingTo(net: bigint, unit: bigint, quantity: bigint): { price: bigint; discount: bigint } {
  // Of a part of a unit, rounding can take more than the price was rounded up.
  const least = divideUp(net * QTY_SCALE, quantity);
  const price = least > unit ? least : unit;
  return { price, discount: divRoundHalfAwayFromZero(price * quantity, QTY_SCALE) - net };
}

export const divideUp = (numerator: bigint, denominator: bigint): bigint =>
  (numerator + denominator - 1n) / denominator;
