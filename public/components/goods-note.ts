/*
 * Shows a note about goods in a dialog and prints it from there. `markupOf` draws the frame, the
 * table of lines is then drawn into the element marked `data-note`, and that same element is
 * handed to the printer. The print button and the line for problems stand outside it, so they
 * aren't part of what is handed over.
 */
import type { TrustedMarkup } from '../core/markup.ts';
import { part } from '../core/part.ts';
import { inMarkup, type Phrase, tell } from '../core/phrases.ts';
import { isOffline } from '../core/state.ts';
import { fmt, html, safeHtml } from '../core.ts';
import { printReviewedReport } from '../services/reviewed-report-print.ts';
import { reasonOf } from '../shared/reason-of.ts';
import { actionButton, serveActions } from './actions.ts';
import type { Identified } from './draw-rows.ts';
import type { Dialog } from './page.ts';
import { type Column, recordTable } from './record-table.ts';
import { factList } from './record-view.ts';

/** The paper that goes with goods. It posts nothing. */
export interface GoodsNote<Line extends object> {
  readonly title: string;
  readonly number: string;
  readonly facts: Parameters<typeof factList>[0];
  /** What the note says of itself. */
  readonly about: readonly Phrase[];
  /** What the table of the goods is called. */
  readonly label: string;
  readonly columns: readonly Column<Line>[];
  readonly lines: readonly Line[];
  /** On the button that prints it. */
  readonly print: string;
}

/** Shows such a note as it is printed. */
export function openGoodsNote<Line extends object>(dialog: Dialog, note: GoodsNote<Line>): void {
  const { el } = dialog.open(markupOf(note));
  const lines = recordTable<Line & Identified>(note.label, note.columns);
  // Rows need an id, so each line gets its position: "0", "1" and so on. Spread first, a line's
  // own `id` would be replaced by it.
  lines.draw(part(el, '[data-note]'), { rows: note.lines.map((line, at) => ({ ...line, id: String(at) })) });
  const problem = part(el, '[data-problem]');
  serveActions(dialog, el, {
    async print() {
      // Clears what an earlier try said.
      problem.hidden = true;
      try {
        await printReviewedReport(part(el, '[data-note]'), {
          ready: true,
          isCurrent: dialog.active,
          // Settings are read through the dialog when the printer asks for them, not when the note
          // opens.
          getSettings: () => dialog.get('/settings'),
          offline: isOffline(),
        });
      } catch (error) {
        // Once the dialog is no longer active, its problem line is of no use to anybody. Caught
        // here, the error doesn't reach `serveActions`, which would show it as a toast.
        if (!dialog.active()) return;
        problem.hidden = false;
        tell(problem, 'Print unavailable:', reasonOf(error));
      }
    },
  });
}

/**
 * `never` fits because neither columns nor lines are used here, so a note of any kind of line can
 * be passed.
 */
function markupOf({ title, number, facts, about, print }: Omit<GoodsNote<never>, 'columns' | 'lines'>): string {
  return html`<div class="dialog">
    <div class="dialog" data-note>
      <div class="dialog__head">
        <h2 class="stmt-head">${inMarkup(title)} <bdi class="nowrap" data-no-i18n>${number}</bdi></h2>
        <button type="button" class="btn btn--ghost" data-close>${inMarkup('Close')}</button>
      </div>
      ${safeHtml(factList(facts))}
      <p class="muted">${safeHtml(about.map((sentence) => html`${inMarkup(sentence)}`).join(' '))}</p>
    </div>
    <p class="report-error" data-problem role="alert" hidden></p>
    <div class="dialog__actions">
      ${safeHtml(actionButton('print', print, { icon: 'printer', isMain: true }))}
    </div>
  </div>`;
}

/** A count of goods, of which only the word is translated. */
export const unitsOf = (quantity: string): TrustedMarkup =>
  safeHtml(html`<bdi data-no-i18n>${quantity}</bdi> ${inMarkup('units')}`);

/** A day as papers write it. */
export const dayOnPaper = (day: string): TrustedMarkup =>
  safeHtml(html`<time datetime="${day}" data-no-i18n>${fmt.date(day)}</time>`);
