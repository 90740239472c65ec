// @vitest-environment happy-dom
import { afterEach, expect, test, vi } from 'vitest';
import { installMissingScreens } from '../../../public/modules/offline-app/missing-screens.ts';
import { closePages, openPages } from './pages.ts';

afterEach(closePages);

test.each([
  [['pos', 'inventory'], 'pos', []],
  // A service business has no till, and earns money all the same.
  [['services'], 'dashboard', [['payin']]],
])('a new sale with the modules %j never ends at an empty page', (modules, page, forms) => {
  const openForm = vi.fn();
  const { shell, shown } = openPages({ more: [installMissingScreens, () => ({ openForm })] });
  shell.applyModuleVisibility(modules);
  shell.go('salesnew');
  expect([shown(), openForm.mock.calls]).toEqual([page, forms]);
});
