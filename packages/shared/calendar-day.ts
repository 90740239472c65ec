const DAY = /^\d{4}-\d{2}-\d{2}$/;

/** True for "YYYY-MM-DD" text that names a real day: not for 30 February. */
export function isCalendarDay(value: unknown): value is string {
  if (typeof value !== 'string' || !DAY.test(value)) return false;
  const date = new Date(`${value}T00:00:00Z`);
  return !Number.isNaN(date.getTime()) && date.toISOString().startsWith(value);
}

/** The first and the last day of a month written "2024-02"; nothing for what is no month. */
export function monthDays(month: unknown): { readonly start: string; readonly end: string } | undefined {
  const start = `${month}-01`;
  if (typeof month !== 'string' || month.startsWith('0000') || !isCalendarDay(start)) return undefined;
  const last = new Date(`${start}T00:00:00Z`);
  last.setUTCMonth(last.getUTCMonth() + 1, 0);
  return { start, end: last.toISOString().slice(0, 10) };
}

/** The day that lies so many days after this one; before it for a negative number. */
export function calendarShift(day: string, days: number): string {
  const date = new Date(`${day}T12:00:00Z`);
  date.setUTCDate(date.getUTCDate() + days);
  return date.toISOString().slice(0, 10);
}

export function laterOf(one: string, other: string): string {
  if (one > other) return one;
  return other;
}
