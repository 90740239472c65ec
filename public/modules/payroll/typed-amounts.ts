import { ungrouped } from '../../services/exact-input.ts';

const AMOUNT = /^(-?)(\d*)(?:\.(\d*))?$/;
const MOST_DECIMALS = 6;

/**
 * What people type on the payroll page, as the text of minor units. Further zeros are fine, and nothing is ever rounded: it gives
 * nothing for what is no exact amount of a currency with so many decimals.
 */
export function typedToMinor(input: unknown, exponent: number): string | undefined {
  if (!Number.isInteger(exponent) || exponent < 0 || exponent > MOST_DECIMALS) return undefined;
  if (typeof input === 'number' && !Number.isSafeInteger(input)) return undefined;
  const [, sign, whole = '', fraction = ''] = AMOUNT.exec(ungrouped(String(input ?? '').trim())) ?? [];
  if (sign === undefined || whole + fraction === '' || /[1-9]/.test(fraction.slice(exponent))) return undefined;
  const minor = BigInt(whole + fraction.slice(0, exponent).padEnd(exponent, '0'));
  return String(sign ? -minor : minor);
}

/** A rate from 0 to 100 percent in hundredths of a percent. */
export function percentToBps(input: unknown): number | undefined {
  const rate = typedToMinor(input, 2);
  if (rate === undefined || Number(rate) < 0 || Number(rate) > 10_000) return undefined;
  return Number(rate);
}
