// @vitest-environment happy-dom
import { afterEach, expect, test, vi } from 'vitest';
import type { Section } from '../../../../public/modules/offline-app/context.ts';
import { installBottomBar } from '../../../../public/modules/offline-app/daily/bottom-bar.ts';
import { installDailyControls } from '../../../../public/modules/offline-app/daily/daily-controls.ts';
import { installMoreScreen } from '../../../../public/modules/offline-app/daily/more-screen.ts';
import { installMissingScreens } from '../../../../public/modules/offline-app/missing-screens.ts';
import { installCreateRights } from '../../../../public/modules/offline-app/session/create-rights.ts';
import { send, sendServerWrite } from '../../../../public/shared/events.ts';
import { closePages, openPages } from '../pages.ts';

// Checks the buttons, the More screen and the bottom bar of the daily pages against a whole set of
// pages. open installs the real sections and ends with a stub section whose spies record what
// would have been opened, locked or drawn. press sends an action through a real click, so the path
// from the button's markup to its handler in DAILY_ACTIONS_STATE is covered. Several tests change
// the role, the tools or the layout and then compare the labels that are on screen.
afterEach(closePages);

function open(role = 'owner') {
  const opened = vi.fn();
  const drawn = vi.fn();
  const mode = { simple: false };
  // Stands for the sections that aren't installed here. The wrappers pass on just the arguments
  // they name, so opened.mock.calls can be compared exactly: a plain form leaves ['rcpt'], one for
  // a party ['rcpt', 'CUST-007'].
  const later: Section = () => ({
    openForm: (form) => opened(form),
    openEntryPartyPayment: (form, party) => opened(form, party),
    renderDailyParty: drawn,
    gstUI() {},
    buildHub() {},
    renderDailySetup() {},
    lockAppFromMore: () => opened('lock'),
    phoneSimple: () => mode.simple,
  });
  const sections = [installDailyControls, installBottomBar, installMoreScreen];
  const pages = openPages({ more: [...sections, installCreateRights, installMissingScreens, later] });
  pages.business.role = role;
  const { shell } = pages;

  // The button sits inside a link inside a row that has its own data-go, so a click that got
  // through would also follow the link or change the page. The listener on window shows whether
  // the click bubbled that far; it must not, even for an action that nobody knows or while nobody
  // is signed in. It is removed by hand because once only takes it off after a call.
  function press(action: string, value = '') {
    const row = document.createElement('div');
    row.dataset.go = 'sync';
    row.innerHTML = `<a href="#elsewhere">${shell.dailyButton('Do it', action, value).markup}</a>`;
    shell.$('#p-dashboard')?.append(row);
    const elsewhere = vi.fn();
    window.addEventListener('click', elsewhere, { once: true });
    row.querySelector('button')?.click();
    window.removeEventListener('click', elsewhere);
    row.remove();
    expect(elsewhere).not.toHaveBeenCalled();
  }
  return { ...pages, mode, opened, drawn, press };
}

test('a daily button does its own work and nothing else, and none while nobody is signed in', () => {
  const { shell, press, shown } = open();
  const work = vi.fn();
  shell.DAILY_ACTIONS_STATE['quote-save'] = work;
  press('quote-save', 'q1:sent');
  expect(work).toHaveBeenCalledExactlyOnceWith('q1:sent', expect.any(HTMLButtonElement));
  press('nobody-knows-it');
  shell.S.authed = false;
  press('quote-save');
  // Neither the unknown action nor the press while signed out adds a call, and the row's 'sync'
  // was not followed either.
  expect([work.mock.calls.length, shown()]).toEqual([1, 'dashboard']);
});

test('money is received from the customer whose page is open, and from anybody elsewhere', () => {
  const { press, opened, shown } = open();
  press('form', 'rcpt');
  press('party', 'cu:CUST-007');
  expect(shown()).toBe('party');
  press('form', 'rcpt');
  press('form', 'pay');
  press('pay-supplier', 'su:SUP-002');
  // The open customer's page fills in the party for 'rcpt' but not for 'pay', since a customer
  // isn't who a supplier payment goes to. The prefix is cut off on the way: 'su:SUP-002' arrives
  // as 'SUP-002'.
  expect(opened.mock.calls).toEqual([['rcpt'], ['rcpt', 'CUST-007'], ['pay'], ['pay', 'SUP-002']]);
});

test('what one business chose on its pages, the next doesn’t find', () => {
  const { shell, platform, press } = open();
  press('party', 'cu:CUST-007');
  press('filter', 'due_today');
  send(platform.page, 'zarlen:tenant-reset');
  // Both fields were changed by the presses above; the reset puts them back to no party and the
  // filter 'overdue'.
  expect(shell.DAILY_STATE).toMatchObject({ dailySelectedParty: null, dailyCollectionFilter: 'overdue' });
});

test('what the server says is drawn anew once work there has settled, and nothing for what came from here', async () => {
  const { platform, press, drawn } = open();
  press('party', 'cu:CUST-007');
  // Earlier drawings are cleared first, so the count holds just those that the change causes
  // within 100 ms.
  const drawings = async (change: () => unknown) => {
    drawn.mockClear();
    change();
    await platform.advance(100);
    return drawn.mock.calls.length;
  };
  const write = () => sendServerWrite(platform.page);
  // Two writes at once make one drawing, because the redraw waits until they have settled. A write
  // marked 'uploader' came from this device, so it makes none.
  expect(await drawings(() => [write(), write()])).toBe(1);
  expect(await drawings(() => sendServerWrite(platform.page, 'uploader'))).toBe(0);
});

/** One that is for everybody, one that is missing, and those that depend on the role. */
const TOLD_APART = ['Lock app', 'Action centre', 'Money in', 'Money out', 'Reports', 'Business setup'];

test.each([
  ['owner', ['Money in', 'Money out', 'Reports', 'Business setup', 'Lock app']],
  ['accountant', ['Money in', 'Money out', 'Reports', 'Lock app']],
  ['cashier', ['Money in', 'Lock app']],
])('More shows %s what there is for that role, and no screen that is missing', (role, expected) => {
  const { shell } = open(role);
  shell.DAILY_ACTIONS_STATE.money = () => {};
  shell.go('more');
  const shown = shell.$$('#dailyMore [data-daily]').map(({ textContent }) => textContent);
  // The filter keeps the order of the screen, so the position of a row is checked along with its
  // presence. 'Action centre' is in no expected list: its screen is missing for whichever role.
  expect(shown.filter((label) => TOLD_APART.includes(label))).toEqual(expected);
});

test('More follows the tools of the business, which may come while it is open', () => {
  const { shell } = open();
  shell.go('more');
  const offered = () => shell.$$('#dailyMore [data-value]').map(({ dataset }) => dataset.value);
  shell.applyModuleVisibility(['purchasing']);
  expect(offered()).toContain('purchases');
  // This element is kept to compare it after the next change. Had the screen been built anew to
  // drop 'purchases', it would no longer be connected.
  const pressed = shell.$('#dailyMore [data-value="settings"]');
  shell.applyModuleVisibility(['inventory']);
  expect(offered()).not.toContain('purchases');
  // The finger may be on it, or a choice be open.
  expect(pressed?.isConnected).toBe(true);
});

test('the bar speaks of the shop in the simple layout, and sells at the counter where there is one', () => {
  const { shell, mode, platform } = open();
  const bar = () => shell.$$('.botnav .bn').map(({ dataset, textContent }) => `${textContent.trim()} ${dataset.go}`);
  shell.applyModuleVisibility(['pos', 'inventory']);
  const professional = ['Home dashboard', 'Sales salesnew', 'Khata parties', 'Stock stock', 'More more'];
  expect(bar()).toEqual(professional);
  // phoneSimple reads this flag and the event tells the bar to look again, so a test has to change
  // both. The tools stay the same throughout: with 'pos' among them the sale goes to the counter
  // in the simple layout and to 'salesnew' in the professional one.
  mode.simple = true;
  send(platform.page, 'zarlen:interface-mode-change', { mode: 'simple' });
  expect(bar()).toEqual(['Home dashboard', 'Sale pos', 'Customers parties', 'Stock stock', 'More more']);
  mode.simple = false;
  send(platform.page, 'zarlen:interface-mode-change', { mode: 'professional' });
  expect(bar()).toEqual(professional);
});
