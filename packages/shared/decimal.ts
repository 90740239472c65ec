const ROUNDING_MODES = ['HALF_UP', 'HALF_EVEN', 'DOWN'] as const;

/** "HALF_UP" sends exact halves away from zero, "HALF_EVEN" to the even neighbour; "DOWN" cuts towards zero. */
export type RoundingMode = (typeof ROUNDING_MODES)[number];

/** A decimal value as people and records give it. A number stands for its shortest decimal text. */
export type Decimal = string | number | bigint;

export interface DecimalParts {
  negative: boolean;
  whole: string;
  fraction: string;
}

export class MoneyRangeError extends Error {
  override readonly name = 'MoneyRangeError';

  constructor() {
    super('Monetary value is malformed or outside supported decimal bounds');
  }
}

const MAX_DECIMAL_DIGITS = 1024;
const MAX_DECIMAL_EXPONENT = 30;
const DECIMAL = /^([+-]?)(\d*)(?:\.(\d*))?(?:[eE]([+-]?\d+))?$/;
const POWER_OF_TEN = /^10{0,30}$/;

/** The digits of a decimal before and after its point, as written: an exponent is written out, no zero is dropped. */
export function decimalParts(value: Decimal): DecimalParts {
  const text = decimalText(value);
  const [, sign, whole = '', fraction = '', exponentText = '0'] = DECIMAL.exec(text) ?? [];
  const digits = whole + fraction;
  const exponent = Number(exponentText);
  if (digits === '' || Math.abs(exponent) > MAX_DECIMAL_EXPONENT) throw new MoneyRangeError();

  const point = whole.length + exponent;
  const length = point <= 0 ? 1 + digits.length - point : Math.max(digits.length, point);
  if (length > MAX_DECIMAL_DIGITS) throw new MoneyRangeError();
  return {
    negative: sign === '-',
    whole: point <= 0 ? '0' : digits.slice(0, point).padEnd(point, '0'),
    fraction: point <= 0 ? '0'.repeat(-point) + digits : digits.slice(point),
  };
}

/** The value times a power of ten as a whole number: the one way from decimal text to minor units. */
export function scaleDecimal(value: Decimal, scale: bigint, mode: RoundingMode = 'HALF_UP'): bigint {
  if (typeof scale !== 'bigint' || !POWER_OF_TEN.test(String(scale))) throw new MoneyRangeError();
  const { negative, whole, fraction } = decimalParts(value);
  const digits = BigInt(whole + fraction);
  return divRound((negative ? -digits : digits) * scale, powerOfTen(fraction.length), mode);
}

/** The quotient of two whole numbers, rounded to a whole number by the mode. */
export function divRound(numerator: bigint, denominator: bigint, mode: RoundingMode = 'HALF_UP'): bigint {
  if (!ROUNDING_MODES.includes(mode)) throw new MoneyRangeError();
  const quotient = numerator / denominator;
  const twiceRest = magnitude(numerator % denominator) * 2n;
  if (mode === 'DOWN' || twiceRest < magnitude(denominator)) return quotient;

  const isHalf = twiceRest === magnitude(denominator);
  if (isHalf && mode === 'HALF_EVEN' && quotient % 2n === 0n) return quotient;
  return numerator < 0n === denominator < 0n ? quotient + 1n : quotient - 1n;
}

/** A count of units as plain decimal text with exactly so many decimals: no grouping, no sign but "-". */
export function writeDecimal(units: bigint, decimals: number): string {
  const sign = units < 0n ? '-' : '';
  const digits = String(magnitude(units)).padStart(decimals + 1, '0');
  const point = digits.length - decimals;
  return decimals === 0 ? sign + digits : `${sign}${digits.slice(0, point)}.${digits.slice(point)}`;
}

/** Writes a quantity or a percentage: decimal text without zeros at its end. */
export function writeShortDecimal(units: bigint, decimals: number): string {
  const text = writeDecimal(units, decimals);
  return decimals === 0 ? text : text.replace(/\.?0+$/, '');
}

export function powerOfTen(exponent: number): bigint {
  return 10n ** BigInt(exponent);
}

export function sum(amounts: readonly bigint[]): bigint {
  return amounts.reduce((total, amount) => total + amount, 0n);
}

export function magnitude(value: bigint): bigint {
  return value < 0n ? -value : value;
}

function decimalText(value: Decimal): string {
  const readable =
    typeof value === 'string' ||
    typeof value === 'bigint' ||
    (Number.isFinite(value) && (!Number.isInteger(value) || Number.isSafeInteger(value)));
  const text = readable ? String(value).trim() : '';
  if (text === '' || text.length > MAX_DECIMAL_DIGITS) throw new MoneyRangeError();
  return text;
}
