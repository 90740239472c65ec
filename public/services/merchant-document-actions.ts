/*
 * Draws a reviewed document on the screen and lets the person print it or get it as a PDF.
 * `reviewedDocumentActions` gives the markup of the buttons and `bindReviewedDocumentActions`
 * brings it to life, so the markup must be in the host first. A press reads the record anew, puts
 * the letterhead on it and hands it to `issueDocument` as a print or a file. Whether the host
 * still shows the same document is asked again along the way, because all of this takes time.
 */
import { isDecimal } from '../../packages/shared/exact-text.ts';
import { fmt } from '../core/fmt.ts';
import { html, safeHtml } from '../core/markup.ts';
import { part } from '../core/part.ts';
import { focusIfLost } from '../core/persons-place.ts';
import { inMarkup, type Phrase, tell } from '../core/phrases.ts';
import { toast } from '../core/toast.ts';
import { browserPlatform } from '../platform/browser-platform.ts';
import { type AccountingDocumentModel, holdsFigures } from '../shared/accounting-document.ts';
import { reasonOf } from '../shared/reason-of.ts';
import { deliverPdf, documentLease, documentPlatform } from './document-delivery.ts';
import { issueDocument } from './papers/issue-document.ts';
import { type DocumentIdentity, withPdfIdentity } from './papers/letterhead.ts';
import { statementFile } from './papers/party-statement.ts';
import { printAccountingDocumentModel } from './papers/print-statement.ts';
import { reviewedDocumentIdentity } from './papers/reviewed-letterhead.ts';
import { isDay, writtenCell, writtenDay } from './papers/written-document.ts';
import { authorizeReportAction } from './report-document-access.ts';

/** A document before the business's letterhead stands on it. */
export type DocumentContent = Omit<AccountingDocumentModel, 'business' | 'identity'>;

/**
 * The getters are called at every press and not when the buttons are bound, so a paper is made
 * from the record as it is then.
 */
export interface DocumentActions<Source> {
  isCurrent?: () => boolean;
  /** Reads the record anew. */
  getSource: () => Promise<Source>;
  /** Refuses what is no longer what the person saw. */
  getContent: (source: Source) => DocumentContent;
  getSettings: () => Promise<unknown>;
  /** The server reads for which the role needs a right. */
  reportPaths?: readonly string[];
}

/** Markup of the buttons that print a document or make a PDF of it. On a phone it is shared. */
export function reviewedDocumentActions(printLabel: string): string {
  // The click handler reads the action back from `data-document-action`: `print` prints, and any
  // other value makes a file.
  const button = (action: string, label: string) =>
    html`<button type="button" class="btn" data-document-action="${action}">${inMarkup(label)}</button>`;
  const buttons = browserPlatform().phone
    ? button('pdf', 'Share PDF')
    : button('print', printLabel) + button('pdf', 'Download PDF');
  return html`<div class="toolbar" data-document-actions>${safeHtml(buttons)}</div>
    <p role="status" aria-live="polite" data-document-status></p>`;
}

export function bindReviewedDocumentActions<Source>(
  host: HTMLElement,
  { isCurrent = () => true, getSource, getContent, getSettings, reportPaths }: DocumentActions<Source>,
): void {
  // Taken when the buttons are bound, so it stands for the moment at which this document was
  // shown.
  const lease = documentLease();
  const row = part(host, '[data-document-actions]');
  const status = part(host, '[data-document-status]');
  // All three must hold: the host is still in the page, the lease still stands and the caller
  // still calls the document current.
  const isActive = () => host.isConnected && lease() && isCurrent();
  let isBusy = false;

  function say(phrase: Phrase, isFailure = false): void {
    // The role is set before the text, so that a failure is announced as an alert and progress
    // only politely.
    status.setAttribute('role', isFailure ? 'alert' : 'status');
    tell(status, phrase);
  }

  const issue = (as: 'print' | 'file') =>
    issueDocument({
      as,
      // Both roads give a promise. Without report paths it holds a check that throws once the
      // document is no longer active.
      authorize: (actions) =>
        reportPaths
          ? authorizeReportAction(reportPaths, actions, { isCurrent: isActive })
          : Promise.resolve(() => mustBe(isActive())),
      async prepare() {
        const content = getContent(await getSource());
        const { identity, note } = await reviewedDocumentIdentity({ isCurrent: isActive, getSettings });
        // A hint for the person who sends the paper. It doesn't stand on it.
        if (note) toast(note);
        const model = brandedCommitmentModel(content, identity);
        // A print leaves without `pdf`, and that is how `issue` below tells the two apart.
        if (as === 'print') return { model, identity };
        // Loaded only when a PDF is wanted, so printing never waits for the renderer.
        const { renderAccountingPdf } = await import('./papers/accounting-pdf.ts');
        return { model, identity, pdf: await renderAccountingPdf(model) };
      },
      async issue({ model, identity, pdf }): Promise<Phrase> {
        if (!pdf) {
          printAccountingDocumentModel(model, identity);
          return 'Document prepared.';
        }
        const platform = documentPlatform();
        const { status: outcome } = await deliverPdf(pdf, fileName(model), {
          platform,
          isCurrent: isActive,
          action: platform.native ? 'share' : 'download',
        });
        // Closing the share sheet is a normal end and not a failure, so it gets a plain status.
        return outcome === 'canceled' ? 'Sharing canceled.' : 'PDF prepared.';
      },
    });

  row.addEventListener('click', async ({ target }) => {
    const button = target instanceof Element ? target.closest<HTMLElement>('[data-document-action]') : null;
    // `isBusy` is set before the first `await`, so a second press can't start another document
    // while one is being made.
    if (!button || isBusy || !isActive()) return;
    // Only the buttons that were enabled at the press are switched, so one that was disabled for
    // another reason stays so afterwards.
    const buttons = [...row.querySelectorAll('button')].filter(({ disabled }) => !disabled);
    const setBusy = (busy: boolean) => {
      isBusy = busy;
      for (const one of buttons) one.disabled = busy;
    };
    setBusy(true);
    say('Preparing document…');
    try {
      const done = await issue(button.dataset.documentAction === 'print' ? 'print' : 'file');
      // After the work the host may show something else, and then neither the outcome nor a
      // failure is written into it.
      if (isActive()) say(done);
    } catch (error) {
      if (isActive()) say(reasonOf(error), true);
    } finally {
      setBusy(false);
    }
    // Comes after `setBusy(false)`, because a disabled button can't take the focus.
    if (isActive()) focusIfLost(button);
  });
}

/** The document under the letterhead of the business. */
export function brandedCommitmentModel(content: DocumentContent, identity: DocumentIdentity): AccountingDocumentModel {
  // A paper must not go out without the name of its business, so a missing or empty one stops it
  // here.
  if (!identity?.name) throw new Error('Business identity is unavailable');
  return withPdfIdentity({ ...content, business: identity.name }, identity);
}

/** The document on the screen, with its days and amounts as screens write them. */
export function reviewedDocumentBody(model: DocumentContent): string {
  const { title, party, date, currency, notes, columns, rows, totals } = model;
  const written = (cell: unknown, at: number) => writtenCell(cell, at, model);
  const last = columns.length - 1;
  // Class of a column: `num` where it holds figures, `num sum` when it is also the last one,
  // otherwise empty.
  const figure = (at: number) => (holdsFigures(model, at) ? (at === last ? 'num sum' : 'num') : '');
  const head = columns.map((column, at) => html`<th scope="col" class="${figure(at)}">${inMarkup(column)}</th>`);
  // A phone shows what each line comes to beside its name, and the rest below with the names of the columns.
  const labels = columns.map((column, at) =>
    at === last ? '' : html`<span class="report-cell-label" aria-hidden="true">${inMarkup(column)}</span> `,
  );
  // The first cell becomes the row's heading, so the others are counted from 0 again and need `at
  // + 1` for their column. In a row of name, quantity and amount, the amount has `at` 1 and
  // belongs to column 2, the last.
  const line = ([name, ...others]: readonly unknown[]) => {
    const cells = others.map(
      (cell, at) =>
        html`<td class="${figure(at + 1) || lookOf(cell)}">${safeHtml(labels[at + 1])}<span dir="auto" data-no-i18n>${written(cell, at + 1)}</span></td>`,
    );
    return html`<tr><th scope="row" class="${lookOf(name)}" data-no-i18n>${written(name, 0)}</th>${safeHtml(cells.join(''))}</tr>`;
  };
  // Only decimal text is written as money. Anything else stands as it came, behind the currency:
  // `n/a` becomes `EUR n/a`.
  const total = ([label, amount]: readonly [string, string]) =>
    html`<div><dt>${inMarkup(label)}</dt><dd class="num" data-no-i18n>${isDecimal(amount) ? fmt.money(amount, currency, date) : `${currency} ${amount}`}</dd></div>`;
  return html`<h2 class="stmt-head" data-no-i18n>${title}</h2>
    <p data-no-i18n>${party}</p>
    <p data-no-i18n>${writtenDay(date)} · ${currency}</p>
    <p data-no-i18n>${notes}</p>
    <div class="table-wrap" data-columns="${head.length}" role="region" aria-label="Document detail" tabindex="0"><table class="table mobile-report-table">
      <thead><tr>${safeHtml(head.join(''))}</tr></thead>
      <tbody>${safeHtml(rows.map(line).join(''))}</tbody>
    </table></div>
    <dl class="record-fields">${safeHtml(totals.map(total).join(''))}</dl>`;
}

/** A day stays on one line. */
const lookOf = (cell: unknown) => (isDay(String(cell)) ? 'nowrap' : '');

/** Of an Urdu title its number is left. */
const fileName = ({ kind, party, title, date = '' }: DocumentContent) =>
  kind === 'statement' && party
    ? statementFile(party, date)
    : `${`${title}_${date}`.replace(/[^\w-]/g, '_').replace(/^_+/, '')}.pdf`;

/**
 * Stands in for the report check on documents that have no report paths.
 */
function mustBe(active: boolean): void {
  if (!active) throw new Error('The document has changed; review it again before printing.');
}
