import { element } from '../../../core/element.ts';
import { html } from '../../../core/markup.ts';
import { inMarkup, type Phrase, say, tell } from '../../../core/phrases.ts';
import { BYTE_ORDER_MARK, csvCell } from '../../../shared/csv-cell.ts';
import { handOverExport } from '../../files/export-file.ts';
import { alike } from '../alike.ts';
import type { ImportProgress, RefusedRow } from './parts.ts';
import type { FileProblem } from './read-file.ts';

/** Shows how far an import is, along the foot of the shell, and lets the person stop it. */
export function importProgress(root: Element, total: number): ImportProgress {
  let isCancelled = false;
  const text = element('span', { role: 'status' });
  const stop = element('button', { type: 'button', class: 'btn' });
  tell(stop, 'Cancel the rest');
  const line = element('div', { class: 'import-line' }, text, stop);
  stop.addEventListener('click', () => {
    isCancelled = true;
    stop.disabled = true;
    tell(text, 'Stopping after this part…');
  });
  root.prepend(line);
  return {
    isCancelled: () => isCancelled,
    say(sent) {
      if (!isCancelled) tell(text, ['Importing… {sent} of {total} rows sent', { sent, total }]);
    },
    done: () => line.remove(),
  };
}

/** Names the rows that were not imported, and offers them as a file to correct. */
export function showImportRefusals(root: Element, kind: string, refused: readonly RefusedRow[]): void {
  root.querySelector('.import-refusals')?.remove();
  if (refused.length === 0) return;
  const download = element('button', { type: 'button', class: 'btn btn--primary', 'data-rows': '' });
  tell(download, 'Download the refused rows');
  download.addEventListener('click', () => {
    void handOverExport(BYTE_ORDER_MARK + refusedFile(refused), 'text/csv', `${kind}-refused-rows.csv`);
  });
  const heading: Phrase = ['{count} row(s) were not imported:', { count: refused.length }];
  openPanel(root, heading, linesOf(refused), download);
}

/** Names all that is wrong with a file of which nothing was imported: told one by one, each would take another try. */
export function showFileProblems(root: Element, problems: readonly FileProblem[]): void {
  root.querySelector('.import-refusals')?.remove();
  openPanel(root, 'Nothing was imported. Correct this in the file, then import it again:', linesOf(problems));
}

function openPanel(root: Element, heading: Phrase, lines: readonly HTMLElement[], ...buttons: HTMLElement[]): void {
  const panel = element('section', { class: 'import-refusals', role: 'alert' });
  panel.innerHTML = html`<h2>${inMarkup(heading)}</h2>
    <ul></ul>
    <div class="answers"><button type="button" class="btn" data-done>${inMarkup('Close')}</button></div>`;
  panel.querySelector('ul')?.append(...lines);
  panel.querySelector('.answers')?.prepend(...buttons);
  panel.querySelector('[data-done]')?.addEventListener('click', () => panel.remove());
  root.prepend(panel);
}

/** Nobody reads the numbers of a thousand rows: they are wrong in the same way. */
const MOST_PLACES = 10;

/** What is wrong with many rows in the same way is told once. */
const linesOf = (problems: readonly (FileProblem & { readonly name?: string })[]) =>
  alike(problems, ({ error, kind }) => kind ?? error).map(([{ row, name, error }, ...more]) => {
    const line = element('li', {});
    if (row !== null) {
      const place = element('b', {});
      tell(place, name ? ['Row {row} · {name}:', { row, name }] : ['Row {row}:', { row }]);
      line.append(place, ' ');
    }
    line.append(element('bdi', { 'data-no-i18n': '' }, error || say('refused')));
    const numbers = more.flatMap((other) => other.at ?? other.row ?? []);
    if (numbers.length > 0) {
      const also = element('span', {});
      const [places, count] = [numbers.slice(0, MOST_PLACES).join(', '), numbers.length - MOST_PLACES];
      tell(also, [
        count > 0 ? '(also in rows {places} and {count} more)' : '(also in rows {places})',
        { places, count },
      ]);
      line.append(' ', also);
    }
    return line;
  });

/** The refused rows with their cells, their number and the reason. */
export function refusedFile(refused: readonly RefusedRow[]): string {
  const columns = Object.keys(refused[0]?.values ?? {});
  const rows = refused.map(({ row, error, values = {} }) => {
    const cells = new Map<string, unknown>(Object.entries(values));
    return [...columns.map((column) => cells.get(column)), row, error];
  });
  return [[...columns, 'row', 'error'], ...rows].map((cells) => `${cells.map(csvCell).join(',')}\n`).join('');
}
