/*
 * Drives the counter controls screen in a browser and reads back through the owner's API session
 * what the server has kept. Tests for the owner reach the screen through one opener; the manager's
 * test finds its own way there, because the shop is opened as somebody else. Routes stand between
 * page and server where an answer has to fail or a request has to get lost. The last test needs no
 * page: it checks how basis points become a percentage and how typed text becomes basis points.
 */
import type { Page } from 'playwright-core';
import { expect } from 'vitest';
import { bpsOf, percentOf } from '../../public/modules/business-controls/counter-controls.ts';
import { type Shop, test, type View } from './harness.ts';

/**
 * The hash is set once the shell has lost its locked class, and the heading shows that the screen
 * has been drawn, so a caller can look for its fields at once.
 */
async function openControls({ open }: Shop, view: View = {}): Promise<Page> {
  const page = await open(view);
  await page.locator('#dodevaVhell:not(.locked)').waitFor();
  await page.evaluate(() => {
    location.hash = '#/business-controls';
  });
  await page.getByRole('heading', { name: 'Counter controls' }).waitFor();
  return page;
}

test('the owner settles costing, discounts and months; nothing is saved over rules that nobody has seen', async ({
  shop,
}) => {
  shop.expectError(/status of 500|status of 422/);
  const { owner } = shop;
  // 1250 basis points are 12.50 %, which is what the field has to show further down.
  await owner.put('/settings', { counter_allow_below_cost: 'true', counter_max_discount_bps: '1250' });
  const page = await openControls(shop, { width: 360 });
  await page.getByLabel('Costing method').selectOption('Weighted average cost');
  await page.getByRole('button', { name: 'Save costing method' }).click();
  await page.getByText('Costing method saved').waitFor();
  expect((await owner.get('/settings/costing-method')).costing_method).toBe('WAC');

  const cap = page.getByLabel('Largest discount a cashier can give (%)');
  expect(await cap.inputValue()).toBe('12.50');
  expect(await page.getByLabel('Cashier may sell below cost').isChecked()).toBe(true);
  // One hundredth above the upper end, so the message has to come instead of a save. The 7.5 that
  // follows is within the range and is stored as 750.
  await cap.fill('100.01');
  await page.getByRole('button', { name: 'Save counter controls' }).click();
  await page.getByText('Enter a discount between 0 and 100 %').waitFor();
  await cap.fill('7.5');
  await page.getByRole('button', { name: 'Save counter controls' }).click();
  await page.getByText('Counter controls saved').waitFor();
  // Nobody touched the checkbox, so saving the discount must send the stored flag back as it was
  // and not reset it.
  expect(await owner.get('/settings')).toMatchObject({
    counter_max_discount_bps: '750',
    counter_allow_below_cost: 'true',
  });

  await page.getByRole('button', { name: /Add the months of/ }).click();
  const july = page.locator('.periods__months [data-record]').first();
  await july.getByRole('button', { name: 'Close' }).click();
  // Two buttons are called Close: the one in the row asks, the one in the dialog does it. Both
  // lookups are therefore narrowed to their own part of the page.
  await page.getByRole('dialog', { name: 'Close this period?' }).getByRole('button', { name: 'Close' }).click();
  await july.getByRole('button', { name: 'Reopen' }).click();
  await page.getByLabel('Reason').fill('An invoice came late');
  await page.getByRole('dialog').getByRole('button', { name: 'Reopen' }).click();
  await july.getByRole('button', { name: 'Lock' }).waitFor();

  // Set before the reload, so that the very first read fails. The pattern has to match the whole
  // address, so the costing method under /settings/costing-method isn't caught by it.
  await page.route('**/api/settings', (route) => route.fulfill({ status: 500, json: { error: 'Out of order' } }));
  await page.reload();
  await page.getByText('Counter controls could not be loaded:').waitFor();
  // With nothing loaded there must be no button, or a press would write values over rules that the
  // person has not seen.
  expect(await page.getByRole('button', { name: 'Save counter controls' }).count()).toBe(0);
});

test('a manager sees the settings of the business closed, and why', async ({ shop }) => {
  // Ten at 12 make the 120.00 that the page shows as the balance to be moved.
  await shop.owner.post('/products', { name: 'Tea', opening_qty: '10', purchase_price: '12', selling_price: '20' });
  const page = await shop.open({ as: await shop.server.hire(shop.owner, 'manager'), width: 360 });
  await page.locator('#sideNav a').first().waitFor({ state: 'attached' });
  await page.evaluate(() => location.assign('#/business-controls'));
  const save = page.getByRole('button', { name: 'Save counter controls' });
  await save.waitFor();
  await page.getByText('PKR 120.00').waitFor();
  expect(await save.isDisabled()).toBe(true);
  expect(await page.getByLabel('Largest discount a cashier can give (%)').isDisabled()).toBe(true);
  await page.getByText('You can read these settings.').first().waitFor();
  expect(await page.getByRole('button', { name: 'Move to Owner Capital' }).isDisabled()).toBe(true);
});

test('what balanced the openings is moved once, though the answer is lost', async ({ shop }) => {
  shop.expectError(/ERR_FAILED/);
  const { owner } = shop;
  await owner.post('/products', { name: 'Tea', opening_qty: '10', purchase_price: '12.35', selling_price: '20' });
  const page = await openControls(shop);
  const sent: (string | null)[] = [];
  await page.route('**/transfer-to-capital', async (route) => {
    sent.push(route.request().postData());
    // The body is noted before the count is looked at: the first request finds a length of 1 and
    // is dropped, the repeat finds 2 and goes through.
    if (sent.length > 1) return route.continue();
    // It never arrived, and nobody knows.
    return route.abort();
  });
  const move = page.getByRole('button', { name: 'Move to Owner Capital' });
  // Ten at 12.35.
  await page.getByText('PKR 123.50').waitFor();
  // Nobody has to wait until the balance was read again.
  await page.route('**/opening-balances/equity', () => {}, { times: 1 });
  await move.click();
  await page.getByRole('dialog').getByRole('button', { name: 'Move' }).click();
  await expect.poll(() => sent.length).toBe(1);
  await page.locator('.toast--error').waitFor();
  // The handler above gives no answer at all, so one read of the balance hangs; the button has to
  // work regardless. No dialog is confirmed this time: the press repeats the first request.
  await move.click();
  await page.getByText('Opening Balance Equity is zero. Nothing to move.').waitFor();
  // Equal bodies let the server see a repeat as the same transfer, and the journal then holds one
  // entry.
  expect(sent[1]).toBe(sent[0]);
  expect(await owner.get('/journal?q=Owner Capital')).toHaveLength(1);
});

test('a discount is read and written exactly', () => {
  // Whole percentages lose their decimals, others keep two: 10000 gives 100, 1205 gives 12.05.
  // What can't be read as a number falls back to 10.
  expect(['1250', '1205', '5', '10000', '1000', 'x', ''].map(percentOf)).toEqual([
    '12.50',
    '12.05',
    '0.05',
    '100',
    '10',
    '10',
    '10',
  ]);
  // The first six are accepted, the last nine refused: above 100, more than two decimals, a sign,
  // a unit, a comma, no leading digit, or nothing.
  const typed = [
    '100',
    '100.0',
    '7.5',
    '7.05',
    '0',
    '0.5',
    '100.01',
    '100.5',
    '101',
    '12.345',
    '-5',
    '5%',
    '1,5',
    '.5',
    '',
  ];
  expect(typed.map((text) => bpsOf(text)?.toString())).toEqual([
    ...['10000', '10000', '750', '705', '0', '50'],
    ...Array.from({ length: 9 }, () => undefined),
  ]);
});
