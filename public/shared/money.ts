import { isCalendarDay } from '../../packages/shared/calendar-day.ts';
import { CodedError } from '../../packages/shared/coded-error.ts';
import type { getCurrency } from '../../packages/shared/currency.ts';
import {
  type Decimal,
  divRound,
  magnitude,
  powerOfTen,
  scaleDecimal,
  writeDecimal,
} from '../../packages/shared/decimal.ts';
import { isSignedDigits } from '../../packages/shared/exact-text.ts';
import type { allocateBigInt, MoneyValue } from '../../packages/shared/money.ts';
import { isRecord } from '../../packages/shared/record.ts';
import { publish } from './publish.ts';
import { localKeys, sessionKeys } from './storage-keys.ts';

/** A count of minor units: a safe whole number, a big integer or its digits. */
export type Minor = number | bigint | string;

/** An amount that says its currency. It has no operations of its own. */
export interface TaggedAmount {
  amount: number;
  currency: string;
}

/**
 * The one way in which screens and services convert, print, multiply, divide and split amounts. Amounts are minor
 * units; a missing currency is the business's own, a missing day is today. Every rounding is half away from zero.
 * Operations named Exact answer big integers of any size, the others safe integers or an error.
 */
export interface ExactMoney {
  /** The code in capitals, if it has the form of one. The registry isn't asked. */
  validateCurrency(code: unknown): string;
  currencyExponent(code: unknown, asOf?: string): number;
  /** Names the currency to use where no signed-in identity does, as in a worker or the book server. */
  configureCurrency(code: unknown, exponent?: number): { currency: string; exponent: number };
  functionalCurrency(): string | undefined;
  /** Minor units in one unit of the business's currency today. */
  readonly SCALE: number;

  /** Rounds extra decimals, and takes an absent or empty value for 0: for running totals, not for what is posted. */
  toMinor(value: string | number | null | undefined, currency?: string): number;
  /** Rounds extra decimals too, so refuse them first; an absent value fails. */
  toMinorExact(value: Decimal, currency?: string, asOf?: string): bigint;
  /** Plain decimal text with exactly the currency's decimals: "1234.50", "-0.05". */
  format(minor: Minor, currency?: string, asOf?: string): string;
  /** A floating-point number, for older presentation only. */
  toMajor(minor: Minor, currency?: string): number;

  add(...amounts: Minor[]): number;
  sub(one: Minor, other: Minor): number;
  neg(amount: Minor): number;
  abs(amount: Minor): number;
  isZero(amount: Minor): boolean;
  cmp(one: Minor, other: Minor): -1 | 0 | 1;
  mul(amount: Minor, factor: string | number): number;
  pct(amount: Minor, percentage: string | number): number;
  pctExact(amount: Minor, percentage: string | number): bigint;
  timesQty(amount: Minor, quantity: Quantity): number;
  timesQtyExact(amount: Minor, quantity: Quantity): bigint;
  divideByQty(amount: Minor, quantity: Quantity): number;
  divideByQtyExact(amount: Minor, quantity: Quantity): bigint;
  /** Equal parts that sum to the amount; spare units go to the first ones. */
  allocate(amount: Minor, count: number): number[];
  allocateBy(amount: Minor, weights: readonly (string | number)[]): number[];

  ofMinor(minor: Minor, currency: string): TaggedAmount;
  formatCurrency(tagged: TaggedAmount): string;
  addCurrency(one: TaggedAmount, other: TaggedAmount): TaggedAmount;
  subCurrency(one: TaggedAmount, other: TaggedAmount): TaggedAmount;
  mulCurrency(tagged: TaggedAmount, factor: string | number): TaggedAmount;
  pctCurrency(tagged: TaggedAmount, percentage: string | number): TaggedAmount;
  allocateCurrency(tagged: TaggedAmount, count: number): TaggedAmount[];
  allocateByCurrency(tagged: TaggedAmount, weights: readonly (string | number)[]): TaggedAmount[];
}

/** Text or number with at most four decimals (more only if they are zeros); absent is 0. */
export type Quantity = string | number | bigint | null | undefined;

/** What money needs of the offline engine's export table. */
export interface MoneyEngine {
  getCurrency: typeof getCurrency;
  Money: Pick<typeof MoneyValue, 'parse'>;
  allocateBigInt: typeof allocateBigInt;
}

export interface MoneySources {
  /** Asked at every use: the engine loads after this unit and may be missing. */
  engine(): Partial<MoneyEngine> | undefined;
  /** The identities of who is signed in, the surest first. Each may be absent or of any shape. */
  identities(): Iterable<unknown>;
}

declare global {
  var Money: ExactMoney | undefined;
}

const MAX_EXPONENT = 6;
const MAX_MINOR = BigInt(Number.MAX_SAFE_INTEGER);
const QTY_SCALE_BIG = 10_000n;
const MAX_WRITTEN_DIGITS = 1024;

const CURRENCY_CODE = /^[A-Z]{3}$/;
const AMOUNT = /^-?(?=\.?\d)\d*(?:\.\d*)?$/;
const QUANTITY = /^-?(?=\.?\d)\d*(?:\.\d{0,4}0*)?$/;
const FACTOR = /^-?\d+(?:\.(\d{1,30}))?$/;
const FINEST_FACTOR = 10n ** 30n;
const SCIENTIFIC = /^(-?)(\d+)(?:\.(\d*))?e([+-]?\d+)$/i;

export function createMoney({ engine, identities }: MoneySources): ExactMoney {
  let configured: string | undefined;

  const money: ExactMoney = {
    validateCurrency,

    currencyExponent(code, asOf) {
      const currency = validateCurrency(code);
      const registry = engine()?.getCurrency;
      if (!registry) throw authorityMissing('The exact currency registry is unavailable');
      if (asOf !== undefined && !isCalendarDay(asOf)) throw new Error('A valid accounting date is required');
      return registry(currency, asOf).exponent;
    },

    configureCurrency(code, given) {
      const currency = validateCurrency(code);
      const exponent = money.currencyExponent(currency);
      if (given !== undefined && Number(given) !== exponent) {
        throw new Error('Currency exponent cannot override the canonical registry');
      }
      if (!Number.isInteger(exponent) || exponent < 0 || exponent > MAX_EXPONENT) {
        throw new Error(`Invalid currency exponent for ${currency}: ${given}`);
      }
      configured = currency;
      return { currency, exponent };
    },

    functionalCurrency() {
      for (const identity of identities()) {
        const currency = currencyOf(identity);
        if (currency) return currency;
      }
      return configured;
    },

    get SCALE() {
      return Number(powerOfTen(activeExponent()));
    },

    toMinor(value, currency) {
      if (value === undefined || value === null || value === '') return 0;
      const scale = powerOfTen(activeExponent(currency));
      const text = String(value).trim();
      if (text === '' || text === '-' || text === '.') return 0;
      const plain = normaliseScientificString(text);
      if (!AMOUNT.test(plain)) throw new Error(`Not a monetary value: ${value}`);
      const minor = scaleDecimal(plain, scale);
      if (magnitude(minor) > MAX_MINOR) throw new Error(`Monetary value out of safe range: ${value}`);
      return Number(minor);
    },

    toMinorExact(value, currency, asOf) {
      const parser = engine()?.Money;
      if (!parser) throw authorityMissing('Exact money authority is unavailable');
      const code = validateCurrency(currency || money.functionalCurrency());
      money.currencyExponent(code, asOf);
      return parser.parse(value, code, 'HALF_UP', asOf).amount;
    },

    format: (minor, currency, asOf) => {
      const exponent = activeExponent(currency, asOf);
      return writeDecimal(asMinorInt(minor), exponent);
    },
    toMajor: (minor, currency) => Number(money.format(minor, currency)),

    add: (...amounts) => safeMinor(amounts.reduce<bigint>((sum, amount) => sum + asMinorInt(amount), 0n)),
    sub: (one, other) => safeMinor(asMinorInt(one) - asMinorInt(other)),
    neg: (amount) => safeMinor(-asMinorInt(amount)),
    abs: (amount) => safeMinor(magnitude(asMinorInt(amount))),
    isZero: (amount) => asMinorInt(amount) === 0n,
    cmp: (one, other) => {
      const difference = asMinorInt(one) - asMinorInt(other);
      if (difference === 0n) return 0;
      return difference < 0n ? -1 : 1;
    },

    mul: (amount, factor) => {
      const { numerator, denominator } = decimalRatio(factor);
      return safeMinor(divRound(asMinorInt(amount) * numerator, denominator));
    },
    pct: (amount, percentage) => safeMinor(money.pctExact(amount, percentage)),
    pctExact: (amount, percentage) => {
      const { numerator, denominator } = decimalRatio(percentage);
      return divRound(asMinorInt(amount) * numerator, denominator * 100n);
    },
    timesQty: (amount, quantity) => safeMinor(money.timesQtyExact(amount, quantity)),
    timesQtyExact: (amount, quantity) => divRound(asMinorInt(amount) * qtyToScaled(quantity), QTY_SCALE_BIG),
    divideByQty: (amount, quantity) => safeMinor(money.divideByQtyExact(amount, quantity)),
    divideByQtyExact: (amount, quantity) => {
      const scaled = qtyToScaled(quantity);
      if (scaled === 0n) throw new CodedError('DIVISION_BY_ZERO', 'Cannot divide by zero');
      return divRound(asMinorInt(amount) * QTY_SCALE_BIG, scaled);
    },

    allocate(amount, count) {
      if (!Number.isSafeInteger(count) || count < 1) throw new Error('Allocation count must be a positive integer');
      return money.allocateBy(amount, Array<string>(count).fill('1'));
    },
    allocateBy(amount, weights) {
      if (!Array.isArray(weights) || weights.length === 0) throw new Error('Allocation weights are required');
      const split = engine()?.allocateBigInt;
      if (!split) throw authorityMissing('Exact allocation authority is unavailable');
      return split(asMinorInt(amount), weights.map(wholeWeight)).map(safeMinor);
    },

    ofMinor: (minor, currency) => ({ amount: safeMinor(asMinorInt(minor)), currency: validateCurrency(currency) }),
    formatCurrency: ({ amount, currency }) => `${currency} ${money.format(amount, currency)}`,
    addCurrency(one, other) {
      if (one.currency !== other.currency) {
        throw new Error(`Cannot add different currencies: ${one.currency} + ${other.currency}`);
      }
      return { amount: money.add(one.amount, other.amount), currency: one.currency };
    },
    subCurrency(one, other) {
      if (one.currency !== other.currency) {
        throw new Error(`Cannot subtract different currencies: ${one.currency} - ${other.currency}`);
      }
      return { amount: money.sub(one.amount, other.amount), currency: one.currency };
    },
    mulCurrency: ({ amount, currency }, factor) => ({ amount: money.mul(amount, factor), currency }),
    pctCurrency: ({ amount, currency }, percentage) => ({ amount: money.pct(amount, percentage), currency }),
    allocateCurrency: ({ amount, currency }, count) =>
      money.allocate(amount, count).map((part) => ({ amount: part, currency })),
    allocateByCurrency: ({ amount, currency }, weights) =>
      money.allocateBy(amount, weights).map((part) => ({ amount: part, currency })),
  };

  function activeExponent(currency?: string, asOf?: string): number {
    const code = currency || money.functionalCurrency();
    if (!code) throw new CodedError('OFFLINE_FUNCTIONAL_CURRENCY_MISSING', 'Functional currency is unavailable');
    return money.currencyExponent(code, asOf);
  }

  return money;
}

interface KeptIdentities {
  readonly storage: Record<'local' | 'session', { readJson(key: string): unknown }>;
}

/** Money for the business that is signed in on this page. Others may add to the object, so it isn't frozen. */
export function installMoney({ storage }: KeptIdentities): ExactMoney {
  const money = createMoney({
    engine: () => globalThis.ZarlenV6OfflineEngine,
    *identities() {
      yield activeIdentity();
      yield storage.session.readJson(sessionKeys.identity);
      yield storage.local.readJson(localKeys.offlineIdentity);
    },
  });
  return publish('Money', money, { freeze: false });
}

/** The page's money for a unit that can't work without it. */
export function pageMoney(missing = 'Exact money authority is unavailable'): ExactMoney {
  const money = globalThis.Money;
  if (!money) throw new Error(missing);
  return money;
}

function validateCurrency(code: unknown): string {
  if (typeof code !== 'string' || code === '') throw new Error(`Invalid currency: ${code}`);
  const currency = code.trim().toUpperCase();
  if (!CURRENCY_CODE.test(currency)) throw new Error(`Currency must be 3-letter ISO code: ${code}`);
  return currency;
}

/** Known before the stored identities are: those still name the last business while a new one is activated. */
function activeIdentity(): unknown {
  const session: unknown = Reflect.get(globalThis, 'ZarlenTenantSession');
  return isRecord(session) && typeof session.context === 'function' ? session.context() : undefined;
}

function currencyOf(identity: unknown): string | undefined {
  const code = isRecord(identity) ? identity.currency : undefined;
  const currency = typeof code === 'string' ? code.trim().toUpperCase() : '';
  return CURRENCY_CODE.test(currency) ? currency : undefined;
}

function authorityMissing(message: string): CodedError {
  return new CodedError('OFFLINE_MONEY_AUTHORITY_MISSING', message);
}

function asMinorInt(value: Minor): bigint {
  if (typeof value === 'number' && Number.isInteger(value) && !Number.isSafeInteger(value)) {
    throw new CodedError('MINOR_UNITS_OUT_OF_RANGE', `Unsafe minor units: ${value}`);
  }
  const text = String(value);
  if (!isSignedDigits(text)) throw new CodedError('MINOR_UNITS_NOT_INTEGER', `Minor units must be whole: ${value}`);
  return BigInt(text);
}

function safeMinor(minor: bigint): number {
  if (magnitude(minor) > MAX_MINOR) throw new Error('Minor units exceed the safe range');
  return Number(minor);
}

interface Ratio {
  numerator: bigint;
  denominator: bigint;
}

/** "17.5" is 175 of 10. */
function decimalRatio(value: string | number): Ratio {
  const text = String(value);
  const match = FACTOR.exec(text);
  if (!match) throw new Error(`Invalid decimal factor: ${value}`);
  return { numerator: BigInt(text.replace('.', '')), denominator: powerOfTen(match[1]?.length ?? 0) };
}

/** Weights count only against each other, so all of them are written on the finest scale that a factor may have. */
function wholeWeight(weight: string | number): bigint {
  const { numerator, denominator } = decimalRatio(weight);
  return numerator * (FINEST_FACTOR / denominator);
}

function qtyToScaled(quantity: Quantity): bigint {
  const text = String(quantity ?? 0);
  if (!QUANTITY.test(text)) throw new Error(`Invalid exact quantity: ${quantity}`);
  return scaleDecimal(text, QTY_SCALE_BIG);
}

/** Writes out exponent notation, the form in which very large and very small numbers become text. */
function normaliseScientificString(text: string): string {
  const [, sign, whole = '', fraction = '', exponent] = SCIENTIFIC.exec(text) ?? [];
  const point = whole.length + Number(exponent);
  if (sign === undefined || Math.abs(point) > MAX_WRITTEN_DIGITS) return text;
  const digits = '0'.repeat(Math.max(0, -point)) + (whole + fraction).padEnd(point, '0');
  return `${sign}${digits.slice(0, Math.max(0, point))}.${digits.slice(Math.max(0, point))}`;
}
