import { CodedError } from '../../packages/shared/coded-error.ts';
import { decimalUnits, isDecimal, isSignedDecimal } from '../../packages/shared/exact-text.ts';
import { largestTyped } from '../../packages/shared/largest-amount.ts';
import { type Phrase, say } from '../core/phrases.ts';

interface MoneyFieldRules {
  /** The business's own currency when absent. */
  currency?: string | undefined;
  positive?: boolean;
}

/** By thousands, or by lakhs as in Pakistan: 125,000 or 1,25,000. Nothing begins with a zero: 0,125 is meant as 0.125. */
const GROUPED = /^-?(?!0)(?:\d{1,3}(?:,\d{3})+|\d{1,2}(?:,\d{2})+,\d{3})(?:\.\d*)?$/;
const POSITIVE_DECIMAL = /^(?=.*[1-9])\d+(?:\.\d+)?$/;

/** The text of a decimal field as the person typed it, for the request that carries it on. */
export function decimalString(value: unknown, fallback = '0'): string {
  const text = typedText(value);
  if (text === '') return fallback;
  if (!isSignedDecimal(text)) throw new CodedError('INVALID_DECIMAL', `Invalid exact decimal: ${text}`);
  return text;
}

/** As `decimalString`; a line without a quantity is a line for one. */
export function quantityString(value: unknown, fallback = '1'): string {
  return decimalString(value, fallback);
}

export function isPositiveDecimal(value: unknown): boolean {
  return POSITIVE_DECIMAL.test(typedText(value));
}

/** The text of an amount field as typed, refused where it has more decimals than its currency. */
export function moneyString(value: unknown, { currency, positive = false }: MoneyFieldRules = {}): string {
  const money = globalThis.Money;
  const code = currency ?? money?.functionalCurrency();
  if (!money || !code) {
    throw new CodedError('OFFLINE_FUNCTIONAL_CURRENCY_MISSING', 'The business currency is unavailable');
  }
  const exponent = money.currencyExponent(code);
  const amount = typedNumber(value);
  if (!isDecimal(amount)) {
    throw new CodedError('INVALID_DECIMAL', `Enter an amount such as ${amountExample(exponent)}`);
  }
  const minor = decimalUnits(amount, exponent);
  if (minor === undefined) throw new CodedError('INVALID_PRECISION', currencyDecimals(code, exponent));
  if (minor > largestTyped(exponent)) {
    throw new CodedError('INVALID_AMOUNT', say(['{amount} is too large an amount.', { amount }]));
  }
  if (positive && !isPositiveDecimal(amount)) {
    throw new CodedError('INVALID_DECIMAL', 'Enter an amount greater than zero');
  }
  return amount;
}

/** An amount as a person would type it in a currency with so many decimals. */
export function amountExample(exponent: number): string {
  return exponent === 0 ? '1250' : `1250.${'0'.repeat(exponent)}`;
}

/** The sentence for an amount with too many decimals. */
export function currencyDecimals(currency: string, exponent: number): string {
  if (exponent === 0) return say(['{currency} has no decimal places', { currency }]);
  const message = exponent === 1 ? '{currency} has {count} decimal place' : '{currency} has {count} decimal places';
  return say([message, { currency, count: exponent }]);
}

/** What a number field holds while somebody types in it: "12." is on its way to "12.50". */
export const typedNumber = (value: unknown): string => typedText(value).replace(/(?<=\d)\.$/, '');

/** A number without the commas between its thousands. Any other text stays as it is. */
export const ungrouped = (text: string): string => (GROUPED.test(text) ? text.replaceAll(',', '') : text);

/** Says how to type it, where one comma stands between no thousands. Whether 12,50 is meant as 12.50 or as 1250, nobody can know. */
export const commaAsPoint = (text: string): Phrase | undefined =>
  /^\d+,\d+$/.test(text) ? ['For {small}, type a point.', { small: text.replace(',', '.') }] : undefined;

function typedText(value: unknown): string {
  return String(value ?? '').trim();
}
