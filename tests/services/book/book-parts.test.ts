import { expect, test } from 'vitest';
import { makeLaterPart, rowReader } from '../../../public/services/book/book-parts.ts';

test('rows that share their texts say what was stored, whichever part is read first', () => {
  const sold = (n: string, revm: string) => ({ c: `code of ${n}`, n, q: 1, qText: '1', rev: 10, revm });
  const days = ['2021-04-06', '2021-04-07'].map((dt, at) => [
    {
      no: `INV-${at}`,
      dt,
      party: 'Sana',
      cust: 'c1',
      amt: 10,
      st: 'posted',
      sln: [sold('Tea', '1000'), sold('Rice', 'Tea')],
    },
    { no: 'Sana', dt, party: '—', amt: 0, st: '2021-04-06' },
  ]);
  const readRows = rowReader();
  const parts = days.map((rows, at) =>
    makeLaterPart('invoices', new TextEncoder().encode(JSON.stringify(rows)), String(at), readRows),
  );
  expect(parts.reverse().map(({ rows }) => rows)).toEqual(days.reverse());
});
