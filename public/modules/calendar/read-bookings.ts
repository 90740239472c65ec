/*
 * Reads the bookings for a range of days, and without a connection falls back on weeks that were
 * read before. The answer says through which day it holds, so that the caller doesn't show later
 * days as empty.
 */
import type { Place } from '../../components/page.ts';
import { addCalendarDays, fiscalToday } from '../../services/fiscal-date.ts';
import { type CalendarDays, calendarPath, spanOf, WEEK_DAYS, weekFrom } from '../../services/values/calendar-days.ts';
import { codeOf } from '../../shared/reason-of.ts';
import { type Booking, readCalendar } from './booking-row.ts';

/**
 * The bookings of these days. Without a connection a week that was read on an earlier day still tells of its own days: then
 * `to` is the last one that it knows.
 */
export async function readBookings(
  place: Pick<Place, 'get'>,
  asked: CalendarDays,
): Promise<{ readonly rows: readonly Booking[]; readonly to: string }> {
  try {
    return { rows: readCalendar(await place.get(calendarPath(asked))), to: asked.to };
  } catch (error) {
    // Only a missing offline copy leads to the older weeks. Any other failure, and a search that
    // finds nothing, passes on the first error.
    const known = codeOf(error) === 'OFFLINE_COPY_MISSING' && (await readKept(place, asked));
    if (known) return known;
    throw error;
  }
}

async function readKept(place: Pick<Place, 'get'>, { from, to, staffId }: CalendarDays) {
  const today = fiscalToday();
  // The weeks the page would have asked for today, yesterday and so on, newest first. The order
  // matters to the search below.
  const weeks = Array.from({ length: WEEK_DAYS }, (_, ago) => weekFrom(addCalendarDays(today, -ago)));
  // A week has to contain the first day asked for, or the list would begin with days nobody knows
  // about.
  const withStart = weeks.filter((week) => week.from <= from && from <= week.to);
  // A week that isn't there becomes undefined and doesn't spoil the others.
  const answers = await Promise.all(withStart.map((week) => place.get(calendarPath(week)).catch(() => undefined)));
  // The first hit is the most recent week. With no hit the index is -1, which finds no week below.
  const latest = answers.findIndex((answer) => answer !== undefined);
  const week = withStart[latest];
  if (!week) return undefined;

  // The earlier of the two ends. Asked through 16 June with a week that ends on 14 June, the
  // answer holds through the 14th.
  const last = to < week.to ? to : week.to;
  const [begin, end] = spanOf({ from, to: last });
  // A booking counts if it overlaps the days at all, so one that began the evening before is
  // included. The weeks were asked for without a person, so the staff filter is applied here.
  const isAsked = ({ starts_at, ends_at, staff_id }: Booking) =>
    starts_at < end && ends_at > begin && (!staffId || staff_id === staffId);
  return { rows: readCalendar(answers[latest]).filter(isAsked), to: last };
}
