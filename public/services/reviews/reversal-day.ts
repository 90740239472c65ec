import { isCalendarDay } from '../../../packages/shared/calendar-day.ts';
import { dateMarkup } from '../../core/date-markup.ts';
import { html, safeHtml } from '../../core/markup.ts';
import { inMarkup, say } from '../../core/phrases.ts';
import type { Transport } from '../../shared/http-client.ts';
import { ENTERED_RIGHTLY } from '../../shared/reversible-entries.ts';
import { type Fields, fieldsOf } from '../answers/answer-reading.ts';

/** A document that is to be taken back: its day, and its id where money moved by it. */
export interface TakenBack {
  readonly day: string;
  readonly id?: string | undefined;
  /** What the server said of it, where the dialog had to know the day before. */
  readonly known?: Reversal;
}

export interface Reversal {
  readonly day: string;
  /** It goes into another year than its own, whose books could be reopened. */
  readonly leavesYear?: boolean;
}

/**
 * The day on which the server would take a document back: mostly the document's own, so that no month has one without the other.
 * Without an answer it is that one, too: the server refuses a form that says another day.
 */
export async function readReversal({ get }: Pick<Transport, 'get'>, { day, id, known }: TakenBack): Promise<Reversal> {
  if (known) return known;
  const asked = new URLSearchParams({ day, ...(id && { id }) });
  const answer = await get(`/fiscal-periods/reversal-day?${asked}`).catch(() => undefined);
  const { reversal_day: found, leaves_year } = fieldsOf(answer);
  return isCalendarDay(found) ? { day: found, leavesYear: leaves_year === true } : { day };
}

export const reversalDay = async (place: Pick<Transport, 'get'>, takenBack: TakenBack): Promise<string> =>
  (await readReversal(place, takenBack)).day;

/** Fails for what was taken back already. Whoever had no answer reads what took its place, and doesn't enter it once more. */
export function needPosted({ status, replaced_by: number }: Fields): void {
  if (number) throw new Error(say([ENTERED_RIGHTLY, { number: String(number) }]));
  if (status === 'void') throw new Error('This was already reversed. Nothing more was changed.');
}

/** Says on which day something is taken back. Where that isn't its own, what takes its place belongs there, too. */
export function reversalDayMarkup({ day, leavesYear }: Reversal, own: string): string {
  const notes = [...(day === own ? [] : [SAME_DAY]), ...(leavesYear ? [YEAR_BEFORE] : [])];
  const said = notes.map((note) => html` ${inMarkup(note)}`).join('');
  return html`${inMarkup('Reversal date:')} ${dateMarkup(day)}${safeHtml(said && `.${said}`)}`;
}

const YEAR_BEFORE = 'Does it belong to the year before? Reopen its month first.';
const SAME_DAY = 'Date what you enter in its place the same day, or two months are wrong.';
