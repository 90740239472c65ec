/*
 * Turns trial balances, income statements, ledgers, balance sheets and audit logs into flat rows,
 * with one key for each column. The statement functions start with scopeOf, which refuses a
 * statement that isn't marked canonical or has no currency, and hands back the cells that begin
 * each row together with a check for amounts. Figures copied from a statement go through that
 * check, while net totals and the comparison with an earlier period are worked out by the report
 * helpers. Nothing is kept between calls.
 */
import { sum } from '../../../packages/shared/decimal.ts';
import { isRecord } from '../../../packages/shared/record.ts';
import { say } from '../../core/phrases.ts';
import {
  amountIn,
  type Check,
  dayOr,
  type Fields,
  fieldsOf,
  isFilledText,
  isList,
  isPresent,
  isText,
  must,
  refuse,
} from '../answers/answer-reading.ts';
import { reportMajor, SINCE_BEGINNING } from '../canonical-report.ts';
import { amountMinor, financialDate } from '../financial-summary.ts';
import { profitLossComparison } from '../report-comparison.ts';
import { costsWaitCells } from '../reports/costs-waiting.ts';
import type { ExportRow } from './export-file.ts';

// The statements as the server answers them, one record for each line of a file. Amounts are checked and stay as they are: one
// that isn't exact stops the whole statement.

/** Whose figures these are, and of which days. */
interface Scope {
  /** The first cells of every row: rows of several files end up in one sheet. */
  readonly cells: ExportRow;
  readonly currency: string;
  /**
   * The as-of day, or else the end of the period; undefined when the statement names neither.
   */
  readonly day: string | undefined;
  /**
   * Bound to the currency and day above, so that row builders pass only the value.
   */
  readonly amount: Check<string>;
}

/**
 * Gives one row for each account, then the totals, then a row that only carries a note in the name
 * column.
 */
export function trialBalanceCsvRows(statement: Fields): ExportRow[] {
  const { cells, amount } = scopeOf(statement);
  const accounts = rowsOf(statement.rows).map((row) => ({
    ...cells,
    'Account Code': row.code,
    'Account Name': row.name,
    Type: row.type,
    Debit: amount(row.d),
    Credit: amount(row.c),
    'Net Debit': amount(row.net_debit),
    'Net Credit': amount(row.net_credit),
  }));
  // The totals of Debit and Credit are the statement's own figures; the net ones are added up from
  // its rows by balanceTotals.
  const totals = {
    ...cells,
    'Account Code': '',
    'Account Name': 'TOTALS',
    Type: '',
    Debit: amount(statement.totD),
    Credit: amount(statement.totC),
    ...balanceTotals(statement),
  };
  // Takes its keys from the totals, so that the note gets the same columns in the same order. This
  // blanks the scope cells too, which is why they are spread again after it.
  const empty = Object.fromEntries(Object.keys(totals).map((heading) => [heading, '']));
  return [...accounts, totals, { ...empty, ...cells, 'Account Name': say(SINCE_BEGINNING) }];
}

/** What the balances of a trial balance come to on each side: what was ever posted comes to more. */
export function balanceTotals(statement: Fields) {
  const { currency, day } = scopeOf(statement);
  // Adds up in minor units and writes only the sum as a major amount, so that no fractions are
  // added on the way.
  const totalOf = (side: string) =>
    reportMajor(sum(rowsOf(statement.rows).map((row) => amountMinor(row[side], currency, day))), currency);
  return { 'Net Debit': totalOf('net_debit'), 'Net Credit': totalOf('net_credit') };
}

export function profitLossCsvRows(statement: Fields): ExportRow[] {
  const { cells, amount } = scopeOf(statement);
  const { groups, summary, comparison } = statement;
  if (!isRecord(groups) || !isRecord(summary)) refuse('Canonical income statement is unavailable');
  const rowOf = (Category: string, Account: string, value: unknown): ExportRow => ({
    ...cells,
    Category,
    Account,
    Amount: amount(value),
    Status: 'Available',
  });
  // Code and name share one cell here: code 4000 with name Sales becomes "4000 - Sales".
  const accountsOf = (category: string, accounts: unknown) =>
    rowsOf(accounts).map((account) => rowOf(category, `${account.code} - ${account.name}`, account.amount));
  // Only a discount of exactly null gives a blank amount and "Unavailable". An undefined one goes
  // to the amount check like any other value.
  const discounts = 'Sales discounts';
  const rows = [
    ...accountsOf('Income account', groups.Income),
    rowOf('Total income', '', statement.income_total),
    ...accountsOf('Expense account', groups.Expense),
    rowOf('Total expenses', '', statement.expense),
    rowOf('Summary', 'Gross sales', summary.gross_sales),
    summary.discounts === null
      ? { ...cells, Category: 'Summary', Account: discounts, Amount: '', Status: 'Unavailable' }
      : rowOf('Summary', discounts, summary.discounts),
    rowOf('Summary', 'Sales returns', summary.returns),
    rowOf('Summary', 'Cost of goods sold', summary.cogs),
    rowOf('Summary', 'Gross profit', summary.gross_profit),
    rowOf('Net income', '', statement.net),
  ];
  // Without a comparison the rows end here and have no prior or variance columns at all.
  if (!isRecord(comparison)) return rows;

  // Gives the plain rows the columns of the comparison rows. The workbook writer takes its
  // headings from the first row alone, so columns that only later rows have would be lost there.
  const none = { 'Prior from': '', 'Prior to': '', 'Prior amount': '', Variance: '', 'Variance %': '' };
  const compared = profitLossComparison(statement, fieldsOf(comparison.previous), String(comparison.mode));
  // A figure that is null becomes a blank cell. With a current amount of 120.00 and no previous
  // one, Amount still says 120.00, but Status is "Unavailable".
  return [
    ...rows.map((row) => ({ ...row, ...none })),
    ...compared.rows.map(({ label, current, previous, variance, percent }) => ({
      ...cells,
      Category: 'Comparison',
      Account: label,
      Amount: current ?? '',
      Status: current === null || previous === null ? 'Unavailable' : 'Available',
      'Prior from': compared.priorRange.from,
      'Prior to': compared.priorRange.to,
      'Prior amount': previous ?? '',
      Variance: variance ?? '',
      'Variance %': percent ?? '',
    })),
  ];
}

export function generalLedgerCsvRows(statement: Fields): ExportRow[] {
  const { cells, amount } = scopeOf(statement);
  // The account may stand under either key; the second counts only when the first is null or
  // undefined.
  const { code, name } = fieldsOf(statement.account ?? statement._acc);
  const { totals } = statement;
  if (!isText(code) || !isText(name) || !isRecord(totals)) refuse('Canonical ledger account is unavailable');
  // Starts from blanks and lets the given cells replace them. A replaced key keeps its place, so
  // opening, entry and closing rows have the same columns in the same order.
  const rowOf = (row: ExportRow): ExportRow => ({
    ...cells,
    'Account Code': code,
    'Account Name': name,
    'Entry ID': '',
    Date: '',
    Reference: '',
    Memo: '',
    Debit: '',
    Credit: '',
    'Running Balance': '',
    ...row,
  });
  const dayOf = dayOr('Journal date is unavailable');
  // The running balance is copied from the statement for each row, not added up here.
  return [
    rowOf({ Memo: 'Opening balance', 'Running Balance': amount(statement.opening_balance) }),
    ...rowsOf(statement.rows).map((row) =>
      rowOf({
        'Entry ID': row.entry_id ?? row.journal_entry_id ?? '',
        Date: dayOf(row.date),
        Reference: row.reference ?? '',
        Memo: row.memo ?? '',
        Debit: amount(row.debit),
        Credit: amount(row.credit),
        'Running Balance': amount(row.balance),
      }),
    ),
    rowOf({
      Memo: 'Period totals and closing balance',
      Debit: amount(totals.debit),
      Credit: amount(totals.credit),
      'Running Balance': amount(totals.closing_balance),
    }),
  ];
}

export function balanceSheetCsvRows(statement: Fields): ExportRow[] {
  const { cells, currency, day, amount } = scopeOf(statement);
  const { groups, totals } = statement;
  if (!isRecord(groups) || !isRecord(totals)) refuse('Canonical balance sheet is unavailable');
  const rowOf = (Section: string, Code: unknown, Name: unknown, balance: unknown): ExportRow => ({
    ...cells,
    Section,
    Code,
    Name,
    Balance: amount(balance),
  });
  // The fixed list sets the order of the sections, whatever order the groups have. Other groups
  // are left out.
  const accounts = ['Asset', 'Liability', 'Equity'].flatMap((section) =>
    rowsOf(groups[section]).map(({ code, name, balance }) => rowOf(section, code, name, balance)),
  );
  // Chooses the label only, and the amount is written from the same figure. A net of -250.00 is
  // called a loss; zero counts as a profit.
  const isLoss = amountMinor(totals.net, currency, day) < 0n;
  return [
    ...accounts,
    rowOf('Equity', '', 'Retained earnings brought forward', statement.retained_brought_forward),
    rowOf('Equity', '', isLoss ? 'Loss for the current year' : 'Profit for the current year', totals.net),
    rowOf('Totals', '', 'Total assets', totals.A),
    rowOf('Totals', '', 'Liabilities and equity', totals.LE),
  ];
}

/** Who changed what, as the audit trail shows it. */
export const auditLogCsvRows = (logs: readonly Fields[] | null | undefined): ExportRow[] =>
  (logs ?? []).map(({ id, created_at, user_id, action, entity_type, entity_id, before, after }) => ({
    ID: id,
    Timestamp: created_at,
    'User ID': user_id || 'system',
    Action: action,
    'Table Name': entity_type || 'N/A',
    'Record ID': entity_id || '',
    'Details / Payload': isPresent(before) || isPresent(after) ? JSON.stringify({ before, after }) : '',
  }));

/**
 * Only the value true itself passes as canonical: a missing flag or the text "true" is refused.
 */
function scopeOf({ canonical, currency, from, to, as_of }: Fields): Scope {
  if (canonical !== true || !isFilledText(currency)) refuse('Canonical report currency is unavailable');
  // An empty text counts as no day, so an empty as_of gives way to the end of the period.
  const day = financialDate(as_of || to || undefined);
  // The start goes through the same function, but its result isn't kept: amounts depend on the
  // later day alone.
  financialDate(from || undefined);
  const cells = {
    Currency: currency,
    From: from || '',
    To: to || '',
    'As of': as_of || '',
    Source: 'Canonical ledger',
    ...costsWaitCells(),
  };
  return { cells, currency, day, amount: amountIn(currency, day) };
}

/**
 * Being a constant, it exists only once the module has loaded; the functions above may use it
 * because they run later.
 */
const rowsOf = (rows: unknown): Fields[] => must(isList, 'Canonical report rows are unavailable')(rows).map(fieldsOf);
