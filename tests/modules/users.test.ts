// @vitest-environment happy-dom
import { expect, test } from 'vitest';
import { readAccounts } from '../../public/modules/users/accounts.ts';
import { drawAccounts, type ShownAccounts, usersMarkup } from '../../public/modules/users/markup.ts';

const now = Date.parse('2026-03-10T07:00:00Z');
/**
 * One second either side of now. The rows hold only if these texts, which carry no zone, are read
 * as UTC.
 */
const [past, future] = ['2026-03-10 06:59:59', '2026-03-10 07:00:01'];

/**
 * The markup goes in first, because drawAccounts fills a card that must already be in the page.
 * The accounts may also be an Error, which is drawn as a failure.
 */
function draw(accounts: ShownAccounts['accounts'], mayManage = true): void {
  const shown = { accounts, userId: 'me', mayManage, now };
  document.body.innerHTML = usersMarkup(shown);
  const card = document.querySelector<HTMLElement>('[data-accounts]');
  if (card) drawAccounts(card, shown);
}

/**
 * The row is spread last, so a case can override even the id; 'me' makes it the viewer's own
 * account.
 */
function cellsOf(row: object, mayManage = true): string[] {
  draw(readAccounts([{ id: 'u1', username: 'sana@shop.example', role: 'cashier', active: 1, ...row }]), mayManage);
  // The labels sit inside the cells and would otherwise be part of their textContent.
  for (const label of document.querySelectorAll('.report-cell-label')) label.remove();
  return [...document.querySelectorAll('tbody td')].map(({ textContent }) => textContent.trim());
}

// Two actions in one cell read as one text, hence 'UnlockEdit'. A lock without a count shows 5,
// and a disabled account that is also locked can still be unlocked.
test.each<[string, object, string, string, string]>([
  ['an old lock is over', { locked_until: past }, 'Cashier', 'Active', 'Edit'],
  ['a lock without a count', { locked_until: future }, 'Cashier', '🔒 Locked (5 fails)', '🔓 UnlockEdit'],
  ['a counted lock', { locked_until: future, failed_attempts: 7 }, 'Cashier', '🔒 Locked (7 fails)', '🔓 UnlockEdit'],
  ['disabled comes first', { locked_until: future, active: false }, 'Cashier', 'Disabled', '🔓 UnlockEdit'],
  ['the older name of the role', { role: 'clerk' }, 'Cashier', 'Active', 'Edit'],
  ['a role of a later version', { role: 'auditor' }, 'auditor', 'Active', 'Edit'],
  ['one’s own account', { id: 'me', role: 'admin' }, 'Admin', 'Active', '—'],
])('an account in the list: %s', (_case, row, role, status, actions) => {
  expect(cellsOf(row)).toEqual([role, status, '—', actions]);
});

test('who may not manage accounts only reads them, and a failure is no empty list', () => {
  expect(cellsOf({ locked_until: future }, false).at(-1)).toBe('—');
  expect(document.querySelector('button')).toBeNull();
  draw(new Error('No answer'));
  // The count shows a dash, not 0, so a failed load cannot pass for an empty staff list.
  expect(document.body.textContent).toMatch(/Active Staff Accounts \(—\).*Could not load staff accounts.*No answer/s);
  expect(() => readAccounts({ users: [] })).toThrow('GET /users returned an invalid response');
});
