/*
 * Turns raw request values into an upper-case tax code or a rate in parts per million, and throws
 * a Misfit for what doesn't fit.
 */
import { isTaxCode } from '../../../packages/accounting-core/offline-sales-context.ts';
import { percentToPpm } from '../../../packages/accounting-core/tax-review.ts';
import { Misfit, text } from '../../http/read.ts';
import type { Reader } from '../../http/route.ts';

export const taxCodeName: Reader<string> = (value) => {
  // Upper-cased before the check, so that std and STD name the same code.
  const name = text(32)(value).trim().toUpperCase();
  if (!isTaxCode(name)) throw new Misfit('must be letters and digits, like STD');
  return name;
};

export const MAX_PPM = 1_000_000;

/** The parts per million of a percentage, which comes as text or as a number. */
export const percent: Reader<number> = (value) => {
  try {
    const ppm = percentToPpm(typeof value === 'number' ? String(value) : text(20, { min: 1 })(value));
    // 8.25 gives 82500 and passes; 100.0001 gives 1000001 and falls through to the same Misfit as
    // input that threw above.
    if (ppm <= MAX_PPM) return ppm;
  } catch {}
  throw new Misfit('must be a percentage from 0 to 100, with at most four decimals');
};
