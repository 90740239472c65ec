/*
 * Draws the trial balance of one day into the host of a statement tab. The figures come from the
 * server, or from the device's own book when there is no connection; the second source is first
 * recast into the field names of the first, so one function makes the markup for both. The chosen
 * day is held in a variable of the drawing call: the date field changes it and runs the same load
 * again.
 */
import { magnitude } from '../../../packages/shared/decimal.ts';
import { phoneFilters } from '../../components/filters.ts';
import { statementHeader } from '../../components/statements/statement-header.ts';
import { inMarkup, ownText } from '../../core/phrases.ts';
import { html, isOffline, safeHtml } from '../../core.ts';
import type { Fields } from '../../services/answers/answer-reading.ts';
import { readLocalFinancialReport, reportMajor, SINCE_BEGINNING } from '../../services/canonical-report.ts';
import { balanceTotals } from '../../services/files/statement-rows.ts';
import { fiscalToday } from '../../services/fiscal-date.ts';
import { validators } from '../../services/response-validators.ts';
import { type CellFigure, reportMoney } from './report-money.ts';
import { queryOf, statementDate } from './statement-scope.ts';
import { type StatementTab, showStatement } from './statement-tab.ts';
import {
  accountRow,
  dateField,
  figureCell,
  isZero,
  needFields,
  onChoice,
  readStatement,
  rowsIn,
  type Section,
  serveZeroRows,
  statementTable,
  totalRow,
  zeroRowsOption,
} from './statement-table.ts';

const SECTIONS = [
  ['Asset', 'Assets'],
  ['Liability', 'Liabilities'],
  ['Equity', 'Equity'],
  ['Income', 'Income'],
  ['Expense', 'Expenses'],
] as const;
const OTHERS = 'Other accounts';
const PATH = 'GET /ledger/trial-balance';

/** Every account with its balance at the end of a day. Without a connection the device's own book says it. */
export async function drawTB({ host, params, open, report }: StatementTab): Promise<void> {
  // Each load reads this variable anew, so the address counts only for the first drawing; without
  // `as_of` there, the fiscal today is taken.
  let asOf = params.get('as_of') ?? fiscalToday();
  // Called once and outside `load`, because it adds a listener to the host: inside, every reload
  // would add one more and forget whether the empty rows were shown.
  const paintZeroRows = serveZeroRows(host);
  const load = open(async ({ get }) => {
    statementDate(asOf, 'tbAsOf');
    const isDevice = isOffline();
    // The device's answer carries no `source`, which `readStatement` insists on, so it is only
    // checked for its fields.
    const statement = isDevice
      ? needFields(deviceTrialBalance(asOf), PATH, ...FIELDS)
      : readStatement(await get(`/ledger/trial-balance${queryOf({ as_of: asOf })}`), PATH, 'Trial Balance', ...FIELDS);
    validators.requiredArray(statement.rows, `${PATH}.rows`);
    const figure = reportMoney(statement, 'tb', { as_of: asOf });
    showStatement(host, trialBalanceMarkup(statement, figure, { asOf, isDevice }));
    // Has to follow `showStatement`: it looks up the checkbox and the marked rows in the markup
    // that was just put in place.
    paintZeroRows();
    report({ data: statement });
  });
  onChoice(host, (_, day) => {
    asOf = day;
    return load();
  });
  await load();
}

const FIELDS = ['balanced', 'totD', 'totC', 'rows'];

/**
 * Gives the device's report the shape of the server's answer, with minor units turned into major
 * ones. The difference loses its sign here, so the header shows how far the sides are apart and
 * not which is greater.
 */
function deviceTrialBalance(asOf: string) {
  const { currency, balanced, rows, ...totals } = readLocalFinancialReport({ to: asOf });
  const major = (minor: string | bigint) => reportMajor(minor, currency);
  return {
    as_of: asOf,
    canonical: true,
    currency,
    balanced,
    totD: major(totals.totalDebitMinor),
    totC: major(totals.totalCreditMinor),
    difference: major(magnitude(BigInt(totals.differenceMinor))),
    rows: rows.map(({ id, code, name, type, ...amounts }) => ({
      id,
      code,
      name,
      type,
      d: major(amounts.debitMinor),
      c: major(amounts.creditMinor),
      net_debit: major(amounts.netDebitMinor),
      net_credit: major(amounts.netCreditMinor),
    })),
  };
}

function trialBalanceMarkup(
  statement: Fields,
  figure: CellFigure,
  { asOf, isDevice }: { readonly asOf: string; readonly isDevice: boolean },
): string {
  const rows = rowsIn(statement.rows);
  // Both sides must be zero. An amount counts as zero when it has no digit from 1 to 9, so '0.00'
  // and a missing one do, and '0.05' doesn't.
  const isEmpty = ({ net_debit, net_credit }: Fields) => isZero(net_debit) && isZero(net_credit);
  const totals = balanceTotals(statement);
  const cell = (amount: unknown) => figureCell(isZero(amount) ? '—' : figure(amount));
  const known: readonly unknown[] = SECTIONS.map(([type]) => type);
  // Gives a list of one section or of none, so a type without accounts leaves no heading behind.
  // That check also keeps `every` from calling an empty list a section of zeros.
  const sectionOf = (title: string, accounts: readonly Fields[]): Section[] =>
    accounts.length === 0
      ? []
      : [
          {
            title,
            rows: accounts.map((row) => accountRow(row, [cell(row.net_debit), cell(row.net_credit)], isEmpty(row))),
            isZero: accounts.every(isEmpty),
          },
        ];
  const header = statementHeader({
    title: inMarkup('Trial Balance'),
    sub: inMarkup(SINCE_BEGINNING),
    currency: String(statement.currency),
    asOf,
    device: isDevice,
    controls: safeHtml(phoneFilters(dateField('tbAsOf', 'As of', 'As of Date', asOf))),
    status: statement.balanced
      ? safeHtml(html`<span class="chip chip--ok">${inMarkup('✓ In balance')}</span>`)
      : safeHtml(html`<span class="chip chip--out"><span class="chip__pulse"></span>${inMarkup('✗ Out of balance · difference')}
          ${ownText(figure(statement.difference))}</span>`),
  });
  const table = statementTable({
    label: 'Trial Balance rows',
    columns: ['Account', 'Debit', 'Credit'],
    sections: [
      ...SECTIONS.flatMap(([type, title]) =>
        sectionOf(
          title,
          rows.filter((row) => row.type === type),
        ),
      ),
      ...sectionOf(
        OTHERS,
        rows.filter(({ type }) => !known.includes(type)),
      ),
    ],
    footer: totalRow(
      inMarkup('Total'),
      figureCell(figure(totals['Net Debit'])),
      figureCell(figure(totals['Net Credit'])),
    ),
  });
  // Counted with the same `isEmpty` that marks the rows, so the note agrees with what is hidden.
  return header + zeroRowsOption(rows.filter(isEmpty).length) + table;
}
