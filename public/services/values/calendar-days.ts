import { businessDaySpan } from '../../../packages/shared/business-day.ts';
import { addCalendarDays } from '../fiscal-date.ts';

/** What is asked of the calendar: every booking that touches one of these days of the business. */
export interface CalendarDays {
  readonly from: string;
  readonly to: string;
  /** Of this person alone. */
  readonly staffId?: string;
}

/** So many days the page shows when it opens. */
export const WEEK_DAYS = 7;

export const weekFrom = (from: string): CalendarDays => ({ from, to: addCalendarDays(from, WEEK_DAYS - 1) });

/** When the first of these days begins for the business, and when the last one is over, wherever it is. */
export function spanOf({ from, to }: CalendarDays): readonly [begin: string, end: string] {
  const zone = globalThis.__ZARLEN_ME__?.timezone || 'UTC';
  const after = businessDaySpan(to, zone).end.getTime() + 1;
  return [businessDaySpan(from, zone).start.toISOString(), new Date(after).toISOString()];
}

/** The offline copy is found by the very path that the page asks for. */
export function calendarPath(days: CalendarDays): string {
  const [begin, end] = spanOf(days).map((moment) => encodeURIComponent(moment.replace('.000Z', 'Z')));
  return `/calendar?from=${begin}&to=${end}${days.staffId ? `&staff_id=${days.staffId}` : ''}`;
}
