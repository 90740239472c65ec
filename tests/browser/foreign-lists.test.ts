/*
 * Brings in workbooks such as other programs write, and checks that the app asks where the
 * contents leave room for doubt. Each workbook is built in memory and handed to the page as a
 * file, after which the test answers the questions and imports. The first list is also checked in
 * the trial balance, the statement by the message on the page.
 */
import { expect } from 'vitest';
import { xlsxBytes } from '../../public/services/files/xlsx-writer.ts';
import { test } from './harness.ts';

test('whoever brings a list of another program says which sheet it is, and who owes whom', async ({ shop }) => {
  const page = await shop.open({ width: 360 });
  await page.locator('#dodevaVhell:not(.locked)').waitFor();
  await page.evaluate(() => ZarlenOpeningBooks?.go?.('settings'));
  const people = [
    { Party: 'Mills', Balance: '500.00', Type: 'Dr', City: 'Lahore' },
    { Party: 'Gulberg', Balance: '70.00', Type: 'Dr', City: 'Lahore' },
  ];
  const workbook = xlsxBytes([
    { name: 'Customers', rows: [{ Party: 'Ali', Phone: '0300-1' }] },
    { name: 'Suppliers', rows: people },
  ]);
  // Waits for the file dialog before the click, because one that opens earlier than the waiting
  // starts would be missed.
  const [picker] = await Promise.all([
    page.waitForEvent('filechooser'),
    page.locator('[data-imp="suppliers"]').click(),
  ]);
  await picker.setFiles({ name: 'people.xlsx', mimeType: '', buffer: Buffer.from(workbook) });
  // The sheet of customers comes first in the workbook, so the right one has to be picked by hand.
  await page.getByRole('radio', { name: 'Suppliers' }).check();
  await page.getByRole('button', { name: 'Continue' }).click();
  // Dr doesn't tell whether the supplier owes or is owed. The answer is given for Mills and holds
  // for Gulberg, too.
  await page.getByRole('radio', { name: 'You owe Mills 500' }).check();
  await page.getByRole('button', { name: 'Import 2 rows' }).click();
  await page.locator('#toast', { hasText: '2 added' }).waitFor();
  const { rows } = await shop.owner.get('/ledger/trial-balance');
  // 500.00 and 70.00 both stand as owed, as a credit of 570.00.
  expect(rows.find(({ code }: { code: string }) => code === '2000')).toMatchObject({ net_credit: '570.00' });
});

test('a statement comes in as a workbook, and whoever brings it says which day is meant', async ({ shop }) => {
  const { id } = await shop.owner.post('/bank-accounts', { name: 'Meezan', code: '1015', currency: 'PKR' });
  const page = await shop.open({ path: `/app.html#/reconciliation?tab=import&account=${id}` });
  const rows = [{ Date: '3/1/2026', Text: 'Sale', Amount: '1,250.50' }];
  const file = { name: 'bank.xlsx', mimeType: '', buffer: Buffer.from(xlsxBytes([{ rows }])) };
  await page.getByLabel('Statement file').setInputFiles(file);
  await page.getByLabel('Date format').selectOption('MM/DD/YYYY');
  // The same amount as in the row, but written with a point for thousands and a comma for
  // decimals.
  await page.getByLabel('Balance after the last row').fill('1.250,50');
  await page.getByRole('button', { name: 'Preview', exact: true }).click();
  await page.getByText('Which day is in line 2?').waitFor();
  // 3/1/2026 can be 3 January or 1 March. Even with a date format chosen, nothing can be imported
  // until the day is confirmed.
  expect(await page.getByRole('button', { name: 'Import 1 row' }).isDisabled()).toBe(true);
  await page.getByRole('button', { name: 'It is 3 Jan 2026' }).click();
  await page.getByRole('button', { name: 'Import 1 row' }).click();
  await page.getByText('Imported 1 line').first().waitFor();
});
