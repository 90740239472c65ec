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

test('rows that are made some at a time are those that were stored, and who asks meanwhile has all of them', () => {
  const odd = ['a "quote"', 'a \\', '}, {', '[', 'چائے'];
  const rows = Array.from({ length: 6_000 }, (_, at) => ({
    no: `INV-${at}`,
    party: odd[at % odd.length],
    sln: [{ n: 'Tea' }, { n: odd[(at + 1) % odd.length] }],
  }));
  const stored = () => makeLaterPart('invoices', new TextEncoder().encode(JSON.stringify(rows)), 'one', rowReader());
  const part = stored();
  let steps = 1;
  while (part.readSome()) steps += 1;
  expect(steps).toBeGreaterThan(3);
  expect(part.rows).toEqual(rows);
  const asked = stored();
  asked.readSome();
  expect([asked.rows, asked.readSome()]).toEqual([rows, false]);
});
