import type { Place } from '../../components/page.ts';
import { addCalendarDays, fiscalToday } from '../../services/fiscal-date.ts';
import { codeOf } from '../../shared/reason-of.ts';
import { type Booking, readCalendar } from './booking-row.ts';

/** What is asked of the calendar: every booking that touches one of these days. */
export interface CalendarDays {
  readonly from: string;
  readonly to: string;
  /** Of this person alone. */
  readonly staffId?: string;
}

const DAYS = 7;

/** From the day on with which the page opens. */
export const weekFrom = (from: string): CalendarDays => ({ from, to: addCalendarDays(from, DAYS - 1) });

/**
 * The bookings of these days. Without a connection a week that was read on an earlier day still tells of its own days: then
 * `to` is the last one that it knows.
 */
export async function readBookings(
  place: Pick<Place, 'get'>,
  asked: CalendarDays,
): Promise<{ readonly rows: readonly Booking[]; readonly to: string }> {
  try {
    return { rows: readCalendar(await place.get(pathOf(asked))), to: asked.to };
  } catch (error) {
    const known = codeOf(error) === 'OFFLINE_COPY_MISSING' && (await readKept(place, asked));
    if (known) return known;
    throw error;
  }
}

async function readKept(place: Pick<Place, 'get'>, { from, to, staffId }: CalendarDays) {
  const today = fiscalToday();
  const weeks = Array.from({ length: DAYS }, (_, ago) => weekFrom(addCalendarDays(today, -ago)));
  const withStart = weeks.filter((week) => week.from <= from && from <= week.to);
  const answers = await Promise.all(withStart.map((week) => place.get(pathOf(week)).catch(() => undefined)));
  const latest = answers.findIndex((answer) => answer !== undefined);
  const week = withStart[latest];
  if (!week) return undefined;

  const last = to < week.to ? to : week.to;
  const [begin = '', end = ''] = [from, addCalendarDays(last, 1)].map((day) => `${day}T00:00:00.000Z`);
  const isAsked = ({ starts_at, ends_at, staff_id }: Booking) =>
    starts_at < end && ends_at > begin && (!staffId || staff_id === staffId);
  return { rows: readCalendar(answers[latest]).filter(isAsked), to: last };
}

function pathOf({ from, to, staffId }: CalendarDays): string {
  const [first, end] = [from, addCalendarDays(to, 1)].map((day) => encodeURIComponent(`${day}T00:00:00Z`));
  return `/calendar?from=${first}&to=${end}${staffId ? `&staff_id=${staffId}` : ''}`;
}
