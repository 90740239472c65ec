/** What people type on the payroll page: amounts may have grouped thousands and further zeros, and nothing is ever rounded. */
const GROUPED = /^-?\d{1,3}(?:,\d{3})+(?:\.\d*)?$/;
const AMOUNT = /^(-?)(\d*)(?:\.(\d*))?$/;
const MOST_DECIMALS = 6;

/** Minor units as text; nothing for what is no exact amount of a currency with so many decimals. */
export function toMinor(input: unknown, exponent: number): string | undefined {
  if (!Number.isInteger(exponent) || exponent < 0 || exponent > MOST_DECIMALS) return undefined;
  if (typeof input === 'number' && !Number.isSafeInteger(input)) return undefined;
  const text = String(input ?? '').trim();
  const [, sign, whole = '', fraction = ''] = AMOUNT.exec(GROUPED.test(text) ? text.replaceAll(',', '') : text) ?? [];
  if (sign === undefined || whole + fraction === '' || /[1-9]/.test(fraction.slice(exponent))) return undefined;
  const minor = BigInt(whole + fraction.slice(0, exponent).padEnd(exponent, '0'));
  return String(sign ? -minor : minor);
}

/** A rate from 0 to 100 percent in hundredths of a percent. */
export function percentToBps(input: unknown): number | undefined {
  const rate = toMinor(input, 2);
  if (rate === undefined || Number(rate) < 0 || Number(rate) > 10_000) return undefined;
  return Number(rate);
}
