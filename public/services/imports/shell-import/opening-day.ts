import { html, safeHtml } from '../../../core/markup.ts';
import { part } from '../../../core/part.ts';
import { inMarkup } from '../../../core/phrases.ts';
import { csvTable } from '../../files/shell-csv.ts';
import { fiscalToday } from '../../fiscal-date.ts';
import { proposeOpeningDay } from '../../forms/opening-day.ts';
import { askBeforeImport } from './ask.ts';
import { leftOut } from './left-out.ts';
import { otherSidesIn, owedQuestions } from './owed-question.ts';

/** Whether a list brings balances or stock into the book: whoever takes his books over knows from which day they are. */
export const hasOpenings = (rows: readonly (readonly string[])[]): boolean =>
  csvTable(rows).rows.some((row) => /[1-9]/.test(`${row.figure('opening_balance')}${row.figure('opening_qty')}`));

/** The field that asks for that day. */
export const openingDayField = () =>
  safeHtml(html`<label class="f">${inMarkup('From which day are the balances and stock in this list?')}
    <input type="date" name="openingDay" required max="${fiscalToday()}" value="${fiscalToday()}"></label>`);

/** Once that field is in the page, it goes on with the day of the lists before it. */
export function proposeDay(form: HTMLElement): void {
  const field = form.querySelector<HTMLInputElement>('[name="openingDay"]');
  if (field) void proposeOpeningDay(field);
}

/** Asks for it where the list has nothing but opening balances. */
export const askAboutOpenings = (rows: readonly (readonly string[])[]) =>
  askBeforeImport(
    'Opening balances',
    leftOut('opening', rows) + owedQuestions('opening', rows) + openingDayField().markup,
    (form) => ({
      openingDay: part<HTMLInputElement>(form, '[name="openingDay"]').value,
      otherSides: otherSidesIn(form),
    }),
    proposeDay,
  );
