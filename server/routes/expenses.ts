/*
 * Records expenses and takes them back. Posting checks currency and date first, then works out the
 * account and the source of the money, and leaves the entry to the ledger. Reversing voids the
 * whole document. Both report whether the request was a replay, and write an audit record when it
 * was not.
 */
import { codeOfCategory } from '../../packages/database/posting/accounts.ts';
import { uuidv7 } from '../../packages/shared/uuid.ts';
import { correction } from '../business/approvals.ts';
import { recordChange } from '../business/audit.ts';
import { day, id, optional, record, text } from '../http/read.ts';
import { defineRoutes, get, post } from '../http/route.ts';
import { liveAccount } from '../ledger/accounts/accounts.ts';
import { confirmDate } from '../ledger/accounts/periods.ts';
import { amount, minorOf } from '../ledger/amounts.ts';
import { EXPENSES, listExpenses, readExpense, recordExpense } from '../ledger/money/expenses.ts';
import { moneySource, needCurrency } from '../ledger/money/money-source.ts';
import { voidDocument } from '../ledger/voids.ts';

/** What a business spends on other things than stock. */

const expense = record({
  id: optional(id),
  currency: optional(text(3)),
  expense_date: optional(day),
  date: optional(day),
  category: optional(text(40)),
  account_code: optional(text(20)),
  account_id: optional(id),
  description: optional(text(500)),
  party_id: optional(id),
  amount,
  tax_code: optional(text(32)),
  tax_amount: optional(amount),
  payment_method: optional(text(20)),
  cash_account_id: optional(id),
  bank_account_id: optional(id),
  notes: optional(text(2000)),
});

/**
 * The tenant comes first in the index, so a range of days can be searched within one business.
 */
export const migrations = [
  {
    id: '2026-12-27 expenses by day',
    sql: 'CREATE INDEX server_expenses_by_day ON expenses (tenant_id, expense_date)',
  },
];

export default defineRoutes(
  get('/expenses', { query: EXPENSES.query }, (call) => listExpenses(call, call.query)),
  get('/expenses/:id', (call) => readExpense(call, call.params.id)),

  post('/expenses', { body: expense }, (call) => {
    const { body, today } = call;
    // The day is taken from expense_date, then date, then today. A body with just date 2027-03-04
    // is posted on that day.
    const { id: expenseId = uuidv7(), expense_date: date = body.date ?? today } = body;
    needCurrency(call, body.currency);
    confirmDate(call, date);
    // The account is looked up even if account_code is sent as well and wins below, so an
    // account_id that liveAccount refuses stops the request either way.
    const named = body.account_id && String(liveAccount(call, body.account_id).code);
    // The account is the code sent, else that of account_id, else the one for the category; an
    // empty code counts as missing. Tax left out is zero, and its code falls back to STDP. Paid by
    // 'ap', the expense has no source of money, so moneySource is not asked.
    const { replayed } = recordExpense(call, {
      id: expenseId,
      date,
      accountCode: body.account_code || named || codeOfCategory(call.book, call.tenant.id, body.category),
      netMinor: minorOf(call, body.amount),
      taxMinor: minorOf(call, body.tax_amount ?? '0'),
      taxCode: body.tax_code ?? 'STDP',
      paidFrom: body.payment_method === 'ap' ? null : moneySource(call, body),
      partyId: body.party_id,
      category: body.category,
      description: body.description,
      notes: body.notes,
    });
    // Written after posting, so an expense that fails to post leaves no trace of success.
    if (!replayed) recordChange(call, { entity: 'expense', id: expenseId, action: 'post' });
    return { ...readExpense(call, expenseId), replayed };
  }),

  post(
    '/expenses/:id/reverse',
    { body: record({ id: optional(id), reason: optional(text(1000)) }) },
    correction('/expenses/:id/reverse', (call) => {
      const { id: askedId, reason: memo } = call.body;
      const { id: expenseId } = call.params;
      // One document can give several reversal ids. The answer names the first.
      const { reversalIds, replayed } = voidDocument(call, 'expense', expenseId, {
        reversalId: askedId,
        memo,
        // Even if a reconciliation has locked the account: the right expense is entered next.
        despite: 'lock',
      });
      if (!replayed) recordChange(call, { entity: 'expense', id: expenseId, action: 'reverse' });
      // already_reversed tells a retry from a late second attempt. If the expense was reversed
      // under id A, sending A again gives replayed true and already_reversed false. Sending B, or
      // no id, gives true for both, because the stored reversal is still A.
      const [reversal] = reversalIds;
      return {
        id: reversal,
        expense_id: expenseId,
        status: 'void',
        replayed,
        already_reversed: replayed && reversal !== askedId,
      };
    }),
  ),
);
