/*
 * Checks that a posting keeps the account the device meant when an account code has since been
 * given to a different account. The device pulls, the owner moves two codes on the server, and the
 * device then posts by the old codes without having heard of it. After the push, the server's book
 * and both devices must show the same balances.
 */
import { expect, test } from 'vitest';
import { offlineExpense } from '../../../packages/database/posting/expense.ts';
import { offlineJournal } from '../../../packages/database/posting/journal.ts';
import { localTrialBalance } from '../../../packages/database/reads/balances.ts';
import type { SqliteLike } from '../../../packages/database/sqlite-like.ts';
import { openBusiness } from './devices.ts';

const DAY = '2026-03-10';

/**
 * Positive means more debit than credit. The inner joins leave out accounts without lines, so an
 * untouched account does not appear at all.
 */
const balances = (book: SqliteLike) =>
  book.all(`SELECT a.code, a.name, SUM(l.debit_minor - l.credit_minor) AS balance
    FROM journal_lines l JOIN accounts a ON a.id = l.account_id JOIN journal_entries e ON e.id = l.journal_entry_id
    WHERE e.state <> 'superseded' GROUP BY a.id ORDER BY a.code`);

test('what a device posts stays on its account, though the code went to another meanwhile', async () => {
  const { owner, device, read } = await openBusiness();
  const open = (code: string, name: string, type: string) => owner.post('/accounts', { code, name, type });
  const safe = await open('1020', 'Safe at home', 'Asset');
  const tea = await open('6010', 'Tea', 'Expense');
  const [till, late] = [device('till'), device('late')];
  // Only this device learns the old codes. The late one stays empty until the end and meets the
  // accounts and postings in one pull.
  await till.pull();

  await owner.put(`/accounts/${safe.id}`, { code: '1030', name: 'Safe at home', type: 'Asset' });
  await owner.put(`/accounts/${tea.id}`, { code: '6020', name: 'Tea', type: 'Expense' });
  await open('1020', 'Loan to driver', 'Asset');
  await open('6010', 'Fines', 'Expense');

  const lines = [
    { accountCode: '1020', debitMinor: 500 },
    { accountCode: '1000', creditMinor: 500 },
  ];
  offlineJournal(till, { entryDate: DAY, lines });
  offlineExpense(till, { expenseDate: DAY, amountMinor: 70, expenseAccountCode: '6010' });
  expect((await till.push()).map(({ status }) => status)).toEqual(['applied', 'applied']);

  // Cash paid 500 into the safe and 70 for tea, hence -570. The accounts that now hold 1020 and
  // 6010 got nothing and so are absent.
  const posted = [
    { code: '1000', name: 'Cash in Hand', balance: -570 },
    { code: '1030', name: 'Safe at home', balance: 500 },
    { code: '6020', name: 'Tea', balance: 70 },
  ];
  expect(read(balances)).toEqual(posted);
  for (const book of [till, late]) {
    await book.pull();
    expect(balances(book.db)).toEqual(posted);
    expect(localTrialBalance(book.db)).toEqual(read(localTrialBalance));
  }
});
