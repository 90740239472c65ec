/*
 * Fills one shop's book until the server refuses more, then checks that this book can still be
 * read and backed up, and that a neighbour on the same server can still write.
 */
import { expect, vi } from 'vitest';
import { type Answer, type Client, test } from './harness.ts';

// Hoisted above the imports: a server module that reads the variable while it loads would
// otherwise miss it.
vi.hoisted(() => vi.stubEnv('ZARLEN_BOOK_MB', '4'));

const writeMuch = async (owner: Client) => {
  const [cash, capital] = ['1000', '3000'].map((code) =>
    owner.get('/accounts').then((all: Answer[]) => all.find((one) => one.code === code).id),
  );
  const line = { account_id: await cash, debit: '1', memo: 'm'.repeat(500) };
  // 199 debits of 1 balance one credit of 199. With memos of 500 letters an entry takes about 100
  // kB, so 60 would come to some 6 MB; the first refusal ends the loop.
  const lines = [...Array.from({ length: 199 }, () => line), { account_id: await capital, credit: '199' }];
  for (let at = 0; at < 60; at += 1) await owner.post('/journal', { memo: 'Much', lines });
};

test('a book that is as large as it may be is read and backed up, and the other shops write on', async ({ server }) => {
  const owner = await server.signUp();
  const neighbour = await server.signUp();
  await expect(writeMuch(owner)).rejects.toMatchObject({ status: 503, code: 'BOOK_FULL' });
  server.pass({ days: 1 });
  const again = await server.signIn(owner);
  const entries = await again.get('/journal');
  expect(entries.length).toBeGreaterThan(5);
  expect((await again.get('/ledger/trial-balance')).balanced).toBe(true);
  const backup = await again.send('GET', '/backup');
  expect([backup.status, (await backup.text()).length > 1e6]).toEqual([200, true]);
  await neighbour.post('/customers', { name: 'Bilal' });
});
