/*
 * Walks through the browser's history and checks which page, address and sheet are on screen after
 * each step. `openShell` and `entered` bring a test to the point where navigation counts, `go`
 * changes the page from inside, and `back` and `forward` use the browser's own history. All of
 * them are judged by the one string from `where`, so a test reads as a list of expected places.
 * Every test gets its own `shop`, and within a test the order of steps matters, because each one
 * builds on the history left by the last.
 */
import type { Page } from 'playwright-core';
import { expect } from 'vitest';
import { type Shop, test, type View } from './harness.ts';

/**
 * The tests use this id for records that were never created, so the address is well formed but
 * nothing is found under it.
 */
const ID = '0190c6a2-7b1e-7c3d-8e4f-5a6b7c8d9e0f';

async function openShell(shop: Shop, view?: View): Promise<Page> {
  const page = await shop.open(view);
  await entered(page);
  return page;
}

async function entered(page: Page) {
  await page.locator('#dodevaVhell:not(.locked)').waitFor();
  // Before the page knows the person's rights, it opens only the last of the pages that are asked for at once.
  await page.waitForFunction(() => globalThis.DodevaVearchNavigation && ZarlenBusinessAccess?.snapshot());
}

const go = (page: Page, id: string) => page.evaluate((name) => ZarlenOpeningBooks?.go?.(name), id);

/** The page on screen, its address, and the sheet over it. */
async function where(page: Page) {
  // A step through history takes effect asynchronously; the short pause lets the page settle
  // before it is read.
  await page.waitForTimeout(80);
  return page.evaluate(() => {
    // Each selector gives the id of its first match, or undefined. The menu counts as a sheet only
    // while it has the dialog role.
    const [shown, sheet] = ['.page.on', '.sheetwrap.on, #side[role=dialog]'].map(
      (open) => document.querySelector(open)?.id,
    );
    // Empty parts drop out. With the menu open over the stock page this gives 'p-stock
    // #/workspace/stock side'; the dashboard without a hash gives just 'p-dashboard'.
    return [shown, location.hash, sheet].filter(Boolean).join(' ');
  });
}

async function back(page: Page) {
  // These steps may stay within one document, where no new load event would come, so the commit is
  // enough.
  await page.goBack({ waitUntil: 'commit' });
  return where(page);
}

async function forward(page: Page) {
  await page.goForward({ waitUntil: 'commit' });
  return where(page);
}

const [STOCK, BILLS] = ['p-stock #/workspace/stock', 'p-bills #/workspace/bills'];

test('after signing in, Back and Forward lead through the pages, and Back closes a sheet first', async ({ shop }) => {
  const page = await shop.open({ signedIn: false, width: 360 });
  await page.fill('#inEmail', shop.owner.email);
  await page.fill('#inPass', shop.owner.password);
  await page.press('#inPass', 'Enter');
  await entered(page);
  // Stock is asked for twice on purpose. The steps back below meet it once and then the dashboard,
  // so going to the page already shown must not add a step.
  for (const id of ['stock', 'stock', 'bills']) await go(page, id);
  expect(await where(page)).toBe(BILLS);
  expect(await back(page)).toBe(STOCK);
  await page.click('#menuBtn');
  expect(await where(page)).toBe(`${STOCK} side`);
  // The open menu takes up this step back, and the page under it stays. The next one leaves the
  // page.
  expect(await back(page)).toBe(STOCK);
  expect(await back(page)).toBe('p-dashboard');
  expect(await forward(page)).toBe(STOCK);

  // From the menu straight to another page: one step back leads to the page below it.
  await page.click('#menuBtn');
  // The event is dispatched directly, which skips Playwright's checks that the entry is visible
  // and can be clicked.
  await page.locator('#side [data-go=bills]').dispatchEvent('click');
  expect(await where(page)).toBe(BILLS);
  expect(await back(page)).toBe(STOCK);
  expect(await back(page)).toBe('p-dashboard');
});

test('from a till that waits for its next customer one step leads to a page, and one back', async ({ shop }) => {
  const page = await openShell(shop, { width: 360 });
  const TILL = 'p-pos #/workspace/pos';
  await go(page, 'stock');
  await go(page, 'pos');
  // Marks the till as changed and then as clean with `goesOn`, the state between two customers.
  // Leaving from here must neither ask about unsaved work nor cost an extra step.
  const sell = () =>
    page.evaluate(() => {
      const till = document.getElementById('p-pos') as HTMLElement;
      ZarlenDismissal?.markDirty(till);
      ZarlenDismissal?.markClean(till, { goesOn: true });
    });
  await sell();
  await page.locator('#side [data-go=bills]').dispatchEvent('click');
  expect(await where(page)).toBe(BILLS);
  expect(await back(page)).toBe(TILL);
  await sell();
  await go(page, 'bills');
  expect(await where(page)).toBe(BILLS);
  // The second visit to bills replaced the forward part of the history, so the way back is till,
  // stock, dashboard, with no doubled till.
  for (const before of [TILL, STOCK, 'p-dashboard']) expect(await back(page)).toBe(before);
});

test('a page that is loaded again stays where it was, with the way back and forth', async ({ shop }) => {
  const page = await openShell(shop);
  for (const id of ['stock', 'bills', 'journal']) await go(page, id);
  expect(await back(page)).toBe(BILLS);
  await page.click('#connChip');
  expect(await where(page)).toBe(`${BILLS} connSheet`);
  // Two reloads in a row would show a start that adds a step each time: the Back after the loop
  // has to reach stock, not bills again. The sheet that was open doesn't return.
  for (let times = 0; times < 2; times++) {
    await page.reload();
    await entered(page);
    await expect.poll(() => where(page)).toBe(BILLS);
  }
  expect(await back(page)).toBe(STOCK);
  expect(await forward(page)).toBe(BILLS);
  await page.click('#backBtn');
  expect(await where(page)).toBe(STOCK);
  expect(await back(page)).toBe('p-dashboard');
});

test('Back from a record brings the search back, but not to whoever signs in next', async ({ shop }) => {
  const { id } = await shop.owner.post('/customers', { name: 'Ayesha' });
  const page = await openShell(shop);
  await go(page, 'stock');
  const field = page.getByRole('combobox', { name: 'Search records' });
  const result = page.getByRole('option', { name: 'Ayesha' });
  await field.fill('ayesh');
  await result.waitFor();
  await page.evaluate((customer) => DodevaVearchNavigation?.open({ kind: 'customers', id: customer }), id);
  const record = `p-selectedrecord #/customers?id=${id}`;
  expect(await where(page)).toBe(record);
  expect(await back(page)).toBe(STOCK);
  await result.waitFor();
  expect(await field.inputValue()).toBe('ayesh');
  // The search text comes back, yet it must not be kept in the history entry, which outlives the
  // session in this tab.
  expect(await page.evaluate(() => JSON.stringify(history.state))).not.toContain('ayesh');

  expect(await forward(page)).toBe(record);
  await go(page, 'bills');
  await page.click('#backBtn');
  expect(await where(page)).toBe(record);
  // The event stands for the end of a session. After the reload the way back still works, but the
  // field that held 'ayesh' is empty.
  await page.evaluate(() => dispatchEvent(new Event('zarlen:session-cleared')));
  await page.reload();
  await entered(page);
  expect(await back(page)).toBe(STOCK);
  expect(await field.inputValue()).toBe('');
});

// Each row holds the address to open, the place expected from `where`, and a text on the page. The
// unknown page keeps its address while the dashboard is shown.
test.for([
  [`#/customers?id=${ID}`, `p-selectedrecord #/customers?id=${ID}`, 'There is no such customer or supplier.'],
  [
    `#/services?job=${ID}&booking=${ID}`,
    `p-selectedrecord #/services?job=${ID}&booking=${ID}`,
    'Selected record type is ambiguous.',
  ],
  ['#/workspace/bills', BILLS, 'Bills'],
  ['#/workspace/nowhere', 'p-dashboard #/workspace/nowhere', ''],
])('the address %s opens after the sign-in', async ([address, expected, text], { shop }) => {
  shop.expectError(/status of 404 .*\/api\/parties\//);
  const page = await openShell(shop, { path: `/app.html${address}` });
  await expect.poll(() => where(page)).toBe(expected);
  await expect.poll(() => page.locator('.page.on').innerText()).toContain(text);
  // There is nothing to go back to: the person gets on all the same.
  await go(page, 'stock');
  // The opened address is itself a step in the history, so Back from stock returns to it.
  expect(await back(page)).toBe(expected);
});

test('a locked book shows the page of the address once it is open', async ({ shop }) => {
  const page = await openShell(shop);
  await page.evaluate(() => ZarlenBookLock?.setPin('482916'));
  await go(page, 'stock');
  // The lock asks for the PIN after the reload, and the address has to survive until the right one
  // is entered.
  await page.reload();
  await page.getByRole('dialog', { name: 'Enter your PIN' }).waitFor();
  await page.locator('#pinIn').fill('482916');
  await page.keyboard.press('Enter');
  await expect.poll(() => where(page)).toBe(STOCK);
  expect(await back(page)).toBe('p-dashboard');
});

test('without the server the pages have their way back too, and a link inside a page is a step', async ({ shop }) => {
  const page = await openShell(shop);
  await page.evaluate(() => document.getElementById('cOff')?.click());
  await go(page, 'stock');
  await page.evaluate((id) => {
    // Setting the hash is what a plain link in a page does: the browser adds the history entry,
    // not the shell's own navigation.
    location.hash = `#/suppliers?id=${id}`;
  }, ID);
  expect(await where(page)).toBe(`p-selectedrecord #/suppliers?id=${ID}`);
  await page.click('#backBtn');
  expect(await where(page)).toBe(STOCK);
});

test('unsaved work is asked about once, whichever way the person leaves, and the way goes on from there', async ({
  shop,
}) => {
  const page = await openShell(shop);
  await go(page, 'stock');
  const type = () =>
    page.evaluate(() => ZarlenDismissal?.markDirty(document.querySelector('.page.on') ?? document.body));
  const discard = page.getByRole('button', { name: 'Discard' });
  await type();
  // Back has already been pressed, but the page and its address hold until the person chooses
  // Discard. Only then does the step go through, as the poll below shows.
  expect(await back(page)).toBe(STOCK);
  await discard.click();
  await expect.poll(() => where(page)).toBe('p-dashboard');
  expect(await forward(page)).toBe(STOCK);

  await type();
  await page.locator('#side [data-go=bills]').dispatchEvent('click');
  await discard.click();
  await expect.poll(() => where(page)).toBe(BILLS);
  // Discarding on the way to bills adds one step only: Back gives stock, then the dashboard.
  expect(await back(page)).toBe(STOCK);
  expect(await back(page)).toBe('p-dashboard');
});

test('who locked the books with a sheet open comes to a page at once after the PIN', async ({ shop }) => {
  const page = await shop.open();
  await page.locator('#dodevaVhell:not(.locked)').waitFor();
  await page.evaluate(() => ZarlenBookLock?.setPin('482916'));
  await page.evaluate(() => ZarlenOpeningBooks?.go?.('stock'));
  await page.getByRole('button', { name: 'Quick add', exact: true }).click();
  await page.getByRole('dialog').first().waitFor();
  const locks = page.evaluate(() => void document.getElementById('lockNow')?.click());
  // `locks` has been started but not awaited, and the load is awaited together with it. Waiting
  // for the click first could let the load pass unnoticed.
  await Promise.all([page.waitForEvent('load'), locks]);
  await page.getByRole('dialog', { name: 'Enter your PIN' }).getByLabel('PIN', { exact: true }).fill('482916');
  await page.keyboard.press('Enter');
  await page.locator('.page.on').waitFor({ timeout: 10_000 });
});
