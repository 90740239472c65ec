import { isSignedDigits } from '../../../../packages/shared/exact-text.ts';
import { majorFigure, minorText, moneyAuthority } from '../../../shared/pull-book/amounts.ts';

/** An amount of the device book as a number for the screen, in the business's currency unless one is named. */
export function fromMinor(value: unknown, asOf?: string, currency?: unknown): number {
  const code = currency ?? moneyAuthority().functionalCurrency();
  if (!code) throw new Error('The business currency is unavailable');
  const figure = majorFigure(exactText(value), String(code), asOf);
  if (figure === undefined) throw new Error('Hydration amount cannot be represented exactly by this legacy field');
  return figure;
}

export function exactText(value: unknown): string {
  const text = isSignedDigits(value) ? value : minorText(value);
  if (text === undefined) throw new Error('A required exact hydration amount is unavailable');
  return String(BigInt(text));
}
