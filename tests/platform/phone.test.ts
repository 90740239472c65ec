/*
 * Exercises the fake phone that other tests can build on: its files, its keys and the faults it
 * can be told to have. What is stored lives on a named disk, so a second phone on the same name
 * acts as the first one restarted.
 */
import 'fake-indexeddb/auto';
import { expect, test } from 'vitest';
import { isMissing } from '../../public/platform/phone-bridge.ts';
import { fakePhone, type PhoneFault } from '../fakes/phone.ts';
import { indexedDisk } from '../fakes/phone-disk.ts';

/**
 * Turns a rejection into a value to inspect. Success gives null and an absent bridge part gives
 * undefined, so neither can pass for an Error.
 */
const failureOf = (work: Promise<unknown> | undefined) =>
  work?.then(
    () => null,
    (error: unknown) => error,
  );

test('files and keys outlive a restart, a crash before the rename included', async () => {
  const { bridge, controls } = fakePhone({ disk: indexedDisk('shop') });
  await bridge.secureStorage?.set('key', 'abc');
  await bridge.files?.write('DATA', 'vault/book', 'old');
  await bridge.files?.write('DATA', 'vault/book.new', 'new');
  await controls.fail('crash before rename');
  // Not awaited, since the crash cuts this call short and the test needs nothing from it.
  void bridge.files?.rename('DATA', 'vault/book.new', 'vault/book');

  const restarted = fakePhone({ disk: indexedDisk('shop') });
  await restarted.controls.heal();
  const { files, secureStorage } = restarted.bridge;
  expect([await secureStorage?.get('key'), await files?.read('DATA', 'vault/book')]).toEqual(['abc', 'old']);
  // Both names are still there and the old book is whole, so the rename can simply be done again.
  expect(await files?.list('DATA', 'vault')).toEqual(['book', 'book.new']);
  await files?.rename('DATA', 'vault/book.new', 'vault/book');
  expect([await files?.read('DATA', 'vault/book'), await files?.list('DATA', '')]).toEqual(['new', ['vault']]);
});

// Only what is truly not there counts as missing. An unreadable file or a busy keystore may still
// hold data, so taking it for absent could lead a caller to start afresh over it.
test.each<[PhoneFault | null, 'file' | 'key', boolean]>([
  [null, 'file', true],
  [null, 'key', true],
  ['file missing', 'file', true],
  ['file unreadable', 'file', false],
  ['keystore busy', 'key', false],
])('%s: a %s that cannot be had is missing: %s', async (fault, what, missing) => {
  const { bridge, controls } = fakePhone();
  if (fault) await controls.fail(fault);
  const failure = await failureOf(
    what === 'key' ? bridge.secureStorage?.get('none') : bridge.files?.read('DATA', 'none'),
  );
  expect(failure).toBeInstanceOf(Error);
  expect(isMissing(failure)).toBe(missing);
});

test('a full phone keeps half of a file', async () => {
  const { bridge, controls } = fakePhone();
  await controls.fail('storage full');
  // The write fails and yet leaves 'ab' of 'abcd' behind, so a failed write does not mean an
  // untouched file.
  expect(await failureOf(bridge.files?.write('DATA', 'book', 'abcd'))).toBeInstanceOf(Error);
  expect(await bridge.files?.read('DATA', 'book')).toBe('ab');
});
