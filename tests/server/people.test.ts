/*
 * Checks how guesses at signing in are limited by account and address, which places count as
 * known, and what a password change does to a check under way. All tests share one in-memory store
 * and one fixed time, so each keeps to addresses of its own.
 */
import { expect, test } from 'vitest';
import { openSqlite } from '../../server/sqlite.ts';
import { createPeople } from '../../server/store/people.ts';

const plain = { seal: (text: string) => text, open: (text: string) => text };
const people = createPeople(openSqlite(':memory:'), plain, { log2: 4, parallel: 1 });
const now = new Date('2026-03-10T07:00:00Z');

test("a stranger's guesses shut the owner out nowhere but at the stranger's own address", () => {
  for (const guess of ['login', 'recovery'] as const) {
    const tryFrom = (address: string) => people.tries.begin(guess, 'owner@shop.example', { address }, now);
    // The loop has no end of its own: only the refusal stops it.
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
    // A new account each time, so what fills up here is the address and no single account.
    for (let at = 0; ; at += 1) tryAs(`guess${at}@shop.example`);
  }).toThrow('Too many attempts');
  expect(() => tryAs('never-here@shop.example')).toThrow('Too many attempts');
  // Ten more tries pass at the shut address because of the earlier right one; the eleventh is
  // refused.
  for (let wrong = 0; wrong < 10; wrong += 1) tryAs('sana@shop.example');
  expect(() => tryAs('sana@shop.example')).toThrow('Too many attempts');
});

test('a place is known by its address, or by the browser, also once whoever signed in there has left', () => {
  people.tries.keepAddress('203.0.113.20', now);
  people.tries.keepBrowser({ before: undefined, token: 'signed in' }, now, 'sana@shop.example');
  // The new token takes the place of the old one, which is no longer known afterwards.
  people.tries.keepBrowser({ before: 'signed in', token: 'left' }, now);
  const isKnown = (address: string, browser?: string) => people.tries.isKnownPlace({ address, browser }, now);
  expect([isKnown('203.0.113.20'), isKnown('203.0.113.21', 'left')]).toEqual([true, true]);
  expect([isKnown('203.0.113.21'), isKnown('203.0.113.21', 'signed in')]).toEqual([false, false]);
});

test('a password that is changed while it is being checked opens nothing', async () => {
  const [old, changed] = await Promise.all(['old', 'new'].map((one) => people.passwords.hash(one)));
  const { id } = people.add('owner@shop.example', String(old));
  // Not awaited, so that the password changes before this check is done.
  const proof = people.prove({ id }, 'old');
  people.changePassword(id, String(changed));
  expect(await people.prove({ id }, 'new')).toMatchObject({ id });
  expect(await proof).toBeUndefined();
});
