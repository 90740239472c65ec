import { COUNTRIES } from '../../packages/shared/countries.ts';

/**
 * Folds text so that what is typed finds what is stored: Arabic and Urdu keyboards write the same letters and digits with
 * different characters, and vowel marks are rarely typed.
 */
export function normalizeSearch(value: unknown): string {
  const letters = String(value ?? '')
    .normalize('NFKC')
    .toLowerCase()
    .replace(/[\u064a\u0649]/g, '\u06cc')
    .replaceAll('\u0643', '\u06a9')
    .replace(/[\u064b-\u065f\u0670]/g, '');
  return plainDigits(letters).trim();
}

/** What stands over, under or unseen between letters, and is rarely typed. */
const MARK = '[\u0300-\u036f\u0640\u064b-\u065f\u0670\u200b-\u200f]';
const MARKS = new RegExp(MARK, 'g');

/** Among these are all signs that stand for a letter with its marks, or for several letters. Most texts have none. */
const IN_ONE = /[\u00a0-\u05ff\u0622-\u0626\u06c0\u06c2\u06d3\u0900-\ud835\uf900-\uffff]/;

/** What several keyboards write for one letter, sign or digit. The first of each is what it is folded to. */
const ALIKE = [
  'یيى',
  'کك',
  'ہهھةۃ',
  "'’‘",
  ...Array.from({ length: 10 }, (_, digit) => digit + String.fromCharCode(0x660 + digit, 0x6f0 + digit)),
];
const FOLDED = new Map(ALIKE.flatMap(([first = '', ...others]) => others.map((other) => [other, first])));
const OTHERS = new RegExp(`[${[...FOLDED.keys()].join('')}]`, 'g');

const apart = (text: string): string => (IN_ONE.test(text) ? text.normalize('NFKD') : text);

/** A text by which a list is searched with each letter that is typed: "nestle" finds Nestlé. Marks alone stay as they are. */
export function searchedText(value: unknown): string {
  const text = String(value ?? '');
  // Most names of a long list are plain, and quicker to fold.
  if (/^[ -~]*$/.test(text)) return text.toLowerCase().trim();
  const letters = normalizeSearch(apart(text).replace(MARKS, ''));
  return letters.replace(OTHERS, (other) => FOLDED.get(other) ?? other) || text.trim();
}

/** For asking whether somebody or something is known already, however the name is written. */
export const knownName = (name: unknown): string => searchedText(name).replace(/\s+/g, ' ');

/**
 * Tells whether a text holds what was typed, as `searchedText` does. To fold each of 20,000 names for a single look would take a
 * phone several times as long.
 */
export function textFinder(typed: string): (text: string) => boolean {
  const ways = [...searchedText(typed).normalize('NFKD')].map((letter) => {
    const alike = ALIKE.find((each) => each.includes(letter)) ?? letter.replace(/[\\\]^-]/, '\\$&');
    return `[${alike}]${MARK}*`;
  });
  const pattern = new RegExp(ways.join(''), 'iu');
  return (text) => pattern.test(apart(text));
}

/** Urdu and Arabic digits as 0 to 9. */
export const plainDigits = (text: string): string =>
  text.replace(/[\u0660-\u0669\u06f0-\u06f9]/g, (digit) => String(digit.charCodeAt(0) & 15));

/** A number with the digits and signs that every reader of numbers knows. */
export const plainNumber = (text: string): string => plainDigits(text).replaceAll('٫', '.').replace(/[٬،]/g, ',');

/** The digits alone, as people write telephone numbers in many ways. */
export const searchDigits = (value: unknown): string => normalizeSearch(value).replace(/\D/g, '');

const LOCAL_DIGITS = 10;

const CODES = Object.values(COUNTRIES).map(({ phoneCode }) => phoneCode);

/**
 * A number with the code of one of our countries, or with the zero that stands there within the country. Without a code they have
 * ten digits at most, the zero aside: "0966 713456" is a number of Pakistan, and none of Saudi Arabia.
 */
const WHOLE_PHONE = new RegExp(`^(?:(?=\\d{11})(?:00)?(${CODES.join('|')})0?|0)(\\d{8,10})$`);

/** A telephone number as it is dialled within its country, and the code of that country if it says it. */
export function phoneParts(phone: unknown): { readonly code?: string | undefined; readonly local: string } {
  const digits = searchDigits(phone);
  const [, code, local = digits.slice(-LOCAL_DIGITS)] = WHOLE_PHONE.exec(digits) ?? [];
  return { code, local };
}

/** The digits by which a telephone is known: the same with and without the code of its country. */
export const phoneDigits = (phone: unknown): string => phoneParts(phone).local;

const SAID_CODE = new RegExp(`^\\+(?:${CODES.join('|')})(?=[- (]*\\d)`);

/** A typed telephone number, or its beginning, in the form in which it is found, however it was stored. Other text stays as it is. */
export function searchedPhone(typed: string): string {
  if (!/^[+(]*\d[-+() .\d]+$/.test(typed)) return typed;
  const digits = searchDigits(typed.replace(SAID_CODE, ''));
  // A barcode stays whole: its last digits may be those of another one.
  return WHOLE_PHONE.exec(digits)?.[2] ?? digits;
}

/** A telephone as people type it when they search: with its dashes or without, and +92 300 as 0300. */
export function phoneText(phone: unknown): string {
  const digits = searchDigits(phone);
  return digits.length < 7 ? String(phone ?? '') : `${phone} ${digits} 0${phoneDigits(phone)}`;
}
