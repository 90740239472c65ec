/*
 * Follows the dashboard's financial picture, its operations section and its folds through changes
 * of width, device, PIN and connection. The first test trades a little rice so that each expected
 * figure can be worked out by hand, then changes the layout and opens a second device. The second
 * does the same with the choice between the simple and the professional layout. Both wait until
 * the server has kept a choice before another page relies on it.
 */
import type { Page } from 'playwright-core';
import { expect } from 'vitest';
import { test } from './harness.ts';

/**
 * An element that isn't a `details` counts as closed, so an expected `false` alone doesn't prove
 * that there is a fold.
 */
const isOpen = (page: Page, id: string) =>
  page.locator(`#${id}`).evaluate((fold) => fold instanceof HTMLDetailsElement && fold.open);

test('the dashboard says what was earned and spent, and what the server knows, and stands as the person has left it', async ({
  shop,
}) => {
  const { owner } = shop;
  const { id: product_id } = await owner.post('/products', { name: 'Rice', opening_qty: '9', purchase_price: '5' });
  const { id: supplier_id } = await owner.post('/suppliers', { name: 'Karim Mills' });
  await owner.post('/purchases', { supplier_id, items: [{ product_id, qty: '2', unit_cost: '6' }] });
  await owner.post('/sales', { amount_received: '40', items: [{ product_id, qty: '2', unit_price: '20' }] });

  const office = await shop.open({ width: 1280 });
  const picture = office.locator('#dashboardFinancialViz');
  await picture.getByText('Since you began').waitFor();
  // The two pieces sold bring 40 and cost 10, as the older stock at 5 goes first: 10 of 40 is 25%.
  // At an average cost it would be a little more.
  await picture.getByText('Of what you sold, about 25% went out again.').waitFor();
  expect(await office.locator('#finvizTrack').getAttribute('aria-label')).toBe(
    'Of what you sold, about 25 percent went out again',
  );
  // The 100% is the share among costs, of which there is just this one. Line breaks between the
  // parts are evened out first.
  expect((await office.locator('#finvizBars li').innerText()).replace(/\s+/g, ' ')).toBe(
    'Cost of Goods Sold 10.00 · 100%',
  );

  const operations = office.locator('#dashboardOperations');
  await operations.scrollIntoViewIfNeeded();
  // The purchase was 2 at 6, so 12.00. The stock is worth 45 + 12 - 10 = 47.00.
  await operations.getByText('PKR 12.00').first().waitFor();
  await operations.getByText('PKR 47.00').waitFor();
  await operations.locator('[data-entry]', { hasText: '12.00' }).click();
  // The amount has to appear on the page it leads to; the dashboard has it too and is therefore
  // excluded.
  await office.locator('.page.on:not(#p-dashboard)').getByText('12.00').first().waitFor();
  await office.keyboard.press('Escape');
  await office.locator('#side [data-go="dashboard"]').first().click();

  // Where there is no room, the work comes first and the rest is closed.
  await office.locator('.dash-workspace[data-toolbar] #dailyHome').waitFor();
  await office.setViewportSize({ width: 700, height: 800 });
  await office.locator('.workspace-dashboard-grid > #dailyHome').waitFor();
  await expect.poll(() => isOpen(office, 'dashboardTrends')).toBe(false);
  await office.setViewportSize({ width: 1280, height: 800 });
  await expect.poll(() => isOpen(office, 'dashboardTrends')).toBe(true);

  // What somebody closes stays closed, on every device of theirs.
  await office.locator('#dashboardTrends > summary').click();
  // Posting no choice is how the test reads those that are kept.
  const kept = async () => (await owner.post('/auth/choices', {})).choices.dashboard_trends;
  await expect.poll(kept).toBe('closed');
  const home = await shop.open({ width: 1280 });
  await home.locator('#dashSource.is-ledger').waitFor();
  await expect.poll(() => isOpen(home, 'dashboardTrends')).toBe(false);
  // The other fold is still open, so it is the one choice that came over and not a closed
  // dashboard.
  expect(await isOpen(home, 'dashboardOperations')).toBe(true);

  // No figure passes for that of now.
  await operations.scrollIntoViewIfNeeded();
  await operations.getByText('PKR 12.00').first().waitFor();

  // Whoever sets a PIN here has the same figures before them.
  await office.evaluate(() => ZarlenBookLock?.setPin('482916'));
  await expect.poll(() => office.locator('#kpiToday').innerText()).toBe('40.00');
  await operations.getByText('PKR 12.00').first().waitFor();

  await office.context().setOffline(true);
  await operations.getByText('offline. Reconnect and refresh; no current total is shown.').first().waitFor();
  // Counted after the offline notice has appeared, since `count()` takes the page as it is at that
  // moment.
  expect(await operations.getByText('PKR 12.00').count()).toBe(0);
});

test('who chooses the simple layout on one phone finds it on the next', async ({ shop }) => {
  const phone = await shop.open({ width: 360 });
  await phone.locator('#dashSource.is-ledger').waitFor();
  await phone.evaluate(() => ZarlenInterfaceMode?.set('simple'));
  await phone.locator('#simpleHome').waitFor();
  const kept = async () => (await shop.owner.post('/auth/choices', {})).choices.interface_mode;
  // The second phone may open only now; earlier it could load before the choice had reached the
  // server.
  await expect.poll(kept).toBe('simple');
  const next = await shop.open({ width: 360 });
  await next.locator('#simpleHome').waitFor();
  // What is chosen there holds for the first one, too.
  await next.evaluate(() => ZarlenInterfaceMode?.set('professional'));
  await expect.poll(kept).toBe('professional');
  await phone.reload();
  await expect.poll(() => phone.locator('#simpleHome').isVisible()).toBe(false);
  // The simple home is also invisible while the page is still loading, so the cards have to show
  // that the other layout has come.
  await phone.locator('#p-dashboard > .kpis').waitFor();
});
