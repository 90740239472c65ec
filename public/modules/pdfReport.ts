/*
 * Prints two kinds of paper: a summary of the last thirty days, and a single ledger statement.
 * Both go through `issueDocument` with the same three steps: authorize, prepare the letterhead
 * identity together with the content, then print. The summary is built here from several server
 * reports, while a statement is drawn by the code of its own tab into an element that is not on
 * the page. Errors of the summary reach the caller; those of a statement end as a message to the
 * person.
 */
import { keyFigure } from '../components/key-figures.ts';
import type { Page, Place } from '../components/page.ts';
import { recordTable } from '../components/record-table.ts';
import { element } from '../core/element.ts';
import { inMarkup, ownText, say } from '../core/phrases.ts';
import { fmt, html, isAway, safeHtml } from '../core.ts';
import { fieldsOf } from '../services/answers/answer-reading.ts';
import { reportAverage, reportMargin } from '../services/canonical-report.ts';
import { summaryCurrency } from '../services/financial-summary.ts';
import { addCalendarDays, fiscalToday } from '../services/fiscal-date.ts';
import { issueDocument } from '../services/papers/issue-document.ts';
import { printDisplayedStatement } from '../services/papers/print-statement.ts';
import { reviewedDocumentIdentity } from '../services/papers/reviewed-letterhead.ts';
import { authorizeReportAction, reportSources } from '../services/report-document-access.ts';
import { costsWaitNote } from '../services/reports/costs-waiting.ts';
import { reasonOf } from '../shared/reason-of.ts';
import { drawGL } from './ledger/account-ledger.ts';
import { drawBS } from './ledger/balance-sheet.ts';
import { drawPL } from './ledger/profit-and-loss.ts';
import type { Report, StatementTab } from './ledger/statement-tab.ts';
import { drawTB } from './ledger/trial-balance.ts';
import { type ReportScope, readExpenseTotals, readProducts, readSummary, readTrend } from './reports/report-answers.ts';

/**
 * The limit of the printed product table; further products are dropped without a note.
 */
const MOST_PRODUCTS = 15;

/** Prints how the last thirty days went, today included, whatever days a page shows. */
export async function export30DayPDFReport(page: Place): Promise<void> {
  if (await isAway()) throw new Error('Reconnect for the 30-day server report.');
  page.toast('Generating 30-Day Executive PDF Report...', 'info');
  const to = fiscalToday();
  // Both ends count, hence 29 and not 30: a report up to 30 June begins on 1 June. The readers get
  // this same scope along with the answers.
  const scope = { from: addCalendarDays(to, -29), to, currency: summaryCurrency() ?? '' };
  const read = (report: string, more = {}) =>
    page.get(`/reports/${report}?${new URLSearchParams({ from: scope.from, to, ...more })}`);

  await issueDocument({
    as: 'print',
    authorize: (actions) => authorizeReportAction(reportSources('thirtyDay'), actions, { isCurrent: page.active }),
    async prepare() {
      // The order is a contract with `paperOf`, which takes the answers by position: summary,
      // trend, products, expenses, settings. If one read fails, preparing fails, so no paper is
      // made from a part of them.
      const [{ identity }, ...answers] = await Promise.all([
        reviewedDocumentIdentity({ isCurrent: page.active, getSettings: () => page.get('/settings') }),
        read('summary'),
        read('trend', { g: 'day' }),
        read('products'),
        read('expenses'),
        page.get('/settings'),
      ]);
      const paper = paperOf(answers, scope);
      paper.insertAdjacentHTML(
        'beforeend',
        html`<p class="muted">${inMarkup('Confidential Financial Performance Report')} · ${ownText(identity.name)}</p>`,
      );
      return { identity, paper };
    },
    issue: ({ identity, paper }) => printDisplayedStatement(paper, { ready: true, identity }),
  });
}

/**
 * The keys are the report names a caller may pass. A name that isn't here is refused in
 * `drawnStatement`.
 */
const STATEMENTS: ReadonlyMap<string, (tab: StatementTab) => Promise<void>> = new Map([
  ['tb', drawTB],
  ['pl', drawPL],
  ['bs', drawBS],
  ['gl', drawGL],
]);

/**
 * Prints a statement of the ledger as its tab would show it, for all posted days: `tb`, `pl`, `bs`, or `gl` for one account,
 * which is the first one if none is given. It never fails: the person is told why nothing was printed.
 * For other pages and the phone application: nothing here calls it.
 */
export async function exportLedgerPDFReport(page: Page, report = 'tb', accountId = ''): Promise<void> {
  // Outside the `try`, so only what happens from here on is turned into a message.
  page.toast('Generating Financial Statement PDF...', 'info');
  try {
    await issueDocument({
      as: 'print',
      authorize: (actions) => authorizeReportAction(reportSources(report), actions, { isCurrent: page.active }),
      async prepare() {
        // Letterhead, statement and settings are fetched side by side. The last line is added only
        // when all three are there, so it stands below the finished statement.
        const [{ identity }, paper, settings] = await Promise.all([
          reviewedDocumentIdentity({ isCurrent: page.active, getSettings: () => page.get('/settings') }),
          drawnStatement(page, report, accountId),
          page.get('/settings'),
        ]);
        paper.insertAdjacentHTML(
          'beforeend',
          html`<p class="muted">${inMarkup('Financial Ledger Report')} · ${ownText(identity.name)}${preparedBy(settings)}</p>`,
        );
        return { identity, paper };
      },
      issue: ({ identity, paper }) => printDisplayedStatement(paper, { ready: true, identity }),
    });
  } catch (error) {
    page.toast(['Failed to print ledger PDF: {reason}', { reason: reasonOf(error) }], 'error');
  }
}

/** The statement as its tab draws it, on no screen. What a tab would show in place of the figures fails here. */
async function drawnStatement(page: Page, report: string, accountId: string): Promise<HTMLElement> {
  const draw = STATEMENTS.get(report);
  if (!draw) throw new Error('Only financial statements can be printed here.');
  // Never attached to the document by this function; the tab fills it like any other host.
  const host = element('div', {});
  let shown: Report | undefined;
  // Stands in for the page around a tab. The tab has to call `report` before its promise settles,
  // because `shown` is looked at right afterwards.
  await draw({
    page,
    host,
    params: new URLSearchParams({ acc: accountId, from: '', to: '' }),
    // Gives the tab a plain function that runs its reader, with no catch around it, so a failed
    // read isn't replaced by a notice here.
    open: (read) => () => read({ active: page.active, get: page.get }),
    report(now) {
      shown = now;
    },
  });
  // A tab that finished without reporting has no figures to print, and its host must not pass for
  // a statement.
  if (!shown) throw new Error('No accounts in Chart of Accounts');
  // Nobody has chosen or searched anything in it.
  for (const field of host.querySelectorAll('[data-statement-controls], [data-list-search]')) field.remove();
  return host;
}

/**
 * Returns nothing visible when the settings name no owner, so the separator dot goes away too.
 */
function preparedBy(settings: unknown) {
  const { owner_name: owner } = fieldsOf(settings);
  return safeHtml(owner ? html` · ${inMarkup('Prepared By:')} ${ownText(String(owner))}` : '');
}

function paperOf([summary, trend, products, expenses, settings]: readonly unknown[], scope: ReportScope): HTMLElement {
  const { from, to, currency } = scope;
  // `count` is split off because it is a plain number, while the other values are amounts that
  // `write` can format.
  const { count, ...amounts } = readSummary(summary, scope);
  const write = (amount: string) => fmt.money(amount, currency, to);
  const money = (amount: string) => ownText(write(amount));
  // A dash means that there is no margin to show, so it gets no percent sign below.
  const margin = reportMargin(amounts.net, amounts.revenue, currency, to);
  // Other income gets a tile only if its text has a digit other than zero: "0.00" leaves it out,
  // "-5.00" keeps it.
  const tiles = [
    keyFigure('Gross Revenue', write(amounts.revenue)),
    keyFigure('Net Profit', write(amounts.net)),
    keyFigure('Net Margin %', margin === '—' ? margin : `${margin}%`),
    keyFigure('Total Orders', fmt.num(count)),
    keyFigure('Avg. revenue entry', write(amounts.avg)),
    keyFigure('Gross Profit', write(amounts.profit)),
    keyFigure('Operating Expenses', write(amounts.expenses)),
    ...(/[1-9]/.test(amounts.other_income) ? [keyFigure('Other income', write(amounts.other_income))] : []),
    keyFigure('Uncollected Due', write(amounts.due)),
  ];
  const paper = document.createElement('section');
  // These helpers append to the end, so the paper reads in the order of the calls. Setting
  // `innerHTML` replaces everything and therefore has to come before the first of them.
  const heading = (text: string) => paper.insertAdjacentHTML('beforeend', html`<h3>${inMarkup(text)}</h3>`);
  const none = (text: string) => paper.insertAdjacentHTML('beforeend', html`<p>${inMarkup(text)}</p>`);
  paper.innerHTML = html`<h2 class="stmt-head">${inMarkup('30-Day Executive Sales & Profit Analysis')}</h2>
    <p>${inMarkup(['{from} to {to} (last 30 days)', { from: fmt.date(from), to: fmt.date(to) }])}
      · ${ownText(currency)} · ${inMarkup('Accrual ledger')}${preparedBy(settings)}</p>
    <div class="kpis">${safeHtml(tiles.join(''))}</div>${costsWaitNote()}`;

  heading('1. Daily Revenue Log');
  // An empty list still keeps its heading, with a sentence in place of the table.
  const days = readTrend(trend, scope);
  if (days.length === 0) none('No sales recorded in the last 30 days.');
  else {
    recordTable<(typeof days)[number]>('Daily Revenue Log', [
      { title: 'Date', cell: ({ period }) => fmt.date(period), isCode: true },
      { title: 'Sales', cell: (day) => ownText(String(day.count)), isFigure: true },
      { title: 'Daily Revenue', cell: ({ revenue }) => money(revenue), isFigure: true },
      {
        title: 'Avg. revenue entry',
        // Worked out for each day from that day's own revenue and count, not from the average in
        // the tiles.
        cell: (day) => money(reportAverage(day.revenue, day.count, currency, to)),
        isFigure: true,
      },
    ]).draw(paper, { rows: days });
  }

  heading('2. Top Best-Selling Products');
  const best = readProducts(products, scope).slice(0, MOST_PRODUCTS);
  if (best.length === 0) none('No product metrics recorded.');
  else {
    none('Before returns and discounts on whole bills. The figures at the top have them taken off.');
    // The rank is the row's id plus one, so id 0 prints as #1; this relies on ids that follow the
    // order of the list. A product without a profit gets a dash, not a zero.
    recordTable<(typeof best)[number]>('Top Best-Selling Products', [
      { title: 'Rank', cell: ({ id }) => `#${Number(id) + 1}`, isCode: true },
      { title: 'Product Name', cell: ({ product_name }) => product_name },
      { title: 'Units Sold', cell: ({ qty }) => ownText(qty), isFigure: true },
      { title: 'Total Revenue', cell: ({ revenue }) => money(revenue), isFigure: true },
      { title: 'Est. Gross Profit', cell: ({ profit }) => (profit ? money(profit) : '—'), isFigure: true },
    ]).draw(paper, { rows: best });
  }

  const spent = readExpenseTotals(expenses, scope);
  // Unlike the first two sections, this one disappears with its heading when nothing was spent.
  if (spent.length > 0) {
    heading('3. Operating Expenses Breakdown');
    recordTable<(typeof spent)[number]>('Operating Expenses Breakdown', [
      { title: 'Expense Category', cell: ({ category }) => say(category) },
      { title: 'Transactions', cell: (row) => ownText(String(row.count)), isFigure: true },
      { title: 'Total Cost', cell: ({ total }) => money(total), isFigure: true },
    ]).draw(paper, { rows: spent });
  }
  return paper;
}
