import { expect, test } from 'vitest';
import { openSqlite } from '../../server/sqlite.ts';
import { type Asker, openPasswordLine } from '../../server/store/password-line.ts';
import { createPeople } from '../../server/store/people.ts';

const plain = { seal: (text: string) => text, open: (text: string) => text };
const people = createPeople(openSqlite(':memory:'), plain, { log2: 4, parallel: 1 });
const now = new Date('2026-03-10T07:00:00Z');
const owner: Asker = { address: '203.0.113.1', account: 'owner@shop.example', isKnown: true, isGone: () => false };

test("a stranger's guesses shut the owner out nowhere but at the stranger's own address", () => {
  for (const guess of ['login', 'recovery'] as const) {
    const tryFrom = (address: string) => people.tries.begin(guess, 'owner@shop.example', { address }, now);
    expect(() => {
      for (;;) tryFrom('203.0.113.7');
    }).toThrow('Too many attempts. Wait 15 minutes and try again.');
    expect(() => tryFrom('198.51.100.1')).not.toThrow();
  }
});

test('whoever signed in from an address before still can when others have guessed too much there', () => {
  const address = '203.0.113.9';
  const tryAs = (account: string) => people.tries.begin('login', account, { address }, now);
  tryAs('sana@shop.example').right();
  expect(() => {
    for (let at = 0; ; at += 1) tryAs(`guess${at}@shop.example`);
  }).toThrow('Too many attempts');
  expect(() => tryAs('never-here@shop.example')).toThrow('Too many attempts');
  for (let wrong = 0; wrong < 10; wrong += 1) tryAs('sana@shop.example');
  expect(() => tryAs('sana@shop.example')).toThrow('Too many attempts');
});

test('a guess that nobody had time to judge counts neither for the account nor for its address', () => {
  for (let at = 0; at < 100; at += 1) {
    people.tries.begin('login', 'till@shop.example', { address: '203.0.113.12' }, now).unjudged();
  }
  expect(people.tries.locked('login', 'till@shop.example', { address: '203.0.113.12' }, now)).toBeUndefined();
});

test('a password that is changed while it is being checked opens nothing', async () => {
  const [old, changed] = await Promise.all(['old', 'new'].map((one) => people.passwords.hash(one, owner)));
  const { id } = people.add('owner@shop.example', String(old));
  const proof = people.prove({ id }, 'old', owner);
  people.changePassword(id, String(changed));
  expect(await people.prove({ id }, 'new', owner)).toMatchObject({ id });
  expect(await proof).toBeUndefined();
});

test.each([
  ['one network', (at: number) => ({ address: `2001:db8:1:${at}::1`, account: `${at}` })],
  ['one address', (at: number) => ({ address: '198.51.100.9', account: `${at}` })],
  ['everywhere, at one account', (at: number) => ({ address: `${at + 1}.0.0.1`, account: 'sana@shop.example' })],
  ['everywhere', (at: number) => ({ address: `${at + 1}.0.0.1`, account: `${at}` })],
])(
  'while hundreds guess from %s, whoever signs in is next, and who gave up takes no turn',
  async (_where, stranger) => {
    const inLine = openPasswordLine(1, 50);
    const done: string[] = [];
    const ask = (asker: Partial<Asker>, name: string) =>
      inLine({ ...owner, isKnown: false, ...asker }, async () => {
        await new Promise(setImmediate);
        done.push(name);
      }).catch(() => done.push('refused'));
    const guesses = Array.from({ length: 200 }, (_, at) => ask(stranger(at), 'guess'));
    await ask({ isKnown: true }, 'owner');
    await ask({ address: '192.0.2.1', account: 'new@shop.example' }, 'new');
    const gone = ask({ isKnown: true, isGone: () => true }, 'gone');
    await Promise.all([...guesses, gone]);
    const served = done.filter((name) => name !== 'refused');
    expect(served.indexOf('owner')).toBeLessThan(3);
    expect(served.indexOf('new')).toBeLessThan(5);
    expect(served).not.toContain('gone');
    expect(served.length).toBeLessThan(60);
  },
);

test('all tills of a shop sign in at a new address while hundreds guess from everywhere', async () => {
  const inLine = openPasswordLine(1, 300);
  const done: string[] = [];
  const ask = (address: string, account: string, isRight: boolean) =>
    inLine(
      { ...owner, isKnown: false, address, account },
      async () => {
        await new Promise(setImmediate);
        done.push(isRight ? 'till' : 'guess');
        return isRight;
      },
      (right) => right,
    );
  const guesses = Array.from({ length: 200 }, (_, at) => ask(`${at + 1}.0.0.1`, `${at}`, false));
  await Promise.all(Array.from({ length: 20 }, (_, at) => ask('192.0.2.1', `till ${at}`, true)));
  expect(done.length).toBeLessThan(60);
  await Promise.all(guesses);
});
