/*
 * Checks that the texts of a choice list add the telephone where a name occurs more than once, and
 * the address too where the telephone is also the same. Noor shares a number with an Ali but needs
 * none, and an Ali without a number stays bare.
 */
import { expect, test } from 'vitest';
import { offered } from '../../public/components/choices.ts';

test('two people of one name are told apart by their telephones', () => {
  const people = [
    { id: '1', name: 'Ali', phone: '0300-1' },
    { id: '2', name: 'Noor', phone: '0300-1' },
    { id: '3', name: 'Ali', phone: '0321-2' },
    { id: '4', name: 'Ali', phone: null },
  ];
  expect(offered(people).map(([, text]) => text)).toEqual(['Ali · 0300-1', 'Noor', 'Ali · 0321-2', 'Ali']);
  const family = [
    { id: '1', name: 'Ali', phone: '0300-1', address: 'Mall Road' },
    { id: '2', name: 'Ali', phone: '0300-1', address: 'Saddar' },
  ];
  expect(offered(family).map(([, text]) => text)).toEqual(['Ali · 0300-1 · Mall Road', 'Ali · 0300-1 · Saddar']);
});
