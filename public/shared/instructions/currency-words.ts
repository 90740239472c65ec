export const CURRENCY_CODES = 'pkr inr usd aed sar eur gbp jpy kwd cad aud cny chf bhd omr qar'.split(' ');

const MONEY_WORDS: readonly (readonly [words: string, currencies: RegExp])[] = [
  [String.raw`dollars?|\$`, /^(?:USD|CAD|AUD|NZD|SGD|HKD)$/],
  ['euros?', /^EUR$/],
  ['pounds?(?: sterling)?|quid', /^(?:GBP|EGP)$/],
  ['dirhams?|dhs?|در[ہه]م', /^(?:AED|MAD)$/],
  ['r(?:i|y|iy)als?|ر[یي]ال', /^(?:SAR|QAR|OMR|YER|IRR)$/],
  ['dinars?|د[یي]نار', /^(?:KWD|BHD|JOD|IQD|TND)$/],
];

/** Whose money it is, as some people say, since several countries use one word. */
const COUNTRIES: typeof MONEY_WORDS = [
  ['pakistani', /^PKR$/],
  ['indian', /^INR$/],
  ['saudi', /^SAR$/],
  ['qatari', /^QAR$/],
  ['omani', /^OMR$/],
  ['kuwaiti', /^KWD$/],
  ['bahraini', /^BHD$/],
  ['emirati|uae', /^AED$/],
];
const OF_COUNTRIES = '(?:rupees?|r(?:i|y|iy)als?|dinars?|dirhams?|dhs?)';

/** What a dinar, riyal or pound is made of. */
const PARTS: readonly (readonly [words: string, currencies: RegExp])[] = [
  ['fils|فلس', /^(?:KWD|BHD|AED|JOD|IQD)$/],
  ['bai[sz]as?|بيسة', /^OMR$/],
  ['halalas?|هلل(?:ة|ات)', /^SAR$/],
  // Without a number before it, Penny is a person.
  ['pence|(?<=\\d ?)penn(?:y|ies)|(?<=\\d)p', /^GBP$/],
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
  const countries = wordsFor(COUNTRIES, currency, false).join('|');
  const others = [...wordsFor(MONEY_WORDS, currency, false), `(?:${countries}) ${OF_COUNTRIES}`];
  return namesOne(others).test(text) || namesPart(text) || codes.some((code) => code.toUpperCase() !== currency);
}

const namesOne = (words: readonly string[]) => new RegExp(`(?<!\\p{L})(?:${words.join('|')})(?!\\p{L})`, 'u');
const PART = namesOne(PARTS.map(([words]) => words));

/** Whether an amount is said in fils or pence: as dinars or pounds it would be much too high. */
export const namesPart = (text: string): boolean => PART.test(text);

/** The words for the parts of this currency; undefined where no book counts in them. */
export const partWords = (currency: string): string | undefined => wordsFor(PARTS, currency, true)[0];

/** Writes "3 omani rials" as "3 rials" in a book of such. */
export function withoutOwnCountry(text: string, currency: string): string {
  const [country] = wordsFor(COUNTRIES, currency, true);
  return country
    ? text.replace(new RegExp(String.raw`(?<=^|\s)(?:${country}) (?=${OF_COUNTRIES}(?!\p{L}))`, 'gu'), '')
    : text;
}
