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

/** How often something may come again, in the order in which forms offer it. */
export const FREQUENCIES = ['Monthly', 'Daily', 'Weekly', 'Quarterly', 'Yearly'] as const;
export type Frequency = (typeof FREQUENCIES)[number];

/** Schedules of invoices and bills write it in small letters. */
export type SmallFrequency = Lowercase<Frequency>;
export const smallFrequency = (frequency: Frequency) => frequency.toLowerCase() as SmallFrequency;
export const SMALL_FREQUENCIES: readonly SmallFrequency[] = FREQUENCIES.map(smallFrequency);

/** Entries of the journal don't come again every day. */
export type EntryFrequency = Exclude<Frequency, 'Daily'>;
export const ENTRY_FREQUENCIES = FREQUENCIES.filter((one): one is EntryFrequency => one !== 'Daily');

const STEPS: Readonly<Record<SmallFrequency, { readonly days: number } | { readonly months: number }>> = {
  daily: { days: 1 },
  weekly: { days: 7 },
  monthly: { months: 1 },
  quarterly: { months: 3 },
  yearly: { months: 12 },
};

export type FrequencyWord = Frequency | SmallFrequency;

/** The day of the month that a schedule keeps to, also after shorter months: the 31st, or 29 February. */
export const keptDay = (first: string): number => Number(first.slice(8));

export function recurrence(frequency: FrequencyWord, kept: number, pauses: readonly Pause[] = []): Recurrence {
  const step = STEPS[frequency.toLowerCase() as SmallFrequency];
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
