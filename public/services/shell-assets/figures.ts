/*
 * Puts together the dashboard and the report pages as strings, with dashes, loading texts and
 * empty elements where figures belong. The pages are constants built once, when the module loads,
 * and `figurePages` only joins them. What a page uses while it is built, such as `fold`,
 * `financialPicture` or `back`, must therefore be declared above it, or loading the module throws.
 * `figurePages` itself can stand first, because it reads the pages only when it is called.
 */
import { WITHOUT_DUE_DATE } from '../../../packages/shared/ageing-bands.ts';
import { icons } from './icons.ts';
import {
  alternatives,
  answers,
  block,
  button,
  field,
  figures,
  link,
  mainButton,
  num,
  option,
  page,
  section,
  sub,
  table,
} from './parts.ts';

/** The pages that show how the business does: the dashboard, which is its home, and the reports. */
export const figurePages = () => [dashboard, reportHub, boardPack, report, reportBuilder].join('');

/**
 * Stands below a figure until the real detail replaces it, so a tile that uses it also needs a
 * detail id, such as `kpiTodayD`.
 */
const LOADING = 'Loading…';

/** Parts of the dashboard that a person opens and closes. Where there is room they begin open. */
const fold = (id: string, title: string, content: string) =>
  `<details class="dash-fold" id="${id}"><summary>${title}</summary><div class="dash-fold-b">${content}</div></details>`;

/**
 * The track has the role of an image, so a screen reader gets its label and not the bar inside.
 * That label starts as the statement that nothing can be compared, and has to change together with
 * the width of the fill.
 */
const financialPicture = `<section class="card" id="dashboardFinancialViz" aria-label="Money in and out, from this device">
    <div class="chart-h"><h2 class="finviz-head"><small>FINANCIAL PICTURE</small> <span>Revenue &amp; expenses</span></h2><small id="finvizSource"></small></div>
    <div class="finviz">
      <div>
        <div class="finviz-sums">
          <span><small>Net revenue</small><b class="num" id="finvizRevenue" data-no-i18n>—</b></span>
          <span><small>Total expenses including cost of sales</small><b class="num" id="finvizExpense" data-no-i18n>—</b></span>
        </div>
        <div class="trend-track" id="finvizTrack" role="img" aria-label="This can’t be compared now"><i id="finvizFill"></i></div>
        <p class="hint" id="finvizNote"></p>
      </div>
      <div role="group" aria-labelledby="finvizBreakdown">
        <h3 id="finvizBreakdown">Expenses by account</h3>
        <ol id="finvizBars"></ol>
        <p class="hint" id="finvizBreakdownNote"></p>
      </div>
    </div>
  </section>`;

/**
 * The page that is on at the start, which must agree with the entries marked `on` in the menu and
 * the bottom bar. `page` joins its content without separators, so the grid is opened by one
 * argument and closed by the last one: whatever belongs in the grid has to stand between these
 * two. In the tiles for debtors and creditors the count has an element of its own, so it can
 * change without touching the words beside it.
 */
const dashboard = page(
  'dashboard',
  { title: 'Dashboard', subtitle: '—', subtitleId: 'dashDate', on: true },
  `<div class="dash-workspace" role="group" aria-label="Dashboard quick actions">
    <div class="dash-workspace-h"><b>Business workspace</b><small>Say what has happened, look at it, then save it.</small></div>
    ${mainButton('Quick Voice Entry', 'data-press="zarlenMic"')}
    ${button('Quick Add', 'data-press="zarlenFab"')}
  </div>
  <div class="ledsrc" id="dashSource"></div>
  <div id="dashLedgerWarn" hidden></div>`,
  figures([
    ['Today Sales', 'kpiToday', LOADING, 'kpiTodayD'],
    ['Sales (all time)', 'kpiMtd', LOADING, 'kpiMtdD'],
    ['Expenses (all time)', 'kpiExp', LOADING, 'kpiExpD'],
    ['Gross Profit', 'kpiGp', LOADING, 'kpiGpD'],
    ['Debtors', 'kpiDeb', '<span id="kpiDebN">—</span> <span data-i18n-auto>customers in all</span>'],
    ['Creditors', 'kpiCred', '<span id="kpiCredN">—</span> <span data-i18n-auto>suppliers in all</span>'],
  ]),
  financialPicture,
  '<div class="workspace-dashboard-grid">',
  '<div id="dailyHome"></div>',
  `<section class="workspace-cash">
    ${section('Cash & Bank', link('View all', 'data-go="cashbook"'))}
    ${table('dashBank', 'Account', 'Type', num(['Balance', { meaning: 'in an account' }]))}
  </section>
  <section class="workspace-aging">
    ${section('Debtors Ageing', link('Open ledger', 'data-go="debtors"'))}
    ${table('dashAge', 'Bucket', num('Amount'), num('Share of total'))}
    ${sub(WITHOUT_DUE_DATE)}
  </section>
  <div id="lowStockWrap">
    ${section('Low Stock Alerts', link('Reorder', 'data-go="lowstock"'))}
    ${table('dashLow', 'Item', num('On hand'), num('Reorder level'), num('Status'))}
  </div>`,
  fold('dashboardOperations', 'Purchases, inventory and recent transactions', ''),
  `<section class="briefing" id="dailyBriefing" aria-label="Daily briefing" aria-live="polite"></section>
  <section id="directorView" aria-label="Director view" aria-live="polite" hidden></section>`,
  fold(
    'dashboardTrends',
    'Cash flow and expense trends',
    `${section('Trends', link('All reports', 'data-go="reports"'), 'secTrends')}
    <div class="charts" id="dashCharts">
      <div class="card">
        <div class="chart-h"><h3>Cash movement</h3><small>Device book</small></div>
        <div class="trend-range">
          ${field('trendFrom', 'From date', 'type="date"')}
          ${field('trendTo', 'To date', 'type="date"')}
          ${button('Apply dates', 'id="trendApply"')}
        </div>
        <div id="dashCashTrend" aria-live="polite"></div>
      </div>
      <div class="card">
        <div class="chart-h"><h3>Expenses</h3><small id="expenseTrendPeriod"></small></div>
        <div id="dashExpenseTrend" aria-live="polite"></div>
      </div>
    </div>`,
  ),
  '</div>',
);

/**
 * Has no way back, since it is the page to which `back` leads.
 */
const reportHub = page(
  'reports',
  { title: 'Reports', subtitle: 'Tap any report to open it' },
  '<div id="repHub"></div>',
);

/**
 * Leads to the list of reports, wherever the person came from. It shows only an icon, so its name
 * comes from the label, and it has no id because several pages repeat it.
 */
const back = `<button type="button" class="icon-btn" data-go="reports" aria-label="Back">${icons.arrowLeft}</button>`;

/**
 * Without a subtitle but with an id for one, `page` still draws the empty paragraph, so `bpSub` is
 * there to be filled.
 */
const boardPack = page(
  'boardpack',
  { title: 'Board pack', subtitleId: 'bpSub', before: back },
  field('bpMonth', 'Month', 'type="month"'),
  '<div class="bp" id="bpBody"></div>',
);

/**
 * The heading starts empty, and title, subtitle and body each have an id, so the same page can
 * show one report after another. The two buttons stay outside `repBody`, so that replacing the
 * body leaves them in place.
 */
const report = page(
  'report',
  { title: '', titleId: 'repTitle', subtitleId: 'repSub', before: back },
  '<div id="repBody"></div>',
  answers(button('Save printable', 'id="repPrint"'), button('Export CSV', 'id="repCsv"')),
);

/**
 * Ledger is the source at the start, because `alternatives` ticks its first tile. The columns
 * start switched on except the cost centre, which passes `off`. None of them names a setting to
 * toggle, so they carry no `data-toggle`.
 */
const reportBuilder = page(
  'builder',
  { title: 'Custom Report Builder', subtitle: 'Source, columns, filters — save and reuse', before: back },
  block(
    '1 · Data source',
    '',
    alternatives('src', '1 · Data source', [
      ['src1', 'ledger', 'Ledger', 'Journal lines'],
      ['src2', 'sales', 'Sales', 'Invoices'],
      ['src3', 'payroll', 'Payroll', 'Salary runs'],
    ]),
  ),
  block(
    '2 · Columns',
    '',
    [
      option('Date', 'Posting date'),
      option('Account', 'Code + name'),
      option('Party', 'Customer / supplier'),
      option('Cost centre', 'Department tag', { off: true }),
      option('Debit / Credit', 'Amount columns'),
    ].join(''),
  ),
  // Out of sight until there are reports of one's own to run.
  mainButton('Run & save report', 'hidden'),
);
