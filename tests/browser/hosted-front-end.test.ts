/*
 * Checks the pages as staff and owners meet them: menus by role, navigation and drafts, the end of
 * a session, and work that waits in a page without a connection. Most of it signs in through the
 * real form or opens a page for a hired person, then moves by changing the hash. The tests on
 * waiting work share a purchase without lines: it is blocked on its way until the end, and the
 * server's refusal then proves that it survived and arrived.
 */
import type { Page } from 'playwright-core';
import { expect } from 'vitest';
import type { Client } from '../server/harness.ts';
import { type Shop, test } from './harness.ts';

async function signIn(page: Page, { email, password }: Client): Promise<void> {
  // The form is in the document while a session is still being restored, so typing waits until
  // that is over.
  await page.locator('#authCard:not(.restoring) #inEmail').waitFor();
  await page.fill('#inEmail', email);
  await page.fill('#inPass', password);
  await page.press('#inPass', 'Enter');
}

/**
 * Changes the hash inside the page instead of loading it anew, so what the page holds in memory
 * stays.
 */
const go = (page: Page, hash: string) =>
  page.evaluate((to) => {
    location.hash = to;
  }, hash);

const headed = (page: Page, title: string) =>
  page.locator('#view').getByRole('heading', { name: title, level: 1 }).waitFor();

/** A page without a connection, in which a purchase waits that reaches no server yet. */
async function openWithPurchase(shop: Shop, person: Client): Promise<Page> {
  const page = await shop.open({ as: person });
  await page.locator('#meChip').waitFor();
  // This block outlasts the offline state. When a test restores the connection, the purchase still
  // cannot leave until reachesServer lifts the route.
  await page.route('**/api/purchases', (route) => route.abort());
  await page.context().setOffline(true);
  await page.evaluate(async () => {
    const id = crypto.randomUUID();
    // The body has an id and no lines, so the server is bound to refuse it, and that refusal is
    // what reachesServer looks for.
    await ZarlenOfflineCommands?.keep({ path: '/purchases', body: { id }, label: 'Flour' });
  });
  return page;
}

/** Lets the purchase through. Whether the page sends it by itself or is asked to, the server says what it lacks. */
async function reachesServer(page: Page): Promise<void> {
  await page.unroute('**/api/purchases');
  const answers = () =>
    page.evaluate(async () => {
      // Repeated at each poll, so it does not matter whether the page was quicker; the error of
      // each waiting command is read afterwards.
      await ZarlenOfflineCommands?.replay();
      return (await ZarlenOfflineCommands?.list())?.map(({ error }) => error);
    });
  // Exactly one error is expected: an empty list would mean that the purchase was lost, two that
  // it was doubled, and another text that it failed before the server looked at it.
  await expect.poll(answers).toEqual(['A purchase needs at least one line']);
}

test('a cashier gets the menu of the role, is kept from the closed pages, and can leave and come back', async ({
  shop,
}) => {
  shop.expectError(/status of (401|403)/);
  const cashier = await shop.server.hire(shop.owner, 'cashier');
  const page = await shop.open({ signedIn: false, width: 360 });
  // The second round starts from the sign-in that the first one's sign-out left behind, in the
  // same page.
  for (let visit = 0; visit < 2; visit += 1) {
    await signIn(page, cashier);
    await page.locator('#meChip').waitFor();
    expect(new URL(page.url()).hash).toBe('#/pos');
    await page.click('#menuBtn');
    // Every entry leads to a page, and each has a right.
    const routes = await page.evaluate(() => Object.keys(globalThis.ZarlenModules?.routes ?? {}));
    const entries = await page
      .locator('#sideNav a[data-nav]')
      .evaluateAll((links) => links.map((link) => link.getAttribute('data-nav') ?? ''));
    expect(entries).toContain('/pos');
    // Collects the entries that lead nowhere, and /users, which a cashier must not be offered.
    // Both kinds have to be absent.
    expect(entries.filter((path) => !routes.includes(path) || path === '/users')).toEqual([]);

    // The menu closes by Back, and a tap on the page that is shown leaves it there.
    await page.goBack();
    await page.locator('#menuBtn[aria-expanded="false"]').waitFor();
    await page.click('#menuBtn');
    await page.locator('#sideNav a[href="#/pos"]').click();
    await page.locator('#menuBtn[aria-expanded="false"]').waitFor();
    expect(new URL(page.url()).hash).toBe('#/pos');

    // Two different refusals follow: settings are closed to the role, while payroll is off for the
    // whole business and the page points to the owner.
    await go(page, '#/settings');
    await headed(page, 'Not for your role');
    await page.getByRole('link', { name: 'Return to POS Terminal' }).click();
    await go(page, '#/payroll');
    await headed(page, 'This module is off for this business');
    await page.getByText(/^Payroll.*: .*owner/).waitFor();
    await page.getByRole('button', { name: 'Sign out' }).click();
    // Only a padlock says what it does.
    await page.getByRole('dialog').getByRole('button', { name: 'Sign out' }).click();
  }
  // Signing out may load the page anew, so the global has to be there before it is asked.
  await page.waitForFunction(() => globalThis.ZarlenUploader);
  // Null means that the server has no session to give back, so the sign-out did not end in the
  // page alone.
  expect(await page.evaluate(() => ZarlenUploader?.restoreFromServer())).toBeNull();
});

test('a trade’s staff have its pages under the thumb, and no entry asks for what the role may not read', async ({
  shop,
}) => {
  // Enabled before anyone is hired or a page is opened, so each role gets the menu of the trade
  // from the start.
  await shop.owner.post('/modules/enable', { modules: ['restaurant'] });
  for (const role of ['employee', 'cashier', 'manager']) {
    const page = await shop.open({ as: await shop.server.hire(shop.owner, role), width: 360 });
    await page.locator('#bottomnav a[href="#/orders"]').waitFor();
    const links = await page
      .locator('#sideNav a[data-nav], #bottomnav a')
      .evaluateAll((all) => all.map((link) => link.getAttribute('href') ?? ''));
    // The side menu and the bar at the foot share some links; the set opens each page once.
    for (const hash of new Set(links)) {
      await go(page, hash);
      await page.locator('#view h1').first().waitFor();
      // Waits for the loading to end before the next hash, or a refused request of this page could
      // go unnoticed. A page that shows nothing busy passes at once.
      await page.locator('#view [aria-busy="true"]').first().waitFor({ state: 'hidden' });
    }
  }
});

test('who reloads the page stays on it, with the tab and the filters, and a phone offers one way to add things', async ({
  shop,
}) => {
  shop.expectError(/status of (401|403)/);
  const page = await shop.open({ signedIn: false, width: 360 });
  await signIn(page, await shop.server.hire(shop.owner, 'manager'));
  await page.locator('#meChip').waitFor();
  await go(page, '#/sales?tab=invoices');
  await page.locator('#view [data-tab="cpo"]').click();
  // Listening starts before the typing, and the reload waits for the answer; otherwise the page
  // could be reloaded before the filter had taken effect.
  const searched = page.waitForResponse(/q=Bano/);
  await page.locator('#view [name="q"]').fill('Bano');
  await searched;
  await page.reload();
  await page.locator('#view [data-tab="cpo"][aria-selected="true"]').waitFor();
  expect(await page.locator('#view [name="q"]').inputValue()).toBe('Bano');

  const create = page.getByRole('button', { name: 'Quick actions' });
  // The button sits in the bar at the foot, and the role query on the click below would fail if
  // there were a second one.
  expect(await create.evaluate((button) => button.closest('nav')?.id)).toBe('bottomnav');
  await create.click();
  // Back closes the sheet only. The address must still be the sales page with its query, so
  // neither page nor filters are lost.
  await page.goBack();
  await page.locator('#actionSheet.open').waitFor({ state: 'detached' });
  expect(new URL(page.url()).hash).toMatch(/^#\/sales\?/);
  await create.click();
  await page.getByRole('button', { name: 'New Sale' }).click();
  await page.waitForURL(/#\/sales\/new$/);
  await page.reload();
  // After the reload the hash is checked once the page has been drawn, since a redirect would come
  // with the drawing.
  await page.locator('#view .page--enter').first().waitFor();
  expect(new URL(page.url()).hash).toBe('#/sales/new');
});

test('staff come back from a customer to the list', async ({ shop }) => {
  const { id } = await shop.owner.post('/customers', { name: 'Ayesha' });
  const page = await shop.open({ as: await shop.server.hire(shop.owner, 'manager') });
  await page.locator('#meChip').waitFor();
  // Opened by its address, without having been on the list, so the button cannot rely on going
  // back in the history.
  await go(page, `#/customers?id=${id}`);
  await headed(page, 'Ayesha');
  await page.getByRole('button', { name: 'Back to search or party list' }).click();
  await headed(page, 'Customers');
});

test('staff are asked before they leave what they typed on a page, and not once it is saved', async ({ shop }) => {
  const page = await shop.open({ as: await shop.server.hire(shop.owner, 'admin') });
  await page.locator('#meChip').waitFor();
  await go(page, '#/business-controls');
  const discount = page.getByLabel('Largest discount a cashier can give (%)');
  await discount.fill('7');
  const question = page.getByRole('dialog', { name: 'Leave this draft?' });
  // Three ways out: a link in the menu, Back in the browser, and a button on the page. They are
  // functions so that each starts only after the question of the one before has gone.
  for (const leave of [
    () => page.locator('#sideNav a[href="#/expenses"]').click(),
    () => page.goBack(),
    () => page.getByRole('button', { name: 'No low stock warnings' }).click(),
  ]) {
    await leave();
    await question.getByRole('button', { name: 'Keep editing' }).click();
    await question.waitFor({ state: 'detached' });
  }
  // Three refusals to leave, and the typed value is still there.
  expect(await discount.inputValue()).toBe('7');
  await page.getByRole('button', { name: 'Save counter controls' }).click();
  await page.getByText('Counter controls saved').waitFor();
  // The same link that raised the question before now leads straight on, because nothing is
  // unsaved.
  await page.locator('#sideNav a[href="#/expenses"]').click();
  await headed(page, 'Expenses');
});

test('a till that nobody touches for 15 minutes is signed out, and says so to who comes back', async ({ shop }) => {
  shop.expectError(/status of (401|403)/);
  const page = await shop.open({ signedIn: false });
  // The clock is replaced first and the page reloaded after, so that its timers are set on the
  // clock that the test moves.
  await page.clock.install();
  await page.reload();
  await signIn(page, await shop.server.hire(shop.owner, 'cashier'));
  await page.locator('#meChip').waitFor();
  // 14 minutes, a move of the mouse, and 14 more make 28 in all but only 14 without a touch, which
  // stays below the limit of 15.
  await page.clock.fastForward('14:00');
  await page.mouse.move(100, 100);
  await page.clock.fastForward('14:00');
  // What only the page holds would go with the session.
  await page.context().setOffline(true);
  await page.evaluate(async () => {
    const id = crypto.randomUUID();
    await ZarlenOfflineCommands?.keep({ path: '/purchases', body: { id }, label: 'Flour' });
  });
  // Now 16 minutes without a touch, past the limit, yet the person must still be signed in because
  // a purchase waits in the page.
  await page.clock.fastForward('02:00');
  await page.locator('#meChip').waitFor();
  // With the waiting purchase forgotten, nothing holds the sign-out back any longer.
  await page.evaluate(async () => {
    for (const command of (await ZarlenOfflineCommands?.list()) ?? []) await ZarlenOfflineCommands?.forget(command);
  });
  await page.context().setOffline(false);
  await page.clock.fastForward('01:10');
  await page.locator('#authCard:not(.restoring) #inEmail').waitFor();
  // Nobody moves a mouse only once, and the page may still be loading.
  let at = 200;
  const notice = page.getByText('Session expired due to 15 minutes of inactivity.');
  await expect
    .poll(async () => {
      // The clock moves only when told to, so each try lets two seconds pass for whatever the page
      // still has to do. The new position makes each move a real one.
      await page.clock.runFor(2000);
      at += 1;
      await page.mouse.move(at, 200);
      return notice.isVisible();
    })
    .toBe(true);
});

test('whoever is given another role has its menu at once, on the page that is open', async ({ shop }) => {
  // The page may still be asking what the new role may not read.
  shop.expectError(/status of (401|403)|ERR_|Your role may not do this/);
  const manager = await shop.server.hire(shop.owner, 'manager');
  const page = await shop.open({ as: manager });
  // The entry has to be seen first; otherwise its absence at the end could just mean that the menu
  // was not drawn yet.
  await page.locator('#sideNav').getByText('Expenses', { exact: true }).waitFor();
  const members: { id: string; username: string }[] = await shop.owner.get('/users');
  const member = members.find(({ username }) => username === manager.email);
  // Changed by the owner through the server. Nothing is clicked or reloaded in the manager's page
  // afterwards.
  await shop.owner.put(`/users/${member?.id}`, { role: 'cashier' });
  await page.locator('#sideNav').getByText('Expenses', { exact: true }).waitFor({ state: 'detached' });
});

test('what staff entered without a connection outlives the end of their session and a new role', async ({ shop }) => {
  // The first page may still be asking what the new role may not read.
  shop.expectError(/status of (401|403)|ERR_FAILED|Your role may not do this/);
  const manager = await shop.server.hire(shop.owner, 'manager');
  const page = await shop.open({ as: manager });
  await page.locator('#meChip').waitFor();
  await page.context().setOffline(true);
  await page.evaluate(async () => {
    const id = crypto.randomUUID();
    await ZarlenOfflineCommands?.keep({ path: '/purchases', body: { id }, label: 'Flour' });
  });
  // Set before the connection returns, so the purchase cannot slip out before the count at the
  // end.
  await page.route('**/api/purchases', (route) => route.abort());
  await shop.owner.post('/test/staff', { email: manager.email, role: 'cashier' });
  // Without its cookies the browser has no session to show, while the page and what it keeps stay
  // open.
  await page.context().clearCookies();
  await page.context().setOffline(false);
  await page.getByRole('button', { name: 'Sign in again' }).click();
  await page.getByRole('textbox', { name: 'Password' }).fill(manager.password);
  await page.keyboard.press('Enter');
  await page.locator('#meChip').getByText('cashier').waitFor();
  // One purchase is still kept, though it was entered as a manager and the person is now a
  // cashier.
  expect(await page.evaluate(() => ZarlenOfflineCommands?.keptByPage())).toBe(1);
});

test('what staff left waiting outlives the next person on the page, and a password that the owner changed', async ({
  shop,
}) => {
  const { owner, server } = shop;
  // What the page was still asking for somebody else is answered 409.
  shop.expectError(/status of (401|403|409|422)|ERR_FAILED|[Ss]ession/);
  const account = { email: 'storekeeper@example.com', password: 'first-long-passphrase' };
  const { id } = await owner.post('/users', { username: account.email, role: 'manager', password: account.password });
  const first = await server.signIn(account);
  const next = await server.hire(owner, 'cashier');
  const page = await openWithPurchase(shop, first);
  // Makes the page ask the server, so that it finds its session ended. The call may fail for that
  // very reason, hence the empty catch.
  const endSession = () => page.evaluate(() => ZarlenUploader?.liveSessions().catch(() => {}));
  const password = 'second-long-passphrase';
  // Done while the page is offline, so it learns of the new password only when it next reaches the
  // server.
  await owner.put(`/users/${id}`, { role: 'manager', password });
  await page.context().setOffline(false);
  await endSession();

  await page.getByRole('textbox', { name: 'Email' }).fill(next.email);
  await page.getByRole('button', { name: 'Sign in as somebody else' }).click();
  await page.getByRole('textbox', { name: 'Password' }).fill(next.password);
  await page.keyboard.press('Enter');
  await page.locator('#meChip').getByText('cashier').waitFor();
  // Sent from the cashier's own client outside the browser, so the session in the page is among
  // the others that end.
  await next.post('/auth/sessions/end-others');
  await endSession();

  // The page still offers the first person by address, and the password must now be the new one.
  await page.getByRole('button', { name: `Sign in as ${account.email}` }).click();
  await page.getByRole('textbox', { name: 'Password' }).fill(password);
  await page.keyboard.press('Enter');
  await page.locator('#meChip').getByText('manager').waitFor();
  // Another person has used the page in between, and the purchase of the first still arrives once.
  await reachesServer(page);
});

test('what waits in a page outlives a sign-in that opens another business, and the way back', async ({ shop }) => {
  shop.expectError(/status of (401|409|422)|ERR_FAILED|[Ss]ession/);
  const person = await shop.server.hire(shop.owner, 'manager');
  const page = await openWithPurchase(shop, person);
  const { shops } = await person.get('/auth/shops');
  // Switched from the client outside the browser, so that the next sign-in opens "Own shop", while
  // the purchase was entered in the other business.
  await person.post(
    '/auth/switch-shop',
    shops.find((one: { shop_name: string }) => one.shop_name === 'Own shop'),
  );
  await person.post('/auth/sessions/end-others');
  await page.context().setOffline(false);
  await page.evaluate(() => ZarlenUploader?.liveSessions().catch(() => {}));
  await page.getByRole('button', { name: 'Sign in again' }).click();
  await page.getByRole('textbox', { name: 'Password' }).fill(person.password);
  await page.keyboard.press('Enter');
  // Waits for the name in the chip, or the next step could still act on the business that is being
  // left.
  const switchTo = async (name: string) => {
    await page.locator('#businessBtn').click();
    await page.getByRole('button', { name }).click();
    await page.locator('#meChip').getByText(name).waitFor();
  };
  await page.locator('#meChip').getByText('Own shop').waitFor();
  await switchTo('Corner shop');
  // Leaves a page open in this business that the other one must not show after the switch.
  await go(page, '#/suppliers');
  await headed(page, 'Suppliers');
  await switchTo('Own shop');
  // Not what the other business had open.
  await headed(page, 'Dashboard');
  await switchTo('Corner shop');
  // The role belongs to the business: seeing "manager" again shows that the page is back where the
  // purchase can be sent.
  await page.locator('#meChip').getByText('manager').waitFor();
  await reachesServer(page);
});

test('without the shell an owner still has pages and book, and a page that lost its scripts a Retry', async ({
  shop,
}) => {
  shop.expectError(/ERR_FAILED|shell markup did not load|did not start/);
  // Another page is opened first, because the route has to be in place before app.html asks for
  // its scripts.
  const page = await shop.open({ path: '/offline-fallback.html' });
  await page.route(/\/shell-assets\.js/, (route) => route.abort());
  await page.goto('/app.html');
  await page.locator('#meChip').waitFor();
  // The book has started although the markup of the shell never came.
  expect(await page.evaluate(() => globalThis.__ZARLEN_CANONICAL_BOOT__?.state)).toBe('booted');

  await page.route(/\/start\.js/, (route) => route.abort());
  await page.reload();
  await page.getByText('This page did not start completely. Reload it.').waitFor();
  // Lifts both blocks, the shell's included; with either left, Retry could not bring back the
  // whole page that is awaited below.
  await page.unrouteAll();
  await page.getByRole('button', { name: 'Retry' }).click();
  await page.locator('#dodevaVhell:not(.locked)').waitFor();
});
