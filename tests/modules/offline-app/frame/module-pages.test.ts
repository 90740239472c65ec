// @vitest-environment happy-dom
import { afterEach, expect, test, vi } from 'vitest';
import { closePages, openPages } from '../pages.ts';

afterEach(closePages);

/**
 * Three cases: core is on; inventory is off and can't be enabled here, with a reason; payroll is
 * off without such a ban, so its page may still be opened to switch it on.
 */
const MODULES = [
  { id: 'core', name: 'Core', enabled: true },
  { id: 'inventory', name: 'Stock keeping', enabled: false, can_enable: false, enable_reason: 'Ask support.' },
  { id: 'payroll', name: 'Payroll', enabled: false },
];

test('every screen has its page once, and its menu entry below the shell’s own of its group', () => {
  const { shell } = openPages();
  shell.installModulePages();
  // Entries carry data-go and group titles data-grp. Read together in document order, they show
  // which entries stand under which title.
  const entries = shell.$$('#side .grp-t, #side .nav').map((entry) => entry.dataset.go ?? entry.dataset.grp);
  const inventory = entries.indexOf('Inventory');
  // The six places after the title Inventory, so both the order and the absence of anything in
  // between are checked.
  expect(entries.slice(inventory + 1, inventory + 7)).toEqual([
    ...['stock', 'grn', 'gdn', 'wip', 'rentalassets', 'lowstock'],
  ]);
  // A page or group that was added twice would make the set smaller than the list.
  expect(new Set(entries).size).toBe(entries.length);
  expect(shell.$$('.mod-host')).toHaveLength(59);
  expect(shell.$('#side [data-go="selectedrecord"]')).toBeNull();
});

test('what the business has switched off leaves the menu, and whoever asks for it hears why', async () => {
  const { shell, platform, shown, said } = openPages({ get: async () => MODULES });
  shell.go('stock');
  await shell.refreshMerchantModules();
  // Gives the display style and the text of the tag. An entry without a tag gives undefined, which
  // differs from a tag that is empty.
  const entry = (page: string) => {
    const found = shell.$(`#side [data-go="${page}"]`);
    return [found?.style.display, found?.querySelector('.mod-tag')?.textContent];
  };
  // Three outcomes: lowstock needs the module that is off and is taken out, returns stays with a
  // tag, and salesnew stays without one.
  expect([entry('lowstock'), entry('returns'), entry('salesnew')]).toEqual([
    ['none', 'turned off'],
    ['', 'read offline'],
    ['', undefined],
  ]);
  const isHidden = (page: string) => shell.$(`#p-${page}`)?.getAttribute('aria-hidden');
  // The person stood on stock when its module turned out to be off, so they are taken to the
  // dashboard. The payroll page isn't hidden, since that module can be switched on there.
  expect([shown(), isHidden('lowstock'), isHidden('payroll')]).toEqual(['dashboard', 'true', null]);

  // The server is asked first.
  for (const page of ['lowstock', 'stock']) {
    shell.go(page);
    await platform.settle();
  }
  expect(said()).toBe('Stock & Items · Stock keeping: this module is off for this business. Ask support.');
  // Two refused pages in a row leave one notice, because the second takes the place of the first.
  // Its button removes it.
  expect(shell.$$('[data-module-gate]')).toHaveLength(1);
  shell.$('[data-module-gate] button')?.click();
  expect(shell.$$('[data-module-gate]')).toHaveLength(0);

  // It is switched on there.
  shell.go('payroll');
  expect(shown()).toBe('payroll');
  // The details are kept under a key that ends in the business, here t1, so that the reason can
  // still be given after a reload.
  expect(platform.storage.local.read('zarlen-module-info|t1')).toContain('Ask support.');
});

test('whoever comes for a module that is off sees it as soon as it is drawn, and nothing moves later', async () => {
  const { shell, platform } = openPages({ get: async () => MODULES });
  await shell.refreshMerchantModules();
  shell.go('stock');
  await platform.settle();
  const row = document.createElement('div');
  row.dataset.capability = 'inventory';
  const scroll = vi.spyOn(row, 'scrollIntoView');
  // The row for the module is added after the page was opened, as happens when a list is drawn
  // late. Five seconds pass without a scroll: no timer may pull the page away under the person.
  shell.$('.page.on')?.append(row);
  await platform.advance(5000);
  expect(scroll).not.toHaveBeenCalled();
  // Drawn again, it stays where the person has it by now.
  for (const _ of [1, 2]) shell.leadToModule();
  // The first call scrolls to the row and uses up the request; the second finds nothing left to
  // do.
  expect(scroll).toHaveBeenCalledOnce();
});

test('a module that was switched on on another device is there when somebody comes back to this one', async () => {
  // get reads this variable when it is called, so assigning a new list changes what the server
  // says from then on, and the shell doesn't notice until it asks.
  let modules = MODULES;
  const { shell, platform } = openPages({ get: async () => modules });
  const { local } = platform.storage;
  local.write('zarlen_cached_auth', JSON.stringify({ businessId: 't1', modules: ['pos'] }));
  await shell.refreshMerchantModules();
  // The next start without a connection goes by them, too.
  expect(local.readJson('zarlen_cached_auth')).toEqual({ businessId: 't1', modules: ['core'] });
  modules = MODULES.map((module) => ({ ...module, enabled: true }));
  const isOn = () => shell.moduleIsEnabled('inventory');
  // This return comes right after a reading and doesn't lead to a new one. Thirty seconds later
  // the old state still holds, as time alone asks nothing; the next focus does.
  platform.page.window.dispatchEvent(new Event('focus'));
  await platform.advance(30_000);
  expect(isOn()).toBe(false);
  platform.page.window.dispatchEvent(new Event('focus'));
  await vi.waitFor(() => expect(isOn()).toBe(true));
});

test('whoever opens a page whose module was switched on on another device gets it', async () => {
  let modules = MODULES;
  const { shell, platform, shown } = openPages({ get: async () => modules });
  await shell.refreshMerchantModules();
  modules = MODULES.map((module) => ({ ...module, enabled: true }));
  // Whoever leaves something half-entered is asked about it once.
  const guardRoute = vi.fn(() => false);
  vi.stubGlobal('ZarlenDismissal', { guardRoute });
  shell.go('stock');
  await platform.settle();
  expect([shown(), guardRoute.mock.calls.length]).toEqual(['stock', 1]);
});

test('a module that went while somebody worked without a connection takes what needs it along at once', () => {
  const { shell } = openPages();
  // Neither signed in nor online with the server: the session goes by what the device knows, and
  // the menu must still follow a changed list.
  Object.assign(shell.S, { authed: false, offlineSession: true });
  const isHidden = () => shell.$('#grpInv')?.classList.contains('hide');
  shell.applyModuleVisibility(['core', 'inventory']);
  expect(isHidden()).toBe(false);
  shell.applyModuleVisibility(['core']);
  expect(isHidden()).toBe(true);
});

test('whoever has a customer before them finishes the bill when the till is turned off elsewhere', async () => {
  const { shell, shown, said } = openPages({ get: async () => MODULES });
  shell.go('pos');
  // One line in the cart is enough to keep the till open although pos isn't in the list. With the
  // cart empty, the same refresh closes the page and gives the reason.
  shell.COUNTER_STATE.cart = [{ c: 'TEA', q: '1' }];
  await shell.refreshMerchantModules();
  expect([shown(), shell.$('#p-pos')?.getAttribute('aria-hidden')]).toEqual(['pos', 'false']);
  shell.COUNTER_STATE.cart = [];
  await shell.refreshMerchantModules();
  expect(shown()).not.toBe('pos');
  expect(said()).toContain('this module is off for this business');
});

test('the reason is known after a reload, before the server has answered', () => {
  const { shell, platform } = openPages();
  // Nothing is stored for this module, so its name is made from the id, advanced-accounting, and a
  // general hint takes the place of the reason.
  expect(shell.moduleGateText(null, 'stock', 'advanced-accounting')).toBe(
    'Stock & Items · Advanced Accounting: this module is off for this business. The business type in Settings decides what there is.',
  );
  const kept = { inventory: { name: 'Stock keeping', can_enable: false, enable_reason: 'Ask support.' } };
  platform.storage.local.write('zarlen-module-info|t2', JSON.stringify(kept));
  // The details of t2 are read once the session names t2. No list has been fetched, so the name
  // Stock keeping can come from storage alone.
  vi.stubGlobal('ZarlenTenantSession', { context: () => ({ tenantId: 't2', role: 'owner' }), generation: () => 2 });
  expect(shell.moduleGateText(null, 'stock', 'inventory')).toContain('Stock keeping: ');
});

test('as long as nobody knows the modules, everything is there and no tag guesses', () => {
  const { shell } = openPages();
  // An empty list counts as not known, just like null. Taken literally, it would switch everything
  // off and empty the menu.
  shell.applyModuleVisibility([]);
  shell.applyModuleVisibility(null);
  const entry = shell.$('#side [data-go="lowstock"]');
  // The tag is there, marked as busy and without text, until the modules are known.
  expect([entry?.style.display, entry?.querySelector('.mod-tag')?.outerHTML]).toEqual([
    '',
    expect.stringMatching(/aria-busy="true".*><\/span>$/),
  ]);
});

test('a list that arrives for the last business, or is none, changes nothing', async () => {
  // The answers are held back here, so the test decides when the server replies and can change the
  // session before that.
  const answers: (() => unknown)[] = [];
  const get = () => new Promise((resolve) => answers.push(() => resolve(MODULES)));
  const { shell, session } = openPages({ get });
  const reading = shell.refreshMerchantModules();
  // The new generation stands for another session while the request is still under way. The list
  // that comes then belongs to the former one and isn't taken over.
  session.generation += 1;
  answers[0]?.();
  await reading;
  expect(__ZARLEN_MODULES__).toBeNull();

  const warn = vi.spyOn(console, 'warn').mockReturnValue();
  shell.applyModuleVisibility(['inventory']);
  vi.stubGlobal('ZarlenUploader', { isAuthenticated: () => true, get: async () => ({}) });
  await shell.refreshMerchantModules();
  // An object instead of a list is refused with a warning, and the last good list, inventory,
  // stays in force.
  expect([__ZARLEN_MODULES__, warn.mock.calls[0]?.[1]]).toEqual([['inventory'], 'Invalid capability list']);
});
