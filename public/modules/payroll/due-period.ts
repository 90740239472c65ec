import { calendarShift, monthDays } from '../../../packages/shared/calendar-day.ts';
import { fiscalToday } from '../../services/fiscal-date.ts';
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
  const period_start = latest ? calendarShift(latest.period_end, 1) : `${today.slice(0, 'YYYY-MM'.length)}-01`;
  const period_end = endAfter(latest, period_start);
  return { period_start, period_end, payment_date: period_end };
}

function endAfter(latest: Run | undefined, start: string): string {
  const day = start.slice('YYYY-MM-'.length);
  const month = monthDays(start.slice(0, 'YYYY-MM'.length));
  // A month of wages may begin on any day, such as the 26th.
  if (month && (!latest || latest.period_start.endsWith(`-${day}`))) return calendarShift(month.end, Number(day) - 1);
  return latest
    ? calendarShift(latest.period_end, (Date.parse(start) - Date.parse(latest.period_start)) / DAY_MS)
    : start;
}

const DAY_MS = 86_400_000;
