import { CURRENCY_CODES } from './amounts.ts';

const MONEY_WORDS: readonly (readonly [words: string, currencies: RegExp])[] = [
  [String.raw`dollars?|\$`, /^(?:USD|CAD|AUD|NZD|SGD|HKD)$/],
  ['euros?', /^EUR$/],
  ['pounds?(?: sterling)?|quid', /^(?:GBP|EGP)$/],
  ['dirhams?', /^(?:AED|MAD)$/],
  ['ri[ya]als?|riyals?', /^(?:SAR|QAR|OMR|YER|IRR)$/],
];

/** The words for this currency, or with `isOwn` false those for all others. */
export const moneyWords = (currency: string, isOwn: boolean) =>
  MONEY_WORDS.flatMap(([words, currencies]) => (currencies.test(currency) === isOwn ? [words] : [])).join('|');

/** All words that mark an amount as the book's own money. */
export const ownWords = (currency: string): string =>
  [
    currency.toLowerCase(),
    moneyWords(currency, true),
    /^(?:PKR|INR)$/.test(currency) && 'rs|rupees?|rupay[ae]?|rup[ey]+',
  ]
    .filter(Boolean)
    .join('|');

/** True for "50 dollars" and "50usd" in a book of rupees. The words for rupees aren't looked at. */
export function namesOtherCurrency(text: string, currency: string): boolean {
  const codes = text.match(new RegExp(`(?<![a-z_])(?:${CURRENCY_CODES.join('|')})(?![a-z_])`, 'g')) ?? [];
  const isOther = new RegExp(`(?<![a-z])(?:${moneyWords(currency, false)})(?![a-z])`).test(text);
  return isOther || codes.some((code) => code.toUpperCase() !== currency);
}
