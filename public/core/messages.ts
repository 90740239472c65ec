import type { MessageValues } from '../shared/fill-message.ts';
import type { Translated } from '../shared/languages.ts';

const DATE_LOCALES: Readonly<Record<Translated, string>> = {
  ur: 'ur-PK',
  sd: 'sd-Arab-PK',
  pa: 'pa-Arab-PK',
  ps: 'ps-AF',
  ar: 'ar',
};

const LOCALES: Readonly<Record<string, string | undefined>> = DATE_LOCALES;

/**
 * Chromium knows no Pashto, writes Sindhi months as "M03" and puts the year first in Punjabi. Their months have the same names
 * in Urdu, and the same order.
 */
const FALLBACK = 'ur-PK';
const STRANGE_DAY = /M\d\d|^\d{4}/;

/** Stands before a day, whose first figure would otherwise go with Latin text on its other side: "PKR 500.00 · 1" and the month. */
const RIGHT_TO_LEFT = '\u200f';

/**
 * Values in Latin letters or digits whose parts change places among Arabic letters: 0300-1234567 would read 1234567-0300,
 * 27 Dec 2026 would read Dec 2026 27, and Soap (large) would read (Soap (large.
 */
const IN_PARTS = /^(?:(?=.*[-+% ])[-+% \d.,:/()]|(?=.*[a-z].*[).!?%+]$))[^\p{Script=Arabic}]*$/iu;

/** At the end of a line, the currency would stand on the far side of its amount. */
const BEFORE_AMOUNT = /\b([A-Z]{3}) (?=\d)/g;

/** Values as the language writes them in a sentence: days in its words, and what has several parts in its order and on one line. */
export function valuesIn(code: string, values: MessageValues | undefined): MessageValues | undefined {
  if (!values) return values;
  const written = Object.entries(values).map(([name, given]) => {
    const value = dayIn(code, given);
    if (code === 'en' || typeof value !== 'string') return [name, value];
    const whole = value.replace(BEFORE_AMOUNT, '$1\u00a0');
    return [name, IN_PARTS.test(value) ? `\u2066${whole}\u2069` : whole];
  });
  return Object.fromEntries(written);
}

/** A calendar day as the language writes it, in English like every other date of the device. What is no day stays as it is. */
export function dayIn<Value>(code: string, day: Value): Value | string {
  if (typeof day !== 'string' || !DAY_TEXT.test(day)) return day;
  const noon = new Date(`${day}T12:00:00Z`);
  // A day that its month doesn't have would become one of the next month.
  if (Number.isNaN(noon.getTime()) || !noon.toISOString().startsWith(day)) return day;
  const locale = LOCALES[code];
  if (!locale) return englishDay(day);
  try {
    const written = write(noon, [locale, FALLBACK], DAY);
    return RIGHT_TO_LEFT + (STRANGE_DAY.test(written) ? write(noon, [FALLBACK], DAY) : written);
  } catch {
    return day;
  }
}

/** The month by its name: nobody has to know whether 01/05 is in January or in May. */
function englishDay(day: string): string {
  const [year, month, date] = day.split('-').map(Number);
  return `${date} ${MONTHS[(month ?? 1) - 1]} ${year}`;
}

/**
 * A message for other apps. They set each line from the side of its first letter: a business with a Latin name would turn the
 * Arabic letters behind it, and amounts would change places.
 */
export function fromItsSide(message: string): string {
  // Names and codes begin with capitals: what doesn't is an English sentence.
  const [arabic = 0, english = 0] = [/\p{Script=Arabic}+/gu, /(?<!\p{L})[a-z]+/gu].map(
    (word) => message.match(word)?.length ?? 0,
  );
  if (arabic <= english) return message;
  return message.replace(/^(?=[^\p{L}\u200f\n]*\p{Script=Latin}.*\p{Script=Arabic})/gmu, RIGHT_TO_LEFT);
}

/** "2026-03" as the language writes it in full: "March 2026". */
export function monthIn(code: string, month: string): string {
  const locale = LOCALES[code] ?? 'en-GB';
  try {
    const middle = new Date(`${month}-15T12:00:00Z`);
    const written = write(middle, [locale, FALLBACK], MONTH);
    return STRANGE_DAY.test(written) ? write(middle, [FALLBACK], MONTH) : written;
  } catch {
    return month;
  }
}

const MONTHS = ['Jan', 'Feb', 'Mar', 'Apr', 'May', 'Jun', 'Jul', 'Aug', 'Sep', 'Oct', 'Nov', 'Dec'];
const DAY_TEXT = /^\d{4}-\d{2}-\d{2}$/;
const DAY = { day: 'numeric', month: 'short', year: 'numeric' } as const;
const MONTH = { month: 'long', year: 'numeric' } as const;

/** Making one takes a phone longer than a frame. */
const formatters = new Map<string, Intl.DateTimeFormat>();

function write(day: Date, locales: string[], parts: typeof DAY | typeof MONTH): string {
  const key = [...locales, parts.month].join();
  const formatter =
    formatters.get(key) ??
    new Intl.DateTimeFormat(locales, { ...parts, timeZone: 'UTC', calendar: 'gregory', numberingSystem: 'latn' });
  formatters.set(key, formatter);
  return formatter.format(day);
}
