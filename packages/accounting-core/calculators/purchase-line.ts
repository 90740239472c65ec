import { sum } from '../../shared/decimal.ts';
import { BPS, divRoundHalfAwayFromZero, PPM, type Quantity } from './exact-units.ts';
import { calculateSale, SaleCalculationError } from './sale.ts';

/** Whether a price has its tax in it ("inclusive") or the tax comes on top. */
export type PriceMode = 'exclusive' | 'inclusive';

export interface PurchaseLine {
  quantity: Quantity;
  unitPriceMinor: bigint;
  discountBps: bigint;
  taxRatePpm: bigint;
  /** "exclusive" when absent. */
  priceMode?: PriceMode | undefined;
}

export interface PurchaseLineTotals {
  /** Quantity times price without the tax in it. */
  subtotalMinor: bigint;
  /** The discount without the tax in it. */
  discountMinor: bigint;
  taxableMinor: bigint;
  taxMinor: bigint;
  /** What is payable. */
  totalMinor: bigint;
  /** The discount as it is quoted, on the price as it is quoted. */
  quotedDiscountMinor: bigint;
  /** The line with its tax, where the price has that in it. */
  grossAfterDiscountMinor: bigint | undefined;
  priceMode: PriceMode;
}

/** Prices one line of a purchase, and any amount that is taxed once by one rule. */
export function calculatePurchaseLine(line: PurchaseLine): PurchaseLineTotals {
  const { quantity, unitPriceMinor, discountBps, taxRatePpm, priceMode = 'exclusive' } = line;
  if (priceMode !== 'exclusive' && priceMode !== 'inclusive') {
    throw new SaleCalculationError('BAD_PRICE_MODE', 'Choose inclusive or exclusive prices');
  }
  if (discountBps < 0n || discountBps > BPS) {
    throw new SaleCalculationError('BAD_DISCOUNT', 'Discount must be between zero and 100 percent');
  }
  if (taxRatePpm < 0n || taxRatePpm > PPM) {
    throw new SaleCalculationError('BAD_TAX_RATE', 'Tax must be between zero and 100 percent');
  }

  const isInclusive = priceMode === 'inclusive';
  const taxOf = (amount: bigint) => divRoundHalfAwayFromZero(amount * taxRatePpm, isInclusive ? PPM + taxRatePpm : PPM);
  const withoutTax = (amount: bigint) => (isInclusive ? amount - taxOf(amount) : amount);

  const quoted = calculateSale({ lines: [{ quantity, unitPriceMinor }] }).subtotalMinor;
  const quotedDiscount = divRoundHalfAwayFromZero(quoted * discountBps, BPS);
  const afterDiscount = quoted - quotedDiscount;
  const subtotal = withoutTax(quoted);
  const taxable = withoutTax(afterDiscount);
  const taxMinor = taxOf(afterDiscount);
  return {
    subtotalMinor: subtotal,
    discountMinor: subtotal - taxable,
    taxableMinor: taxable,
    taxMinor,
    totalMinor: taxable + taxMinor,
    quotedDiscountMinor: quotedDiscount,
    grossAfterDiscountMinor: isInclusive ? afterDiscount : undefined,
    priceMode,
  };
}

/** What a price brings in: the tax that may be in it goes to the state. */
export const priceWithoutTax = (unitPriceMinor: bigint, rule: Pick<PurchaseLine, 'taxRatePpm' | 'priceMode'>): bigint =>
  calculatePurchaseLine({ ...rule, quantity: '1', unitPriceMinor, discountBps: 0n }).subtotalMinor;

/** The tax that is in these prices, each rounded for itself as a bill posts it. */
export const taxInside = (prices: readonly bigint[], taxRatePpm: bigint): bigint =>
  sum(prices.map((price) => price - priceWithoutTax(price, { taxRatePpm, priceMode: 'inclusive' })));
