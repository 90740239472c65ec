/*
 * Follows one payment reminder on a narrow screen from its draft, through a save whose answer is
 * lost, to its cancellation. The sheet on the page writes and shows the reminder, while the
 * owner's API calls set the debt, count what was kept and let a payment in behind the page's back.
 */
import { expect } from 'vitest';
import { test } from './harness.ts';

test('a reminder whose answer was lost is kept once, and never asks for what was paid since', async ({ shop }) => {
  const { owner } = shop;
  const { id: party_id } = await owner.post('/customers', { name: 'Ayesha', opening_balance: '1250.50' });
  shop.expectError(/ERR_FAILED|Failed to fetch/);
  const page = await shop.open({ width: 360 });
  await page.locator('#dodevaVhell:not(.locked)').waitFor();
  await page.evaluate(() => ZarlenOpeningBooks?.go?.('parties'));
  await page.locator('#dailyParties [data-daily="remind"]').click();
  const sheet = page.locator('#dailyReminderReview');
  await sheet.getByLabel('Message language').selectOption('ur');
  // The suggested text takes its amount from the opening balance. `\s` accepts a no-break space
  // between currency and figure as well as a plain one.
  expect(await sheet.locator('textarea').inputValue()).toMatch(/^السلام علیکم Ayesha،.* PKR\s1,250\.50۔/);
  await sheet.locator('textarea').fill('Please pay PKR 1250.50 by Friday');
  await sheet.getByLabel('Schedule for review').fill('2027-03-05T09:30');
  await sheet.getByRole('button', { name: 'Review scheduled drafts' }).click();
  // The first button is the one that stays: the typed text is still there afterwards.
  await page.getByRole('dialog', { name: 'Leave this draft?' }).getByRole('button').first().click();
  expect(await sheet.locator('textarea').inputValue()).toBe('Please pay PKR 1250.50 by Friday');

  // The server keeps the reminder, but the page gets no answer, however often it asks, until the
  // handler is removed.
  await page.route('**/api/reminders', async (route) => {
    await route.fetch();
    await route.abort();
  });
  await sheet.getByRole('button', { name: 'Schedule WhatsApp draft' }).click();
  await sheet.getByText('It isn’t known whether this was saved:').waitFor();
  // Must come before the retry, whose answer would otherwise be lost as well.
  await page.unroute('**/api/reminders');
  await sheet.getByRole('button', { name: 'Try again' }).click();
  await sheet.getByText('Kept for later. Nothing was sent yet.').waitFor();
  const { rows } = await owner.get('/reminders');
  // Saved twice, kept once: the list has exactly one entry.
  expect(rows).toEqual([expect.objectContaining({ party_id, amount: '1250.50', status: 'scheduled' })]);

  await sheet.getByRole('button', { name: 'Review scheduled drafts' }).click();
  await sheet.getByRole('button', { name: 'Review and share' }).click();
  await expect.poll(() => sheet.locator('textarea').inputValue()).toBe('Please pay PKR 1250.50 by Friday');
  // The customer pays in another room.
  await owner.post('/payments', { party_id, amount: '0.50' });
  await sheet.getByRole('button', { name: 'Close', exact: true }).click();
  await page.evaluate(() => ZarlenOpeningBooks?.go?.('collections'));
  await page.getByRole('button', { name: 'Review scheduled drafts' }).click();
  await sheet.getByRole('button', { name: 'Review and share' }).click();
  // 1250.50 less the 0.50 just paid leaves 1250.00, but the kept message still asks for 1250.50.
  await sheet.getByText('Another amount is owed now than the message says').waitFor();
  await sheet.getByRole('button', { name: 'Cancel schedule' }).click();
  await sheet.getByText('cancelled').waitFor();
  expect((await owner.get('/reminders')).rows).toEqual([expect.objectContaining({ status: 'cancelled' })]);
});
