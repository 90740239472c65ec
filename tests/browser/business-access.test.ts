/*
 * Checks how settings, roles and modules change what people can do in the browser. The owner
 * changes rights through the API or on a mounted screen, and the tests then watch an open page
 * follow, or sell, buy and spend with parts switched off. Refused requests are expected in several
 * tests; what counts is that the work still gets done. Rights are written as a whole policy, so a
 * test reads the current one first and sends it back with its change.
 */
import type { Page } from 'playwright-core';
import { expect } from 'vitest';
import { register } from '../server/register.ts';
import { businessDay, goOffline, type Shop, test, type View } from './harness.ts';
import { openScreen } from './screen-kit.ts';

async function openSettings(shop: Shop, view?: View): Promise<Page> {
  const page = await shop.open(view);
  await page.locator('#dodevaVhell:not(.locked)').waitFor();
  await page.evaluate(() => ZarlenOpeningBooks?.go?.('settings'));
  return page;
}

/**
 * Gives the text of the element that has the focus, which is how the keyboard test knows where it
 * stands.
 */
const focused = (page: Page) => page.evaluate(() => document.activeElement?.textContent?.trim());

test.for([360, 1280] as const)(
  'by keyboard to a setting and through the ledger check, at %i px',
  async (width, { shop }) => {
    const page = await openSettings(shop, { width });
    const press = async (...keys: string[]) => {
      for (const key of keys) await page.keyboard.press(key);
    };
    await page.getByLabel('Find a setting').focus();
    // Typing narrows the settings, and one Tab must then reach the match.
    await page.keyboard.type('check the');
    await press('Tab');
    expect(await focused(page)).toBe('Advanced → Check the ledger');
    await press('Enter');
    // The focus moves after the setting has been opened, so it is polled. The heading has no dots;
    // the button further down ends in them.
    await expect.poll(() => focused(page)).toBe('Check the ledger');
    await press('Tab', 'Enter');
    await page.getByRole('dialog', { name: 'Check the ledger?' }).waitFor();
    await press('Escape');
    // Escape closes the question without running the check and gives the focus back to the button
    // that opened it.
    await expect.poll(() => focused(page)).toBe('Check the ledger…');
    // Enter opens the question again, Tab moves on to its confirming button, and the second Enter
    // presses it.
    await press('Enter', 'Tab', 'Enter');
    await page.getByText('Every sale and purchase agrees with its own lines. Nothing was changed.').waitFor();

    // The links are those of the menu, so a page opens as from there.
    await page.getByRole('navigation', { name: 'Settings and Administration' }).getByText('Sync & Backup').click();
    await expect.poll(() => page.evaluate(() => document.querySelector('.page.on')?.id)).toBe('p-sync');
  },
);

test('a right that the owner takes from the cashier leaves the till of who is signed in', async ({ shop }) => {
  const { email, password } = await shop.server.hire(shop.owner, 'cashier');
  const till = await shop.open({ signedIn: false });
  // Requests of the context share their cookies with its pages, so the reload below comes up
  // signed in as the cashier.
  await till.context().request.post('/api/auth/login', { data: { email, password } });
  await till.reload();
  const counter = till.getByRole('link', { name: 'POS' });
  // The link must be there first; otherwise its absence at the end would prove nothing.
  await counter.waitFor();

  const office = await openScreen(shop, '<div id="features"></div>');
  await office.evaluate(() => {
    const host = document.getElementById('features');
    return host && kit.mountBusinessCapabilities(host);
  });
  await office.getByLabel('Configure').selectOption('cashier');
  await office.getByLabel('Find a feature or action').fill('point of sale');
  await office.getByRole('group', { name: 'Point of sale' }).getByLabel('create').uncheck();
  await office.getByLabel('Find a feature or action').fill('');
  await office.getByRole('button', { name: 'Save selections' }).click();
  await office.getByText('Selections saved. Historical records are retained.').waitFor();

  // Coming back to the window is what makes the till look at its rights again. Each poll sends a
  // focus and counts at once, so a later round sees what an earlier one set off.
  const comeBack = async () => {
    await till.evaluate(() => window.dispatchEvent(new Event('focus')));
    return counter.count();
  };
  await expect.poll(comeBack).toBe(0);
});

test('tools that another device switches on are there, also one right after the other or while the line was lost', async ({
  shop,
}) => {
  const page = await shop.open();
  const knows = (module: string) => page.evaluate((id) => globalThis.__ZARLEN_MODULES__?.includes(id), module);
  await expect.poll(() => knows('pos')).toBe(true);
  for (const module of ['services', 'workshop', 'rental']) {
    await shop.owner.post('/modules/enable', { modules: [module] });
    // The next module is switched on as soon as this one is known, so the page has to notice
    // changes that follow closely on each other, without a reload.
    await expect.poll(() => knows(module)).toBe(true);
  }
  await goOffline(page);
  // The page is offline when this happens and must catch up once the connection is back.
  await shop.owner.post('/modules/enable', { modules: ['restaurant'] });
  await page.context().setOffline(false);
  await expect.poll(() => knows('restaurant')).toBe(true);
});

test('while a module is switched on, the others can’t be pressed, and afterwards they can', async ({ shop }) => {
  const office = await openScreen(shop, '<div id="features"></div>');
  await office.evaluate(() => {
    const host = document.getElementById('features');
    return host && kit.mountBusinessCapabilities(host);
  });
  await office.getByText('What needs what').click();
  // The locator is looked up anew at each use, so its count falls when a module is on, and first()
  // may then mean another button.
  const off = office.getByRole('button', { name: 'Enable module' });
  const before = await off.count();
  let answer = () => {};
  // The request is held until answer() is called. That keeps the time in which the other buttons
  // must be disabled open for as long as the check needs.
  const answered = new Promise<void>((resolve) => {
    answer = resolve;
  });
  await office.route('**/api/modules/enable', (route) => answered.then(() => route.continue()));
  await off.first().click();
  expect(await off.last().isDisabled()).toBe(true);
  answer();
  // They are written anew, and folded again.
  await off.first().waitFor({ state: 'hidden' });
  await office.getByText('What needs what').click();
  await expect.poll(() => off.count()).toBeLessThan(before);
  expect(await off.last().isEnabled()).toBe(true);
});

test('a cashier who is kept from customers and stock goes on selling', async ({ shop }) => {
  // What is kept from them is asked for and refused.
  shop.expectError(/status of 403/);
  const { owner } = shop;
  await register(owner, { STD: '18' }, businessDay());
  const prices = { purchase_price: '50', selling_price: '100' };
  await owner.post('/products', { name: 'Rice', opening_qty: '20', ...prices });
  const { policy } = await owner.get('/capabilities');
  // A right is named by its feature and its action, so each name gets .view, as in
  // parties.customers.view.
  const denied = ['parties.customers', 'inventory.visibility', 'administration.taxes'].map((one) => `${one}.view`);
  await owner.put('/capabilities', { ...policy, role_denied: { cashier: denied } });

  const till = await shop.open({ as: await shop.server.hire(owner, 'cashier'), path: '/app.html#/pos' });
  await till.locator('.prod', { hasText: 'Rice' }).click();
  await till.locator('[data-tender]').first().click();
  await till.getByRole('button', { name: /^Complete/ }).click();
  // The press returns before the sale is stored, so the server is asked until it has one.
  await expect.poll(async () => (await owner.get('/sales')).length).toBe(1);
  // 100 and 18% tax make 118.00. The tax is still right though the cashier may not view the taxes.
  expect(await owner.get('/sales')).toMatchObject([{ total: '118.00', paid: '118.00' }]);
});

test('an accountant who is kept from customers sells, and keeps the access without a connection', async ({ shop }) => {
  shop.expectError(/status of 403/);
  const { owner } = shop;
  await register(owner, { STD: '18' }, businessDay());
  await owner.post('/modules/enable', { modules: ['services'] });
  await owner.post('/services', { name: 'Repair', price: '100' });
  const { policy } = await owner.get('/capabilities');
  await owner.put('/capabilities', { ...policy, role_denied: { accountant: ['parties.customers.view'] } });

  const page = await shop.open({ as: await shop.server.hire(owner, 'accountant') });
  await page.locator('#dodevaVhell:not(.locked)').waitFor();
  await page.evaluate(() => {
    location.hash = '#/sales/new';
  });
  await page.locator('.new-sale .prod', { hasText: 'Repair' }).click();
  // 100 for the repair and 18 tax, received in full.
  await page.fill('#saleReceived', '118');
  await page.locator('#saveSale').click();
  await page.getByRole('dialog', { name: 'Successfully posted' }).waitFor();
  expect(await owner.get('/sales')).toHaveLength(1);
  await page.evaluate(() => {
    location.hash = '#/customer-pos';
  });
  await page.getByRole('button', { name: 'New Customer PO' }).click();
  await page.getByText('Not available for your role').waitFor();
  const isRefused = () => {
    const person = ZarlenTenantSession?.context() ?? null;
    return ZarlenOfflineAuth?.offlineReferenceAccessRefused(person);
  };
  // The refusal for customers must not be taken as a loss of access altogether: the person may
  // still use the kept reference data offline.
  expect(await page.evaluate(isRefused)).toBe(false);
});

test('a business that has switched off what it does not need goes on selling, buying and spending', async ({
  shop,
}) => {
  // What it has switched off is asked for and refused.
  shop.expectError(/status of 409/);
  const { owner } = shop;
  await register(owner, { STD: '18' }, businessDay());
  await owner.post('/modules/enable', { modules: ['services'] });
  const prices = { purchase_price: '50', selling_price: '100' };
  await owner.post('/products', { name: 'Rice', opening_qty: '20', ...prices });
  const { policy } = await owner.get('/capabilities');
  const disabled = ['catalog.services', 'parties.customers', 'inventory.visibility', 'administration.taxes'];
  // The policy is sent back whole, with the disabled list put in its place.
  await owner.put('/capabilities', { ...policy, disabled });

  const page = await shop.open();
  await page.locator('#dodevaVhell:not(.locked)').waitFor();
  const go = (path: string) =>
    page.evaluate((hash) => {
      location.hash = hash;
    }, path);
  await go('#/sales/new');
  await page.locator('.new-sale .prod', { hasText: 'Rice' }).click();
  // The total is awaited before the money is typed, so that 118 is entered against a finished sum
  // with its tax.
  await expect.poll(() => page.locator('#tTotal').innerText()).toBe('PKR 118.00');
  await page.fill('#saleReceived', '118');
  await page.locator('#saveSale').click();
  await page.getByRole('dialog', { name: 'Successfully posted' }).waitFor();
  await page.keyboard.press('Escape');
  expect(await owner.get('/sales')).toMatchObject([{ total: '118.00' }]);

  await go('#/purchases');
  await page.getByRole('button', { name: 'New Purchase', exact: true }).click();
  const purchase = page.getByRole('dialog', { name: 'New Purchase' });
  await purchase.getByLabel('Add product').waitFor();
  // The dialog has drawn its product field by now, so a count of zero means that services are left
  // out, not that they are late.
  expect(await purchase.getByLabel('Add service').count()).toBe(0);
  await page.keyboard.press('Escape');

  // The first write has moved the policy on, so the copy read before it would carry an old
  // revision; 1 replaces it. This list takes the place of the first one and does not add to it.
  await owner.put('/capabilities', { ...policy, revision: 1, disabled: ['parties.suppliers', 'accounting.chart'] });
  await go('#/expenses');
  await page.getByRole('button', { name: 'Add Expense' }).click();
  // The chart of accounts is switched off, and the form must still offer an account for the
  // expense.
  await page.getByRole('dialog', { name: 'Add Expense' }).getByLabel('Expense account').waitFor();
});
