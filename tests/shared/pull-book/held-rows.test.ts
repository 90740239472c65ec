import { expect, test } from 'vitest';
import { HeldRows, heldRows } from '../../../public/shared/pull-book/held-rows.ts';

test('of a long list a few rows are found without an index, also once some came, changed or went', () => {
  const list: Record<string, string>[] = Array.from({ length: 10_000 }, (_, at) => ({ uid: `u${at}`, no: `${at}` }));
  const rows = new HeldRows(list);
  const ids = ['u1', 'u2', 'u9999', 'new', 'later', undefined];
  rows.lookFor('uid', ids);
  const [first, second] = [list[1] ?? {}, list[2] ?? {}];
  rows.remove(first);
  rows.update(second, { uid: 'later' });
  rows.add({ uid: 'new' });
  rows.add({ uid: 'new', no: 'again' });
  expect(ids.map((id) => rows.find('uid', id).length)).toEqual([0, 0, 1, 2, 1, 0]);
  expect(rows.find('uid', 'u3')).toEqual([{ uid: 'u3', no: '3' }]);
  list.push({ uid: 'u1' });
  const again = heldRows(list);
  again.lookFor('uid', ids);
  expect(again.find('uid', 'u1')).toEqual([{ uid: 'u1' }]);
});

const tea = { uid: 'tea', c: 'T', n: 'Tea' };
const rice = { uid: 'rice', c: 'R', n: 'Rice' };

test.each([
  ['nobody has touched it', () => {}, true],
  ['stock was sold', ([first]) => Object.assign(first ?? {}, { s: '4' }), true],
  ['somebody gave an item another code', ([first]) => Object.assign(first ?? {}, { c: 'R' }), false],
  [
    'items came first',
    (list) => list.unshift({ uid: 'salt', c: 'R', n: 'Salt' }, { uid: 'ghee', c: 'R', n: 'Ghee' }),
    true,
  ],
  ['an item was added', (list) => list.push({ uid: 'salt', c: 'R', n: 'Salt' }), false],
  ['another item has its place', (list) => list.splice(0, 1, { uid: 'salt', c: 'R', n: 'Salt' }), false],
] satisfies [string, (list: Record<string, string>[]) => unknown, boolean][])(
  'rows are found by what the list holds now, after %s',
  (_, change, isKept) => {
    const list: Record<string, string>[] = [{ ...tea }, { ...rice }];
    const first = heldRows(list);
    first.add({ uid: 'oil', c: 'O', n: 'Oil' });
    for (const code of ['T', 'R', 'O']) expect(first.find('c', code)).toHaveLength(1);
    first.putAside();
    // Another list is merged, too.
    heldRows([{ ...tea }]).putAside();
    change(list);
    const again = heldRows(list);
    expect(again === first).toBe(isKept);
    for (const code of ['T', 'R', 'O']) expect(again.find('c', code)).toEqual(new HeldRows(list).find('c', code));
  },
);
