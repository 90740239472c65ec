/*
 * Shows a dialog with what was read from a chosen file and settles with the person's answers, or
 * with null when the dialog ends without a submit. The form is built as one piece of markup from
 * the raw rows, and the helpers below each give their part of it, or an empty string where they
 * have nothing to tell. Those that look up cells by heading turn the same rows into a table first.
 * On submit the answers are read back from the fields by name, so the names in the markup and in
 * the submit handler must stay alike.
 */
import { element } from '../../../core/element.ts';
import { fmt } from '../../../core/fmt.ts';
import { html, safeHtml } from '../../../core/markup.ts';
import { inMarkup, type Phrase, say } from '../../../core/phrases.ts';
import { MOST_IMPORTED, type SaysMost } from '../../../shared/csv-records.ts';
import type { PageTargets } from '../../../shared/events.ts';
import { nameKey } from '../../../shared/own-codes.ts';
import { businessOwner } from '../../../shared/owner-snapshot.ts';
import { openOwnedDialog } from '../../dialogs/owned-dialog.ts';
import { cellText, csvTable } from '../../files/shell-csv.ts';
import { type DayOrder, dayReader } from './days.ts';
import { importKind } from './kinds.ts';
import { leftOut } from './left-out.ts';
import { hasOpenings, openingDayField, proposeDay } from './opening-day.ts';
import { type OtherSides, otherSidesIn, owedQuestions } from './owed-question.ts';

/** The person said yes. */
export interface ImportReview {
  /** How the file writes its dates, where it doesn't tell by itself. */
  dayOrder: DayOrder | undefined;
  /** From which day its balances and stock are, where it has any. */
  openingDay?: string | undefined;
  /**
   * Holds list names in the plural: the reader of opening balances compares them with its row type
   * plus "s", as in "customers".
   */
  otherSides?: OtherSides | undefined;
}

/**
 * Limits the rows of the preview table, and also the row numbers and names that the notices list.
 */
const PREVIEW = 5;

/** Shows what was read from a file before anything is saved or sent. Null when the person doesn't go on. */
export function reviewImport(
  page: PageTargets,
  kind: string,
  fileName: string,
  rows: readonly (readonly string[])[],
): Promise<ImportReview | null> {
  const dialog = element('dialog', { class: 'overlay__panel confirmation', 'aria-labelledby': 'importReviewTitle' });
  dialog.innerHTML = markupOf(kind, fileName, rows);
  return new Promise((resolve) => {
    const invoker = document.activeElement instanceof HTMLElement ? document.activeElement : document.body;
    const { close, signal } = openOwnedDialog(page, dialog, { owner: businessOwner(), invoker });
    // A promise settles only once, so after a submit this null changes nothing; without one it is
    // the answer.
    signal.addEventListener('abort', () => resolve(null));
    proposeDay(dialog);
    dialog.querySelector('[data-cancel]')?.addEventListener('click', close);
    dialog.querySelector('form')?.addEventListener('submit', (event) => {
      event.preventDefault();
      // Undefined when the question wasn't asked. Where it was, the radio buttons are `required`,
      // so the browser holds the submit back until one is chosen.
      const chosen = dialog.querySelector<HTMLInputElement>('[name="dayOrder"]:checked')?.value;
      const openingDay = dialog.querySelector<HTMLInputElement>('[name="openingDay"]')?.value;
      // Must come before `close()`: if closing aborts the signal first, the promise would settle
      // with null and the answers would be lost.
      resolve({ dayOrder: chosen as DayOrder | undefined, openingDay, otherSides: otherSidesIn(dialog) });
      close();
    });
    // A disabled button can't take the focus. With no rows or too many, it goes to Cancel instead.
    const go = dialog.querySelector<HTMLElement>('[type="submit"]:enabled');
    (go ?? dialog.querySelector<HTMLElement>('[data-cancel]'))?.focus();
  });
}

function markupOf(kind: string, fileName: string, rows: readonly (readonly string[])[]): string {
  // The first row holds the headings and isn't counted: a file of four rows has a count of 3. An
  // empty file gives no headings and a count of 0, which disables the submit button.
  const [head = [], ...data] = rows;
  const count = data.length;
  // A file of exactly `MOST_IMPORTED` rows still passes. Beyond that the questions are left out
  // too, as their answers could not be submitted.
  const isTooLong = count > MOST_IMPORTED;
  const label = say(kind.replaceAll('_', ' '));
  const summary: Phrase = [count === 1 ? '{count} row of {label}.' : '{count} rows of {label}.', { count, label }];
  const go: Phrase = count === 1 ? 'Import 1 row' : ['Import {count} rows', { count }];
  return html`<form class="dialog">
    <h3 id="importReviewTitle">${inMarkup('Review import')}</h3>
    <p><b data-no-i18n>${fileName || 'File'}</b>: ${inMarkup(summary)}</p>
    <p>${inMarkup('Columns:')} <bdi data-no-i18n>${head.map((name) => name.trim()).join(', ')}</bdi></p>
    ${safeHtml(leftOut(kind, rows))}
    ${safeHtml(nameless(kind, rows) + saidAgain(kind, rows))}
    ${safeHtml(count > 0 ? previewOf(head, data) : '')}
    ${safeHtml(isTooLong ? '' : dayQuestion(kind, rows) + owedQuestions(kind, rows))}
    ${!isTooLong && hasOpenings(rows) ? openingDayField() : ''}
    ${safeHtml(
      isTooLong
        ? html`<p role="alert">${inMarkup('This file has more than 5,000 rows. Split it and import each part.' satisfies SaysMost)}</p>`
        : html`<p class="hint">${inMarkup(importKind(kind)?.isWhole ? ALL_OR_NOTHING : REFUSED_APART)}</p>`,
    )}
    <div class="dialog__actions">
      <button type="button" class="btn" data-cancel>${inMarkup('Cancel')}</button>
      <button class="btn btn--primary" type="submit" ${isTooLong || count === 0 ? 'disabled' : ''}>${inMarkup(go)}</button>
    </div>
  </form>`;
}

const ALL_OR_NOTHING = 'Each row is checked first. If one is wrong, you are told which, and nothing is imported.';
const REFUSED_APART =
  'Each row is checked before anything is sent: if one is wrong, you are told which, and nothing is imported. What the server then refuses is named, and the other rows come in.';

/** Below many a list stands a sum without a word. Any other such row has lost its name. */
function nameless(kind: string, rows: readonly (readonly string[])[]): string {
  // Leaves out the same rows as `readFile` does, so the two tests must stay alike or this notice
  // would be untrue. Without a "name" heading it is silent, since `readFile` then refuses the
  // whole file.
  const { head, rows: data } = csvTable(rows);
  if (importKind(kind)?.isNameless || !head.includes('name')) return '';
  const numbers = data.filter((row) => !row.cell('name')).map(({ number }) => number);
  if (numbers.length === 0) return '';
  // Seven such rows give five numbers and " …"; exactly five give no dots.
  const told = numbers.slice(0, PREVIEW).join(', ') + (numbers.length > PREVIEW ? ' …' : '');
  return html`<p>${inMarkup(['Rows without a name are left out: {rows}.', { rows: told }])}</p>`;
}

/** Two people, or two goods, may have one name. A ledger names each of them again for every day. */
function saidAgain(kind: string, rows: readonly (readonly string[])[]): string {
  if (!['customers', 'suppliers', 'items'].includes(kind)) return '';
  const seen = new Set<string>();
  const again = new Set<string>();
  for (const row of csvTable(rows).rows) {
    const name = row.cell('name');
    // The further cell keeps namesakes apart: two rows with one name and different phone numbers,
    // in a file with none of the other three columns, are not reported.
    const key = `${nameKey(name)} ${row.cell('code', 'sku', 'barcode', 'phone')}`;
    // `again` is a set, so a name that comes three times in the same spelling is listed once.
    // Nameless rows are passed over here.
    if (name && seen.has(key)) again.add(name);
    seen.add(key);
  }
  if (again.size === 0) return '';
  const names = [...again].slice(0, PREVIEW).join(', ') + (again.size > PREVIEW ? ' …' : '');
  return html`<p>${inMarkup(['Several rows have the same name: {names}. Each is entered by itself.', { names }])}</p>`;
}

function previewOf(head: readonly string[], data: readonly (readonly string[])[]): string {
  const shown = data.slice(0, PREVIEW);
  // Goes by the headings and not by the row's own length, so every line has as many cells as the
  // table has columns, and surplus cells are not shown.
  const cells = (row: readonly string[]) => safeHtml(head.map((_, at) => html`<td>${cellText(row[at])}</td>`).join(''));
  return html`<p id="importPreview">
      ${inMarkup(['First {shown} of {count} rows', { shown: shown.length, count: data.length }])}
    </p>
    <div class="table-wrap" tabindex="0" role="region" aria-labelledby="importPreview">
    <table class="table">
      <thead data-no-i18n><tr>${safeHtml(head.map((name) => html`<th>${name.trim()}</th>`).join(''))}</tr></thead>
      <tbody data-no-i18n>${safeHtml(shown.map((row) => html`<tr>${cells(row)}</tr>`).join(''))}</tbody>
    </table>
  </div>`;
}

/** Asked where "01/08/2026" could be 1 August and 8 January, and no other date of the file tells. */
function dayQuestion(kind: string, rows: readonly (readonly string[])[]): string {
  const column = importKind(kind)?.dates;
  const texts = column ? csvTable(rows).rows.map((row) => row.figure(column)) : [];
  // No order is passed here, so `unclear` is set only when the dates themselves don't settle it.
  const { unclear } = dayReader(texts);
  if (!unclear) return '';
  const choice = (order: DayOrder) => {
    // Reads the unclear date once under each order, so the person chooses between two written-out
    // days and not between two formats. If it can't be read that way, the text itself is shown.
    const day = dayReader([], order).read(unclear);
    return html`<label class="check">
      <input type="radio" name="dayOrder" value="${order}" required>
      <time>${fmt.date(day ?? unclear)}</time>
    </label>`;
  };
  return html`<fieldset>
    <legend>${inMarkup(['Which day is {date}?', { date: unclear }])}</legend>
    ${safeHtml(choice('day-first'))} ${safeHtml(choice('month-first'))}
  </fieldset>`;
}
