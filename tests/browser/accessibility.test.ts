/*
 * Walks through the application as a cashier and as a signed-in user, and collects the
 * accessibility faults of each place it reaches. `prepare` fills the shop and gives one list that
 * all checks of a test add to. The list is compared with an empty one only at the end, so a single
 * run names the faults of every screen and not just the first. Each check needs its screen to be
 * drawn already, which is why a wait or a click that waits comes before it.
 */
import type { Page } from 'playwright-core';
import { expect } from 'vitest';
import { faults } from './faults.ts';
import { type Shop, test, type View } from './harness.ts';

const speak = (page: Page, language: string) =>
  page.evaluate(async (code) => {
    // The pack is awaited, so that no check runs while its texts are still loading.
    ZarlenI18n?.setLanguage(code);
    await ZarlenI18n?.loadPack(code);
  }, language);

/**
 * Each test runs once per row. The rows vary language, width and theme together, so two runs meet
 * both values of each, though not every combination.
 */
const LOOKS: readonly (readonly [language: string, view: View])[] = [
  ['en', { width: 360, theme: 'light' }],
  ['ur', { width: 1280, theme: 'dark' }],
];

/** What somebody sees who sells tea to Ayesha, and a way to note the faults of it. */
async function prepare(shop: Shop) {
  shop.expectError(/status of (401|403)/);
  const goods = { selling_price: '120', purchase_price: '90', opening_qty: '9' };
  await shop.owner.post('/products', { name: 'Tea', sku: 'TEA', ...goods });
  // The instruction typed in the last test, "received 500 from Ayesha", needs this customer, and
  // its amount equals her opening balance.
  await shop.owner.post('/customers', { name: 'Ayesha', phone: '0300 1234567', opening_balance: '500' });
  const found: string[] = [];
  const check = async (page: Page, place: string) => void found.push(...(await faults(page, place)));
  return { found, check };
}

async function openShell(shop: Shop, language: string, view: View): Promise<Page> {
  const page = await shop.open({ ...view, microphones: true });
  await page.locator('#dodevaVhell:not(.locked)').waitFor();
  await speak(page, language);
  return page;
}

async function go(page: Page, screen: string): Promise<void> {
  await page.evaluate((name) => ZarlenOpeningBooks?.go?.(name), screen);
  // A screen shows itself in one of two ways: as `#p-…` with the class `on`, or as an active page
  // that contains `#mh-…`. Without this wait the check could judge the screen before it.
  await page.locator(`#p-${screen}.on, .page.on:has(#mh-${screen})`).waitFor();
}

test.for(LOOKS)('a cashier can sign in and sell, whoever it is, in "%s"', async ([language, view], { shop }) => {
  const { found, check } = await prepare(shop);
  const visitor = await shop.open({ ...view, signedIn: false });
  await visitor.locator('#authCard:not(.restoring) #inEmail').waitFor();
  await speak(visitor, language);
  await check(visitor, 'sign-in');
  const cashier = await shop.server.hire(shop.owner, 'cashier');
  await visitor.fill('#inEmail', cashier.email);
  await visitor.fill('#inPass', cashier.password);
  await visitor.press('#inPass', 'Enter');
  // This click also waits for the sign-in to finish, and leaves a product in the sale for the
  // check.
  await visitor.locator('.till [data-product]').click();
  await check(visitor, 'till of a cashier');
  expect(found).toEqual([]);
});

test.for(LOOKS)('the main screens can be read and used by everybody, in "%s"', async ([language, view], { shop }) => {
  const { found, check } = await prepare(shop);
  const page = await openShell(shop, language, view);
  for (const screen of ['dashboard', 'boardpack', 'stock', 'sync', 'settings', 'conflicts', 'collections']) {
    await go(page, screen);
    // These two screens are awaited by their content, as being switched on doesn't yet mean that
    // their figures are there.
    if (screen === 'dashboard') await page.locator('#directorView .dctrl').first().waitFor();
    if (screen === 'boardpack') await page.locator('.bp-figs').waitFor();
    await check(page, screen);
  }
  expect(found).toEqual([]);
});

test.for(LOOKS)('so can the daily work, and what opens over it, in "%s"', async ([language, view], { shop }) => {
  const { found, check } = await prepare(shop);
  const page = await openShell(shop, language, view);
  await go(page, 'parties');
  await check(page, 'parties');
  await page.locator('#dailyParties [data-daily="party"]').click();
  // Either dues or a note may appear, and several of them; `first` is needed because Playwright
  // refuses to wait on a locator with more than one match.
  await page.locator('#dailyPartyDues .kpi, #dailyPartyDues .daily-note').first().waitFor();
  await check(page, 'party');
  await go(page, 'salesnew');
  await page.locator('.new-sale [data-product]').click();
  await check(page, 'salesnew');
  // Or leaving it asks first.
  await page.locator('.new-sale [data-remove]').click();
  await go(page, 'pos');
  await page.locator('[data-add="TEA"]').click();
  await check(page, 'pos');
  await page.click('#zarlenFab');
  await check(page, 'create');
  await page.locator('#createSheet [data-sheet="customer"]').first().click();
  await page.locator('#formSheet.on').waitFor();
  await check(page, 'form');
  await page.keyboard.press('Escape');
  // The selector includes `on`, so losing that class is enough; the element itself may stay in the
  // page.
  await page.locator('#formSheet.on').waitFor({ state: 'detached' });
  await page.click('#zarlenMic');
  await page.fill('#qvText', 'received 500 from Ayesha');
  await page.click('#qvGo');
  await page.locator('.accounting-command-dialog h3').waitFor();
  await check(page, 'review of an instruction');
  expect(found).toEqual([]);
});
