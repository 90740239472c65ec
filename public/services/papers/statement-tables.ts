/*
 * Turns a package of computed statements into the HTML of four tables: financial position, profit
 * or loss, changes in equity and cash flows. primaryStatements passes small readers to helpers
 * that apply them to the current period and, where there is one, to the comparative, so both
 * columns of a row come from the same field. Rows are built as strings by tableRow and
 * accountRows, then wrapped by statement. Totals are taken from the package, not added up here.
 * Note numbers come from the caller and tie rows to the notes.
 */
import { html, safeHtml, type TrustedMarkup } from '../../core/markup.ts';
import { inMarkup, ownText, type Phrase } from '../../core/phrases.ts';
import { groupThousands } from '../../shared/group-thousands.ts';
import { accountName } from '../ledger/account-name.ts';
import { type AccountLine, minorToMajor, type PeriodStatements, type StatementsPackage } from './statement-package.ts';
import { writtenDay } from './written-document.ts';

/** Note numbers by the accounts that they explain, and by the keys of the notes. */
export interface NoteNumbers {
  /**
   * Keyed by account_id, the same id that accountRows looks up. An account without an entry gets
   * an empty note cell.
   */
  readonly ofAccount: ReadonlyMap<string, number>;
  readonly ofKey: ReadonlyMap<string, number>;
}

/** The four statements, each with the earlier period beside it where there is one. */
export function primaryStatements(statements: StatementsPackage, notes: NoteNumbers): string {
  // The exponent holds for both periods, so the two columns of a row are written with the same
  // number of decimals.
  const { current, comparative, minor_exponent: exponent } = statements;
  const { from, to } = current;
  // Needed only for the equity changes and the cash flow, whose fields are digits of minor units.
  // The balance sheet and the profit and loss already hold decimal text; passing "123.45" through
  // here would be refused, as it isn't plain digits.
  const major = (minor: string) => minorToMajor(minor, exponent);
  // Without a comparative the second amount is an empty string, not zero, so the column stays
  // blank instead of claiming that the earlier period had nothing.
  const both = (read: (period: PeriodStatements) => string): Amounts => [
    read(current),
    comparative ? read(comparative) : '',
  ];
  const line = (label: string, read: (period: PeriodStatements) => string, note = ''): string =>
    tableRow(inMarkup(label), note, both(read));
  const total = (label: string, read: (period: PeriodStatements) => string, note = ''): string =>
    tableRow(inMarkup(label), note, both(read), true);
  // The missing comparative itself is handed on, not an empty list: accountRows writes zero for an
  // account that an existing earlier period lacks, but a blank where there is no earlier period.
  const accounts = (read: (period: PeriodStatements) => readonly AccountLine[]): string =>
    accountRows(read(current), comparative && read(comparative), { zero: major('0'), notes });

  // Notes are found by these fixed keys. If the caller has no note under a key, the text is empty
  // and the cells stay blank.
  const equityNote = numberText(notes.ofKey.get('equity_movement'));
  const incomeNote = numberText(notes.ofKey.get('revenue_by_category'));
  const comparativeHead = comparative ? inMarkup('Comparative') : '';
  // Four headings, to match the four cells that tableRow writes: label, note, this period,
  // comparative. The last one is blank without a comparative, but its column remains.
  const columns = ['', inMarkup(['Note', { meaning: 'to a statement' }]), inMarkup('This period'), comparativeHead];

  // The order of this array is the order on the page. The period's result is a separate line
  // between the equity accounts and total equity, since it has its own field and isn't among the
  // accounts.
  const position = [
    accounts(({ balance_sheet }) => balance_sheet.assets),
    total('Total assets', ({ balance_sheet }) => balance_sheet.total_assets),
    accounts(({ balance_sheet }) => balance_sheet.liabilities),
    total('Total liabilities', ({ balance_sheet }) => balance_sheet.total_liabilities),
    accounts(({ balance_sheet }) => balance_sheet.equity),
    line('Profit or loss for the period', ({ balance_sheet }) => balance_sheet.retained_for_period, equityNote),
    total('Total equity', ({ balance_sheet }) => balance_sheet.total_equity, equityNote),
  ];
  const profit = [
    accounts(({ profit_and_loss }) => profit_and_loss.income),
    total('Total income', ({ profit_and_loss }) => profit_and_loss.total_income, incomeNote),
    accounts(({ profit_and_loss }) => profit_and_loss.expenses),
    total('Total expenses', ({ profit_and_loss }) => profit_and_loss.total_expense),
    total('Profit or loss for the period', ({ profit_and_loss }) => profit_and_loss.net_profit),
  ];
  // These readers call major themselves because the fields are minor units. With an exponent of 2,
  // an opening_minor of "1050000" is read as "10500.00", and tableRow then sets the thousands
  // apart.
  const equity = [
    line('Opening equity', ({ equity_changes }) => major(equity_changes.opening_minor), equityNote),
    line('Profit or loss for the period', ({ equity_changes }) => major(equity_changes.net_profit_minor)),
    line(
      'Contributions and withdrawals by the owner',
      ({ equity_changes }) => major(equity_changes.direct_movement_minor),
      equityNote,
    ),
    total('Closing equity', ({ equity_changes }) => major(equity_changes.closing_minor)),
  ];
  // Each entry of ACTIVITIES gives two rows, received and paid. The outflow is stored without a
  // sign, so lessened puts the minus before it; the net change comes from the server with whatever
  // sign it has.
  const cash = [
    line('Cash at the start of the period', ({ cash_flow }) => major(cash_flow.opening_minor)),
    ...ACTIVITIES.flatMap(([activity, received, paid]) => [
      line(received, ({ cash_flow }) => major(cash_flow[activity].inflowMinor)),
      line(paid, ({ cash_flow }) => lessened(major(cash_flow[activity].outflowMinor))),
    ]),
    line('Net change in cash', ({ cash_flow }) => major(cash_flow.net_change_minor)),
    total('Cash at the end of the period', ({ cash_flow }) => major(cash_flow.closing_minor)),
  ];

  // A balance sheet speaks of a day, so its columns are headed by the last day of each period
  // instead of the period's name. Without a comparative, writtenDay gets undefined and returns an
  // empty string.
  const positionColumns = [
    '',
    inMarkup(['Note', { meaning: 'to a statement' }]),
    ownText(writtenDay(to)),
    ownText(writtenDay(comparative?.to)),
  ];
  // The cash flow table keeps an empty second heading where the others say Note. Its rows still
  // have a note cell, so dropping that heading would shift the amounts under the wrong columns.
  return [
    statement('Statement of financial position', ['As at {date}', { date: to }], positionColumns, position),
    statement('Statement of profit or loss', ['For the period from {from} to {to}', { from, to }], columns, profit),
    statement('Statement of changes in equity', null, columns, equity),
    statement('Statement of cash flows (direct method)', null, ['', '', ...columns.slice(2)], cash),
  ].join('');
}

/**
 * The first item is the field name in cash_flow. With "as const" it stays a literal type, which
 * lets cash_flow[activity] be checked by the compiler.
 */
const ACTIVITIES = [
  ['operating', 'Operating activities: received', 'Operating activities: paid'],
  ['investing', 'Investing activities: received', 'Investing activities: paid'],
  ['financing', 'Financing activities: received', 'Financing activities: paid'],
] as const;

/**
 * The order matters: tableRow writes the amounts from left to right under the current and then the
 * comparative heading.
 */
type Amounts = readonly [current: string, comparative: string];

/** A figure with its thousands apart, also one in brackets. */
export const grouped = (figure: string): string => figure.replace(/\d+(?:\.\d+)?/, groupThousands);

/**
 * Matches zero as text at whatever number of decimals, with or without a minus: "0", "0.00" and
 * "-0.00", but not "0.05" nor an empty string.
 */
const ZERO = /^-?0+(?:\.0+)?$/;

/**
 * "250.00" becomes "-250.00", while "0.00" stays as it is, so that no row shows a negative zero.
 */
const lessened = (amount: string) => (ZERO.test(amount) ? amount : `-${amount}`);

const numberText = (number: number | undefined): string => String(number ?? '');

/**
 * The rows must be finished markup, as they are joined and inserted unescaped. A null scope leaves
 * out the paragraph below the heading.
 */
function statement(
  title: string,
  scope: Phrase | null,
  columns: readonly (string | TrustedMarkup)[],
  rows: readonly string[],
): string {
  return html`<section class="statement-document__statement">
    <h2>${inMarkup(title)}</h2>
    ${scope ? safeHtml(html`<p>${inMarkup(scope)}</p>`) : ''}
    <table class="statement-document__table">
      <thead><tr>${safeHtml(columns.map((column) => html`<th>${column}</th>`).join(''))}</tr></thead>
      <tbody>${safeHtml(rows.join(''))}</tbody>
    </table>
  </section>`;
}

function tableRow(label: TrustedMarkup, note: string, amounts: Amounts, isTotal = false): string {
  // The note number is put in before the amounts and isn't grouped. An empty amount has no digits
  // to match, so grouped leaves it empty.
  const cells = [note, ...amounts.map(grouped)].map((text) => html`<td data-no-i18n>${text}</td>`);
  const look = isTotal ? 'statement-document__total' : '';
  return html`<tr class="${look}"><td>${label}</td>${safeHtml(cells.join(''))}</tr>`;
}

/** One row for each account that has an amount in either period. */
function accountRows(
  current: readonly AccountLine[],
  earlier: readonly AccountLine[] | null | undefined,
  { zero, notes }: { readonly zero: string; readonly notes: NoteNumbers },
): string {
  // Both periods are indexed by account, so that a row pairs the same account even if the lists
  // differ in order or length. Two lines with one account_id would leave only the later one.
  const now = new Map(current.map((line) => [line.account_id, line]));
  const before = new Map(earlier?.map((line) => [line.account_id, line]));
  // Accounts of the current period come first in their own order, then those found only earlier.
  // An account with "0.00" now and nothing before is dropped; one with "0.00" now and "40.00"
  // before is kept. If an account appears only in the earlier period, its line supplies code and
  // name, and the current amount is written as zero.
  return [...new Set([...now.keys(), ...before.keys()])]
    .map((id) => ({ line: now.get(id) ?? before.get(id), amounts: [now.get(id)?.amount, before.get(id)?.amount] }))
    .filter(({ amounts }) => amounts.some((amount) => amount && !ZERO.test(amount)))
    .map(({ line, amounts: [amount = zero, earlierAmount = earlier ? zero : ''] }) =>
      tableRow(
        ownText(`${line?.code} ${accountName({ c: line?.code ?? '', n: line?.name ?? '' })}`),
        numberText(notes.ofAccount.get(line?.account_id ?? '')),
        [amount, earlierAmount],
      ),
    )
    .join('');
}
