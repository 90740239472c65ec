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
