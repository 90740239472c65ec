/*
 * Opens the financial statements over small books with known figures and checks that they follow
 * what is posted and which dates are typed. openTrade sets up the customers, the goods and the
 * sale; report and row then look inside the page that is switched on at the moment, so the same
 * helpers serve one statement after the other. The expected amounts all derive from openTrade and
 * from what a test posts afterwards.
 */
import type { Page } from 'playwright-core';
import { expect } from 'vitest';
import { businessDay, openByMenu, type Shop, test } from './harness.ts';

/** A shop that sold for 300 on credit what had cost 200, and whose other customer has paid 75 ahead. */
async function openTrade({ owner }: Shop) {
  const { id: ali } = await owner.post('/customers', { name: 'Ali' });
  const { id: zahid } = await owner.post('/customers', { name: 'Zahid' });
  const { id: rice } = await owner.post('/products', { name: 'Rice', opening_qty: '10', purchase_price: '100' });
  // The figures below come from here: 2 × 150 = 300 in sales less 2 × 100 = 200 in cost leaves a
  // profit of 100, and 300 owed less the 75 paid ahead leaves 225 in receivables.
  const items = [{ product_id: rice, qty: '2', unit_price: '150' }];
  await owner.post('/sales', { customer_id: ali, payment_method: 'credit', items });
  await owner.post('/payments', { party_id: zahid, amount: '75' });
  return { ali };
}

/**
 * Changing the hash moves within the loaded page, so nothing is loaded anew as page.goto to
 * another address would do.
 */
async function goTo(page: Page, address: string) {
  await page.evaluate((to) => {
    location.hash = to;
  }, address);
}

const report = (page: Page) => page.locator('.page.on .stmt-head');
/**
 * Takes the cells of the first row that contains the name, as the name may occur in further rows
 * too.
 */
const row = (page: Page, name: string) => page.locator('.page.on tr', { hasText: name }).first().locator('td');

test('each statement opens from the menu as itself, and follows the books and the days that are typed', async ({
  shop,
}) => {
  await openTrade(shop);
  const page = await shop.open();
  const menu = (id: string) => openByMenu(page, id);
  await menu('balancesheet');
  await row(page, 'Customer credits / advances').getByText('75.00').waitFor();
  await page.locator('.page.on').getByRole('tab', { name: 'Trial Balance' }).click();
  await report(page).getByText('In balance').waitFor();
  await menu('balancesheet');
  await report(page).getByText('Assets = Liabilities + Equity').waitFor();

  await menu('profitloss');
  await row(page, 'Net profit').getByText('100.00').waitFor();
  const from = page.locator('.page.on #plFrom');
  await from.focus();
  // One key after the other, while each complete date is already being read.
  await page.keyboard.type('01022025', { delay: 120 });
  // The keys are month, day and year. While the year is typed, the field already holds complete
  // dates such as the year 2 or 20, and each may start a reading. The focus check below fails if
  // such a redraw replaces the field under the typist.
  await report(page).getByText('2 Jan 2025 – ').waitFor();
  expect(await from.evaluate((field) => field === document.activeElement)).toBe(true);
  await page.locator('.page.on #plCompare').selectOption('previous-year');
  await page.locator('.page.on').getByText('Prior period: 2 Jan 2024').waitFor();

  await shop.owner.post('/expenses', { amount: '30', payment_method: 'cash', expense_date: businessDay() });
  // The expense was posted outside this page, so the event tells it to read again: 100 − 30 = 70.
  await page.evaluate(() => dispatchEvent(new CustomEvent('zarlen:remote-change')));
  await row(page, 'Net profit').getByText('70.00').waitFor();

  // While it is read anew after each sale, what is on the screen can be taken along.
  let isSlow = true;
  // Holds each reading of the profit and loss, looking every 50 ms whether it may go on. The event
  // below starts such a reading, so the export has to work from the figures already on the screen.
  await page.route('**/api/ledger/pl?*', async (route) => {
    while (isSlow) await new Promise((done) => setTimeout(done, 50));
    await route.continue();
  });
  await page.evaluate(() => dispatchEvent(new CustomEvent('zarlen:remote-change')));
  const saved = page.waitForEvent('download');
  await page.locator('.page.on').getByRole('button', { name: 'Export' }).click();
  await page.locator('.page.on').getByRole('menuitem', { name: 'Excel' }).click();
  expect((await saved).suggestedFilename()).toBe(`Profit_and_Loss_2025-01-02 to ${businessDay()}.xlsx`);
  // Lets the held readings finish; without it they would go on waiting while the test moves to
  // other pages.
  isSlow = false;

  await menu('trialbalance');
  // An emptied date must take the figures away and lock the export, so that no file can be made
  // for a day that is not stated.
  await page.locator('.page.on #tbAsOf').fill('');
  await page.getByText('No report figures are shown until the dates are corrected.').waitFor();
  expect(await page.locator('.page.on').getByRole('button', { name: 'Export' }).isDisabled()).toBe(true);
  await page.locator('.page.on #tbAsOf').fill(businessDay());
  await page.locator('.page.on').getByRole('link', { name: 'Accounts Receivable' }).click();
  await row(page, 'Period totals').getByText('225.00').waitFor();
  await page.locator('.page.on').getByRole('link', { name: 'Open journal entry' }).first().click();
  await page.getByRole('dialog').getByText('Accounts Receivable').first().waitFor();
  await page.keyboard.press('Escape');

  await page.locator('.page.on').getByRole('tab', { name: 'Audit Trail' }).click();
  // The number is typed in small letters and must still find exactly one record.
  await page.locator('#auditSearch').fill('inv-000001');
  await expect.poll(() => page.locator('[data-logs] [data-record]').count()).toBe(1);
});

test('an asset is worn down month by month and disposed of, and customers age as the ledger says', async ({ shop }) => {
  const { ali } = await openTrade(shop);
  // The module is switched on before the page opens, so the menu entry for the assets is there
  // when it is looked for.
  await shop.owner.post('/modules/enable', { modules: ['advanced-accounting'] });
  const page = await shop.open();
  await openByMenu(page, 'assetsregister');
  await page.getByRole('button', { name: 'Add Asset' }).click();
  const dialog = page.getByRole('dialog');
  await dialog.getByLabel('Asset name').fill('Van');
  await dialog.getByLabel('Original cost').fill('1200');
  // A cost of 1200 over 12 months is 100 a month, so one run of depreciation leaves the 1,100.00
  // expected below.
  await dialog.getByLabel('Useful life').fill('12');
  // An asset action takes two steps, a review inside the dialog and a confirmation that is looked
  // for on the whole page. Adding, depreciating and disposing all go through it.
  const confirm = async () => {
    await dialog.getByRole('button', { name: 'Review and confirm' }).click();
    await page.getByRole('button', { name: 'Confirm asset action' }).click();
  };
  await confirm();
  await page.getByRole('button', { name: 'Run Depreciation: Van' }).click();
  await confirm();
  await row(page, 'Van').getByText('1,100.00').waitFor();
  await row(page, 'Van').getByText('More', { exact: true }).click();
  await page.getByRole('button', { name: 'Dispose: Van' }).click();
  await dialog.getByLabel('What it brought').fill('1000');
  await dialog.getByLabel('Proceeds account').selectOption({ index: 1 });
  await confirm();
  // The disposed van leaves the list as it is first shown, and is found again under the status
  // chosen next.
  await page.getByText('No fixed assets yet.').waitFor();
  await page.locator('.page.on').getByLabel('Status').selectOption('disposed');
  await page.getByRole('link', { name: 'Open disposal journal' }).waitFor();

  await goTo(page, '#/aging-reports');
  await page.locator('.page.on .stmt-subtotal').getByText('225.00').first().waitFor();
  // Ali's 25 brings 225 down to 200. The test sends no event here, so the open page has to learn
  // of the payment by itself.
  await shop.owner.post('/payments', { party_id: ali, amount: '25' });
  await page.locator('.page.on .stmt-subtotal').getByText('200.00').first().waitFor();
  await page.locator('.page.on #agingDay').fill('2020-01-01');
  await page.getByText('No outstanding charges at this closing date.').waitFor();
});

test('a phone, which has no printer, shares a statement as a page, and a cancelled export is not called done', async ({
  shop,
}) => {
  await openTrade(shop);
  const page = await shop.open({ phone: true, signedIn: false });
  await page.fill('#inEmail', shop.owner.email);
  await page.fill('#inPass', shop.owner.password);
  await page.press('#inPass', 'Enter');
  await openByMenu(page, 'profitloss');
  await row(page, 'Net profit').getByText('100.00').waitFor();
  await page.locator('.page.on').getByRole('button', { name: 'Export' }).click();
  await page.locator('.page.on').getByRole('menuitem', { name: 'PDF' }).click();
  // Sharing ends outside the page, so the test object is polled until one shared file has been
  // recorded.
  await expect.poll(() => page.evaluate(() => ZarlenPhoneTest?.shared.length)).toBe(1);
  const [shared] = await page.evaluate(() => ZarlenPhoneTest?.shared ?? []);
  expect(shared?.title).toBe('Profit & Loss.html');
  // The file arrives as base64. It is decoded to search its text, and then loaded into a fresh
  // page to show that it can be read on its own.
  const sheet = Buffer.from(String(shared?.contents[0]), 'base64').toString();
  expect(sheet).toMatch(/Corner shop.*Net profit.*100\.00/s);
  const reader = await page.context().newPage();
  await reader.setContent(sheet);
  await reader.getByText('Net profit').waitFor();
  await reader.close();

  await openByMenu(page, 'statementnotes');
  await page.fill('.page.on [name="from"]', '2025-01-01');
  await page.fill('.page.on [name="to"]', businessDay());
  // Makes the sharing fail as a cancelled one would, so the page has to say that nothing was
  // exported instead of reporting success.
  await page.evaluate(() => ZarlenPhoneTest?.fail('share cancelled'));
  await page.getByRole('button', { name: 'Export journals for your accountant' }).click();
  await page.getByText('Nothing was exported.').waitFor();
});
