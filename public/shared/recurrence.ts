import { calendarShift, monthDays } from '../../packages/shared/calendar-day.ts';

/** The days on which something comes again, whether it is an expense, an entry, an invoice or a bill. */
export interface Recurrence {
  /** The time after this one. */
  after(day: string): string;
  /** The first time from a day on that isn't left out. */
  from(day: string, isLeftOut?: (day: string) => boolean): string;
}

/** Days from `since` until before `until` are left out. What was due before stays due. */
export interface Pause {
  readonly since: string;
  readonly until: string;
}

const STEPS = {
  daily: { days: 1 },
  weekly: { days: 7 },
  monthly: { months: 1 },
  quarterly: { months: 3 },
  yearly: { months: 12 },
} satisfies Record<string, { days: number } | { months: number }>;

type Frequency = keyof typeof STEPS;

/** Some schedules write it with a capital. */
export type FrequencyWord = Frequency | Capitalize<Frequency>;

/** The day of the month that a schedule keeps to, also after shorter months: the 31st, or 29 February. */
export const keptDay = (first: string): number => Number(first.slice(8));

export function recurrence(frequency: FrequencyWord, kept: number, pauses: readonly Pause[] = []): Recurrence {
  const step = STEPS[frequency.toLowerCase() as Frequency];
  const following = (day: string) => ('days' in step ? calendarShift(day, step.days) : inMonth(day, step.months, kept));
  const isInPause = (day: string) => pauses.some(({ since, until }) => since <= day && day < until);
  const from: Recurrence['from'] = (first, isLeftOut) => {
    let day = first;
    while (isInPause(day) || isLeftOut?.(day)) day = following(day);
    return day;
  };
  return { after: (day) => from(following(day)), from };
}

/** The days on which something has come due that begins in the past and was entered today. */
export function dueSince(first: string, frequency: FrequencyWord, today: string): string[] {
  const { after } = recurrence(frequency, keptDay(first));
  const days: string[] = [];
  for (let day = first; day <= today; day = after(day)) days.push(day);
  return days;
}

/** The kept day some months later; the last of a month that is too short for it. */
function inMonth(day: string, months: number, kept: number): string {
  const first = new Date(`${day.slice(0, 7)}-01`);
  first.setUTCMonth(first.getUTCMonth() + months);
  const month = first.toISOString().slice(0, 7);
  const end = monthDays(month)?.end ?? '';
  const wanted = `${month}-${String(kept).padStart(2, '0')}`;
  return wanted < end ? wanted : end;
}
