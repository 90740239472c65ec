import { calendarShift } from '../../packages/shared/calendar-day.ts';

/** The days whose tax return somebody has filed. */
export interface FiledReturn {
  readonly from: string;
  readonly to: string;
}

/**
 * The day on which the tax of something counts that is entered now. Its own, unless the return for that is filed: then the first
 * whose return is still open.
 */
export function taxDay(filed: readonly FiledReturn[], day: string): string {
  const ends = filed.filter(({ from, to }) => from <= day && day <= to).map(({ to }) => to);
  const last = ends.sort().at(-1);
  return last ? taxDay(filed, calendarShift(last, 1)) : day;
}

export const COUNTS_LATER =
  'The tax return for this day is filed. This tax counts in the next open return, from {date}.';
