import { decimalUnits } from '../../packages/shared/exact-text.ts';
import { Misfit, whole } from '../http/read.ts';
import type { Reader } from '../http/route.ts';

/** Whole minor units, as a number or as text of digits. */
export const minor: Reader<number> = (value) =>
  whole({ min: -Number.MAX_SAFE_INTEGER })(
    typeof value === 'string' && /^-?\d{1,16}$/.test(value) ? Number(value) : value,
  );

/** A quantity; the engine's writers judge its decimals. */
export const quantity: Reader<string | number> = (value) => {
  if (typeof value === 'number' || (typeof value === 'string' && value.trim() !== '' && value.length <= 40))
    return value;
  throw new Misfit('must be a quantity');
};

/** An exact number of zero or more with at most so many decimals, in units of the last one: 2.5 of two decimals is 250. */
export const exact =
  (decimals: number): Reader<number> =>
  (value) => {
    const units = decimalUnits(typeof value === 'number' ? String(value) : value, decimals);
    if (units === undefined) throw new Misfit(['must be a number with at most {decimals} decimals', { decimals }]);
    return whole()(Number(units));
  };

/** Reads an exact number above zero. */
export const exactAboveZero =
  (decimals: number): Reader<number> =>
  (value) => {
    const units = exact(decimals)(value);
    if (units === 0) throw new Misfit('must be above zero');
    return units;
  };
