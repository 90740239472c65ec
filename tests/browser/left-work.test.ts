/*
 * Checks that work which the server doesn't have yet outlives what can happen to a page: an ended
 * session, another person's sign-in, a reload or a lost connection. Most of it is made at the till
 * or in a form, while uploads are blocked or the connection is gone. Then the session or the page
 * is ended, the way to the server is opened again, and the records are read back through the API.
 * Ending sessions relies on two clients: the one in the test ends all others of the same person,
 * and so the one in the page. Each test names the errors that it brings about itself, since they
 * are expected.
 */
import type { Page } from 'playwright-core';
import { expect } from 'vitest';
import type { Client } from '../server/harness.ts';
import { goOffline, type Shop, test } from './harness.ts';

/** Soap for 100 without a tax question. */
async function stock({ server }: Shop, owner: Client) {
  // Taken from the server's clock, so that the rate and the opening stock are valid on its present
  // day.
  const day = server.now().toISOString().slice(0, 10);
  await owner.post('/tax/rates', { tax_code: 'STD', rate_percent: '0', valid_from: day });
  const soap = { sku: 'SOAP', name: 'Soap', selling_price: '100', purchase_price: '60' };
  await owner.post('/products', { ...soap, opening_qty: '9', opening_date: day });
}

async function signIn(page: Page, { email, password }: Client) {
  // While the card is still restoring a session, the form isn't ready to be filled in.
  await page.locator('#authCard:not(.restoring)').waitFor();
  await page.locator('#inEmail').fill(email);
  await page.locator('#inPass').fill(password);
  await page.keyboard.press('Enter');
  await page.locator('#dodevaVhell:not(.locked)').waitFor();
}

/** The counter, once the goods and the tax rules are there. */
async function openCounter(page: Page) {
  const isReady = () =>
    page.evaluate(() => {
      // Goods alone aren't enough: without tax rates the sale couldn't be worked out. The page may
      // also be reloading at this moment, which is why the poll below takes a failed call for "not
      // yet".
      const rules = __ZarlenOfflineSales?.readyLocal && __ZarlenOfflineSales.context().rates.length;
      return Boolean(rules && globalThis.D?.items.length);
    });
  await expect.poll(() => isReady().catch(() => false), { timeout: 30_000 }).toBe(true);
  await page.locator('#dodevaVhell:not(.locked)').waitFor();
  await page.evaluate(() => ZarlenOpeningBooks?.go?.('pos'));
  await page.locator('#posGrid [data-add]').first().waitFor();
}

/** A sale that the till keeps, and can't send yet. */
async function sellUnsent(till: Page): Promise<void> {
  await openCounter(till);
  // Blocked only once the counter is ready. Downloads go on, so it is just the upload that fails,
  // and the sale stays on the device.
  await till.route('**/api/sync/push', (route) => route.abort());
  await till.locator('#posGrid [data-add]').first().click();
  // Exactly the price of one soap, so there is no change to give.
  await till.locator('#posTender').fill('100');
  await till.keyboard.press('Control+Enter');
  await till.locator('#posSaleDone').waitFor();
}

test('a sale that waits in one business outlives a sign-in to another', async ({ shop }) => {
  const { server, expectError } = shop;
  for (const pattern of [/status of 401/, /net::ERR_FAILED/, /Session/, /status of 409/]) expectError(pattern);
  const person = await server.hire(shop.owner, 'accountant');
  const { shops } = await person.get('/auth/shops');
  // The order of the names decides which business is which. A name that isn't in the list would
  // give `undefined`.
  const [own, other] = ['Own shop', 'Corner shop'].map((name) =>
    shops.find((one: { shop_name: string }) => one.shop_name === name),
  );
  // The client of the test moves to the person's own business first, so that the goods are created
  // there.
  await person.post('/auth/switch-shop', own);
  await stock(shop, person);

  const till = await shop.open({ signedIn: false });
  await signIn(till, person);
  await sellUnsent(till);

  // The next sign-in on the page is to open the other business, so the person is moved there
  // before the session in the page is ended.
  await person.post('/auth/switch-shop', other);
  await person.post('/auth/sessions/end-others');
  // Uploads work again from here on. If the sale still waits, it is because another business is
  // open and not because of the connection.
  await till.unroute('**/api/sync/push');
  // A rejection is swallowed, as an ended session makes one likely. What counts is the sign-in
  // card, for which the next step waits.
  await till.evaluate(() => ZarlenUploader?.liveSessions().catch(() => {}));
  await signIn(till, person);
  await till.getByText('The records of Own shop are kept only while this page stays open.').waitFor();
  await till.getByRole('button', { name: 'Switch business' }).click();

  // The list of sales is that of the client's present business, so it has to move back before
  // asking.
  await person.post('/auth/switch-shop', own);
  const sales = async () => (await person.get('/sales')).map((sale: { total_exact: string }) => sale.total_exact);
  // One sale of 100.00 means that it was uploaded, and not twice.
  await expect.poll(sales, { timeout: 20_000 }).toEqual(['100.00']);
});

test('an owner’s waiting sale outlives a cashier on the same page, and nobody gives it up unasked', async ({
  shop,
}) => {
  const { owner, server, expectError } = shop;
  for (const pattern of [/status of (401|500)/, /net::ERR_FAILED/, /Session/, /sync failed/i]) expectError(pattern);
  await stock(shop, owner);
  const cashier = await server.hire(owner, 'cashier');
  const till = await shop.open();
  await sellUnsent(till);
  await owner.post('/auth/sessions/end-others');
  await till.evaluate(() => ZarlenUploader?.liveSessions().catch(() => {}));
  await till.locator('#authCard:not(.restoring)').waitFor();
  await till.locator('#inEmail').fill(cashier.email);
  await till.locator('#inPass').fill(cashier.password);
  await till.keyboard.press('Enter');

  const question = till.getByRole('dialog', { name: 'Sign out with unsent records?' });
  await till.locator('#meChip').click();
  // Declining must leave everything as it was. The question is awaited until it has gone, because
  // the same one is asked again below.
  await question.getByRole('button', { name: 'Cancel' }).click();
  await question.waitFor({ state: 'detached' });
  // Makes the switch fail after the person has agreed to it, to see that the sale isn't given up
  // for a switch that didn't happen.
  await till.route('**/api/auth/switch-shop', (route) => route.fulfill({ status: 500, json: {} }));
  await till.locator('#businessBtn').click();
  await till.getByRole('button', { name: 'Own shop' }).click();
  const agree = question.getByRole('button', { name: 'Switch business' });
  // The wait for the response starts together with the click, so that it can't be missed.
  await Promise.all([till.waitForResponse('**/api/auth/switch-shop'), agree.click()]);
  // `dispatchEvent` gives false when a listener has prevented the event, which is how a page asks
  // before it is closed. The event has to be cancelable for that. False therefore means that
  // unsent work is still guarded.
  const mayClose = () => till.evaluate(() => dispatchEvent(new Event('beforeunload', { cancelable: true })));
  expect(await mayClose()).toBe(false);

  await till.unroute('**/api/sync/push');
  // The cashier's session ends in turn, so the page offers both people and the owner can be
  // chosen.
  await cashier.post('/auth/sessions/end-others');
  await till.evaluate(() => ZarlenUploader?.liveSessions().catch(() => {}));
  await till.getByRole('button', { name: `Sign in as ${cashier.email}` }).waitFor();
  await till.getByRole('button', { name: `Sign in as ${owner.email}` }).click();
  await till.getByRole('textbox', { name: 'Password' }).fill(owner.password);
  await till.keyboard.press('Enter');
  const sales = async () => (await owner.get('/sales')).map((sale: { total_exact: string }) => sale.total_exact);
  // The sale goes up once its owner has signed in again, and just once.
  await expect.poll(sales, { timeout: 20_000 }).toEqual(['100.00']);
});

test('the open bill and a half-typed form come back to their person, and to nobody else', async ({ shop }) => {
  const { owner, server, expectError } = shop;
  for (const pattern of [/status of 401/, /Session/]) expectError(pattern);
  await stock(shop, owner);
  const colleague = await server.hire(owner, 'accountant');
  const till = await shop.open();
  await openCounter(till);
  await till.locator('#posGrid [data-add]').first().click();
  // Leaves the bill open with one soap on it and begins a journal entry, so that two different
  // kinds of unfinished work exist at once.
  await till.click('#zarlenFab');
  await till.click('#createSheet [data-sheet="jv"]');
  await till.locator('#jvAdd').click();
  await till.locator('#jv-debit-2').fill('75');
  await till.locator('#form-memo').fill('Rent of August');
  // Who closes the page now loses nothing, and is asked nothing.
  const mayClose = () => till.evaluate(() => dispatchEvent(new Event('beforeunload', { cancelable: true })));
  // Polled, because the drafts take a moment to be stored. Once they are, the page has no reason
  // left to hold anyone back, and the session can be ended without losing them.
  await expect.poll(mayClose).toBe(true);

  await owner.post('/auth/sessions/end-others');
  await till.evaluate(() => ZarlenUploader?.liveSessions().catch(() => {}));
  await signIn(till, colleague);
  // The colleague's books have to be loaded first. Checked too soon, the drafts would be absent
  // simply because nothing was there yet.
  await till.waitForFunction(() => globalThis.__ZARLEN_V6_LOCAL__ && globalThis.D?.items.length);
  const drafts = () =>
    till.evaluate(() =>
      Promise.all([ZarlenCommandDrafts?.loadCommandState('counter-held-bills'), document.querySelector('#entryDraft')]),
    );
  // Neither the held bill in the storage nor the note about an unfinished entry may reach the
  // colleague.
  expect(await drafts()).toEqual([undefined, null]);
  await till.evaluate(() => ZarlenUploader?.signOut());

  // The owner begins with a fresh page, so what comes back is from the storage and not from the
  // memory of the old one.
  await till.reload();
  await signIn(till, owner);
  await till.getByText('You have not finished this entry: New Journal Entry').waitFor();
  await till.getByRole('button', { name: 'Continue' }).click();
  expect([await till.inputValue('#jv-debit-2'), await till.inputValue('#form-memo')]).toEqual(['75', 'Rent of August']);
  // Takes the form off the screen without going through its own way of closing, since the counter
  // lies behind it.
  await till.evaluate(() => document.querySelector('#formSheet')?.classList.remove('on'));
  await openCounter(till);
  // One row at 100.00 is the bill as it was left.
  expect(await till.locator('#posCart .cart-row').count()).toBe(1);
  expect(await till.locator('#posComplete').textContent()).toBe('Complete Sale · 100.00');
});

test('an entry that is saved after the session has ended was not posted, and is there again', async ({ shop }) => {
  const { owner } = shop;
  for (const pattern of [/status of 401/, /[Ss]ession/]) shop.expectError(pattern);
  const page = await shop.open();
  await page.waitForFunction(() => globalThis.__ZARLEN_V6_LOCAL__ && globalThis.D?.accounts.length);
  await page.click('#zarlenFab');
  await page.click('#createSheet [data-sheet="payout"]');
  await page.selectOption('#form-first', '1000');
  await page.selectOption('#form-second', '6000');
  await page.fill('#form-amount', '500');
  // Ended after the form has been filled in and before it is saved, so that the refusal meets a
  // complete entry.
  await owner.post('/auth/sessions/end-others');
  await page.click('#formSave');
  await signIn(page, owner);
  await page.getByText('You have not finished this entry: Paid money').waitFor();
  await page.getByRole('button', { name: 'Continue' }).click();
  expect([await page.inputValue('#form-amount'), await page.inputValue('#form-second')]).toEqual(['500', '6000']);
  await page.click('#formSave');
  await page.getByText('Entry saved.').waitFor();
  // Saved twice, but the first time was refused: a single entry shows that it left nothing behind.
  expect(await owner.get('/journal')).toHaveLength(1);
});

test('a type of business and a tax rate that were chosen without a connection outlive a reload without a PIN', async ({
  shop,
}) => {
  shop.expectError(/device is offline|when fetching the script|tax rules could not be read|ERR_FAILED/);
  const page = await shop.open();
  await page.waitForFunction(() => globalThis.__ZARLEN_V6_LOCAL__ && globalThis.D?.accounts.length);
  await page.evaluate(() => ZarlenOpeningBooks?.go?.('settings'));
  await goOffline(page);
  // Dispatched directly, as the control may not be in view. Both choices are made with no
  // connection, so neither can have reached the server yet.
  await page.dispatchEvent('#bizMfg', 'click');
  await page.locator('[data-gst="5"]').first().dispatchEvent('click');
  // Waits from before the connection returns, because the request may go out at once or only after
  // the reload.
  const sent = page.waitForRequest((request) => request.method() === 'POST' && request.url().endsWith('/tax/rates'));
  await page.context().setOffline(false);
  await page.reload();
  expect((await sent).postDataJSON()).toMatchObject({ tax_code: 'STD', rate_percent: '5' });
  const type = async () => (await shop.owner.get('/settings')).business_type;
  // Polled on the server, since the page sends this by itself some time after the reload.
  await expect.poll(type, { timeout: 20_000 }).toBe('manufacturing');
});

test('a sale that an owner left on a shared device goes up with the next person, and the trail names both', async ({
  shop,
}) => {
  const { owner, server, expectError } = shop;
  for (const pattern of [/status of (401|403)/, /net::ERR_FAILED/, /[Ss]ession/, /sync failed/i]) expectError(pattern);
  await stock(shop, owner);
  const colleague = await server.hire(owner, 'accountant');
  const till = await shop.open();
  await openCounter(till);
  // With a PIN the records stay on the device for the next person, who needs it to open them
  // further down.
  await till.evaluate(() => ZarlenBookLock?.setPin('482916'));
  await till.route('**/api/sync/push', (route) => route.abort());
  await till.locator('#posGrid [data-add]').first().click();
  await till.locator('#posTender').fill('100');
  await till.keyboard.press('Control+Enter');
  await till.locator('#posSaleDone').waitFor();
  // The sale has to be written down before the session ends. Until `flush` gives true, it might
  // exist in the page's memory only.
  await expect.poll(() => till.evaluate(() => ZarlenDB?.db?.flush())).toBe(true);
  await owner.post('/auth/sessions/end-others');
  await till.evaluate(() => ZarlenUploader?.liveSessions().catch(() => {}));
  // Opened before the colleague signs in, so that the first session able to upload is the
  // colleague's and not the owner's.
  await till.unroute('**/api/sync/push');
  await till.locator('#authCard:not(.restoring)').waitFor();
  await till.locator('#inEmail').fill(colleague.email);
  await till.locator('#inPass').fill(colleague.password);
  await till.keyboard.press('Enter');
  // The exact label keeps the search from matching other fields whose names merely contain the
  // word.
  await till.getByRole('dialog', { name: 'Enter your PIN' }).getByLabel('PIN', { exact: true }).fill('482916');
  await till.keyboard.press('Enter');

  const sales = async () => (await owner.get('/sales')).map((sale: { total_exact: string }) => sale.total_exact);
  await expect.poll(sales, { timeout: 20_000 }).toEqual(['100.00']);
  const { logs } = await owner.get('/audit-logs?entity_type=sale');
  // The upload ran under the colleague's session, so that is the user of the log; the owner is
  // named as the one who entered the sale. The list must hold this one record.
  expect(logs).toMatchObject([{ user_email: colleague.email, after: { entered_by: owner.email } }]);
});

test('a sale without a connection and a PIN outlives its page, and its number is given once', async ({ shop }) => {
  shop.expectError(/net::ERR_FAILED/);
  await stock(shop, shop.owner);
  const till = await shop.open();
  // The browser may ask whether to leave a page with unsent work. Accepting lets the reload go
  // ahead.
  till.on('dialog', (question) => question.accept());
  await openCounter(till);
  await till.route('**/api/sync/push', (route) => route.abort());
  // Used before and after the reload, so that both sales are alike and differ in their receipt
  // numbers alone.
  const sell = async () => {
    await till.locator('#posGrid [data-add]').first().click();
    await till.locator('#posTender').fill('100');
    await till.locator('#posComplete').click();
  };
  // Before the first download has come, nothing is sold without a connection.
  await till.waitForFunction(() => __ZARLEN_V6_LOCAL__?.cursor());
  await till.context().setOffline(true);
  await sell();
  // Declining the PIN is the point here: the sale has to be kept without one.
  await till.getByRole('dialog', { name: 'Set a PIN for this device' }).getByText('Not now').click();
  await till.locator('#posSaleDone').waitFor();

  // The network is back, but uploads are still blocked. The second sale thus gets its number while
  // the first is unsent, when the device alone can know that 1043 is taken.
  await till.context().setOffline(false);
  await till.reload();
  await openCounter(till);
  await sell();
  await till.locator('#posSaleDone').waitFor();
  await till.unroute('**/api/sync/push');
  const receipts = async () => (await shop.owner.get('/sales')).map(({ notes }: { notes: string }) => notes).sort();
  // Two different numbers in a row: had the reload forgotten the first sale, 1043 would be given
  // twice. They are sorted, as the order in which the server lists them doesn't matter here.
  await expect.poll(receipts, { timeout: 60_000 }).toEqual(['Receipt INV-1043', 'Receipt INV-1044']);
});

test('new people and goods that no server has heard of outlive a reload without a PIN', async ({ shop }) => {
  shop.expectError(/device is offline|when fetching the script|ERR_FAILED/);
  const page = await shop.open();
  page.on('dialog', (question) => question.accept());
  await page.waitForFunction(() => globalThis.__ZARLEN_V6_LOCAL__ && globalThis.D?.accounts.length);
  // The line is dead, though the browser has a network.
  await page.route('**/api/sync/push', () => new Promise(() => {}));
  // The kind chooses the form, and each key in `fields` is the end of a field's id: `opening`
  // fills `#form-opening`.
  const add = async (kind: string, fields: Record<string, string>) => {
    await page.click('#zarlenFab');
    await page.click(`#createSheet [data-sheet="${kind}"]`);
    for (const [name, value] of Object.entries(fields)) await page.fill(`#form-${name}`, value);
    await page.click('#formSave');
  };
  await add('customer', { name: 'Ahmed', opening: '250' });
  await page.getByText('Ahmed added — now in Debtors · waiting to upload: keep this page open').waitFor();
  // The customer was added with an upload that never ends, the item is added with no connection at
  // all, so both ways of being unsent are covered.
  await goOffline(page);
  await add('item', { name: 'Soap', price: '50', cost: '30', quantity: '7' });
  await page.getByText('Soap added with 7 in stock').waitFor();
  await page.context().setOffline(false);
  await page.reload();
  // Both records must be back on the page with their ids before uploads are let through. They
  // can't have come from the server, as nothing has been uploaded.
  await page.waitForFunction(() => globalThis.D?.items[0]?.oso_id && globalThis.D.customers[0]?.oid);
  await page.unroute('**/api/sync/push');
  // Loads the page anew without the blocked route, so that no upload left hanging from before
  // stands in the way.
  await page.reload();
  const known = async () => [
    (await shop.owner.get('/customers')).map(({ name, balance }: Record<string, string>) => [name, balance]),
    (await shop.owner.get('/products')).map(({ name, stock_qty }: Record<string, string>) => [name, stock_qty]),
  ];
  // One customer and one product, after two reloads: nothing was lost and nothing was created
  // twice. The opening balance of 250 and the stock of 7 have come along.
  await expect.poll(known, { timeout: 20_000 }).toEqual([[['Ahmed', '250.00']], [['Soap', '7']]]);
});
