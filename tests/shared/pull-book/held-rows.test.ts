/*
 * Tests the lookup that finds rows of a list by a field while the list changes, both through its
 * own add, update and remove and behind its back. heldRows hands out the rows object for a list,
 * and putAside leaves it for the next call, which may reuse it or start anew. In either case the
 * finds must agree with a new HeldRows built from the list as it stands.
 */
import { expect, test } from 'vitest';
import { HeldRows, heldRows } from '../../../public/shared/pull-book/held-rows.ts';

test('of a long list a few rows are found without an index, also once some came, changed or went', () => {
  const list: Record<string, string>[] = Array.from({ length: 10_000 }, (_, at) => ({ uid: `u${at}`, no: `${at}` }));
  const rows = new HeldRows(list);
  const ids = ['u1', 'u2', 'u9999', 'new', 'later', undefined];
  // The ids are announced before the changes, so the results must follow them: u1 is removed, u2
  // becomes later, new comes twice, and undefined matches nothing.
  rows.lookFor('uid', ids);
  const [first, second] = [list[1] ?? {}, list[2] ?? {}];
  rows.remove(first);
  rows.update(second, { uid: 'later' });
  rows.add({ uid: 'new' });
  rows.add({ uid: 'new', no: 'again' });
  expect(ids.map((id) => rows.find('uid', id).length)).toEqual([0, 0, 1, 2, 1, 0]);
  // An id that was not announced is found as well.
  expect(rows.find('uid', 'u3')).toEqual([{ uid: 'u3', no: '3' }]);
  list.push({ uid: 'u1' });
  const again = heldRows(list);
  again.lookFor('uid', ids);
  // remove took the old u1 out of the list itself, so the pushed row is the only match.
  expect(again.find('uid', 'u1')).toEqual([{ uid: 'u1' }]);
});

test('documents are found by the ids that were noted, also those that came, changed or went meanwhile', () => {
  const list: Record<string, string>[] = Array.from({ length: 20_000 }, (_, at) => ({ uid: `u${at}`, no: `${at}` }));
  const [noId = {}, gone = {}] = [list[5], list[7]];
  // This row has no id while the ids are noted and gets one afterwards; it must then be found as
  // 'late'.
  delete noId.uid;
  const isFirst = (id: string) => new HeldRows(list).find('uid', id);
  const change = (id: string) => {
    list.unshift({ uid: `sold ${id}` });
    const rows = heldRows(list);
    rows.add({ uid: `came ${id}` });
    rows.putAside();
  };
  // learnIds works in steps, so the list can change between two of them. The first change falls
  // after one step, the second after the last.
  const steps = heldRows(list).learnIds();
  steps.next();
  change('while the ids are noted');
  expect([...steps].length).toBeGreaterThan(0);
  change('after that');
  Object.assign(noId, { uid: 'late' });
  heldRows(list).remove(gone);
  const rows = heldRows(list);
  // No steps are left although the list has changed since: the ids noted earlier are still in use.
  expect([...rows.learnIds()]).toEqual([]);
  const ids = ['u1', 'u5', 'u7', 'u19999', 'late'];
  for (const when of ['while the ids are noted', 'after that']) ids.push(`sold ${when}`, `came ${when}`);
  rows.lookFor('uid', ids);
  for (const id of ids) expect(rows.find('uid', id)).toEqual(isFirst(id));
  // A row numbered 5 is in the list, but it was there from the start, and findNew leaves it out.
  expect(rows.findNew('no', '5')).toEqual([]);
  // Somebody else has taken one away.
  list.splice(100, 1);
  // The splice moved the later rows up by one, so a remembered position now points at a neighbour.
  // The ids around the gap must still give what a new search gives.
  const again = heldRows(list);
  again.lookFor('uid', ['u98', 'u99', 'u100']);
  expect(['u98', 'u99', 'u100'].map((id) => again.find('uid', id).length)).toEqual(
    ['u98', 'u99', 'u100'].map((id) => isFirst(id).length),
  );
});

const tea = { uid: 'tea', c: 'T', n: 'Tea' };
const rice = { uid: 'rice', c: 'R', n: 'Rice' };

// The last column tells whether heldRows returns the same object again. A changed stock figure or
// rows put in front keep it; a changed code, a row at the end or a replaced first row calls for a
// new one.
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
    // Reused or not, the result has to match a new search, including the salt and ghee that share
    // the code R with the rice.
    for (const code of ['T', 'R', 'O']) expect(again.find('c', code)).toEqual(new HeldRows(list).find('c', code));
  },
);
