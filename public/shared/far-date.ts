import { isCalendarDay } from '../../packages/shared/calendar-day.ts';
import { isRecord } from '../../packages/shared/record.ts';

const USUAL_DAYS_AHEAD = 7;
const DAY_MS = 86_400_000;

/** Whether a document's date is so far ahead that it is probably a typing mistake. Ask before posting it. */
export const isFarAhead = (date: string, today: string): boolean =>
  Date.parse(date) - Date.parse(today) > USUAL_DAYS_AHEAD * DAY_MS;

export const FAR_DATE_QUESTION = '{date} is more than a week ahead. Is that the right date?';

/** The day that the server asks about, whatever the request calls it. */
export function dayAsked(refusal: unknown): string | undefined {
  const answer = isRecord(refusal) ? refusal.body : undefined;
  const [, values] = isRecord(answer) && Array.isArray(answer.phrase) ? answer.phrase : [];
  return isRecord(values) && isCalendarDay(values.date) ? values.date : undefined;
}
