import { businessDay } from '../../packages/shared/business-day.ts';
import { fmt } from '../core/fmt.ts';

/** Today for the business: the date in its own time zone, or in UTC where the device doesn't know the zone. */
export function fiscalToday(
  now: Date | number = Date.now(),
  timeZone: string = globalThis.__ZARLEN_ME__?.timezone || 'UTC',
): string {
  const minute = Math.floor(Number(now) / MINUTE_MS);
  if (latest.minute !== minute || latest.timeZone !== timeZone) {
    latest = { minute, timeZone, day: dayIn(timeZone, new Date(now)) };
  }
  return latest.day;
}

/** Hours and minutes in the same zone: "21:43". */
export function fiscalTime(now: Date | number, timeZone: string = globalThis.__ZARLEN_ME__?.timezone || 'UTC'): string {
  return new Intl.DateTimeFormat('en-GB', { hour: '2-digit', minute: '2-digit', timeZone }).format(now);
}

/** What the business's clock shows at a moment, as a field for day and time has it: "2027-01-04T10:00". */
export const fiscalClock = (moment: Date | number): string => `${fiscalToday(moment)}T${fiscalTime(moment)}`;

/** By how many minutes this clock is ahead of UTC then. */
export const fiscalOffset = (moment = Date.now()): number =>
  Date.parse(`${fiscalClock(moment)}Z`) / MINUTE_MS - Math.floor(moment / MINUTE_MS);

/** The moment at which the business's clock shows this. Of an hour that comes twice in autumn, one of the two. */
export function fiscalInstant(clock: string): Date {
  const wanted = Date.parse(`${clock}Z`);
  // The clock may be changed between the first guess and the moment itself.
  const guess = wanted - fiscalOffset(wanted) * MINUTE_MS;
  return new Date(wanted - fiscalOffset(guess) * MINUTE_MS);
}

/** A moment as people read it in the business's calendar and on its clock. */
export const fiscalMoment = (now: Date | number = Date.now()): string =>
  `${fmt.date(fiscalToday(now))} ${fiscalTime(now)}`;

/** Moves a day by whole days, over the ends of months and years. */
export function addCalendarDays(isoDate: string, days = 0): string {
  const [year = 0, month = 1, day = 1] = isoDate.split('-').map(Number);
  return utcDay(new Date(Date.UTC(year, month - 1, day + days)));
}

const MINUTE_MS = 60_000;
/** The counter asks for today dozens of times a press. In every zone a day begins with a minute. */
let latest = { minute: Number.NaN, timeZone: '', day: '' };

function dayIn(timeZone: string, instant: Date): string {
  try {
    return businessDay(instant, timeZone);
  } catch {
    return utcDay(instant);
  }
}

function utcDay(date: Date): string {
  return date.toISOString().slice(0, 10);
}
