/*
 * Follows open pages while the session behind them changes: another person signs in, another
 * business is chosen, a role is changed or the session ends. The pages of one browser context
 * share their cookies, so a sign-in in one place changes the sender for all of them. The tests
 * make an entry or leave it half done, change the session, and then ask the server as the owner
 * whether the entry arrived once and in the right shop. Refusals are part of these paths, so the
 * errors they log are announced before they can occur.
 */
import type { Page } from 'playwright-core';
import { expect } from 'vitest';
import type { Answer, Client } from '../server/harness.ts';
import { type Shop, test } from './harness.ts';

/** One browser, but more than one person, business or tab. */

async function signIn(page: Page, { email, password }: Client): Promise<void> {
  await page.locator('#authCard:not(.restoring) #inEmail').waitFor();
  await page.fill('#inEmail', email);
  await page.fill('#inPass', password);
  // Returns without waiting for the outcome. Callers wait for the page they expect, as that
  // differs with the role.
  await page.press('#inPass', 'Enter');
}

/** What happens in another tab, whose session is that of this one. Nothing of this one is on its way meanwhile. */
async function inOtherTab(page: Page, path: string, data: object): Promise<void> {
  const browser = page.context();
  // Offline stops the page, but not the context's own request client, which sends from outside the
  // page. Both use the same cookies, so after this sign-in or switch the page goes on under the
  // new session without having been told.
  await browser.setOffline(true);
  expect((await browser.request.post(`/api${path}`, { data })).ok()).toBe(true);
  await browser.setOffline(false);
}

/**
 * Being attached is enough, as the name of the business may stand in a menu that is closed. A
 * locked shell does not count.
 */
const shellOf = (page: Page, business: string) =>
  page.locator('#dodevaVhell:not(.locked) #workspaceBusiness', { hasText: business }).waitFor({ state: 'attached' });

/** The owner of the corner shop runs this one, too. */
async function secondShop({ server, owner }: Shop): Promise<{ tenant_id: string }> {
  // A new person opens the second shop and then takes the owner in by email, so that one sign-in
  // leads to two businesses.
  const partner = await server.signUp({ shop_name: 'Second shop' });
  await partner.post('/test/staff', { email: owner.email, role: 'owner' });
  // The partner's session belongs to the second shop, so the tenant_id is that shop's. The answer
  // can be posted to /auth/switch-shop as it stands.
  return partner.get('/auth/me');
}

/**
 * Asks through the owner's own client, which stays with the first shop even when the page has gone
 * on to another.
 */
const customersOf = async ({ owner }: Shop) => (await owner.get('/customers')).map(({ name }: Answer) => name);

/** Their role is about to change, and the server refuses what the page still asks for in the old one. */
async function openAsAccountant(shop: Shop, phone: boolean) {
  shop.expectError(/status of (401|403)/);
  const accountant = await shop.server.hire(shop.owner, 'accountant');
  const page = await shop.open({ signedIn: false, phone });
  await signIn(page, accountant);
  await shellOf(page, 'Corner shop');
  // Role changes made by the callers must come only after the page has got this far, so it is
  // waited for here.
  await page.waitForFunction(() => globalThis.__ZARLEN_V6_LOCAL__);
  return { accountant, page };
}

async function addCustomer(page: Page, name: string): Promise<void> {
  // Ends with the click on save and doesn't wait for the server. Callers poll for the customer, or
  // rely on the entry being still on its way.
  await page.click('#zarlenFab');
  const tile = page.locator('#createSheet [data-sheet="customer"]').first();
  // The tile may be folded away under the further actions, which are opened only then.
  if (!(await tile.isVisible())) await page.click('.more-actions summary');
  await tile.click();
  await page.fill('#form-name', name);
  await page.click('#formSave');
}

test('who owns a shop and works in another changes between both', async ({ shop }) => {
  // What the page still asks for the business that it leaves is refused.
  shop.expectError(/status of (401|403|409)/);
  const cashier = await shop.server.hire(shop.owner, 'cashier');
  const page = await shop.open({ signedIn: false, width: 360 });
  await signIn(page, cashier);
  await page.locator('#app #menuBtn').click();
  await page.getByRole('button', { name: 'Choose business' }).click();
  await page.getByRole('button', { name: 'Own shop' }).click();
  await shellOf(page, 'Own shop');

  // The first page may open only then, and closes what lies open over it.
  await page.waitForFunction(() => ZarlenBusinessAccess?.snapshot());
  // The way back starts from the name of the business in the shell, not from the 'Choose business'
  // of the cashier's menu.
  await page.getByRole('button', { name: 'More options' }).click();
  await page.locator('#workspaceBusiness').click();
  await page.getByRole('button', { name: 'Corner shop' }).click();
  await page.locator('#meChip').waitFor();
});

test('on the phone the way to the own shop leads over the sign-in', async ({ shop }) => {
  shop.expectError(/status of (401|403)/);
  const cashier = await shop.server.hire(shop.owner, 'cashier');
  const page = await shop.open({ signedIn: false, phone: true });
  await signIn(page, cashier);
  await page.locator('#app #menuBtn').click();
  await page.getByRole('button', { name: 'Choose business' }).click();
  await page.getByRole('button', { name: 'Own shop' }).click();
  // In the test above the choice opens the other shop directly; here it ends at the sign-in form,
  // and the same email and password lead on.
  await signIn(page, cashier);
  await shellOf(page, 'Own shop');
});

test('a cashier who becomes manager has the pages of a manager, on the phone without a new sign-in', async ({
  shop,
}) => {
  shop.expectError(/status of (401|403)/);
  const cashier = await shop.server.hire(shop.owner, 'cashier');
  const page = await shop.open({ signedIn: false, phone: true });
  await signIn(page, cashier);
  await page.locator('.till [name="search"]').waitFor();
  // Posting somebody who already works here changes their role; it doesn't add a second person.
  await shop.owner.post('/test/staff', { email: cashier.email, role: 'manager' });
  const menu = page.locator('#app .me-chip');
  let asked = 0;
  // Listens before the first focus event is sent, so that no request is missed.
  page.on('request', (request) => {
    if (request.url().endsWith('/auth/switch-shop')) asked += 1;
  });
  // Whatever was asked a moment ago is answered from memory.
  await expect
    .poll(async () => {
      // Stands for the return to the tab, upon which the page asks again who is signed in.
      await page.evaluate(() => window.dispatchEvent(new Event('focus')));
      return menu.textContent();
    })
    .toContain('manager');
  // Each further question would drop the answer to the one before.
  expect(asked).toBe(1);
  // The uploader has a session of its own to keep up to date, so the new role in the menu doesn't
  // prove this one.
  expect(await page.evaluate(() => ZarlenUploader?.session()?.role)).toBe('manager');
  await page.locator('#authCard').waitFor({ state: 'hidden' });
});

test.for([true, false])(
  'an accountant who becomes cashier has no books on the screen any more (phone: %s)',
  async (phone, { shop }) => {
    const { accountant, page } = await openAsAccountant(shop, phone);
    await shop.owner.post('/test/staff', { email: accountant.email, role: 'cashier' });
    // Whatever was asked a moment ago is answered from memory.
    const till = page.locator('.till [name="search"]');
    await expect
      .poll(async () => {
        // The page may load anew in the middle of this call, which then throws because its context
        // is gone. The poll must go on regardless and look for the till in the new page.
        await page.evaluate(() => window.dispatchEvent(new Event('focus'))).catch(() => {});
        return till.isVisible();
      })
      .toBe(true);
    // The till alone is not enough: the shell with the books must not stay beside it.
    await page.locator('#zarlenRoot').waitFor({ state: 'hidden' });
  },
);

test.for([true, false])('an accountant who becomes owner can sell at once (phone: %s)', async (phone, { shop }) => {
  const { accountant, page } = await openAsAccountant(shop, phone);
  // An entry that is open stays until it is put away.
  await page.click('#zarlenFab');
  await page.click('#createSheet [data-sheet="jv"]');
  await shop.owner.post('/test/staff', { email: accountant.email, role: 'owner' });
  // Sends the focus event and reads the role in the same breath, so a new role shows at one of the
  // later rounds.
  const isKnown = () =>
    page.evaluate(() => {
      window.dispatchEvent(new Event('focus'));
      return ZarlenBusinessAccess?.snapshot()?.role;
    });
  await expect.poll(isKnown).toBe('owner');
  // The new role is known by now, and yet the open entry has not been taken away.
  expect(await page.isVisible('#form-memo')).toBe(true);
  // Puts the entry away, after which the page is free to change to that of an owner.
  await page.evaluate(() => document.querySelector('#formSheet')?.classList.remove('on'));
  await expect
    .poll(async () => {
      // Both calls may hit a page that is just loading and are then repeated in the next round.
      await page.evaluate(() => window.dispatchEvent(new Event('focus'))).catch(() => {});
      await page.evaluate(() => ZarlenOpeningBooks?.go?.('pos')).catch(() => {});
      return page.locator('#p-pos').isVisible();
    })
    .toBe(true);
  // A visible counter is not yet the end: the books on the device must be there as well, with
  // their accounts.
  await page.waitForFunction(() => globalThis.__ZARLEN_V6_LOCAL__ && D?.accounts.some(({ c }) => c === '6200'));
});

test('a till sells nothing in the name of who signed in in another tab', async ({ shop }) => {
  shop.expectError(/status of (401|403|409)/);
  const tea = { name: 'Tea', sku: 'TEA', selling_price: '120', purchase_price: '50', opening_qty: '9' };
  await shop.owner.post('/tax/rates', { tax_code: 'STD', rate_percent: '18', valid_from: '2026-01-01' });
  await shop.owner.post('/products', tea);
  const cashier = await shop.server.hire(shop.owner, 'cashier');
  const manager = await shop.server.hire(shop.owner, 'manager');
  const till = await shop.open({ signedIn: false });
  await signIn(till, cashier);
  // The bill and the way of paying are settled while the cashier is still signed in, so only the
  // last press falls into the other session.
  await till.locator('.till [data-product]').first().click();
  await till.locator('[data-tender]').first().click();

  await inOtherTab(till, '/auth/login', { email: manager.email, password: manager.password });
  // The page still shows the cashier, but its cookies are now the manager's. A sale that went
  // through would be booked to the wrong person.
  await till.getByRole('button', { name: 'Complete Sale' }).click();
  await till.getByRole('alert').filter({ hasText: 'Until you sign in again' }).waitFor();
  expect(await shop.owner.get('/sales')).toEqual([]);

  // The cashier comes back, and the bill is still there.
  await till.getByRole('button', { name: 'Sign in again' }).click();
  // Only the password is asked for: the page knows whose bill this is.
  await till.getByRole('dialog').getByLabel('Password').fill(cashier.password);
  await till.keyboard.press('Enter');
  await till.getByRole('alert').filter({ hasText: 'Until you sign in again' }).waitFor({ state: 'detached' });
  // Nothing is entered again. The single sale below shows that the refused attempt left none
  // behind and that the bill was complete.
  await till.getByRole('button', { name: 'Complete Sale' }).click();
  await expect.poll(async () => (await shop.owner.get('/sales')).length).toBe(1);
});

test('what an owner enters while somebody else is signed in in another tab waits for the owner', async ({ shop }) => {
  shop.expectError(/status of 40[19]|in this browser now|as somebody else now/);
  // This cashier works in a business of their own, not in the corner shop, so an entry sent under
  // their session would end up with strangers.
  const { email, password } = await shop.server.hire(await shop.server.signUp(), 'cashier');
  const page = await shop.open();
  await shellOf(page, 'Corner shop');
  await inOtherTab(page, '/auth/login', { email, password });
  await addCustomer(page, 'Zainab Bibi');
  await page.getByRole('button', { name: 'Sign in again' }).click();
  await page.fill('#rcPass', shop.owner.password);
  await page.keyboard.press('Enter');
  // Signing in again is enough to send the customer, who has not been typed a second time.
  await expect.poll(() => customersOf(shop)).toEqual(['Zainab Bibi']);
  await expect.poll(() => page.locator('.session-taken').count()).toBe(0);
});

test.for([
  ['manager', 1280],
  ['accountant', 360],
] as const)(
  'what the %s has typed while somebody else signs in in another tab is sent from where it stands',
  async ([role, width], { shop }) => {
    shop.expectError(/status of 40[139]|in this browser now|as somebody else now/);
    const { email, password } = await shop.server.hire(shop.owner, 'cashier');
    const person = await shop.server.hire(shop.owner, role);
    const page = await shop.open({ as: person, width, path: '/app.html#/expenses' });
    // Only the accountant's case waits for this; the manager's goes on without it.
    if (role === 'accountant') await page.waitForFunction(() => globalThis.__ZARLEN_V6_LOCAL__);
    await page.getByRole('button', { name: 'Add Expense' }).first().click();
    const form = page.getByRole('dialog', { name: 'Add Expense' });
    await form.getByLabel('Amount *').fill('654.5');
    await form.getByLabel('Category').selectOption('Rent');
    // Connected throughout: without a connection, the expense would wait on this device.
    await page.context().request.post('/api/auth/login', { data: { email, password } });
    // Set up before the click and awaited after it, as the answer could otherwise come before
    // anybody listens.
    const refusal = page.waitForResponse((answer) => answer.request().method() === 'POST' && answer.status() === 409);
    const send = form.getByRole('button', { name: 'Add Expense' });
    await send.click();
    await refusal;
    // Who has signed in again before the page has heard it is asked to retry the same expense.
    await expect.poll(() => send.isEnabled()).toBe(true);
    await form.getByRole('button', { name: 'Sign in again' }).click();
    await page.getByRole('textbox', { name: 'Password' }).fill(person.password);
    await page.keyboard.press('Enter');
    // While this notice stands, the form sends nothing, so the second click has to wait until it
    // is gone.
    await form.getByText('nothing from this page is sent').waitFor({ state: 'detached' });
    await send.click();
    await form.waitFor({ state: 'detached' });
    // One expense after two clicks: the refused one was not saved. 654.5 comes back with two
    // decimals.
    expect(await shop.owner.get('/expenses')).toMatchObject([{ amount: '654.50' }]);
    expect(new URL(page.url()).hash).toBe('#/expenses');
  },
);

test('a page whose business another tab has left says so, and one tap sends what waits', async ({ shop }) => {
  shop.expectError(/status of 409|in this browser now|as somebody else now/);
  const second = await secondShop(shop);
  const page = await shop.open();
  await shellOf(page, 'Corner shop');
  // The person stays the same and only the business changes, which is why one button without a
  // password leads back.
  await inOtherTab(page, '/auth/switch-shop', second);
  await addCustomer(page, 'Zainab Bibi');
  // The refusal has taken no right away, so no page leaves the menu.
  await page.evaluate(() => ZarlenBusinessAccess?.refresh());
  expect(await page.evaluate(() => ZarlenBusinessAccess?.may('POST', '/sales'))).toBe(true);
  await page.getByRole('button', { name: 'Switch back to Corner shop' }).click();
  // The customer has to land in the corner shop, where the entry was made, and not in the second
  // one.
  await expect.poll(() => customersOf(shop)).toEqual(['Zainab Bibi']);
  await expect.poll(() => page.locator('.session-taken').count()).toBe(0);
});

test('staff whose session has ended go on where they were, and read what they haven’t finished there', async ({
  shop,
}) => {
  shop.expectError(/status of 401/);
  const manager = await shop.server.hire(shop.owner, 'manager');
  const page = await shop.open({ as: manager, path: '/app.html#/expenses' });
  const add = page.getByRole('button', { name: 'Add Expense' }).first();
  const form = page.getByRole('dialog', { name: 'Add Expense' });
  await add.click();
  await form.getByLabel('Amount *').fill('654.5');
  await form.getByLabel('Category').selectOption('Rent');
  // Ends every session of the manager but the one of this client, and so the one that the page
  // uses. The page learns of it only when it sends the expense.
  await manager.post('/auth/sessions/end-others');
  await form.getByRole('button', { name: 'Add Expense' }).click();
  await signIn(page, manager);
  await page.getByText('You have not finished this entry: Add Expense').waitFor();
  await add.click();
  // The amount must have outlived the sign-in. The category isn't chosen again before sending
  // either.
  expect(await form.getByLabel('Amount *').inputValue()).toBe('654.5');
  await form.getByRole('button', { name: 'Add Expense' }).click();
  await form.waitFor({ state: 'detached' });
  expect(await shop.owner.get('/expenses')).toMatchObject([{ amount: '654.50' }]);
});

test('what an owner has entered right before they go on to another business is sent first', async ({ shop }) => {
  shop.expectError(/status of (401|403|409)/);
  await secondShop(shop);
  const page = await shop.open();
  await shellOf(page, 'Corner shop');
  // Returns while the customer may still be on the way, and the switch follows at once. The entry
  // must leave before the session belongs to the second shop.
  await addCustomer(page, 'Zainab Bibi');
  await page.locator('#workspaceBusiness').click();
  await page.getByRole('button', { name: 'Second shop' }).click();
  await shellOf(page, 'Second shop');
  // Read once and not polled: when the second shop is open, the customer must have arrived
  // already.
  expect(await customersOf(shop)).toEqual(['Zainab Bibi']);
});

test('a switch whose answer is lost opens the business all the same', async ({ shop }) => {
  shop.expectError(/ERR_FAILED|status of 409|Session changed while opening the book/);
  await secondShop(shop);
  const page = await shop.open();
  await shellOf(page, 'Corner shop');
  await page.route(
    '**/api/auth/switch-shop',
    async (route) => {
      // The server does switch the session, but the page sees a failed request. It has to find out
      // where it stands, as nobody presses the button again.
      await route.fetch();
      await route.abort();
    },
    { times: 1 },
  );
  await page.locator('#workspaceBusiness').click();
  await page.getByRole('button', { name: 'Second shop' }).click();
  await shellOf(page, 'Second shop');
});

test('a duplicated tab takes no entry that nobody would keep, and opens the books when the first is closed', async ({
  shop,
}) => {
  shop.expectError(/canonical bootstrap|another tab/);
  // Gives the books something to be recognised by when the second tab opens them at the end.
  await shop.owner.post('/customers', { name: 'Bilal' });
  const first = await shop.open();
  await shellOf(first, 'Corner shop');
  // A page of the same context shares the session and the storage with the first, as a duplicated
  // tab does.
  const second = await first.context().newPage();
  await second.goto('/app.html#/workspace/debtors');
  const gate = second.getByRole('dialog', { name: 'The books cannot be opened' });
  await gate.waitFor();
  await second.getByText('Dashboard').first().waitFor({ state: 'attached' });
  // Going to a page by script must not get past the dialog either.
  await second.evaluate(() => ZarlenOpeningBooks?.go?.('debtors'));
  expect(await gate.isVisible()).toBe(true);

  // The first tab holds the books until it is closed, so a retry before this would meet the same
  // dialog.
  await first.close();
  await gate.getByRole('button', { name: 'Retry' }).click();
  await gate.waitFor({ state: 'hidden' });
  await expect.poll(() => second.evaluate(() => globalThis.D?.customers.map(({ n }) => n))).toEqual(['Bilal']);
});
