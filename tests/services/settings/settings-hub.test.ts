// @vitest-environment happy-dom
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { notifySettingsSave } from '../../../public/services/api/settings-save-notice.ts';
import { groupFor } from '../../../public/services/settings/settings-hub/groups.ts';
import { mountSettingsHub } from '../../../public/services/settings/settings-hub.ts';
import { send } from '../../../public/shared/events.ts';

const host = document.createElement('section');

beforeEach(() => {
  host.className = 'page';
  document.body.replaceChildren(host);
});

afterEach(async () => {
  // The hub ends with its screen.
  document.body.replaceChildren();
  // A timer runs after the pending microtasks, so what the removal sets off there is done before
  // the stubs are taken away.
  await new Promise((resolve) => setTimeout(resolve));
  vi.unstubAllGlobals();
  // Unstubbing restores just what stubGlobal had set, so this property has to be deleted by hand.
  Reflect.deleteProperty(globalThis, 'DodevaVettingsHub');
});

/**
 * Writes a settings page into the host, mounts the hub on it and returns readers that look at the
 * live DOM at each call. Without a hub, sections gives an empty list.
 */
function openHub(cards: string) {
  host.innerHTML = `<div class="phead"><h1>Settings</h1></div>${cards}`;
  const hub = mountSettingsHub(host);
  return {
    status: () => host.querySelector('.settings-bar [role="status"]')?.textContent,
    /** What each section holds. */
    sections: () =>
      [...(hub?.areas ?? [])].flatMap(([id, area]) =>
        [...area.querySelectorAll('[data-card]')].map((card) => `${id}: ${card.getAttribute('data-card')}`),
      ),
  };
}

// Some titles hold words of more than one group, and the rows fix which group wins: Security &
// User Credentials goes to business and not to users. A title without words falls back to
// business.
test.each([
  ['Sales Tax Rules & Automation', 'tax'],
  ['Security & User Credentials', 'business'],
  ['Main Bank Account & Banking Defaults', 'sales'],
  ['Backup & Restore', 'data'],
  ['App permissions', 'users'],
  ['This till sells from', 'inventory'],
  ['Zone settingsTimeZone', 'business'],
  ['', 'business'],
])('people find "%s" under %s', (words, group) => {
  expect(groupFor(words)).toBe(group);
});

test('cards are sorted when they come, in any language, and a screen drawn anew gets all of its own back', async () => {
  const same = (message: string) => message;
  // The map pairs an English term with its translation. The tax card carries just the translated
  // word, so it can reach its group through this map alone.
  const termsFor = () => new Map([['Tax', 'ٹیکس']]);
  vi.stubGlobal('ZarlenI18n', { language: () => 'ur', termsFor, translate: same, formatMessage: same });
  const cards = '<div class="card" data-card="tax"><h3>ٹیکس</h3></div>';
  const grid = '<div class="settings-grid"><section data-card="backup"><h3>Backup</h3></section></div>';
  const first = openHub(cards + grid);
  // The card inside the grid is moved to its own section, and the emptied grid wrapper has to go.
  expect([first.sections(), host.querySelector('.settings-grid')]).toEqual([['tax: tax', 'data: backup'], null]);
  host.insertAdjacentHTML('beforeend', '<div class="card" data-card="late"><h3>Invoice numbers</h3></div>');
  await vi.waitFor(() => expect(first.sections()).toContain('sales: late'));

  // Another page in the same place keeps its cards.
  host.innerHTML = '<div class="card" data-card="figures"><h3>Sales today</h3></div>';
  // The old hub gets a turn to react before the check. A card still directly under the host shows
  // that it left the new page alone.
  await new Promise((resolve) => setTimeout(resolve));
  expect(host.querySelector('[data-card]')?.parentElement).toBe(host);
  // Backup and the late card belonged to the earlier drawing and must not come back with this one.
  expect(openHub(cards).sections()).toEqual(['tax: tax']);
});

test('a choice is found by its name and by what can be chosen, however long its list is, also if its card comes later', async () => {
  // Zone 77 stands far down among 100 options, so a search that reads just the start of a long
  // list would miss it.
  const zones = Array.from({ length: 100 }, (_, at) => `<option>Zone ${at}</option>`).join('');
  openHub(`<div class="card"><h3>Clock</h3><label>Business time <select>${zones}</select></label></div>`);
  const field = host.querySelector<HTMLInputElement>('[type="search"]');
  // Results are read right after the input event, so the search must answer synchronously.
  const find = (text: string) => {
    if (field) field.value = text;
    field?.dispatchEvent(new Event('input'));
    return host.querySelector('.settings-results')?.textContent;
  };
  // Both searches give exactly one entry, the group and then the label. A match on an option leads
  // to its field and isn't listed by itself.
  const place = 'Business & Preferences → Business time';
  expect([find('business time'), find('zone 77')]).toEqual([place, place]);
  host.querySelector('.card')?.insertAdjacentHTML('beforeend', '<button>Zone 77 now</button>');
  // No further input event is sent: the results for the standing query, zone 77, must renew
  // themselves when the card grows.
  await vi.waitFor(() => expect(host.querySelector('.settings-results')?.textContent).toContain('Zone 77 now'));
});

const FORM = `<form class="card"><h3>Profile</h3><input name="business_name"><input name="phone"></form>
  <div class="card"><h3>Preferences</h3><input type="checkbox" data-settings-field="dark_mode"></div>`;

/**
 * The value stays as it is, so the event alone makes a field count as edited.
 */
function edit(selector: string): void {
  host.querySelector(selector)?.dispatchEvent(new Event('input', { bubbles: true }));
}

/** Whether the browser asks before the page is left. */
const asks = () => !window.dispatchEvent(new Event('beforeunload', { cancelable: true }));

test('a save clears only the edits that it covered', () => {
  const markClean = vi.fn();
  vi.stubGlobal('ZarlenDismissal', { markClean });
  const { status } = openHub(FORM);
  expect([status(), asks()]).toEqual(['Choose what you want to set.', false]);
  edit('[name="business_name"]');
  expect([status()?.slice(0, 14), asks()]).toEqual(['Not saved yet.', true]);

  const values = { business_name: 'Corner shop' };
  // The return value ties the later outcome to this start. An edit made between the two is newer
  // than what was sent and must survive the outcome.
  const first = notifySettingsSave(window, 'saving', values);
  edit('[name="business_name"]');
  notifySettingsSave(window, 'saved', values, first);
  expect([status(), asks()]).toEqual(['Earlier changes saved. Newer edits remain unsaved.', true]);

  const second = notifySettingsSave(window, 'saving', values);
  // A failed save clears nothing, so the browser goes on asking.
  notifySettingsSave(window, 'failed', values, second);
  expect([status()?.slice(0, 10), asks()]).toEqual(['Save faile', true]);
  // A save of something else says nothing about them.
  notifySettingsSave(window, 'saved', values, notifySettingsSave(window, 'saving', { theme: 'dark' }));
  // The saved notice named business_name, but the save it belongs to began with theme. What a save
  // covers is therefore taken from its start.
  expect(asks()).toBe(true);
  notifySettingsSave(window, 'saved', values, notifySettingsSave(window, 'saving', values));
  // The host is marked clean once, at the moment when no edit is left, and not after the partial
  // saves before.
  expect([status(), asks(), markClean.mock.calls]).toEqual(['Saved successfully.', false, [[host]]]);
});

test('a switch that went back, a reset form and another business leave nothing to ask about', async () => {
  const { status } = openHub(FORM);
  edit('[data-settings-field]');
  // Going back to the earlier value clears the edit without any save having been started.
  notifySettingsSave(window, 'reverted', { dark_mode: '1' });
  expect([status(), asks()]).toEqual(['Save failed. Previous value restored.', false]);

  const form = host.querySelector('form');
  edit('[name="phone"]');
  // This listener cancels the first reset and then removes itself. A cancelled reset leaves the
  // fields as they are, so the edit must stay unsaved; the second reset goes through and clears
  // it.
  form?.addEventListener('reset', (event) => event.preventDefault(), { once: true });
  form?.dispatchEvent(new Event('reset', { bubbles: true, cancelable: true }));
  // Whether a reset was cancelled is known once its listeners have run, so the check waits for a
  // microtask.
  await Promise.resolve();
  expect(asks()).toBe(true);
  form?.dispatchEvent(new Event('reset', { bubbles: true, cancelable: true }));
  await Promise.resolve();
  expect(asks()).toBe(false);

  edit('[name="phone"]');
  send(window, 'zarlen:tenant-reset');
  expect(asks()).toBe(false);
});
