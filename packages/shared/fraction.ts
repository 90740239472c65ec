import { magnitude } from './decimal.ts';

/** An exact share or amount: always in its lowest terms, with the sign on `part` and `whole` above zero. */
export interface Fraction {
  readonly part: bigint;
  readonly whole: bigint;
}

export function fraction(part: bigint, whole = 1n): Fraction {
  if (whole <= 0n) throw new RangeError('A fraction needs a whole above zero');
  const divisor = commonDivisor(magnitude(part), whole);
  return { part: part / divisor, whole: whole / divisor };
}

export const plus = (one: Fraction, other: Fraction): Fraction =>
  fraction(one.part * other.whole + other.part * one.whole, one.whole * other.whole);

export const minus = (one: Fraction, other: Fraction): Fraction => plus(one, { part: -other.part, whole: other.whole });

export const times = (one: Fraction, other: Fraction): Fraction =>
  fraction(one.part * other.part, one.whole * other.whole);

/** Above zero when the first is the larger, zero when both are the same. */
export const compareFractions = (one: Fraction, other: Fraction): number =>
  Number(one.part * other.whole > other.part * one.whole) - Number(one.part * other.whole < other.part * one.whole);

const commonDivisor = (one: bigint, other: bigint): bigint => (one === 0n ? other : commonDivisor(other % one, one));
