import { calendarShift } from '../../../packages/shared/calendar-day.ts';

/** How long customers have who agreed on nothing else. */
const DAYS_TO_PAY = 30;

/** The day on which a sale is due that names none: without such a day nobody would be reminded to pay. */
export const dueByTerms = (date: string, agreedDays: unknown): string =>
  calendarShift(date, Number(agreedDays ?? DAYS_TO_PAY));
