/*
 * Tells a chart of accounts from a list of customers or suppliers, and answers with a reason in
 * words or with an empty text. The checks run in order and the first that fits decides: a
 * classification column, names found in the book's accounts, codes found there, then well-known
 * ledger names. The book, the name pattern and the name normaliser come in as needs when the
 * published module is set up.
 */
import type { Phrase } from '../../core/phrases.ts';
import { publish } from '../../shared/publish.ts';
import { type ShellFunctionModule, shellFunctionModule } from '../../shared/shell-function-module.ts';
import type { ShellBook } from '../../shared/shell-records.ts';
import type { CsvTable } from '../files/shell-csv.ts';

interface ChartNeeds {
  readonly D: Pick<ShellBook, 'accounts'>;
  readonly LEDGER_NAMES: RegExp;
  normName(name: string): string;
}

/** Says why a list of customers or suppliers is a chart of accounts; empty when it isn't. */
export type ShapeCheck = (kind: string, table: CsvTable) => Phrase | '';

declare global {
  var DodevaVhellChartShapedFile: ShellFunctionModule<ChartNeeds, ShapeCheck> | undefined;
}

const OWNERS = ['equity', 'drawings?', 'capital'].map((what) => `owner'?s ${what}`);

/** Names of a chart of accounts, which no business gives a customer. For names as `normName` writes them. */
export const LEDGER_NAMES = new RegExp(
  `^(?:${[
    'accounts payable',
    'accounts receivable',
    'accrued expenses',
    'accrued liabilities',
    'accrued revenue',
    'accumulated depreciation',
    'additional paid-in capital',
    'allowance for doubtful',
    'cost of goods sold',
    'opening balance equity',
    ...OWNERS,
    'prepaid expenses',
    'retained earnings',
    'sales revenue',
    'sales returns',
    'unearned revenue',
  ].join('|')})\\b`,
);

/** How many rows, beside half of all, must look like accounts: one odd name proves nothing. */
const FEWEST = 3;
/**
 * Both conditions must hold: 3 of 6 passes because 3 * 2 >= 6, 3 of 7 is less than half, and 2 of
 * 2 stays under the minimum.
 */
export const isMost = (count: number, all: number) => count >= FEWEST && count * 2 >= all;

const chartModule = shellFunctionModule(
  { D: true, LEDGER_NAMES: true, normName: true },
  ({ D, LEDGER_NAMES: ledgerNames, normName }: ChartNeeds): ShapeCheck =>
    function chartShapedFile(kind, { head, rows }) {
      if (kind !== 'customers' && kind !== 'suppliers') return '';
      if (head.includes('classification') || head.includes('sub_classification')) {
        return 'it has a "classification" column, which only a chart of accounts has';
      }
      // Names are normalised on both sides so that they can match, while codes must be equal as
      // written.
      const accounts = new Set(D.accounts.map(({ n }) => normName(n)));
      const codes = new Set(D.accounts.map(({ c }) => c));
      // Rows without a name count neither as matches nor in the total, so they can't pull a share
      // below half.
      const named = rows.filter((row) => row.cell('name'));
      if (named.length < FEWEST) return '';
      const names = named.map((row) => normName(row.cell('name')));
      if (isMost(names.filter((name) => accounts.has(name)).length, named.length)) {
        return 'most of these names are already accounts in your chart of accounts';
      }
      if (isMost(named.filter((row) => codes.has(row.cell('code'))).length, named.length)) {
        return 'most of these codes are account numbers in your chart of accounts';
      }
      // Two matching rows are enough here, however long the list is, and the first is quoted.
      const [name, another] = names.filter((each) => ledgerNames.test(each));
      return name && another ? ['it lists ledger accounts such as "{name}"', { name }] : '';
    },
);

export const installChartShapedFile = () => publish('DodevaVhellChartShapedFile', chartModule);
