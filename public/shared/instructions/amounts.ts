import { plainDigits } from '../search-text.ts';
import { CURRENCY_CODES } from './currency-words.ts';
import { withFractions } from './fractions.ts';
import { NUMBER_WORDS, type NumberWord } from './number-words.ts';
import { isCost } from './word-order.ts';
import { isSlip, UNIT_WORDS } from './words.ts';

/**
 * Amounts as people write and say them: "Rs 1,00,000", "dhai hazar", "2.5 lakh", "one thousand and fifty". Words that can be
 * read in two ways stay two numbers, so that the person is asked for one amount.
 */

export interface SpokenNumbers {
  /** The sentence, with decimal numbers for the number words. */
  text: string;
  /** The last words that were read as a number; empty when none were. */
  heard: string;
  fromWords: boolean;
}

export interface ReadAmount {
  /** The amount as plain digits, above zero; null where there is none. */
  amount: string | null;
  /** The text that was read as the amount, with its currency. */
  raw: string | null;
}

/** Digits in groups of three or, from the thousands on, of two. */
export const NUMBER = String.raw`(?:\d{1,3}(?:,\d{2,3})*,\d{3}|\d+)(?:\.\d+)?`;
/** A number that isn't part of a longer one: "12,50" doesn't give 12. */
const WHOLE = `(?<![\\d.,])${NUMBER}(?!,?\\d|\\.\\d)`;
const CURRENCY = String.raw`(?:(?<![a-z])(?:rs\b\.?|rs(?=\d)|rupees?\b|(?:${CURRENCY_CODES.join('|')})(?![a-z]))|\$)`;

const AMOUNTS = [
  new RegExp(String.raw`${CURRENCY}\s*(${NUMBER})(?!,?\d|\.\d)`, 'i'),
  new RegExp(String.raw`(${WHOLE})\s*${CURRENCY}`, 'i'),
  new RegExp(String.raw`(?<=^|\s)(${NUMBER})(?=\s|$|[,.;](?:\s|$))`),
];

/**
 * Lower case, one blank between words, and the digits 0 to 9 for those of other scripts. `currency` replaces the "/-" behind an
 * amount.
 */
export const plainSentence = (text: string, currency = ''): string =>
  withFractions(plainSigns(text, currency).replace(/\s+/g, ' ').trim());

const plainSigns = (text: string, currency: string): string =>
  plainDigits(text)
    .replaceAll('٫', '.')
    .replaceAll('٬', ',')
    .toLowerCase()
    .replace(/[،؛]/g, ' ')
    .replace(/[£€₹₨]/g, (sign) => ` ${SIGNS[sign]} `)
    .replace(/(\d)\s*\/[-=](?=\s|$|[.,;])/g, `$1 ${currency.toLowerCase()}`)
    .replace(/(?<![a-z\d])(rs\.?|rupees)(?=\d)/g, '$1 ')
    .replace(/(?<=^|\s)(\d+(?:\.\d+)?)([a-z]+)(?![a-z\d])/g, splitUnit)
    .replace(/(?<=^|\s)(\d{1,3}(?:\.\d+)?) k(?= (?:for|to|from|by|in|into)\s)/g, '$1 thousand')
    .replace(/(?<=^|\s)[a-z]+(?:-[a-z]+)+(?![a-z\d-])/g, splitNumber);

const SIGNS: Readonly<Record<string, string>> = { '£': 'gbp', '€': 'eur', '₹': 'inr', '₨': 'rs' };

const UNIT = new RegExp(`^(?:${UNIT_WORDS})$`);

/** "5k", "20hazar", "500rs" and "10kg", but not "500mg". */
function splitUnit(written: string, digits: string, unit: string): string {
  if (unit === 'k') return `${digits} thousand`;
  return isMultiplier(unit) || RUPEES.has(unit) || UNIT.test(unit) ? `${digits} ${unit}` : written;
}

/** "Thirty-five", but not "al-noor". */
const splitNumber = (written: string): string => {
  const parts = written.split('-');
  return parts.every((part) => NUMBER_WORDS.has(part) || JOINERS.has(part)) ? parts.join(' ') : written;
};

/** A number beside a currency is taken before a bare number, wherever it stands. */
export function readAmount(text: string): ReadAmount {
  for (const pattern of AMOUNTS) {
    const [raw, number = ''] = pattern.exec(text) ?? [];
    if (raw !== undefined) return { amount: positive(number), raw };
  }
  return { amount: null, raw: null };
}

/** Every number in a sentence, those of dates and documents included. Of several, none can simply be taken for the amount. */
export const numbersIn = (text: string): string[] => text.match(new RegExp(NUMBER, 'g')) ?? [];

export function positive(number: string): string | null {
  const plain = number.replaceAll(',', '');
  return /^(?:0|[1-9]\d*)(?:\.\d+)?$/.test(plain) && /[1-9]/.test(plain) ? plain : null;
}

// Number words

const JOINERS = new Set(['and', 'aur', 'اور']);
/** Number words that often mean something else, such as the name Sattar, or "saath" for "together with". */
const HOMONYMS = new Set(['sattar', 'saath', 'sath', 'bara', 'tera', 'tin']);
const RUPEES = new Set(['rs', 'rupee', 'rupees', 'rupay', 'rupaye', 'rupey', 'pkr', 'روپے', 'روپیہ']);
/** Words after which "so" is English: "so I paid". Otherwise it is how many write "sau" (hundred). */
const AFTER_SO = new Set(['i', 'we', 'he', 'she', 'they', 'it', 'you', 'that', 'please', 'the', 'is', 'was', 'my']);

/** After these words a bare "thousand" means 1000. Any other word may be a misspelt part of the number: "fourty thousand". */
const BEFORE_ONE = new Set(
  `a an the and of for to from at by on rs rupees paid pay gave give got get received receive sent send spent took deposited withdrew
ne ko se ka ki ke kay k aur mein men main par sirf total amount raqam cash naqd bank online only poore pure puray bill cheque advance
نے کو سے کا کی کے اور میں پر صرف رقم نقد بل پورے`.split(/\s+/),
);
/** A shorter word is never taken for a misspelt number: it may be a name. */
const LONG_ENOUGH = 5;

const SCALES = [...NUMBER_WORDS].flatMap(([word, { kind }]) => (kind === 'scale' ? [word] : []));
const MULTIPLIERS = [...SCALES, 'hundred'];
/** "Half a million", "aadha lakh". */
const HALF = new RegExp(
  `(?<=^|\\s)(?:(?:an? )?half(?: an?)?|aa?dh[aiy]|آدھا|آدھی)(?= (?:${SCALES.join('|')})(?:[\\s.,;:!?۔]|$))`,
  'g',
);

const DIGITS = /^\d+(?:\.\d+)?$/;

interface Token {
  word: string;
  /** A comma or a full stop, which ends the number. */
  tail: string;
  number: NumberWord | 'digits' | undefined;
}

/** Takes a plain sentence. */
export function spokenNumbers(text: string): SpokenNumbers {
  const tokens = tokensOf(text.replace(HALF, '0.5'));
  const out: string[] = [];
  let heard = '';
  for (let at = 0; at < tokens.length; ) {
    const end = Math.max(endOfRun(tokens, at), at + 1);
    const run = tokens.slice(at, end);
    // "Sawa chaar baje" is 4:15, not 4.25.
    if (/^(?:baj|بج)/.test(tokens[end]?.word ?? '')) {
      out.push(...run.map(({ word, tail }) => word + tail));
      at = end;
      continue;
    }
    const numbers = numbersOf(run);
    const isAmong = numbers.some((number) => number.isSpoken());
    if (isCutOff(tokens, at, end, isAmong) || numbers.some((number) => number.isShort())) {
      // Joined to one word, so that no part of it is read as the amount.
      out.push(UNREAD + run.map(({ word, tail }) => word + tail).join(UNREAD));
      at = end;
      continue;
    }
    for (const number of numbers) {
      const { words, joiners, tail } = number;
      // Beside a sure number, a doubtful one counts, too: "ek do hazar" gives two numbers, and so no amount.
      const isRead = number.isSpoken() || (isAmong && !words.some((word) => HOMONYMS.has(word)));
      out.push(...joiners, (isRead ? number.write() : words.join(' ')) + tail);
      if (number.isSpoken()) heard = words.join(' ');
    }
    at = end;
  }
  return { text: out.join(' '), heard, fromWords: heard !== '' };
}

const UNREAD = '~';

/** Whether the sentence has a number of which only a part was understood. */
export const isUnread = (text: string): boolean => text.includes(UNREAD);

/** Whether an unknown word beside the number may be part of it. Without that word the amount would be wrong. */
function isCutOff(tokens: readonly Token[], at: number, end: number, isSpoken: boolean): boolean {
  const { number } = tokens[at] ?? {};
  if (!number) return false;
  const [before, last] = [tokens[at - 1], tokens[end - 1]];
  const after = last?.tail || HOMONYMS.has(last?.word ?? '') ? undefined : tokens[end];
  // "5 thousnad"
  if (after && !after.number && isMisspelt(after.word, MULTIPLIERS)) return true;
  if (!before || before.tail || before.number || number === 'digits') return false;
  const isBare = number.kind === 'scale' || number.kind === 'hundred';
  // "Thousands" doesn't say how many.
  if (isBare && /^[a-z]+s$/.test(tokens[at]?.word ?? '')) return true;
  const isKnown = BEFORE_ONE.has(before.word) || isCost(before.word);
  return (isBare && !isKnown) || (!isKnown && isSpoken && isMisspelt(before.word, [...NUMBER_WORDS.keys()]));
}

/** One letter more, less or other than a number word. */
const isMisspelt = (word: string, numbers: readonly string[]): boolean =>
  word.length >= LONG_ENOUGH && numbers.some((known) => known.length >= LONG_ENOUGH && isSlip(word, known));

function tokensOf(text: string): Token[] {
  const parts = text.split(' ').map((token) => /^(.*?)([.,;:!?۔]*)$/s.exec(token)?.slice(1) ?? [token, '']);
  return parts.map(([word = '', tail = ''], at) => {
    const [before = '', next = ''] = [parts[at - 1]?.[0], tail ? '' : parts[at + 1]?.[0]];
    return { word, tail, number: numberWord(word, before, next) };
  });
}

function numberWord(word: string, before: string, next: string): Token['number'] {
  if (DIGITS.test(word)) return 'digits';
  if (word === 'so') {
    const isCounted = /^\d{1,2}$/.test(before) || /^(?:value|half)$/.test(NUMBER_WORDS.get(before)?.kind ?? '');
    return isCounted && !AFTER_SO.has(next) ? { kind: 'hundred' } : undefined;
  }
  // In "5 hazar do" and "likh do" the last word means "give", not "two".
  const isBehindNumber =
    before === 'لکھ' || DIGITS.test(before) || (NUMBER_WORDS.get(before)?.kind ?? 'quarter') !== 'quarter';
  const mayAsk = (word === 'do' || word === 'دو') && isBehindNumber;
  return mayAsk && !RUPEES.has(next) && !isMultiplier(next) ? undefined : NUMBER_WORDS.get(word.replace(VOWELS, ''));
}

/** Signs that Urdu may leave out: "اسّی" is "اسی". */
const VOWELS = /[\u064b-\u0652]/g;

const isMultiplier = (word: string) => ['hundred', 'scale'].includes(NUMBER_WORDS.get(word)?.kind ?? '');

/** The first token behind the number words that begin at `start`. */
function endOfRun(tokens: readonly Token[], start: number): number {
  let end = start;
  while (tokens[end]?.number) {
    end += 1;
    if (tokens[end - 1]?.tail) break;
    if (JOINERS.has(tokens[end]?.word ?? '') && tokens[end + 1]?.number) end += 1;
  }
  return end;
}

/** Splits a run of words where a new number begins. */
function numbersOf(tokens: readonly Token[]): SpokenNumber[] {
  const numbers: SpokenNumber[] = [];
  let joiners: string[] = [];
  for (const [at, { word, tail, number }] of tokens.entries()) {
    if (!number && at > 0) {
      joiners.push(word);
      continue;
    }
    let last = numbers.at(-1);
    if (!last?.take(word, number)) {
      last = new SpokenNumber(joiners);
      last.take(word, number);
      numbers.push(last);
    }
    last.tail = tail;
    joiners = [];
  }
  return numbers;
}

/** One number, built word by word. `take` refuses a word that can't continue it. */
class SpokenNumber {
  readonly words: string[] = [];
  tail = '';
  /** Values are counts of 10^-12. */
  private total = 0n;
  private group = 0n;
  private pending = 0n;
  /** What is added to the group must stay below this; null while the group is empty. */
  private room: bigint | null = null;
  /** The last multiplier: all that follows stays below it. */
  private limit: bigint | null = null;
  private isStrong = false;

  constructor(readonly joiners: readonly string[]) {}

  take(word: string, number: Token['number']): boolean {
    // "Teen" alone may be English, but in "sarhe teen" it is a number.
    const isChanged = this.pending !== 0n;
    if (number && !this.grow(word, number)) return false;
    this.words.push(word);
    const isWeak = !number || number === 'digits' || number.kind === 'quarter';
    this.isStrong ||= !isWeak && (isChanged || !(number.kind === 'value' && number.language === 'roman'));
    return true;
  }

  isSpoken(): boolean {
    return this.isStrong;
  }

  /** "Do lakh pachas" may mean 200,050, but mostly means 250,000. */
  isShort(): boolean {
    return this.limit !== null && this.limit >= LAKH && this.group > 0n && this.group < 100n * ONE;
  }

  write(): string {
    const value = this.total + this.group;
    const fraction = String(value % ONE)
      .padStart(PLACES, '0')
      .replace(/0+$/, '');
    return `${value / ONE}${fraction && `.${fraction}`}`;
  }

  private grow(word: string, number: NumberWord | 'digits'): boolean {
    if (number === 'digits') return this.room !== TENS_ROOM && this.add(scaled(word), 0n);
    if (number.kind === 'value') {
      const isTens = number.language === 'en' && number.value >= 20;
      return this.add(BigInt(number.value) * ONE, isTens ? TENS_ROOM : 0n);
    }
    if (number.kind === 'half') return this.room === null && this.add((BigInt(number.quarters) * ONE) / 4n, 0n);
    if (number.kind === 'part') {
      if (this.room === null || this.pending !== 0n) return false;
      this.group += (BigInt(number.quarters) * ONE) / 4n;
      this.room = 0n;
      return true;
    }
    if (number.kind === 'quarter') {
      if (this.room !== null || this.pending !== 0n) return false;
      this.pending = (BigInt(number.quarters) * ONE) / 4n;
      return true;
    }
    return this.multiply(number.kind === 'hundred' ? null : BigInt(number.value));
  }

  private add(value: bigint, room: bigint): boolean {
    const isTooMuch = (most: bigint | null) => most !== null && value >= most;
    if (isTooMuch(this.room) || isTooMuch(this.limit)) return false;
    this.group += value + this.pending;
    this.pending = 0n;
    this.room = room;
    return true;
  }

  /** Null is "hundred", which multiplies only the group: "thousand" may follow. */
  private multiply(scale: bigint | null): boolean {
    const group = (this.room === null ? ONE : this.group) + this.pending;
    const value = group * (scale ?? 100n);
    if (scale === null ? group >= 100n * ONE : this.limit !== null && value >= this.limit) return false;
    this.pending = 0n;
    this.group = scale === null ? value : 0n;
    this.room = scale === null ? 100n * ONE : null;
    if (scale !== null) {
      this.total += value;
      this.limit = scale * ONE;
    }
    return true;
  }
}

const PLACES = 12;
const ONE = 10n ** BigInt(PLACES);
const LAKH = 100_000n * ONE;
/** What may follow "twenty": less than ten. */
const TENS_ROOM = 10n * ONE;

function scaled(digits: string): bigint {
  const [whole = '', fraction = ''] = digits.split('.');
  return BigInt(whole + fraction.slice(0, PLACES).padEnd(PLACES, '0'));
}
