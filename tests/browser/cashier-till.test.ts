/*
 * Plays a cashier's day at the till in the browser, with the server's list of sales as the judge
 * of what was really sold. Routes delay, drop or forge answers at chosen moments: before a request
 * arrives, after the server has saved, or while goods are being looked up. The tests lean on two
 * things that the page keeps in the browser's storage, the open bill and the submissions without
 * an answer. Stock, prices and the cashier come from one common opening, so the amounts can be
 * worked out from there.
 */
import type { Page, Route } from 'playwright-core';
import { expect } from 'vitest';
import { inPunjab, reviewAll } from '../server/register.ts';
import { businessDay, type Shop, test } from './harness.ts';
import { answerAfter } from './late-storage.ts';

const BARCODE = '8961006010010';

/** A cashier at the till of a shop that sells tea at 120 and soap at 85.50. */
async function openTill({ owner, server, open, expectError }: Shop): Promise<Page> {
  // Nobody is signed in at first; refusals and cut lines are part of the day.
  expectError(/status of (401|409)|ERR_FAILED|ERR_CONNECTION/);
  // A shop that isn't registered charges no tax, so totals are plain sums: tea and soap together
  // are 205.50. The test about tax rules changes this later.
  const place = {
    country_code: 'PK',
    subdivision: '',
    effective_from: '2026-01-01',
    reason: 'A small shop',
    revision: 0,
  };
  await owner.post('/tax/location', { ...place, registration_status: 'not_registered' });
  // Twenty pieces of each. The tests about stock and credit count on this number.
  const goods = { opening_qty: '20', purchase_price: '50' };
  await owner.post('/products', { name: 'Soap', sku: 'SOAP', selling_price: '85.5', ...goods });
  await owner.post('/products', { name: 'Tea', sku: 'TEA', barcode: BARCODE, selling_price: '120', ...goods });
  const { email, password } = await server.hire(owner, 'cashier');
  const page = await open({ signedIn: false });
  // While the card still tries to restore a session it isn't ready for typing, so the field is
  // waited for without that class.
  await page.locator('#authCard:not(.restoring) #inEmail').waitFor();
  await page.fill('#inEmail', email);
  await page.fill('#inPass', password);
  await page.press('#inPass', 'Enter');
  // The goods are the sign that the till can be used. Soap stands first and tea last, which the
  // tests use when they pick the first or the last product.
  await page.locator('.till [data-product]').first().waitFor();
  return page;
}

/**
 * Types into whatever has the focus. An empty text sends just the keys, and that is how the tests
 * press Enter or a shortcut alone.
 */
const type = async ({ keyboard }: Page, text: string, ...keys: string[]) => {
  await keyboard.type(text);
  for (const key of keys) await keyboard.press(key);
};

/** As a scanner does, which waits for no answer between two keys. */
const scan = ({ keyboard }: Page, code: string) =>
  Promise.all([...code, 'Enter'].flatMap((key) => [keyboard.down(key), keyboard.up(key)]));

/** A slow line. */
async function late(route: Route): Promise<void> {
  await new Promise((go) => setTimeout(go, 700));
  // Handing on instead of sending directly lets another matching route still have its turn.
  await route.fallback();
}

/** Whoever has an account buys on it, until money is typed. */
async function sellTo(till: Page, customer: string, way: 'Cash' | 'On A/c'): Promise<void> {
  await till.getByRole('button', { name: 'Credit customer' }).click();
  await till.selectOption('.till [name="customer"]', customer);
  // Choosing a customer with an account switches the payment to credit without a press. Cash has
  // to be chosen again when the customer pays now.
  expect(await till.locator('[data-method="Credit"]').getAttribute('aria-pressed')).toBe('true');
  if (way === 'Cash') await till.getByRole('button', { name: 'Cash', exact: true }).click();
}

/** The server saves the sale, and its answer is lost. */
async function loseAnswer(till: Page): Promise<void> {
  await till.route('**/api/sales', async (route) => {
    // The order makes the difference: fetch carries the request to the server, and abort then
    // gives the page a broken line. Without the fetch it would be a sale that never arrived.
    await route.fetch();
    await route.abort();
  });
  await till.locator('[data-complete]').click();
  await till.getByRole('button', { name: 'Retry same sale' }).waitFor();
  // Taken away after the till has noticed the loss, so that the retry reaches the server.
  await till.unroute('**/api/sales');
}

test('a cashier sells without a mouse, and a lost answer never makes a second sale', async ({ shop }) => {
  const till = await openTill(shop);
  const lines = till.locator('.till .cart-row');
  const complete = till.locator('[data-complete]');
  await till.evaluate(() => {
    // A real print dialog would stop the page. The mark on the body tells that printing was asked
    // for.
    globalThis.print = () => document.body.setAttribute('data-printed', '');
  });

  // The list of keys is in nobody's way.
  await till.keyboard.press('F1');
  await till.getByRole('dialog', { name: 'Keyboard shortcuts' }).getByText('complete the sale').first().waitFor();
  await type(till, BARCODE, 'Enter');
  // Each item has to be on the bill before the next is typed, so that the soap is the last line
  // when the arrow key comes.
  await expect.poll(() => lines.count()).toBe(1);
  await type(till, 'soap', 'Enter');
  await expect.poll(() => lines.count()).toBe(2);
  // The arrow adds one to the last line: 120 and twice 85.50 are 291.00.
  await type(till, '', 'ArrowUp');
  await expect.poll(() => till.locator('[data-figure="total"]').first().innerText()).toBe('291.00');

  // A look at another screen, in the middle of a number: the bill is still there.
  const go = (hash: string) => till.evaluate((to) => location.assign(to), hash);
  const total = till.locator('[data-figure="total"]').first();
  // An unfinished number counts as 2 and has to outlive the change of screens, which gives 289.00
  // on the return.
  await till.fill('.till [name="discount"]', '2.');
  await go('#/customers');
  await till.locator('.till').waitFor({ state: 'detached' });
  // The lock beside the menu is pressed by mistake.
  await till.getByRole('button', { name: 'Sign out' }).click();
  await till.getByRole('dialog', { name: 'Sign out?' }).getByRole('button', { name: 'Cancel' }).click();
  await till.route('**/api/products?*', late, { times: 1 });
  await go('#/pos');
  await expect.poll(() => total.innerText()).toBe('289.00');

  // More discount than a cashier may give: the bill stays open. The goods arrive while it is being typed.
  await till.locator('.till [name="discount"]').selectText();
  // Three keys, 400 ms apart, take longer than the 700 ms after which the delayed goods arrive.
  // Their arrival redraws the till in the middle of the number and must not disturb it.
  await till.keyboard.type('100', { delay: 400 });
  // No amount has been given yet, so the first shortcut leads to that field; the 500 is typed
  // there, and the second one sends the sale.
  await type(till, '', 'Control+Enter');
  await type(till, '500', 'Control+Enter');
  await till.locator('#till-problem').getByText('You may give a discount of up to 10 per cent.').waitFor();
  // One off 291 is within the ten per cent and gives 290.00, so 210.00 goes back out of 500.
  await till.fill('.till [name="discount"]', '1');

  await loseAnswer(till);
  // While nobody knows whether the sale was saved, the bill must not change, or the retry would be
  // a different sale.
  expect(await till.locator('.till [name="search"]').isDisabled()).toBe(true);

  // Also after a look at another screen only this very sale can be sent, while the server can't say what became of it.
  await till.route('**/api/submission-status', (route) => route.abort(), { times: 1 });
  await go('#/customers');
  await till.locator('.till').waitFor({ state: 'detached' });
  await go('#/pos');
  // A second tap at the place of Complete Sale counts only half a second after the first.
  await till.waitForTimeout(500);
  await till.getByRole('button', { name: 'Retry same sale' }).click();
  await till.getByText('Change to return: PKR 210.00').waitFor();
  const sales = await shop.owner.get('/sales');
  // The list has to have exactly this one entry, although the sale was sent twice.
  expect(sales).toMatchObject([{ total: '290.00', paid: '290.00', notes: 'POS' }]);

  await till.getByRole('button', { name: 'Print' }).click();
  await till.locator('[data-printed]').waitFor();
  const receipt = await till.locator('#print-area').textContent();
  // Runs of white space are made single blanks first, so the pattern depends on the order of the
  // words and not on the layout.
  expect(receipt?.replace(/\s+/g, ' ')).toMatch(
    new RegExp(`Invoice:${sales[0].invoice_no}.*Soap.*TOTAL:PKR 290.00.*Paid .Cash.:PKR 500.00.*Change:PKR 210.00`),
  );

  // The next customer's first item is scanned before anybody has closed the dialog.
  await type(till, BARCODE, 'Enter');
  await expect.poll(() => lines.count()).toBe(1);
  // A bill of its own: the sold goods and the discount of the last customer are gone from the
  // total.
  expect(await complete.innerText()).toBe('Complete Sale · 120.00');
});

test('whoever leaves the till while a sale is being saved finds what became of it: the receipt, or the refusal and the bill', async ({
  shop,
}) => {
  const till = await openTill(shop);
  const complete = till.locator('[data-complete]');
  const leave = async () => {
    await till.evaluate(() => location.assign('#/customers'));
    await till.locator('.till').waitFor({ state: 'detached' });
  };
  // The answer is held for 1.5 seconds. A third of that is waited before leaving, so the server
  // has decided and about a second remains in which the page is gone.
  const answerMs = 1_500;
  const ways = {
    'back before the answer': leave,
    'back after the answer': async () => {
      // The wait for the answer has to begin before the screen is left, or an answer that comes in
      // between would be missed.
      const answer = till.waitForResponse('**/api/sales');
      await leave();
      await (await answer).finished();
      await till.waitForTimeout(500);
    },
    'a reload': () => till.reload(),
  };
  for (const [way, goAway] of Object.entries(ways)) {
    // 60 off 120 is beyond the ten per cent and is refused, 0 is sold. Both outcomes are tried for
    // each way of leaving.
    for (const discount of ['60', '0']) {
      await till.locator('.till [data-product]', { hasText: 'Tea' }).click();
      await till.fill('.till [name="discount"]', discount);
      await till.fill('.till [name="tender"]', '500');
      // Created before the press, since the request may go out faster than a later wait could be
      // set up.
      const arrived = till.waitForRequest('**/api/sales');
      await till.route(
        '**/api/sales',
        async (route) => {
          const response = await route.fetch();
          await new Promise((go) => setTimeout(go, answerMs));
          // After a reload the request belongs to a page that is gone, and answering it fails.
          // That failure is part of the plan.
          await route.fulfill({ response }).catch(() => {});
        },
        { times: 1 },
      );
      await complete.click();
      await arrived;
      // The server has it by then.
      await till.waitForTimeout(answerMs / 3);
      await goAway();
      // A reload stays at the address of the till; the other two ways end on the customers screen.
      if (way !== 'a reload') await till.evaluate(() => location.assign('#/pos'));
      if (discount === '60') {
        await till.locator('#till-problem').getByText('You may give a discount of up to 10 per cent.').waitFor();
        // The refused bill is back and has to be emptied, because the next round counts on a till
        // without goods.
        await till.locator('.till [data-remove]').click();
      } else {
        // 500 less 120. The emptied bill checked next shows that the sold goods can't be sent
        // again.
        await till.getByText('Change to return: PKR 380.00').waitFor();
        expect(await till.locator('.till .cart-row').count()).toBe(0);
        await till.getByRole('button', { name: 'New sale' }).click();
        await till.getByText('Sale complete').waitFor({ state: 'hidden' });
      }
    }
  }
  // Three ways of leaving, with one accepted sale each.
  expect(await shop.owner.get('/sales')).toHaveLength(3);
});

test('a sale that is given up as pending frees its bill, and is not sold a second time from there', async ({
  shop,
}) => {
  const till = await openTill(shop);
  await till.locator('.till [data-product]').first().click();
  // The first button offers the exact total, so nothing is to be returned.
  await till.locator('[data-tender]').first().click();
  await loseAnswer(till);
  await till.getByRole('button', { name: 'Pending (1)' }).click();
  await till.getByRole('button', { name: 'Discard after checking records' }).click();
  await till.getByRole('button', { name: 'Discard', exact: true }).click();
  // The server did save the sale, so giving it up has to fail with this answer and not delete
  // anything from the books.
  await till.getByText('This is in the books already.').waitFor();
  await till.keyboard.press('Escape');
  // The bill still shows the same goods. Completing it again must lead to the receipt of the saved
  // sale, and the count stays at one.
  await till.getByRole('button', { name: 'Complete Sale' }).click();
  await till.getByText('Sale complete').waitFor();
  expect(await shop.owner.get('/sales')).toHaveLength(1);

  // The next customer's is another sale.
  await till.getByRole('button', { name: 'New sale' }).click();
  await till.getByText('Sale complete').waitFor({ state: 'hidden' });
  await till.locator('.till [data-product]').first().click();
  await till.locator('[data-tender]').first().click();
  await till.getByRole('button', { name: 'Complete Sale' }).click();
  await till.getByText('Sale complete').waitFor();
  // The guard against a second sale is bound to the first bill. The same goods for the next person
  // have to count anew.
  expect(await shop.owner.get('/sales')).toHaveLength(2);
});

test('a sale that is given up after a gateway’s 504 and rung up again is sold once, though the first request arrives at last', async ({
  shop,
}) => {
  shop.expectError(/504/);
  const till = await openTill(shop);
  await till.locator('.till [data-product]').first().click();
  await till.locator('[data-tender]').first().click();
  // Stands in until the route has seen the sale; from then on a call sends that very request and
  // gives back its status.
  let arrive = async () => 0;
  await till.route('**/api/sales', async (route) => {
    const request = route.request();
    const [headers, data] = [await request.allHeaders(), request.postData() ?? ''];
    // Requests made this way use the page's cookies but don't pass through its routes, so headers
    // and body reach the server just as the till wrote them.
    arrive = async () => (await till.request.post(request.url(), { headers, data })).status();
    // An HTML page from something in between says nothing about the sale. The till must treat it
    // as unknown and not as a refusal.
    await route.fulfill({ status: 504, contentType: 'text/html', body: '<h1>Gateway Time-out</h1>' });
  });
  await till.locator('[data-complete]').click();
  await till.getByRole('button', { name: 'Retry same sale' }).waitFor();
  await till.unroute('**/api/sales');

  // Without an answer of the server nothing is given up.
  await till.route('**/api/submission-status/give-up', (route) => route.abort());
  shop.expectError(/ERR_FAILED/);
  await till.getByRole('button', { name: 'Pending (1)' }).click();
  // In the first round the call is cut off, so the sale has to stay pending. The route is removed
  // at the end of that round, and the second reaches the server.
  for (const told of ['Asking the server needs the internet', 'Discarded on this device.']) {
    await till.getByRole('button', { name: 'Discard after checking records' }).click();
    await till.getByRole('button', { name: 'Discard', exact: true }).click();
    await till.getByText(told).waitFor();
    await till.unroute('**/api/submission-status/give-up');
  }
  await till.keyboard.press('Escape');
  await till.getByRole('button', { name: 'Complete Sale' }).click();
  await till.getByText('Sale complete').waitFor();
  // Giving up made the server refuse the old request for good, so it comes too late. Without that
  // there would be two sales, the new one and this one.
  expect(await arrive()).toBe(409);
  expect(await shop.owner.get('/sales')).toHaveLength(1);
});

test('a sale that the ended session refuses is on the till again after the sign-in, and nothing stands in its way', async ({
  shop,
}) => {
  const till = await openTill(shop);
  await till.locator('.till [data-product]').first().click();
  await till.locator('[data-tender]').first().click();
  // The opening gives back just the page, so the address is read from the session, and before the
  // cookies go.
  const email = await till.evaluate(() => ZarlenTenantSession?.context()?.email);
  // Without its cookie the browser has no session any more, while the screen still looks signed
  // in.
  await till.context().clearCookies();
  // On a slow line, what the till reads meanwhile is refused before the sale is.
  await till.route('**/api/sales', async (route) => {
    await new Promise((go) => setTimeout(go, 700));
    await route.continue();
  });
  // Waits for the first refusal, whichever request gets it. It is created before the press so that
  // none slips by.
  const refused = till.waitForResponse((answer) => answer.status() === 401);
  await till.locator('[data-complete]').click();
  // Pretends that somebody returned to the tab, which makes the till read again. With the sale
  // held for 700 ms, that read is refused first.
  await till.evaluate(() => document.dispatchEvent(new Event('visibilitychange')));
  expect((await refused).url()).not.toContain('/api/sales');
  await till.locator('#authCard:not(.restoring) #inEmail').waitFor();
  await till.fill('#inEmail', email ?? '');
  // The cashier comes in with the owner's password, so the harness has to give both the same one.
  await till.fill('#inPass', shop.owner.password);
  await till.press('#inPass', 'Enter');
  await till.locator('.till .cart-row').waitFor();
  // Another sale than the one that was refused.
  await till.locator('.till [data-product]').last().click();
  await till.locator('[data-tender]').first().click();
  await till.locator('[data-complete]').click();
  await till.getByText('Sale complete').waitFor();
  expect(await shop.owner.get('/sales')).toHaveLength(1);
});

test('a sale that got no answer and is then refused can be corrected', async ({ shop }) => {
  const till = await openTill(shop);
  await till.locator('.till [data-product]').first().click();
  await till.fill('.till [name="discount"]', '60');
  await till.locator('[data-tender]').first().click();
  // Dropped before it leaves, so the server knows nothing of this sale and judges it for the first
  // time at the retry.
  await till.route('**/api/sales', (route) => route.abort());
  await till.locator('[data-complete]').click();
  const retry = till.getByRole('button', { name: 'Retry same sale' });
  await retry.waitFor();
  await till.unroute('**/api/sales');
  await retry.click();
  await till.locator('#till-problem').getByText('You may give a discount of up to 10 per cent.').waitFor();
  // Now that there is an answer, the notice about a silent server has to be gone.
  expect(await till.locator('#toasts').innerText()).not.toContain('doesn’t answer');
  await till.fill('.till [name="discount"]', '0');
  // The total has changed from 25.50 to 85.50, so the exact amount has to be given again.
  await till.locator('[data-tender]').first().click();
  await till.getByRole('button', { name: 'Complete Sale' }).click();
  await till.getByText('Sale complete').waitFor();
  expect(await shop.owner.get('/sales')).toHaveLength(1);
});

test('a sale that Pending submissions shows as refused is corrected on the till, also after a reload', async ({
  shop,
}) => {
  const till = await openTill(shop);
  const discount = till.locator('.till [name="discount"]');
  await till.locator('.till [data-product]').first().click();
  await discount.fill('60');
  await till.locator('[data-tender]').first().click();
  // What gets lost here is a refusal: 60 off 85.50 is too much, but the till can't know it yet.
  await loseAnswer(till);
  await till.getByRole('button', { name: 'Pending (1)' }).click();
  await till.getByRole('button', { name: 'Ask the server' }).click();
  await till.getByRole('button', { name: 'See the outcome' }).click();
  // Asking brings the refusal to light. That settles the submission, so the discount field can be
  // changed from here on.
  await till.getByText('You may give a discount of up to 10 per cent.').waitFor();
  await till.getByRole('button', { name: 'Close', exact: true }).click();
  await discount.fill('5');
  const kept = () => till.evaluate(() => ZarlenCommandDrafts?.loadCommandState('till-open-bill'));
  // The bill is stored a little after typing. The reload has to wait for the 5, or it would bring
  // back an older state.
  await expect.poll(kept).toMatchObject({ discount: '5' });
  await till.reload();
  await till.locator('.till .cart-row').waitFor();
  expect([await discount.inputValue(), await discount.isEnabled()]).toEqual(['5', true]);
});

test('goods that were sold are not kept as the open bill again, not even for a moment', async ({ shop }) => {
  const till = await openTill(shop);
  await type(till, BARCODE, 'Enter');
  await till.locator('[data-tender]').first().click();
  const kept = () => till.evaluate(() => ZarlenCommandDrafts?.loadCommandState('till-open-bill'));
  // Waits until the bill with its payment is stored, so that this ordinary write isn't taken for
  // one after the sale.
  await expect.poll(kept).toMatchObject({ tender: '120.00' });
  const trap = () => {
    const { put } = IDBObjectStore.prototype;
    // A plain function and no arrow, because the store that is written to comes in as its this.
    // The original is called afterwards, so storage goes on working.
    IDBObjectStore.prototype.put = function (...given) {
      if (this.name === 'drafts') document.body.setAttribute('data-kept', '');
      return put.apply(this, given);
    };
  };
  await till.route('**/api/sales', async (route) => {
    // Set just as the sale leaves the page. From then on a write of drafts leaves a mark, even if
    // the draft is deleted a moment later.
    await till.evaluate(trap);
    await route.continue();
  });
  await till.locator('[data-complete]').focus();
  // Pressed and not let go, as with a finger that rests on the key.
  await till.keyboard.down('Enter');
  await till.getByText('Sale complete').waitFor();
  await expect.poll(kept).toBeUndefined();
  expect(await till.locator('body').getAttribute('data-kept')).toBeNull();
  // The key is still held down, and nobody has read the change to return.
  await till.waitForTimeout(1_100);
  // Another down without an up in between is what the browser reports as a repeated key. It must
  // not close the receipt with the change on it.
  await till.keyboard.down('Enter');
  expect(await till.getByText('Sale complete').isVisible()).toBe(true);
});

test('a till that ends while it completes a sale has sold it once, or has the bill again', async ({ shop }) => {
  // The server is asked for a sale that it may not have.
  shop.expectError(/status of 404 .*\/api\/sales\//);
  // Replaced whenever the till is opened again. The helpers below read the variable at each call,
  // so they follow to the new page.
  let till = await openTill(shop);
  // Cookies and storage belong to the context, so they outlive a closed page as they would on a
  // real device.
  const device = till.context();
  const press = () => till.evaluate(() => document.querySelector<HTMLElement>('[data-complete]')?.click());
  const kept = () => till.evaluate(() => ZarlenCommandDrafts?.loadCommandState('till-open-bill'));
  const sales = () => shop.owner.get('/sales');
  const ring = async () => {
    await till.locator('.till [data-product]').first().click();
    await till.locator('[data-tender]').first().click();
    // The bill must be stored before the page is ended, since the next page can know it from
    // storage alone.
    await expect.poll(kept).toMatchObject({ tender: '85.50' });
  };
  const openAgain = async () => {
    // Closed before the new page opens: with both open, the new one would be another till and
    // would leave the bill alone.
    await till.close();
    till = await device.newPage();
    await till.goto('/app.html');
    await till.locator('.till [data-product]').first().waitFor();
  };

  // Before the request arrives: the server refuses it from now on, and the bill can be changed.
  await ring();
  await device.route('**/api/sales', (route) => route.abort());
  // The browser would let it go with a page that is closed before.
  await Promise.all([till.waitForEvent('requestfailed'), press()]);
  await openAgain();
  await device.unroute('**/api/sales');
  // On opening, the till asks about the unanswered sale, hears that there is none, and gives the
  // bill back.
  await till.locator('#till-problem').getByText('This wasn’t saved.').waitFor();
  // A changed quantity shows that the bill is free again and not tied to the failed request.
  await till.getByRole('button', { name: 'Increase quantity' }).click();
  await till.locator('[data-tender]').first().click();
  await till.getByRole('button', { name: 'Complete Sale' }).click();
  await till.getByText('Sale complete').waitFor();
  expect(await sales()).toHaveLength(1);
  await till.keyboard.press('Escape');

  // Before the answer.
  await ring();
  await loseAnswer(till);
  await openAgain();
  // Nobody presses anything here: the new page finds out by itself that the sale was saved, and
  // shows its receipt.
  await till.getByText('Sale complete').waitFor();
  await expect.poll(kept).toBeUndefined();
  await till.getByRole('button', { name: 'New sale' }).click();
  await till.getByText('Sale complete').waitFor({ state: 'detached' });

  // Before the sold bill is gone.
  await ring();
  await till.evaluate(() => {
    // A promise that doesn't settle holds the till at the point where the sale is saved and its
    // bill still stored.
    const discardCommandState = () => new Promise(() => {});
    // The global is replaced by a copy, so that just this one function differs and the bill can
    // still be read and written.
    Object.defineProperty(globalThis, 'ZarlenCommandDrafts', {
      value: { ...ZarlenCommandDrafts, discardCommandState },
    });
  });
  await press();
  await till.getByText('Sale complete').waitFor();
  await openAgain();
  // The stored bill and the saved sale are both found. The receipt has to win, or the same goods
  // would be offered for sale again.
  await till.getByText('Sale complete').waitFor();
  await expect.poll(kept).toBeUndefined();
  expect(await till.locator('.till .cart-row').count()).toBe(0);
  // One for each of the three interruptions.
  expect(await sales()).toHaveLength(3);
});

test('the open bill waits for its cashier, at the prices of the day', async ({ shop }) => {
  const { id: ahmed } = await shop.owner.post('/customers', { name: 'Ahmed' });
  const till = await openTill(shop);
  await sellTo(till, ahmed, 'Cash');
  await type(till, BARCODE, 'Enter');
  await type(till, 'soap', 'Enter');
  const total = till.locator('[data-figure="total"]').first();
  await expect.poll(() => total.innerText()).toBe('205.50');
  const isKept = () => till.evaluate(() => ZarlenCommandDrafts?.loadCommandState('till-open-bill'));
  await expect.poll(isKept).toMatchObject({ lines: [{ name: 'Tea' }, { name: 'Soap' }] });

  // Dispatching gives false when a listener objects to closing. True means that the page lets go
  // without a question, because the bill is stored.
  const mayClose = (page: Page) => page.evaluate(() => dispatchEvent(new Event('beforeunload', { cancelable: true })));
  expect(await mayClose(till)).toBe(true);

  // Another tab is another till: it neither sells the same bill nor ends it.
  const second = await till.context().newPage();
  await second.goto('/app.html');
  await second.locator('.till [data-product]').first().click();
  await expect.poll(() => second.locator('.till .cart-row').count()).toBe(1);
  // Nothing keeps this one.
  expect(await mayClose(second)).toBe(false);
  await second.close();
  // The second tab had goods on its own bill and was closed. Neither may have changed what is
  // stored for the first.
  expect(await isKept()).toMatchObject({ lines: [{ name: 'Tea' }, { name: 'Soap' }] });

  const [tea] = await shop.owner.get('/products?q=Tea');
  await shop.owner.put(`/products/${tea.id}`, { ...tea, name: 'Green tea', selling_price: '130' });
  // Whoever looks at the till again sees it.
  const lookAgain = async () => {
    // The look is repeated in the poll, because the new price may still be on its way when the
    // goods are counted.
    await till.evaluate(() => document.dispatchEvent(new Event('visibilitychange')));
    return till.locator('.till [data-product]', { hasText: 'Green tea' }).getByText('130').count();
  };
  await expect.poll(lookAgain, { interval: 500 }).toBe(1);
  // On a slow line, too.
  await till.route('**/api/products/*', async (route) => {
    await new Promise((go) => setTimeout(go, 1_500));
    await route.continue();
  });
  await till.reload();
  // 130 for the tea and 85.50 for the soap: the stored bill keeps the goods, and the prices are
  // read anew.
  await expect.poll(() => total.innerText()).toBe('215.50');
  // And on a device whose storage answers only after the till has opened.
  await till.evaluate(() => location.assign('#/customers'));
  await till.locator('.till').waitFor({ state: 'detached' });
  // Reloaded on another screen, so that the slow storage can be put in place before the till
  // opens.
  await till.reload();
  await till.getByRole('heading', { name: 'Customers' }).first().waitFor();
  await answerAfter(till, '.till [data-product]');
  await till.evaluate(() => location.assign('#/pos'));
  await expect.poll(() => total.innerText()).toBe('215.50');
  // The customer is kept with the goods, also when the storage answers late.
  expect(await till.inputValue('.till [name="customer"]')).toBe(ahmed);
  await till.locator('[data-tender]').first().click();
  await till.getByRole('button', { name: 'Complete Sale' }).click();
  await till.getByText('Sale complete').waitFor();
  await expect.poll(isKept).toBeUndefined();
});

test('an amount is typed over its 0, and what a customer takes along unpaid is said', async ({ shop }) => {
  const { id } = await shop.owner.post('/customers', { name: 'Ahmed' });
  // Without a credit limit that covers it, the unpaid rest might be refused instead of shown.
  await shop.owner.put(`/customers/${id}`, { name: 'Ahmed', credit_limit: '2000' });
  const till = await openTill(shop);
  await till.locator('.till [data-product]').last().click();
  await sellTo(till, id, 'Cash');
  const tender = till.locator('.till [name="tender"]');
  // Before the 0.
  await tender.click({ position: { x: 4, y: 12 } });
  await till.keyboard.type('50');
  expect(await tender.inputValue()).toBe('50');
  await till.locator('[data-complete]').click();
  // 120 less the 50 that was paid.
  await till.getByRole('dialog').getByText('⚠ Outstanding balance: PKR 70.00').waitFor();
});

test('what was scanned just before the sale is completed is sold with it, also on a slow line', async ({ shop }) => {
  const till = await openTill(shop);
  await type(till, BARCODE, 'Enter');
  await till.locator('.till .cart-row').waitFor();
  await till.fill('.till [name="tender"]', '500');
  await till.locator('.till [name="search"]').focus();
  // From here on a search takes at least 700 ms, so the press on the total comes while the soap is
  // still being looked up.
  await till.route('**/api/products?*', late);
  await type(till, 'SOAP', 'Enter');
  await till.locator('[data-complete]').click();
  // The next customer's, while the last thing is still looked up.
  await type(till, 'SOAP', 'Enter');
  // 500 less 120 and 85.50 would be 294.50, but the sum in the dialog is the sale: 205.50, with
  // the soap that was scanned last.
  await till.getByRole('dialog', { name: 'Sale complete' }).getByText('PKR 205.50').waitFor();
  // The second soap was typed after the press and belongs to the next person, so it opens the new
  // bill alone.
  await expect.poll(() => till.locator('.till .cart-row__name > b').allInnerTexts()).toEqual(['Soap']);
});

test('on a slow line, goods that are typed twice or scanned into an amount are all sold', async ({ shop }) => {
  const till = await openTill(shop);
  await till.route('**/api/products?*', late);
  await type(till, 'SOAP', 'Enter');
  // Four keys at 50 ms are done before the first answer comes. When that one arrives it must not
  // wipe the text, which the Enter further down still needs.
  await till.locator('.till [name="search"]').pressSequentially('SOAP', { delay: 50 });
  await till.locator('.till .cart-row').waitFor();
  await type(till, '', 'Enter');
  // Two pieces at 85.50.
  await expect.poll(() => till.locator('[data-figure="total"]').first().innerText()).toBe('171.00');

  // The till opens anew, and nobody waits for the bill that was left.
  await till.route('**/api/products/*', late);
  await till.reload();
  await till.locator('.till').waitFor();
  // Typed before the two pieces of the old bill have come back. The new one has to join them and
  // not replace them, which makes three and 256.50.
  await type(till, 'SOAP', 'Enter');
  await till.locator('.till .cart-row').waitFor();
  const tender = till.locator('.till [name="tender"]');
  await till.locator('[data-tender]').first().click();
  expect(await tender.inputValue()).toBe('256.50');

  await tender.fill('500');
  // The focus is in the amount, so the digits of the code land there first. They have to be taken
  // out again and looked up as goods.
  await scan(till, BARCODE);
  await scan(till, BARCODE);
  // Another amount is tapped before they are there.
  await till.locator('[data-tender="500.00"]').click();
  await till.locator('[data-complete]').click();
  // Until those are there, the bill belongs to nobody else.
  expect(await till.locator('.till [data-product]').first().isDisabled()).toBe(true);
  // Three soaps and two teas are 496.50, which leaves 3.50 of the 500.
  await till.getByRole('dialog', { name: 'Sale complete' }).getByText('PKR 3.50').waitFor();
  expect(await shop.owner.get('/sales')).toMatchObject([{ total: '496.50' }]);
});

test('where the line breaks, no digits of scanned goods stay in an amount, and the goods are named', async ({
  shop,
}) => {
  const till = await openTill(shop);
  await type(till, 'SOAP', 'Enter');
  await till.locator('.till .cart-row').waitFor();
  const tender = till.locator('.till [name="tender"]');
  await tender.fill('500');
  await till.route('**/api/products?*', (route) => route.abort());
  await scan(till, BARCODE);
  // The goods can't be looked up, so the code is shown for the cashier to try again; without it
  // the tea would leave unpaid.
  await till.getByText(`Not on the bill: ${BARCODE}`).waitFor();
  // The amount is what it was before the scan, without a digit of the code.
  expect(await tender.inputValue()).toBe('500');
  await till.unroute('**/api/products?*');
  await type(till, BARCODE, 'Enter');
  await expect.poll(() => till.locator('[data-figure="total"]').first().innerText()).toBe('205.50');
});

test('what is scanned while a sale is being saved stands on the next bill', async ({ shop }) => {
  const till = await openTill(shop);
  await till.locator('.till [data-product]', { hasText: 'Soap' }).click();
  await till.locator('[data-tender]').first().click();
  await till.route('**/api/sales', async (route) => {
    // Scanned inside the route, so it surely falls between sending the sale and its answer.
    await type(till, BARCODE, 'Enter');
    await route.continue();
  });
  await till.locator('[data-complete]').click();
  await till.getByText('Sale complete').waitFor();
  const bill = () => till.locator('.till .cart-row__name > b').allInnerTexts();
  // The sold soap is gone, and the tea that came meanwhile isn't part of that sale.
  await expect.poll(bill).toEqual(['Tea']);

  // And when the answer to that sale is lost.
  await till.keyboard.press('Escape');
  await till.locator('[data-tender]').first().click();
  await till.unroute('**/api/sales');
  const answerIsLost = async (route: Route) => {
    await type(till, 'SOAP', 'Enter');
    await route.fetch();
    await route.abort();
  };
  await till.route('**/api/sales', answerIsLost, { times: 1 });
  await till.locator('[data-complete]').click();
  // The soap scanned in the meantime waits behind the unknown sale, and appears when the retry has
  // settled it.
  await till.getByRole('button', { name: 'Retry same sale' }).click();
  await till.getByText('Sale complete').waitFor();
  await expect.poll(bill).toEqual(['Soap']);

  // And when the server refuses it: that bill is put right first, or given up.
  await till.keyboard.press('Escape');
  const refused = async (route: Route) => {
    await type(till, BARCODE, 'Enter');
    await route.continue();
  };
  const sellTooCheaply = async () => {
    await till.fill('.till [name="discount"]', '60');
    await till.locator('[data-tender]').first().click();
    await till.route('**/api/sales', refused, { times: 1 });
    await till.locator('[data-complete]').click();
    await till.locator('#till-problem').getByText('You may give a discount of up to 10 per cent.').waitFor();
    // The scanned tea is held back while the refused bill is still open, so that it isn't sold to
    // the wrong person.
    expect(await bill()).toEqual(['Soap']);
  };
  await sellTooCheaply();
  await till.fill('.till [name="discount"]', '0');
  await till.locator('[data-tender]').first().click();
  await till.locator('[data-complete]').click();
  await till.getByText('Sale complete').waitFor();
  // The corrected bill is sold, and the tea that waited behind it takes its place.
  await expect.poll(bill).toEqual(['Tea']);
  await till.keyboard.press('Escape');
  await till.locator('.till [data-remove]').click();
  await type(till, 'SOAP', 'Enter');
  await expect.poll(bill).toEqual(['Soap']);
  await sellTooCheaply();
  // Emptying the refused bill gives it up, which has to bring the waiting tea forward just as a
  // sale does.
  await till.locator('.till [data-remove]').click();
  await expect.poll(bill).toEqual(['Tea']);
});

test('when the tax rules are changed elsewhere, the open till shows the new total and sells at the next press', async ({
  shop,
}) => {
  shop.expectError(/status of 422/);
  const till = await openTill(shop);
  const problem = till.locator('#till-problem');
  const lookAgain = () => till.evaluate(() => document.dispatchEvent(new Event('visibilitychange')));
  // They couldn't be read when the till was opened, either.
  await till.route('**/api/tax/rates', (route) => route.abort());
  await till.reload();
  await till.locator('.till [data-product]', { hasText: 'Tea' }).click();
  await expect.poll(() => problem.innerText()).not.toBe('');
  await till.unroute('**/api/tax/rates');
  await lookAgain();
  await expect.poll(() => problem.innerText()).toBe('');
  await till.locator('[data-tender]').first().click();

  // Nobody sells by a rate that the owner still has to review. After that the till goes on by itself.
  const total = () => till.locator('[data-figure="total"]').first().innerText();
  // The change carries the revision of the newest entry, so the server can tell that it builds on
  // the present state.
  const { history } = await shop.owner.get('/tax/location');
  const place = { ...inPunjab, registration_status: 'registered', effective_from: '2026-03-10' };
  await shop.owner.post('/tax/location', { ...place, revision: history[0].revision });
  await shop.owner.post('/tax/rates', { tax_code: 'STD', rate_percent: '18', valid_from: '2026-03-10' });
  // A till that has read the new rules already says so without a press.
  const pressed = till.locator('[data-complete]').click({ timeout: 3000 });
  await pressed.catch(() => undefined);
  await problem.getByText('Record the STD tax rule review').waitFor();
  await reviewAll(shop.owner);
  // A look may join one that began before the review.
  const totalNow = () => lookAgain().then(total);
  // 120 and 18 per cent. The poll looks again each second, until a read that began after the
  // review has come in.
  await expect.poll(totalNow, { interval: 1_000 }).toBe('141.60');

  const today = businessDay();
  await shop.owner.post('/tax/rates', { tax_code: 'STD', rate_percent: '20', valid_from: today });
  await reviewAll(shop.owner, today);
  await till.locator('[data-tender]').first().click();
  // The till still reckons with 18 per cent while the server has 20. The sale is refused, and the
  // refusal brings the new rules along.
  await till.locator('[data-complete]').click();
  await problem.getByText('The tax rules have changed.').waitFor();
  // 120 and 20 per cent. The new total has to stand there for the cashier to see before anything
  // is sold at it.
  expect(await total()).toBe('144.00');
  expect(await shop.owner.get('/sales')).toEqual([]);

  await till.locator('.till [name="tender"]').fill('200');
  // A press counts once the new total can have been read.
  await till.waitForTimeout(1_000);
  await till.keyboard.press('Control+Enter');
  // 200 less 144.
  await till.getByText('Change to return: PKR 56.00').waitFor();
  // The second press of somebody impatient comes before anybody has read it.
  await till.keyboard.press('Enter');
  // The early Enter must not close the dialog, or nobody would learn what to give back.
  expect(await till.getByRole('dialog', { name: 'Sale complete' }).count()).toBe(1);
  expect(await shop.owner.get('/sales')).toMatchObject([{ total: '144.00' }]);
});

test('the list of pending submissions opens in the tab that is sent there, too', async ({ shop }) => {
  const till = await openTill(shop);
  const second = await till.context().newPage();
  await second.goto('/app.html');
  await second.locator('.till [data-product]').first().waitFor();
  // Both tabs fill their own bill first, while nothing is pending yet.
  for (const tab of [till, second]) {
    await tab.locator('.till [data-product]').first().click();
    await tab.locator('[data-tender]').first().click();
  }
  await loseAnswer(till);
  await second.locator('[data-complete]').click();
  // The lost sale belongs to the first tab, but it holds up the second, too. The notice there
  // points to the list, which has to be reachable from that tab.
  await second.locator('#till-problem').getByText('Look under Pending submissions').waitFor();
  await second.getByRole('button', { name: 'Pending (1)' }).click();
});

test('a till that is open over midnight sells on the new day, and knows what came in and what was sold elsewhere', async ({
  shop,
}) => {
  shop.expectError(/status of 422/);
  const till = await openTill(shop);
  // The start of the present business day at five hours ahead of UTC, written out so that the time
  // zone of the machine doesn't matter.
  const midnight = Date.parse(`${businessDay()}T00:00+05:00`);
  // The server knows nothing of the hour that the till has.
  const wrongDate = till.getByRole('alertdialog', { name: 'This device has a wrong date' });
  // The notice about the wrong date may come up at different moments. The handler closes it
  // whenever it would be in the way of an action.
  await till.addLocatorHandler(wrongDate, () => wrongDate.getByRole('button', { name: 'Close' }).click());
  // Two minutes to twelve on the day before. The clock shows a fixed time, but timers go on, so
  // the page still works.
  await till.clock.setFixedTime(midnight - 120_000);
  await till.reload();
  const soap = till.locator('.till [data-product]', { hasText: 'Soap' });
  await till.locator('.till .prod', { hasText: 'Tea' }).click();
  await till.locator('[data-tender]').first().click();
  // Four minutes later by the clock, with the bill begun before midnight. The sale has to carry
  // the new day.
  await till.clock.setFixedTime(midnight + 120_000);
  await till.locator('[data-complete]').click();
  await till.getByRole('button', { name: 'New sale' }).click();
  expect(await shop.owner.get('/sales')).toMatchObject([{ sale_date: businessDay() }]);

  await till.clock.setFixedTime(midnight - 120_000);
  await till.reload();
  await soap.waitFor();
  // This time midnight passes before the first item is on the bill, and the date in the field has
  // to follow.
  await till.clock.setFixedTime(midnight + 120_000);
  await soap.click();
  await expect.poll(() => till.inputValue('.till [name="date"]')).toBe(businessDay());

  const count = async (qty_delta: string) => {
    const [{ id: product_id }] = await shop.owner.get('/products?q=soap');
    await shop.owner.post('/stock-adjustments', { reason: 'Count', items: [{ product_id, qty_delta }] });
  };
  const problem = till.locator('#till-problem');
  // There are 20, so 25 is too many until the delivery counted next has been read.
  await till.getByLabel('Quantity', { exact: true }).fill('25');
  await problem.getByText('Quantity exceeds available stock').waitFor();
  await count('10');
  await till.fill('.till [name="search"]', 'soap');
  // 20 and 10 make 30, less the 25 on the bill. The search reads the goods again, and that also
  // clears the problem.
  await soap.getByText('5 left').waitFor();
  expect(await problem.innerText()).toBe('');

  // Now 10 are left, but the till still believes in 30 and sends the sale. The server refuses it,
  // and the till must then show the true limit.
  await count('-20');
  await till.locator('[data-tender]').first().click();
  await till.locator('[data-complete]').click();
  await soap.getByText('max').waitFor();
  await problem.getByText('Quantity exceeds available stock').waitFor();
});

test('after a sale the till is ready for the next person, and its goods stay where they are', async ({ shop }) => {
  const { id: ahmed } = await shop.owner.post('/customers', { name: 'Ahmed' });
  // Enough credit for the 2400 below, and seven days to pay.
  await shop.owner.put(`/customers/${ahmed}`, { name: 'Ahmed', credit_limit: '9000', payment_terms_days: '7' });
  const till = await openTill(shop);
  const [customer, tea] = [till.locator('#posCustomer'), till.locator('.till .prod', { hasText: 'Tea' })];
  await sellTo(till, ahmed, 'On A/c');
  await tea.click();
  // Typed over the 1 that stands there.
  await till.locator('.till .stepper input').click();
  await till.keyboard.type('20');
  await till.getByRole('button', { name: 'Complete Sale' }).click();
  await till.getByRole('button', { name: 'New sale' }).click();
  const [{ sale_date, due_date, ...sale }] = await shop.owner.get('/sales');
  expect(sale).toMatchObject({ total: '2400.00', customer_id: ahmed });
  // The difference in milliseconds, divided by those of a day.
  expect((Date.parse(due_date) - Date.parse(sale_date)) / 86_400_000, 'as agreed with Ahmed').toBe(7);
  // The account of the last customer must not stay chosen, or the next one's goods would be
  // written on it. The payment goes back to cash for the same reason.
  expect(await customer.inputValue()).toBe('');
  expect(await till.locator('[data-method="Cash"]').getAttribute('aria-pressed')).toBe('true');
  const soap = till.locator('.till .prod', { hasText: 'Soap' });
  const before = await soap.boundingBox();
  await soap.click();
  await till.locator('.till .cart-row').waitFor();
  // The place is compared exactly: a first line on the empty bill must not push the goods away
  // from under a finger.
  expect(await soap.boundingBox()).toEqual(before);
});

test('what is paid by bank, in part or on account is in the books once; only who may enter goods sells a thing that nobody has entered', async ({
  shop,
}) => {
  const { owner, server } = shop;
  const till = await openTill(shop);
  // The owner adds him while the till is open.
  const { id: ahmed } = await owner.post('/customers', { name: 'Ahmed' });
  await owner.put(`/customers/${ahmed}`, { name: 'Ahmed', credit_limit: '9000' });
  const complete = async (page: Page) => {
    await page.getByRole('button', { name: 'Complete Sale' }).click();
    await page.getByRole('button', { name: 'New sale' }).click();
    // The dialog has to be out of the way before the next sale begins.
    await page.getByText('Sale complete').waitFor({ state: 'hidden' });
  };
  const tea = till.locator('.till .prod', { hasText: 'Tea' });
  await tea.click();
  // Nobody has said yet how much there was: that is a question, and no fault.
  await till.getByText('How much did the customer give?').waitFor();
  await till.getByRole('button', { name: 'Complete Sale' }).click();
  await expect.poll(() => till.locator('.till [name="tender"]').evaluate((at) => at.matches(':focus'))).toBe(true);
  expect(await till.locator('#till-problem').innerText()).toBe('');
  await till.getByRole('button', { name: 'Bank', exact: true }).click();
  // By bank there is a single amount to tap, the exact one; the click would fail if there were
  // several.
  await till.locator('[data-tender]').click();
  await complete(till);
  await tea.click();
  await sellTo(till, ahmed, 'Cash');
  // 50 in cash now, and the other 70 on the account.
  await till.fill('.till [name="tender"]', '50');
  await complete(till);
  await tea.click();
  await sellTo(till, ahmed, 'On A/c');
  await complete(till);
  await till.fill('.till [name="search"]', 'Ginger');
  await till.getByText('No products').waitFor();
  // A cashier may not enter goods, so the search ends there without an offer to add them.
  expect(await till.locator('[data-new-item]').count()).toBe(0);

  const office = await shop.open({ as: await server.hire(owner, 'manager') });
  await office.locator('#sideNav a').first().waitFor();
  await office.evaluate(() => location.assign('#/pos'));
  await office.locator('.till [data-product]').first().waitFor();
  await office.locator('.till [data-product]', { hasText: 'Tea' }).click();
  // Given before the unknown item is typed, so that the sale can be completed later without
  // another stop at the amount.
  await office.fill('.till [name="tender"]', '500');
  await office.locator('.till [name="search"]').focus();
  await type(office, 'Ginger', 'Enter');
  await expect.poll(() => office.locator('[name="newPrice"]').evaluate((at) => at.matches(':focus'))).toBe(true);
  // The sale waits for it, and what is scanned next is no part of its price.
  await office.route(/\/api\/products(\?|$)/, late);
  // Who types isn't as quick as the scanner. Nobody has entered these goods either.
  await office.keyboard.type('45', { delay: 120 });
  // The scanner types into the price. Its digits come much faster than the 120 ms between those of
  // the person, so they can be told apart and removed.
  await scan(office, '896100601099');
  await office.getByText('That was a barcode, not a price').waitFor();
  expect(await office.inputValue('[name="newPrice"]')).toBe('45');
  await type(office, '', 'Enter');
  await type(office, BARCODE, 'Enter');
  // Pressed while the new item and the tea are still on their way. Both have to be in the sale:
  // twice 120 and 45 are 285.
  await complete(office);

  const sales: { total: string; paid: string }[] = await owner.get('/sales');
  const paid = sales.map(({ total, paid: part }) => `${part} of ${total}`).sort();
  // Sorted as text and not as numbers, hence 50.00 at the end.
  expect(paid).toEqual(['0.00 of 120.00', '120.00 of 120.00', '285.00 of 285.00', '50.00 of 120.00']);
});

test('the goods never lie over the bill, however wide the window is and however large the text', async ({ shop }) => {
  const till = await openTill(shop);
  // With goods on the bill its lines take up room, which makes an overlap more likely to show.
  for (const product of await till.locator('.till [data-product]').all()) await product.click();
  for (const text of ['100%', '150%', '200%']) {
    // Sizes that follow the root font grow with this, as for somebody who has set larger text in
    // the browser.
    await till.evaluate((size) => document.documentElement.style.setProperty('font-size', size), text);
    for (const width of [901, 950, 1000, 1150, 1300]) {
      await till.setViewportSize({ width, height: 800 });
      // A trial click makes the checks of a real one, among them that the field itself is hit at
      // that point, but doesn't press.
      for (const name of ['discount', 'tender', 'search']) {
        // Refused where something else would take the click.
        await till.locator(`.till [name="${name}"]`).click({ trial: true, timeout: 10_000 });
      }
    }
  }
});
