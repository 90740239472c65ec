import { isCalendarDay } from '../../../../packages/shared/calendar-day.ts';

/** How a file writes 1 August: "1/8" or "8/1". */
export type DayOrder = 'day-first' | 'month-first';

/** Reads the dates of one column. Spreadsheets rewrite them as the computer's country does. */
export interface DayReader {
  /** YYYY-MM-DD; null when the text is no day, or when it could be two. */
  read(text: string): string | null;
  /** The first date that could be two days, when no other one of the column tells which is meant. */
  readonly unclear: string | undefined;
}

const MONTHS = ['jan', 'feb', 'mar', 'apr', 'may', 'jun', 'jul', 'aug', 'sep', 'oct', 'nov', 'dec'];
const YEAR_FIRST = /^(\d{4})(?:[-/.](\d{1,2})[-/.](\d{1,2})|(\d\d)(\d\d))$/;
const YEAR_LAST = /^(\d{1,2})[-/.](\d{1,2})[-/.](\d{4}|\d{2})$/;
/** "1-Aug-26", "1 August 2026". */
const MONTH_IN_WORDS = /^(\d{1,2})[\s-]+([a-z]{3})[a-z]*[\s,-]+(\d{4}|\d{2})$/i;

/** `chosen` is what the person said where the column itself doesn't tell. */
export function dayReader(texts: readonly string[], chosen?: DayOrder): DayReader {
  const pairs = texts.flatMap((text) => {
    const [, one, two] = YEAR_LAST.exec(text) ?? [];
    return one === undefined || Number(one) === Number(two) ? [] : [{ text, one: Number(one), two: Number(two) }];
  });
  const isDayFirst = pairs.some(({ one }) => one > 12);
  const isMonthFirst = pairs.some(({ two }) => two > 12);
  // A column that writes them both ways has no order, whatever the person says.
  const order =
    isDayFirst && isMonthFirst ? undefined : isDayFirst ? 'day-first' : isMonthFirst ? 'month-first' : chosen;

  return {
    unclear: isDayFirst || isMonthFirst || chosen ? undefined : pairs[0]?.text,
    read(text) {
      const [, year, month, day, closeMonth, closeDay] = YEAR_FIRST.exec(text) ?? [];
      if (year) return calendarDay(year, month ?? closeMonth, day ?? closeDay);
      const [, dayOfMonth, name = '', yearOfName] = MONTH_IN_WORDS.exec(text) ?? [];
      if (name) return calendarDay(yearOfName, MONTHS.indexOf(name.toLowerCase()) + 1, dayOfMonth);
      const [, one, two, last] = YEAR_LAST.exec(text) ?? [];
      if (Number(one) === Number(two)) return calendarDay(last, one, two);
      if (!order) return null;
      return order === 'day-first' ? calendarDay(last, two, one) : calendarDay(last, one, two);
    },
  };
}

/** Spreadsheets write only the end of a year, and mean the last century by 30 and above. */
const centuryOf = (year: string) => (Number(year) < 30 ? '20' : '19');

function calendarDay(year = '', month: string | number = '', day = ''): string | null {
  const text = [year.padStart(4, centuryOf(year)), ...[month, day].map((part) => String(part).padStart(2, '0'))].join(
    '-',
  );
  return isCalendarDay(text) ? text : null;
}
