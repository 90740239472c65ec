/*
 * Works the lines by hand, without processes or a clock: time is only the number of milliseconds
 * that a test hands to `end`. `open` gives the tools for this. `begun` takes errands until no more
 * may start and ends none, which shows how much may be in hand at once. `serve` ends each errand
 * before it takes the next, which shows the order over time.
 */
import { expect, test } from 'vitest';
import { type Errand, openLines, STRANGERS } from '../../../server/door/lines.ts';

interface Named extends Errand {
  readonly what: string;
}

function open() {
  const lines = openLines<Named>(({ what }) => what === 'backup');
  const ask = (person: string, business: string, what: string, isWrite = false) =>
    lines.add({ person, business, what, isWrite });
  // The cast hides that there may be nothing to give. `begun` stops at that, while `serve` would
  // throw, so a test must ask for enough before it serves.
  const next = () => lines.next(() => true) as Named;
  const begun = () => {
    const all: Named[] = [];
    for (let one = next(); one; one = next()) all.push(one);
    return all;
  };
  /** Has so many done one after the other, and gives what they were. */
  const serve = (times: number, msOf: (errand: Named) => number) =>
    Array.from({ length: times }, () => {
      const one = next();
      lines.end(one, msOf(one));
      return one.what;
    });
  return { lines, ask, next, begun, serve };
}
const names = (errands: readonly Named[]) => errands.map(({ what }) => what);

test('of one shop only so much is in hand at once, each of its people in their turn, and one that takes long lets the others pass', () => {
  const { lines, ask, begun } = open();
  for (const what of ['sale', 'next sale']) ask('Ali', 'shop', what, true);
  for (const what of ['list', 'report', 'page']) ask('Ali', 'shop', what);
  ask('Sana', 'shop', 'her list');
  ask('Sana', 'shop', 'her sale', true);
  const first = begun();
  expect(names(first)).toEqual(['sale', 'list', 'her list']);
  for (const errand of first) lines.letPass(errand);
  expect(names(begun())).toEqual(['her sale']);
  // `first[1]` is 'list'. Its end lets 'report' begin, while 'sale' has not ended and 'next sale'
  // still isn't given out.
  lines.end(first[1] as Named, 10);
  expect(names(begun())).toEqual(['report']);
});

test('whoever comes waits for one round at most, also after a long report of their own shop', () => {
  const { ask, serve } = open();
  for (let shop = 0; shop < 24; shop += 1) for (let at = 0; at < 200; at += 1) ask(`${shop}`, `flood ${shop}`, 'list');
  const msOf = ({ what }: Named) => (what === 'report' ? 5000 : 10);
  serve(100, msOf);
  ask('Sana', 'shop', 'sale', true);
  // One round is one turn for each of the 24 flooding shops and one for the newcomer, which makes
  // 25.
  expect(serve(25, msOf)).toContain('sale');
  ask('Sana', 'shop', 'report');
  expect(serve(50, msOf)).toContain('report');
  // The report counts for as much as ten lists.
  ask('Sana', 'shop', 'next sale', true);
  // At its full 5000 ms the report would weigh as much as 500 lists of 10 ms, and the sale would
  // wait for some 12,000 turns instead of 264.
  expect(serve(11 * 24, msOf)).toContain('next sale');
});

test('a shop is served by the time that its errands take, not by their number', () => {
  const { ask, serve } = open();
  for (let at = 0; at < 100; at += 1) {
    ask('Ali', 'one', 'report');
    ask('Sana', 'other', 'list');
  }
  const served = serve(66, ({ what }) => (what === 'report' ? 50 : 10));
  // Equal time for both shops: 11 reports of 50 ms and 55 lists of 10 ms are 550 ms each, and 66
  // turns together.
  expect(served.filter((what) => what === 'report')).toHaveLength(11);
});

test('what is short does not stand behind what may take long', () => {
  const { lines, ask } = open();
  for (const what of ['backup', 'list']) ask('Ali', 'shop', what);
  // The backup was asked for first, but the condition given to `next` refuses it, and the list
  // behind it is found.
  expect(lines.next(({ what }) => what !== 'backup')).toMatchObject({ what: 'list' });
});

test('however many strangers sign in at once, a sale waits for none but those who are in hand, and they come in between', () => {
  const { lines, ask, next, serve } = open();
  for (let network = 0; network < 200; network += 1) ask(`${network}`, STRANGERS, 'sign in', true);
  // Both are taken before either is ended, so two strangers are in hand at the same time.
  for (const errand of [next(), next()]) lines.end(errand, 300);
  for (let at = 0; at < 100; at += 1) ask('Ali', 'shop', 'sale', true);
  const served = serve(100, ({ what }) => (what === 'sale' ? 10 : 300));
  expect(served[0]).toBe('sale');
  expect(served.filter((what) => what === 'sign in').length).toBeGreaterThan(5);
});

test('whoever signs in while robots at hundreds of addresses wait goes before them, each time', () => {
  const { ask, serve } = open();
  for (let network = 0; network < 200; network += 1)
    for (const _ of [1, 2]) ask(`${network}`, STRANGERS, 'guess', true);
  serve(50, () => 300);
  for (const what of ['wrong password', 'right password']) {
    ask('new here', STRANGERS, what, true);
    // Served one at a time, so the newcomer has to be the very next, although hundreds of guesses
    // have waited longer.
    expect(serve(1, () => 300)).toEqual([what]);
  }
  // Nor does the sign-in form, which comes once the page knows that nobody is signed in.
  ask('new here', STRANGERS, 'is this browser signed in?');
  // A hundred fresh addresses arrive after the newcomer's third request, which still has to come
  // within two turns.
  for (let network = 200; network < 300; network += 1) ask(`${network}`, STRANGERS, 'guess', true);
  expect(serve(2, () => 300)).toContain('is this browser signed in?');
});

test('what nobody waits for any more is dropped, wherever it stands', () => {
  const { lines, ask, begun } = open();
  for (const what of ['list', 'cut off', 'report']) ask('Ali', 'shop', what);
  ask('robot', STRANGERS, 'cut off');
  // One match stands between two others of a shop, the other is all that its stranger asked for.
  lines.drop(({ what }) => what === 'cut off');
  expect(names(begun())).toEqual(['list', 'report']);
});

test('whoever has a thousand waiting is refused the next, and others are not', () => {
  const { ask } = open();
  const taken = Array.from({ length: 1001 }, (_, at) => ask('robot', STRANGERS, `sign-in ${at}`, true));
  // `add` tells by its result whether it took the errand. The first refusal is at index 1000, so
  // exactly a thousand were taken.
  expect(taken.indexOf(false)).toBe(1000);
  expect(ask('Sana', 'shop', 'sale', true)).toBe(true);
});
