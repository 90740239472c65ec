import { isCalendarDay } from '../../packages/shared/calendar-day.ts';
import { divRound } from '../../packages/shared/decimal.ts';
import { decimalsIn, isDecimal, isSignedDecimal } from '../../packages/shared/exact-text.ts';
import { pageMoney } from '../shared/money.ts';

/** Amounts of one currency, summed. */
export interface CurrencyBalance {
  currency: string;
  amount: string;
}

const CURRENCY_CODE = /^[A-Z]{3}$/;
const DAY_START = /^(\d{4}-\d{2}-\d{2})(?:T|$)/;
const FRACTION_STEPS = 1_000_000n;

/** The strict reader of amounts on every boundary: it refuses what is no plain decimal text and never rounds. */
export function amountMinor(value: unknown, currency: unknown, asOf?: string): bigint {
  if (typeof currency !== 'string' || !CURRENCY_CODE.test(currency)) {
    throw new Error('Accounting currency is unavailable');
  }
  if (!isSignedDecimal(value)) throw new Error('Required financial amount is unavailable');
  const money = pageMoney();
  if (decimalsIn(value) > money.currencyExponent(currency, asOf)) {
    throw new Error('Financial amount exceeds its currency precision');
  }
  return money.toMinorExact(value, currency, asOf);
}

/** An amount without a sign. What is none, or has more decimals than its currency, is refused in the reader's own words. */
export function plainMinor(value: unknown, currency: unknown, unavailable: string, asOf?: string): bigint {
  const money = pageMoney();
  const isPlain = typeof currency === 'string' && CURRENCY_CODE.test(currency) && isDecimal(value);
  if (!isPlain || decimalsIn(value) > money.currencyExponent(currency, asOf)) throw new Error(unavailable);
  return money.toMinorExact(value, currency, asOf);
}

export function sumAmounts(values: readonly unknown[], currency: string, asOf?: string): string {
  const sum = values.reduce<bigint>(
    (total, value) => total + amountMinor(value, currency, asOf),
    amountMinor('0', currency, asOf),
  );
  return pageMoney().format(sum, currency, asOf);
}

/** The length of a bar: 0 to 1, exact to six decimals. */
export function chartFraction(part: bigint, total: bigint): number {
  if (total < 0n) throw new Error('Chart total must be nonnegative');
  if (total === 0n || part <= 0n) return 0;
  if (part >= total) return 1;
  return Number((part * FRACTION_STEPS) / total) / Number(FRACTION_STEPS);
}

/** A whole percentage as text; it can be negative or above 100. */
export function percentOf(part: bigint, total: bigint): string {
  if (total < 0n) throw new Error('Percentage total must be nonnegative');
  return total === 0n ? '0' : String(divRound(part * 100n, total));
}

export function averageAmount(total: unknown, count: number, currency: string): string {
  const sum = amountMinor(total, currency);
  if (!Number.isSafeInteger(count) || count < 0) throw new Error('Invalid entry count');
  if (count === 0 && sum !== 0n) throw new Error('Amount has no entries');
  const money = pageMoney();
  return money.format(count === 0 ? 0n : money.divideByQtyExact(sum, count), currency);
}

/** The business's own currency, if one is known. */
export function summaryCurrency(): string | undefined {
  return pageMoney().functionalCurrency();
}

export function quantityCost(price: unknown, quantity: string | number, currency: string): string {
  const money = pageMoney();
  return money.format(money.timesQtyExact(amountMinor(price, currency), quantity), currency);
}

/** One total for each currency, in the order in which they first appear. Nothing is converted. */
export function balancesByCurrency(rows: readonly { amount: unknown; currency: string }[]): CurrencyBalance[] {
  const sums = new Map<string, bigint>();
  for (const { amount, currency } of rows) {
    sums.set(currency, (sums.get(currency) ?? 0n) + amountMinor(amount, currency));
  }
  return [...sums].map(([currency, sum]) => ({ currency, amount: pageMoney().format(sum, currency) }));
}

/** The day of a date or timestamp exactly as it is written, never moved to another time zone. */
export function financialDate(value: unknown): string | undefined {
  if (value === undefined || value === null) return undefined;
  return writtenDay(value, 'Accounting date is unavailable', 'Accounting date is invalid');
}

/** The same for a day that must be there, refused in the reader's own words. */
export function writtenDay(value: unknown, unavailable: string, invalid: string): string {
  const day = typeof value === 'string' ? DAY_START.exec(value)?.[1] : undefined;
  if (typeof value !== 'string' || !day) throw new Error(unavailable);
  if (!isCalendarDay(day) || Number.isNaN(Date.parse(value))) throw new Error(invalid);
  return day;
}
