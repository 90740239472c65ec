// @vitest-environment happy-dom
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { installTillLocation } from '../../../../public/modules/offline-app/counter/till-location.ts';
import { openShell } from '../shell.ts';

// Checks how a device remembers which stock location its till sells from. openTill draws the
// settings card for a role, choose picks from its list as a person would, and the choice then
// shows in the toast, in local storage under the tenant's id, and through the global ZarlenTill.
// That global isn't set with vi.stubGlobal, so unstubAllGlobals wouldn't take it away; it is
// deleted before each test instead.
beforeEach(() => void Reflect.deleteProperty(globalThis, 'ZarlenTill'));
afterEach(() => void vi.unstubAllGlobals());

function openTill(role = 'owner') {
  vi.stubGlobal('ZarlenTenantSession', { context: () => ({ tenantId: 'shop 1', role }) });
  const refreshCounterStock = vi.fn();
  const shell = openShell('<section id="p-settings"><div class="phead"></div></section>', [
    installTillLocation,
    () => ({ refreshCounterStock }),
  ]);
  shell.D.warehouses = [
    { c: 'shop', n: 'Shop', def: 1 },
    { c: 'godown', n: 'Godown' },
  ];
  shell.tillUI();
  const list = () => shell.$<HTMLSelectElement>('.phead + section select');
  const choose = (id: string) => {
    const field = list();
    if (!field) throw new Error('No card');
    field.value = id;
    field.dispatchEvent(new Event('change'));
  };
  return { shell, list, choose, refreshCounterStock, said: () => shell.$('#toast')?.textContent };
}

test('a till sells from the location that was chosen for it, as long as there is one', () => {
  const { shell, choose, refreshCounterStock, said, list } = openTill();
  const { local } = shell.platform.storage;
  expect([...(list()?.options ?? [])].map(({ text }) => text)).toEqual(['Shop (main)', 'Godown']);
  choose('godown');
  expect([said(), local.read('dodevav.tillLocation:shop 1')]).toEqual(['Till location saved', 'godown']);
  expect([globalThis.ZarlenTill?.location(), refreshCounterStock.mock.calls.length]).toEqual(['godown', 1]);

  // Three ways for the saved 'godown' to stop counting: it is archived, it has become the main
  // location, or its code is gone from the list.
  for (const changed of [{ arch: 1 }, { def: 1 }, { c: 'other' }] as const) {
    shell.D.warehouses = [{ c: 'godown', n: 'Godown', ...changed }];
    expect(shell.tillLocation()).toBeNull();
  }
  shell.tillUI();
  // One location is left after the loop, so there is nothing to choose and the card goes.
  expect(list()).toBeNull();
});

test('a choice that the device can’t keep isn’t called saved', () => {
  const { shell, choose, said, list } = openTill();
  shell.platform.storage.local.refuses = 'writes';
  choose('godown');
  expect(said()).toContain('could not be saved');
  // choose has already put 'godown' into the field, so the empty value shows that the failed
  // choice was taken back on screen too.
  expect(list()?.value).toBe('');
});

test('only those who run the business choose', () => {
  const { shell, list } = openTill('accountant');
  expect(list()?.disabled).toBe(true);
  expect(shell.$('#tillLocationCard')?.textContent).toContain('Only an owner or manager can change it.');
});
