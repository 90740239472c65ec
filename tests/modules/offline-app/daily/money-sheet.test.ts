// @vitest-environment happy-dom
import { afterEach, expect, test, vi } from 'vitest';
import { installMoneySheet } from '../../../../public/modules/offline-app/daily/money-sheet.ts';
import { installCreateRights } from '../../../../public/modules/offline-app/session/create-rights.ts';
import { closePages, openPages } from '../pages.ts';

// Checks which answers the sheet for money coming in or going out offers. The list depends on the
// role, the kind of business, its tools and the access rules that the business has set. The tests
// call the 'money' action with 'in' or 'out' and read the labels in the grid, in their order on
// screen.
afterEach(closePages);

/**
 * Where nothing is allowed, this sentence stands in the grid as its single child, so it is
 * compared in the same way as a list of answers.
 */
const NONE = ['Your role can’t enter anything here.'];

test.each([
  ['owner', 'retail', 'in', ['Customer payment', 'Cash sale', 'Owner contribution', 'Other income']],
  // Who makes goods sells on invoices, though there is a till.
  ['owner', 'manufacturing', 'in', ['Customer payment', 'Owner contribution', 'Other income']],
  ['accountant', 'retail', 'in', ['Customer payment']],
  ['accountant', 'retail', 'out', ['Supplier payment', 'Expense']],
  ['cashier', 'retail', 'in', ['Customer payment', 'Cash sale']],
  ['cashier', 'retail', 'out', NONE],
] as const)('%s in %s is asked why money goes %s, with the answers that they may give', (role, biz, way, answers) => {
  const { shell, business } = openPages({ more: [installCreateRights, installMoneySheet] });
  business.role = role;
  shell.S.biz = biz;
  shell.applyModuleVisibility(['pos', 'inventory']);
  shell.DAILY_ACTIONS_STATE.money?.(way, document.body);
  expect(shell.$('#createSheet')?.classList.contains('on')).toBe(true);
  expect([...(shell.$('#qgrid')?.children ?? [])].map(({ textContent }) => textContent.trim())).toEqual(answers);
});

test('what the business keeps from the owner too isn’t offered as an answer', () => {
  const { shell, business } = openPages({ more: [installCreateRights, installMoneySheet] });
  business.role = 'owner';
  // Refuses one path, '/journal', and allows the rest. What is left for the owner are the two
  // answers that an accountant gets for 'out' in the table above: those that don't need the
  // journal.
  vi.stubGlobal('ZarlenBusinessAccess', { may: (_: string, path: string) => path !== '/journal' });
  shell.DAILY_ACTIONS_STATE.money?.('out', document.body);
  expect([...(shell.$('#qgrid')?.children ?? [])].map(({ textContent }) => textContent.trim())).toEqual([
    'Supplier payment',
    'Expense',
  ]);
});
