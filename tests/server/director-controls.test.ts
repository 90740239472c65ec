/*
 * Posts journal entries as an accountant and as the owner, on two days of the server's clock, and
 * checks which of them the directors' report lists as large. Four entries lie just outside or on a
 * limit, so that each condition is tested by itself.
 */
import { expect } from 'vitest';
import { type Client, test } from './harness.ts';

test('large entries of others are told by when they were posted, whatever their date says', async ({ server }) => {
  const owner = await server.signUp();
  const accountant = await server.hire(owner, 'accountant');
  const accounts: { id: string; code: string }[] = await owner.get('/accounts');
  const idOf = (code: string) => accounts.find((account) => account.code === code)?.id;
  const post = (who: Client, amount: string, date?: string) =>
    who.post('/journal', {
      date,
      memo: `${amount} by ${who.email}`,
      lines: [
        { account_id: idOf('6900'), debit: amount, credit: '0' },
        { account_id: idOf('1000'), debit: '0', credit: amount },
      ],
    });
  // Large enough, but posted eight days before the report, which looks back seven.
  await post(accountant, '900000');
  server.pass({ days: 8 });
  const monthAgo = new Date(server.now().getTime() - 30 * 86_400_000).toISOString().slice(0, 10);
  // Dated a month ago but posted now, so it must be listed; its amount equals the threshold, which
  // therefore counts as large.
  await post(accountant, '100000', monthAgo);
  await post(accountant, '250000.50');
  await post(accountant, '99999.99');
  await post(owner, '700000');

  const { large_entries } = await owner.get('/reports/director-controls?days=7&threshold=100000');
  const told = large_entries.map((entry: Record<string, string>) => [entry.total, entry.posted_by]);
  expect(told).toEqual([
    ['250000.50', accountant.email],
    ['100000.00', accountant.email],
  ]);
  expect(large_entries[1].entry_date).toBe(monthAgo);
});
