import { fieldsOf, isList } from '../answers/answer-reading.ts';
import type { UKFields } from './fields.ts';

/** What is said where a figure isn't exact. */
export interface Inexact {
  readonly figure: string;
  readonly fraction: string;
  readonly denominator: string;
}

/** Shows pence and fractions of them as they are, and fails for anything else. */
export function exactReader({ amount }: Pick<UKFields, 'amount'>, otherwise: Inexact) {
  const figure = (value: unknown): string => {
    if (typeof value !== 'string' || !/^(?:0|-?[1-9]\d*)$/.test(value)) throw new Error(otherwise.figure);
    return value;
  };
  return {
    figure,
    pence: (value: unknown) => amount(figure(value)),
    /** An amount where it is whole pence, else the fraction itself. */
    fraction(value: unknown): string {
      if (typeof value !== 'object' || value === null || isList(value)) throw new Error(otherwise.fraction);
      const { numerator, denominator } = fieldsOf(value);
      const [part, whole] = [figure(numerator), figure(denominator)];
      if (BigInt(whole) <= 0n) throw new Error(otherwise.denominator);
      return whole === '1' ? amount(part) : `${part}/${whole} GBP pence — retained exactly`;
    },
  };
}
