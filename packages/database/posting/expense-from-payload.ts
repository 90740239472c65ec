/*
 * Turns the snake_case fields of a pushed payload into the terms that `writeExpense` takes,
 * without judging them.
 */
import type { Whole } from '../../shared/whole.ts';
import type { ExpenseToPost } from './expense.ts';
import { readPayload } from './read-payload.ts';

/** The terms of an expense that a device pushed. */
export function expenseFromPayload(payload: unknown): ExpenseToPost {
  // A missing amount becomes 0, which `writeExpense` refuses as BAD_AMOUNT unless the expense is
  // already in the book.
  const expense = readPayload(payload);
  return {
    id: expense.text('id'),
    expenseDate: expense.day('expense_date'),
    amountMinor: expense.whole('amount_minor') ?? 0,
    paymentMethod: expense.text('payment_method'),
    expenseAccountCode: expense.text('expense_account_code'),
    expenseAccountId: expense.text('expense_account_id'),
    cashAccountId: expense.text('cash_account_id'),
    category: expense.text('category'),
    notes: expense.text('notes'),
    currency: expense.text('currency'),
  } satisfies Whole<ExpenseToPost>;
}
