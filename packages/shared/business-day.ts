const formats = new Map<string, Intl.DateTimeFormat>();

/** The date, YYYY-MM-DD, that a business in this time zone writes on its documents at this moment. */
export function businessDay(moment: Date, timezone: string): string {
  let format = formats.get(timezone);
  if (!format) {
    format = new Intl.DateTimeFormat('en', { timeZone: timezone, year: 'numeric', month: '2-digit', day: '2-digit' });
    formats.set(timezone, format);
  }
  const parts = new Map(format.formatToParts(moment).map(({ type, value }) => [type, value]));
  return `${parts.get('year')}-${parts.get('month')}-${parts.get('day')}`;
}

const QUARTER_MS = 15 * 60_000;

/** The first and the last moment of a business's day. Its clocks may change on it, by whole quarters of an hour. */
export function businessDaySpan(day: string, timezone: string): { readonly start: Date; readonly end: Date } {
  const midnight = Date.parse(day);
  // The first clocks are 14 hours ahead of UTC, the last ones 12 behind.
  const quarters = Array.from({ length: 4 * (14 + 24 + 12) }, (_, at) => midnight + (at - 4 * 14) * QUARTER_MS);
  const own = quarters.filter((moment) => businessDay(new Date(moment), timezone) === day);
  return { start: new Date(own[0] ?? midnight), end: new Date((own.at(-1) ?? midnight) + QUARTER_MS - 1) };
}
