import type { CountryMoney } from '../../../packages/shared/countries.ts';
import { powerOfTen, scaleDecimal, writeShortDecimal } from '../../../packages/shared/decimal.ts';
import { knownExponent } from '../values/shell-to-minor.ts';

/** "10 pcs" is ten, and says in what they are counted. */
export function writtenQuantity(text: string): { readonly quantity: string; readonly unit: string } {
  const [, quantity = text, unit = ''] = /^(-?\d[\d.,]*)\s*(\p{L}{1,12})\.?$/u.exec(text.trim()) ?? [];
  return { quantity, unit };
}

/** How people write the money of a country, beside its code. */
const SIGNS: Readonly<Record<CountryMoney, string> & Record<string, string>> = {
  PKR: 'rs\\.?|₨|روپے',
  AED: 'dhs?\\.?|د\\.إ\\.?',
  SAR: 'sr\\.?|ر\\.س\\.?',
  BHD: 'bd\\.?|د\\.ب\\.?',
  KWD: 'kd\\.?|د\\.ك\\.?',
  OMR: 'ro\\.?|ر\\.ع\\.?',
  QAR: 'qr\\.?|ر\\.ق\\.?',
  GBP: '£',
  USD: '\\$',
  EUR: '€',
};
/** The longest amount that is read. */
const LONGEST = 60;
/** What a spreadsheet has reckoned. With three decimals, the point may stand between thousands. */
const RECKONED = /^-?\d+\.\d{4,}$/;

/**
 * An amount as people and spreadsheets write it, without what isn't part of the number: "Rs. 1,250/-", "(500.00)" for what is
 * below zero, a dash for nothing. Only the money of the business is taken: rupees are no pounds.
 */
export function writtenAmount(text: string, currency = ''): string {
  if (text.length > LONGEST) return text;
  const sign = [SIGNS[currency], currency].filter(Boolean).join('|') || '(?!)';
  const number = text
    .replace(/\s*\/[-=]$/, '')
    .replace(new RegExp(`^(-?)(?:${sign})\\s*`, 'i'), '$1')
    .replace(new RegExp(`(?<=\\d)\\s*(?:${sign})$`, 'i'), '')
    .replace(/^\(([\d.,]+)\)$|^([\d.,]+)\s*[-−–]$|^[−–](?=\d)([\d.,]+)$/, '-$1$2$3')
    .replace(/^[-–—]$/, '0');
  const exponent = RECKONED.test(number) ? knownExponent(currency) : null;
  return exponent === null ? number : writeShortDecimal(scaleDecimal(number, powerOfTen(exponent)), exponent);
}
