import { writeDecimal } from '../../shared/decimal.ts';
import { MoneyValue } from '../../shared/money.ts';
import { BPS } from './exact-units.ts';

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
