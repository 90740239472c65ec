/*
 * Sells and buys on a device without a connection, and checks the book that the browser keeps for
 * it. Each test first stocks the shop through the owner's API, then opens the book, downloads the
 * server's state and only then cuts the connection. The offline postings depend on that order,
 * since prices, taxes and periods come from what was downloaded. The middle test makes the
 * browser's own encryption and storage fail, and counts after a reload what really stayed on the
 * device.
 */
import type { Page } from 'playwright-core';
import { expect } from 'vitest';
import { type Shop, test } from './harness.ts';

const PIN = '482913';

/** Gives the business a product in stock a supplier, and a tax of 18 percent that it has reviewed. */
async function stockShop({ owner, server, expectError }: Shop) {
  // The browser looks for a new release when the connection is cut.
  expectError(/An unknown error occurred when fetching the script/);
  const day = server.now().toISOString().slice(0, 10);
  // The revision read here is sent back with the change, and 0 stands in when the history is
  // empty.
  const [location] = (await owner.get('/tax/location')).history;
  await owner.post('/tax/location', {
    country_code: 'PK',
    subdivision: 'Lahore, Punjab',
    registration_status: 'registered',
    effective_from: day,
    reason: 'Registered',
    revision: location?.revision ?? 0,
  });
  await owner.post('/tax/rates', { tax_code: 'STD', rate_percent: '18', valid_from: day });
  for (const row of (await owner.get(`/tax/rate-reviews?date=${day}`)).rows) {
    const proof = { source_type: 'authority', source_reference: 'Sales Tax Act', review_note: 'Checked' };
    // Later spreads win: a row may replace the fields of the proof, but the last two fields hold
    // whatever the row says.
    await owner.post('/tax/rate-reviews', { ...proof, ...row, expected_review_id: null, confirmed: true });
  }
  const rice = { name: 'Rice 5 kg', selling_price: '1500', purchase_price: '1200', opening_qty: '100' };
  const { id: product_id } = await owner.post('/products', { ...rice, opening_date: day });
  const { id: supplier_id } = await owner.post('/suppliers', { name: 'Ravi Mills' });
  return {
    // Two bags at 1500 make 3000, and 180,000 parts per million of that is 540, so the 3540
    // received pays the ticket exactly.
    sale: (id: string) => ({
      id,
      sale_date: day,
      tax_rate_ppm: 180_000,
      amount_received: '3540',
      items: [{ product_id, qty: '2', unit_price: '1500' }],
    }),
    // Ten bags at 1200 without tax, which is 12,000. The caller gives the id, so a test can post
    // the same purchase again.
    purchase: (id: string) => ({
      id,
      supplier_id,
      purchase_date: day,
      tax_rate_ppm: 0,
      items: [{ product_id, qty: '10', unit_cost: '1200' }],
    }),
  };
}

/** Signs in and opens the business's book behind its PIN, as the shell does. */
const openBook = (page: Page) =>
  page.evaluate(async (pin) => {
    // It ends when the book is open, which waits for the PIN.
    const restored = ZarlenUploader?.restoreFromServer();
    // The session appears before the restore ends, so it is polled for here. Awaiting the restore
    // first would wait for a PIN that is only entered below.
    while (!ZarlenTenantSession?.context()) await new Promise((resolve) => setTimeout(resolve, 20));
    const { tenantId } = ZarlenTenantSession.context() ?? { tenantId: '' };
    const lock = await ZarlenBookLock?.configure(tenantId);
    if (lock?.mode === 'pin') await ZarlenBookLock?.unlock(pin);
    if (!(await restored)) throw new Error('The session did not come back');
    const book = await ZarlenDB?.boot();
    // On the first visit there is no lock yet, so the PIN is set after the book has started and
    // the book is then written anew. After a reload the PIN was already used above, and nothing is
    // left to do.
    if (lock?.mode !== 'none') return;
    await ZarlenBookLock?.setPin(pin);
    await book?.rewriteNow();
  }, PIN);

/** Brings the book up to date with the server, and tells it how to tax. */
const download = (page: Page) =>
  page.evaluate(async () => {
    const book = globalThis.__ZARLEN_V6_LOCAL__;
    const { tenantId, userId, role, currency } = ZarlenTenantSession?.context() ?? {};
    if (!book || !ZarlenUploader) throw new Error('No book is open');
    // Each page moves the book's cursor, and the next pull starts from there. The loop runs at
    // least once and ends with the first page that says there is no more.
    for (let more = true; more; ) {
      const pull = await ZarlenUploader.pull(book.cursor());
      book.applyServerPage(pull.changes, pull.cursor, (db, change) =>
        (syncAppliers?.[change.op_type] ?? syncAppliers?.default)?.(db, change),
      );
      more = pull.has_more;
    }
    const cursor = book.cursor();
    const completedAt = new Date().toISOString();
    // The loop has reached the end of the server's changes, so the head is the same as the cursor.
    // The record names the business and the user that the pull was made for.
    const pulled = { version: 1, tenantId, userId, role, currency, cursor, head: cursor, completedAt };
    book
      .raw()
      .run('INSERT OR REPLACE INTO settings VALUES (?, ?)', [`${tenantId}:completed-pull-v1`, JSON.stringify(pulled)]);

    const ask = (path: string) => ZarlenHttpClient?.get(path);
    // Once the connection is cut these answers can't be fetched, so they are handed to the offline
    // sales now, while the server still replies.
    __ZarlenOfflineSales?.cacheContext({
      rates: await ask('/tax/rates'),
      location: await ask('/tax/location'),
      settings: await ask('/settings'),
      periods: await ask('/fiscal-periods'),
      periodPolicy: await ask('/fiscal-periods/policy'),
    });
    await ask('/accounts');
    await ask('/products');
    await __ZarlenOfflineSales?.refreshStockPolicy();
    return ZarlenDB?.db?.flush();
  });

/** What the person at the till is told, and the ticket with the ids that it has from then on. */
const sell = (page: Page, ticket: object) =>
  page.evaluate(async (kept) => {
    const told = await ZarlenHttpClient?.post('/sales', kept).then(
      (sale) => `Total ${(sale as { total: string }).total}`,
      (error: Error) => error.message,
    );
    return { told, kept };
  }, ticket);

test('a taxed sale is made without a connection, from what the server said before', async ({ shop }) => {
  const { sale } = await stockShop(shop);
  const page = await shop.open({ shell: false });
  await openBook(page);
  expect(await download(page)).toBe(true);
  const ask = (path: string) => page.evaluate((to) => ZarlenHttpClient?.get(to), path);
  const paths = ['/products', '/locations', '/settings', '/tax/rates', '/customers'];
  // These answers are taken before the cut, both to be compared with the offline ones and because
  // the paths have then been asked once online.
  const online = await Promise.all(paths.map(ask));

  await page.context().setOffline(true);
  const offline = await Promise.all(paths.map(ask));
  const [[product]] = offline as [Record<string, unknown>[]];
  const [[known]] = online as [Record<string, unknown>[]];
  const shown = ['id', 'name', 'selling_price', 'purchase_price', 'stock_qty', 'sellable_qty_exact', 'tax_class'];
  const shownOf = (row: Record<string, unknown> = {}) => shown.map((name) => row[name]);
  expect(shownOf(product)).toEqual(shownOf(known));
  // Two missing rows would also compare as equal, as lists of undefined. Finding the opening
  // quantity of 100 proves that a real product was read.
  expect(shownOf(product)).toContain('100');

  const id = '0190c000-0000-7000-8000-000000000001';
  expect((await sell(page, sale(id))).told).toBe('Total 3540.00');
  const figures = await page.evaluate(() => [
    __ZarlenCanonicalRead?.snapshotStatus().pending,
    __ZarlenCanonicalRead?.accountBalanceByCode('2100'),
  ]);
  // One sale waits to be sent, and its tax of 18 percent on 3000 is 540.00, which the account
  // holds as 54,000 hundredths with a minus sign.
  expect(figures).toEqual([1, -54_000]);
});

/**
 * The steps follow a save from its start to its end: the encryption rejects, the transaction can't
 * be opened, the open transaction is aborted, or it commits while the page hears of an abort.
 */
interface Fault {
  /** What a save of the book's image fails at. */
  step: 'seal' | 'begin' | 'full' | 'unheard';
  /** From when on every save fails. */
  from: 'the start' | 'the posting';
}

const breakStore = (page: Page, fault: Fault) =>
  page.evaluate(({ step, from }) => {
    // This is asked anew at each save. With 'the posting', saves work until the book in memory has
    // a sale, so the first one to fail is the save that carries it.
    const isBroken = () => from === 'the start' || __ZARLEN_V6_LOCAL__?.raw().get('SELECT 1 FROM sales') !== undefined;
    if (step === 'seal') {
      const { encrypt } = SubtleCrypto.prototype;
      // The replacement is async, so the error arrives as a rejected promise, just as a failure of
      // the real method does.
      SubtleCrypto.prototype.encrypt = async function (...image) {
        if (isBroken()) throw new Error('The image could not be sealed');
        return encrypt.apply(this, image);
      };
      return;
    }
    const { transaction } = IDBDatabase.prototype;
    IDBDatabase.prototype.transaction = function (...names) {
      // Only transactions that write to this one database fail. Reads and other databases go
      // through as before.
      const fails = this.name === 'dodevav-canonical' && names[1] === 'readwrite' && isBroken();
      if (fails && step === 'begin') throw new Error('The store is closed');
      const opened = transaction.apply(this, names);
      // The count is the first request in the transaction, so its answer comes before the page's
      // own requests are through. Aborting there undoes everything that the page wrote in it.
      if (fails && step === 'full') opened.objectStore('database').count().onsuccess = () => opened.abort();
      // The image is on disk, but the page is told that it isn't.
      if (fails && step === 'unheard') {
        // This listener is added before the page receives the transaction, so it runs ahead of the
        // page's own and can hide the event from them. The abort that is sent instead changes
        // nothing on disk.
        opened.addEventListener('complete', (event) => {
          event.stopImmediatePropagation();
          opened.dispatchEvent(new Event('abort'));
        });
      }
      return opened;
    };
  }, fault);

const FROZEN = 'It isn’t known whether this device saved it. Keep this page open and try again.';
const UNSURE =
  'It isn’t known whether this device saved it. Keep this page open, make room on the device and try again.';

// Here left is the number of sales found after the reload. It is 1 only for 'unheard', where the
// image was committed although the page was told otherwise. Failing from the start gives another
// message, because the save of earlier work has failed before the sale is tried.
test.for<Fault & { told: string; left: number }>([
  { step: 'full', from: 'the start', told: FROZEN, left: 0 },
  { step: 'seal', from: 'the posting', told: UNSURE, left: 0 },
  { step: 'begin', from: 'the posting', told: UNSURE, left: 0 },
  { step: 'full', from: 'the posting', told: UNSURE, left: 0 },
  { step: 'unheard', from: 'the posting', told: UNSURE, left: 1 },
])(
  'when the device fails to save from $from on ($step), the person is told and the ticket is sold once',
  async (fault, { shop }) => {
    shop.expectError(/persistence (failed|is unhealthy)|net::ERR_FAILED|background sync/);
    const { sale } = await stockShop(shop);
    const page = await shop.open({ shell: false });
    // What was sold stays in the queue, where it can be counted.
    await page.route('**/api/sync/push', (route) => route.abort());
    await openBook(page);
    await download(page);
    /** Closes the page as it is, and counts what the device has kept. */
    const reopen = async () => {
      await page.context().setOffline(false);
      // The page can only be loaded again with a connection. The reload also brings back the
      // browser's own prototypes, so what breakStore replaced is gone and later saves work.
      await page.reload();
      await openBook(page);
      return page.evaluate(() => {
        const book = globalThis.__ZARLEN_V6_LOCAL__?.raw();
        return ['sales', 'sync_outbox'].map((table) => book?.get(`SELECT COUNT(*) AS n FROM ${table}`)?.n);
      });
    };

    await page.context().setOffline(true);
    await breakStore(page, fault);
    // This save comes before the sale. It fails when the store is broken from the start, and
    // passes when it breaks at the posting, since there is no sale yet.
    await page.evaluate(() => {
      __ZARLEN_V6_LOCAL__?.raw().run("INSERT INTO settings VALUES ('earlier work', '1')");
      return ZarlenDB?.db?.flush();
    });
    const { told, kept } = await sell(page, sale('0190c000-0000-7000-8000-000000000001'));
    expect(told).toBe(fault.told);
    // The sale and its entry in the queue are kept or lost together, so both counts must be the
    // same.
    expect(await reopen()).toEqual([fault.left, fault.left]);

    await page.context().setOffline(true);
    // The same ticket is sold again with the ids it already has. In the 'unheard' case the sale is
    // on the device by now, and the total is told again without a second row.
    expect((await sell(page, kept)).told).toBe('Total 3540.00');
    expect(await reopen()).toEqual([1, 1]);
  },
);

test('a purchase that was kept instead of posted is reviewed and sent again', async ({ shop }) => {
  const { purchase } = await stockShop(shop);
  const page = await shop.open({ shell: false });
  // The page was opened without its shell, so the test puts in the top bar by hand, the place
  // where the button for drafts can appear.
  await page.evaluate(() => {
    document.getElementById('bootShell')?.remove();
    const app = document.getElementById('app');
    if (!app) return;
    app.hidden = false;
    app.innerHTML = '<main id="zarlenRoot"><header class="topbar"><div class="tb-right"></div></header></main>';
  });
  await openBook(page);
  await download(page);
  const drafts = page.getByRole('button', { name: 'Stock drafts (1)' });
  expect(await drafts.count()).toBe(0);

  await page.context().setOffline(true);
  // One period from 2000 to 2999 covers the day of the purchase whatever today is. The other parts
  // are read from the cached context and passed back, so only the periods change.
  const closePeriods = (status: 'open' | 'closed') =>
    page.evaluate((to) => {
      const { rates, location, settings, periodPolicy } = __ZarlenOfflineSales?.context() ?? {};
      const periods = [{ start_date: '2000-01-01', end_date: '2999-12-31', status: to }];
      __ZarlenOfflineSales?.cacheContext({ rates, location, settings, periods, periodPolicy });
    }, status);
  await closePeriods('closed');
  const refused = await page.evaluate((body) => {
    // The page had ended between keeping the purchase and posting it.
    const { tenantId, userId } = __ZARLEN_V6_LOCAL__?.identity ?? {};
    // The key joins a marker, the business and the user with the id of the purchase, so the draft
    // belongs to this user alone.
    const key = `${JSON.stringify(['offline-stock-draft-v1', tenantId, userId])}:${body.id}`;
    const draft = { version: 1, path: '/purchases', body, reason: 'Kept', state: 'outcome_unconfirmed' };
    __ZARLEN_V6_LOCAL__?.raw().run('INSERT INTO settings (key, value) VALUES (?, ?)', [key, JSON.stringify(draft)]);
    return __ZarlenWriteThrough?.writeThroughDurable('/purchases', body);
  }, purchase('0190c000-0000-7000-8000-000000000002'));
  expect(refused).toMatchObject({ ok: false, reason: expect.stringContaining('closed or locked') });

  await drafts.click();
  const dialog = page.getByRole('dialog', { name: 'Stock drafts and retained requests' });
  await dialog.getByText('Purchase').first().click();
  const retry = dialog.getByRole('button', { name: 'Retry original purchase' });
  // The retry stays locked until the person has ticked the box in the dialog.
  expect(await retry.isDisabled()).toBe(true);
  await dialog.getByRole('checkbox').check();
  await retry.click();
  await dialog.getByText('closed or locked').waitFor();

  await closePeriods('open');
  // The first retry was refused and left the draft in place, so the same button can be used again
  // once the period is open.
  await retry.click();
  await dialog.getByText('Saved locally, pending synchronization: 0190c000').waitFor();
  await page.keyboard.press('Escape');
  expect([await dialog.count(), await drafts.isVisible()]).toEqual([0, false]);

  // One that was bought in another way by now is given up.
  await page.evaluate((body) => {
    const { tenantId, userId } = __ZARLEN_V6_LOCAL__?.identity ?? {};
    const key = `${JSON.stringify(['offline-stock-draft-v1', tenantId, userId])}:${body.id}`;
    const draft = { version: 1, path: '/purchases', body, reason: 'A medicine', state: 'draft_not_posted' };
    __ZARLEN_V6_LOCAL__?.raw().run('INSERT INTO settings (key, value) VALUES (?, ?)', [key, JSON.stringify(draft)]);
    // The draft was written straight into the book, past the code that would announce it, so the
    // page is told by hand.
    dispatchEvent(new Event('zarlen:stock-drafts-changed'));
  }, purchase('0190c000-0000-7000-8000-000000000003'));
  await drafts.click();
  await dialog.getByText('Purchase').first().click();
  await dialog.getByText('Ravi Mills').waitFor();
  await dialog.getByText('10 × Rice 5 kg · 1,200.00').waitFor();
  await dialog.getByRole('button', { name: 'Discard' }).click();
  await page.getByRole('alertdialog').getByRole('button', { name: 'Discard' }).click();
  await dialog.waitFor({ state: 'detached' });
  expect(await drafts.isVisible()).toBe(false);
});
