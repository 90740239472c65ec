/*
 * Puts one statement or document into the page's single print area and starts printing. A
 * statement is copied from the screen, its controls become text, and the time, letterhead and
 * footer are added; a document model is written out as new markup. Both ways then go through the
 * same order: take the area from preparePrintArea, fill it, place the logo, translate, mark the
 * page for its print styles, print. The marks and the content last until clearPrintArea removes
 * them, so each print has to set them anew.
 */
import { addStyle } from '../../core/add-style.ts';
import { fmt } from '../../core/fmt.ts';
import { withAllRows } from '../../core/long-list.ts';
import { esc, html, safeHtml } from '../../core/markup.ts';
import { inMarkup, say } from '../../core/phrases.ts';
import { type AccountingDocumentModel, holdsFigures } from '../../shared/accounting-document.ts';
import paperLook from '../../styles/sale-print.css';
import { fiscalMoment } from '../fiscal-date.ts';
import { type DocumentIdentity, identityFooterHtml, identityHeaderHtml } from './letterhead.ts';
import { placeLogo } from './loaded-logo.ts';
import { openPrintDialog, preparePrintArea } from './print-area.ts';
import { writtenCell, writtenDay, writtenTotals } from './written-document.ts';

/**
 * Only the truth of `ready` is tested, so 0 or an empty string holds printing back just as null
 * does.
 */
export interface StatementPrint {
  /** The figures that are shown; nothing while they are still read. */
  ready: unknown;
  /**
   * Without it the copy carries its time line but no letterhead, footer or `identityNote`.
   */
  identity?: DocumentIdentity | null | undefined;
  /** Printed above the letterhead. */
  identityNote?: string;
  /**
   * The default `print` opens the dialog of the global document, so a caller that passes another
   * page has to pass its own `print` too.
   */
  document?: Document;
  print?: () => void;
}

/** More columns than these print on the long side of the sheet. */
const UPRIGHT_COLUMNS = 6;

/** True for a statement that stands there whole. A warning that belongs to its figures has `data-finding`, and prints with them. */
export const isComplete = (root: ParentNode): boolean =>
  root.querySelector('.stmt-head') !== null &&
  root.querySelector('[role="alert"]:not([data-finding]), .skeleton') === null;

/** Prints a statement as it is shown, with what was chosen for it in words. */
export function printDisplayedStatement(
  root: HTMLElement,
  { ready, identity, identityNote = '', document: page = document, print = openPrintDialog }: StatementPrint,
): void {
  // Stands before anything is touched: a refused statement leaves the print area as it was.
  if (!ready || !isComplete(root)) throw new Error('Wait for a complete statement before printing.');
  const area = preparePrintArea(page);
  // A missing identity is allowed and prints without letterhead; one that is there but has no name
  // is refused before the area's content is replaced.
  if (identity && !identity.name) throw new Error('Business identity is unavailable.');

  // All that follows changes the copy, so the statement on the screen keeps its controls and ids.
  const copy = copyOf(root);
  const time = inMarkup([
    'Includes the displayed rows and selected scope. Generated {time}.',
    { time: fiscalMoment() },
  ]);
  // Without an identity this is null or undefined, and the `|| ''` below keeps that word out of
  // the markup.
  const head = identity && html`<header>${safeHtml(identityHeaderHtml(identity, esc))}</header>`;
  const note = identity && identityNote && html`<p>${inMarkup(identityNote)}</p>`;
  // Inserted as one string, so the order on paper is note, letterhead, time, and then the
  // statement itself.
  copy.insertAdjacentHTML('afterbegin', `${note || ''}${head || ''}${html`<p class="statement-time">${time}</p>`}`);
  if (identity)
    copy.insertAdjacentHTML('beforeend', html`<footer>${safeHtml(identityFooterHtml(identity, esc))}</footer>`);

  // Replaces whatever an earlier print left, so two papers can't come out together.
  area.replaceChildren(copy);
  placeLogo(copy);
  globalThis.ZarlenI18n?.applyTo(copy);
  // Set on the body and the root element alike; clearPrintArea takes it off both.
  for (const marked of [page.body, page.documentElement]) marked.setAttribute('data-print-statement', '');
  print();
}

/** Prints a document as the invoice of a sale looks. `root` is the page on which it prints. */
export function printAccountingDocumentModel(
  model: AccountingDocumentModel,
  identity: DocumentIdentity | null | undefined,
  root: Pick<Window, 'document' | 'print'> = window,
): void {
  const { title, party, partyLines = [], date, currency, notes = '', columns, rows } = model;
  if (identity && !identity.name) throw new Error('Business identity is unavailable.');
  // The bdi keeps a name or number in its own writing direction within a line that runs the other
  // way.
  const own = (text: unknown) => safeHtml(html`<bdi data-no-i18n>${text}</bdi>`);
  // Heading and cell ask with the same column position, so both get the same class.
  const look = (at: number) => (holdsFigures(model, at) ? 'num' : '');
  const headings = columns.map((column, at) => html`<th scope="col" class="${look(at)}">${inMarkup(column)}</th>`);
  const line = (row: readonly unknown[]) => {
    const cells = row.map((cell, at) => html`<td class="${look(at)}">${own(writtenCell(cell, at, model))}</td>`);
    return html`<tr>${safeHtml(cells.join(''))}</tr>`;
  };
  const totals = writtenTotals(model).map(
    ({ label, amount, isTotal }) =>
      html`<p class="sale-paper__row ${isTotal && 'sale-paper__total'}"><span>${inMarkup(label)}</span> <bdi class="num" dir="ltr" data-no-i18n>${amount}</bdi></p>`,
  );
  const about = partyLines.map((text) => html`<br>${own(text)}`);
  const area = preparePrintArea(root.document);
  // Six columns still print upright, seven turn the sheet.
  const sheet = columns.length > UPRIGHT_COLUMNS ? 'wide' : 'upright';
  area.innerHTML = html`<article class="sale-paper sale-paper--a4 sale-paper--listed" data-sheet="${sheet}">
    <header>
      <div>${safeHtml(identityHeaderHtml(identity, esc))}</div>
      <div><h2>${inMarkup(title)}</h2><p>${own(writtenDay(date))}</p></div>
    </header>
    <p class="sale-paper__about"><span><b>${own(party)}</b>${safeHtml(about.join(''))}</span><span>${inMarkup('Amounts in')} ${own(currency)}</span></p>
    <table><thead><tr>${safeHtml(headings.join(''))}</tr></thead><tbody>${safeHtml(rows.map(line).join(''))}</tbody></table>
    <section>${safeHtml(totals.join(''))}</section>
    ${safeHtml(notes && html`<p class="sale-paper__notes">${notes}</p>`)}
    ${safeHtml(identityFooterHtml(identity, esc))}
  </article>`;
  addStyle(paperLook);
  placeLogo(area);
  globalThis.ZarlenI18n?.applyTo(area);
  root.document.body.dataset.printSale = '';
  // openPrintDialog works on the global window, and on the phone shares the paper instead; another
  // window has to print itself.
  if (root === window) openPrintDialog();
  else root.print();
}

/** Without controls: what was chosen stands there as text. */
function copyOf(root: HTMLElement): HTMLElement {
  // The list of `shown` controls below comes from the original with the same selector, so position
  // `at` means the same control in both.
  const copy = withAllRows(root, () => root.cloneNode(true)) as HTMLElement;
  const controls = 'input, select';
  // A copy forgets what was chosen.
  const shown = [...root.querySelectorAll<HTMLInputElement | HTMLSelectElement>(controls)];
  // querySelectorAll gives a fixed list, so removing fields on the way doesn't shift the positions
  // that pair copy and original.
  copy.querySelectorAll(controls).forEach((control, at) => {
    // With its name, which the words below say again.
    const field = control.closest('.f, label') ?? control.closest('.date-field') ?? control;
    // Made for each control, but it enters the copy only in the last branch; the others drop the
    // control or its whole field.
    const scope = root.ownerDocument.createElement('p');
    scope.className = 'statement-scope';
    scope.textContent = scopeOf(shown[at]);
    // Who searched for a choice has found it, and what is shown needs no word.
    if (control.matches('[data-narrows]')) control.remove();
    else if (control.matches('[type="checkbox"]')) field.remove();
    // Nobody searched: all rows stand there.
    else if (control.matches('[type="search"]') && !shown[at]?.value.trim()) field.remove();
    else field.replaceWith(scope);
  });
  for (const idle of copy.querySelectorAll('button, a.btn, .dialog__actions, .report-cell-label, .preset-chips'))
    idle.remove();
  // The original is still in the page, and the same id would otherwise stand there twice.
  for (const named of [copy, ...copy.querySelectorAll('[id]')]) named.removeAttribute('id');
  // Counts the cells of each table's first row, where a spanning cell counts once. Tables with 4
  // and 8 cells give 8, hence landscape; the leading 0 covers a statement without tables.
  const widest = Math.max(0, ...[...copy.querySelectorAll('table')].map(({ rows }) => rows[0]?.cells.length ?? 0));
  copy.classList.add('printed-statement');
  copy.dataset.paper = widest > UPRIGHT_COLUMNS ? 'a4-landscape' : 'a4';
  return copy;
}

/**
 * A date field without a label that holds a day reads "Report date: " and the formatted day. An
 * empty one, or a list whose chosen text is empty, ends in "All", as does a missing control.
 */
function scopeOf(control: HTMLInputElement | HTMLSelectElement | undefined): string {
  const isList = control instanceof HTMLSelectElement;
  const placeholder = isList ? '' : control?.placeholder;
  // An empty label or placeholder falls through to the next name, which is why this uses `||`.
  const name = control?.ariaLabel || placeholder || say(control?.type === 'date' ? 'Report date' : 'Selected scope');
  const chosen = isList ? control.selectedOptions[0]?.text : control?.value;
  const isDay = !isList && control?.type === 'date' && chosen;
  return `${name}: ${(isDay ? fmt.date(chosen) : chosen) || say('All')}`;
}
