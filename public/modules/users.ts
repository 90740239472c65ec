import { definePage, type Page } from '../components/page.ts';
import { busy } from '../core/busy-button.ts';
import { browserPlatform } from '../platform/browser-platform.ts';
import { commandReviewTransport } from '../services/api.ts';
import { ApiError } from '../shared/api-error.ts';
import { reasonOf } from '../shared/reason-of.ts';
import { administers } from '../shared/roles.ts';
import { openAccountDialog } from './users/account-dialog.ts';
import { readAccounts, type StaffAccount } from './users/accounts.ts';
import { restrictedMarkup, usersMarkup } from './users/markup.ts';

/** Who works in the business, and what each of them may do. The server alone knows it, so there is nothing offline. */
export const usersPage = definePage(async (page) => {
  const { root } = page;
  const accounts = await load(page);
  if (accounts instanceof ApiError && accounts.status === 403) {
    root.innerHTML = restrictedMarkup();
    return;
  }
  if (accounts instanceof Error) {
    page.toast(['Failed to load user accounts: {reason}', { reason: accounts.message }], 'error');
  }
  const { role, userId } = globalThis.__ZARLEN_ME__ ?? {};
  const now = browserPlatform().clock.now();
  root.innerHTML = usersMarkup({ accounts, userId, mayManage: administers(role), now });

  for (const button of root.querySelectorAll<HTMLElement>('[data-account]')) {
    const account = accounts instanceof Error ? undefined : accounts.find(({ id }) => id === button.dataset.account);
    button.addEventListener('click', () => openAccountDialog(page, account));
  }
  for (const button of root.querySelectorAll<HTMLButtonElement>('[data-unlock]')) {
    button.addEventListener('click', () => unlock(page, button));
  }
}, commandReviewTransport);

async function load(page: Page): Promise<readonly StaffAccount[] | Error> {
  try {
    return readAccounts(await page.get('/users'));
  } catch (error) {
    page.assertActive();
    return error instanceof Error && error.message ? error : new Error(reasonOf(error), { cause: error });
  }
}

async function unlock(page: Page, button: HTMLButtonElement): Promise<void> {
  const release = busy(button);
  try {
    await page.post(`/users/${encodeURIComponent(button.dataset.unlock ?? '')}/unlock`, {});
    page.toast('Account unlocked successfully');
    await page.redraw();
  } catch (error) {
    page.toast(reasonOf(error, 'Failed to unlock account'), 'error');
  }
  release();
}
