import { busy } from '../core/busy-button.ts';
import { say } from '../core/phrases.ts';
import { ui } from '../core.ts';
import { browserPlatform } from '../platform/browser-platform.ts';
import { commandReviewTransport } from '../services/api.ts';
import { type OwnedWorkflow, ownedViewWorkflow } from '../services/view-workflow.ts';
import { ApiError } from '../shared/api-error.ts';
import type { PageFunction } from '../shared/page.ts';
import { administers } from '../shared/roles.ts';
import { reasonOf } from './offline-app/form-controls.ts';
import { openAccountDialog } from './users/account-dialog.ts';
import { readAccounts, type StaffAccount } from './users/accounts.ts';
import { restrictedMarkup, usersMarkup } from './users/markup.ts';

const identity = () => {
  const session = globalThis.ZarlenTenantSession;
  return [location.hash, session, session?.generation(), session?.context()?.tenantId];
};

/** Who works in the business, and what each of them may do. The server alone knows it, so there is nothing offline. */
export const usersPage: PageFunction = async (container, params) => {
  const transport = commandReviewTransport();
  const page = ownedViewWorkflow(container, identity, transport);
  const { role, userId } = globalThis.__ZARLEN_ME__ ?? {};
  const accounts = await load(page);
  if (!page.active()) return;
  if (accounts instanceof ApiError && accounts.status === 403) {
    container.innerHTML = restrictedMarkup();
    return;
  }
  if (accounts instanceof Error) {
    const reason = accounts.message;
    ui.toast(say(['Failed to load user accounts: {reason}', { reason }]), 'error');
  }
  const { clock, network } = browserPlatform();
  container.innerHTML = usersMarkup({ accounts, userId, mayManage: administers(role), now: clock.now() });

  /** Draws the page again, and puts the focus where the change was made. Offline the list that is there says more. */
  async function reload(id: string): Promise<void> {
    if (!page.active() || !network.online()) return;
    await usersPage(container, params);
    if (document.activeElement !== document.body) return;
    buttonsOf(container, 'account').get(id)?.focus({ preventScroll: true });
  }

  async function unlock(id: string, button: HTMLButtonElement): Promise<void> {
    const release = busy(button);
    try {
      await page.post(`/users/${encodeURIComponent(id)}/unlock`, {});
    } catch (error) {
      if (page.active()) ui.toast(reasonOf(error, 'Failed to unlock account'), 'error');
      release();
      return;
    }
    ui.toast('Account unlocked successfully');
    await reload(id);
  }

  for (const [id, button] of buttonsOf(container, 'account')) {
    const account = accounts instanceof Error ? undefined : accounts.find((one) => one.id === id);
    const changed = () => void reload(id);
    button.addEventListener('click', () => openAccountDialog({ page, identity, transport, account, changed }));
  }
  for (const [id, button] of buttonsOf(container, 'unlock')) button.addEventListener('click', () => unlock(id, button));
};

async function load(page: OwnedWorkflow): Promise<readonly StaffAccount[] | Error> {
  try {
    return readAccounts(await page.get('/users'));
  } catch (error) {
    return error instanceof Error && error.message ? error : new Error('The server did not answer.', { cause: error });
  }
}

/** The buttons of one kind, by the id of their account. That for a new one has none. */
const buttonsOf = (container: HTMLElement, kind: 'account' | 'unlock') =>
  new Map(
    [...container.querySelectorAll<HTMLButtonElement>(`button[data-${kind}]`)].map((button) => [
      button.dataset[kind] ?? '',
      button,
    ]),
  );
