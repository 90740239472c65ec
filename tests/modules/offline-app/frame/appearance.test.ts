// @vitest-environment happy-dom
import { afterEach, expect, test, vi } from 'vitest';
import { installAppearance } from '../../../../public/modules/offline-app/frame/appearance.ts';
import { installBusinessTimeZone } from '../../../../public/modules/offline-app/settings/business-time-zone.ts';
import { shellMarkup } from '../../../../public/services/shell-assets/markup.ts';
import { fakePlatform } from '../../../fakes/platform.ts';
import { openShell } from '../shell.ts';

// openSettings stubs four globals in each test that calls it. Taking them off again keeps the role
// or time zone of one test out of the next.
afterEach(() => void vi.unstubAllGlobals());

/**
 * One object stands for the system's colour scheme in the whole file, because the page keeps
 * listening to the object it was given. A test that changes matches has to set it back, as the
 * stubs' clean-up doesn't reach it.
 */
const system = Object.assign(new EventTarget(), { matches: false });

/**
 * The defaults describe an owner with a connection who may open the settings, so a test names just
 * what differs. The phone says Asia/Karachi and the business Europe/London, which leaves something
 * to change.
 */
function openSettings({ theme = '', role = 'owner', online = true, mayOpen = true } = {}) {
  vi.stubGlobal('matchMedia', () => system);
  vi.stubGlobal('ZarlenTenantSession', { context: () => ({ role }) });
  vi.stubGlobal('__ZARLEN_ME__', { timezone: 'Europe/London' });
  const setBusinessTimeZone = vi.fn(async () => ({ timezone: 'Asia/Karachi', today: '2026-03-02' }));
  vi.stubGlobal('ZarlenUploader', { phoneTimeZone: () => 'Asia/Karachi', setBusinessTimeZone });
  const platform = fakePlatform();
  // The theme is stored before the shell opens, so that it is there when the page first reads it.
  // An empty theme leaves the key out altogether.
  if (theme) platform.storage.local.write('vq-theme', theme);
  const persist = vi.fn();
  const ground = () => ({ persist, syncWord: (text: string) => text, mayOpen: () => mayOpen });
  const shell = openShell(shellMarkup(), [ground, installAppearance, installBusinessTimeZone], platform);
  shell.S.online = online;
  shell.$('#p-settings')?.classList.add('on');
  platform.page.window.dispatchEvent(new Event('zarlen:tenant-active'));
  const button = shell.$<HTMLButtonElement>('#settingsTimeZoneUse');
  const note = () => shell.$('#settingsTimeZoneNote')?.innerHTML;
  return { shell, platform, persist, setBusinessTimeZone, button, note };
}

test('the page takes the theme of this device, and follows the system when that is chosen', () => {
  const { shell, platform, persist } = openSettings({ theme: 'dark' });
  const painted = () => [document.documentElement.dataset.theme, platform.storage.local.read('vq-theme')];
  shell.paint();
  expect([painted(), shell.$<HTMLInputElement>('#thD')?.checked]).toEqual([['dark', 'dark'], true]);
  shell.$('#thS')?.click();
  // The device stores the choice, system, while the page gets what it comes to: light, as matches
  // is false. Painting alone saved nothing, so persist has run once, for the click.
  expect([painted(), persist.mock.calls.length]).toEqual([['light', 'system'], 1]);
  system.matches = true;
  system.dispatchEvent(new Event('change'));
  expect(painted()).toEqual(['dark', 'system']);
  system.matches = false;
});

test('the owner moves the business to the time zone of the phone, and reads the day there', async () => {
  const { shell, platform, setBusinessTimeZone, button, note } = openSettings();
  expect(shell.$('#settingsTimeZone p:has(b)')?.textContent?.replace(/\s+/g, ' ').trim()).toBe(
    'Business Europe/London · This phone Asia/Karachi',
  );
  // Fails for one click. The second click falls back to the resolving function from openSettings.
  setBusinessTimeZone.mockRejectedValueOnce(new Error('Not <b>now</b>'));
  button?.click();
  await platform.settle();
  // The message of the error goes into innerHTML, so its tags must arrive escaped. The button has
  // to be free again, or the second click below would do nothing.
  expect([note(), button?.disabled]).toEqual(['Not &lt;b&gt;now&lt;/b&gt;', false]);
  button?.click();
  await platform.settle();
  expect(note()).toBe('Saved. Today in this business is 2026-03-02.');
});

test.each([
  ['a cashier', { role: 'cashier' }, [true, false]],
  ['an owner without a connection', { online: false }, [false, true]],
])('%s cannot change it', (_who, who, state) => {
  const { button } = openSettings(who);
  // Two separate states: the role hides the button and leaves it enabled, while a lost connection
  // leaves it visible and disables it.
  expect([button?.hidden, button?.disabled]).toEqual(state);
});

test('who may not open the settings finds theme, language and layout on Sync & Backup', () => {
  const { shell } = openSettings({ mayOpen: false });
  expect(shell.$$('#p-sync :is([name="thm"], #settingsLanguage, #settingsInterface)')).toHaveLength(5);
  expect(shell.$('#p-settings #settingsTimeZone')).not.toBeNull();
});
