/*
 * Drives the app in a real browser to check the owner's figures in the director's view, the trend
 * summary and the board pack. Each test first lets trade post the same sale and two rents through
 * the API and then opens the page, so the expected amounts follow from those few postings. Dates
 * are counted back from the business day, and a month's first day gets its own expected profit.
 * Downloads are read back as CSV or PDF to check their names and contents.
 */
import { buffer, text } from 'node:stream/consumers';
import { PDFDocument } from 'pdf-lib';
import type { Page } from 'playwright-core';
import { expect } from 'vitest';
import { businessDay, type Shop, test } from './harness.ts';

/**
 * A date without a time parses as midnight UTC and toISOString writes UTC too, so whole days come
 * off without a shift from the local zone or summer time.
 */
const dayBefore = (days: number) => new Date(Date.parse(businessDay()) - days * 86_400_000).toISOString().slice(0, 10);

/** Sold for 30,000 and paid 12,000 of rent, 150,000 of it by the accountant a moment ago. */
async function trade({ owner, server }: Shop) {
  // The cost of 200 against the price of 300 sets the gross margin: (30,000 - 20,000) / 30,000 =
  // 33.3%.
  const { id: product_id } = await owner.post('/products', { name: 'Rice', opening_qty: '900', purchase_price: '200' });
  const items = [{ product_id, qty: '100', unit_price: '300' }];
  await owner.post('/sales', { amount_received: '30000', items });
  const accounts: { id: string; code: string }[] = await owner.get('/accounts');
  const idOf = (code: string) => accounts.find((account) => account.code === code)?.id;
  const spend = (date: string, amount: string) => ({
    date,
    memo: 'Rent',
    lines: [
      { account_id: idOf('6000'), debit: amount, credit: '0' },
      { account_id: idOf('1000'), debit: '0', credit: amount },
    ],
  });
  await owner.post('/journal', spend(dayBefore(1), '2000'));
  // This rent has to come from somebody other than the owner and exceed 100,000 to count as a
  // large entry. The owner's own 2,000 fails on both counts, so the view speaks of 1 entry.
  const accountant = await server.hire(owner, 'accountant');
  await accountant.post('/journal', spend(businessDay(), '150000'));
}

const view = (page: Page) => page.locator('#directorView');

test('the director sees the month against the targets, and signs off what others have posted', async ({ shop }) => {
  await trade(shop);
  const page = await shop.open();
  const large = view(page).getByRole('button', { name: '1 entry above PKR 100,000 by others in 7 days' });
  await large.click();
  await page.locator('.large-entries').getByText('150,000.00').waitFor();
  await page.getByRole('button', { name: 'Mark reviewed' }).click();
  await view(page).getByText('No large entries by others in 7 days').waitFor();

  const margin = view(page).locator('.dfig', { hasText: 'Gross margin' });
  // The class ends in g here and in r once the target is 50, because 33.3% falls short of that.
  await expect.poll(() => margin.locator('.dval').getAttribute('class')).toBe('dval g');
  await view(page).getByRole('button', { name: 'Edit targets' }).click();
  await page.getByLabel('Gross margin at least (%)').fill('50');
  await page.getByRole('button', { name: 'Save' }).click();
  await margin.getByText('Gross margin at least 50%').waitFor();
  expect(await margin.locator('.dval').getAttribute('class')).toBe('dval r');

  await page.context().setOffline(true);
  await view(page).getByText('Large entries · Needs a connection').waitFor();
  expect(await margin.innerText()).toContain('33.3%');
});

test('the trends show the days that somebody chooses, and leave as a file', async ({ shop }) => {
  await trade(shop);
  const page = await shop.open();
  const summary = page.locator('#managementPeriodSummary');
  const lineOf = async (label: string) => {
    // What comes in above them may push the charts out of sight again before they are drawn.
    await page.locator('#dashCharts').scrollIntoViewIfNeeded();
    // Gives undefined while the line is not drawn yet, so a poll on it tries again instead of
    // failing.
    return (await summary.locator('.trend-line', { hasText: label }).locator('b').allInnerTexts())[0];
  };
  await expect.poll(() => lineOf('Money out')).toBe('152,000.00');

  await page.fill('#trendFrom', dayBefore(40));
  await page.click('#trendApply');
  await page.getByText('Choose a date range of up to 31 days').waitFor();
  // Yesterday holds only the owner's rent of 2,000. The sale and the 150,000 fall on the business
  // day, so cash closes at -2,000.
  await summary.getByRole('button', { name: 'Last day' }).click();
  await expect.poll(() => lineOf('Money out')).toBe('2,000.00');
  expect(await lineOf('Cash / bank closing')).toBe('-2,000.00');
  expect(await page.inputValue('#trendFrom')).toBe(dayBefore(1));

  // The wait starts before the click, since a download that began earlier than the wait would be
  // missed.
  const file = page.waitForEvent('download');
  await summary.getByRole('button', { name: 'Export summary CSV' }).click();
  const download = await file;
  expect(download.suggestedFilename()).toBe(`Management_summary_${dayBefore(1)}_${dayBefore(1)}.csv`);
  // The byte order mark would otherwise stick to the first heading. The empty slot skips the row
  // between the headings and the expenses.
  const [head, , spent] = (await text(await download.createReadStream())).replace(/^\uFEFF/, '').split(/\r?\n/);
  expect(head).toBe('From,To,Currency,Metric,Amount,PreviousFrom,PreviousTo,PreviousAmount');
  expect(spent?.replaceAll('"', '')).toBe(
    `${dayBefore(1)},${dayBefore(1)},PKR,Expenses,2000.00,${dayBefore(2)},${dayBefore(2)},0.00`,
  );
});

test('a month goes to the board: page by page on the screen, then as one paper, with what the owner has to say', async ({
  shop,
}) => {
  await trade(shop);
  await shop.owner.post('/customers', { name: 'Ayesha', opening_balance: '1250.50' });
  const page = await shop.open();
  await view(page).getByRole('button', { name: 'Open the board pack' }).click();
  const month = page.getByLabel('Month', { exact: true });
  await month.fill(businessDay().slice(0, 7));
  // The locator is looked up afresh at each use, so it follows whichever page is showing after
  // Next.
  const pack = page.locator('#bpBody .bp-page:not([hidden])');
  // On the first of a month, yesterday's rent belongs to the one before.
  const profit = businessDay().endsWith('-01') ? '-140,000.00' : '-142,000.00';
  await pack.locator('.kpi', { hasText: 'Net profit' }).getByText(profit).waitFor();
  const next = page.getByRole('button', { name: 'Next' });
  for (const said of [
    'Closing cash and bank',
    'Gross profit',
    'Assets equal liabilities plus equity.',
    'Who owes us',
  ]) {
    await next.press('Enter');
    await pack.getByText(said).first().waitFor();
  }
  // She owes it from before the first invoice.
  await pack.locator('tr', { hasText: 'Ayesha' }).getByText('1,250.50').waitFor();
  // Four steps led from the first page to the fifth, and two more lead to the seventh, which
  // matches the page count of the PDF.
  await next.press('Enter');
  await next.press('Enter');

  const field = page.getByLabel('Notes for the board');
  // Typed key by key, because fill would replace the whole value and hide a loss of text or focus
  // when the new customer arrives halfway.
  await field.pressSequentially('Rent was paid ahead');
  // Something is sold elsewhere meanwhile.
  await shop.owner.post('/customers', { name: 'Bilal' });
  await field.pressSequentially(' until June');
  expect(await field.inputValue()).toBe('Rent was paid ahead until June');

  for (const [button, ending] of [
    ['Share PDF', ''],
    ['اردو PDF', '-ur'],
  ]) {
    const file = page.waitForEvent('download');
    await page.getByRole('button', { name: String(button) }).click();
    const paper = await file;
    expect(paper.suggestedFilename()).toBe(`board-pack-${businessDay().slice(0, 7)}${ending}.pdf`);
    const pdf = await PDFDocument.load(await buffer(await paper.createReadStream()));
    expect(pdf.getPageCount()).toBe(7);
  }
});
