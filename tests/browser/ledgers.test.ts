/*
 * Compares the money shown on the owner's pages with the server's ledger, after posting records
 * whose sums can be followed by hand. Each test posts through the API first and opens the page
 * afterwards, so the figures must have come from the server. Tables are read as plain rows of
 * text, and polled where a page may still be filling. The first test follows amounts from cash
 * book to ledger, entry and document and then through the whole chart; the second deals with money
 * in an inactive account.
 */
import type { Page } from 'playwright-core';
import { expect } from 'vitest';
import { businessDay, test } from './harness.ts';

/**
 * The optional calls make this do nothing while the page's navigation isn't there. Callers
 * therefore wait for the unlocked shell first.
 */
const go = (page: Page, id: string) => page.evaluate((to) => ZarlenOpeningBooks?.go?.(to), id);
/**
 * The id of the page that is on, or `undefined` if there is none.
 */
const shown = (page: Page) => page.evaluate(() => document.querySelector('.page.on')?.id);

/** The cells of a table's rows, as they are read. */
const cells = (page: Page, table: string) =>
  page
    .locator(`${table} tbody tr`)
    .evaluateAll((rows) =>
      rows.map((row) =>
        [...(row as HTMLTableRowElement).cells].map((cell) => cell.textContent.replace(/\s+/g, ' ').trim()),
      ),
    );

// The figures: 1,250.55 owed at first, less 75.25 paid, plus a sale of 3 × 33.35 = 100.05, leaves
// 1,275.35. Of the 75.25 in cash, 50.50 goes to the bank and 24.75 stays.
test('what is in the drawer, what an account holds and who owes agree with the server, line by line to the document', async ({
  shop,
}) => {
  const { owner } = shop;
  const { id: ayesha } = await owner.post('/customers', { name: 'Ayesha', opening_balance: '1250.55' });
  await owner.post('/customers', { name: 'Bilal', opening_balance: '0' });
  await owner.post('/suppliers', { name: 'Karim Mills', opening_balance: '90000' });
  const { id: product_id } = await owner.post('/products', { name: 'Rice', opening_qty: '100', purchase_price: '5' });
  const sell = (terms: object, qty: string) =>
    owner.post('/sales', { ...terms, items: [{ product_id, qty, unit_price: '33.35' }] });
  // Sold on credit and due long ago, so that this amount stands in another column of the debtors
  // than the opening balance.
  await sell({ customer_id: ayesha, due_date: '2020-03-09' }, '3');
  await owner.post('/payments', { party_id: ayesha, amount: '75.25' });
  const accounts: { code: string; id: string }[] = await owner.get('/accounts');
  // Gives `undefined` for a code that the chart doesn't have.
  const account_id = (code: string) => accounts.find((account) => account.code === code)?.id;
  await owner.post('/journal', {
    date: businessDay(),
    memo: 'Taken to the bank',
    lines: [
      { account_id: account_id('1010'), debit: '50.5' },
      { account_id: account_id('1000'), credit: '50.5' },
    ],
  });

  const page = await shop.open();
  await page.locator('#dodevaVhell:not(.locked)').waitFor();
  await go(page, 'cashbook');
  await expect
    .poll(() => cells(page, '#cashTable'))
    .toEqual([
      ['Cash in Hand 1000', 'Bank & Cash', '24.75'],
      ['Bank Account 1010', 'Bank & Cash', '50.50'],
      ['Total liquid', '75.25'],
    ]);

  await page.getByRole('button', { name: 'Cash in Hand' }).click();
  await expect.poll(() => shown(page)).toBe('p-ledger');
  expect(await page.locator('#ledPick').inputValue()).toBe('ac:1000');
  const ledger = await cells(page, '#ledTable');
  // The last three cells are money in, money out and the balance after it. The last row holds the
  // totals, 75.25 less 50.50.
  expect(ledger.map((row) => row.slice(-3))).toEqual([
    ['75.25', '—', '75.25'],
    ['—', '50.50', '24.75'],
    ['75.25', '50.50', '24.75'],
  ]);
  // The last entry is the transfer, so its dialog must also name the other account, 1010.
  await page.locator('#ledTable [data-entry]').last().click();
  const entry = page.getByRole('dialog');
  await entry.getByText('1010 · Bank Account').waitFor();
  await entry.getByRole('button', { name: 'Close' }).click();

  // What a customer owes is the same in her ledger, in the list of debtors and on the server.
  await go(page, 'debtors');
  // The payment has reduced the opening balance, 1,250.55 − 75.25 = 1,175.30, and not the overdue
  // sale. Bilal owes nothing and has no row.
  await expect
    .poll(() => cells(page, '#debTable'))
    .toEqual([
      [expect.stringContaining('Ayesha'), '1,175.30', '—', '—', '100.05', '1,275.35'],
      ['Total', '1,175.30', '0.00', '0.00', '100.05', '1,275.35'],
    ]);
  await page.locator('#debTable').getByRole('button', { name: 'Ayesha' }).click();
  await expect.poll(() => page.locator('#ledClose').textContent()).toBe('1,275.35');
  expect(await page.locator('#ledOpen').textContent()).toBe('1,250.55');

  // From the line to the sale, and back to the line.
  await page.locator('#ledTable tr', { hasText: '100.05' }).first().locator('[data-entry]').click();
  await entry.getByRole('button', { name: 'View document' }).click();
  // The price of one unit appears in the document alone; the ledger line shows the total of
  // 100.05.
  await page.getByRole('dialog').getByText('PKR 33.35').waitFor();
  expect(await page.getByText('cannot be opened').count()).toBe(0);
  // Two steps back, one for each thing that was opened above the ledger. The words only say which.
  for (const _ of ['the invoice', 'the list below it']) await page.evaluate(() => ZarlenDismissal?.back());
  await expect.poll(() => shown(page)).toBe('p-ledger');
  expect(await page.locator('#ledClose').textContent()).toBe('1,275.35');

  // Every account of the chart, as the server has it.
  await go(page, 'coa');
  const { rows }: { rows: Record<'code' | 'net_debit' | 'net_credit', string>[] } = await owner.get(
    `/ledger/trial-balance?as_of=${businessDay()}`,
  );
  // Rows with another number of cells are not accounts, and are left out.
  const chart = (await cells(page, '#coaTable')).filter(({ length }) => length === 4);
  // Commas are taken out, because `Number` would turn "1,275.35" into NaN.
  const balances = new Map(chart.map(([code, , , balance = '']) => [code, balance.replaceAll(',', '')]));
  for (const { code, net_debit, net_credit } of rows) {
    // An account has its balance on one side. A debit of zero is falsy, so the credit is taken
    // then.
    const size = Number(net_debit) || Number(net_credit);
    // The sign is dropped, as the server tells the side by the column. An account that is missing
    // from the chart gives NaN and fails.
    expect([code, Math.abs(Number(balances.get(code)))]).toEqual([code, size]);
  }
  // With no rows the loop above would have checked nothing and still passed.
  expect(rows.length).toBeGreaterThan(5);

  // A second drawer counts as soon as there is one.
  await page.locator('#p-coa').getByRole('button', { name: 'New' }).click();
  const form = page.locator('#formSheet');
  await form.getByLabel('Sub-classification').selectOption('Bank & Cash');
  await form.getByLabel('Account name').fill('Petty Cash');
  await form.getByRole('button', { name: 'Save' }).click();
  await page.locator('#coaTable').getByRole('button', { name: 'Petty Cash' }).waitFor();
  // Until the account is stored, the form lies above the menu.
  await form.waitFor({ state: 'hidden' });
  await go(page, 'cashbook');
  await expect.poll(() => cells(page, '#cashTable')).toContainEqual(['Petty Cash 1020', 'Bank & Cash', '0.00']);
});

test('what is left in a till that was made inactive is still money, and its ledger opens', async ({ shop }) => {
  const { owner } = shop;
  const accounts: { code: string; id: string }[] = await owner.get('/accounts');
  const idOf = (code: string) => accounts.find((account) => account.code === code)?.id;
  const till = { code: '1017', name: 'Petty tin', type: 'Asset', parent_id: idOf('1000') };
  const { id } = await owner.post('/accounts', till);
  const lines = [
    { account_id: id, debit: '70' },
    { account_id: idOf('3000'), credit: '70' },
  ];
  // Posted while the account is still active; it is made inactive on the next line with the 70 in
  // it.
  await owner.post('/journal', { date: businessDay(), memo: 'Change', lines });
  await owner.put(`/accounts/${id}`, { ...till, active: false });
  // A second inactive account without any money, which must not appear among the liquid funds.
  const empty = { ...till, code: '1018', name: 'Empty tin' };
  await owner.put(`/accounts/${(await owner.post('/accounts', empty)).id}`, { ...empty, active: false });
  const page = await shop.open();
  await page.locator('#dodevaVhell:not(.locked)').waitFor();
  await go(page, 'cashbook');
  await expect.poll(() => page.locator('#cashSub').innerText()).toBe('70.00 liquid funds');
  // The dashboard says the same, twice.
  await go(page, 'dashboard');
  // Only the first and the last cell of each row are compared. The active accounts stay with 0.00,
  // the inactive one is there for its 70.00, and the empty inactive one is left out.
  await expect
    .poll(async () => (await cells(page, '#dashBank')).map((row) => [row[0], row.at(-1)]))
    .toEqual([
      ['Cash control', '0.00'],
      ['Bank control', '0.00'],
      ['Petty tin', '70.00'],
      ['Total liquid', '70.00'],
    ]);
  // The server's own briefing has to count the inactive account, too.
  expect((await owner.get('/reports/daily-briefing?lang=en')).snapshot.liquid_total).toBe('70.00');
  await go(page, 'cashbook');
  await page.getByRole('button', { name: 'Petty tin' }).click();
  await expect.poll(() => page.locator('#ledClose').textContent()).toBe('70.00');
});
