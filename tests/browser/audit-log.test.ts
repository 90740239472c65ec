/*
 * Builds a known history on the server as the owner, then reads it on the audit screen: by page,
 * by filter, and at last offline from the copy on the device. The exact counts that are expected
 * rest on the entries made at the start, so a change to that history changes the numbers further
 * down.
 */
import { expect } from 'vitest';
import { test } from './harness.ts';

const PIN = '482913';

test('who changed a price is found in the trail, page by page, and in its latest entries without a connection', async ({
  shop,
}) => {
  shop.expectError(/net::ERR_|status of 500|sync failed/i);
  const { owner } = shop;
  const rice = await owner.post('/products', { name: 'Rice 5 kg', selling_price: '1500' });
  await owner.put(`/products/${rice.id}`, { name: 'Rice 5 kg', selling_price: '1650' });
  // Only the name changes here and the price stays at 1650, so the filter for price changes must
  // find one entry and not two.
  await owner.put(`/products/${rice.id}`, { name: 'Rice 5 kg (new)', selling_price: '1650' });
  const [year] = await owner.get('/fiscal-periods');
  await owner.post(`/fiscal-periods/${year.id}/close`);
  await owner.post(`/fiscal-periods/${year.id}/reopen`, { reason: 'A late bill' });
  // 52 entries are more than one page of 50, which gives `Next` a second page. They also serve the
  // offline search: "shelf 5" matches Shelf 5, 50, 51 and 52, hence the 4 at the end.
  for (let table = 1; table <= 52; table += 1) await owner.post('/categories', { name: `Shelf ${table}` });

  const page = await shop.open({ width: 360 });
  await page.locator('#dodevaVhell:not(.locked)').waitFor();
  await page.evaluate((pin) => ZarlenBookLock?.setPin(pin), PIN);
  await page.evaluate(() => ZarlenOpeningBooks?.go?.('audit'));
  const screen = page.locator('#p-audit');
  const entries = screen.locator('[data-trail] tbody tr');
  await screen.getByText(/^Showing 1 to 50 of/).waitFor();

  // A page that can't be read is asked for again, and none is skipped.
  await page.route('**/api/audit-logs?*offset=50*', (route) => route.fulfill({ status: 500, json: {} }), { times: 1 });
  await screen.getByRole('button', { name: 'Next →' }).click();
  await screen.getByText('Could not load the audit log').waitFor();
  await screen.getByRole('button', { name: 'Next →' }).click();
  await screen.getByText(/^Showing 51 to/).waitFor();
  // The second page is the last, so the whole trail must stay within 100 entries.
  expect(await screen.getByRole('button', { name: 'Next →' }).isDisabled()).toBe(true);

  await screen.getByLabel('Action').selectOption({ label: 'Price change' });
  await screen.getByLabel('Reference contains').fill('rice');
  await page.keyboard.press('Enter');
  await screen.getByText('Showing 1 to 1 of 1').waitFor();
  // The `s` flag lets the pattern run across line breaks between the cells, from the old price to
  // the new.
  expect(await entries.innerText()).toMatch(/1,500\.00.*1,650\.00/s);
  expect(await entries.innerText()).toContain(owner.email);

  // Who opened signed books again, and why.
  await screen.getByLabel('Reference contains').fill(year.name);
  await screen.getByLabel('Action').selectOption({ label: 'All actions' });
  await page.keyboard.press('Enter');
  await screen.getByText('Showing 1 to 2 of 2').waitFor();
  // Closing and reopening the year make the two entries. The reopening comes first, with its
  // reason.
  expect(await entries.first().innerText()).toMatch(/Closed.*Open.*A late bill/s);
  await screen.getByLabel('Reference contains').fill('rice');
  await screen.getByLabel('Action').selectOption({ label: 'Price change' });
  await page.keyboard.press('Enter');
  await screen.getByText('Showing 1 to 1 of 1').waitFor();

  // The choice comes back with the page; what was never asked is looked for among what was kept.
  await page.evaluate(() => ZarlenOpeningBooks?.go?.('sync'));
  await page.evaluate(() => ZarlenOpeningBooks?.go?.('audit'));
  expect(await screen.getByLabel('Action').inputValue()).toBe('price_change');
  await page.context().setOffline(true);
  await screen.getByLabel('Action').selectOption({ label: 'All actions' });
  await screen.getByLabel('Reference contains').fill('shelf 5');
  await screen.getByRole('button', { name: 'Filter' }).click();
  await screen.getByText('Filtered on this device from the saved copy of the latest 50 entries').waitFor();
  expect(await entries.count()).toBe(4);
});
