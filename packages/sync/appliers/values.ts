import { QTY_DECIMALS } from '../../accounting-core/calculators/exact-units.ts';
import { readUnits } from '../../shared/exact-text.ts';

/**
 * Readers for the values of a payload. A value that can't be read exactly fails the whole page, so that the book never holds
 * a figure that the server didn't send.
 */

/** Minor units and other whole numbers; nothing where the payload has nothing. */
export function toSafeSqlInteger(value: unknown, label: string): number | null {
  if (value === undefined || value === null || value === '') return null;
  const isWhole = typeof value === 'bigint' || Number.isInteger(value) || /^[+-]?\d+$/.test(textOf(value));
  if (!isWhole) throw new Error(`${label} is not a whole number: ${textOf(value)}`);
  const whole = BigInt(value as bigint | number | string);
  if (!isSafe(whole)) throw new Error(`${label} is outside the device's exact integer range`);
  return Number(whole);
}

export function requiredSqlInteger(value: unknown, label: string): number {
  const whole = toSafeSqlInteger(value, label);
  if (whole === null) throw new Error(`${label} is required`);
  return whole;
}

export function requiredCurrency(value: unknown, label: string): string {
  const code = textOf(value).trim().toUpperCase();
  if (!/^[A-Z]{3}$/.test(code)) throw new Error(`${label} is missing a valid accounting currency`);
  return code;
}

/** A quantity of a line that the server sent, in ten-thousandths as its column holds them; none counts as 0. */
export function toQtyScaled(value: unknown): number {
  const text = textOf(value ?? 0).trim();
  const read = /\d/.test(text) && readUnits(text, QTY_DECIMALS);
  if (!read) throw new Error(`Line quantity is not a number: ${JSON.stringify(value)}`);
  if (!read.isExact) throw new Error(`Line quantity ${value} carries more precision than this device stores`);
  if (!isSafe(read.units)) throw new Error(`Line quantity ${value} is past what this device holds exactly`);
  return Number(read.units);
}

/** A quantity of a column that may be empty. */
export function scaleQty(value: unknown, scale: number): number | null {
  if (value === undefined || value === null || value === '') return null;
  const read = readUnits(textOf(value).trim(), scale);
  if (!read) throw new Error(`Not a quantity: ${value}`);
  if (!read.isExact) {
    throw new Error(
      `Quantity ${value} has ${read.written} decimal places; this column records ${scale}. The server sent more precision than the device can hold, which means the two disagree about the column.`,
    );
  }
  if (!isSafe(read.units)) throw new Error(`Quantity out of range: ${value}`);
  return Number(read.units);
}

/** Text as the payload has it, or nothing. */
export const optionalText = (value: unknown): string | null =>
  value === undefined || value === null ? null : textOf(value);

/** 1 unless the server says that it is off. */
export const unlessOff = (value: unknown): 0 | 1 => (value === false || value === 0 ? 0 : 1);

const isSafe = (whole: bigint) => Number.isSafeInteger(Number(whole));

const textOf = (value: unknown): string =>
  typeof value === 'object' && value !== null ? JSON.stringify(value) : String(value ?? '');
