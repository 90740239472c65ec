import { CodedError } from '../../shared/coded-error.ts';
import { divRound, powerOfTen } from '../../shared/decimal.ts';
import { isSignedDecimal, readUnits } from '../../shared/exact-text.ts';

/** A count of things: text or a number as people give it, or a big integer of ten-thousandths. */
export type Quantity = string | number | bigint;

/** Decimals of a quantity. */
export const QTY_DECIMALS = 4;
/** One whole thing. */
export const QTY_SCALE = powerOfTen(QTY_DECIMALS);
/** A tax rate of 100 percent: rates are parts per million. */
export const PPM = 1_000_000n;
/** 100 percent of what is quoted in basis points: discounts, and the tax of orders. */
export const BPS = 10_000n;

/** A quantity or divisor that the ledger can't count with. */
export class CostingError extends CodedError {
  override readonly name = 'CostingError';
}

/** The rounding of every amount that is posted: exact halves go away from zero. */
export function divRoundHalfAwayFromZero(numer: bigint, denom: bigint): bigint {
  if (denom <= 0n) throw new CostingError('BAD_DIVISOR', `Rounding divisor must be positive, got ${denom}`);
  return divRound(numer, denom);
}

/**
 * A quantity in ten-thousandths, for the calculators and the lists of the shell. Text is never rounded; a number is, because it may
 * carry binary noise. Whatever writes to a book reads it by `qtyToScaled`, which rounds neither.
 */
export function toQtyScaled(q: Quantity): bigint {
  if (typeof q === 'bigint') return q;
  return typeof q === 'string' ? textToQtyScaled(q.trim()) : numberToQtyScaled(q);
}

function textToQtyScaled(text: string): bigint {
  const read = isSignedDecimal(text) && readUnits(text, QTY_DECIMALS);
  if (!read) throw new CostingError('BAD_QTY', `Quantity is not a decimal number: ${text}`);
  if (!read.isExact) {
    throw new CostingError(
      'QTY_PRECISION',
      `Quantity ${text} has more than ${QTY_DECIMALS} decimal places, which the stock ledger cannot store`,
    );
  }
  return read.units;
}

function numberToQtyScaled(q: number): bigint {
  if (!Number.isFinite(q)) throw new CostingError('BAD_QTY', `Quantity is not a finite number: ${q}`);
  const scaled = Math.round(q * Number(QTY_SCALE));
  if (!Number.isSafeInteger(scaled)) throw new CostingError('QTY_RANGE', `Quantity ${q} is too large to scale exactly`);
  return BigInt(scaled);
}
