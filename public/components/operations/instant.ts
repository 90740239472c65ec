import { isCalendarDay } from '../../../packages/shared/calendar-day.ts';
import { part } from '../../core/part.ts';
import { inMarkup } from '../../core/phrases.ts';
import { html } from '../../core.ts';

const INSTANT = /^\d{4}-\d\d-\d\dT\d\d:\d\d(?::\d\d(?:\.\d{1,3})?)?(?:Z|[+-]\d\d:\d\d)$/;

/** A typed moment as the server has it: in UTC, to the millisecond. A time without its offset could be anybody's. */
export function timestamp(typed: unknown): string {
  const text = String(typed ?? '').trim();
  const at = INSTANT.test(text) ? Date.parse(text) : Number.NaN;
  if (Number.isNaN(at)) throw new Error('Enter a date and time with Z or an explicit UTC offset.');
  if (!isCalendarDay(text.slice(0, 10))) throw new Error('Enter a valid calendar date.');
  return new Date(at).toISOString();
}

/**
 * Markup of a field for a moment. People choose it by the clock of this device; beside that stands what it means everywhere, with
 * the offset that the clock has then. Belongs with `serveInstants` in the form's `ready`.
 */
export const instantField = (
  name: string,
  { chosen, exact }: { readonly chosen: string; readonly exact: string },
  value = '',
): string =>
  html`<label class="f">${inMarkup(chosen)}<input type="datetime-local" data-fills="${name}"></label>
    <label class="f">${inMarkup(exact)}<input name="${name}" required autocomplete="off" dir="ltr"
      placeholder="2027-01-04T10:00:00+05:00" value="${value && withOffset(value)}"></label>`;

export const START = { chosen: 'Start time', exact: 'Start time with UTC offset' };
export const END = { chosen: 'End time', exact: 'End time with UTC offset' };

export function serveInstants(form: HTMLFormElement): void {
  for (const picker of form.querySelectorAll<HTMLInputElement>('[data-fills]')) {
    const field = part<HTMLInputElement>(form, `[name="${picker.dataset.fills}"]`);
    const follow = () => {
      // Nobody is disturbed who is still entering a date.
      if (document.activeElement !== picker) picker.value = field.value && withOffset(field.value).slice(0, 16);
    };
    follow();
    field.addEventListener('input', follow);
    picker.addEventListener('input', () => {
      if (picker.value) fillInstant(field, picker.value);
    });
  }
}

/** Moves what ends with what begins: a visit that is put off takes as long as before. */
export function keepLength(form: HTMLFormElement, [first, last]: readonly [start: string, end: string]): void {
  const [start, end] = [first, last].map((name) => part<HTMLInputElement>(form, `[name="${name}"]`));
  if (!start || !end) return;
  const lengthNow = () => Date.parse(end.value) - Date.parse(start.value);
  let length = lengthNow();
  end.addEventListener('input', () => {
    const entered = lengthNow();
    if (entered > 0) length = entered;
  });
  start.addEventListener('input', () => {
    const at = Date.parse(start.value);
    if (!Number.isNaN(at)) fillInstant(end, new Date(at + length).toISOString());
  });
}

function fillInstant(field: HTMLInputElement, moment: string): void {
  field.value = withOffset(moment);
  field.dispatchEvent(new Event('input', { bubbles: true }));
}

/** As the clock of this device shows the moment, with its offset from UTC at that time: "2027-01-04T10:00:00+05:00". */
function withOffset(moment: string): string {
  const at = new Date(moment);
  if (Number.isNaN(at.getTime())) return moment;
  const minutes = -at.getTimezoneOffset();
  const local = new Date(at.getTime() + minutes * 60_000).toISOString().slice(0, 19);
  const two = (value: number) => String(Math.trunc(value)).padStart(2, '0');
  return `${local}${minutes < 0 ? '-' : '+'}${two(Math.abs(minutes) / 60)}:${two(Math.abs(minutes) % 60)}`;
}
