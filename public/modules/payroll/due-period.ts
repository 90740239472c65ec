import { calendarShift, monthDays } from '../../../packages/shared/calendar-day.ts';
import { fiscalToday } from '../../services/fiscal-date.ts';
import { monthsFrom } from '../../shared/instructions/days.ts';
import type { RunRow } from './run-rows.ts';

type Run = Pick<RunRow, 'status' | 'period_start' | 'period_end' | 'payment_date'>;

/**
 * The days whose wages are due: those of a run that isn't posted yet, or that was taken back and has no later one; else
 * as many days after the latest run, at first this month. The runs come with the latest first.
 */
export function duePeriod(runs: readonly Run[], today = fiscalToday()): Omit<Run, 'status'> {
  const valid = runs.filter(({ status }) => status !== 'cancelled' && status !== 'reversed');
  const [latest] = valid;
  if (latest && !['posted', 'paid'].includes(latest.status)) return latest;
  const reversed = runs.find(
    ({ status, period_start }) => status === 'reversed' && !(latest && period_start <= latest.period_end),
  );
  if (reversed) return reversed;
  if (!latest) {
    const { start, end } = monthDays(today.slice(0, 'YYYY-MM'.length)) ?? { start: today, end: today };
    return { period_start: start, period_end: end, payment_date: end };
  }
  const period_start = calendarShift(latest.period_end, 1);
  const period_end = endAfter(latest, period_start);
  return { period_start, period_end, payment_date: period_end };
}

/** A month of wages may close on any day, such as the 25th; a month without that day closes on its last one. */
function endAfter(latest: Omit<Run, 'status'>, start: string): string {
  const before = calendarShift(latest.period_start, -1);
  const day = [before, latest.period_end].map((closed) => closed.slice('YYYY-MM-'.length)).sort()[1] ?? '';
  const closeAfter = (closed: string) => {
    const month = monthsFrom(closed, 1);
    const last = monthDays(month)?.end ?? '';
    return last < `${month}-${day}` ? last : `${month}-${day}`;
  };
  if (closeAfter(before) === latest.period_end) return closeAfter(latest.period_end);
  return calendarShift(latest.period_end, (Date.parse(start) - Date.parse(latest.period_start)) / DAY_MS);
}

const DAY_MS = 86_400_000;
