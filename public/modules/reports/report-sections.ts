/*
 * Lays down which reports there are, where each is asked for and how its answer becomes markup.
 * For a section, path makes the address out of the chosen range, and draw gets the host, the
 * answer and its scope. There a reader from report-answers turns the unknown answer into named
 * fields, and the helpers below append notes, tables and figures to the host. Amounts stay text up
 * to fmt.money; only the trend also turns them into minor units, to measure its bars. Nothing is
 * kept between two drawings.
 */
import { magnitude } from '../../../packages/shared/decimal.ts';
import { keyFigure } from '../../components/key-figures.ts';
import { type Column, recordTable } from '../../components/record-table.ts';
import { inMarkup, ownText } from '../../core/phrases.ts';
import { fmt, html, safeHtml } from '../../core.ts';
import { amountMinor, chartFraction } from '../../services/financial-summary.ts';
import { unknownCostsNote } from '../../services/reports/unknown-costs.ts';
import {
  type ReportScope,
  readCustomers,
  readLowStock,
  readProducts,
  readSummary,
  readTrend,
  readValuation,
} from './report-answers.ts';
import type { ReportRange } from './report-range.ts';

/** One of the reports that stand below each other. It is read and fails by itself. */
export interface ReportSection {
  readonly title: string;
  readonly path: (range: ReportRange) => string;
  /**
   * What has been inserted before a throw stays in the host, so the order of reading and inserting
   * matters in an implementation.
   */
  readonly draw: (host: HTMLElement, answer: unknown, scope: ReportScope) => void;
}

/**
 * A section has no identifier besides its title, so this one is exported for code that must tell
 * it from the others.
 */
export const VALUATION = 'Current inventory valuation';

export const SECTIONS: readonly ReportSection[] = [
  { title: 'Summary', path: ofDays('/reports/summary'), draw: drawSummary },
  {
    title: 'Sales day by day',
    // Unlike ofDays this sends g too, as the rows come by day or by month: "This Year" on 9 May
    // 2024 asks for from=2024-01-01&to=2024-05-09&g=month.
    path: (range) => `/reports/trend?${new URLSearchParams({ ...range })}`,
    draw: drawTrend,
  },
  {
    title: 'What sells best',
    path: ofDays('/reports/products'),
    draw(host, answer, scope) {
      note(host, 'By what was billed. Returns are taken off in the summary above, not here.');
      drawTable(host, 'What sells best', readProducts(answer, scope), 'No product sales in this range.', [
        { title: 'Product', cell: ({ product_name }) => product_name },
        { title: 'Quantity', cell: ({ qty }) => ownText(qty), isFigure: true },
        { title: 'Sold for', cell: ({ revenue }) => money(revenue, scope), isFigure: true },
      ]);
    },
  },
  {
    title: 'Customers',
    path: ofDays('/reports/customers'),
    draw(host, answer, scope) {
      note(host, 'What each customer bought, and owed on the last day.');
      drawTable(host, 'Customers', readCustomers(answer, scope), 'No customer sales in this range.', [
        { title: 'Customer', cell: ({ customer_name }) => customer_name },
        { title: 'Sales', cell: ({ sales }) => ownText(String(sales)), isFigure: true },
        { title: 'Sold for', cell: ({ revenue }) => money(revenue, scope), isFigure: true },
        { title: 'Receivable balance', cell: ({ due }) => money(due, scope), isFigure: true },
      ]);
    },
  },
  {
    title: 'What runs low now',
    // The range is ignored, here and in the valuation: both tell of now, and their notes say so.
    path: () => '/reports/lowstock',
    draw(host, answer, scope) {
      note(host, 'As of now, whichever days you chose.');
      drawTable(host, 'What runs low now', readLowStock(answer, scope), 'Nothing runs low.', [
        { title: 'Product', cell: ({ name }) => name },
        { title: 'Current stock', cell: ({ stock_qty }) => ownText(stock_qty), isFigure: true },
        { title: 'Minimum', cell: ({ min_stock }) => ownText(min_stock), isFigure: true },
      ]);
    },
  },
  { title: VALUATION, path: () => '/reports/inventory?items=none', draw: drawValuation },
];

/**
 * Leaves g out, because these answers are one total or list for the whole range. March 2024 gives
 * ?from=2024-03-01&to=2024-03-31.
 */
function ofDays(path: string): (range: ReportRange) => string {
  return ({ from, to }) => `${path}?${new URLSearchParams({ from, to })}`;
}

/**
 * The last day of the range goes along with the currency. drawValuation leaves that day out, since
 * its figures are of now.
 */
const money = (amount: string, { currency, to }: ReportScope) => ownText(fmt.money(amount, currency, to));

const note = (host: HTMLElement, text: string) =>
  host.insertAdjacentHTML('beforeend', html`<p class="muted">${inMarkup(text)}</p>`);

function drawTable<Row extends { readonly id: string }>(
  host: HTMLElement,
  label: string,
  rows: readonly Row[],
  none: string,
  columns: readonly Column<Row>[],
): void {
  // Without rows a sentence stands in place of a table that would have nothing but headings.
  if (rows.length === 0) host.insertAdjacentHTML('beforeend', html`<p>${inMarkup(none)}</p>`);
  else recordTable(label, columns).draw(host, { rows });
}

function drawSummary(host: HTMLElement, answer: unknown, scope: ReportScope): void {
  // Read before anything is inserted, so a throw here leaves the host as it was. What remains in
  // amounts is the money, still as text; the count and the goods without a cost are drawn in their
  // own way.
  const { count, uncosted_goods, ...amounts } = readSummary(answer, scope);
  const tile = (label: string, amount: string) => keyFigure(label, fmt.money(amount, scope.currency, scope.to));
  const tiles = [
    tile('Revenue', amounts.revenue),
    tile('Gross profit', amounts.profit),
    tile('Net income', amounts.net),
    keyFigure('How many sales', String(count)),
    tile('Tax owed for these days', amounts.tax),
    tile('Customers owe on the last day', amounts.due),
  ];
  const line = (label: string, amount: string) =>
    html`<div><dt>${inMarkup(label)}</dt><dd>${money(amount, scope)}</dd></div>`;
  // Other income gets its line only if its text has a digit other than zero: "0.00" is left out,
  // "0.05" and "-5.00" are shown. Testing the text spares a conversion to a number.
  const others = [
    line('Cost of sales', amounts.cogs),
    line('Operating expenses excluding cost of sales', amounts.expenses),
    ...(/[1-9]/.test(amounts.other_income) ? [line('Other income', amounts.other_income)] : []),
    line('Average sale', amounts.avg),
  ];
  host.insertAdjacentHTML(
    'beforeend',
    html`<div class="kpis">${safeHtml(tiles.join(''))}</div><dl class="record-fields">${safeHtml(others.join(''))}</dl>
      ${unknownCostsNote(uncosted_goods)}`,
  );
  note(host, 'A sale counts on its day, paid or not.');
}

function drawTrend(host: HTMLElement, answer: unknown, scope: ReportScope): void {
  const rows = readTrend(answer, scope).map((row) => ({
    ...row,
    minor: amountMinor(row.revenue, scope.currency, scope.to),
  }));
  // The longest bar belongs to the largest amount regardless of sign: of 500, -2000 and 1000 it is
  // 2000. Number is needed because sort can't take a bigint, and only the sign of the difference
  // counts. Without rows most is 0n, but then no bar is drawn.
  const [most = 0n] = rows.map(({ minor }) => magnitude(minor)).sort((one, other) => Number(other - one));
  // The length comes from the magnitude, so a negative amount is marked by data-use instead.
  // Screen readers skip the bar, as the Revenue column says the same in words.
  const bar = (minor: bigint) =>
    safeHtml(
      html`<progress value="${chartFraction(magnitude(minor), most)}" max="1" data-use="${minor < 0n ? 'over' : ''}" aria-hidden="true"></progress>`,
    );
  drawTable(host, 'Sales day by day', rows, 'No revenue entries in this range.', [
    {
      title: 'Period',
      cell: ({ period, minor }) => safeHtml(html`${ownText(fmt.date(period))}<div>${bar(minor)}</div>`),
    },
    { title: 'Revenue', cell: ({ revenue }) => money(revenue, scope), isFigure: true },
  ]);
}

function drawValuation(host: HTMLElement, answer: unknown, scope: ReportScope): void {
  const { skus, units, cost_value, retail_value } = readValuation(answer, scope);
  const tiles = [
    keyFigure('Active products', String(skus)),
    keyFigure('Units in stock', units),
    keyFigure('Stock, at what it cost', fmt.money(cost_value, scope.currency)),
    keyFigure('Stock, at what it sells for', fmt.money(retail_value, scope.currency)),
  ];
  // The link hands on the last day of the chosen range as as_of, although the figures above it
  // ignore the range.
  host.insertAdjacentHTML(
    'beforeend',
    html`<p class="muted">${inMarkup('As of now, whichever days you chose')} · ${ownText(scope.currency)}</p>
      <div class="kpis">${safeHtml(tiles.join(''))}</div>
      <p><a class="btn" href="#/reports?section=inventory-history&as_of=${scope.to}"
        data-report-source="stk-move" data-report-actions="view">${inMarkup('Stock on an earlier day')}</a></p>`,
  );
}
