import { isSignedDigits } from '../../../packages/shared/exact-text.ts';
import { fmt } from '../../core.ts';
import { pageMoney } from '../../shared/money.ts';

/**
 * Minor units, as the server has them in fields that end with `_minor`, as the exact text that forms show and requests carry:
 * "1250.00". The currency has the decimals of that day.
 */
export function majorText(minor: unknown, currency: string, day?: string): string {
  const text = String(minor);
  if (!isSignedDigits(text)) throw new Error('An amount could not be loaded. Open this page again.');
  return pageMoney().format(text, currency, day);
}

/** The same as people read it, with its currency. */
export const minorMoney = (minor: unknown, currency: string, day?: string): string =>
  fmt.money(majorText(minor, currency, day), currency, day);
