/*
 * Drives the sign-up, sign-in and recovery forms in a real browser and checks where the user ends
 * up when a password, a code or an answer from the server goes wrong. The helpers at the top wait
 * for the two states a page can settle in, the form or the opened shell, and type into the forms.
 * Where the server is to have done its work although the page never hears of it, a route handler
 * fetches first and aborts afterwards. Errors that a test provokes are announced to the harness
 * before the steps that cause them.
 */
import { text } from 'node:stream/consumers';
import { TOTP } from 'otpauth';
import type { Page } from 'playwright-core';
import { expect } from 'vitest';
import { test } from './harness.ts';

/**
 * The class belongs to the selector because waitFor by itself asks only for visibility and would
 * not tell a locked shell from an open one.
 */
const opened = (page: Page) => page.locator('#dodevaVhell:not(.locked)').waitFor();
/**
 * A card that still carries the restoring class doesn't match, so nobody types before the page has
 * given up resuming a session.
 */
const form = (page: Page) => page.locator('#authCard:not(.restoring) #inEmail').waitFor();
/** Also those of a page that isn't on screen. */
const press = (page: Page, button: string) => page.locator(button).dispatchEvent('click');

/**
 * Returns as soon as Enter is pressed. What follows is left to the caller, since a test may expect
 * the open shell, the row for a code or an error.
 */
async function signIn(page: Page, { email, password }: { email: string; password: string }) {
  await form(page);
  await page.fill('#inEmail', email);
  await page.fill('#inPass', password);
  await page.press('#inPass', 'Enter');
}

/** The first step of a sign-up. */
async function introduce(page: Page, name: string, { email, password }: { email: string; password: string }) {
  // Playwright's fill waits for a field that can be edited, so no wait for the form comes first.
  // Enter in the repeated passphrase submits the step.
  await page.fill('#uName', name);
  await page.fill('#uEmail', email);
  await page.fill('#uPass', password);
  await page.fill('#uPass2', password);
  await page.press('#uPass2', 'Enter');
}

test('an answer that is lost at a reload signs nobody out, and neither do several', async ({ shop }) => {
  shop.expectError(/ERR_FAILED/);
  const page = await shop.open();
  await opened(page);
  // The route falls away after that many requests. With 1 the next request already reaches the
  // server; with 4 the first four are cut off, and the page still has to end up open.
  for (const times of [1, 4]) {
    await page.route('**/api/auth/me', (route) => route.abort(), { times });
    await page.reload();
    await opened(page);
  }
});

test('a new owner signs up by keyboard, keeps the codes, and comes back with one of them', async ({ shop }) => {
  shop.expectError(/status of (401|422)/);
  const page = await shop.open({ signedIn: false, width: 360, path: '/app.html?auth=signup&segment=freelance' });
  // Twenty times the same letter gets through the form's own steps and is turned down only by the
  // server, once the account is to be created.
  const person = { email: 'ayesha@shop.example', password: 'aaaaaaaaaaaaaaaaaaaa' };
  await page.press('#uName', 'Enter');
  await page.getByRole('alert').getByText('Enter your full name.').waitFor();
  await introduce(page, 'Ayesha Khan', person);
  await page.fill('#uBiz', 'Khan & <b>Sons</b>');
  await page.selectOption('#uCountry', 'AE');
  // The question about tax is still open here, so Enter must ask for a choice and not move on. The
  // same key on the same field succeeds once it is answered.
  await page.press('#uBiz', 'Enter');
  await page.getByRole('alert').getByText('Choose one of the three.').waitFor();
  await page.getByText('You charge no tax.').click();
  await page.press('#uBiz', 'Enter');
  // innerText contains the tags only if the name was shown as plain text; inserted as markup, they
  // would be missing and the pattern would fail. The s flag lets it run across line breaks.
  expect(await page.locator('#upReview').innerText()).toMatch(
    /Khan & <b>Sons<\/b>.*Service.*United Arab Emirates.*AED — UAE Dirham/s,
  );
  await page.getByRole('checkbox', { name: 'I agree to the terms' }).press('Space');
  await page.click('#btnCreate');

  // The server finds the passphrase too simple: only that is typed again.
  await page.getByText('Choose a passphrase with more different characters.').waitFor();
  person.password = 'two donkeys carry the rice';
  // This types wherever the focus is, without naming a field. It works only if the page has gone
  // back to the passphrase and typing replaces the old one; otherwise the repetition below would
  // differ.
  await page.keyboard.type(person.password);
  await page.fill('#uPass2', person.password);
  await page.press('#uPass2', 'Enter');
  // Business name, country, tax choice and consent are not entered again, so they must have
  // survived the return to the first step.
  await page.press('#uBiz', 'Enter');
  await page.click('#btnCreate');

  await page.locator('#codesSheet.on').waitFor();
  expect(await page.locator('#codesSheet .sheet').evaluate((sheet) => sheet.scrollTop)).toBe(0);
  // Escape must not close the sheet: the click that follows needs its button, and even that is
  // refused as long as the codes are neither saved nor confirmed.
  await page.keyboard.press('Escape');
  await page.click('#codesDone');
  await page.getByRole('status').getByText('Confirm you have saved the codes first').waitFor();
  // The wait for the download begins before the click, as the event could be missed if it were
  // awaited only afterwards.
  const [download] = await Promise.all([page.waitForEvent('download'), page.click('#codesSave')]);
  const sheet = await text(await download.createReadStream());
  expect(sheet).toContain('Business: Khan & <b>Sons</b>\nYour account: ayesha@shop.example\n');
  await page.click('#codesDone');
  await opened(page);
  const settings = await page.evaluate(() => ZarlenUploader?.fetchSettings());
  // The type of business was never chosen by hand: it follows from segment=freelance in the
  // address. The tax of 0 comes from the answer that no tax is charged.
  expect(settings).toMatchObject({ owner_name: 'Ayesha Khan', business_type: 'service', tax_percent: '0' });

  const phone = await shop.open({ signedIn: false, phone: true });
  await form(phone);
  await phone.tap('#forgot');
  await phone.fill('#fgEmail', person.email);
  // Takes the third code out of the downloaded text: the m flag lets the pattern begin at any
  // line, and the capture ends at the first blank. This shows that the saved file is enough to get
  // back in.
  await phone.fill('#fgCode', /^3\. (\S+)/m.exec(sheet)?.[1] ?? '');
  await phone.fill('#fgPass', 'three donkeys carry the rice');
  await phone.tap('#fgGo');
  await opened(phone);
  await phone.getByText('Password changed · 9 recovery codes left').waitFor();
  // A new device knows the owner by name, too.
  await expect.poll(() => phone.locator('#ruName').textContent()).toBe('Ayesha Khan');
});

test('with two-step sign-in the password alone opens nothing, and other devices can be signed out', async ({
  shop,
}) => {
  shop.expectError(/status of (401|422)/);
  const office = await shop.open();
  await opened(office);
  await press(office, '#mfaToggle');
  const key = await office.locator('#mfaSheet.on #mfaKey').innerText();
  // The key is displayed with spaces between its characters, which have to go before it can serve
  // as the secret.
  const app = new TOTP({ secret: key.replaceAll(' ', '') });
  await office.fill('#mfaCode', app.generate());
  await office.press('#mfaCode', 'Enter');
  await office.locator('#codesSheet.on').waitFor();

  const till = await shop.open({ signedIn: false });
  await signIn(till, shop.owner);
  await till.fill('#inCode', '000000');
  await till.press('#inCode', 'Enter');
  await till.getByText('That code was not accepted. Enter the code that is showing now.').waitFor();
  // Whoever corrects the password begins again, without a reproach.
  await till.locator('#inPass').press('End+x');
  // The key press above holds End and types x, which adds one letter to the password. That edit
  // alone must hide the row for the code and empty the error.
  await till.locator('#inMfaRow').waitFor({ state: 'hidden' });
  expect(await till.locator('#inErr').innerText()).toBe('');
  await signIn(till, shop.owner);
  // A code of the following 30-second period, so it isn't the one that switched two-step sign-in
  // on, even if that period is still running. It passes only because the server accepts a code one
  // period early.
  await till.fill('#inCode', app.generate({ timestamp: Date.now() + 30_000 }));
  await till.press('#inCode', 'Enter');
  await opened(till);
  expect(await till.inputValue('#inPass')).toBe('');

  await press(office, '#sessEnd');
  await office.getByText('Signed out everywhere else').waitFor();
  // Going to another view gives this page an occasion to find out that its session has ended on
  // the server.
  await till.evaluate(() => ZarlenOpeningBooks?.go?.('sync'));
  await till.getByText('Please sign in again. What you entered is kept.').waitFor();
  await form(till);
});

test('codes that nobody has seen are never taken for kept', async ({ shop }) => {
  shop.expectError(/ERR_FAILED/);
  const office = await shop.open();
  await opened(office);
  // Lets the request take effect on the server and drops only the answer. Without the fetch before
  // the abort nothing would have changed there. Only one request is hit, so a repetition gets its
  // answer.
  const lose = (path: string) =>
    office.route(
      path,
      async (route) => {
        await route.fetch();
        await route.abort();
      },
      { times: 1 },
    );
  const unsaved = office.getByText('Your newest recovery codes were not saved');

  await press(office, '#mfaToggle');
  const key = await office.locator('#mfaSheet.on #mfaKey').innerText();
  const app = new TOTP({ secret: key.replaceAll(' ', '') });
  await lose('**/api/auth/mfa/enable');
  await office.fill('#mfaCode', app.generate());
  await office.click('#mfaGo');
  await office.getByText('Two-step sign-in is on, but its recovery codes did not arrive.').waitFor();
  // The page never received the answer to the switch, so it has to learn from the server that
  // two-step sign-in is on.
  await expect.poll(() => office.locator('#mfaStat').textContent()).toContain('On since');
  await unsaved.waitFor();

  await lose('**/api/auth/recovery-codes');
  await office.getByRole('button', { name: 'Issue new recovery codes' }).click();
  await office.getByText('The new codes did not arrive. Issue new codes again.').waitFor();
  await expect.poll(() => office.locator('#codesStat').textContent()).toContain('issue a new set soon');

  await office.getByRole('button', { name: 'Issue new recovery codes' }).click();
  await office.locator('#codesSheet.on').waitFor();
  // These codes are on screen but not confirmed, so leaving has to ask first. The listener is set
  // up before the reload and awaited together with it, because the reload can't finish until the
  // question is answered.
  const asked = office.waitForEvent('dialog').then((dialog) => dialog.accept());
  await Promise.all([asked, office.reload()]);
  await opened(office);
  await office.getByRole('button', { name: 'Issue new recovery codes' }).click();
  await office.getByRole('checkbox', { name: 'I have saved these codes' }).click();
  await office.click('#codesDone');
  // The note has to leave the document altogether, and does so only after a set has been confirmed
  // as saved; merely showing one, as before the reload, is not enough.
  await unsaved.waitFor({ state: 'detached' });
});

test('a new business keeps its details when the answer to the sign-up is lost', async ({ shop }) => {
  shop.expectError(/ERR_FAILED/);
  const page = await shop.open({ signedIn: false, path: '/app.html?segment=freelance#/signup' });
  const person = { email: 'Bilal@shop.example', password: 'four goats cross the bridge' };
  await introduce(page, 'Bilal', person);
  await page.fill('#uBiz', 'Bilal Repairs');
  await page.click('#uMore summary');
  await page.fill('#uNtn', '7654321-0');
  await page.selectOption('#uCountry', 'PK');
  await page.getByText('You charge no tax.').click();
  await page.press('#uBiz', 'Enter');
  await page.click('#terms');
  // The account is created, but the page sees a network failure and can't know which of the two
  // happened.
  await page.route('**/api/auth/signup', async (route) => {
    await route.fetch();
    await route.abort();
  });
  await page.click('#btnCreate');
  await page.getByText('The account may exist all the same').waitFor();

  await page.click('[data-atab="in"]');
  await signIn(page, person);
  await opened(page);
  const settings = () => page.evaluate(() => ZarlenUploader?.fetchSettings());
  // The tax number was typed into the sign-up form only, yet must be in the settings after an
  // ordinary sign-in. It is polled because the page may still be sending it when the shell opens.
  await expect.poll(settings).toMatchObject({ tax_id: '7654321-0', business_type: 'service', owner_name: 'Bilal' });
});

test('a reload needs no password, and a server that never answers gives the form back', async ({ shop }) => {
  const page = await shop.open();
  await opened(page);
  await page.reload();
  await opened(page);

  // On a busy machine seconds would go by unasked.
  await page.clock.install();
  // The clock can only be paused ahead of the present, and a minute leaves room for slow steps.
  // From here the page's timers advance only through runFor.
  await page.clock.pauseAt(Date.now() + 60_000);
  // A handler that neither answers nor aborts leaves the request pending, like a server that stays
  // silent.
  await page.route('**/api/auth/me', () => {});
  await page.reload();
  await page.getByRole('status').getByText('Opening your books…').waitFor();
  // After 7,000 ms the form must still be hidden, and after 1,000 more, 8,000 in all, it must be
  // there: the page's patience has to end between the two.
  await page.clock.runFor(7_000);
  expect(await page.isVisible('#inEmail')).toBe(false);
  await page.clock.runFor(1_000);
  await form(page);
});

test('a cashier’s sign-in leaves the owner’s shell closed', async ({ shop }) => {
  // Not everybody may read the settings.
  shop.expectError(/status of 403 .*\/api\/settings/);
  const page = await shop.open({ signedIn: false });
  await signIn(page, await shop.server.hire(shop.owner, 'cashier'));
  // Waiting for the session first gives the last check its meaning: before the sign-in the shell
  // would be locked in any case.
  await page.waitForFunction(() => ZarlenUploader?.isAuthenticated());
  await page.getByRole('button', { name: 'Sign out' }).waitFor();
  expect(await page.locator('#dodevaVhell').getAttribute('class')).toContain('locked');
});

test('the next owner on a page finds nothing of the last business, also after a sign-in that failed half-way', async ({
  shop,
}) => {
  shop.expectError(/status of (401|500)|Session changed while opening the book/);
  const next = await shop.server.signUp({ shop_name: 'Second shop' });
  await shop.owner.post('/products', {
    name: 'Tea',
    sku: 'TEA',
    selling_price: '100',
    purchase_price: '50',
    opening_qty: '9',
  });
  await next.post('/products', { name: 'Bread', sku: 'BREAD', selling_price: '70' });
  const page = await shop.open();
  await opened(page);
  await page.evaluate(() => ZarlenOpeningBooks?.go?.('pos'));
  await page.locator('#posGrid [data-add="TEA"]').click();
  const heard = page.locator('#p-pos [role="status"]', { hasText: 'Tea, 1.' });
  await heard.waitFor({ state: 'attached' });
  await page.evaluate(() => ZarlenUploader?.signOut());
  expect(await heard.count()).toBe(0);

  // The password is accepted, but one request needed for opening the books fails, which leaves the
  // sign-in half-way. The second attempt finds the route gone.
  await page.route('**/api/regulated-stock-access', (route) => route.fulfill({ status: 500 }), { times: 1 });
  await signIn(page, next);
  await expect.poll(() => page.locator('#inErr').innerText()).not.toBe('');
  await signIn(page, next);
  await opened(page);
  await page.evaluate(() => ZarlenOpeningBooks?.go?.('pos'));
  await page.locator('#posGrid [data-add="BREAD"]').waitFor();
  // textContent also takes in hidden elements, so a remnant of the first business would be found
  // even where nobody can see it.
  expect(await page.evaluate(() => [D?.items.map(({ n }) => n), document.body.textContent?.includes('Tea')])).toEqual([
    ['Bread'],
    false,
  ]);
});
