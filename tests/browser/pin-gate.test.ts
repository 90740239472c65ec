/*
 * Checks the PIN that locks a shop's books on a device: setting it, unlocking after a reload or
 * idle time, working without the server, and starting over when the PIN or the stored copy is
 * lost. The tests act through the dialogs where a person would, and through the page's globals
 * where a state has to be set up quickly. Two copies are involved, the opening books behind D and
 * the device database behind ZarlenDB. Tests that reload without a usable server first wait until
 * both are written, since the page then has nothing else to open from.
 */
import { expect } from 'vitest';
import { test } from './harness.ts';

test('behind its PIN the book outlives a reload, and opens by keyboard alone', async ({ shop }) => {
  const page = await shop.open({ width: 360 });
  await page.locator('#dodevaVhell:not(.locked)').waitFor();
  // Nobody has to set one.
  const offer = page.getByRole('dialog', { name: 'Set a PIN for this device' });
  await page.getByRole('button', { name: 'Set a PIN for this device' }).click();
  await offer.waitFor();
  // Four digits are typed and then dropped with Escape, so this leaves no PIN behind. The one that
  // counts is set below.
  await page.keyboard.type('4829');
  await page.keyboard.press('Escape');
  await offer.waitFor({ state: 'hidden' });
  await page.evaluate(async () => {
    await ZarlenBookLock?.setPin('482916');
    D?.customers.push({ c: 'CUST-001', n: 'Bilal' });
    // Awaited before the reload, which would otherwise lose a customer that exists only in memory.
    await ZarlenOpeningBooks?.persistNow();
  });
  await page.reload();

  const gate = page.getByRole('dialog', { name: 'Enter your PIN' });
  await gate.getByText('The books for Corner shop are locked on this device.').waitFor();
  const pin = gate.getByLabel('PIN', { exact: true });
  // The rest is typed without a click into the field, so the gate has to put the focus there by
  // itself.
  await expect.poll(() => pin.evaluate((field) => field === document.activeElement)).toBe(true);
  // The gate must not close on Escape. What is typed next still has to reach its field.
  await page.keyboard.press('Escape');
  await page.keyboard.type('111111');
  await page.keyboard.press('Enter');
  await gate.getByText('That PIN is not correct').waitFor();
  // Behind a closed gate the page holds no customers, so a wrong PIN has nothing to reveal.
  expect(await page.evaluate(() => D?.customers)).toEqual([]);
  // Typed without emptying the field. If the wrong digits were still in it, the PIN would read
  // 111111482916 and fail.
  await page.keyboard.type('482916');
  await page.keyboard.press('Enter');
  await gate.waitFor({ state: 'hidden' });
  await page.waitForFunction(() => D?.customers[0]?.n === 'Bilal');
});

test('who sets a PIN when another tab has one already is asked for that, and keeps what was entered', async ({
  shop,
}) => {
  const page = await shop.open();
  await page.locator('#dodevaVhell:not(.locked)').waitFor();
  // A page of the same context shares its storage, so the PIN set there holds for this tab too,
  // which hasn't been told.
  const other = await page.context().newPage();
  await other.goto('/app.html');
  // The PIN belongs to a scope, so the other tab has to know its own before it sets one.
  await other.waitForFunction(() => ZarlenBookLock?.status().scope);
  await other.evaluate(() => ZarlenBookLock?.setPin('111111'));
  await other.close();
  await page.evaluate(() => {
    D?.customers.push({ c: 'CUST-001', n: 'Bilal' });
    // Leads to the screen with the button that sets a PIN.
    ZarlenOpeningBooks?.go?.('sync');
  });
  await page.locator('#lockSet').click();
  await page.locator('#pinIn').fill('482916');
  await page.locator('#pinIn2').fill('482916');
  await page.keyboard.press('Enter');

  const gate = page.getByRole('dialog', { name: 'Enter your PIN' });
  await gate.getByText('Unlock before changing the PIN').waitFor();
  // The gate wants the PIN of the other tab, not the new one that was just typed twice.
  await gate.getByLabel('PIN', { exact: true }).fill('111111');
  await page.keyboard.press('Enter');
  await gate.waitFor({ state: 'hidden' });
  // Unlocking must not replace the list by an older one: the customer that was entered before the
  // question is there, and once.
  expect(await page.evaluate(() => D?.customers.map(({ n }) => n))).toEqual(['Bilal']);
});

test('a till that is left alone over an open bill drops the book and asks for the PIN, each time anew', async ({
  shop,
}) => {
  shop.expectError(/writes frozen: .*The books are locked on this device|time of the last sync was not kept/);
  const tea = { name: 'Tea', sku: 'TEA', selling_price: '120', purchase_price: '50', opening_qty: '9' };
  await shop.owner.post('/products', tea);
  // Starts on a page beside the app, because the clock has to be replaced before the app sets its
  // timers. Otherwise the idle time would run on the real clock.
  const page = await shop.open({ path: '/offline-fallback.html', keepsApplication: true });
  await page.clock.install();
  await page.goto('/app.html');
  await page.waitForFunction(() => D?.items.length === 1);
  await page.evaluate(() => ZarlenBookLock?.setPin('482916'));
  const gate = page.getByRole('dialog', { name: 'Enter your PIN' });
  // A second round shows that unlocking starts the idle time again and doesn't end the watch.
  for (let time = 0; time < 2; time += 1) {
    // The shell that has just opened may still go to its first page.
    const sellsTea = async () => {
      await page.evaluate(() => ZarlenOpeningBooks?.go?.('pos'));
      // The short timeout turns a missed tap into false instead of a failed test, so the poll can
      // go to the till again and retry.
      const tap = page.locator('#posGrid [data-add]').first().click({ timeout: 2000 });
      return tap.then(
        () => true,
        () => false,
      );
    };
    await expect.poll(sellsTea).toBe(true);
    // The wait for the load is begun before the clock moves, since the lock reloads the page and
    // the event could be over otherwise. 16 minutes are enough to pass the idle limit.
    await Promise.all([page.waitForEvent('load'), page.clock.fastForward(16 * 60_000)]);
    await gate.getByLabel('PIN', { exact: true }).fill('482916');
    await page.keyboard.press('Enter');
    await gate.waitFor({ state: 'hidden' });
  }
});

test('books that lock without a connection open by their PIN, and what was entered then uploads by itself', async ({
  shop,
}) => {
  shop.expectError(/fetching the script|net::ERR_|sync failed|background sync|device is offline|Could not reach/i);
  await shop.owner.post('/customers', { name: 'Nasreen Bibi' });
  const page = await shop.open({ keepsApplication: true });
  await page.waitForFunction(() => D?.customers.length === 1);
  await page.evaluate(() => ZarlenBookLock?.setPin('482916'));
  // Without a connection the reload can only be served by the service worker, so it has to control
  // the page before the line is cut.
  await page.waitForFunction(() => navigator.serviceWorker.controller);
  await page.context().setOffline(true);
  await page.evaluate(() => ZarlenOpeningBooks?.go?.('sync'));
  // What the page held of the book goes with it.
  await Promise.all([page.waitForEvent('load'), page.getByRole('button', { name: 'Lock the books now' }).click()]);

  const gate = page.getByRole('dialog', { name: 'Enter your PIN' });
  await gate.getByRole('button', { name: 'Sign out' }).click();
  const question = page.getByRole('dialog', { name: 'Sign out without a connection?' });
  // Cancelling must lead back to the gate with the books still there, as the PIN opens them right
  // after.
  await question.getByRole('button', { name: 'Cancel' }).click();
  await gate.getByLabel('PIN', { exact: true }).fill('482916');
  await page.keyboard.press('Enter');
  await gate.waitFor({ state: 'hidden' });

  await page.getByRole('button', { name: 'Quick add', exact: true }).click();
  await page.getByRole('button', { name: 'Add customer' }).click();
  await page.getByLabel('Customer name').fill('Bilal Tandoor');
  await page.getByRole('button', { name: 'Save', exact: true }).click();
  await page.context().setOffline(false);
  // Over a reload Chromium forgets that it was told to be offline, and doesn't say that this is over.
  await page.evaluate(() => window.dispatchEvent(new Event('online')));
  // One customer came from the server and one was entered offline. The test calls no upload
  // itself, so the second can only have come from the app.
  await expect.poll(() => shop.owner.get('/customers')).toHaveLength(2);
});

test('a shop that was opened while the line behind its router was dead uploads by itself once it carries again', async ({
  shop,
}) => {
  shop.expectError(/net::ERR_|sync failed|background sync|Failed to fetch/i);
  const page = await shop.open();
  await page.locator('#dodevaVhell:not(.locked)').waitFor();
  // The reload below finds no server, so the device database has to have its position in the
  // server's data first.
  await page.waitForFunction(() => ZarlenDB?.db?.cursor());
  await page.evaluate(async () => {
    await ZarlenBookLock?.setPin('482916');
    // Both copies are written after the PIN is set and before the reload, which has to open from
    // them alone.
    await Promise.all([ZarlenDB?.db?.rewriteNow(), ZarlenOpeningBooks?.persistNow()]);
  });
  // Whoever has signed in by the form finds their address in it.
  await page.evaluate(() => localStorage.setItem('dodevav_lastEmail', 'bilal@shop.example'));
  // The browser goes on calling itself online.
  const server = /\/(api|healthz)\b/;
  await page.route(server, (route) => route.abort());
  await page.reload();
  await page.getByRole('dialog', { name: 'Enter your PIN' }).getByLabel('PIN', { exact: true }).fill('482916');
  await page.keyboard.press('Enter');
  await page.locator('#dodevaVhell:not(.locked)').waitFor();
  // The app has to find out by its own requests that the server is away, since the browser reports
  // no change.
  await page.waitForFunction(() => globalThis.networkManager?.isOnline === false);
  await page.evaluate(() => {
    D?.customers.push({ c: 'CUST-001', n: 'Bilal Tandoor' });
  });
  // Sends the click directly, without Playwright's check that the button can be seen.
  await page.locator('#signOut').dispatchEvent('click');
  const question = page.getByRole('dialog', { name: 'Sign out with unsent records?' });
  await question.getByText('nobody can sign in again or open the books').waitFor();
  await question.getByRole('button', { name: 'Cancel' }).click();

  await page.unroute(server);
  // Asks for the check at once instead of waiting for the next one. The upload that follows is
  // left to the app.
  await page.evaluate(() => globalThis.networkManager?.checkConnectivity());
  await expect.poll(() => shop.owner.get('/customers')).toHaveLength(1);
});

test('whoever locks a new device while its book is still opening sells once the PIN is entered', async ({ shop }) => {
  shop.expectError(/The books are locked on this device/);
  const page = await shop.open({ path: '/offline-fallback.html' });
  // The device book waits for the first goods.
  await page.context().route('**/api/sync/goods*', () => {});
  await page.goto('/app.html');
  await page.locator('#dodevaVhell:not(.locked)').waitFor();
  await page.evaluate(async () => {
    await ZarlenBookLock?.setPin('482916');
    ZarlenBookLock?.lock();
  });
  // It gives up, unless it had hardly begun: then it waits for the PIN.
  const hasGivenUp = () => globalThis.__ZARLEN_CANONICAL_BOOT__?.state !== 'initializing';
  // Running into the timeout is fine here: it is the case in which the start is still waiting for
  // the PIN. Both ways have to end in 'booted' below.
  await page.waitForFunction(hasGivenUp, undefined, { timeout: 5000 }).catch(() => {});
  await page.getByRole('dialog', { name: 'Enter your PIN' }).getByLabel('PIN', { exact: true }).fill('482916');
  await page.keyboard.press('Enter');
  await page.waitForFunction(() => globalThis.__ZARLEN_CANONICAL_BOOT__?.state === 'booted');
});

test('while the server makes the books ready after an update, a device sells from its own, and then goes online by itself', async ({
  shop,
}) => {
  shop.expectError(/status of 503|made ready|sync failed|background sync/i);
  const page = await shop.open();
  await page.locator('#dodevaVhell:not(.locked)').waitFor();
  await page.waitForFunction(() => ZarlenDB?.db?.cursor());
  await page.evaluate(async () => {
    await ZarlenBookLock?.setPin('482916');
    await Promise.all([ZarlenDB?.db?.rewriteNow(), ZarlenOpeningBooks?.persistNow()]);
  });
  const json = { error: 'The books are being made ready: 40% is done.', code: 'BOOK_RENEWED' };
  // The calls to the API are answered here while the app's own files still load. So the server can
  // be reached but gives out no books.
  await page.route(/\/api\//, (route) => route.fulfill({ status: 503, json }));
  await page.reload();
  await page.getByRole('dialog', { name: 'Enter your PIN' }).getByLabel('PIN', { exact: true }).fill('482916');
  await page.keyboard.press('Enter');
  await page.locator('#dodevaVhell:not(.locked)').waitFor();
  // The shell is open although the session isn't confirmed, which shows that it opened from the
  // device's own copy.
  expect(await page.evaluate(() => ZarlenUploader?.isAuthenticated())).toBe(false);
  await page.unroute(/\/api\//);
  // Nothing is clicked or reloaded after the server answers again: the device has to try again by
  // itself.
  await page.waitForFunction(() => ZarlenUploader?.isAuthenticated());
});

test('who forgot the PIN proves the password and gets the books from the server again', async ({ shop }) => {
  shop.expectError(/status of 40[13]|The book did not open|canonical bootstrap/);
  await shop.owner.post('/customers', { name: 'Nasreen Bibi' });
  const page = await shop.open({ width: 360 });
  // Asks both copies, because one of them could come back without the other. The query gives
  // undefined where there is no such row.
  const hasBooks = () =>
    page.waitForFunction(
      () =>
        D?.customers[0]?.n === 'Nasreen Bibi' &&
        ZarlenDB?.db?.get("SELECT 1 FROM parties WHERE display_name = 'Nasreen Bibi'") !== undefined,
    );
  const setPin = () =>
    page.evaluate(async () => {
      await ZarlenBookLock?.setPin('482916');
      // Both copies have to be stored behind the new PIN, or the reload would find an older state.
      await Promise.all([ZarlenDB?.db?.rewriteNow(), ZarlenOpeningBooks?.persistNow()]);
    });
  await hasBooks();
  await setPin();
  await page.reload();

  const gate = page.getByRole('dialog', { name: 'Enter your PIN' });
  const forgotten = gate.getByRole('button', { name: 'Forgot the PIN?' });
  // Tried without a connection first: the old copy must not be deleted while no new one can be
  // fetched.
  await page.context().setOffline(true);
  await forgotten.click();
  await gate.getByText('the books can only come from the server').waitFor();
  await page.context().setOffline(false);
  await forgotten.click();
  await page.getByText('never uploaded is lost for good').waitFor();
  await page.getByRole('button', { name: 'Delete and download again' }).click();
  const proof = page.getByRole('dialog', { name: 'Confirm it is you' });
  await proof.getByLabel('Password').fill('not the password');
  await page.keyboard.press('Enter');
  await proof.getByText('Incorrect password').waitFor();
  // A wrong password changes nothing: the PIN still stands and the books stay locked.
  expect(await page.evaluate(() => ZarlenBookLock?.status())).toMatchObject({ mode: 'pin', locked: true });
  await proof.getByLabel('Password').fill(shop.owner.password);
  await page.keyboard.press('Enter');
  await gate.waitFor({ state: 'hidden' });
  await hasBooks();
  // The downloaded copy starts without a PIN, which is why it is set anew for the cases below.
  expect(await page.evaluate(() => ZarlenBookLock?.status().mode)).toBe('none');

  // A browser may lose the PIN by itself. Then both books are closed for good.
  await setPin();
  await page.evaluate(() => ZarlenBookLock?.discardPin(ZarlenTenantSession?.context()?.tenantId ?? ''));
  await page.reload();
  const unreadable = page.getByRole('dialog', { name: 'This copy of the books cannot be opened' });
  // The second click of a double click must not count as the confirmation. A second later the
  // question still has to be there to be answered.
  await unreadable.getByRole('button', { name: 'Discard this copy and download again' }).dblclick();
  await page.waitForTimeout(1_000);
  await unreadable.getByRole('button', { name: 'Discard it now' }).click();
  await unreadable.waitFor({ state: 'hidden' });
  await hasBooks();

  // Or its storage is damaged. Then the copy is given up only after a second try.
  await setPin();
  await page.evaluate(async () => {
    // Turns a request of IndexedDB into a promise. Only success is listened for, so a failing
    // request would leave the test waiting until it times out.
    const asked = <Result>(request: IDBRequest<Result>) =>
      new Promise<Result>((resolve) => {
        request.onsuccess = () => resolve(request.result);
      });
    const database = await asked(indexedDB.open('dodevav-canonical'));
    const images = database.transaction('database', 'readwrite').objectStore('database');
    // Keeps the keys but empties what is stored under them, so the copy is found and can't be
    // read. The requests follow one another directly, which keeps their one transaction open.
    for (const key of await asked(images.getAllKeys())) await asked(images.put(new Uint8Array(), key));
  });
  await page.reload();
  await gate.getByLabel('PIN', { exact: true }).fill('482916');
  await page.keyboard.press('Enter');
  const trouble = page.getByRole('alert').filter({ hasText: 'The books saved on this device are damaged.' });
  // The offer to discard the copy is only looked for after this retry, which can't succeed with
  // empty images.
  await trouble.getByRole('button', { name: 'Retry' }).click();
  await page.getByText('what was never uploaded from this device is lost').waitFor();
  await page.getByRole('button', { name: 'Discard this copy and download again' }).click();
  await trouble.waitFor({ state: 'hidden' });
  await hasBooks();
});
