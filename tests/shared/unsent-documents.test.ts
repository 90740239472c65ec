/*
 * Checks that the quick list of unsent documents agrees with a plain filter over the whole book,
 * whatever happened to the book since the last look.
 */
import { expect, test } from 'vitest';
import type { SyncMarks } from '../../public/shared/shell-records.ts';
import { lookAhead, takeOverLook, unsentDocuments } from '../../public/shared/unsent-documents.ts';

/**
 * Of 20,000 documents only those at 3, 5,003, 10,003 and 15,003 wait, so the changes below at
 * 5,003 hit one of them.
 */
const book = (): SyncMarks[] =>
  Array.from({ length: 20_000 }, (_, at) => ({ uid: `u${at}`, ...(at % 5_000 !== 3 && { sy: 'sent' }) }));
const idsOf = (list: readonly SyncMarks[]) => unsentDocuments(list).map(({ uid }) => uid);
const allOf = (list: readonly SyncMarks[]) => list.filter(({ sy }) => !sy).map(({ uid }) => uid);

test.each<[string, (list: SyncMarks[]) => unknown]>([
  ['nothing happened', () => {}],
  [
    'documents came at both ends',
    (list) => list.unshift({ uid: 'a' }, { uid: 'b', sy: 'sent' }) && list.push({ uid: 'c' }),
  ],
  ['one was sent', (list) => Object.assign(list[5_003] ?? {}, { sy: 'sent' })],
  ['one that waited was taken back', (list) => list.splice(5_003, 1)],
  ['the first one was taken back', (list) => list.splice(0, 1, { uid: 'a' })],
  ['the last ones were taken back', (list) => list.splice(-2, 2, { uid: 'a' })],
  ['the book was emptied', (list) => list.splice(0)],
])('what waits is known without looking at all again, after %s', (_, change) => {
  const list = book();
  const ahead = book();
  expect(idsOf(list)).toEqual(allOf(list));
  // The first look can be made in steps. One is taken here, and the rest only after the change, so
  // the look has to cope with a list that moves under it.
  const steps = lookAhead(ahead);
  steps.next();
  // While the first look is under way, too.
  change(ahead);
  for (const _step of steps);
  for (const own of [list, ahead]) {
    change(own);
    expect(idsOf(own)).toEqual(allOf(own));
    const copy = [{ uid: 'new' }, ...own];
    // The copy has one more document in front, so places remembered for the old list are off by
    // one in it.
    takeOverLook(copy, own);
    expect(idsOf(copy)).toEqual(allOf(copy));
  }
});
