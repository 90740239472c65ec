/*
 * Takes two businesses through a whole consolidation: a group is made, a working paper with one
 * elimination is drafted and previewed, refused once because the books moved, and then saved.
 * Saving the group and saving the paper each lose their first answer and are repeated, and the
 * repeats must not differ from what was sent first. The order of the steps matters, since the
 * expenses posted on the way make up the totals that the previews must show.
 */
import type { Page } from 'playwright-core';
import { expect } from 'vitest';
import { openByMenu, test } from './harness.ts';
import { cutFirstAnswer } from './lost-answers.ts';

const WHY = 'Both belong to the same family in full.';

test('two businesses are added up without what they have between themselves, and the paper is kept once though answers are lost', async ({
  shop,
}) => {
  shop.expectError(/net::ERR_FAILED|status of 409/);
  const { owner, server } = shop;
  const { functional_currency: currency } = await owner.get('/settings');
  const factory = await server.signUp({ currency, shop_name: 'Factory' });
  // Gives the owner of the first shop a role in the second one, so that Factory is among the
  // entities to choose from.
  await factory.post('/test/staff', { email: owner.email, role: 'accountant' });
  // The totals below rest on these amounts: 120.50 and 30 make expenses of 150.50, and eliminating
  // 20 leaves a result of -130.50. The expense of 1 posted later turns it into -131.50.
  await factory.post('/expenses', { amount: '120.50', payment_method: 'cash' });
  await owner.post('/expenses', { amount: '30', payment_method: 'cash' });

  const page = await shop.open();
  const groups = await cutFirstAnswer(page, '**/api/consolidation/groups');
  // Looked up anew at each use, so it means whichever dialog was opened last. `press` therefore
  // acts on the top dialog at that moment.
  const dialog = page.getByRole('dialog').last();
  const press = (name: string) => dialog.getByRole('button', { name }).click();
  /** The first answer is lost. */
  const saveTwice = async (form = dialog) => {
    await form.getByRole('button', { name: 'Review action' }).click();
    await page.getByRole('button', { name: 'Confirm action' }).click();
    await form.getByRole('button', { name: 'Retry same action' }).click();
    // With the working paper a second dialog lies underneath. As `dialog` is the last one of any,
    // this wait ends only when none is left.
    await dialog.waitFor({ state: 'detached' });
  };

  await openByMenu(page, 'consolidation');
  await page.getByRole('button', { name: 'New consolidation group' }).click();
  // Pressed too early on purpose. Ticking Factory alone is then enough, because the owner's own
  // business counts as the other of the two.
  await press('Review source mappings');
  await dialog.getByText('Choose 2 to 20 distinct entities.').waitFor();
  await dialog.getByLabel('Factory').check();
  await press('Review source mappings');
  await dialog.getByLabel('Group title').fill('Family');
  await dialog.getByLabel('Ownership basis').fill(WHY);
  await press('Next entity');
  await dialog.getByText(/^Factory · .* · 2 \/ 2$/).waitFor();
  await saveTwice();

  const open = () => page.locator('.page.on').getByRole('button', { name: 'Open consolidation group' }).click();
  await open();
  await press('New working paper');
  await press('Add elimination');
  await dialog.getByLabel('Elimination title').fill('Rent within');
  await dialog.getByLabel('Elimination basis').fill(WHY);
  // The third decimal is deliberate: the draft has to keep it through the reload, and the preview
  // has to refuse it.
  await enterLine(page, 0, '1000', 'Debit', '20.005');
  await enterLine(page, 1, '6900', 'Credit', '20');
  // What was entered outlives a reload.
  await page.waitForTimeout(500);
  // The pause before this gives the draft time to be stored; reloading right after the typing
  // could lose the last entries.
  await page.reload();
  await openByMenu(page, 'consolidation');
  await open();
  await press('New working paper');
  expect(await dialog.getByLabel('Elimination title').inputValue()).toBe('Rent within');
  await press('Preview actual group report');
  await dialog.getByText('Enter an exact nonnegative elimination amount.').first().waitFor();
  await enterLine(page, 0, '1000', 'Debit', '20');
  await press('Preview actual group report');
  await dialog.getByText(`${currency} -130.50`).first().waitFor();
  // What is changed after the preview was never reviewed.
  const save = dialog.getByRole('button', { name: 'Save reviewed working paper' });
  await dialog.getByLabel('Elimination title').fill('Rent');
  expect(await save.isDisabled()).toBe(true);
  await press('Preview actual group report');
  // Somebody posts meanwhile: the paper is refused, and what was eliminated isn't written again.
  await dialog.getByText(`${currency} -130.50`).first().waitFor();
  // Changes the books behind a finished preview, which the server answers with the expected 409.
  await owner.post('/expenses', { amount: '1', payment_method: 'cash' });
  const paper = page.getByRole('dialog', { name: 'Save reviewed working paper' });
  await save.click();
  await paper.getByLabel('Review reason').fill(WHY);
  await paper.getByRole('button', { name: 'Review action' }).click();
  await page.getByRole('button', { name: 'Confirm action' }).click();
  await paper.getByText('have changed since the preview').waitFor();
  await paper.getByRole('button', { name: 'Cancel' }).click();
  // The reason was already typed, so Cancel asks before dropping it.
  await page.getByRole('button', { name: 'Discard', exact: true }).click();
  // Until this dialog is gone it is the last one, and the next `press` would look for the preview
  // button in it.
  await paper.waitFor({ state: 'detached' });
  await press('Preview actual group report');
  await dialog.getByText(`${currency} -131.50`).first().waitFor();
  // Installed only now, so that the answer cut is that of the successful save and not the refusal
  // before it.
  const papers = await cutFirstAnswer(page, '**/api/consolidation/groups/*/papers');
  await save.click();
  await paper.getByLabel('Review reason').fill(WHY);
  await saveTwice(paper);
  for (const sent of [groups, papers]) expect(new Set(sent).size).toBe(1);
  expect(await owner.get('/consolidation/groups')).toHaveLength(1);

  await open();
  // There is one alone, or the press would fail.
  await press('Open reviewed paper');
  await dialog.getByText('Source snapshots').waitFor();
});

async function enterLine(page: Page, at: number, account: string, side: string, amount: string) {
  const line = page.getByRole('group', { name: `Elimination line ${at + 1}` });
  await line.locator('select').selectOption(account);
  await line.getByLabel(side).fill(amount);
}
