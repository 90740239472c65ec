import { element } from '../../core/element.ts';
import { tell } from '../../core/phrases.ts';
import { COUNTS_LATER, type FiledReturn, taxDay } from '../../shared/filed-returns.ts';
import { fieldsOf } from '../answers/answer-reading.ts';
import { get } from '../api.ts';
import { fiscalToday } from '../fiscal-date.ts';

/** The day of a document with tax, as forms call it. */
const DAYS = `:is([name="sale_date"], [name="issue_date"], [name="invoice_date"], [name="expense_date"], [name="return_date"],
  [data-tax-day])`;
const NOTE = 'filed-return-note';

/** Says below the day of a document that its tax counts later, where the tax return for that day is filed. */
export function installFiledReturnNote(): void {
  document.addEventListener('change', ({ target }) => {
    if (target instanceof HTMLInputElement && target.matches(DAYS)) void showNote(target);
  });
  // A draft may have waited until the return was filed.
  const seen = new WeakSet<Element>();
  document.addEventListener('focusin', ({ target }) => {
    const form = target instanceof Element && target.closest('form');
    if (!form || seen.has(form)) return;
    seen.add(form);
    for (const field of form.querySelectorAll<HTMLInputElement>(DAYS)) {
      if (field.value && field.value !== fiscalToday()) void showNote(field);
    }
  });
}

async function showNote(field: HTMLInputElement): Promise<void> {
  const day = field.value;
  const note = await filedReturnNote(day);
  const label = field.closest('.f, .fld');
  if (!label || field.value !== day) return;
  label.querySelector(`.${NOTE}`)?.remove();
  if (note) label.append(note);
}

/** The note for a document of that day; nothing where its tax counts then. */
export async function filedReturnNote(day: string): Promise<HTMLElement | undefined> {
  // Without the taxes no form posts anything: it says so itself.
  const { filed_returns } = fieldsOf(await get('/tax/location').catch(() => undefined));
  const countsOn = taxDay(Array.isArray(filed_returns) ? (filed_returns as FiledReturn[]) : [], day);
  if (countsOn === day) return undefined;
  const note = element('small', { class: NOTE, role: 'status' });
  tell(note, [COUNTS_LATER, { date: countsOn }]);
  return note;
}
