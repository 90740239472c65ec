// @vitest-environment happy-dom
import { afterEach, expect, test, vi } from 'vitest';
import { installMissingScreens } from '../../../public/modules/offline-app/missing-screens.ts';
import { closePages, openPages } from './pages.ts';

afterEach(closePages);

test('a screen that is missing ends at the form that does its work', () => {
  const openForm = vi.fn();
  const { shell, shown } = openPages({ more: [installMissingScreens, () => ({ openForm })] });
  shell.go('quickexpense');
  expect([shown(), openForm.mock.calls]).toEqual(['dashboard', [['payout']]]);
});
