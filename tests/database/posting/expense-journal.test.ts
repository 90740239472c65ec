/*
 * Checks expenses and manual journals written offline on one device: the entry they make, the
 * payload they send, and what is refused. The tests start from the shared terms rent and journal
 * and change a field or two, so a refusal can be laid to that change. Refusals go through codeOf,
 * which also checks that the failed write left no rows behind. The later tests keep one book
 * through several writes, because a repeat or an open advance depends on what was posted before.
 */
import { expect, test } from 'vitest';
import { type ExpenseToPost, offlineExpense } from '../../../packages/database/posting/expense.ts';
import { type JournalToPost, offlineJournal } from '../../../packages/database/posting/journal.ts';
import { idOf } from '../book.ts';
import { DAY, entriesOf, openTill, payloadOf, rowCounts } from './till.ts';

/**
 * Shared by the expense and the journal, so a test that posts both into one book gives the journal
 * another id.
 */
const id = idOf('doc');
const rent = { id, expenseDate: DAY, amountMinor: 5_000 };
const journal = {
  id,
  entryDate: DAY,
  lines: [
    { accountCode: '1000', debitMinor: 500 },
    { accountCode: '3000', creditMinor: 500, memo: 'Own money' },
  ],
};

/**
 * Returns the code of the error, or 'posted' if there was none, so a write that should fail but
 * succeeds shows up in the comparison. Pass a book when the outcome depends on earlier writes;
 * otherwise each call gets a fresh one.
 */
const codeOf = (write: (book: ReturnType<typeof openTill>) => unknown, book = openTill()) => {
  const before = rowCounts(book);
  try {
    write(book);
    return 'posted';
  } catch (error) {
    // Counted after the failure: a write that stops halfway must have been rolled back as a whole.
    expect(rowCounts(book)).toEqual(before);
    return (error as { code?: string }).code;
  }
};

// Each row holds the changed terms, the expected entry with debits positive, and part of the
// payload. With no account named, 6900 is debited but the payload keeps null. A card is paid from
// 1000 like cash, yet is sent as 'card'.
test.each<[Partial<ExpenseToPost>, string[], object]>([
  [{}, ['6900: 5000', '1000: -5000'], { payment_method: 'cash', expense_account_code: null, category: null }],
  [
    { paymentMethod: 'bank', expenseAccountCode: '6100', category: 'Rent' },
    ['6100: 5000', '1010: -5000'],
    { payment_method: 'bank', expense_account_code: '6100', category: 'Rent' },
  ],
  [{ paymentMethod: 'card' }, ['6900: 5000', '1000: -5000'], { payment_method: 'card' }],
])('an expense is paid from its source (%#)', (terms, entry, payload) => {
  const book = openTill();
  const operation = offlineExpense(book, { ...rent, ...terms });
  expect(entriesOf(book, id)).toEqual([entry]);
  expect(payloadOf(operation)).toMatchObject({
    id,
    expense_date: DAY,
    amount_minor: 5_000,
    currency: 'PKR',
    ...payload,
  });
  // The number is made from the last six characters of the id, so it needs no counter shared with
  // other devices, and it is marked as provisional.
  expect(book.db.get('SELECT * FROM expenses')).toMatchObject({
    expense_no: `EXP-LOCAL-${id.slice(-6).toUpperCase()}`,
    expense_no_provisional: 1,
    amount_minor: 5_000,
    sync_state: 'local',
  });
});

test('a journal is posted under the id and the order that it was written with', () => {
  const book = openTill();
  const operation = offlineJournal(book, journal);
  const reference = `JV-LOCAL-${id.slice(-6).toUpperCase()}`;
  expect(book.db.get('SELECT * FROM journal_entries')).toMatchObject({
    id,
    reference,
    source_type: 'manual',
    source_id: null,
    state: 'provisional',
  });
  // The side that a line leaves out is stored as 0, not null.
  expect(book.db.all('SELECT debit_minor, credit_minor, memo FROM journal_lines ORDER BY line_no')).toEqual([
    { debit_minor: 500, credit_minor: 0, memo: null },
    { debit_minor: 0, credit_minor: 500, memo: 'Own money' },
  ]);
  // Each line is sent with the account's code and its id.
  expect(payloadOf(operation)).toEqual({
    id,
    entry_date: DAY,
    reference,
    memo: null,
    currency: 'PKR',
    lines: [
      { account_code: '1000', debit_minor: 500, credit_minor: 0, party_id: null, memo: null, account_id: idOf('1000') },
      {
        account_code: '3000',
        debit_minor: 0,
        credit_minor: 500,
        party_id: null,
        memo: 'Own money',
        account_id: idOf('3000'),
      },
    ],
  });
});

// Zero and NaN are stopped by the check of the amount. One half passes that check and is stopped
// by a trigger of the database, so the rollback is tested too.
test.each<[string, Partial<ExpenseToPost>]>([
  ['BAD_AMOUNT', { amountMinor: 0 }],
  ['BAD_AMOUNT', { amountMinor: Number.NaN }],
  ['SQLITE_CONSTRAINT_TRIGGER', { amountMinor: 0.5 }],
  ['CHART_MISSING', { expenseAccountCode: '9998' }],
  ['OFFLINE_FX_UNSUPPORTED', { currency: 'USD' }],
])('%s: no expense is written (%#)', (code, change) => {
  expect(codeOf((book) => offlineExpense(book, { ...rent, ...change }))).toBe(code);
});

const [cash, equity] = journal.lines;
// In the second and fourth cases the lines balance, so the account alone is the reason. The last
// one also balances, 500 against 500, but its third line has neither debit nor credit.
test.each<[string, (object | undefined)[]]>([
  ['TOO_FEW_LINES', [cash]],
  ['STOCK_VALUE', [cash, { ...equity, accountCode: '1200' }]],
  ['UNBALANCED', [cash, { ...equity, creditMinor: 400 }]],
  ['CHART_MISSING', [cash, { ...equity, accountCode: '9998' }]],
  ['SQLITE_CONSTRAINT_TRIGGER', [cash, equity, { accountCode: '1010' }]],
])('%s: no journal is written (%#)', (code, lines) => {
  expect(codeOf((book) => offlineJournal(book, { ...journal, lines } as JournalToPost))).toBe(code);
});

test('what comes again is posted once, and other terms under its id are refused', () => {
  const book = openTill();
  const expense = offlineExpense(book, rent);
  const posted = offlineJournal(book, { ...journal, id: idOf('jv') });
  // The date may be left out of the repeat and it still counts as the same expense.
  expect(offlineExpense(book, { ...rent, expenseDate: undefined })).toMatchObject({ op_id: expense.op_id });
  expect(offlineJournal(book, { ...journal, id: idOf('jv') })).toMatchObject({ op_id: posted.op_id });
  // The order of the lines belongs to the terms: reversed, they balance just as well but are still
  // refused.
  for (const repeat of [
    () => offlineExpense(book, { ...rent, amountMinor: 5_001 }),
    () => offlineExpense(book, { ...rent, paymentMethod: 'bank' }),
    () => offlineJournal(book, { ...journal, id: idOf('jv'), memo: 'Another' }),
    () => offlineJournal(book, { ...journal, id: idOf('jv'), lines: [...journal.lines].reverse() }),
  ]) {
    expect(codeOf(repeat, book)).toBe('IDEMPOTENCY_CONFLICT');
  }
});

test('what an employee pays back is no journal: it would say of no advance that it is settled', () => {
  const till = openTill();
  // No id is given, so each move is a new journal and not a repeat of an earlier one.
  const move = (from: string, to: string) =>
    offlineJournal(till, {
      entryDate: DAY,
      lines: [
        { accountCode: to, debitMinor: 500 },
        { accountCode: from, creditMinor: 500 },
      ],
    });
  move('1000', '1150');
  // Without payroll, the account is kept by hand.
  move('1150', '1000');
  move('1000', '1150');
  // Turns the first move into an advance made by payroll. The other two were made by hand and come
  // to -500 + 500 = 0.
  till.db.run("UPDATE journal_entries SET source_type = 'employee_advance' WHERE rowid = 1");
  // The account still stands at 500, but all of it belongs to the advance, so nothing is left to
  // take back by hand.
  expect(codeOf(() => move('1150', '1000'), till)).toBe('ADVANCE_OPEN');
  // What was lent by hand comes back by hand, and no more.
  move('1000', '1150');
  move('1150', '1000');
  // The two moves just made cancel out, so what is kept by hand is at 0 again.
  expect(codeOf(() => move('1150', '1000'), till)).toBe('ADVANCE_OPEN');
});
