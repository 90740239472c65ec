/*
 * Draws the balance sheet for one day. The day is checked, the answer is read and must hold its
 * groups and totals, and only then is the markup built and shown. The grand totals come from the
 * answer, while the subtotals for liabilities and equity are added up here and shown only if
 * together they give the answer's own total. The option for accounts with a zero balance is
 * applied after each drawing, as the rows are new every time.
 */
import { sum } from '../../../packages/shared/decimal.ts';
import { phoneFilters } from '../../components/filters.ts';
import { statementHeader } from '../../components/statements/statement-header.ts';
import { inMarkup, say } from '../../core/phrases.ts';
import { fmt, html, safeHtml } from '../../core.ts';
import { type Fields, fieldsOf, refuse } from '../../services/answers/answer-reading.ts';
import { reportMajor } from '../../services/canonical-report.ts';
import { amountMinor, financialDate } from '../../services/financial-summary.ts';
import { fiscalToday } from '../../services/fiscal-date.ts';
import { type CellFigure, reportMoney } from './report-money.ts';
import { queryOf, statementDate } from './statement-scope.ts';
import { type StatementTab, showStatement } from './statement-tab.ts';
import {
  accountRow,
  dateField,
  figureCell,
  isNegative,
  isZero,
  needFields,
  onChoice,
  readStatement,
  rowsIn,
  serveZeroRows,
  statementTable,
  totalRow,
  zeroRowsOption,
} from './statement-table.ts';

const PATH = 'GET /ledger/balance-sheet';
const GROUPS = ['Asset', 'Liability', 'Equity'] as const;

/** What the business has and owes at the end of a day. */
export async function drawBS({ host, params, open, report }: StatementTab): Promise<void> {
  let asOf = params.get('as_of') ?? fiscalToday();
  // Called once for the host, outside load. The function it gives back is used again after every
  // drawing.
  const paintZeroRows = serveZeroRows(host);
  const load = open(async ({ get }) => {
    statementDate(asOf, 'bsAsOf');
    const answer = await get(`/ledger/balance-sheet${queryOf({ as_of: asOf })}`);
    const sheet = readStatement(answer, PATH, 'Balance Sheet', 'balanced', 'groups', 'totals');
    // Asks for all three groups by name before anything is drawn, so a missing one isn't mistaken
    // for a group without accounts.
    needFields(sheet.groups, `${PATH}.groups`, ...GROUPS);
    needFields(sheet.totals, `${PATH}.totals`, 'A', 'LE', 'net');
    const figure = reportMoney(sheet, 'bs', { as_of: asOf });
    const yearStart = financialDate(sheet.period_start);
    // A start after the chosen day would make the result of the current year cover no time at all.
    // Both days are compared as text, and an answer without a start day passes.
    if (yearStart && yearStart > asOf) refuse('Balance sheet period starts after the selected date');
    showStatement(host, balanceSheetMarkup(sheet, figure, { asOf, yearStart }));
    paintZeroRows();
    report({ data: sheet });
  });
  // The form has a single field, so its name isn't looked at.
  onChoice(host, (_, day) => {
    asOf = day;
    return load();
  });
  await load();
}

interface SheetDays {
  readonly asOf: string;
  /** From when the result of the current year counts. */
  readonly yearStart: string | undefined;
}

function balanceSheetMarkup(sheet: Fields, figure: CellFigure, { asOf, yearStart }: SheetDays): string {
  const { A, LE, net } = fieldsOf(sheet.totals);
  const groups = fieldsOf(sheet.groups);
  // The names are taken in the order of GROUPS. Changing that order would put accounts under the
  // wrong heading, and the cast would keep the compiler from noticing.
  const [assets, liabilities, equity] = GROUPS.map((group) => rowsIn(groups[group])) as [Fields[], Fields[], Fields[]];
  // The last argument marks an account without a balance, the same test by which such rows are
  // counted at the end.
  const rowsOf = (accounts: readonly Fields[]) =>
    accounts.map((row) => accountRow(row, [figureCell(figure(row.balance))], isZero(row.balance)));
  const subtotal = (label: string, text: string) =>
    html`<tr class="stmt-subtotal"><th scope="row">${inMarkup(label)}</th>${figureCell(text)}</tr>`;

  const currency = String(sheet.currency);
  // Whole minor units as bigint, so the sums are exact and can be compared with ===.
  const minor = (amount: unknown) => amountMinor(amount, currency, asOf);
  const totalOf = (accounts: readonly Fields[]) => sum(accounts.map(({ balance }) => minor(balance)));
  const owed = totalOf(liabilities);
  // Equity is more than its accounts: with 500.00 in accounts, 60.00 brought forward and a result
  // of 40.00 it comes to 600.00. If liabilities are 400.00, the answer's LE must be 1000.00 for
  // the parts to count as whole.
  const owned = totalOf(equity) + minor(sheet.retained_brought_forward) + minor(net);
  // Parts that don't make up the whole are no totals.
  const isWhole = owed + owned === minor(LE);
  // One mismatch withholds both subtotals, since the sum alone can't tell which of the two is off.
  const partOf = (amount: bigint) => (isWhole ? figure(reportMajor(amount, currency)) : say('Unavailable'));

  // Chooses the colour of the row, and the line below chooses its words by the same test, so the
  // two can't disagree.
  const tone = isNegative(net) ? 'loss' : 'gain';
  const result = inMarkup(isNegative(net) ? 'Loss for the current year' : 'Profit for the current year');
  const since = safeHtml(
    yearStart && html`<span class="muted">(${inMarkup(['From {date}', { date: fmt.date(yearStart) }])})</span>`,
  );
  // The mark for a sheet that ties follows the balanced field of the answer. It is separate from
  // isWhole, which only governs the two subtotals.
  const header = statementHeader({
    title: inMarkup('Balance Sheet'),
    currency,
    asOf,
    controls: safeHtml(phoneFilters(dateField('bsAsOf', 'As of', 'As of Date', asOf))),
    status: sheet.balanced
      ? safeHtml(html`<span class="chip chip--ok">${inMarkup('✓ Assets = Liabilities + Equity')}</span>`)
      : safeHtml(
          html`<span class="chip chip--out"><span class="chip__pulse"></span>${inMarkup('✗ Does not tie')}</span>`,
        ),
  });
  const table = statementTable({
    label: 'Balance Sheet rows',
    columns: ['Account', ['Balance', { meaning: 'in an account' }]],
    sections: [
      { title: 'Assets', rows: [...rowsOf(assets), subtotal('Total assets', figure(A))] },
      { title: 'Liabilities', rows: [...rowsOf(liabilities), subtotal('Total liabilities', partOf(owed))] },
      {
        title: 'Equity',
        rows: [
          ...rowsOf(equity),
          totalRow(inMarkup('Retained earnings brought forward'), figureCell(figure(sheet.retained_brought_forward))),
          html`<tr><th scope="row" class="stmt-${tone}">${result} ${since}</th>${figureCell(figure(net), tone)}</tr>`,
          subtotal('Total equity', partOf(owned)),
        ],
      },
    ],
    footer:
      totalRow(inMarkup('Total assets'), figureCell(figure(A))) +
      totalRow(inMarkup('Liabilities and equity'), figureCell(figure(LE))),
  });
  // Counts accounts only. The rows for earnings brought forward and for the result of the year
  // carry no zero mark and stay visible even at zero.
  const empty = [...assets, ...liabilities, ...equity].filter(({ balance }) => isZero(balance));
  return header + zeroRowsOption(empty.length) + table;
}
