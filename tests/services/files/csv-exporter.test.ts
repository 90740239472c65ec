/*
 * Checks the CSV files of the financial reports by reading them back with the program's own
 * parser. The function that saves a file is replaced by a mock that keeps what it was given; after
 * an export, a helper decodes the last file and picks the named columns. The tests look at exact
 * amounts as text, at gaps that must stay visible as unknown, at refusals of doubtful reports and
 * at text that a spreadsheet might run. The state of the costs is shared by the module, and the
 * last test sets it through response headers.
 */
import { beforeAll, expect, test, vi } from 'vitest';
import { SINCE_BEGINNING } from '../../../public/services/canonical-report.ts';
import * as exporter from '../../../public/services/files/csv-exporter.ts';
import { csvTable, parseCSV } from '../../../public/services/files/shell-csv.ts';
import { profitLossCsvRows, trialBalanceCsvRows } from '../../../public/services/files/statement-rows.ts';
import { COSTS_WAIT, noteCosts, recallCosts } from '../../../public/services/reports/costs-waiting.ts';
import { csvCellText } from '../../../public/shared/csv-cell.ts';
import { fakePlatform } from '../../fakes/platform.ts';
import { installPageMoney } from '../../shared/money/fixture.ts';

/**
 * Vitest moves the mock above the imports, so the function it uses must be created there as well;
 * an ordinary constant would not exist yet.
 */
const saveFile = vi.hoisted(() => vi.fn(async (_file: Blob, _name: string) => ({ status: 'download_started' })));
vi.mock('../../../public/core/save-file.ts', () => ({ saveFile }));

// Vitest treats a function returned from beforeAll as a cleanup to run later. With void nothing is
// returned.
beforeAll(() => void installPageMoney('PKR'));

/** The file that the person got, in the columns named, as our own import reads it. */
async function saved(...columns: string[]) {
  // This is the latest file saved, so the helper has to be called after its own export and before
  // the next.
  const [file, name] = saveFile.mock.lastCall ?? [];
  // A decoder normally swallows the byte order mark. Here it must stay, because the next line
  // demands it: without the mark Excel may misread Urdu names.
  const text = new TextDecoder('utf-8', { ignoreBOM: true }).decode(await file?.arrayBuffer());
  expect(text.startsWith('\uFEFF')).toBe(true);
  const { rows } = csvTable(parseCSV(text));
  return { name, rows: rows.map((row) => columns.map((column) => row.cell(column.toLowerCase()))) };
}

const scope = { canonical: true, source: 'ledger', currency: 'PKR' };
const march = { ...scope, from: '2026-03-01', to: '2026-03-31' };
/**
 * A code with a leading zero, and a name with a comma, quotes and Urdu letters: each is easily
 * spoiled on the way through a CSV file.
 */
const cash = { code: '0110', name: 'Cash, "till" نقد' };

test('a trial balance keeps its codes, names and exact amounts', async () => {
  const rows = [{ ...cash, type: 'Asset', d: '1250.50', c: '0.00', net_debit: '1250.50', net_credit: '0.00' }];
  const statement = { ...scope, rows, totD: '1250.50', totC: '1250.50' };
  await exporter.exportTrialBalanceCSV(statement, '2026-03-31');
  expect(await saved('As of', 'Account Code', 'Account Name', 'Debit', 'Net Debit')).toEqual({
    name: 'Trial_Balance_2026-03-31.csv',
    rows: [
      ['2026-03-31', '0110', cash.name, '1250.50', '1250.50'],
      ['2026-03-31', '', 'TOTALS', '1250.50', '1250.50'],
      ['2026-03-31', '', SINCE_BEGINNING, '', ''],
    ],
  });
  // Each case spoils a single field of a good statement. Even canonical: 1 is not enough, and a
  // total given as a number is refused although its value is right, since amounts must come as
  // exact text.
  const refusals = [
    [{ canonical: 1 }, 'Canonical report currency is unavailable'],
    [{ rows: null }, 'Canonical report rows are unavailable'],
    [{ totD: '1250.505' }, 'Financial amount exceeds its currency precision'],
    [{ totC: 1250.5 }, 'Required financial amount is unavailable'],
    [{ as_of: '2026-02-30' }, 'Accounting date is invalid'],
  ] as const;
  for (const [wrong, refusal] of refusals)
    expect(() => trialBalanceCsvRows({ ...statement, ...wrong })).toThrow(refusal);
});

const income = {
  ...march,
  groups: { Income: [{ code: '4000', name: 'Sales', amount: '300.00' }], Expense: [] },
  income_total: '300.00',
  expense: '100.00',
  net: '200.00',
  summary: { gross_sales: '300.00', discounts: null, returns: '0.00', cogs: '100.00', gross_profit: '200.00' },
};

test('profit and loss: unknown discounts stay unknown, and a comparison gives every row its columns', async () => {
  // Net income falls from 250.00 to 200.00: the variance is -50.00, and measured against the prior
  // 250.00 that is -20.00%.
  const previous = { ...income, from: '2026-01-29', to: '2026-02-28', net: '250.00' };
  await exporter.exportPLCSV({ ...income, comparison: { previous, mode: 'previous-period' } }, 'Start to Now');
  const { name, rows } = await saved(
    'Category',
    'Account',
    'Amount',
    'Status',
    'Prior amount',
    'Variance',
    'Variance %',
  );
  expect(name).toBe('Profit_and_Loss_Start to Now.csv');
  // Rows that compare nothing still carry the three comparison columns, left blank, so the table
  // keeps one width.
  expect(rows[0]).toEqual(['Income account', '4000 - Sales', '300.00', 'Available', '', '', '']);
  expect(rows).toContainEqual(['Summary', 'Sales discounts', '', 'Unavailable', '', '', '']);
  expect(rows).toContainEqual(['Comparison', 'Sales discounts', '', 'Unavailable', '', '', '']);
  expect(rows.at(-1)).toEqual(['Comparison', 'Net income', '200.00', 'Available', '250.00', '-50.00', '-20.00%']);
  // Without a comparison there are nine amounts. The two blanks in a row split into an empty text,
  // which is the place of the unknown discounts.
  expect(profitLossCsvRows(income).map(({ Amount }) => Amount)).toEqual(
    '300.00 300.00 100.00 300.00  0.00 100.00 200.00 200.00'.split(' '),
  );
});

test('an account’s ledger runs from its opening to its closing balance', async () => {
  const row = {
    date: '2026-03-07T10:00:00Z',
    entry_id: 'J-1',
    memo: '=1+1',
    debit: '0.00',
    credit: '5.00',
    balance: '-5.00',
  };
  const totals = { debit: '0.00', credit: '5.00', closing_balance: '-5.00' };
  await exporter.exportGLCSV({ ...march, _acc: cash, opening_balance: '0.00', rows: [row], totals });
  const columns = ['Account Code', 'Entry ID', 'Date', 'Memo', 'Credit', 'Running Balance'];
  expect(await saved(...columns)).toEqual({
    name: 'General_Ledger_Report.csv',
    rows: [
      ['0110', '', '', 'Opening balance', '', '0.00'],
      ['0110', 'J-1', '2026-03-07', '=1+1', '5.00', '-5.00'],
      ['0110', '', '', 'Period totals and closing balance', '5.00', '-5.00'],
    ],
  });
});

// A result of exactly zero counts as a profit; a loss begins at one hundredth below it.
test.each([
  ['0.00', 'Profit'],
  ['-0.01', 'Loss'],
])('a balance sheet with a result of %s names it a %s', async (net, result) => {
  const groups = { Asset: [{ ...cash, balance: '10.00' }], Liability: [], Equity: [] };
  const totals = { A: '10.00', LE: '10.00', net };
  await exporter.exportBalanceSheetCSV({
    ...scope,
    as_of: '2026-03-31',
    groups,
    totals,
    retained_brought_forward: '10.00',
  });
  expect(await saved('Section', 'Name', 'Balance')).toEqual({
    name: 'Balance_Sheet_2026-03-31.csv',
    rows: [
      ['Asset', cash.name, '10.00'],
      ['Equity', 'Retained earnings brought forward', '10.00'],
      ['Equity', `${result} for the current year`, net],
      ['Totals', 'Total assets', '10.00'],
      ['Totals', 'Liabilities and equity', '10.00'],
    ],
  });
});

test('the audit trail says who changed what', async () => {
  // The second entry has nothing but its id, so the file has to fill in the user and the table and
  // leave the details blank.
  const logs = [{ id: 7, action: 'update', entity_type: 'product', after: { name: 'Ghee' } }, { id: 8 }];
  // The date in the file's name comes from the clock passed in here, so the test doesn't depend on
  // the day it runs.
  await exporter.exportAuditLogsCSV(logs, fakePlatform({ now: '2026-03-02T23:00:00Z' }));
  expect(await saved('ID', 'User ID', 'Table Name', 'Details / Payload')).toEqual({
    name: 'Financial_Audit_Trail_2026-03-02.csv',
    rows: [
      ['7', 'system', 'product', '{"after":{"name":"Ghee"}}'],
      ['8', 'system', 'N/A', ''],
    ],
  });
  expect(() => exporter.downloadCSV('empty', [])).toThrow('No data to export');
});

test('what a spreadsheet would run gets an apostrophe; numbers never do', () => {
  // A sign in front is harmless when a number follows. The telephone number has blanks and -1,25
  // is not grouped in thousands, so neither passes as a number, while -1,250.75 below does.
  const guarded = ['=HYPERLINK("x")', '-', '@name', '+92 300 1234567', '\tx', '-1,25'];
  expect(guarded.map(csvCellText)).toEqual(guarded.map((text) => `'${text}`));
  for (const text of ['-50.00', '+12', '-1,250.75', '15%', 'a=b', '']) expect(csvCellText(text)).toBe(text);
});

test('while costs of sales are on their way a statement says so in its file, also after a start without a connection', async () => {
  const { storage } = fakePlatform();
  // The storage is still empty, so this begins the test without a remembered state.
  recallCosts(storage);
  const answer = (costs: string) => noteCosts(new Response(null, { headers: { 'x-costs': costs } }));
  const notes = async () => {
    await exporter.exportTrialBalanceCSV({ ...scope, rows: [], totD: '0.00', totC: '0.00' }, '2026-03-31');
    return (await saved('Note')).rows.map(([note]) => note);
  };
  answer('waiting');
  // Recalling from the same storage plays a new start of the program: the notice has to come from
  // what was kept there, with no new answer from the server.
  recallCosts(storage);
  // The set shrinks equal notes to one, so this demands the notice on every row of the file, even
  // though the statement has no accounts.
  expect(new Set(await notes())).toEqual(new Set([COSTS_WAIT]));
  answer('known');
  recallCosts(storage);
  expect(await notes()).not.toContain(COSTS_WAIT);
});
