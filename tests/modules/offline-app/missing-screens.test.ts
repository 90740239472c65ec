// @vitest-environment happy-dom
import { afterEach, expect, test, vi } from 'vitest';
import { installMissingScreens } from '../../../public/modules/offline-app/missing-screens.ts';
import { closePages, openPages } from './pages.ts';

afterEach(closePages);

test.each([
  ['billsserver', ['pos', 'inventory'], 'dashboard', [['grn']]],
  // A service business has no goods, and pays money all the same.
  ['billsserver', ['services'], 'dashboard', [['payout']]],
])('%s with the modules %j never ends at an empty page', (screen, modules, page, forms) => {
  const openForm = vi.fn();
  const { shell, shown } = openPages({ more: [installMissingScreens, () => ({ openForm })] });
  shell.applyModuleVisibility(modules);
  shell.go(screen);
  expect([shown(), openForm.mock.calls]).toEqual([page, forms]);
});
