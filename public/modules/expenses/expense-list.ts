import type { Listed } from '../../components/register.ts';
import { sayNote } from '../../core/entry-note.ts';
import {
  amountIn,
  asSent,
  dayOr,
  type Fields,
  fieldsOf,
  isCount,
  isIdentityText,
  must,
  recordOf,
} from '../../services/answers/answer-reading.ts';
import { sumAmounts, summaryCurrency } from '../../services/financial-summary.ts';
import { validators } from '../../services/response-validators.ts';
import type { CategoryTotal } from './spending-chart.ts';

export interface Expense {
  readonly id: string;
  readonly date: string;
  /** What it was for, in the words of whoever entered it. */
  readonly text: string;
  readonly vendor: string;
  readonly method: string;
  readonly category: string;
  /** With the tax that can't be claimed back, as the totals have it. */
  readonly amount: string;
  /** It was taken back, and counts in no total. */
  readonly isVoid: boolean;
  /** As the server tells it: whoever puts it right begins with that. */
  readonly entered: Fields;
}

/** One page of expenses, and what all that were asked for come to. */
export interface ExpenseList extends Listed<Expense> {
  readonly categories: readonly CategoryTotal[];
  readonly spent: string;
  readonly count: number;
}

const LACKING = 'The expenses of the server are incomplete';

const identity = must(isIdentityText, LACKING);

const rowReader = (currency: string) =>
  recordOf(
    {
      id: identity,
      expense_date: dayOr(LACKING),
      category: identity,
      amount: amountIn(currency),
      ...asSent('cost', 'description', 'notes', 'note', 'vendor', 'payment_method', 'status'),
    },
    LACKING,
  );
/** As the server tells it: `note` is what other servers call the notes. */
export type ExpenseRow = Omit<ReturnType<ReturnType<typeof rowReader>>, 'note'>;

export function readExpenseList(answer: unknown): ExpenseList {
  const currency = summaryCurrency() ?? '';
  const { rows, ...list } = validators.paginated(answer, 'GET /expenses');
  const amount = amountIn(currency);
  const readRow = rowReader(currency);
  const readTotal = recordOf({ category: identity, total: amount, count: must(isCount, LACKING) }, LACKING);
  const totals = validators.requiredArray(fieldsOf(answer).categories, 'GET /expenses.categories').map(readTotal);
  return {
    ...list,
    rows: rows.map(readRow).map(({ expense_date: date, ...row }) => ({
      ...row,
      entered: row,
      date,
      amount: row.cost === undefined ? row.amount : amount(row.cost),
      text: sayNote(row.description || row.notes || row.note),
      vendor: String(row.vendor ?? ''),
      method: String(row.payment_method ?? ''),
      isVoid: row.status === 'void',
    })),
    categories: totals,
    spent: sumAmounts(
      totals.map(({ total }) => total),
      currency,
    ),
    count: totals.reduce((sum, { count }) => sum + count, 0),
  };
}
