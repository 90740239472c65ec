/*
 * Turns the server's cash flow answer into a table for the page and rows for export. Both are made
 * from the same checked statement and walk through BANDS, so the activities stand in the same
 * order in each. No sums are made here: the net change, the closing cash and whether they agree
 * come with the statement.
 */
import { inMarkup, say } from '../../core/phrases.ts';
import { fmt, html, safeHtml } from '../../core.ts';
import { type CashFlowStatement, readTaxCashFlow } from '../../services/tax-cash-contract.ts';
import { figures, headings, type PeriodReport, reportHead, tableMarkup } from './report-panel.ts';

/** From the cash that there was to the cash that there is, by what it was for. */
export const cashFlow: PeriodReport = {
  heading: 'Cash flow',
  path: '/reports/cash-flow',
  source: 'cf',
  read(answer, currency, period) {
    const report = readTaxCashFlow(answer, currency, period);
    return { markup: markupOf(report), fileName: `cash-flow-${report.from}-to-${report.to}`, rows: rowsOf(report) };
  },
};

/**
 * The first of each pair is the statement's own key and also the Activity text in the exported
 * rows; the second is the name shown on the page.
 */
const BANDS = [
  ['operating', 'Operating activities'],
  ['investing', 'Investing activities'],
  ['financing', 'Financing activities'],
] as const;

function markupOf(report: CashFlowStatement): string {
  const { currency, to, opening_cash, net_change, closing_cash, reconciled } = report;
  const money = (amount: string) => fmt.money(amount, currency, to);
  // The span keeps each row four columns wide: an activity has its name and three figures, while a
  // balance has a name across three columns and one figure under Net.
  const row = (name: string, cells: string, span = 1) =>
    html`<tr><th scope="row" colspan="${span}">${inMarkup(name)}</th>${safeHtml(cells)}</tr>`;
  const bands = BANDS.map(([band, name]) => {
    const { inflow, outflow, net } = report[band];
    // Index 2 makes the net figure bold.
    return row(name, figures([inflow, outflow, net].map(money), 2));
  });
  const table = html`${safeHtml(headings('Activity', 'In', 'Out', 'Net'))}
    <tbody>${safeHtml(row('Opening cash and bank', figures([money(opening_cash)]), 3) + bands.join(''))}</tbody>
    <tfoot>${safeHtml(
      row('Net change in cash', figures([money(net_change)], 0), 3) +
        row('Closing cash and bank', figures([money(closing_cash)], 0), 3),
    )}</tfoot>`;
  const state = reconciled
    ? html`<p>${inMarkup('Opening plus the activities agrees with closing cash and bank.')}</p>`
    : html`<p class="report-error" role="alert" data-finding>${inMarkup('Opening plus the three activities does not equal the closing cash in the ledger.')}</p>`;
  return (
    reportHead(cashFlow.heading, 'Where money came from and where it went.', report) +
    tableMarkup(say(cashFlow.heading), table) +
    state
  );
}

function rowsOf(report: CashFlowStatement) {
  const { from, to, currency, reconciled } = report;
  // The net comes first because the balance rows have nothing else, and their In and Out stay
  // empty. Amounts are exported as they were read, without the page's money format.
  const row = (activity: string, net: string, inflow = '', outflow = '') => ({
    From: from,
    To: to,
    Currency: currency,
    Activity: activity,
    In: inflow,
    Out: outflow,
    Net: net,
    Reconciled: String(reconciled),
  });
  return [
    row('Opening cash and bank', report.opening_cash),
    ...BANDS.map(([band]) => row(band, report[band].net, report[band].inflow, report[band].outflow)),
    row('Net change', report.net_change),
    row('Closing cash and bank', report.closing_cash),
  ];
}
