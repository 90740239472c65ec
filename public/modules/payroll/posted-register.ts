/*
 * Lists the runs that are posted or paid and name a journal entry, each row first with a waiting
 * text and then with figures from a second, fuller reading. Rows are confirmed in groups of four,
 * and the export and document buttons fetch their runs through the same grouping and the same
 * `read`. That shared `read` keeps compensation answers by path and refuses once the place has
 * left the page. A row whose reading fails shows its own alert and a Retry button, so the other
 * rows go on.
 */
import { actionButton, serveActions } from '../../components/actions.ts';
import type { Page } from '../../components/page.ts';
import { inMarkup, ownText, say } from '../../core/phrases.ts';
import { fmt, html, safeHtml } from '../../core.ts';
import { isFilledText } from '../../services/answers/answer-reading.ts';
import {
  type PayrollCsvRow,
  type PayrollEntry,
  readPayrollRegisterRow,
} from '../../services/papers/payroll-register.ts';
import { pageMoney } from '../../shared/money.ts';
import { reasonOf } from '../../shared/reason-of.ts';
import { documentButtons, payrollDocuments } from './documents.ts';
import { periodText, type RunRow, readRuns, runPath } from './run-rows.ts';

/** So many runs are read at a time. */
const AT_ONCE = 4;

/** The wages that are in the books. Each run is read again, and says for itself when it doesn't add up. */
export async function openPostedRegister(page: Page, host: HTMLElement): Promise<void> {
  // Status alone isn't enough: a posted run without a filled entry id is dropped here, and so from
  // the documents as well, which go over the same `runs`.
  const runs = readRuns(await page.get('/payroll/summary')).filter(
    ({ status, journal_entry_id }) => (status === 'posted' || status === 'paid') && isFilledText(journal_entry_id),
  );
  const isOff = runs.length === 0;
  const place = document.createElement('div');
  place.innerHTML = html`<p class="muted">${inMarkup('Latest 100 runs; calculated and reversed runs are excluded. Accrued wages and recorded cash settlement are shown separately.')}
      ${inMarkup('Each row confirms its saved currency and current settlement.')}</p>
    <div class="card__actions">${safeHtml(actionButton('csv', 'Export register CSV', { icon: 'file', isOff }))}
      ${safeHtml(documentButtons('register', isOff))}</div>
    <p role="status" data-document-status></p>
    <div class="table-wrap" data-columns="${HEADINGS.length}" role="region" tabindex="0" aria-label="Posted payroll register">
      <table class="table mobile-report-table">
        <thead><tr>${safeHtml(HEADINGS.map((title, at) => html`<th scope="col" class="${FIGURES.includes(at) ? 'num' : ''}">${inMarkup(title)}</th>`).join(''))}</tr></thead>
        <tbody>${safeHtml(isOff ? html`<tr><td colspan="${HEADINGS.length}">${inMarkup('No posted payroll runs.')}</td></tr>` : runs.map(rowMarkup).join(''))}</tbody>
      </table>
    </div>`;
  // The summary was awaited, so the person may have left in the meantime; the host then keeps what
  // it shows.
  if (!page.active()) return;
  host.replaceChildren(place);

  const isShown = () => place.isConnected && page.active();
  /** Employees are in many runs, and their pay is read once. */
  const histories = new Map<string, Promise<unknown>>();
  // Throwing, rather than returning nothing, stops a longer reading at its next request once the
  // place is gone.
  async function read(path: string): Promise<unknown> {
    if (!isShown()) throw new Error('The payroll review changed');
    if (!path.endsWith('/compensation')) return page.get(path);
    // The promise is kept, not its answer, so two runs of one group that ask for the same employee
    // at the same moment share a single request.
    const known = histories.get(path) ?? page.get(path);
    histories.set(path, known);
    // A failed reading is forgotten so that a later one can ask again. The caller still meets the
    // failure, because `known` itself is returned.
    known.catch(() => histories.delete(path));
    return known;
  }

  async function confirmRow(run: RunRow): Promise<void> {
    const row = place.querySelector(`[data-record="${run.id}"]`);
    if (!row || !isShown()) return;
    row.innerHTML = headOf(run) + waiting();
    try {
      const confirmed = await readPayrollRegisterRow(run, read, pageMoney(), isShown);
      // Without a confirmed row the waiting text stays as it is.
      if (confirmed) row.innerHTML = headOf(run) + cellsOf(confirmed);
    } catch (error) {
      row.innerHTML = html`${safeHtml(headOf(run))}<td colspan="${HEADINGS.length - 1}"><span role="alert">${say(reasonOf(error))}</span>
        ${safeHtml(actionButton('again', 'Retry'))}</td>`;
    }
  }

  // Ten runs go as 4, 4 and 2, each group starting when the one before is done, and the results
  // keep the order of `runs`. One rejection ends the whole walk. `confirmRow` turns a failed
  // reading into a row of its own, but for the documents a single unreadable run fails the whole
  // set.
  async function inGroups<Result>(work: (run: RunRow) => Promise<Result>): Promise<Result[]> {
    const done: Result[] = [];
    for (let at = 0; at < runs.length; at += AT_ONCE) {
      if (!isShown()) throw new Error('The payroll review changed');
      done.push(...(await Promise.all(runs.slice(at, at + AT_ONCE).map(work))));
    }
    return done;
  }

  // Each run is read in full at the time the documents ask for it, and goes with its summary from
  // the list.
  const documents = payrollDocuments(page, () =>
    inGroups(async (summary): Promise<PayrollEntry> => ({ run: await read(runPath(summary.id)), summary })),
  );
  serveActions(page, place, {
    ...documents(() => place),
    async again(id) {
      // A retry reads compensation afresh, for the other employees too, instead of reusing answers
      // from before the failure.
      histories.clear();
      const run = runs.find((one) => one.id === id);
      if (run) await confirmRow(run);
    },
  });
  // Who has gone to another tab needs no more of them.
  await inGroups(confirmRow).catch(() => undefined);
}

/**
 * The order must match the cells of `cellsOf`, and `FIGURES` counts into it from zero: 2, 3 and 4
 * are Gross, Tax and Net accrued.
 */
const HEADINGS = ['Run / period', 'Currency', 'Gross', 'Tax', 'Net accrued', 'Cash settlement'] as const;
/** Which of them stand above figures. */
const FIGURES: readonly number[] = [2, 3, 4];

const headOf = (run: RunRow) =>
  html`<th scope="row">${ownText(run.run_no)}<div class="cell-below">${ownText(periodText(run))}</div></th>`;

/**
 * The run's heading cell fills the first of the six columns, so this one spans the other five.
 */
const waiting = () =>
  html`<td colspan="${HEADINGS.length - 1}"><span role="status">${inMarkup('Confirming saved payroll amounts…')}</span></td>`;

const rowMarkup = (run: RunRow) => html`<tr data-record="${run.id}">${safeHtml(headOf(run) + waiting())}</tr>`;

/**
 * Gives the five cells after the row's heading. Amounts are formatted in the row's own currency,
 * not in that of the page.
 */
function cellsOf(row: PayrollCsvRow): string {
  const label = (title: string) =>
    safeHtml(html`<span class="report-cell-label" aria-hidden="true">${inMarkup(title)}</span> `);
  const figure = (title: 'Gross' | 'Tax' | 'Net accrued') =>
    html`<td class="num">${label(title)}${fmt.amount(row[title], row.Currency)}</td>`;
  const settled = {
    settled: fmt.amount(row['Cash settled'], row.Currency),
    left: fmt.amount(row['Net remaining'], row.Currency),
  };
  // The time under the settlement is the browser's clock when the cells are drawn, which is after
  // the run was read.
  return html`<td>${label('Currency')}${ownText(row.Currency)}</td>
    ${safeHtml(figure('Gross') + figure('Tax') + figure('Net accrued'))}
    <td>${label('Cash settlement')}${inMarkup(['Recorded {settled} · Remaining {left}', settled])}
      <div class="cell-below">${inMarkup(['Read at {time}', { time: fmt.time(new Date().toISOString()) }])}</div></td>`;
}
