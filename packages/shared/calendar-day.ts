const DAY = /^\d{4}-\d{2}-\d{2}$/;

/** True for "YYYY-MM-DD" text that names a real day: not for 30 February. */
export function isCalendarDay(value: unknown): value is string {
  if (typeof value !== 'string' || !DAY.test(value)) return false;
  const date = new Date(`${value}T00:00:00Z`);
  return !Number.isNaN(date.getTime()) && date.toISOString().startsWith(value);
}
