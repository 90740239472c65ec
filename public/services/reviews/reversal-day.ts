import { isCalendarDay } from '../../../packages/shared/calendar-day.ts';
import { dateMarkup } from '../../core/date-markup.ts';
import { html, safeHtml } from '../../core/markup.ts';
import { inMarkup } from '../../core/phrases.ts';
import type { Transport } from '../../shared/http-client.ts';
import { fieldsOf } from '../answers/answer-reading.ts';

/** A document that is to be taken back: its day, and its id where money or goods moved by it. */
export interface TakenBack {
  readonly day: string;
  readonly id?: string | undefined;
  /** What the server said of it, where the dialog had to know before. */
  readonly known?: ReversalTerms;
}

export interface ReversalTerms {
  /** The day on which it would be taken back: mostly the document's own, so that no month has one without the other. */
  readonly date: string;
  /** A stock count has put right since what the document says: else its goods would be there twice, or missing twice. */
  readonly isCounted: boolean;
}

/** What the server says of a reversal before it is made. Without an answer it is of the document's own day: it refuses another. */
export async function reversalTerms({ get }: Pick<Transport, 'get'>, { day, id }: TakenBack): Promise<ReversalTerms> {
  const asked = new URLSearchParams({ day, ...(id && { id }) });
  const answer = await get(`/fiscal-periods/reversal-day?${asked}`).catch(() => undefined);
  const { reversal_day: found, is_counted_since: isCounted } = fieldsOf(answer);
  return { date: isCalendarDay(found) ? found : day, isCounted: isCounted === true };
}

export const reversalDay = async (place: Pick<Transport, 'get'>, document: TakenBack): Promise<string> =>
  (await reversalTerms(place, document)).date;

/** Says on which day something is taken back. Where that isn't its own, what takes its place belongs there, too. */
export const reversalDayMarkup = (day: string, own: string): string =>
  html`${inMarkup('Reversal date:')} ${dateMarkup(day)}${safeHtml(day === own ? '' : html`. ${inMarkup(SAME_DAY)}`)}`;

const SAME_DAY = 'Date what you enter in its place the same day, or two months are wrong.';
