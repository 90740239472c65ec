import { isInRupees, ownWords } from './currency-words.ts';
import { MONTH } from './days.ts';
import { BEFORE, BEHIND, JOINS, SILENT, VERBS } from './grammar-words.ts';
import { isKnownParty, UNIT_WORDS } from './words.ts';
import { HOUR } from './worked-time.ts';

/**
 * Whether the amount that was read counts things instead: "2 months rent", "10 litre diesel", "3 bijli ke bill" and "shop 12" don't
 * say what was paid. With a word for the currency beside it, a number is always money. Takes a folded sentence.
 */
export function countsThings(text: string, amount: string, currency: string): boolean {
  const words = text.split(/,?\s+/);
  const at = words.findIndex((word) => word.replaceAll(',', '') === amount);
  const [before = '', next = ''] = [words[at - 1], words[at + 1]];
  const money = new RegExp(String.raw`^(?:${ownWords(currency)}|rs|rupay)\.?$`);
  if (at < 0 || money.test(before) || money.test(next)) return false;
  const value = Number(amount);
  if (YEAR.test(amount) && YEARLY.test(before)) return true;
  if (MEASURE.test(next) || /^(?:no|number|#)\.?$/.test(before)) return true;
  const end = words.findIndex((word, place) => place > at && isLittle(word));
  const named = words.slice(at + 1, end < 0 ? undefined : end);
  const last = named.at(-1) ?? '';
  if (named.length > 1 && ORDERED.test(last)) return true;
  if (value >= MANY) return false;
  if (PLACE.test(before) || [before, next, last].some((word) => COUNTABLE.test(word))) return true;
  if (value >= FEW || named.length === 0 || isKnownParty(next)) return false;
  // Nothing costs a few rupees. In other money "12 parking" is a price, and "12 tickets" isn't.
  return value === 1 || !currency || isInRupees(currency) || (/[^is]s$/.test(last) && !IN_PLURAL.test(last));
}

/** Less than this is hardly a sum of rupees. */
export const FEW = 20;
/** More than this is money, even before "workers" or "months". */
const MANY = 100;
/** "Rent for march 2026". A round number is a sum. */
const YEAR = /^20[23][1-9]$/;
const YEARLY = new RegExp(`^(?:${MONTH}|for|of|in|year|saal|rent|kiraya|tax|insurance|zakat)$`);
const MEASURE = new RegExp(`^(?:${UNIT_WORDS}|pairs?|gallons?|units?|kms?|percent|days|cups|plates|bricks)$`);
const TIMES =
  'days?|weeks?|months?|years?|din|dino|dinon|haft[aey]+|hafton|mahin[aey]+|mahinon|saal|دن|دنوں|ہفتے|ہفتوں|مہینے|مہینوں|سال|ماہ';
const COUNTABLE = new RegExp(
  `^(?:${HOUR}|${TIMES}|workers|labou?rers|guards|drivers|people|persons?|men|boys|log|logon|band[aey]+|bandon|mazdooron|مزدوروں|لوگوں|cylinders?|سلنڈر|trips?|times|cheques|cups?|plates?|پلیٹ|tickets?|tyres?|bulbs?|bricks)$`,
);
/** "50 samose mangwaye" */
const ORDERED = /^(?:mang|chh?ap)[vw]a+y[aei]$/;
/** A number behind one of these is its name. */
const PLACE = /^(?:shop|dukaa?n|دکان|room|kamr[aey]+|کمرہ|flat|plot|house|floor|unit|qist|قسط|install?ment)$/;
/** English says these in the plural without counting them. */
const IN_PLURAL =
  /^(?:wages|salaries|groceries|snacks|fees|charges|expenses|utilities|repairs|supplies|refreshments|sweets|medicines|rates)$/;

/**
 * "Paid 40000 for 2 months rent" and "rent for march 2026 40000" say for which time, too. Without another number, the text stays:
 * then the sum is missing. Neither is anything left out of "2 months at 20000 each".
 */
export function withoutSpan(text: string): string {
  const rest = text.replace(SPAN, ' ').replace(/\s+/g, ' ').trim();
  return /\d/.test(rest) && !RATE.test(rest) ? rest : text;
}
const RATE =
  /(?:^|\s)(?:at|@|each|per|fi|har|monthly|daily|weekly|months?|mah[ai]n[ae]|din|day|wal[aei]y?|hisaa?b)(?=$|[\s,])|@/;
const SPAN = new RegExp(
  `(?<=^|\\s)(?:(?:for|of) )?(?:\\d{1,2} (?:${TIMES})|${MONTH.replace('(', '(?:')} 20[23]\\d)(?: (?:ka|ki|ke|of|کا|کی|کے))?(?=$|[\\s,])(?! (?:ago|back|later|pehle|baad|پہلے|بعد))`,
  'g',
);

const LITTLE: readonly { has(word: string): boolean }[] = [
  ...[BEFORE, BEHIND, VERBS, JOINS, SILENT],
  new Set('cash naqd naqad naqdi bank online card easypaisa jazzcash'.split(' ')),
];
const isLittle = (word: string): boolean => LITTLE.some((words) => words.has(word));
