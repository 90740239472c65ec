import { expect, test } from 'vitest';
import { type Errand, openLines } from '../../../server/door/lines.ts';

function open() {
  let moment = 0;
  const lines = openLines<Errand>(() => moment);
  const ask = (person: string, business: string, what: string, isWrite = false) =>
    lines.add({ person, business, what, isWrite, since: moment });
  const begun = () => {
    const all: Errand[] = [];
    for (let one = lines.next(() => true); one; one = lines.next(() => true)) all.push(one);
    return all;
  };
  return { lines, ask, begun, pass: (ms: number) => (moment += ms) };
}
const names = (errands: readonly Errand[]) => errands.map(({ what }) => what);

test('of one shop and one person only so much is in hand at once, and what takes long lets the others of the shop pass', () => {
  const { lines, ask, begun } = open();
  for (const what of ['sale', 'next sale']) ask('Ali', 'shop', what, true);
  for (const what of ['list', 'report', 'page']) ask('Ali', 'shop', what);
  ask('Ali', 'his other shop', 'more');
  ask('Sana', 'shop', 'her list');
  ask('Sana', 'shop', 'her sale', true);
  const first = begun();
  expect(names(first)).toEqual(['sale', 'list', 'report']);
  for (const errand of first) lines.letPass(errand);
  const second = begun();
  expect(names(second)).toEqual(['next sale', 'her list']);
  for (const errand of second) lines.letPass(errand);
  expect(names(begun())).toEqual(['her sale']);
  lines.end(first[1] as Errand);
  expect(names(begun())).toEqual(['page']);
});

test('whoever has used little goes before somebody for whom the server has worked much, and nobody waits for ever', () => {
  const { lines, ask, begun, pass } = open();
  const [busy] = [ask('Ali', 'one', 'report')].flatMap(begun);
  lines.count(busy as Errand, 3000);
  lines.end(busy as Errand);
  const order = (waited: number) => {
    ask('Ali', 'one', 'next report');
    pass(waited);
    ask('Sana', 'other', 'sale', true);
    const all = begun();
    for (const errand of all) lines.end(errand);
    return names(all);
  };
  expect(order(1000)).toEqual(['sale', 'next report']);
  expect(order(4000)).toEqual(['next report', 'sale']);
});

test('however many strangers sign in at once, a sale waits for none but those who are in hand', () => {
  const { lines, ask, pass } = open();
  const next = () => lines.next(() => true) as Errand;
  for (let network = 0; network < 200; network += 1) ask(`${network}`, `${network}`, 'sign in', true);
  const [first, second] = [next(), next()];
  pass(300);
  ask('Ali', 'shop', 'sale', true);
  pass(300);
  lines.end(first);
  expect(next().what).toBe('sale');
  pass(300);
  ask('Sana', 'shop', 'list');
  // They come in between all the same, as one of many would.
  expect(next().what).toBe('sign in');
  pass(300);
  lines.end(second);
  expect(next().what).toBe('list');
});

test('whoever has a thousand waiting is refused the next, and others are not', () => {
  const { ask } = open();
  const taken = Array.from({ length: 1001 }, (_, at) => ask('robot', 'robot', `sign-in ${at}`, true));
  expect(taken.indexOf(false)).toBe(1000);
  expect(ask('Sana', 'shop', 'sale', true)).toBe(true);
});
