/*
 * Checks in a real browser what a search result opens, and that the record is read anew from the
 * server, not repeated from the search. The first test calls `kit.openSearchRecord` directly on a
 * page holding one button, so each kind of record and each failure can be provoked with a chosen
 * row. The second goes through the whole app: it searches, opens a record, goes back, and searches
 * again while the search route fails.
 */
import { expect } from 'vitest';
import { openShop } from '../server/ledger/device.ts';
import { businessDay, test } from './harness.ts';
import { openScreen } from './screen-kit.ts';

test('a search result is read again, and says when it is not what was found', async ({ shop }) => {
  const { id } = await shop.owner.post('/customers', { name: 'Ayesha', phone: '0300 1234567' });
  const page = await openScreen(shop, '<button id="result">Ayesha</button>');
  // The defaults give the saved customer, read online. Each later call changes just what it is
  // about, so `open('suppliers')` asks for a supplier under the id of a customer.
  const open = (
    kind: 'customers' | 'suppliers' | 'accounts' | 'journals',
    source: 'online' | 'local' = 'online',
    record = id,
  ) =>
    page.evaluate(
      (row) => {
        const business = {} as NonNullable<typeof __ZARLEN_ME__>;
        const get = async (path: string, options: RequestInit) => (await fetch(`/api${path}`, options)).json();
        // The button needs the focus before the dialog opens, because the test expects it there
        // again after Escape.
        document.getElementById('result')?.focus();
        kit.openSearchRecord({ ...row, label: 'Ayesha' }, { get, context: () => business, generation: () => 1 });
      },
      { id: record, kind, source },
    );
  const dialog = page.getByRole('dialog', { name: 'Ayesha' });

  await open('customers');
  await dialog.getByText('Current selected record · ').waitFor();
  expect(await dialog.locator('dl').innerText()).toMatch(/Name\s+Ayesha\s+Phone\s+0300 1234567/);
  await page.keyboard.press('Escape');
  await dialog.waitFor({ state: 'detached' });
  expect(await page.evaluate(() => document.activeElement?.id)).toBe('result');

  const accounts: { id: string; code: string }[] = await shop.owner.get('/accounts');
  // An account that isn't found becomes an empty string through the defaults, which keeps both ids
  // plain strings for the journal lines.
  const [cash = '', capital = ''] = ['1000', '3000'].map((code) => accounts.find((one) => one.code === code)?.id);
  await open('accounts', 'online', cash);
  await dialog.getByText('Current selected record · ').waitFor();
  expect(await dialog.locator('dl').innerText()).toMatch(/Code\s+1000\s+Name\s+Cash in Hand/);
  // Debit and credit are both 500, so the entry balances.
  const lines = [
    { account_id: cash, debit: '500' },
    { account_id: capital, credit: '500' },
  ];
  const journal = await shop.owner.post('/journal', { memo: 'Opening cash', lines });
  await open('journals', 'online', journal.id);
  await dialog.getByText('Current selected record · ').waitFor();
  expect(await dialog.locator('dl').innerText()).toMatch(
    /Debit\s+1000 Cash in Hand · 500.00\s+Credit\s+3000 .* · 500.00/,
  );

  // The id exists, but as a customer. The dialog must say so in an alert and offer another try,
  // not show the customer as a supplier.
  await open('suppliers');
  const problem =
    'Current record unavailable: Selected party type has changed. The search result is not a confirmation.';
  await dialog.getByRole('alert').getByText(problem).waitFor();
  await dialog.getByRole('button', { name: 'Retry' }).waitFor();
  await open('customers', 'local');
  await dialog.getByText('Local search record on this device').waitFor();
  expect(await dialog.locator('dl').innerText()).toMatch(/Record type\s+customers/);
  // `count()` doesn't wait, so the dialog has to be gone as soon as the event has been handled.
  await page.evaluate(() => dispatchEvent(new Event('zarlen:session-cleared')));
  expect(await dialog.count()).toBe(0);
});

test('a search goes on after a record, and finds a sale as a sale when the server cannot search', async ({ shop }) => {
  const { till, sale } = await openShop(shop.owner);
  const sold = sale('2', { sale_date: businessDay() });
  await till.do(['sale', sold]);
  const { invoice_no: number } = await shop.owner.get(`/sales/${sold.id}`);
  const page = await shop.open({ width: 360 });
  await page.locator('#dodevaVhell:not(.locked)').waitFor();
  const figures = page.locator('#p-dashboard').getByText('300.00').first();
  await figures.waitFor();
  const search = async (text: string) => {
    const sign = page.getByRole('button', { name: 'Search', exact: true });
    // `isVisible()` answers at once. Where the field already stands open there may be no button to
    // press, and a plain click would wait for it in vain.
    if (await sign.isVisible()) await sign.click();
    await page.getByRole('combobox', { name: 'Search records' }).fill(text);
    await page.getByRole('option', { name: text }).first().click();
  };

  // Back from a record, the results stand below the field again.
  await search('Ayesha Traders');
  await page.locator('#p-selectedrecord.on').waitFor();
  await page.goBack();
  await page.getByRole('option', { name: 'Ayesha Traders' }).first().waitFor();
  expect(await page.getByRole('combobox', { name: 'Search records' }).isVisible()).toBe(true);

  shop.expectError(/status of 500/);
  // Just the search fails; other requests still reach the server. The invoice must therefore be
  // found without the server's search and still open as an invoice.
  await page.route('**/api/search*', (route) => route.fulfill({ status: 500 }));
  await search(number);
  await page.getByRole('dialog', { name: `Invoice ${number}` }).waitFor();
});
