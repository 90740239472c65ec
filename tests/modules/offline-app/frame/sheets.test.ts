// @vitest-environment happy-dom
import { afterEach, expect, test, vi } from 'vitest';
import { installStorage } from '../../../../public/modules/offline-app/book/storage.ts';
import { installSheets } from '../../../../public/modules/offline-app/frame/sheets.ts';
import { openShell } from '../shell.ts';

afterEach(() => {
  vi.unstubAllGlobals();
  // vi.unstubAllGlobals takes back what vi.stubGlobal has set. This property is set another way
  // and has to be removed by hand.
  Reflect.deleteProperty(globalThis, 'DodevaVhellDismissal');
});

/**
 * Both sheets and the button start out open, so whatever is closed afterwards was closed by the
 * call.
 */
const SHEETS = `
  <button id="zarlenFab" class="open" aria-expanded="true"></button>
  <div id="createSheet" class="sheetwrap on"><div class="sheet">
    <span class="grab"></span><h4>Create new</h4><p id="createSub"></p><div id="qgrid"></div>
  </div></div>
  <div id="pinSheet" class="sheetwrap on"></div>`;

// The PIN sheet is what stands before a locked book. Closing it with the others would open the
// view behind it, so it stays while the lock holds.
test.each([
  [true, ['pinSheet']],
  [false, []],
])('closing all sheets while the book is locked (%s) leaves open: %j', (locked, left) => {
  const stopFormUndo = vi.fn();
  const shell = openShell(SHEETS, [installSheets, () => ({ bookLocked: () => locked, stopFormUndo })]);
  shell.closeSheets();
  expect(shell.$$('.sheetwrap.on').map(({ id }) => id)).toEqual(left);
  expect(shell.$('#zarlenFab')?.outerHTML).toContain('class="" aria-expanded="false"');
  expect(stopFormUndo).toHaveBeenCalledOnce();
});

test('the create chooser can be closed from its head and its foot', () => {
  const shell = openShell(SHEETS, [installSheets]);
  const parts = shell.$$('#createSheet .sheet > *').map(({ className, children }) => [className, children.length]);
  // The four bare elements become a head of three, a body of two and a foot of one. The two added
  // ones are the buttons Close and Cancel.
  expect(parts).toEqual([
    ['sheet-h', 3],
    ['sheet-b', 2],
    ['dismiss-footer', 1],
  ]);
  expect(shell.$$('#createSheet [data-close]').map(({ textContent }) => textContent)).toEqual(['Close', 'Cancel']);
});

test('the storage line names the stores, the space and what failed at the last save', async () => {
  // 1,572,864 bytes are 1.5 times 1024 squared, and the quota is 1024 cubed, hence 1.5 MB and 1
  // GB. The percentage is passed ready-made.
  const estimate = { supported: true, usage: 1_572_864, quota: 1_073_741_824, percent: 0.1 };
  vi.stubGlobal('ZarlenVault', { backends: () => ['indexeddb', 'localstorage'], estimate: async () => estimate });
  // The save as a whole is ok because one store took it. The store that failed must be named all
  // the same, or nobody would notice that a copy is missing.
  const failed = [{ name: 'localstorage' as const, ok: false as const, error: 'full' }];
  const report = { ok: true, wrote: ['indexeddb' as const], failed, saved_at: '', sealed: false };
  const shell = openShell('<p id="storeStat">Checking…</p>', [
    installStorage,
    () => ({ lastSaveReport: () => report }),
  ]);
  shell.storageUI();
  await shell.platform.settle();
  expect(shell.$('#storeStat')?.textContent).toBe(
    '2 stores: indexeddb, localstorage · 1.5 MB used of 1 GB (0.1%) · failing: localstorage',
  );
  // The form of a version 4 UUID: the third group starts with 4, the fourth with 8, 9, a or b.
  expect(shell.newUid()).toMatch(/^[0-9a-f]{8}-[0-9a-f]{4}-4[0-9a-f]{3}-[89ab][0-9a-f]{3}-[0-9a-f]{12}$/);
});
