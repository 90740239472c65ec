import { calendarShift, isCalendarDay } from '../../../packages/shared/calendar-day.ts';
import { NUMBER_WORDS } from './number-words.ts';
import { alone } from './words.ts';

/** The days that a sentence names, and the sentence without them. The day comes before the month, as in Pakistan. */
export interface NamedDays {
  text: string;
  /** YYYY-MM-DD, in the order in which they were named. An impossible one is null. */
  days: readonly (string | null)[];
}

const MONTHS = 'jan feb mar apr may jun jul aug sep oct nov dec'.split(' ');
export const MONTH =
  '(jan(?:uary)?|feb(?:ruary)?|mar(?:ch)?|apr(?:il)?|may|june?|july?|aug(?:ust)?|sept?(?:ember)?|oct(?:ober)?|nov(?:ember)?|dec(?:ember)?)';
export const ORDINAL = String.raw`(\d{1,2})(?:st|nd|rd|th)?`;
export const YEAR = String.raw`(?:,? (\d{4})\b(?![.,]\d))?`;
/** The months in Urdu, from January. */
export const URDU_MONTHS = 'جنوری فروری مارچ اپریل مئی جون جولائی اگست ستمبر اکتوبر نومبر دسمبر'.split(' ');
export const WEEKDAYS = 'sunday monday tuesday wednesday thursday friday saturday'.split(' ');

/** The days of the week in Urdu, from Sunday. The word for Saturday also means the week. */
export const URDU_WEEKDAYS = [
  'itwaa?r|اتوار',
  'peer|pir|somwar|پیر',
  'mangal|منگل',
  'budh|بدھ',
  'jumm?e?raa?t|جمعرات',
  'jumm?[ae]h?|جمعہ|جمعے',
];

export const monthNumbered = (name = '') => String(MONTHS.indexOf(name.slice(0, 3)) + 1);

const LED = String.raw`(?<=^|\s)(?:(?:on|dated?|for) (?:the )?)?`;
const CLOSED = String.raw`(?: (?:ko|کو))?(?=\s|$|[,.](?!\d))`;
const day = (pattern: string) => new RegExp(LED + pattern + CLOSED, 'g');

/** "Pichle jumme ko" */
export const LAST = '(?:pichh?l[aei]y?|guz[ai]?shta|گزشتہ|پچھلے|پچھلی)';

/** In "Friday Traders" the day is part of a name. */
const NO_FIRM =
  '(?! (?:traders?|trading|stores?|mart|super ?market|market|shop|foods?|brothers|bros|sons|enterprises?|compan(?:y|ies)|co|bakery|bazaa?r|cafe|hotel|restaurant|garments|fabrics|pharmacy|mills?|industries)(?=$|[ ,.]))';

const RELATIVE: readonly (readonly [days: number, words: RegExp])[] = [
  [-2, day('(?:day before yesterday|parson|parso|پرسوں)')],
  [
    -1,
    day(
      "(?:yesterday(?:'s)?|last (?:night|evening)|kal|کل|گزشتہ روز)(?: (?:raat|subah|shaa?m|dopahar|morning|evening|night))?",
    ),
  ],
  [
    0,
    day(
      "(?:today(?:'s)?|aaj|aj|abhi(?: abhi)?|آج|ابھی)(?: (?:subah|shaa?m|dopahar))?|(?:this|in the) (?:morning|afternoon|evening)",
    ),
  ],
  [0, new RegExp(`^subah(?! (?:ne|se|k[aie])(?=\\s))${NO_FIRM}(?: ko)?(?=\\s)`, 'g')],
];

const ORDINALS =
  `first second third fourth fifth sixth seventh eighth ninth tenth eleventh twelfth thirteenth fourteenth fifteenth
sixteenth seventeenth eighteenth nineteenth twentieth`.split(/\s/);
const FIRST = /^(?:pehli|pahli|yak[au]m|پہلی|یکم)$/;
const SAID = String.raw`(?<=^|\s)(?:(?<tens>twenty|thirty)[ -])?(?<word>[^\s\d]+)(?=$|[\s,.])`;
/** In "on the first floor" the number isn't that of a day. */
const NO_PLACE = '(?! (?:floor|time|attempt|visit|hand|try|step|phase|day))';
const IN_WORDS: readonly (readonly [isOrdinal: boolean, words: RegExp])[] = [
  [false, `${SAID}(?= (?:of )?(?:${MONTH}|${URDU_MONTHS.join('|')})(?=$|[\\s,.]))`],
  [false, `${SAID}(?= (?:tar(?:ee|i)kh|تاریخ)(?=$|\\s))`],
  [true, `(?<=(?:^|\\s)${MONTH} )${SAID}`],
  [true, `(?<=(?:^|\\s)(?:on|dated) (?:the )?)${SAID}${NO_PLACE}`],
  [true, `(?<=^)${SAID}(?= (?:ko|کو)(?=$|\\s))`],
].map(([isOrdinal, words]) => [isOrdinal as boolean, new RegExp(words as string, 'g')]);
const URDU_MONTH = new RegExp(String.raw`(?<=(?:^|\s)\d{1,2} )(?:${URDU_MONTHS.join('|')})(?=$|[\s,.])`, 'g');

/** Writes "the fifth of december", "das december" and "یکم دسمبر" with digits, as the patterns below know them. */
const withDates = (sentence: string): string =>
  IN_WORDS.reduce(
    (text, [isOrdinal, words]) =>
      text.replace(words, (said, ...rest) => {
        const { tens, word = '' } = rest.at(-1) as { tens?: string; word?: string };
        const date = dateCalled(word, isOrdinal) + (tens ? dateCalled(tens, false) : 0);
        return date > 0 && date <= 31 ? `${date}${isOrdinal ? 'th' : ''}` : said;
      }),
    sentence,
  ).replace(URDU_MONTH, (name) => MONTHS[URDU_MONTHS.indexOf(name)] ?? name);

/** NaN for another word. */
function dateCalled(word: string, isOrdinal: boolean): number {
  if (FIRST.test(word)) return 1;
  if (word === 'thirtieth') return 30;
  return ORDINALS.indexOf(word) + 1 || (isOrdinal ? Number.NaN : (countOf(word) ?? Number.NaN));
}

/** Takes a plain sentence. `today` is the day from which "today" and "yesterday" are counted. */
export function namedDays(said: string, today: string): NamedDays {
  const sentence = withDates(said);
  const found: { at: number; day: string | null }[] = [];
  let text = sentence;
  const take = (pattern: RegExp, read: (...groups: string[]) => string | null) => {
    text = text.replace(pattern, (match, ...rest) => {
      const groups = rest.slice(
        0,
        rest.findIndex((value) => typeof value === 'number'),
      ) as string[];
      found.push({ at: sentence.indexOf(match.trim()), day: read(...groups) });
      return ' ';
    });
  };
  const calendar = (date: string, month: string, year?: string): string | null => {
    const written = (value: string) => `${value}-${month.padStart(2, '0')}-${date.padStart(2, '0')}`;
    if (year) return real(written(year.length === 2 ? `20${year}` : year));
    const own = written(today.slice(0, 4));
    // In January, "20 december" means that of the year before.
    const isPast = own <= calendarShift(today, 180);
    return real(isPast ? own : written(String(Number(today.slice(0, 4)) - 1)));
  };

  take(day(String.raw`(\d{4}-\d{2}-\d{2})`), (written = '') => real(written));
  take(day(String.raw`(\d{1,2})[/.-](\d{1,2})[/.-](\d{4}|\d{2})`), (date = '', month = '', year) =>
    calendar(date, month, year),
  );
  // Only behind "on" or "dated": "1/2 kg" is a quantity.
  take(new RegExp(String.raw`(?<=^|\s)(?:on|dated?) (\d{1,2})[/-](\d{1,2})${CLOSED}`, 'g'), (date = '', month = '') =>
    calendar(date, month),
  );
  take(day(`${ORDINAL}(?: of)? ${MONTH}${YEAR}`), (date = '', month, year) =>
    calendar(date, monthNumbered(month), year),
  );
  take(day(`${MONTH} ${ORDINAL}${YEAR}`), (month, date = '', year) => calendar(date, monthNumbered(month), year));
  take(/(?<=^|\s)(?:a )?(\S+) (?:days? ago|din peh?le|دن پہلے)(?=\s|$|[,.])/g, (said = '') => {
    const days = countOf(said);
    return days === null ? null : calendarShift(today, -days);
  });
  take(/(?<=^|\s)(\d{1,2}) (?:tar(?:ee|i)kh|تاریخ) (?:ko|کو)(?=\s|$|[,.])/g, (date = '') => lastDated(date, today));
  take(
    /(?<=^|\s)(?:(?:on|dated?) (?:the )?(\d{1,2})(?:st|nd|rd|th)(?: of (?:this|the) month)?|(\d{1,2})(?:st|nd|rd|th) (?:ko|کو)|(?:pehli|pahli|پہلی) (?:tar(?:ee|i)kh|تاریخ) (?:ko|کو))(?=\s|$|[,.])/g,
    (english, mixed) => lastDated(english ?? mixed ?? '1', today),
  );
  for (const [days, pattern] of RELATIVE) take(pattern, () => calendarShift(today, days));
  const lastOf = (weekday: number) => {
    const back = (new Date(`${today}T12:00:00Z`).getUTCDay() - weekday + 7) % 7;
    return calendarShift(today, -(back || 7));
  };
  take(day(`(?:last )?(${WEEKDAYS.join('|')})${NO_FIRM}`), (name = '') => lastOf(WEEKDAYS.indexOf(name)));
  for (const [weekday, names] of URDU_WEEKDAYS.entries()) {
    take(new RegExp(String.raw`(?<=^|\s)(?:${LAST} )?(?:${names}) (?:ko|کو)(?=\s|$|[,.])`, 'g'), () => lastOf(weekday));
  }
  found.sort((one, other) => one.at - other.at);
  return { text: text.replace(/\s+/g, ' ').trim(), days: found.map(({ day }) => day) };
}

/** Whether a day may be that of the next year, because the sentence gives no year: "5 january", said in december. */
export const lacksYear = (sentence: string, day: string, today: string): boolean =>
  day < calendarShift(today, -275) && !new RegExp(String.raw`(?:20|[/.-])${day.slice(2, 4)}(?!\d)`).test(sentence);

/** The number in "do din pehle"; null for words such as "a few". */
function countOf(said: string): number | null {
  if (/^\d{1,2}$/.test(said)) return Number(said);
  const number = NUMBER_WORDS.get(said);
  return number?.kind === 'value' ? number.value : null;
}

/** "5 tareekh ko": the 5th of this month or, if that is still to come, of the last one. */
function lastDated(date: string, today: string): string | null {
  const own = `${today.slice(0, 7)}-${date.padStart(2, '0')}`;
  if (own <= today) return real(own);
  return real(`${calendarShift(`${today.slice(0, 7)}-01`, -1).slice(0, 7)}-${date.padStart(2, '0')}`);
}

/** "In november": the last one that has begun, as YYYY-MM. */
export function namedMonth(sentence: string, today: string): { text: string; month: string | null } {
  const [found, name = '', year] =
    new RegExp(String.raw`(?<=^|\s)(?:(?:in|for|of) )?${MONTH}(?: (\d{4}))?(?: (?:ka|ki|ke|mein))?(?=\s|$)`).exec(
      sentence,
    ) ?? [];
  if (found === undefined) return { text: sentence, month: null };
  const written = String(MONTHS.indexOf(name.slice(0, 3)) + 1).padStart(2, '0');
  const own = Number(today.slice(0, 4));
  const month = `${year ?? (written > today.slice(5, 7) ? own - 1 : own)}-${written}`;
  return { text: sentence.replace(found, ' ').replace(/\s+/g, ' ').trim(), month };
}

const MONTHS_AWAY: readonly (readonly [months: number, words: RegExp])[] = [
  [
    -1,
    day(
      `(?:in |of )?(?:(?:the )?last month(?:'s)?|pichh?l[aei]y? (?:mahin|mah)[aei]*|پچھلے مہینے)(?: (?:ka|ki|ke|mein))?`,
    ),
  ],
  [0, day(`(?:in |of )?(?:(?:the )?this month(?:'s)?|is (?:mahin|mah)[aei]*|اس مہینے)(?: (?:ka|ki|ke|mein))?`)],
  [
    1,
    day(`(?:in |of )?(?:(?:the )?next month(?:'s)?|agl[aei]y? (?:mahin|mah)[aei]*|اگلے مہینے)(?: (?:ka|ki|ke|mein))?`),
  ],
];

/** Finds the month that a sentence names, also as "last month" or "agle mahine", and takes it out of the text. */
export function saidMonth(sentence: string, today: string): { text: string; month: string | null } {
  const [months, words] = MONTHS_AWAY.find(([, words]) => sentence.search(words) >= 0) ?? [];
  if (months === undefined || !words) {
    return namedMonth(
      URDU_MONTHS.reduce((said, name, at) => said.replace(alone(name), MONTHS[at] ?? ''), sentence),
      today,
    );
  }
  const text = sentence.replace(words, ' ').replace(/\s+/g, ' ').trim();
  return { text, month: monthsFrom(today, months) };
}

/** The month, as YYYY-MM, that lies so many months from that of the day. */
export function monthsFrom(day: string, months: number): string {
  const date = new Date(`${day.slice(0, 7)}-01T12:00:00Z`);
  date.setUTCMonth(date.getUTCMonth() + months);
  return date.toISOString().slice(0, 7);
}

const real = (written: string): string | null => (isCalendarDay(written) ? written : null);
