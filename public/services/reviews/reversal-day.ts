import { isCalendarDay } from '../../../packages/shared/calendar-day.ts';
import type { Transport } from '../../shared/http-client.ts';
import { fieldsOf } from '../answers/answer-reading.ts';

/** A document that is to be taken back: its day, and its id where money moved by it. */
export interface TakenBack {
  readonly day: string;
  readonly id?: string | undefined;
}

/**
 * The day on which the server would take a document back: mostly the document's own, so that no month has one without the other.
 * Without an answer it is that one, too: the server refuses a form that says another day.
 */
export async function reversalDay({ get }: Pick<Transport, 'get'>, { day, id }: TakenBack): Promise<string> {
  const asked = new URLSearchParams({ day, ...(id && { id }) });
  const answer = await get(`/fiscal-periods/reversal-day?${asked}`).catch(() => undefined);
  const { reversal_day: found } = fieldsOf(answer);
  return isCalendarDay(found) ? found : day;
}
