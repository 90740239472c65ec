/*
 * Shows the reports for a range of days, from the server's sections or, without a connection, from
 * the device's own book. `chosen` is the range asked for; `shown` is the source and range of what
 * stands complete on the screen, and printing depends on it. Chips and date fields both go through
 * choose(), which loads the statement again. A section that fails leaves the others standing but
 * keeps the report from being printed.
 */
import { actionButton, serveActions } from '../components/actions.ts';
import { phoneFilters } from '../components/filters.ts';
import { keyFigure } from '../components/key-figures.ts';
import { definePage, fromServer } from '../components/page.ts';
import { pageHead, pageName } from '../components/page-head.ts';
import { presetName, statementHeader } from '../components/statements/statement-header.ts';
import { element } from '../core/element.ts';
import { part } from '../core/part.ts';
import { inMarkup } from '../core/phrases.ts';
import { html, isOffline, safeHtml } from '../core.ts';
import { browserPlatform } from '../platform/browser-platform.ts';
import { refuse } from '../services/answers/answer-reading.ts';
import { readLocalFinancialReport, reportMajor } from '../services/canonical-report.ts';
import { summaryCurrency } from '../services/financial-summary.ts';
import { renderReportFailure } from '../services/report-state.ts';
import { printReviewedReport } from '../services/reviewed-report-print.ts';
import { listen } from '../shared/events.ts';
import type { PageFunction } from '../shared/page.ts';
import { loadingMarkup, ownStatement } from './ledger/statement-tab.ts';
import { dateField } from './ledger/statement-table.ts';
import type { ReportScope } from './reports/report-answers.ts';
import {
  type ChosenRange,
  isPreset,
  presetRange,
  RANGE_PRESETS,
  type ReportRange,
  rememberedRange,
  rememberRange,
  typedRange,
} from './reports/report-range.ts';
import { SECTIONS, VALUATION } from './reports/report-sections.ts';

/** Whatever is posted anywhere makes the figures on the screen old. */
const CHANGES = ['zarlen:server-write', 'zarlen:remote-change'] as const;
/** With the connection it changes which book answers: the server's or the device's. */
const CONNECTIONS = ['online', 'offline'] as const;

/** The reports of a range of days; for one earlier day, what the stock was then. */
export const reportsPage: PageFunction = async (view, params) => {
  // Any other section, 'inventory' included, goes to the detailed reports. The history page is
  // imported only when it is asked for.
  if (params.get('section') !== 'inventory-history') return detailedReports(view, params);
  await (await import('./inventory-history.ts')).inventoryHistoryPage(view, params);
};

/** How a range of days went, and what the stock is worth now: from the ledger or, without a connection, from this device's book. */
const detailedReports = definePage(async (page) => {
  const { root, params } = page;
  // Days in the address come first, then the remembered range, then this month. Later on,
  // undefined stands for typed days that make no usable range.
  let chosen: ChosenRange | undefined =
    typedRange(params.get('from'), params.get('to')) ?? rememberedRange() ?? presetRange('This Month');
  /** What is on the screen whole: it can be printed. */
  let shown: { readonly source: 'displayed' | 'localSummary'; readonly range: ReportRange } | undefined;

  root.innerHTML = pageMarkup(chosen);
  const body = part(root, '[data-report-body]');
  const [from, to] = [part<HTMLInputElement>(root, '#repFrom'), part<HTMLInputElement>(root, '#repTo')];
  const [print, pdf] = [
    part<HTMLButtonElement>(root, '#printReport'),
    part<HTMLButtonElement>(root, '#export30DayPdfBtn'),
  ];
  Object.assign(pdf.dataset, { reportSource: 'thirtyDay', reportActions: 'print,export' });

  // Called with nothing, it turns both buttons off. Printing works from either source, the PDF
  // only while the server's figures are shown.
  function report(now?: typeof shown): void {
    shown = now;
    print.disabled = !now;
    pdf.disabled = now?.source !== 'displayed';
    Object.assign(print.dataset, {
      reportSource: isOffline() ? 'localSummary' : 'displayed',
      reportActions: 'print,export',
    });
    // Runs after the disabled states and marks are set; earlier it would go over the buttons in
    // their former state.
    globalThis.ZarlenBusinessAccess?.apply([root]);
  }

  const statement = ownStatement(page, body, async ({ active, get, isRenewal }) => {
    // In a busy shop the figures are read all the time: what is on the screen can be printed meanwhile.
    if (!isRenewal || isOffline()) report();
    // Refused only after report() has cleared `shown`, so loading an impossible range leaves
    // nothing to print.
    const { range } = chosen ?? refuse('Choose a real date range with From before To');
    const scope = { ...range, currency: summaryCurrency() ?? '' };
    if (isOffline()) {
      body.innerHTML = deviceMarkup(scope);
      return report({ source: 'localSummary', range });
    }
    // Waits for all sections even if some fail, and keeps their order, so `answers[at]` belongs to
    // the section at the same place.
    const answers = await Promise.allSettled(SECTIONS.map(({ path }) => get(path(range))));
    // The answers may come after the page was left or another load began. They must not overwrite
    // what is there by then.
    if (!active()) return;
    body.innerHTML = statementHeader({ title: inMarkup('Detailed Reports'), isTitled: true, ...scope });
    // All sections are drawn by `map` before `every` looks at the results. Calling `every` with
    // the drawing itself would stop at the first failure and leave out the sections after it.
    const isWhole = SECTIONS.map(({ title, draw }, at) => {
      const card = element('section', { class: 'card' });
      card.dataset.report = title;
      card.innerHTML = html`<h3>${inMarkup(title)}</h3><div></div>`;
      body.append(card);
      const place = part(card, 'div');
      const answer = answers[at];
      try {
        // A failed request is thrown into the same catch as a failed drawing, so both show the
        // failure in their own card, with loading as the way to try again.
        if (answer?.status !== 'fulfilled') throw answer?.reason;
        draw(place, answer.value, scope);
        return true;
      } catch (error) {
        renderReportFailure(place, error, statement.load);
        return false;
      }
    }).every(Boolean);
    report(isWhole ? { source: 'displayed', range } : undefined);
  });

  // An undefined range is loaded too, so that the refusal appears on the page. It releases all
  // chips and isn't remembered.
  function choose(now: ChosenRange | undefined): Promise<void> {
    chosen = now;
    for (const chip of root.querySelectorAll<HTMLElement>('[data-preset]')) {
      chip.ariaPressed = String(chip.dataset.preset === now?.preset);
    }
    if (now) rememberRange(now);
    return statement.load();
  }
  for (const field of [from, to]) field.addEventListener('change', () => choose(typedRange(from.value, to.value)));
  part(root, '.preset-chips').addEventListener('click', ({ target }) => {
    const preset = target instanceof Element && target.closest<HTMLElement>('[data-preset]')?.dataset.preset;
    if (!isPreset(preset)) return;
    const now = presetRange(preset);
    for (const [field, day] of [
      [from, now.range.from],
      [to, now.range.to],
    ] as const) {
      field.value = day;
      // Setting a value from code fires no event, so listeners for 'input' are told here. A
      // 'change' event would run the fields' own handler and load a second time.
      field.dispatchEvent(new Event('input'));
    }
    void choose(now);
  });
  // The window outlives the page; the signal ties these listeners to the page's life.
  const { signal } = page;
  for (const change of CONNECTIONS) listen(window, change, () => void statement.load(), { signal });
  // A write elsewhere only renews the figures, so the report can still be printed meanwhile. A
  // change of connection loads afresh, because the source itself changes.
  for (const change of CHANGES) {
    listen(window, change, () => statement.renew(), { signal });
  }

  serveActions(page, root, {
    print() {
      // Noted at the click and compared again through isCurrent. The range is compared as an
      // object: a renewal passes on the one in `chosen` and still counts as current, while a load
      // that clears `shown` doesn't.
      const ready = shown;
      return printReviewedReport(body, {
        ready,
        reportSource: ready?.source ?? 'displayed',
        isCurrent: () => page.active() && shown?.source === ready?.source && shown?.range === ready?.range,
        getSettings: () => page.get('/settings'),
        offline: isOffline(),
      });
    },
    pdf: async () => (await import('./pdfReport.ts')).export30DayPDFReport(page),
  });
  await statement.load();
  // The valuation card exists only after loading, so scrolling to it has to wait until here.
  if (params.get('section') !== 'inventory') return;
  // A page that has just opened stands at its top first.
  browserPlatform().timers.after(0, () => body.querySelector(`[data-report="${VALUATION}"]`)?.scrollIntoView());
}, fromServer);

/**
 * Both buttons start disabled; report() enables them once there is something to print.
 */
function pageMarkup({ preset, range }: ChosenRange): string {
  const head = pageHead({
    title: pageName('detailedreports'),
    about: 'Sales, customers and stock for the days you choose',
    buttons:
      actionButton('pdf', 'Export 30-Day PDF', { icon: 'download', id: 'export30DayPdfBtn', isOff: true }) +
      actionButton('print', 'Print displayed report', { icon: 'printer', id: 'printReport', isOff: true }),
  });
  const chips = Object.keys(RANGE_PRESETS).map(
    (name) =>
      html`<button type="button" class="chip chip--btn" data-preset="${name}" aria-pressed="${name === preset}">${presetName(name)}</button>`,
  );
  return html`${safeHtml(head)}
    <div class="toolbar stmt-header__controls" role="group" aria-label="Report period">
      <div class="preset-chips">${safeHtml(chips.join(''))}</div>
      ${safeHtml(phoneFilters(dateField('repFrom', 'From date', 'From date', range.from), dateField('repTo', 'To date', 'To date', range.to)))}
    </div>
    <div data-report-body>${safeHtml(loadingMarkup())}</div>`;
}

function deviceMarkup(scope: ReportScope): string {
  const { currency, revenueMinor, otherIncomeMinor, expensesMinor, netMinor } = readLocalFinancialReport(scope);
  // The header takes its currency from the scope, so figures from a book in another currency must
  // not appear under it.
  if (currency !== scope.currency) refuse('Report currency changed');
  // Amounts arrive as text in minor units and are converted only for display. Other income gets a
  // tile unless it is exactly '0'.
  const tile = (label: string, minor: string) => keyFigure(label, reportMajor(minor, currency));
  return html`${safeHtml(statementHeader({ title: inMarkup('Detailed Reports'), isTitled: true, ...scope, device: true }))}
    <div class="kpis">${safeHtml(
      tile('Revenue', revenueMinor) +
        tile('Expenses including cost of sales', expensesMinor) +
        (otherIncomeMinor === '0' ? '' : tile('Other income', otherIncomeMinor)) +
        tile('Net income', netMinor),
    )}</div>
    <p class="muted">${inMarkup('What sells best, and to whom, needs a connection.')}</p>`;
}
