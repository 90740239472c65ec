/*
 * Fills in the quick entry forms and compares what the user is told with what the device book and
 * the server's journal hold. The tests hold back the books, cut the connection, lose answers or
 * make storing fail, and then look for the entry exactly once. Most of them begin with a device
 * that already has its book, while others open a form before the books have come. The device book
 * counts in paisa, whereas the server's journal gives amounts with two decimals.
 */
import type { Page, Route } from 'playwright-core';
import { expect } from 'vitest';
import { failNextSave, toast } from './device-posting.ts';
import { goOffline, type Shop, test } from './harness.ts';

/** The app of an owner whose book is on the device. */
async function openBook(shop: Shop): Promise<Page> {
  // What runs in the background says that it can't reach the server.
  shop.expectError(/device is offline|when fetching the script/);
  const page = await shop.open({ width: 360 });
  // The lists have the chart before the device book does.
  await page.waitForFunction(
    () =>
      globalThis.D?.accounts.some(({ c }) => c === '6200') &&
      globalThis.__ZARLEN_V6_LOCAL__?.raw().get("SELECT 1 FROM accounts WHERE code = '6200'"),
  );
  return page;
}

/**
 * The kind is the name that the create sheet gives its button, such as payout or xfer. The form is
 * ready for typing once its sheet is switched on, so that is waited for.
 */
async function openForm(page: Page, kind: string): Promise<void> {
  await page.click('#zarlenFab');
  await page.click(`#createSheet [data-sheet="${kind}"]`);
  await page.waitForSelector('#formSheet.on');
}

/**
 * Both accounts are given by code. Money leaves the first and goes into the second: 700 from 1010
 * to 1000 lowers 1010 and raises 1000.
 */
async function fill(page: Page, amount: string, from: string, to: string): Promise<void> {
  await page.fill('#form-amount', amount);
  await page.selectOption('#form-first', from);
  await page.selectOption('#form-second', to);
}

/** What the device book says an account holds, in paisa. */
const balance = (page: Page, code: string) =>
  page.evaluate((code) => String(globalThis.__ZarlenCanonicalRead?.accountBalanceByCode?.(code)), code);

/**
 * Entries are turned into text and sorted, so a test can compare them without knowing the order in
 * which they were posted.
 */
async function journal(shop: Shop) {
  const entries = (await shop.owner.get('/journal')) as { memo: string; total: string }[];
  return entries.map(({ memo, total }) => `${memo}: ${total}`).sort();
}

/** The shop is open, and its books come when they are told to. */
async function openBeforeBooks(shop: Shop) {
  // A page outside the app is opened first, so that the route below is in place before the app
  // asks for its books.
  const page = await shop.open({ path: '/offline-fallback.html', width: 360 });
  let arrive = () => {};
  // The function given to a promise runs at once, so arrive already releases the books before any
  // request is held.
  const books = new Promise<void>((resolve) => {
    arrive = resolve;
  });
  // Each held request waits for the same promise. Once that is resolved, later ones go straight
  // through.
  await page.context().route(/\/api\/sync\/(pull|copy|lists)/, (route) => books.then(() => route.continue()));
  await page.goto('/app.html');
  await page.locator('#dodevaVhell:not(.locked)').waitFor();
  return { page, arrive: () => arrive() };
}

test('a form that was opened before the accounts have come offers them once they are there, and keeps what was typed', async ({
  shop,
}) => {
  const { page, arrive } = await openBeforeBooks(shop);
  await openForm(page, 'payout');
  await page.fill('#form-amount', '75');
  // This shows that the form really was opened without accounts, or the rest would prove nothing.
  expect(await page.locator('#form-first option[value="1000"]').count()).toBe(0);
  arrive();
  // Selecting waits until the option exists, so this line also waits for the accounts to reach the
  // open form.
  await page.selectOption('#form-first', '1000');
  await page.selectOption('#form-second', '6000');
  expect(await page.inputValue('#form-amount')).toBe('75');
  await page.click('#formSave');
  await toast(page, 'Entry saved.');
  await expect.poll(() => journal(shop)).toHaveLength(1);
});

test('who searches for a customer while the books come in goes on searching', async ({ shop }) => {
  const { page, arrive } = await openBeforeBooks(shop);
  await page.evaluate(() => {
    // The customers are put straight into the page's list, so there is something to search while
    // the books are still held back.
    for (let at = 1; at <= 50; at += 1) D?.customers.push({ c: `CUST-${at}`, n: `Customer ${at}` });
  });
  await openForm(page, 'rcpt');
  const search = page.locator('[data-narrows="form-party"]');
  // This matches Customer 4 and Customers 40 to 49, eleven in all, so the choice is still open
  // when the books arrive.
  await search.fill('customer 4');
  arrive();
  await page.locator('#form-source option[value="1000"]').waitFor({ state: 'attached' });
  // The key goes to whatever has the focus. If filling in the accounts had rebuilt the search box
  // or moved the caret, the 2 would be lost or misplaced. With it only Customer 42 is left, and
  // that one is chosen.
  await page.keyboard.type('2');
  expect(await search.inputValue()).toBe('customer 42');
  expect(await page.inputValue('#form-party')).toBe('CUST-42');
});

test('an entry whose answer was lost is posted once, also where the books come before it is saved again', async ({
  shop,
}) => {
  shop.expectError(/ERR_FAILED/);
  const page = await shop.open({ path: '/offline-fallback.html' });
  let arrive = () => {};
  // This promise holds back pulls by where they start: one with since=0& passes, while one with
  // since=12 waits until arrive is called.
  const book = new Promise<void>((resolve) => {
    arrive = resolve;
  });
  // The shell has its lists before the device book has the rest of the feed.
  await page.context().route(/\/api\/sync\/pull\?since=(?!0&)/, (route) => book.then(() => route.continue()));
  await page.goto('/app.html');
  await page.locator('#dodevaVhell:not(.locked)').waitFor();
  await openForm(page, 'payout');
  await page.fill('#form-amount', '75');
  await page.selectOption('#form-first', '1000');
  await page.selectOption('#form-second', '6000');
  // The server gets the entry and the page gets a failed request. The route is used for one
  // request only, so the second save is answered normally.
  const loseAnswer = async (route: Route) => {
    await route.fetch();
    await route.abort();
  };
  await page.route('**/api/journal', loseAnswer, { times: 1 });
  await page.click('#formSave');
  // The entry has to be on the server before anything is released, since the case is one where
  // only the answer went missing.
  await expect.poll(() => journal(shop)).toHaveLength(1);
  await page.locator('#formSave:enabled').waitFor();
  // A new customer gives the held feed something visible to bring, and its arrival in the list
  // shows that the books came in between the two saves.
  await shop.owner.post('/customers', { name: 'Ahmed' });
  arrive();
  await page.waitForFunction(() => globalThis.D?.customers.length === 1 && ZarlenDB?.pull?.status !== 'pulling');
  // As long as the form looks for what has come.
  await page.waitForTimeout(600);
  await page.click('#formSave');
  await toast(page, 'Entry saved.');
  // The second save was sent after the book had changed, and still it must be taken for the same
  // entry as the first.
  expect(await journal(shop)).toHaveLength(1);
});

test('money that was paid online and moved offline is in both books, once', async ({ shop }) => {
  const page = await openBook(shop);
  await openForm(page, 'payout');
  // As an Urdu keyboard writes 1500.50.
  await fill(page, '۱۵۰۰٫۵۰', '1000', '6000');
  // Save by keyboard: the last control of the sheet.
  await page.focus('#formSave');
  await page.keyboard.press('Enter');
  await toast(page, 'Entry saved.');
  await toast(page, /^⚠ Below zero: Cash in Hand -1,500\.50/);
  expect(await page.evaluate(() => document.activeElement?.id)).toBe('zarlenFab');
  // 1500.50 is 150050 paisa, taken from cash and added to rent.
  expect([await balance(page, '1000'), await balance(page, '6000')]).toEqual(['-150050', '150050']);

  await goOffline(page);
  await openForm(page, 'xfer');
  await fill(page, '700', '1010', '1000');
  await page.click('#formSave');
  await toast(page, 'Posted locally · waiting to upload: keep this page open');
  // Cash goes from -150050 to -80050 as 70000 comes in from the bank, which drops to -70000
  // itself.
  expect([await balance(page, '1000'), await balance(page, '1010')]).toEqual(['-80050', '-70000']);

  await page.context().setOffline(false);
  await expect
    .poll(() => journal(shop), { timeout: 20_000 })
    .toEqual(['Cash paid as rent: 1500.50', 'Transfer from Bank Account to Cash in Hand: 700.00']);
  // The balances must not move when the upload comes back. Had the transfer been counted again on
  // its return, cash would stand at -10050.
  expect([await balance(page, '1000'), await balance(page, '1010')]).toEqual(['-80050', '-70000']);
});

test('an account whose code another device gave out first takes only its own money', async ({ shop }) => {
  const page = await openBook(shop);
  // The device goes offline before the owner creates the safe, so it can't know that 1020 is taken
  // and gives the same code to the loan.
  await goOffline(page);
  const safe = { code: '1020', name: 'Safe at home', type: 'Asset' };
  await shop.owner.post('/accounts', safe);
  // It stands in the drawer.
  await page.dispatchEvent('[data-sheet="account"]', 'click');
  await page.fill('#form-name', 'Loan to driver');
  await page.selectOption('#form-sub', 'Other Current Asset');
  await page.click('#formSave');
  await toast(page, /1020 created/);
  // "+" stands where "Save" was. Right after that, a tap there is the second of two.
  await page.waitForTimeout(600);
  await openForm(page, 'payout');
  await fill(page, '700', '1000', '1020');
  await page.click('#formSave');
  // On the server 1020 is the safe by now. An entry sent with that code would put the driver's
  // money there, so it is refused until the loan has been uploaded.
  await toast(page, 'Loan to driver has not uploaded yet — sync first, then post this entry');

  await page.context().setOffline(false);
  const codeOfLoan = () =>
    page.evaluate(() => {
      // The account is found by name and then by its id, because its code is the very thing that
      // changes. An account that isn't found gives null, which matches no row.
      const loan = globalThis.D?.accounts.find(({ n }) => n === 'Loan to driver');
      const row = globalThis.__ZARLEN_V6_LOCAL__
        ?.raw()
        .get('SELECT code FROM accounts WHERE id = ?', [loan?.uid ?? null]);
      return [loan?.c, row?.code];
    });
  // The list on the page and the device book must both have moved to 1030, as the form reads one
  // and the posting the other.
  await expect.poll(codeOfLoan, { timeout: 30_000 }).toEqual(['1030', '1030']);
  // The form is still open, with the account that was chosen.
  await page.click('#formSave');
  await toast(page, 'Entry saved.');
  const { rows } = (await shop.owner.get('/ledger/trial-balance')) as { rows: { code: string; d: string }[] };
  expect(rows.map(({ code, d }) => `${code} ${d}`)).toEqual(['1000 0.00', '1030 700.00']);
  // The device book hears of it a moment later.
  await expect.poll(() => balance(page, '1030')).toBe('70000');
  // The safe kept its code and got none of the 700.
  expect(await balance(page, '1020')).toBe('0');
});

test('an offline entry for a closed month is refused at once, and posted with another date', async ({ shop }) => {
  const { owner } = shop;
  const page = await openBook(shop);
  const [year] = await owner.get('/fiscal-periods');
  await owner.post(`/fiscal-periods/${year.id}/months`, {});
  // Splitting the year gives a longer list of periods, and the second of them is the one to be
  // closed.
  const [, month] = await owner.get('/fiscal-periods');
  await owner.post(`/fiscal-periods/${month.id}/close`, {});
  const isKnown = () => page.evaluate(() => globalThis.D?.periods?.some(({ st }) => st === 'closed'));
  // Offline the device can refuse only what it has heard of, so the closing has to arrive before
  // the connection is cut.
  await expect.poll(isKnown, { timeout: 20_000 }).toBe(true);

  await goOffline(page);
  await openForm(page, 'payout');
  // The date that the form proposes is kept, to be put back after the refusal.
  const today = await page.inputValue('#form-date');
  await fill(page, '90', '1000', '6000');
  await page.fill('#form-date', month.start_date);
  await page.click('#formSave');
  await toast(page, 'The books of that month are closed.');
  // A refused entry must leave no trace in the device book. Only the second try, with an open
  // date, brings the 90.00 in as 9000.
  expect(await balance(page, '6000')).toBe('0');
  await page.fill('#form-date', today);
  await page.click('#formSave');
  await toast(page, 'Posted locally · waiting to upload: keep this page open');
  expect(await balance(page, '6000')).toBe('9000');
});

test('an offline entry whose storing failed is offered again, and posted once', async ({ shop }) => {
  const page = await openBook(shop);
  await goOffline(page);
  await failNextSave(page);
  await openForm(page, 'payout');
  await fill(page, '90', '1000', '6000');
  await page.click('#formSave');
  await toast(page, 'Local posting is awaiting durable storage.');
  // The sheet is hidden directly, so the unfinished entry stays behind while another form is
  // opened.
  await page.evaluate(() => document.querySelector('#formSheet')?.classList.remove('on'));

  await openForm(page, 'jv');
  await page.getByText('An earlier entry isn’t finished').waitFor();
  // The entry is already posted in the device book, only not stored, so it can be stored again but
  // not thrown away.
  await page.click('[data-pending="discard"]');
  await page.getByText('posted history cannot be discarded').waitFor();
  await page.click('[data-pending="retry"]');
  await toast(page, 'The earlier entry is saved · waiting to upload: keep this page open');
  // The retry finishes the same entry. Posted anew, it would make 18000.
  expect(await balance(page, '6000')).toBe('9000');
});

test('an offline entry that was never stored before the page ended is offered at the next start, and posted once', async ({
  shop,
}) => {
  shop.expectError(/ERR_FAILED|could not/);
  const page = await openBook(shop);
  await goOffline(page);
  await openForm(page, 'payout');
  await fill(page, '90', '1000', '6000');
  await page.evaluate(() => {
    // A flush that never ends keeps the entry in memory only: the book shows it, but nothing
    // reaches storage before the page is reloaded.
    if (globalThis.ZarlenDB?.db) globalThis.ZarlenDB.db.flush = () => new Promise(() => {});
  });
  await page.click('#formSave');
  await expect.poll(() => balance(page, '6000')).toBe('9000');
  // Uploads are blocked before the connection returns, so the entry can't reach the server on its
  // own before the check after the reload.
  await page.route('**/api/sync/push', (route) => route.abort());
  await page.context().setOffline(false);
  await page.reload();

  await page.getByRole('button', { name: 'Review entry' }).click();
  await page.getByText('An earlier entry isn’t finished').waitFor();
  // After the reload neither book has the entry. It's known only from the note about unfinished
  // entries, so the retry has to post it.
  expect([await balance(page, '6000'), await journal(shop)]).toEqual(['0', []]);
  await page.unroute('**/api/sync/push');
  await page.click('[data-pending="retry"]');
  await toast(page, 'The earlier entry is saved');
  await page.locator('#pendingEntry').waitFor({ state: 'detached' });
  await expect.poll(() => journal(shop)).toEqual(['Cash paid as rent: 90.00']);
});

test('one of many items is found by its code or name, and comes from a supplier who was added a moment ago', async ({
  shop,
}) => {
  const { owner } = shop;
  for (let at = 100; at < 145; at += 1) {
    await owner.post('/products', {
      sku: `SKU${at}`,
      name: `Soap ${at}`,
      barcode: `8961006${at}`,
      selling_price: '10',
    });
  }
  const page = await openBook(shop);
  // All 45 products have to be on the device, or the search below would count too few.
  await expect.poll(() => page.evaluate(() => globalThis.D?.items.length)).toBe(45);
  await openForm(page, 'supplier');
  await page.getByLabel('Supplier name').fill('Bilal Traders');
  await page.click('#formSave');
  await page.locator('#formSheet').waitFor({ state: 'hidden' });
  await page.evaluate(() => document.querySelector<HTMLElement>('#zarlenFab')?.click());
  await page.getByText('More actions').click();
  await page.click('#createSheet [data-sheet="grn"]');

  await page.getByLabel('Supplier', { exact: true }).selectOption({ index: 1 });
  const search = page.getByLabel('Product: Search…');
  const item = page.getByLabel('Product', { exact: true });
  await search.fill('soap 11');
  // Soap 110 to 119 match, which makes ten. With more than one match nothing is chosen yet.
  expect(await item.locator('option:not([hidden])').count()).toBe(10);
  expect(await item.inputValue()).toBe('');
  // A barcode fits one product only, so it is chosen without a further click.
  await search.fill('8961006117');
  expect(await item.inputValue()).toBe('SKU117');
  await page.getByLabel('Qty').fill('3');
  await page.getByLabel('Unit Cost').fill('5');
  await page.click('#formSave');
  await toast(page, /^GRN-43 · 3 × Soap 117/);
  // The supplier was created on the page a moment earlier, so the purchase can arrive only if the
  // server knows that supplier too.
  await expect.poll(async () => (await owner.get('/purchases')).length, { timeout: 20_000 }).toBe(1);
});
