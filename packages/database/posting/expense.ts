import { AccountCode } from '../../accounting-core/chart.ts';
import { MONEY_HEADS, wayOrCash } from '../../accounting-core/ways-to-pay.ts';
import { uuidv7 } from '../../shared/uuid.ts';
import type { WholeRow } from '../../shared/whole.ts';
import { insert } from '../insert.ts';
import type { LocalBook, OutboxOperation } from '../open-book.ts';
import { OutboxError } from '../outbox-error.ts';
import { idOfNamed } from './accounts.ts';
import { postEntry } from './post-entry.ts';
import { accountByCode, beginDocument, devicePosting, ifStated, type Posting, repeatOf } from './posting.ts';
import { toldAccount, usualAccount } from './usual-account.ts';

/** What a further field needs, the compiler names: see `sale-terms.ts`. */
export interface ExpenseToPost {
  /** Minted and written back when absent. */
  id?: string | null | undefined;
  expenseDate?: string | null | undefined;
  amountMinor: number;
  /** "bank" pays from the bank account, anything else from the cash in hand; "cash" when absent. */
  paymentMethod?: string | null | undefined;
  /** The code of the expense account; that of other expenses when absent. */
  expenseAccountCode?: string | null | undefined;
  /** Counts before the code, if the book has an account with this id. */
  expenseAccountId?: string | null | undefined;
  /** The account that paid; the usual one of the method when absent, or when it can't any more. */
  cashAccountId?: string | null | undefined;
  category?: string | null | undefined;
  notes?: string | null | undefined;
  currency?: string | null | undefined;
}

/** What the books keep of the terms themselves, as columns of `expenses` and in all that tells of one. */
export type ExpenseColumns<Left extends keyof ExpenseToPost = never> = WholeRow<
  ExpenseToPost,
  'paymentMethod' | 'expenseAccountCode' | 'cashAccountId' | Left
>;

/** Records on this device what was spent from the cash in hand or the bank. */
export function offlineExpense(local: LocalBook, expense: ExpenseToPost): OutboxOperation {
  return writeExpense(devicePosting(local), expense);
}

/** Records an expense in any book: a device's, or the server's. */
export function writeExpense(book: Posting, expense: ExpenseToPost): OutboxOperation {
  const { currency, date, id, existing } = beginDocument(book, 'expense', expense, expense.expenseDate);
  const { amountMinor } = expense;
  const terms = {
    amount_minor: amountMinor,
    currency,
    payment_method: expense.paymentMethod || 'cash',
    expense_account_code: expense.expenseAccountCode || null,
    category: expense.category ?? null,
    notes: expense.notes ?? null,
  };
  if (existing) return repeatOf(existing, { ...terms, ...ifStated({ expense_date: expense.expenseDate }) });
  if (!(amountMinor > 0)) throw new OutboxError('BAD_AMOUNT', 'Expense amount must be positive');

  const number = book.numberFor('EXP', id);
  const signed = book.sign();
  const { tenantId } = book.identity;
  const code = terms.expense_account_code ?? AccountCode.OtherExpenses;
  const accountId = idOfNamed(book.raw(), tenantId, { id: expense.expenseAccountId, code });
  const method = wayOrCash(terms.payment_method);
  const paidFrom = usualAccount(book, method, expense.cashAccountId);
  return book.write({
    entityType: 'expense',
    entityId: id,
    operationType: 'CREATE',
    payload: {
      id,
      expense_date: date,
      ...terms,
      expense_account_id: accountId,
      cash_account_id: toldAccount(book, paidFrom),
    } satisfies WholeRow<ExpenseToPost>,
    apply(db) {
      const paidFromId = paidFrom?.id ?? accountByCode(db, tenantId, MONEY_HEADS[method]);
      const spentOn = accountId ?? accountByCode(db, tenantId, code);
      insert(db, 'expenses', {
        id,
        ...signed,
        expense_no: number,
        expense_date: date,
        expense_account_id: spentOn,
        paid_from_account_id: paidFromId,
        amount_minor: amountMinor,
        currency,
        category: terms.category,
        notes: terms.notes,
        expense_no_provisional: book.provisional,
        created_at: new Date().toISOString(),
      } satisfies ExpenseColumns);
      postEntry(book, db, {
        id: uuidv7(),
        entryDate: date,
        reference: number,
        // Who reads an account sees no more of an expense than that.
        memo: terms.notes,
        sourceType: 'expense',
        sourceId: id,
        currency,
        lines: [
          { accountId: spentOn, debitMinor: amountMinor },
          { accountId: paidFromId, creditMinor: amountMinor },
        ],
      });
    },
  });
}
