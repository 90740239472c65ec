/*
 * Loads the diagnostics page into a simulated browser window, puts a fake phone beside it, presses
 * the button and reads the lines the page writes. The phone has to be in place before the page's
 * script is imported. A test can then set a fault, press, heal the phone and press again on the
 * same page. Results pile up from press to press, so a second press is judged by what it adds.
 */
import { readFileSync } from 'node:fs';
import { Window } from 'happy-dom';
import { beforeEach, expect, test, vi } from 'vitest';
import { fakePhone, type PhoneFault } from './fakes/phone.ts';
import { memoryDisk } from './fakes/phone-disk.ts';
import { fakeNativeSqlite } from './fakes/phone-sqlite.ts';

/**
 * The script tag goes because each test imports the script itself, once its globals are set. The
 * pattern finds a tag that stands on one line.
 */
const PAGE = readFileSync('public/diagnostics.html', 'utf8').replace(/<script.*<\/script>/, '');

let window: Window;

beforeEach(() => {
  // Without this a second import would return the module already loaded, and its code wouldn't run
  // against the new window.
  vi.resetModules();
  window = new Window();
  window.document.write(PAGE);
  const { document, HTMLTextAreaElement } = window;
  vi.stubGlobal('document', document);
  vi.stubGlobal('HTMLTextAreaElement', HTMLTextAreaElement);
  vi.spyOn(console, 'log').mockReturnValue();
  // Vitest runs a function returned here after the test, so no phone or clock is left over for the
  // next one.
  return () => vi.unstubAllGlobals();
});

/** A press on the button, and what the page then shows. */
async function press() {
  const { document } = window;
  const button = document.querySelector('button');
  button?.click();
  // The button must be disabled at once, within the click. That it is enabled again is the sign
  // that the run has ended.
  expect(button?.disabled).toBe(true);
  await vi.waitUntil(() => !button?.disabled);
  const lines = [...document.querySelectorAll('#results > *')].map(({ textContent }) => textContent);
  // `FAIL  4.7 This device…` gives `4.7`. Other lines give an empty list, which `flatMap` drops.
  const failed = lines.flatMap((line) => /^FAIL {2}(\S+)/.exec(line)?.[1] ?? []);
  // What a script puts into a textarea's value doesn't show in `innerHTML`, so it is added for the
  // search for the key.
  return { lines, failed, text: document.body.innerHTML + document.querySelector('textarea')?.value };
}

async function openPage() {
  const disk = memoryDisk();
  const { bridge, controls } = fakePhone({ disk });
  vi.stubGlobal('ZarlenPhone', { ...bridge, nativeSqlite: fakeNativeSqlite(controls) });
  await import('../public/device-selftest.ts');
  // Reads the key straight from the disk, past the bridge, so a busy keystore doesn't hinder the
  // test.
  return { controls, key: () => disk.get('keystore/dodevav.db.key.v1') };
}

test('a sound phone passes, and passes again', async () => {
  const { key } = await openPage();
  const first = await press();
  expect(first.failed).toEqual([]);
  expect(first.lines).toContain('PASS  2.1 Android Keystore-backed key storage works — key provisioned');
  expect(first.lines).toContain('PASS  3.4 Debit equals credit exactly — debit=2950000 credit=2950000');
  const made = await key();
  // 43 characters are what 32 bytes make in unpadded base64url.
  expect(made).toMatch(/^[\w-]{43}$/);

  const second = await press();
  expect(second.failed).toEqual([]);
  expect(second.lines).toHaveLength(first.lines.length * 2);
  expect(second.lines).toContain('PASS  2.1 Android Keystore-backed key storage works — existing key retrieved');
  expect(await key()).toBe(made);
  expect(second.text).not.toContain(made);
});

// Each fault with the numbers of the checks it makes fail, in the order of the page. A number that
// stands three times is a check that fails three times in one press. The missing memory card fails
// none.
test.each<[PhoneFault, ...string[]]>([
  ['keystore busy', '2.1'],
  ['secret refused', '2.2', '2.3'],
  ['database locked', '2.3'],
  ['database open to all', '2.4'],
  ['database elsewhere', '2.5'],
  ['database full', '3.2'],
  ['rules ignored', '3.5'],
  ['connection lost', '3.5'],
  ['storage full', '4.2', '4.2', '4.2'],
  ['file unreadable', '4.2', '4.3', '4.2', '4.3', '4.2', '4.3'],
  ['volume missing'],
  ['no share sheet', '4.7'],
])('%s: what fails is never passed, and no key is shown', async (fault, ...expected) => {
  const { controls, key } = await openPage();
  await controls.fail(fault);
  const { failed, text } = await press();
  expect(failed).toEqual(expected);
  const made = await key();
  // With a busy keystore no key can be stored, so there may be none to look for.
  if (fault !== 'keystore busy') expect(made).toBeTypeOf('string');
  expect(text).not.toContain(made ?? 'no key');

  await controls.heal();
  const before = failed.length;
  // Leaves out the failures of the first press, which still stand on the page.
  expect((await press()).failed.slice(before)).toEqual([]);
});

test('a service that never answers fails its own line, and the others are still tested', async () => {
  // The real timer is kept first, since the stub calls it under the name it replaces.
  const { setTimeout: wait } = globalThis;
  // A hundred times faster: a limit of 5,000 ms is over after 50.
  vi.stubGlobal('setTimeout', (work: () => void, ms: number) => wait(work, ms / 100));
  const { bridge, controls } = fakePhone();
  const share = { ...bridge.share, canShare: () => new Promise<boolean>(() => {}) };
  const files = { ...bridge.files, uri: () => new Promise<string>(() => {}) };
  vi.stubGlobal('ZarlenPhone', { ...bridge, nativeSqlite: fakeNativeSqlite(controls), share, files });
  await import('../public/device-selftest.ts');
  const { failed, lines } = await press();
  expect(failed).toEqual(['4.3', '4.3', '4.3', '4.7']);
  expect(lines).toContain('FAIL  4.7 This device can present a share sheet — no answer');
});

test('a browser has no phone to test', async () => {
  await import('../public/device-selftest.ts');
  const { failed, text } = await press();
  // No phone was set here.
  expect(failed).toEqual(['1.1', '1.2', '1.3']);
  expect(text).toContain('0 passed, 3 failed');
});
