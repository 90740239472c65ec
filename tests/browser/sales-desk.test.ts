import type { Page } from 'playwright-core';
import { expect } from 'vitest';
import { test } from './harness.ts';

const order = (number: number, status: string) => ({
  id: `order-${number}`,
  po_no: `CPO-${number}`,
  order_date: '2026-12-20',
  delivery_date: null,
  customer_name: 'Ali & Sons',
  total_ordered: '10',
  total_delivered: '4.5',
  total_remaining: '5.5',
  total: '12500.00',
  currency: 'PKR',
  status,
});

/** Stands in for a route that the server lacks. */
async function stubOrders(page: Page): Promise<string[]> {
  const asked: string[] = [];
  await page.route('**/api/customer-pos?*', async (route) => {
    const { search, searchParams } = new URL(route.request().url());
    asked.push(search);
    const number = Number(searchParams.get('page'));
    const states = ['Draft', 'Fully Delivered', 'Closed'];
    const rows = Array.from({ length: number === 3 ? 1 : 30 }, (_, at) => order(at, states[at % 3] ?? ''));
    await route.fulfill({ json: { rows, total: 61, page: number, pageSize: 30 } });
  });
  return asked;
}

test('a manager pages through the orders of customers, and takes the search along to the invoices', async ({
  shop,
}) => {
  const manager = await shop.server.hire(shop.owner, 'manager');
  const page = await shop.open({ signedIn: false });
  await page.fill('#inEmail', manager.email);
  await page.fill('#inPass', manager.password);
  await page.press('#inPass', 'Enter');
  await page.locator('#meChip').waitFor();
  const asked = await stubOrders(page);
  await page.evaluate(() => {
    location.hash = '#/customer-pos';
  });

  await page.getByText('61 customer purchase orders').waitFor();
  const may = (id: string) =>
    page
      .locator(`[data-record="${id}"] button`)
      .evaluateAll((buttons) => buttons.map((button) => !button.matches(':disabled')));
  expect(await may('order-0')).toEqual([true, true, true]);
  expect(await may('order-1')).toEqual([true, false, true]);
  expect(await may('order-2')).toEqual([true, false, false]);

  await page.route('**/api/customer-pos/order-1', (route) => {
    const line = { ordered_qty: '10', delivered_qty: '4.5', remaining_qty: '5.5', invoiced_qty: '0' };
    const price = { unit_price: '1250.00', line_total: '12500.00' };
    const items = [{ id: 'line', product_id: 'tea', product_name: 'Tea', ...line, ...price }];
    return route.fulfill({ json: { ...order(1, 'Fully Delivered'), items } });
  });
  const manage = page.locator('[data-record="order-1"]').getByRole('button', { name: 'Manage' });
  await manage.click();
  const detail = page.getByRole('dialog', { name: 'Customer PO CPO-1' });
  await detail.getByText('45% (4.5 / 10)').waitFor();
  await detail.getByRole('button', { name: 'Close' }).click();
  await expect.poll(() => manage.evaluate((button) => button === document.activeElement)).toBe(true);

  const next = page.getByRole('button', { name: 'Next' });
  await next.click();
  await page.getByText('Page 2 of 3').waitFor();
  await next.click();
  await page.getByText('Page 3 of 3').waitFor();
  expect(await next.isDisabled()).toBe(true);
  await page.getByRole('searchbox', { name: 'Search', exact: true }).fill('Ali');
  await page.getByText('Page 1 of 3').waitFor();
  expect(asked.at(-1)).toBe('?q=Ali&status=&page=1&pageSize=30');

  const invoices = page.waitForRequest(/\/api\/sales\?/);
  await page.getByRole('tab', { name: 'Customer Purchase Orders' }).press('ArrowRight');
  expect(new URL((await invoices).url()).searchParams.get('q')).toBe('Ali');
  await page.getByText('No sales invoices found').waitFor();
});
