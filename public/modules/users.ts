/*
 * Builds the page of staff accounts: it reads the list, draws the frame, fills the card and then
 * serves the buttons. A failed reading is carried on as an Error value in place of the list, so
 * the page still draws and tells the reason. The edit button looks its account up by id among
 * those read for this drawing, and an unlock redraws the page so that the new state shows.
 */
import { serveActions } from '../components/actions.ts';
import { definePage, type Page } from '../components/page.ts';
import { part } from '../core/part.ts';
import { browserPlatform } from '../platform/browser-platform.ts';
import { commandReviewTransport } from '../services/api.ts';
import { ApiError } from '../shared/api-error.ts';
import { reasonOf } from '../shared/reason-of.ts';
import { administers } from '../shared/roles.ts';
import { openAccountDialog } from './users/account-dialog.ts';
import { readAccounts, type StaffAccount } from './users/accounts.ts';
import { drawAccounts, restrictedMarkup, usersMarkup } from './users/markup.ts';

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
  // One reading of the clock serves the whole drawing, so that a row's status and its unlock
  // button agree about a lock that is just ending.
  const now = browserPlatform().clock.now();
  const shown = { accounts, userId, mayManage: administers(role), now };
  root.innerHTML = usersMarkup(shown);
  // The card exists only once the markup above is in place.
  drawAccounts(part(root, '[data-accounts]'), shown);

  const known = accounts instanceof Error ? [] : accounts;
  const accountOf = (id: string) => known.find((account) => account.id === id);
  serveActions(page, root, {
    add: () => openAccountDialog(page),
    edit: (id) => openAccountDialog(page, accountOf(id)),
    async unlock(id) {
      await page.post(`/users/${encodeURIComponent(id)}/unlock`, {});
      page.toast('Account unlocked successfully');
      await page.redraw();
    },
  });
}, commandReviewTransport);

async function load(page: Page): Promise<readonly StaffAccount[] | Error> {
  try {
    return readAccounts(await page.get('/users'));
  } catch (error) {
    // Asked before the failure is handed back, so that a page already left doesn't go on to show
    // it.
    page.assertActive();
    return new Error(reasonOf(error), { cause: error });
  }
}
