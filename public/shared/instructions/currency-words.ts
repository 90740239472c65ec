import { exponentOf } from '../../../packages/shared/currency.ts';
import { powerOfTen, writeDecimal } from '../../../packages/shared/decimal.ts';

export const CURRENCY_CODES = 'pkr inr usd aed sar eur gbp jpy kwd cad aud cny chf bhd omr qar'.split(' ');

const RIALS = 'r(?:i|y|iy)als?';
const MONEY_WORDS: readonly (readonly [words: string, currencies: RegExp])[] = [
  [String.raw`dollars?|\$`, /^(?:USD|CAD|AUD|NZD|SGD|HKD)$/],
  ['euros?', /^EUR$/],
  ['pounds?(?: sterling)?|quid', /^(?:GBP|EGP)$/],
  ['dirhams?|درہم', /^(?:AED|MAD)$/],
  [`${RIALS}|ریال`, /^(?:SAR|QAR|OMR|YER|IRR)$/],
  ['dinars?|دینار', /^(?:KWD|BHD|JOD|IQD|TND)$/],
  // Several countries use one word, and some people say whose money they mean.
  [`saudi ${RIALS}`, /^SAR$/],
  [`qatari ${RIALS}`, /^QAR$/],
  [`omani ${RIALS}`, /^OMR$/],
  ['kuwaiti dinars?', /^KWD$/],
  ['bahraini dinars?', /^BHD$/],
];

/** What a dinar, riyal or pound is made of. */
const PARTS: readonly (readonly [words: string, currencies: RegExp])[] = [
  ['fils', /^(?:KWD|BHD|AED|JOD|IQD)$/],
  ['bai[sz]as?', /^OMR$/],
  ['halalas?', /^SAR$/],
  ['pence|penn(?:y|ies)|(?<=\\d)p', /^GBP$/],
  ['(?<!per )cents?', /^(?:USD|EUR|CAD|AUD|NZD|SGD|HKD)$/],
];

const wordsFor = (list: typeof MONEY_WORDS, currency: string, isOwn: boolean) =>
  list.flatMap(([words, currencies]) => (currencies.test(currency) === isOwn ? [words] : []));

/** The words for this currency. */
export const moneyWords = (currency: string) => wordsFor(MONEY_WORDS, currency, true).join('|');

export const isInRupees = (currency: string): boolean => /^(?:PKR|INR)$/.test(currency);

/** All words that mark an amount as the book's own money. */
export const ownWords = (currency: string): string =>
  [currency.toLowerCase(), moneyWords(currency), isInRupees(currency) && 'rs|rupees?|rupay[ae]?|rup[ey]+']
    .filter(Boolean)
    .join('|');

/** True for "50 dollars" and "50usd" in a book of rupees. The words for rupees aren't looked at. */
export function namesOtherCurrency(text: string, currency: string): boolean {
  const codes = text.match(new RegExp(`(?<![a-z_])(?:${CURRENCY_CODES.join('|')})(?![a-z_])`, 'g')) ?? [];
  const others = wordsFor(MONEY_WORDS, currency, false);
  return namesOne(others).test(text) || namesPart(text) || codes.some((code) => code.toUpperCase() !== currency);
}

const namesOne = (words: readonly string[]) => new RegExp(`(?<!\\p{L})(?:${words.join('|')})(?!\\p{L})`, 'u');
const PART = namesOne(PARTS.map(([words]) => words));

/** Whether an amount is said in fils or pence: as dinars or pounds it would be much too high. */
export const namesPart = (text: string): boolean => PART.test(text);

/** Writes "750 fils" as "0.750 kwd", and "2 dinars 500 fils" as "2.500 kwd". Takes lower case. */
export function inWholeMoney(text: string, currency: string): string {
  const [parts] = wordsFor(PARTS, currency, true);
  if (!parts || !namesPart(text)) return text;
  const decimals = exponentOf(currency);
  const own = ownWords(currency);
  const pattern = new RegExp(
    String.raw`(?<=^|\s)(?:(?:(?:${own}) ?(\d+)|(\d+) ?(?:${own}))(?: and)? )?(\d{1,3}(?:,\d{3})+|\d+) ?(?:${parts})(?!\p{L})`,
    'gu',
  );
  return text.replace(pattern, (said, before = '', behind = '', part = '') => {
    const whole = before || behind;
    if (whole && part.length > decimals) return said;
    const minor = BigInt(whole || 0) * powerOfTen(decimals) + BigInt(part.replaceAll(',', ''));
    return `${writeDecimal(minor, decimals)} ${currency.toLowerCase()}`;
  });
}
