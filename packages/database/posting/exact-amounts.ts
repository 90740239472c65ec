import { divRoundHalfAwayFromZero, QTY_DECIMALS, QTY_SCALE } from '../../accounting-core/calculators/exact-units.ts';
import { writeDecimal, writeShortDecimal } from '../../shared/decimal.ts';
import { readUnits } from '../../shared/exact-text.ts';
import { OutboxError } from '../outbox-error.ts';

/** A quantity as ten-thousandths, for all that is posted and written down. Text and numbers are read alike, and never rounded. */
export function qtyToScaled(qty: string | number | null | undefined): bigint {
  const text = String(qty ?? 0).trim();
  const read = readUnits(text, QTY_DECIMALS);
  if (!read) throw new OutboxError('BAD_QTY', `Not a quantity: ${qty}`);
  if (!read.isExact) {
    throw new OutboxError(
      'QTY_PRECISION',
      `Quantity ${qty} has ${read.written} decimal places; this system records ${QTY_DECIMALS}. Round it deliberately before sending it, rather than having it rounded here without a record of which way.`,
    );
  }
  return read.units;
}

/** Always with four decimals, as payloads and messages have it. */
export function scaledToQty(scaled: bigint): string {
  return writeDecimal(scaled, QTY_DECIMALS);
}

/** A quantity for the screen and for answers, without zeros at its end. */
export const quantityText = (scaled: bigint): string => writeShortDecimal(scaled, QTY_DECIMALS);

/** Minor units as the book stores them. What a device can't hold exactly is refused, never approximated. */
export function exactToNumber(exactMinor: bigint, what: string): number {
  const value = Number(exactMinor);
  if (Number.isSafeInteger(value)) return value;
  throw new OutboxError(
    'AMOUNT_TOO_LARGE',
    `${what} of ${exactMinor} minor units is past what this device can hold exactly`,
  );
}

/** Minor units as callers give them. Absent is 0, and nothing is ever rounded. */
export function exactMinorInput(value: unknown, what: string): number {
  if (typeof value === 'bigint') return exactToNumber(value, what);
  if (value === undefined || value === null || value === '') return 0;
  if (typeof value === 'string') {
    if (/^-?\d+$/.test(value.trim())) return exactToNumber(BigInt(value.trim()), what);
    throw new OutboxError('MONEY_NOT_INTEGER', `${what} must be a whole number of minor units, got "${value}"`);
  }
  if (typeof value !== 'number' || !Number.isFinite(value)) {
    throw new OutboxError('MONEY_TYPE', `${what} is not a money value`);
  }
  if (!Number.isInteger(value)) {
    throw new OutboxError('MONEY_NOT_INTEGER', `${what} of ${value} is not a whole number of minor units`);
  }
  if (!Number.isSafeInteger(value)) {
    throw new OutboxError('AMOUNT_TOO_LARGE', `${what} of ${value} is past what this device can hold exactly`);
  }
  return value;
}

/** An amount with the other sign. Nothing stays 0: the book would keep -0 as a real number. */
export const negated = (minor: number): number => 0 - minor;

/** The amount for a quantity, from the amount for one. */
export function exactMoneyTimesQty(minor: number, qtyScaled: bigint): number {
  if (!Number.isInteger(minor)) throw new OutboxError('BAD_AMOUNT', `Minor units must be whole, got ${minor}`);
  return exactToNumber(divRoundHalfAwayFromZero(BigInt(minor) * qtyScaled, QTY_SCALE), 'A line total');
}
