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
  /** The first quarter of an hour that isn't before the day, or is after it. */
  const firstThat = (isReached: (other: string) => boolean): number => {
    // The first clocks are 14 hours ahead of UTC, the last ones 12 behind.
    let [before, from] = [-4 * 14 - 1, 4 * (24 + 12)];
    while (from - before > 1) {
      const middle = (before + from) >> 1;
      if (isReached(businessDay(new Date(Date.parse(day) + middle * QUARTER_MS), timezone))) from = middle;
      else before = middle;
    }
    return Date.parse(day) + from * QUARTER_MS;
  };
  return {
    start: new Date(firstThat((other) => other >= day)),
    end: new Date(firstThat((other) => other > day) - 1),
  };
}

/** A moment as the clocks of a business show it, with their offset from UTC: 2026-12-29T16:00:00+05:00. */
export function businessTime(moment: Date, timezone: string): string {
  const ahead = minutesAhead(moment, timezone);
  const offset = new Date(Math.abs(ahead) * MINUTE_MS).toISOString().slice(11, 16);
  const local = new Date(moment.getTime() + ahead * MINUTE_MS).toISOString().slice(0, 19);
  return `${local}${ahead < 0 ? '-' : '+'}${offset}`;
}

/** Adds the offset from UTC to what the clocks of a business show: 2026-12-29T16:00 becomes 2026-12-29T16:00:00+05:00. */
export function atBusinessTime(shown: string, timezone: string): string {
  const asUtc = Date.parse(`${shown}Z`);
  const before = (moment: number) => asUtc - minutesAhead(new Date(moment), timezone) * MINUTE_MS;
  // On the day on which the clocks change the first guess may lie on the other side.
  return businessTime(new Date(before(before(asUtc))), timezone);
}

const MINUTE_MS = 60_000;

/** By how many minutes the clocks of a business are ahead of UTC then. */
export function minutesAhead(moment: Date, timezone: string): number {
  const clock = new Intl.DateTimeFormat('en', {
    timeZone: timezone,
    hourCycle: 'h23',
    hour: '2-digit',
    minute: '2-digit',
  });
  const parts = new Map(clock.formatToParts(moment).map(({ type, value }) => [type, value]));
  const shown = Date.parse(`${businessDay(moment, timezone)}T${parts.get('hour')}:${parts.get('minute')}Z`);
  return shown / MINUTE_MS - Math.floor(moment.getTime() / MINUTE_MS);
}
