import { magnitude } from '../../../packages/shared/decimal.ts';
import { keyFigure } from '../../components/key-figures.ts';
import { type Column, recordTable } from '../../components/record-table.ts';
import { inMarkup, ownText } from '../../core/phrases.ts';
import { fmt, html, safeHtml } from '../../core.ts';
import { amountMinor, chartFraction } from '../../services/financial-summary.ts';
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
  readonly draw: (host: HTMLElement, answer: unknown, scope: ReportScope) => void;
}

export const VALUATION = 'Current inventory valuation';

export const SECTIONS: readonly ReportSection[] = [
  { title: 'Ledger summary', path: ofDays('/reports/summary'), draw: drawSummary },
  {
    title: 'Ledger revenue trend',
    path: (range) => `/reports/trend?${new URLSearchParams({ ...range })}`,
    draw: drawTrend,
  },
  {
    title: 'Document product rankings',
    path: ofDays('/reports/products'),
    draw(host, answer, scope) {
      note(
        host,
        'Operational document ranking before partial return credits. Net return effects are included in the ledger summary. Monetary columns use exact backend amounts.',
      );
      drawTable(host, 'Document product rankings', readProducts(answer, scope), 'No product sales in this range.', [
        { title: 'Product', cell: ({ product_name }) => product_name },
        { title: 'Quantity', cell: ({ qty }) => ownText(qty), isFigure: true },
        { title: 'Document revenue', cell: ({ revenue }) => money(revenue, scope), isFigure: true },
      ]);
    },
  },
  {
    title: 'Customer ledger activity',
    path: ofDays('/reports/customers'),
    draw(host, answer, scope) {
      note(host, 'Income entries attributable to one customer; receivables are ledger balances at period end.');
      drawTable(host, 'Customer ledger activity', readCustomers(answer, scope), 'No customer sales in this range.', [
        { title: 'Customer', cell: ({ customer_name }) => customer_name },
        { title: 'Revenue entries', cell: ({ sales }) => ownText(String(sales)), isFigure: true },
        { title: 'Ledger revenue', cell: ({ revenue }) => money(revenue, scope), isFigure: true },
        { title: 'Receivable balance', cell: ({ due }) => money(due, scope), isFigure: true },
      ]);
    },
  },
  {
    title: 'Current stock thresholds',
    path: () => '/reports/lowstock',
    draw(host, answer, scope) {
      note(host, 'Current stock, independent of the selected financial period. No replenishment quantity is guessed.');
      drawTable(
        host,
        'Current stock thresholds',
        readLowStock(answer, scope),
        'No items below configured stock thresholds.',
        [
          { title: 'Product', cell: ({ name }) => name },
          { title: 'Current stock', cell: ({ stock_qty }) => ownText(stock_qty), isFigure: true },
          { title: 'Minimum threshold', cell: ({ min_stock }) => ownText(min_stock), isFigure: true },
        ],
      );
    },
  },
  { title: VALUATION, path: () => '/reports/inventory?items=none', draw: drawValuation },
];

function ofDays(path: string): (range: ReportRange) => string {
  return ({ from, to }) => `${path}?${new URLSearchParams({ from, to })}`;
}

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
  if (rows.length === 0) host.insertAdjacentHTML('beforeend', html`<p>${inMarkup(none)}</p>`);
  else recordTable(label, columns).draw(host, { rows });
}

function drawSummary(host: HTMLElement, answer: unknown, scope: ReportScope): void {
  const { count, ...amounts } = readSummary(answer, scope);
  const tile = (label: string, amount: string) => keyFigure(label, fmt.money(amount, scope.currency, scope.to));
  const tiles = [
    tile('Revenue', amounts.revenue),
    tile('Cost of sales', amounts.cogs),
    tile('Gross profit', amounts.profit),
    tile('Operating expenses excluding cost of sales', amounts.expenses),
    ...(/[1-9]/.test(amounts.other_income) ? [tile('Other income', amounts.other_income)] : []),
    tile('Net income', amounts.net),
    tile('Tax payable movement', amounts.tax),
    tile('Average ledger revenue per revenue entry', amounts.avg),
    tile('Receivable balance at period end', amounts.due),
    keyFigure('Operational sale count', String(count)),
  ];
  host.insertAdjacentHTML('beforeend', html`<div class="kpis">${safeHtml(tiles.join(''))}</div>`);
  note(
    host,
    'Accrual ledger figures. Sale count comes from documents; it is not the journal count. Receivables are the balance at the end of the selected period.',
  );
}

function drawTrend(host: HTMLElement, answer: unknown, scope: ReportScope): void {
  const rows = readTrend(answer, scope).map((row) => ({
    ...row,
    minor: amountMinor(row.revenue, scope.currency, scope.to),
  }));
  const [most = 0n] = rows.map(({ minor }) => magnitude(minor)).sort((one, other) => Number(other - one));
  const bar = (minor: bigint) =>
    safeHtml(
      html`<progress value="${chartFraction(magnitude(minor), most)}" max="1" data-use="${minor < 0n ? 'over' : ''}" aria-hidden="true"></progress>`,
    );
  drawTable(host, 'Ledger revenue trend', rows, 'No revenue entries in this range.', [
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
    keyFigure('Ledger stock value (cost)', fmt.money(cost_value, scope.currency)),
    keyFigure('Retail value (operational)', fmt.money(retail_value, scope.currency)),
  ];
  host.insertAdjacentHTML(
    'beforeend',
    html`<p class="muted">${inMarkup('Current valuation, independent of the selected period')} · ${ownText(scope.currency)}</p>
      <div class="kpis">${safeHtml(tiles.join(''))}</div>
      <p><a class="btn" href="#/reports?section=inventory-history&as_of=${scope.to}"
        data-report-source="stk-move" data-report-actions="view">${inMarkup('Stock on an earlier day')}</a></p>`,
  );
}
