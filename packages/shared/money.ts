import { exponentOf, normaliseCode } from './currency.ts';
import {
  type Decimal,
  divRound,
  MoneyRangeError,
  magnitude,
  powerOfTen,
  type RoundingMode,
  scaleDecimal,
  writeDecimal,
} from './decimal.ts';

/** An amount as it is stored and sent; the exponent stays the one it was recorded under. */
export interface MoneyRecord {
  amount: string;
  currency: string;
  exponent: number;
}

/** What `fromJSON` reads: a day asks the registry for the exponent, a stored exponent stands for itself. */
export interface MoneyRecordInput {
  amount: string | number | bigint;
  currency: string;
  asOf?: string | null;
  exponent?: number | null;
}

export class CurrencyMismatchError extends Error {
  override readonly name = 'CurrencyMismatchError';

  constructor(operation: string, one: string, other: string) {
    super(
      `Cannot ${operation} ${one} and ${other}. Convert explicitly through an FX rate — implicit conversion in a ledger is a misstatement.`,
    );
  }
}

export class ExponentMismatchError extends Error {
  override readonly name = 'ExponentMismatchError';

  constructor(currency: string, one: number, other: number) {
    super(
      `Two ${currency} amounts were recorded under different exponents (${one} and ${other}). ${currency} was redenominated, so these are not the same unit and cannot be combined without an explicit conversion.`,
    );
  }
}

const INTEGER = /^-?\d+$/;
const FACTOR_SCALE = 10n ** 9n;
const WEIGHT_SCALE = 10n ** 6n;

/**
 * An exact amount: minor units of one currency, under the exponent that was in force when it was recorded.
 * Two currencies never mix, nor do two exponents of a redenominated one.
 */
export class MoneyValue {
  readonly amount: bigint;
  readonly currency: string;
  readonly exponent: number;

  /** Checks nothing: make values through the static operations. */
  constructor(amount: bigint, currency: string, exponent: number) {
    this.amount = amount;
    this.currency = currency;
    this.exponent = exponent;
  }

  static ofMinor(amount: string | number | bigint, currency: string, asOf?: string): MoneyValue {
    return new MoneyValue(wholeUnits(amount), normaliseCode(currency), exponentOf(currency, asOf));
  }

  /** Reads major units ("12.50"). Digits beyond the currency's decimals are rounded, so callers refuse them first. */
  static parse(value: Decimal, currency: string, mode?: RoundingMode, asOf?: string): MoneyValue {
    const exponent = exponentOf(currency, asOf);
    return new MoneyValue(scaleDecimal(value, powerOfTen(exponent), mode), normaliseCode(currency), exponent);
  }

  static zero(currency: string, asOf?: string): MoneyValue {
    return MoneyValue.ofMinor(0n, currency, asOf);
  }

  static sum(items: readonly MoneyValue[], currency?: string): MoneyValue {
    const [first] = items;
    if (first) return first.#with(items.reduce((total, item) => total + first.#sameUnit(item, 'sum'), 0n));
    if (!currency) throw new Error('Money.sum of an empty list requires an explicit currency');
    return MoneyValue.zero(currency);
  }

  static fromJSON({ amount, currency, asOf, exponent }: MoneyRecordInput): MoneyValue {
    if (asOf) return MoneyValue.ofMinor(amount, currency, asOf);
    const current = MoneyValue.ofMinor(amount, currency);
    if (exponent === undefined || exponent === null || exponent === current.exponent) return current;
    return MoneyValue.ofMinorWithExponent(current.amount, currency, exponent);
  }

  /** Rebuilds a stored row under its own exponent, without asking the registry. Never for a new entry. */
  static ofMinorWithExponent(amount: string | bigint, currency: string, exponent: number): MoneyValue {
    if (typeof amount === 'number') throw new MoneyRangeError();
    return new MoneyValue(wholeUnits(amount), normaliseCode(currency), exponent);
  }

  plus(other: MoneyValue): MoneyValue {
    return this.#with(this.amount + this.#sameUnit(other, 'add'));
  }

  minus(other: MoneyValue): MoneyValue {
    return this.#with(this.amount - this.#sameUnit(other, 'subtract'));
  }

  negated(): MoneyValue {
    return this.#with(-this.amount);
  }

  abs(): MoneyValue {
    return this.#with(magnitude(this.amount));
  }

  /** Whole factors (big integers) are exact; others count to nine decimals. */
  times(factor: Decimal, mode?: RoundingMode): MoneyValue {
    if (typeof factor === 'bigint') return this.#with(this.amount * factor);
    return this.#with(divRound(this.amount * scaleDecimal(factor, FACTOR_SCALE, mode), FACTOR_SCALE, mode));
  }

  percent(percentage: Decimal, mode?: RoundingMode): MoneyValue {
    const factor = scaleDecimal(percentage, FACTOR_SCALE, mode);
    return this.#with(divRound(this.amount * factor, FACTOR_SCALE * 100n, mode));
  }

  /** Splits into equal parts that sum to this value. */
  allocate(parts: number): MoneyValue[] {
    if (!Number.isSafeInteger(parts) || parts < 1) throw new MoneyRangeError();
    return this.allocateBy(Array.from({ length: parts }, () => 1n));
  }

  /** Splits by weights of one kind (all big integers or all decimals) into parts that sum to this value. */
  allocateBy(weights: readonly Decimal[]): MoneyValue[] {
    const whole = weights.filter((weight) => typeof weight === 'bigint');
    if (whole.length > 0 && whole.length < weights.length) throw new MoneyRangeError();
    const scaled = whole.length > 0 ? whole : weights.map((weight) => scaleDecimal(weight, WEIGHT_SCALE));
    return allocateBigInt(this.amount, scaled).map((part) => this.#with(part));
  }

  equals(other: MoneyValue): boolean {
    return this.currency === other.currency && this.exponent === other.exponent && this.amount === other.amount;
  }

  compare(other: MoneyValue): -1 | 0 | 1 {
    const amount = this.#sameUnit(other, 'compare');
    if (this.amount === amount) return 0;
    return this.amount < amount ? -1 : 1;
  }

  isZero(): boolean {
    return this.amount === 0n;
  }

  isNegative(): boolean {
    return this.amount < 0n;
  }

  isPositive(): boolean {
    return this.amount > 0n;
  }

  toDecimalString(): string {
    return writeDecimal(this.amount, this.exponent);
  }

  /** For charts only; never read it back as money. */
  toNumberUnsafe(): number {
    return Number(this.toDecimalString());
  }

  toJSON(): MoneyRecord {
    return { amount: String(this.amount), currency: this.currency, exponent: this.exponent };
  }

  toString(): string {
    return `${this.toDecimalString()} ${this.currency}`;
  }

  #with(amount: bigint): MoneyValue {
    return new MoneyValue(amount, this.currency, this.exponent);
  }

  /** The other value's amount, once it is sure that both count the same unit. */
  #sameUnit(other: MoneyValue, operation: string): bigint {
    if (this.currency !== other.currency) throw new CurrencyMismatchError(operation, this.currency, other.currency);
    if (this.exponent !== other.exponent) {
      throw new ExponentMismatchError(this.currency, this.exponent, other.exponent);
    }
    return other.amount;
  }
}

/**
 * Splits a total by the magnitudes of the weights, without losing a unit: every part is cut towards zero, and what
 * is left over goes out one unit at a time from the first part on. A part of weight zero can get one of those units;
 * leave such parts out of the list where that would be wrong.
 */
export function allocateBigInt(total: bigint, weights: readonly bigint[]): bigint[] {
  if (weights.length === 0) throw new MoneyRangeError();
  const sizes = weights.map(magnitude);
  const sum = sizes.reduce((sizeSum, size) => sizeSum + size, 0n);
  const parts = sum === 0n ? sizes.map(() => total / BigInt(sizes.length)) : sizes.map((size) => (total * size) / sum);
  const rest = total - parts.reduce((partSum, part) => partSum + part, 0n);
  const unit = rest < 0n ? -1n : 1n;
  return parts.map((part, index) => (BigInt(index) < magnitude(rest) ? part + unit : part));
}

function wholeUnits(amount: string | number | bigint): bigint {
  if (typeof amount === 'bigint') return amount;
  if (typeof amount === 'number' && Number.isSafeInteger(amount)) return BigInt(amount);
  if (typeof amount === 'string' && INTEGER.test(amount.trim())) return BigInt(amount.trim());
  throw new MoneyRangeError();
}
