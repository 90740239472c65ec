const USUAL_DAYS_AHEAD = 7;
const DAY_MS = 86_400_000;

/** A document date so far ahead is mostly a slip of the finger: whoever posts it asks first. */
export const isFarAhead = (date: string, today: string): boolean =>
  Date.parse(date) - Date.parse(today) > USUAL_DAYS_AHEAD * DAY_MS;

export const FAR_DATE_QUESTION = '{date} is more than a week ahead. Is that the right date?';
