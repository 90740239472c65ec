/*
 * Checks that a list kept as parts gives back exactly the rows that were stored. A later part
 * holds UTF-8 JSON and makes its rows on demand through a row reader, in steps or all at once; a
 * read part gets rows and JSON together and compares the two. Which lists may wait is decided here
 * from list names and numbers of parts, so that table fills its parts with dummy text.
 */
import { expect, test } from 'vitest';
import {
  copiesOf,
  isAsItWas,
  makeLaterPart,
  makeReadPart,
  mayWait,
  rowReader,
} from '../../../public/services/book/book-parts.ts';

test('rows that share their texts say what was stored, whichever part is read first', () => {
  const sold = (n: string, revm: string) => ({ c: `code of ${n}`, n, q: 1, qText: '1', rev: 10, revm });
  // 'Tea' is both a name and a `revm`, 'Sana' both a party and a `no`, and the first date is also
  // an `st`. A reader that shares texts must still put each one back in its own field.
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
  // Both arrays are reversed in place, so they still match while the part made last is now read
  // first.
  expect(parts.reverse().map(({ rows }) => rows)).toEqual(days.reverse());
});

test('rows that are made some at a time are those that were stored, and who asks meanwhile has all of them', () => {
  // Quotes, a backslash, brackets and `}, {` inside a text look like row ends to a scan of the raw
  // JSON, and the Urdu word takes several bytes a letter.
  const odd = ['a "quote"', 'a \\', '}, {', '[', 'چائے'];
  const rows = Array.from({ length: 6_000 }, (_, at) => ({
    no: `INV-${at}`,
    party: odd[at % odd.length],
    sln: [{ n: 'Tea' }, { n: odd[(at + 1) % odd.length] }],
  }));
  const stored = () => makeLaterPart('invoices', new TextEncoder().encode(JSON.stringify(rows)), 'one', rowReader());
  const part = stored();
  // Starts at 1 because the last call, which returns false, isn't counted in the loop.
  let steps = 1;
  while (part.readSome()) steps += 1;
  expect(steps).toBeGreaterThan(3);
  expect(part.rows).toEqual(rows);
  const asked = stored();
  asked.readSome();
  // The array is filled from left to right: reading `rows` finishes the part, so the `readSome()`
  // after it has nothing left to do.
  expect([asked.rows, asked.readSome()]).toEqual([rows, false]);
});

// Size alone doesn't decide: items with 19 parts don't wait beside 20 of invoices (39 in all), yet
// payments with 2 wait beside 20 (22 in all).
test.each([
  ['payments beside many invoices', { invoices: 20, payments: 2 }, 'payments', true],
  ['documents that are quickly read', { invoices: 19, payments: 2 }, 'payments', false],
  ['goods that are quickly read', { items: 19, invoices: 20 }, 'items', false],
  ['goods of which the till shows the first', { items: 20, invoices: 2 }, 'items', true],
  ['people beside many goods', { items: 20, customers: 2 }, 'customers', true],
  ['accounts, which the first pages show', { items: 20, accounts: 40 }, 'accounts', false],
  ['a list that is whole in the head', { invoices: 20 }, 'bills', false],
])('which lists are read behind the till: %s', (_, counts, list, isLater) => {
  const parts = Object.fromEntries(Object.entries(counts).map(([name, length]) => [name, Array(length).fill('part')]));
  expect(mayWait({ v: 2, data: {}, parts }, list)).toBe(isLater);
});

test.each<[what: string, change: (row: Record<string, unknown>) => void, isSame: boolean]>([
  ['nothing', () => {}, true],
  ['a value', (row) => Object.assign(row, { p: 12 }), false],
  ['a new field', (row) => Object.assign(row, { s: 3 }), false],
  ['a field that has gone', (row) => delete row.bc, false],
  ['what is nested in it, for the same', (row) => Object.assign(row, { units: [{ n: 'ڈبہ', q: 12 }] }), true],
  ['what is nested in it, for another', (row) => Object.assign(row, { units: [{ n: 'ڈبہ', q: 10 }] }), false],
])('a part whose rows were read at once tells from its JSON whether a row has changed: %s', (_, change, isSame) => {
  // A function, so that the change to `rows` reaches neither the JSON nor the expected copies.
  const goods = () => [
    { c: 'T1', n: 'چائے', p: 10, bc: null, units: [{ n: 'ڈبہ', q: 12 }] },
    { c: 'T2', n: 'Rice', p: 20 },
  ];
  const rows: Record<string, unknown>[] = goods();
  const part = makeReadPart('items', rows, new TextEncoder().encode(JSON.stringify(goods())), 'one');
  change(rows[0] ?? {});
  expect([isAsItWas(part), copiesOf(part)]).toEqual([isSame, goods()]);
});
