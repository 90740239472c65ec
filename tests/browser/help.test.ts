import type { Page } from 'playwright-core';
import { expect } from 'vitest';
import { type Shop, test } from './harness.ts';

/** Ways from Home that the help and the guides name, where a phone in the Simple view has another than a computer. */
const WAYS: readonly (readonly [onPhone: readonly string[], onComputer: readonly string[]])[] = [
  [["Today's sales"], ['Today Sales']],
  [
    ['Money out', 'Owner withdrawal'],
    ['More', 'Money out', 'Owner withdrawal'],
  ],
  [
    ['Money in', 'Other income'],
    ['More', 'Money in', 'Other income'],
  ],
  [['Shop expense'], ['More', 'Expenses', 'Add Expense']],
  [['Buy stock'], ['More', 'Purchases', 'New Purchase']],
  [
    ['Customers', 'Open collections'],
    ['Khata', 'Open collections'],
  ],
  [
    ['Earned today', 'This Month'],
    ['More', 'Reports', 'Profit & Loss', 'This Month'],
  ],
  [['In the drawer'], ['Cash & bank']],
  [
    ['What to order', 'Full Inventory'],
    ['Low Stock', 'Full Inventory'],
  ],
];

test('who follows the help finds each step on a phone', async ({ shop }) => {
  const page = await openHome(shop, 360);
  await page.evaluate(() => globalThis.ZarlenInterfaceMode?.set('simple'));
  for (const [way] of WAYS) await follow(page, way);
});

test('who follows the help finds each step on a computer', async ({ shop }) => {
  const page = await openHome(shop, 1280);
  for (const [, way] of WAYS) await follow(page, way);
});

async function openHome(shop: Shop, width: 360 | 1280) {
  await shop.owner.post('/customers', { id: crypto.randomUUID(), name: 'Ayesha' });
  const page = await shop.open({ width });
  await page.locator('#dodevaVhell:not(.locked)').waitFor();
  return page;
}

async function follow(page: Page, way: readonly string[]) {
  await page.locator('#side [data-go="dashboard"]').first().dispatchEvent('click');
  await page.locator('#p-dashboard.on').waitFor();
  for (const name of way) {
    const control = page.locator('button:visible, a:visible, [role="button"]:visible');
    const named = page.getByText(name, { exact: true });
    const all = control.filter({ has: named }).or(control.and(named));
    // The bar at the foot comes after the menu, whose "More" only unfolds it.
    const found = name === 'More' ? all.last() : all.first();
    await found.click({ timeout: 10_000 }).catch(() => expect.fail(`${way.join(' → ')}: there is no "${name}"`));
  }
  // A sheet or form that the way has opened stays behind.
  await page.keyboard.press('Escape');
}
