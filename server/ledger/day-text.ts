/** Days and months in what the server writes into a document or a journal entry, for people to read: 5 Dec 2026, December 2026. */
export const dayText = (day: string): string => DAYS.format(new Date(`${day}T00:00:00Z`));

/** Takes the month or any day in it. */
export const monthText = (day: string): string => MONTHS.format(new Date(day));

const DAYS = new Intl.DateTimeFormat('en-GB', { day: 'numeric', month: 'short', year: 'numeric', timeZone: 'UTC' });
const MONTHS = new Intl.DateTimeFormat('en', { month: 'long', year: 'numeric', timeZone: 'UTC' });
