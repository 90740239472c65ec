import { powerOfTen } from './decimal.ts';

// How exact text is read wherever it comes from: a field, a file, the server or the book. Nothing is trimmed, rounded or
// repaired. Days are read by `calendar-day.ts`, ids by `uuid.ts`.

/** Digits and nothing else: minor units, parts per million, counts. */
export const isDigits = (value: unknown): value is string => typeof value === 'string' && /^\d+$/.test(value);

export const isSignedDigits = (value: unknown): value is string => typeof value === 'string' && /^-?\d+$/.test(value);

/** Plain decimal text of any length, without a sign: amounts, quantities, rates. */
export const isDecimal = (value: unknown): value is string =>
  typeof value === 'string' && /^\d+(?:\.\d+)?$/.test(value);

export const isSignedDecimal = (value: unknown): value is string =>
  typeof value === 'string' && /^-?\d+(?:\.\d+)?$/.test(value);

/** How many decimals such text has. */
export const decimalsIn = (text: string): number => text.split('.')[1]?.length ?? 0;

/** Unsigned decimal text in units of its last decimal: "12.5" of two decimals is 1250. Nothing for any other value. */
export function decimalUnits(value: unknown, decimals: number): bigint | undefined {
  const [, whole, fraction = ''] = (typeof value === 'string' && /^(\d+)(?:\.(\d+))?$/.exec(value)) || [];
  return whole === undefined || fraction.length > decimals ? undefined : BigInt(whole + fraction.padEnd(decimals, '0'));
}

/** What a text says in units of so many decimals. */
export interface Units {
  readonly units: bigint;
  /** Nothing of it is lost: what stands behind those decimals is zeros. */
  readonly isExact: boolean;
  /** How many decimals it was written with. */
  readonly written: number;
}

/** Reads digits that may have a sign and a point: ".5" and "5." too, and "" as 0. Nothing for any other text. */
export function readUnits(text: string, decimals: number): Units | undefined {
  const [, sign, whole, fraction = ''] = /^(-?)(\d*)(?:\.(\d*))?$/.exec(text) ?? [];
  if (whole === undefined) return undefined;
  const digits = BigInt(whole + fraction.slice(0, decimals).padEnd(decimals, '0'));
  return {
    units: sign ? -digits : digits,
    isExact: !/[1-9]/.test(fraction.slice(decimals)),
    written: fraction.length,
  };
}

/** Reads a percentage as `decimalUnits` does; nothing above 100. "17" of four decimals is 170,000 parts per million. */
export function percentUnits(value: unknown, decimals: number): bigint | undefined {
  const units = decimalUnits(value, decimals);
  return units === undefined || units > 100n * powerOfTen(decimals) ? undefined : units;
}
