import { isCalendarDay } from '../../shared/calendar-day.ts';
import { isSignedDigits } from '../../shared/exact-text.ts';

export const DAY_IN_MS = 86_400_000;

/** Minor units from text of digits, with or without a minus. */
export function minorOfDigits(value: unknown): bigint {
  if (isSignedDigits(value)) return BigInt(value);
  throw new Error('Invalid ageing minor units');
}

/** Thousands of entries share a few hundred days, and reading one takes its time. */
const knownDays = new Map<unknown, number>();

/** Days since 1970: the difference of two is the number of days between them. */
export function dayNumber(date: unknown): number {
  const known = knownDays.get(date);
  if (known !== undefined) return known;
  if (!isCalendarDay(date)) throw new Error('Invalid ageing date');
  const day = Date.parse(date) / DAY_IN_MS;
  knownDays.set(date, day);
  return day;
}

export function compareText(one: string, other: string): number {
  if (one === other) return 0;
  return one < other ? -1 : 1;
}
