import { fmt } from '../../core/fmt.ts';
import { withAllRows } from '../../core/long-list.ts';
import { esc, html, safeHtml } from '../../core/markup.ts';
import { inMarkup, say } from '../../core/phrases.ts';
import { type AccountingDocumentModel, holdsFigures } from '../../shared/accounting-document.ts';
import { fiscalMoment } from '../fiscal-date.ts';
import { type DocumentIdentity, identityFooterHtml, identityHeaderHtml } from './letterhead.ts';
import { placeLogo } from './loaded-logo.ts';
import { openPrintDialog, preparePrintArea } from './print-area.ts';
import { writtenAmount, writtenCell, writtenDay } from './written-document.ts';

export interface StatementPrint {
  /** The figures that are shown; nothing while they are still read. */
  ready: unknown;
  identity?: DocumentIdentity | null | undefined;
  /** Printed above the letterhead. */
  identityNote?: string;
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
  if (!ready || !isComplete(root)) throw new Error('Wait for a complete statement before printing.');
  const area = preparePrintArea(page);
  if (identity && !identity.name) throw new Error('Business identity is unavailable.');

  const copy = copyOf(root);
  const time = inMarkup([
    'Includes the displayed rows and selected scope. Generated {time}.',
    { time: fiscalMoment() },
  ]);
  const head = identity && html`<header>${safeHtml(identityHeaderHtml(identity, esc))}</header>`;
  const note = identity && identityNote && html`<p>${inMarkup(identityNote)}</p>`;
  copy.insertAdjacentHTML('afterbegin', `${note || ''}${head || ''}${html`<p class="statement-time">${time}</p>`}`);
  if (identity)
    copy.insertAdjacentHTML('beforeend', html`<footer>${safeHtml(identityFooterHtml(identity, esc))}</footer>`);

  area.replaceChildren(copy);
  placeLogo(copy);
  globalThis.ZarlenI18n?.applyTo(copy);
  for (const marked of [page.body, page.documentElement]) marked.setAttribute('data-print-statement', '');
  print();
}

/** Prints a document as a plain statement. `root` is the page on which it prints. */
export function printAccountingDocumentModel(
  model: AccountingDocumentModel,
  identity: DocumentIdentity | null | undefined,
  root: Pick<Window, 'document' | 'print'> = window,
): void {
  const { title, party, date, currency, notes, columns, rows, totals } = model;
  const section = root.document.createElement('section');
  const cells = (tag: 'th' | 'td', values: readonly unknown[]) =>
    safeHtml(
      values
        .map((value, at) => {
          const figure = holdsFigures(model, at) ? 'num' : '';
          return tag === 'th'
            ? html`<th class="${figure}">${inMarkup(String(value))}</th>`
            : html`<td class="${figure}" data-no-i18n><bdi>${writtenCell(value, at, model)}</bdi></td>`;
        })
        .join(''),
    );
  section.innerHTML = html`<h2 class="stmt-head">${inMarkup(title)}</h2>
    <p data-no-i18n>${party}</p>
    <p><bdi>${writtenDay(date)}</bdi> · <bdi>${currency}</bdi></p>
    <p>${notes}</p>
    <table><thead><tr>${cells('th', columns)}</tr></thead>
      <tbody>${safeHtml(rows.map((row) => html`<tr>${cells('td', row)}</tr>`).join(''))}</tbody></table>
    ${safeHtml(
      totals
        .map(
          ([label, amount]) =>
            html`<p class="statement-total"><span>${inMarkup(label)}:</span> <span class="num" data-no-i18n>${writtenAmount(amount, model)}</span></p>`,
        )
        .join(''),
    )}`;
  const print = root === window ? openPrintDialog : () => root.print();
  printDisplayedStatement(section, { ready: model, identity, document: root.document, print });
}

/** Without controls: what was chosen stands there as text. */
function copyOf(root: HTMLElement): HTMLElement {
  const copy = withAllRows(root, () => root.cloneNode(true)) as HTMLElement;
  const controls = 'input, select';
  // A copy forgets what was chosen.
  const shown = [...root.querySelectorAll<HTMLInputElement | HTMLSelectElement>(controls)];
  copy.querySelectorAll(controls).forEach((control, at) => {
    // With its name, which the words below say again.
    const field = control.closest('.f, label') ?? control.closest('.date-field') ?? control;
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
  for (const named of [copy, ...copy.querySelectorAll('[id]')]) named.removeAttribute('id');
  const widest = Math.max(0, ...[...copy.querySelectorAll('table')].map(({ rows }) => rows[0]?.cells.length ?? 0));
  copy.classList.add('printed-statement');
  copy.dataset.paper = widest > UPRIGHT_COLUMNS ? 'a4-landscape' : 'a4';
  return copy;
}

function scopeOf(control: HTMLInputElement | HTMLSelectElement | undefined): string {
  const isList = control instanceof HTMLSelectElement;
  const placeholder = isList ? '' : control?.placeholder;
  const name = control?.ariaLabel || placeholder || say(control?.type === 'date' ? 'Report date' : 'Selected scope');
  const chosen = isList ? control.selectedOptions[0]?.text : control?.value;
  const isDay = !isList && control?.type === 'date' && chosen;
  return `${name}: ${(isDay ? fmt.date(chosen) : chosen) || say('All')}`;
}
