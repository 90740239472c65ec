import { atBusinessTime } from '../../../packages/shared/business-day.ts';
import { calendarShift, isCalendarDay } from '../../../packages/shared/calendar-day.ts';
import { MONTH, monthNumbered, ORDINAL, URDU_WEEKDAYS, WEEKDAYS, YEAR } from './days.ts';
import { withCounts, workedTime } from './worked-time.ts';

/** A time that lies ahead. `namedDays` reads the days of what has happened. */
export interface ComingTime {
  /** What is left of the sentence, with a `§` where a time stood. */
  readonly text: string;
  /** YYYY-MM-DD */
  readonly day: string | null;
  /** HH:MM, from 00:00 to 23:59. */
  readonly time: string | null;
  /** How long it takes. */
  readonly minutes: string | null;
  /** The day or the time can be read in two ways: "at 8", "next friday". */
  readonly isUnclear: boolean;
}

/** Stands in the text for a day or a part of the day that was taken out. A number behind it is the hour. */
const MARK = '§';

const LED = String.raw`(?<=^|\s)(?:(?:on|for|by) )?`;
const CLOSED = String.raw`(?: (?:ko|ka|ki|ke|kay)(?: din)?)?(?=\s|$|[,.](?!\d))`;
const named = (words: string) => new RegExp(LED + words + CLOSED, 'g');

const RELATIVE: readonly (readonly [days: number, words: RegExp])[] = [
  [2, named("(?:the )?(?:day after tom+or+ow|parson?|parsoon|پرسوں)(?:'s)?")],
  [1, named("(?:tom+or+ow|tommorow|tomoro|tmrw|tmr|2mor+o?w?|kal|کل)(?:'s)?")],
  [0, named("(?:today|aaj|aj|آج)(?:'s)?")],
];

const ENGLISH_WEEKDAYS = ['sun', 'mon', 'tues?', 'wed', 'thu(?:rs?)?', 'fri', 'sat'].map(
  (short, at) => `${WEEKDAYS[at]}|${short}`,
);
const SATURDAY = 'haft[aeiy]+|sanichar|ہفت[ہے]';
const NEXT = '(?:(next|agl[aeiy]+|اگل[ےاہی])|this|is|coming|اس)';

const PARTS: readonly (readonly [part: 'am' | 'noon' | 'pm' | 'night', words: RegExp])[] = [
  ['am', named('(?:(?:in )?(?:the|this) )?(?:subh?ah?|savere|morning|صبح)')],
  ['noon', named('(?:(?:in )?(?:the|this) )?(?:d[ou]p[ae]*h[ae]*r|afternoon|دوپہر)')],
  ['pm', named('(?:(?:in )?(?:the|this) )?(?:shaa?m|evening|شام)')],
  ['night', named('(?:at )?(?:the )?(?:raa?t|night|رات)')],
];

const BEHIND = String.raw`(?: (?:par|ko|ka|ki|ke|kay))?(?=$|[\s,])`;
const CLOCK = String.raw`(?:at |@ ?)?(\d{1,2})(?:[:.](\d{2}))?`;
const HOURS: readonly RegExp[] = [
  String.raw`${CLOCK} ?(a|p)\.?m\.?`,
  `${CLOCK} ?(?:baj[aeiy]+|bj[aey]*|o'?clock|بجے|بجکر)`,
  String.raw`(?:at |@ ?)?(\d{1,2}):(\d{2})`,
  String.raw`(?<=${MARK} |at |@ ?)(\d{1,2})(?:\.(\d{2}))?`,
].map((words) => new RegExp(String.raw`(?<=^|\s|@)${words}${BEHIND}`, 'g'));

/** "In 2 hours" says when something begins, not how long it takes. */
const SHIFTED =
  /(?<=^|\s)(?:in|by|after|within) (?:about )?\d+(?:\.\d+)? [^\d\s]+|(?<=^|\s)(?:baad|later|earlier|pehle|aage|بعد|پہلے)(?=$|\s)/;

/** Takes a folded sentence. */
export function comingTime(sentence: string, today: string): ComingTime {
  const days: (string | null)[] = [];
  const times: (string | null)[] = [];
  const parts: string[] = [];
  const counted = withCounts(sentence)
    .replace(/(?<=^|\s)half past (\d{1,2})(?=$|\s)/g, '$1:30')
    .replace(/(?<=^|\s)tonight(?=$|\s)/g, 'today night')
    .replace(/(?<=^|\s)(?:this|is) (?=morning|afternoon|evening|sha+m|subah)/g, 'today ');
  const isShifted = SHIFTED.test(counted);
  const { minutes, rate, ...worked } = workedTime(counted);
  let { text } = worked;
  const take = (pattern: RegExp, read: (...groups: (string | undefined)[]) => void) => {
    text = text.replace(pattern, (_, ...rest) => {
      read(
        ...rest.slice(
          0,
          rest.findIndex((value) => typeof value === 'number'),
        ),
      );
      return ` ${MARK} `;
    });
    text = text.replace(/\s+/g, ' ');
  };

  const calendar = (date = '', month = '', year?: string) => {
    const written = (own: string) => `${own}-${month.padStart(2, '0')}-${date.padStart(2, '0')}`;
    const own = written(year ? year.padStart(4, '20') : today.slice(0, 4));
    const coming = !year && own < today ? written(String(Number(today.slice(0, 4)) + 1)) : own;
    days.push(isCalendarDay(coming) && coming >= today ? coming : null);
  };
  take(named(String.raw`(\d{4})-(\d{2})-(\d{2})`), (year, month, date) => calendar(date, month, year));
  take(named(String.raw`(\d{1,2})[/-](\d{1,2})(?:[/-](\d{4}|\d{2}))?`), calendar);
  take(named(`${ORDINAL}(?: of)? ${MONTH}${YEAR}`), (date, month, year) => calendar(date, monthNumbered(month), year));
  take(named(`${MONTH} ${ORDINAL}${YEAR}`), (month, date, year) => calendar(date, monthNumbered(month), year));
  take(named("(?:yesterday|guzishta roz|گزشتہ روز)(?:'s)?"), () => days.push(null));
  for (const [ahead, words] of RELATIVE) take(words, () => days.push(calendarShift(today, ahead)));
  for (const weekday of WEEKDAYS.keys()) {
    const read = (isNext?: string) => days.push(...weekdayAhead(weekday, Boolean(isNext), days, today));
    take(named(`(?:${NEXT} )?(?:${ENGLISH_WEEKDAYS[weekday]})(?:'s)?`), read);
    const urdu = URDU_WEEKDAYS[weekday] ?? SATURDAY;
    take(
      new RegExp(String.raw`(?<=^|\s)(?:${NEXT} )?(?:${urdu}) (?:(?:ko|ki|ka|ke(?: din)?)(?=$|\s)|(?=\d))`, 'g'),
      read,
    );
  }

  for (const [part, words] of PARTS) take(words, () => parts.push(part));
  take(/(?<=^|\s)(?:at )?(?:12 )?noon(?=$|\s)/g, () => times.push('12:00'));
  for (const hours of HOURS) {
    take(hours, (hour = '', minute = '00', half) => times.push(clock(hour, minute, half ? `${half}m` : parts[0])));
  }
  return {
    text: text.trim(),
    day: days[0] ?? null,
    time: times[0] ?? null,
    minutes,
    isUnclear:
      isShifted ||
      rate !== null ||
      parts.length > 1 ||
      [days, times].some((found) => found.length > 1 || found[0] === null),
  };
}

/** The next day of that name; null where it may also be the one a week later. Empty where the sentence gives its date, too. */
function weekdayAhead(weekday: number, isNext: boolean, known: readonly (string | null)[], today: string) {
  const of = (day: string) => new Date(`${day}T12:00:00Z`).getUTCDay();
  const [date] = known;
  if (date && of(date) === weekday) return [];
  const ahead = (weekday - of(today) + 7) % 7;
  return [isNext || ahead === 0 ? null : calendarShift(today, ahead)];
}

/** An hour without "am" or "pm" lies in the working day, from 10 to 6. Null from 7 to 9: that may be morning or evening. */
function clock(hour: string, minute: string, part: string | undefined): string | null {
  const said = Number(hour);
  if (said > 23 || Number(minute) > 59) return null;
  const at = (value: number) => `${String(value).padStart(2, '0')}:${minute}`;
  if (said > 12 || hour.startsWith('0')) return at(said);
  if (part === 'am') return at(said % 12);
  if (part === 'pm') return at((said % 12) + 12);
  if (part === 'noon') return said >= 11 ? at(said) : at(said + 12);
  if (part === 'night') return said >= 7 && said < 12 ? at(said + 12) : null;
  if (said >= 7 && said <= 9) return null;
  return at(said < 7 ? said + 12 : said);
}

/** The start with its offset from UTC; if only the day or the time is known, just that. */
export function startText({ day, time }: Pick<ComingTime, 'day' | 'time'>, timezone: string): string | null {
  return day && time ? atBusinessTime(`${day}T${time}`, timezone) : (day ?? time);
}
