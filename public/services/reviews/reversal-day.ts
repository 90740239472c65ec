import { isCalendarDay } from '../../../packages/shared/calendar-day.ts';
import { dateMarkup } from '../../core/date-markup.ts';
import { html, safeHtml } from '../../core/markup.ts';
import { inMarkup } from '../../core/phrases.ts';
import type { Transport } from '../../shared/http-client.ts';
import { fieldsOf } from '../answers/answer-reading.ts';

/** A document that is to be taken back: its day, and its id where money moved by it. */
export interface TakenBack {
  readonly day: string;
  readonly id?: string | undefined;
  /** The day of the reversal, where the dialog had to know it before. */
  readonly known?: string;
}

/**
 * The day on which the server would take a document back: mostly the document's own, so that no month has one without the other.
 * Without an answer it is that one, too: the server refuses a form that says another day.
 */
export async function reversalDay({ get }: Pick<Transport, 'get'>, { day, id, known }: TakenBack): Promise<string> {
  if (known) return known;
  const asked = new URLSearchParams({ day, ...(id && { id }) });
  const answer = await get(`/fiscal-periods/reversal-day?${asked}`).catch(() => undefined);
  const { reversal_day: found } = fieldsOf(answer);
  return isCalendarDay(found) ? found : day;
}

/** Says on which day something is taken back. Where that isn't its own, what takes its place belongs there, too. */
export const reversalDayMarkup = (day: string, own: string): string =>
  html`${inMarkup('Reversal date:')} ${dateMarkup(day)}${safeHtml(day === own ? '' : html`. ${inMarkup(SAME_DAY)}`)}`;

const SAME_DAY = 'Date what you enter in its place the same day, or two months are wrong.';
