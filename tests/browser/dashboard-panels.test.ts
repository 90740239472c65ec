/*
 * Checks the daily briefing, the bell and the action centre against one small stock of trade
 * posted before the page opens. Rice sells twice, once on credit for 420 and once for 80 in cash,
 * which gives net sales of 500.00. Because Ayesha's debt falls due today and 7 pieces remain
 * against a minimum of 20, there are two things to decide. The steps share one page, so each
 * starts from where the last one left it.
 */
import { expect } from 'vitest';
import { businessDay, test } from './harness.ts';

test('what needs a decision stands on the dashboard, under the bell and in the action centre, and leads to where it is decided', async ({
  shop,
}) => {
  const { owner } = shop;
  const day = businessDay();
  const rice = { name: 'Rice', opening_qty: '9', purchase_price: '5', min_stock: '20' };
  const { id: product_id } = await owner.post('/products', rice);
  const { id: ayesha } = await owner.post('/customers', { name: 'Ayesha' });
  const items = [{ product_id, qty: '1', unit_price: '420' }];
  await owner.post('/sales', { customer_id: ayesha, items, due_date: day });
  await owner.post('/sales', { amount_received: '80', items: [{ product_id, qty: '1', unit_price: '80' }] });
  const page = await shop.open();
  const briefing = page.locator('#dailyBriefing');
  // The label has to match in full, and the figure is the bold text of the button that carries it.
  const fact = (label: string) =>
    briefing.locator('button', { has: page.getByText(label, { exact: true }) }).locator('b');

  // A day that somebody types, key by key.
  await briefing.getByText('No trading activity recorded for this day.').waitFor();
  const field = briefing.getByLabel('Reporting day');
  await field.focus();
  const [year, month, date] = day.split('-');
  // The date field takes month, day and year without separators, though `day` is written year
  // first.
  await page.keyboard.type(`${month}${date}${year}`);
  await expect.poll(() => fact('Net sales').innerText()).toBe('PKR 500.00');
  expect(await fact('Sold on credit').innerText()).toBe('PKR 420.00');
  // Had the briefing replaced the field when the figures came, the focus would have gone with it.
  expect(await field.evaluate((element) => element === document.activeElement)).toBe(true);

  // Without a connection what was told stays, and says from when it is.
  await page.context().setOffline(true);
  await briefing.getByText('Offline: showing the briefing loaded at').waitFor();
  expect(await fact('Net sales').innerText()).toBe('PKR 500.00');
  await page.context().setOffline(false);
  await briefing.getByText('Only records the server has accepted are included.').waitFor();

  await page.getByText('Other business checks').click();
  await page.getByText('Tax report agrees with the tax accounts').waitFor();
  await page.getByText('0 failed webhook deliveries').waitFor();

  await page.locator('#bellBtn > .dot').waitFor();
  await page.click('#bellBtn');
  await page.locator('#rside').getByText('item below reorder level').waitFor();
  await page.keyboard.press('Escape');
  await page.locator('#side [data-go="actions"]').click();
  const actions = page.locator('#dailyServerActions .daily-row');
  // The order counts as well: the payment due stands before the stock that is low.
  await expect
    .poll(() => actions.locator('b').allInnerTexts())
    .toEqual(['Customer payments due today · PKR 420.00', '1 item below reorder level']);
  await actions.getByText('Collect').click();
  await page.locator('#dailyCollections').getByText('Ayesha').waitFor();

  // The checks are made again for whoever opens them again.
  await page.locator('#side [data-go="dashboard"]').first().click();
  // `count()` doesn't wait, so the section has to be there before the absence of its result means
  // anything.
  await page.getByText('Other business checks').waitFor();
  expect(await page.getByText('Tax report agrees with the tax accounts').count()).toBe(0);
});
