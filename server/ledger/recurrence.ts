import { calendarShift, monthDays } from '../../packages/shared/calendar-day.ts';
import { shift } from './accounts/periods.ts';

/** How far one time lies from the next. */
export interface Rhythm {
  readonly days?: number;
  readonly months?: number;
}

/** The day of the month that a rhythm keeps to, also after shorter months: the 31st, or 29 February. */
export const keptDay = (first: string): number => Number(first.slice(8));

/** The time after this one. In a month that is too short for the kept day, it is the last one. */
export function nextDay(day: string, { days = 0, months = 0 }: Rhythm, kept: number): string {
  if (months === 0) return calendarShift(day, days);
  const month = shift(`${day.slice(0, 7)}-01`, { months }).slice(0, 7);
  const end = monthDays(month)?.end ?? '';
  const wanted = `${month}-${String(kept).padStart(2, '0')}`;
  return wanted < end ? wanted : end;
}
