import { powerOfTen } from '../../../packages/shared/decimal.ts';
import { publish } from '../../shared/publish.ts';
import { type ShellFunctionModule, shellFunctionModule } from '../../shared/shell-function-module.ts';
import type { ShellSettings } from '../../shared/shell-records.ts';

/**
 * Reads an amount that the book already holds, in minor units of the business's currency. Decimals that the currency doesn't
 * have are rounded, half away from zero. Null when the amount can't be read; the record is refused then, it is never 0.
 */
export type ToMinor = (value: unknown) => number | null;

declare global {
  var DodevaVhellToMinor: ShellFunctionModule<{ S: ShellSettings }, ToMinor> | undefined;
}

const MAX_EXPONENT = 6;
const GROUPED = /^-?\d{1,3}(?:,\d{3})+(?:\.\d+)?$/;
const DECIMAL = /^(-?)(\d+)(?:\.(\d+))?$/;

const toMinorModule = shellFunctionModule(
  { S: true },
  ({ S }: { S: ShellSettings }) =>
    function toMinor(value: unknown) {
      if (value === undefined || value === null) return 0;
      const exponent = knownExponent(S.cur);
      if (exponent === null || (typeof value === 'number' && !Number.isFinite(value))) return null;
      const text = String(value).trim();
      if (text === '') return 0;
      const [, sign, whole, decimals = ''] = DECIMAL.exec(GROUPED.test(text) ? text.replaceAll(',', '') : text) ?? [];
      if (whole === undefined) return null;
      const kept =
        BigInt(whole) * powerOfTen(exponent) + BigInt(decimals.slice(0, exponent).padEnd(exponent, '0') || '0');
      const minor = Number((decimals[exponent] ?? '0') >= '5' ? kept + 1n : kept);
      if (!Number.isSafeInteger(minor)) return null;
      return sign && minor !== 0 ? -minor : minor;
    },
);

export const installToMinor = () => publish('DodevaVhellToMinor', toMinorModule);

/** The decimals of a currency today, or null while nobody knows them. There is no usual number of them. */
export function knownExponent(currency: string | undefined): number | null {
  try {
    const exponent = currency ? globalThis.Money?.currencyExponent(currency) : undefined;
    return exponent !== undefined && Number.isInteger(exponent) && exponent >= 0 && exponent <= MAX_EXPONENT
      ? exponent
      : null;
  } catch {
    return null;
  }
}
