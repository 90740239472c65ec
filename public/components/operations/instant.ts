import { isCalendarDay } from '../../../packages/shared/calendar-day.ts';
import { part } from '../../core/part.ts';
import { inMarkup } from '../../core/phrases.ts';
import { html } from '../../core.ts';
import { fiscalClock, fiscalInstant } from '../../services/fiscal-date.ts';

const INSTANT = /^\d{4}-\d\d-\d\dT\d\d:\d\d(?::\d\d(?:\.\d{1,3})?)?(?:Z|[+-]\d\d:\d\d)$/;

/** A moment as the server has it: in UTC, to the millisecond. A time without its offset could be anybody's. */
export function timestamp(given: unknown): string {
  const text = String(given ?? '').trim();
  const at = INSTANT.test(text) ? Date.parse(text) : Number.NaN;
  if (Number.isNaN(at)) throw new Error('Enter a date and time with Z or an explicit UTC offset.');
  if (!isCalendarDay(text.slice(0, 10))) throw new Error('Enter a valid calendar date.');
  return new Date(at).toISOString();
}

/** Markup of a field for a moment, by the clock of the business. `momentOf` reads what was entered there. */
export const momentField = (name: string, label: string, value = ''): string =>
  html`<label class="f">${inMarkup(label)}<input type="datetime-local" name="${name}" required
    value="${value && fiscalClock(Date.parse(value))}"></label>`;

/** What was entered, as the server has it. */
export function momentOf(entered: unknown): string {
  const clock = String(entered ?? '').slice(0, 16);
  if (Number.isNaN(Date.parse(`${clock}Z`))) throw new Error('Enter a date and time.');
  return fiscalInstant(clock).toISOString();
}

/** Moves what ends with what begins: a visit that is put off takes as long as before. */
export function keepLength(form: HTMLFormElement, [first, last]: readonly [start: string, end: string]): void {
  const [start, end] = [first, last].map((name) => part<HTMLInputElement>(form, `[name="${name}"]`));
  if (!start || !end) return;
  const timeIn = ({ value }: HTMLInputElement) => Date.parse(`${value}Z`);
  const lengthNow = () => timeIn(end) - timeIn(start);
  let length = lengthNow();
  end.addEventListener('input', () => {
    const entered = lengthNow();
    if (entered > 0) length = entered;
  });
  start.addEventListener('input', () => {
    const at = timeIn(start) + length;
    if (!Number.isNaN(at)) end.value = new Date(at).toISOString().slice(0, 16);
  });
}
