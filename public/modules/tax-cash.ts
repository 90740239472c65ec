/*
 * Shows the tax return and the cash flow of one period and redraws both when the period or the
 * books change. The fields become a query string, which renderTaxAndCash checks, sends to both
 * reports and hands to each report's own reader. Each panel loads and fails by itself, so one
 * report can stand while the other shows an error. Answers may arrive out of order, so each
 * drawing has a token in newest and is dropped once a later one has started. Printing and CSV use
 * the rows that were read together with the figures on the screen.
 */
import { monthDays } from '../../packages/shared/calendar-day.ts';
import { actionButton, serveActions } from '../components/actions.ts';
import { anyPlace, definePage, fromServer, type Place } from '../components/page.ts';
import { pageHead } from '../components/page-head.ts';
import { recordTable } from '../components/record-table.ts';
import { addStyle } from '../core/add-style.ts';
import { keepingFocus } from '../core/keep-focus.ts';
import { part } from '../core/part.ts';
import { inMarkup } from '../core/phrases.ts';
import { html, isOffline, safeHtml } from '../core.ts';
import { fieldsOf, isList, refuse } from '../services/answers/answer-reading.ts';
import { downloadCSV } from '../services/files/csv-exporter.ts';
import { financialDate, summaryCurrency } from '../services/financial-summary.ts';
import { fiscalToday } from '../services/fiscal-date.ts';
import { adaptReportTables } from '../services/mobile-report.ts';
import { issueDocument } from '../services/papers/issue-document.ts';
import { authorizeReportAction, reportSources } from '../services/report-document-access.ts';
import { renderReportFailure } from '../services/report-state.ts';
import { printReviewedReport } from '../services/reviewed-report-print.ts';
import { keepFresh } from '../services/sync/keep-fresh.ts';
import { type Period, taxCashMonth } from '../services/tax-cash-contract.ts';
import { codeOf } from '../shared/reason-of.ts';
import look from '../styles/statement.css';
import { dateField } from './ledger/statement-table.ts';
import { cashFlow } from './tax-cash/cash-flow.ts';
import type { PeriodReport } from './tax-cash/report-panel.ts';
import { taxReturn } from './tax-cash/tax-return.ts';

/**
 * The order here is the order of the panels on the page. The source of each report ties it to its
 * panel, and drawing needs a panel for each of them.
 */
const REPORTS: readonly PeriodReport[] = [taxReturn, cashFlow];

/** The tax and the cash of a period, side by side. */
export const taxCashPage = definePage(async (page) => {
  const { root, params } = page;
  const asked = firstPeriod(params);
  addStyle(look);
  root.innerHTML = pageMarkup(asked);
  const field = (id: string) => part<HTMLInputElement>(root, `#${id}`);
  const [month, from, to] = [field('taxCashMonth'), field('taxCashFrom'), field('taxCashTo')];
  // The query last asked for. The refresh below uses it instead of the fields, so a day that is
  // half typed doesn't change the period.
  let shown = '';
  const render = (query: Readonly<Record<string, string>> = { from: from.value, to: to.value }) => {
    shown = String(new URLSearchParams(query));
    return renderTaxAndCash(root, shown, page);
  };

  month.addEventListener('change', () => {
    const days = monthDays(month.value);
    // A month without days, such as a cleared field, is passed on as it is, and readPeriod judges
    // it.
    if (!days) return render({ month: month.value });
    for (const [input, day] of [
      [from, days.start],
      [to, days.end],
    ] as const) {
      input.value = day;
      // Setting a value from code fires no event, so input is sent for whatever listens to the
      // field. A change event would set off the listeners below and draw the reports again for
      // each field.
      input.dispatchEvent(new Event('input'));
    }
    return render();
  });
  for (const input of [from, to]) {
    input.addEventListener('change', () => {
      // The month can be chosen again where the days are another period now.
      const days = monthDays(to.value.slice(0, 7));
      // The month is shown only when the days cover it whole: 2024-02-01 to 2024-02-29 gives
      // 2024-02, while 2024-02-01 to 2024-02-15 leaves it blank.
      month.value = days?.start === from.value && days.end === to.value ? to.value.slice(0, 7) : '';
      return render();
    });
  }
  await render();
  // Somebody may be typing another day meanwhile.
  keepFresh(page, () => renderTaxAndCash(root, shown, page, true));
}, fromServer);

/** The newest drawing of each page. */
const newest = new WeakMap<Element, object>();

/**
 * Reads both reports anew, for a `month` or for the days `from` and `to`, and draws each when it comes. Where only the books have
 * changed, the figures of before stand until then.
 */
export async function renderTaxAndCash(
  root: HTMLElement,
  query: string,
  place: Place = anyPlace(fromServer()),
  isRenewal = false,
): Promise<void> {
  // An empty object serves as the token, since no two objects are equal. From here on, an older
  // drawing of the same root is no longer current.
  const drawing = {};
  newest.set(root, drawing);
  const panels = REPORTS.flatMap((report) => {
    const panel = root.querySelector<HTMLElement>(`[data-period-report="${report.source}"]`);
    return panel ? [{ panel, report }] : [];
  });
  if (panels.length < REPORTS.length) return;
  const currency = summaryCurrency();
  // Asked again after each wait. A drawing is outdated when a newer one began, the page was left,
  // a panel was taken out of the document or the currency changed meanwhile.
  const isCurrent = () =>
    newest.get(root) === drawing &&
    place.active() &&
    panels.every(({ panel }) => panel.isConnected) &&
    summaryCurrency() === currency;
  // Leaves out isRenewal, so a retry shows the loading text in place of the error.
  const retry = () => renderTaxAndCash(root, query, place);

  await Promise.all(
    panels.map(async ({ panel, report }) => {
      // Replaces the panel's content and returns the status element, which the failure path below
      // fills with its message.
      const showState = () => {
        panel.innerHTML = html`<h2>${inMarkup(report.heading)}</h2><div role="status">${inMarkup('Loading…')}</div>`;
        return part(panel, '[role="status"]');
      };
      if (!isRenewal) showState();
      try {
        // Read inside the try, so a period that is refused appears as an error in the panel and
        // doesn't reject the whole drawing.
        const period = readPeriod(query);
        const answer = await place.get(`${report.path}?${query}`);
        if (isCurrent()) {
          // The answer is read before the panel is touched. If it is refused, the catch below
          // takes over without a half-drawn report.
          const drawn = report.read(answer, currency ?? '', period);
          keepingFocus(panel, () => drawReport(place, panel, report, drawn, isCurrent));
          // Runs after drawing, because the buttons it serves must already be in the panel.
          drawn.serve?.(place, panel, retry);
        }
      } catch (error) {
        if (!isCurrent()) return;
        // Also on a renewal the old figures give way to the error here. The role is taken off
        // after the element was found by it.
        const state = showState();
        state.role = null;
        renderReportFailure(state, error, retry);
        if (codeOf(error) === 'CASH_FLOW_CLASSIFICATION_REQUIRED') await drawReview(place, panel, query, isCurrent);
      }
    }),
  );
}

function drawReport(
  place: Place,
  panel: HTMLElement,
  { source }: PeriodReport,
  { markup, fileName, rows }: ReturnType<PeriodReport['read']>,
  isCurrent: () => boolean,
): void {
  const buttons =
    actionButton('print', 'Print', { icon: 'printer' }) + actionButton('csv', 'CSV', { icon: 'download' });
  panel.innerHTML = html`${safeHtml(markup)}<div class="toolbar" data-issue>${safeHtml(buttons)}</div>`;
  const issue = part(panel, '[data-issue]');
  // Printing asks for two rights and CSV for one. They are written onto the buttons before the
  // access rules are applied to the panel.
  const needs = { print: 'print,export', csv: 'export' } as const;
  for (const [name, reportActions] of Object.entries(needs)) {
    Object.assign(part(issue, `[data-act="${name}"]`).dataset, { reportSource: source, reportActions });
  }
  adaptReportTables(panel);
  globalThis.ZarlenBusinessAccess?.apply([panel]);
  serveActions(place, issue, {
    print: () =>
      printReviewedReport(panel, {
        ready: rows,
        reportSource: source,
        isCurrent,
        getSettings: () => place.get('/settings'),
        offline: isOffline(),
      }),
    // Does nothing once the figures are outdated. The right to export is asked for at the press,
    // with the connection as it is then.
    csv: () =>
      isCurrent() &&
      issueDocument({
        as: 'file',
        authorize: (actions) =>
          authorizeReportAction(reportSources(source), actions, { isCurrent, offline: isOffline() }),
        prepare: () => rows,
        issue: () => downloadCSV(fileName, rows),
      }),
  });
}

/** The journals that keep the cash flow from being told. That it can't be told is said already. */
async function drawReview(place: Place, panel: HTMLElement, query: string, isCurrent: () => boolean): Promise<void> {
  // A failed request gives undefined instead of an error of its own, since the panel already says
  // why the cash flow is missing.
  const answer = await place.get(`/reports/cash-flow/review?${query}`).catch(() => undefined);
  const { items } = fieldsOf(answer);
  if (!isCurrent() || !isList(items) || items.length === 0) return;
  // The position serves as the row's id and, being written last, replaces any id that came with
  // the item.
  const rows = items.map((item, at) => ({ ...fieldsOf(item), id: String(at) }));
  const table = recordTable<Record<string, unknown> & { readonly id: string }>('Journals to review', [
    { title: 'Date', cell: ({ date }) => String(date ?? '') },
    { title: 'Reference', cell: ({ reference, entry_id }) => String(reference || entry_id || ''), isCode: true },
    { title: 'Source', cell: ({ source_type }) => String(source_type ?? '') },
    { title: 'Why', cell: ({ reason }) => inMarkup(String(reason ?? '')) },
  ]);
  // Added at the end, because assigning innerHTML would rebuild the error above and lose the
  // listeners on it.
  panel.insertAdjacentHTML('beforeend', html`<h3>${inMarkup('Journals to review')}</h3>`);
  table.draw(panel, { rows });
}

/**
 * Takes the days from the address if both are there, else the month, else the current fiscal
 * month: a today of 2024-05-17 gives 2024-05. One day without the other is refused.
 */
function firstPeriod(params: URLSearchParams): Period {
  const month = taxCashMonth(params.get('month') ?? fiscalToday().slice(0, 7));
  const [from, to] = [params.get('from'), params.get('to')];
  if (from === null && to === null) return month;
  return from && to ? { from, to } : refuse('Provide both cash-flow From and To dates.');
}

function readPeriod(query: string): Period {
  const asked = new URLSearchParams(query);
  // Sorting makes the order of the names irrelevant, while an extra or repeated one still shows:
  // from, from and to join as "from,from,to" and are refused. A month together with days is
  // refused too.
  const names = [...asked.keys()].sort().join();
  if (asked.has('month'))
    return names === 'month' ? taxCashMonth(asked.get('month') ?? '') : refuse('Choose a valid month');
  if (names !== 'from,to') refuse('Choose one complete date range.');
  const [from = '', to = ''] = [asked.get('from') ?? '', asked.get('to') ?? ''];
  // A day must come back from financialDate unchanged. Days written year first compare rightly as
  // text, and from may equal to, for a period of one day.
  if (financialDate(from) !== from || financialDate(to) !== to || from > to) {
    refuse('Choose valid From and To dates in order.');
  }
  return { from, to };
}

function pageMarkup({ from, to }: Period): string {
  const head = pageHead({ title: 'Tax Return & Cash Flow', about: 'The tax and the cash of the days you choose' });
  const panels = REPORTS.map(({ source }) => html`<section class="card" data-period-report="${source}"></section>`);
  return html`${safeHtml(head)}
    <section class="card toolbar stmt-header__controls" role="group" aria-label="Period">
      <label class="f">${inMarkup('Month preset')}<input type="month" id="taxCashMonth" value="${to.slice(0, 7)}"></label>
      ${safeHtml(dateField('taxCashFrom', 'From', 'From', from) + dateField('taxCashTo', 'To', 'To', to))}
    </section>
    ${safeHtml(panels.join(''))}`;
}
