/*
 * Checks how a person clears up requests that were sent but never answered, so that nothing is
 * lost or booked twice. The first two tests bundle the recovery code and mount it on a bare page
 * through `openTill`, where `wire` stands in for the server's answers to submissions. The other
 * three use the whole app and cut requests at the network, then compare what the server holds in
 * the end. It matters which way a request is cut: fetched and then aborted means saved without an
 * answer, aborted at once means never arrived.
 */
import { build } from 'esbuild';
import type { Page } from 'playwright-core';
import { expect } from 'vitest';
import type { RecoveryTransport } from '../../public/services/reviews/pending-submissions-dialog.ts';
import { toast } from './device-posting.ts';
import { businessDay, goOffline, type Shop, test } from './harness.ts';
import { cutFirstAnswer } from './lost-answers.ts';

/**
 * These types serve the functions that the tests run inside the page. The object itself exists
 * only there, once the bundled script has been evaluated.
 */
declare global {
  /** What the page sent, and what the server will answer to it. */
  var wire: { sent: string[]; lost: boolean; installRecoveryUI(transport: RecoveryTransport): void };
}

/**
 * Bundled from memory, so the relative imports are resolved from the working directory. `lost`
 * starts as true so that the first submissions fail and stay pending.
 */
const SCRIPT = `
  import { browserPlatform } from './public/platform/browser-platform.ts';
  import { installRecoveryUI } from './public/services/reviews/pending-submissions.ts';
  globalThis.wire = { sent: [], lost: true, installRecoveryUI: (transport) => installRecoveryUI(browserPlatform(), transport) };
`;

const sale = { id: '018f2c4e-7a10-7000-8000-00000000000a', currency: 'PKR', total: '1500.00', items: [1, 2, 3] };
const expense = { id: '018f2c4e-7a10-7000-8000-00000000000b', amount: '350.00' };

/** A top bar whose sale and expense went out and got no answer. */
async function openTill(shop: Shop, view: Parameters<Shop['open']>[0] = {}): Promise<Page> {
  const { outputFiles } = await build({
    stdin: { contents: SCRIPT, resolveDir: '.', loader: 'ts' },
    bundle: true,
    write: false,
    format: 'iife',
  });
  const page = await shop.open({ ...view, shell: false });
  await page.evaluate(outputFiles[0]?.text ?? '');
  const me = await shop.owner.get('/auth/me');
  await page.evaluate(
    async ({ me, sale, expense }) => {
      document.getElementById('bootShell')?.remove();
      const app = document.getElementById('app');
      if (app)
        [app.hidden, app.innerHTML] = [
          false,
          '<main id="zarlenRoot"><header class="topbar"><div class="tb-right"></div></header></main>',
        ];
      // Pending submissions belong to the session, and releasing it takes their button off the
      // page. So the session is activated before anything is sent.
      await ZarlenTenantSession?.activate({ ...me, tenantId: me.tenant_id, userId: 'owner', currency: 'PKR' });

      // Questions about a submission do go to the shop's real server. It has never seen these two,
      // which is why asking finds no saved result.
      const ask = async (path: string, { method = 'GET', body }: { method?: string; body?: unknown }) => {
        const headers = { 'Content-Type': 'application/json' };
        const answer = await fetch(`/api${path}`, { method, headers, body: JSON.stringify(body) });
        return answer.json();
      };
      // Passes each request through `durableSubmission`, as `run` does the sending and `ask` the
      // asking. `run` notes the attempt before it fails, so lost attempts are counted as well.
      const send: RecoveryTransport['send'] = async (path, body, headers, method) => {
        const options = { method, body, headers };
        const run = async () => {
          wire.sent.push(`${method} ${path} ${headers['Idempotency-Key']}`);
          if (wire.lost) throw new Error('The connection was cut');
          return { id: (body as { id: string }).id };
        };
        return ZarlenSubmissionRecovery?.durableSubmission(path, options, run, ask);
      };
      for (const [path, body] of [
        ['/sales', sale],
        ['/expenses', expense],
      ] as const) {
        // The failure is expected and swallowed, as the loop has to go on to the expense. Both
        // requests then wait for an answer.
        await send(path, body, { 'Idempotency-Key': `recovery-${body.id}` }, 'POST').catch(() => {});
      }
      // The first two attempts are forgotten and answers work from here on. `wire.sent` therefore
      // holds just what the recovery dialog sends.
      [wire.sent, wire.lost] = [[], false];
      wire.installRecoveryUI({ get: ask, send });
    },
    { me, sale, expense },
  );
  return page;
}

test('a person clears up what got no answer', async ({ shop }) => {
  const page = await openTill(shop);
  const pending = page.getByRole('button', { name: /^Pending/ });
  await pending.click();
  expect(await pending.textContent()).toContain('Pending (2)');
  const dialog = page.getByRole('dialog', { name: 'Pending submissions' });
  const row = (kind: string) => dialog.locator('section', { hasText: kind });
  // The heading is built from the request itself: its currency and total, the number of its items
  // and the first eight characters of its id.
  expect(await row('Sale').locator('h3').textContent()).toMatch(
    /^Sale · PKR 1500\.00 · 3 items · ID 018f2c4e… · saved \S.+ \d\d:\d\d/,
  );

  // The server knows nothing of it, so the very request goes out once more.
  const check = row('Sale').getByRole('button', { name: 'Ask the server' });
  await check.click();
  await page.getByRole('alertdialog', { name: 'No saved result was found.' }).waitFor();
  await page.keyboard.press('Escape');
  // Closing the question must give the focus back to the button that opened it. It is polled
  // because this may happen a moment after the key press.
  await expect.poll(() => check.evaluate((button) => button === document.activeElement)).toBe(true);
  await check.click();
  await page.getByRole('button', { name: 'Save it now', exact: true }).click();
  await row('Sale').getByText('Saved.').waitFor();
  // The request goes out once and under its first idempotency key, which lets a server recognise
  // it as the same one.
  expect(await page.evaluate(() => wire.sent)).toEqual([`POST /sales recovery-${sale.id}`]);
  await expect.poll(() => page.locator('#pendingSubmissions').textContent()).toContain('Pending (1)');

  await row('Expense').getByRole('button', { name: 'Discard after checking records' }).click();
  await page.getByRole('button', { name: 'Discard', exact: true }).click();
  await row('Expense').getByText('Discarded on this device. No request was sent.').waitFor();
  expect(await dialog.getByRole('button').allTextContents()).toEqual(['Close']);
  await page.keyboard.press('Escape');
  await expect.poll(() => page.locator('#pendingSubmissions').isVisible()).toBe(false);
  // Discarding the expense sent nothing: the one request is still that of the sale.
  expect(await page.evaluate(() => wire.sent.length)).toBe(1);
});

test('the list goes with the sign-in or the screen that it belongs to', async ({ shop }) => {
  const page = await openTill(shop, { width: 360 });
  const pending = page.getByRole('button', { name: 'Pending (2)' });
  const dialogs = page.locator('dialog');
  await pending.click();
  await dialogs.getByRole('button', { name: 'Close' }).click();
  expect(await pending.evaluate((button) => button === document.activeElement)).toBe(true);

  await pending.click();
  await dialogs.getByRole('button', { name: 'Discard after checking records' }).first().click();
  // The question about discarding lies on top of the list, so a change of screen has two dialogs
  // to close.
  expect(await dialogs.count()).toBe(2);
  await page.evaluate(() => {
    location.hash = '#/elsewhere';
  });
  await expect.poll(() => dialogs.count()).toBe(0);

  // Leaving the screen closes the dialogs but keeps the submissions, so the button still opens the
  // list.
  await pending.click();
  await dialogs.waitFor();
  await page.evaluate(() => ZarlenTenantSession?.release());
  // Read without polling: dialogs and button must be gone by the time the release has finished.
  expect(await dialogs.count()).toBe(0);
  expect(await pending.count()).toBe(0);
});

test('on a phone an owner whose answer was lost clears it up after a reload, and pays the next bill', async ({
  shop,
}) => {
  shop.expectError(/device is offline|net::ERR_FAILED/);
  const page = await shop.open({ width: 360 });
  const pay = async (amount: string) => {
    // The form offers accounts from the loaded data, so account 6000 has to be there before it is
    // opened. This matters most right after a reload.
    await page.waitForFunction(() => globalThis.D?.accounts.some(({ c }) => c === '6000'));
    await page.click('#zarlenFab');
    await page.click('#createSheet [data-sheet="payout"]');
    await page.fill('#form-amount', amount);
    await page.selectOption('#form-first', '1000');
    await page.selectOption('#form-second', '6000');
    await page.click('#formSave');
  };
  // The server saves the entry and the page never hears of it. The route holds for every request
  // to this path, so it is removed before the second payment.
  await page.route('**/api/journal', async (route) => {
    await route.fetch();
    await route.abort();
  });
  await pay('1500');
  await page.getByText('It isn’t known whether this was saved:').waitFor();
  await page.unroute('**/api/journal');
  await page.reload();
  await pay('900');
  // The second payment isn't sent while the first is unresolved. Asking the server finds the first
  // entry, and nothing is posted for it again.
  await page.getByRole('button', { name: 'Check the earlier entry' }).click();
  await page.getByRole('button', { name: 'Ask the server' }).click();
  await page.getByRole('button', { name: 'See the outcome' }).click();
  await page.getByText('Confirmed existing result; no new posting.').waitFor();
  await page.keyboard.press('Escape');
  // What was typed meanwhile waits there.
  await page.click('#formSave');
  await toast(page, 'Entry saved.');
  const entries: { total: string }[] = await shop.owner.get('/journal');
  // The amounts are sorted as text, where '1500.00' comes before '900.00'. Two entries mean that
  // the lost one was booked once.
  expect(entries.map(({ total }) => total).sort()).toEqual(['1500.00', '900.00']);
});

test('an owner who missed the answer and pays again without a connection is asked whether it is another payment', async ({
  shop,
}) => {
  shop.expectError(/device is offline|net::ERR_FAILED/);
  const page = await shop.open({ width: 360 });
  const pay = async () => {
    await page.waitForFunction(() => globalThis.D?.accounts.some(({ c }) => c === '6000'));
    await page.click('#zarlenFab');
    await page.click('#createSheet [data-sheet="payout"]');
    await page.fill('#form-amount', '1500');
    await page.selectOption('#form-first', '1000');
    await page.selectOption('#form-second', '6000');
    await page.click('#formSave');
  };
  await cutFirstAnswer(page, '**/api/journal');
  await pay();
  await page.getByText('It isn’t known whether this was saved:').waitFor();
  await page.reload();
  // A row in the local database shows that the accounts have been stored on the device. The
  // connection is cut only after that, as the form must then work from local data.
  const accounts = () =>
    page.evaluate(() => globalThis.__ZARLEN_V6_LOCAL__?.raw().get('SELECT 1 FROM accounts') !== undefined);
  await expect.poll(accounts).toBe(true);
  await goOffline(page);
  // The same amount and accounts as the unanswered payment. Without a connection nobody can find
  // out whether the first was saved, so the person has to say whether this is a second one.
  await pay();
  const another = page.getByRole('button', { name: 'It’s another one, save it' });
  await another.waitFor();
  // Escape answers nothing and saves nothing. The form keeps what was typed and points to the
  // earlier entry.
  await page.keyboard.press('Escape');
  await page.getByText('An earlier entry like this may be saved on the server.').first().waitFor();
  // Whoever did pay twice goes on with what was typed.
  await page.click('#formSave');
  await another.click();
  await page.locator('#formSheet.on').waitFor({ state: 'detached' });
  await page.context().setOffline(false);
  const paid = async () => (await shop.owner.get('/journal')).map(({ total }: { total: string }) => total);
  // Back online, the payment saved on the device still has to reach the server, hence the polling.
  // Both entries of 1500.00 are meant to exist.
  await expect.poll(paid).toEqual(['1500.00', '1500.00']);
});

test('a purchase that never arrived is saved once its stock was counted, and asks only what nobody can know', async ({
  shop,
}) => {
  const { owner } = shop;
  shop.expectError(/status of 409|net::ERR_FAILED/);
  const { id: supplier_id } = await owner.post('/suppliers', { name: 'Ravi Mills' });
  const page = await shop.open({ width: 360 });
  const dialog = page.getByRole('dialog', { name: 'Pending submissions' });
  for (const name of ['Rice', 'Sugar']) {
    const terms = { name, purchase_price: '10', selling_price: '15', opening_qty: '20' };
    const { id: product_id } = await owner.post('/products', terms);
    const count = () =>
      owner.post('/stock-adjustments', { reason: 'Counted', items: [{ product_id, counted_qty: '28' }] });
    // Rice is counted after the purchase was tried, Sugar before it. Either way the count of 28 is
    // the opening 20 plus the 8 bought.
    const isCountedFirst = name === 'Sugar';
    await page.locator('#dodevaVhell:not(.locked)').waitFor();
    if (isCountedFirst) await count();
    const items = [{ product_id, qty: '8', unit_cost: '10' }];
    const body = { id: crypto.randomUUID(), supplier_id, purchase_date: businessDay(), items, keeps_count: null };
    // Aborted without a fetch, so this purchase never reaches the server. The route is removed
    // again below so that the later save can get through.
    await page.route('**/api/purchases', (route) => route.abort());
    await page.evaluate(
      (bill) => ZarlenHttpClient?.postOnceToServer('/purchases', bill, bill.id).catch(() => {}),
      body,
    );
    await page.unroute('**/api/purchases');
    if (!isCountedFirst) await count();
    await page.reload();
    await page.getByRole('button', { name: /^Pending/ }).click();
    await dialog.getByRole('button', { name: 'Ask the server' }).click();
    await page.getByRole('button', { name: 'Save it now', exact: true }).click();
    // For Rice the attempt is older than the count, so no question comes up. For Sugar the goods
    // may have arrived before or after the count, and this answer says that they are already in
    // it.
    if (isCountedFirst) await dialog.getByRole('button', { name: 'Before the stock was counted' }).click();
    await dialog.getByText('Saved.').waitFor();
    await dialog.getByRole('button', { name: 'Close' }).click();
  }
  const shelves = (await owner.get('/stock/by-location')).map(({ qty }: { qty: string }) => qty);
  // Adding the 8 on top of a count that includes them would give 36. Both products stay at 28
  // although both purchases are saved.
  expect([shelves, (await owner.get('/purchases')).length]).toEqual([['28', '28'], 2]);
});
