import { expect, test } from 'vitest';
import { HeldRows, heldRows } from '../../../public/shared/pull-book/held-rows.ts';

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
