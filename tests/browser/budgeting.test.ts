/*
 * Follows one budget for rent through the screen, from an overspent January to a February that is
 * copied, changed, approved, revised and emptied. The API sets up the figures and later confirms
 * the stored plan. The steps build on each other, as each needs the month and the version that the
 * step before has left.
 */
import { expect } from 'vitest';
import { openByMenu, test } from './harness.ts';

test('a budget is set, approved and carried on to the next month, and no month shows the figures of another', async ({
  shop,
}) => {
  shop.expectError(/status of 500|GET \/budgets/);
  const { owner } = shop;
  await owner.post('/modules/enable', { modules: ['advanced-accounting'] });
  const accounts: { id: string; code: string }[] = await owner.get('/accounts');
  const rent = accounts.find(({ code }) => code === '6000')?.id ?? '';
  // The limit is 100 and the expense below is 150, which the screen shows as 150%.
  await owner.post('/budgets', { account_id: rent, period: '2026-01', limit_amount: '100' });
  await owner.post('/expenses', { amount: '150', date: '2026-01-05', account_code: '6000', payment_method: 'cash' });

  const page = await shop.open();
  await openByMenu(page, 'budgets');
  const screen = page.locator('.page.on');
  const dialog = page.getByRole('dialog').first();
  const press = (name: string) => screen.getByRole('button', { name }).click();
  const month = screen.getByLabel('Period:');
  const total = screen.locator('[data-total="limit"]');
  /** Confirms what the dialog shows, and leaves it. */
  const confirm = async (yes: string) => {
    await dialog.getByRole('button', { name: 'Review and confirm' }).click();
    await page.getByRole('button', { name: yes }).click();
    const done = dialog.getByRole('button', { name: 'Done' });
    // Saving a limit closes the dialog by itself; the other confirmations end on a page with Done
    // that has to be pressed.
    if (yes !== 'Save limit') await done.click();
    await dialog.waitFor({ state: 'detached' });
  };

  await screen.getByText('No budgets set for').waitFor();
  await month.fill('2026-01');
  await screen.getByText('150% OVER BUDGET').waitFor();
  await press('Details');
  await dialog.getByRole('cell', { name: /150\.00/ }).waitFor();
  await page.keyboard.press('Escape');

  // The next month can't be read, and says nothing rather than the limits of January.
  await page.route('**/api/budgets?*', (route) => route.fulfill({ status: 500, json: { error: 'Down', code: 'X' } }));
  await month.fill('2026-02');
  await screen.getByText('Failed to load budgets').waitFor();
  // The dash must replace the January total of 100.00, which would otherwise seem to belong to
  // February.
  expect(await total.textContent()).toBe('—');
  // The failing route goes before Retry is pressed, or the second try would meet the same 500.
  await page.unroute('**/api/budgets?*');
  await press('Retry');
  await screen.getByText('No budgets set for').waitFor();

  await press('Copy prior period');
  await confirm('Create draft revision');
  // February had no budget, so this 100.00 can come only from the copy of January.
  await total.getByText('100.00').waitFor();
  await press('Set Account Budget');
  await dialog.getByLabel('Target expense account').selectOption(rent);
  await dialog.getByLabel('Monthly limit').fill('200');
  await confirm('Save limit');
  await total.getByText('200.00').waitFor();
  // The control is chosen while the version is still a draft, and the approved plan must carry it
  // as block.
  await screen.getByLabel('Control').selectOption('Block over-budget postings');
  await press('Approve version');
  await confirm('Activate budget');
  await screen.locator('[data-state]').getByText('approved').waitFor();
  // An approved version can no longer be changed: Remove is gone and Set is disabled. The new
  // version below makes removing possible again.
  expect(await screen.getByRole('button', { name: 'Remove Budget' }).count()).toBe(0);
  expect(await screen.getByRole('button', { name: 'Set Account Budget' }).isDisabled()).toBe(true);
  const [plan] = (await owner.get('/budget-plans?period=2026-02')).plans;
  expect(plan).toMatchObject({ status: 'approved', control_mode: 'block' });
  await press('New version');
  await confirm('Create draft revision');
  await press('Remove Budget: Rent');
  await page.getByRole('button', { name: 'Delete' }).click();
  // Rent was the one account in the new version, so removing it leaves the month empty.
  await screen.getByText('No budgets set for').waitFor();
});
