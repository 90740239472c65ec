// @vitest-environment happy-dom
import { afterEach, expect, test, vi } from 'vitest';
import { installMissingScreens } from '../../../public/modules/offline-app/missing-screens.ts';
import { closePages, openPages } from './pages.ts';

// Checks that asking for the quickexpense page while the shell is offline leaves the dashboard
// showing and opens the payout form instead, exactly once and with no other argument.
afterEach(closePages);

test('an expense is entered in the form of the shell while the server is out of reach', () => {
  const openForm = vi.fn();
  const { shell, shown } = openPages({ more: [installMissingScreens, () => ({ openForm })] });
  shell.S.online = false;
  shell.go('quickexpense');
  expect([shown(), openForm.mock.calls]).toEqual(['dashboard', [['payout']]]);
});
