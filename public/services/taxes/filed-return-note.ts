import { isCalendarDay } from '../../../packages/shared/calendar-day.ts';
import { element } from '../../core/element.ts';
import { tell } from '../../core/phrases.ts';
import { COUNTS_LATER, type FiledReturn, taxDay } from '../../shared/filed-returns.ts';
import { fieldsOf } from '../answers/answer-reading.ts';
import { get } from '../api.ts';

/** The day of a document with tax, as forms call it. */
const DAYS = `:is([name="sale_date"], [name="issue_date"], [name="invoice_date"], [name="expense_date"], [name="return_date"],
  [data-tax-day])`;
const NOTE = 'filed-return-note';

/** Says below the day of a document that its tax counts later, where the tax return for that day is filed. */
export function installFiledReturnNote(): void {
  document.addEventListener('change', ({ target }) => {
    if (target instanceof HTMLInputElement && target.matches(DAYS)) void showNote(target);
  });
}

async function showNote(field: HTMLInputElement): Promise<void> {
  const day = field.value;
  // Without the taxes no form posts anything: it says so itself.
  const { filed_returns } = fieldsOf(await get('/tax/location').catch(() => undefined));
  const label = field.closest('.f, .fld');
  if (!label || field.value !== day) return;
  label.querySelector(`.${NOTE}`)?.remove();
  const filed = Array.isArray(filed_returns) ? (filed_returns as FiledReturn[]) : [];
  const countsOn = taxDay(filed, day);
  if (!isCalendarDay(day) || countsOn === day) return;
  const note = element('small', { class: NOTE, role: 'status' });
  label.append(note);
  tell(note, [COUNTS_LATER, { date: countsOn }]);
}
