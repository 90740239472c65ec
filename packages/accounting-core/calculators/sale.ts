import { CodedError } from '../../shared/coded-error.ts';
import { sum } from '../../shared/decimal.ts';
import { allocateProportionalMinor } from './allocation.ts';
import { divRoundHalfAwayFromZero, PPM, QTY_SCALE, type Quantity, toQtyScaled } from './exact-units.ts';

/** A whole number as records give it. Absent or empty text is 0. */
export type Whole = bigint | number | string | null | undefined;

export interface SaleLine {
  quantity: Quantity;
  unitPriceMinor: Whole;
  /** The tax rate of the line. Every line has one, or none has. */
  taxRatePpm?: Whole;
}

export interface Sale {
  lines: readonly SaleLine[];
  discountMinor?: Whole;
  /** The rate of the whole sale, where the lines have none of their own. Without any, nothing is taxed. */
  taxRatePpm?: Whole;
}

export interface SaleTotals {
  subtotalMinor: bigint;
  discountMinor: bigint;
  taxableMinor: bigint;
  taxMinor: bigint;
  /** Always 0: nothing is left to round at the end. */
  roundingMinor: bigint;
  totalMinor: bigint;
  lines: SaleLineTotals[];
}

export interface SaleLineTotals {
  quantityScaled: bigint;
  /** Quantity times price. */
  subtotalMinor: bigint;
  /** The line's share of the sale's discount. */
  discountMinor: bigint;
  taxableMinor: bigint;
  taxMinor: bigint;
  totalMinor: bigint;
}

/** A sale or purchase that can't be priced as it stands. */
export class SaleCalculationError extends CodedError {
  override readonly name = 'SaleCalculationError';
}

/** Prices a sale of calculation version 1: one discount on the whole sale, and tax on top of the prices. */
export function calculateSale({ lines, discountMinor, taxRatePpm }: Sale): SaleTotals {
  if (lines.length === 0) throw new SaleCalculationError('NO_ITEMS', 'A sale requires at least one line');
  const priced = lines.map(priceLine);
  const subtotal = sum(priced.map((line) => line.subtotalMinor));
  const discount = integer(discountMinor, 'BAD_DISCOUNT');
  if (discount < 0n || discount > subtotal) {
    throw new SaleCalculationError('BAD_DISCOUNT', 'Discount must be between zero and subtotal');
  }
  const documentRate = readRate(taxRatePpm);
  const ratedLines = priced.filter((line) => line.ratePpm !== undefined).length;
  if (ratedLines > 0 && documentRate !== undefined) {
    throw new SaleCalculationError('AMBIGUOUS_TAX', 'Use document tax or line tax, not both');
  }
  if (ratedLines > 0 && ratedLines < lines.length) {
    throw new SaleCalculationError('MISSING_TAX_RATE', 'Every line must carry a tax rate when line tax is used');
  }

  const discounted = spreadDiscount(priced, subtotal, discount);
  const taxable = subtotal - discount;
  const taxes =
    ratedLines > 0
      ? discounted.map((line) => tax(line.taxableMinor, line.ratePpm ?? 0n))
      : allocateProportionalMinor(
          tax(taxable, documentRate ?? 0n),
          discounted.map((line) => line.taxableMinor),
        );
  const taxTotal = sum(taxes);
  return {
    subtotalMinor: subtotal,
    discountMinor: discount,
    taxableMinor: taxable,
    taxMinor: taxTotal,
    roundingMinor: 0n,
    totalMinor: taxable + taxTotal,
    lines: discounted.map(({ ratePpm: _, ...line }, at) => {
      const taxMinor = taxes[at] ?? 0n;
      return { ...line, taxMinor, totalMinor: line.taxableMinor + taxMinor };
    }),
  };
}

/** The tax that comes on top of a net amount. */
export function tax(netMinor: bigint, ratePpm: bigint): bigint {
  if (ratePpm < 0n || ratePpm > PPM) {
    throw new SaleCalculationError('BAD_TAX_RATE', 'Tax rate must be between 0 and 1000000 ppm');
  }
  return divRoundHalfAwayFromZero(netMinor * ratePpm, PPM);
}

interface PricedLine {
  quantityScaled: bigint;
  subtotalMinor: bigint;
  ratePpm: bigint | undefined;
}

function priceLine({ quantity, unitPriceMinor, taxRatePpm }: SaleLine, at: number): PricedLine {
  const quantityScaled = toQtyScaled(quantity);
  if (quantityScaled <= 0n) {
    throw new SaleCalculationError('BAD_QTY', `Line ${at + 1}: quantity must be positive`);
  }
  const price = integer(unitPriceMinor, 'BAD_AMOUNT');
  if (price < 0n) throw new SaleCalculationError('BAD_AMOUNT', `Line ${at + 1}: price cannot be negative`);
  return {
    quantityScaled,
    subtotalMinor: divRoundHalfAwayFromZero(price * quantityScaled, QTY_SCALE),
    ratePpm: readRate(taxRatePpm),
  };
}

/** Each line takes its part of what is left to spread over the lines from it on, so that the last one takes the rest. */
function spreadDiscount(lines: readonly PricedLine[], subtotal: bigint, discount: bigint) {
  let [subtotalLeft, discountLeft] = [subtotal, discount];
  return lines.map((line) => {
    const { subtotalMinor } = line;
    const share = subtotalLeft === 0n ? 0n : divRoundHalfAwayFromZero(discountLeft * subtotalMinor, subtotalLeft);
    subtotalLeft -= subtotalMinor;
    discountLeft -= share;
    return { ...line, discountMinor: share, taxableMinor: subtotalMinor - share };
  });
}

function readRate(ratePpm: Whole): bigint | undefined {
  return ratePpm === undefined || ratePpm === null ? undefined : integer(ratePpm, 'BAD_TAX_RATE');
}

function integer(value: Whole, code: string): bigint {
  if (value === undefined || value === null || value === '') return 0n;
  if (typeof value === 'bigint') return value;
  if (typeof value === 'number') {
    if (!Number.isSafeInteger(value)) throw new SaleCalculationError(code, `${code} must be a safe whole integer`);
    return BigInt(value);
  }
  const text = value.trim();
  if (!/^-?\d+$/.test(text)) throw new SaleCalculationError(code, `${code} must be a whole integer`);
  return BigInt(text);
}
