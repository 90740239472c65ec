import { expect } from 'vitest';
import { businessDay, test } from './harness.ts';

test('an owner adds a tax code and its rate, and the page knows what holds today', async ({ shop }) => {
  const page = await shop.open({ width: 360 });
  await page.locator('#dodevaVhell:not(.locked)').waitFor();
  await page.evaluate(() => ZarlenOpeningBooks?.go?.('systemsettings'));
  const press = (name: string) => page.getByRole('button', { name, exact: true }).filter({ visible: true }).click();
  await page.locator('summary', { hasText: 'Accounting & Taxes' }).filter({ visible: true }).click();
  await press('Rate');
  await page.getByText('Add a tax code first').first().waitFor();

  await press('Tax code');
  await page.getByLabel('Code', { exact: true }).fill(' gst ');
  await press('Save Tax Code');
  await page.getByText('0 of 1 tax code enforced').waitFor();
  await press('Tax code');
  await page.getByLabel('Code', { exact: true }).fill('GST');
  await press('Save Tax Code');
  await page.getByRole('alert').getByText('There is a tax code of this name already.').waitFor();
  await page.getByLabel('Code', { exact: true }).fill('VAT');
  await press('Save Tax Code');
  await page.getByText('0 of 2 tax codes enforced').waitFor();

  await press('Rate');
  await page.getByRole('spinbutton', { name: 'Rate (%)', exact: true }).fill('8.375');
  await press('Save Rate');
  const rule = page.getByRole('row', { name: /GST/ }).filter({ visible: true });
  await rule.getByText('current').waitFor();
  expect(await rule.textContent()).toContain('8.375%');
  // The card that reviews it shows it without being asked.
  await page.getByText('Record rule review').waitFor();
  expect(await shop.owner.get('/tax/rates')).toMatchObject([
    { tax_code: 'GST', rate_ppm: '83750', valid_from: businessDay(), valid_to: null },
  ]);
});
