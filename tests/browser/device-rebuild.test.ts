/*
 * Tests what a device does when its server has gone back to an earlier state, through a restored
 * backup, a replaced data folder or a reset. The helpers bring a device up to date and then let
 * the server fall behind it. After that the recovery notice appears, the device is rebuilt from
 * the server, and the tests look at what was kept, what is listed as missing and what the books
 * now hold. Changes made on the device go either through `__ZarlenWriteThrough` or straight into
 * the list `D`, and the tests check that both kinds survive.
 */
import { randomUUID } from 'node:crypto';
import { cp, rm } from 'node:fs/promises';
import { text } from 'node:stream/consumers';
import type { Download, Page } from 'playwright-core';
import { expect } from 'vitest';
import { RESET_CONFIRMATION } from '../../public/shared/reset-confirmation.ts';
import { device, openShop, purchaseOf } from '../server/ledger/device.ts';
import { type Shop, test } from './harness.ts';

const PIN = '482916';

/** What pages report of a server that refuses their book, and of lines that were cut. */
const STALE = /DATA_EPOCH_CHANGED|status of 409|restored? or reset|server were restored|net::ERR_|previous session/;

/** The device book of a new device may open after the page. */
async function opened(page: Page) {
  // An unlocked shell is not enough: the later steps use the local database, so its boot is
  // awaited as well.
  await page.locator('#dodevaVhell:not(.locked)').waitFor();
  await page.waitForFunction(() => globalThis.__ZARLEN_CANONICAL_BOOT__?.state === 'booted');
}
const recovery = (page: Page) => page.getByRole('alertdialog', { name: 'This device needs the new books' });

const contentOf = async (download: Download) => JSON.parse(await text(await download.createReadStream()));

/** A device that is up to date, whose server then goes back to an earlier state while the device sells without it. */
async function restoreBehind(shop: Shop, page: Page) {
  const { till, sale, rice, buyer } = await openShop(shop.owner);
  const sold = sale('2');
  await till.do(['sale', sold], ['purchase', purchaseOf(rice, '5')]);
  await till.do(['payment', { id: randomUUID(), direction: 'receipt', party_id: buyer, amount_minor: 10_000 }]);
  // The sale, the purchase and the payment are in this backup. The customer added right after it
  // is not, so the restore will take that one from the server but not from the device.
  const backup = await shop.owner.get('/backup');
  await shop.owner.post('/customers', { name: 'Came after the backup' });

  await opened(page);
  await page.evaluate((pin) => ZarlenBookLock?.setPin(pin), PIN);
  await page.waitForFunction(() => globalThis.D?.customers.some(({ n }) => n === 'Came after the backup'));
  // The list `D` can show the customer before the local database has caught up, so one sync is run
  // before the line is cut.
  await page.evaluate(() => ZarlenDB?.sync?.triggerManualSync());
  await page.context().setOffline(true);
  // Written while the page is offline, so the server cannot have it. Without tax one unit stays at
  // its plain price, which the first test relies on.
  const unsent = sale('1', { tax_rate_ppm: 0 });
  const posted = await page.evaluate(
    (body) => globalThis.__ZarlenWriteThrough?.writeThrough('/sales', body),
    unsent as Record<string, unknown>,
  );
  expect(posted).toMatchObject({ ok: true });
  const stored = await page.evaluate(async () => {
    // This customer goes into the list alone, not through the local database. Both stores are then
    // written out, and both must answer `true`, or a later loss would prove nothing.
    D?.customers.push({ c: 'CUST-9', n: 'Only on this device' });
    return [await ZarlenOpeningBooks?.persistNow(), await ZarlenDB?.db?.flush()];
  });
  expect(stored).toEqual([true, true]);
  // The server is restored while the page is still offline, so the device learns of it when it
  // reconnects.
  await shop.owner.post('/backup/restore', { backup, confirm: true });
  await page.context().setOffline(false);
  await recovery(page).waitFor();
  return { unsent, sold };
}

/** Copies the data folder, and gives what puts that in its place. */
async function copyFolder(server: Shop['server']): Promise<() => Promise<void>> {
  const noon = `${server.dataDir}-noon`;
  // Copying is handed to `restart` here and again when the folder is put back, so both are done as
  // part of a restart.
  await server.restart(() => cp(server.dataDir, noon, { recursive: true }));
  return () =>
    server.restart(async () => {
      // The folder is removed first, so files made since the copy do not remain among the old
      // ones. The copy is deleted at the end, which makes the returned function good for one use.
      await rm(server.dataDir, { recursive: true });
      await cp(noon, server.dataDir, { recursive: true });
      await rm(noon, { recursive: true });
    });
}

test('a device whose server was restored keeps what it had, rebuilds itself and goes on', async ({ shop }) => {
  shop.expectError(STALE);
  const page = await shop.open();
  const { unsent } = await restoreBehind(shop, page);
  const guard = recovery(page);

  // Before the rebuild there is nothing to download, and the notice has to say so instead of
  // giving an empty file.
  await guard.getByRole('button', { name: 'Download the kept records' }).click();
  await guard.getByText('Nothing has been kept on this device yet').waitFor();
  await guard.getByRole('button', { name: 'Rebuild this device from the server' }).click();
  await guard.waitFor({ state: 'hidden' });
  const names = await page.evaluate(() => globalThis.D?.customers.map(({ n }) => n));
  // The other two customers are missing from the restored server, so just the one from the backup
  // is left.
  expect(names).toEqual(['Ayesha Traders']);
  await page.evaluate(() => ZarlenOpeningBooks?.go?.('sync'));
  // The two are the offline sale and the customer from the list. 'Came after the backup' had been
  // on the server, so it stands in the list below without being counted here.
  await page.getByText('2 record(s) that never uploaded are kept for download.').first().waitFor();
  await expect
    .poll(() => page.locator('#keptList li').allInnerTexts())
    .toEqual([
      expect.stringContaining('Customer · Only on this device'),
      expect.stringContaining('Customer · Came after the backup'),
      expect.stringMatching(/^Sale · .* · Ayesha Traders · 1 × Rice @ PKR 150.00 · PKR 150.00 · Accounts Receivable/),
    ]);
  const download = page.waitForEvent('download');
  await page.getByRole('button', { name: 'Download records kept from a rebuild' }).click();
  const kept = await contentOf(await download);
  // One rebuild makes one package, which holds the unsent sale in its outbox and the added
  // customer in its copy of the list.
  expect(kept).toHaveLength(1);
  expect(JSON.stringify(kept[0].record.canonical_outbox)).toContain(unsent.id);
  expect(JSON.stringify(kept[0].record.shell_book)).toContain('Only on this device');

  // Another proof, record by record.
  const report = await page.evaluate(() => DodevaVyncReconciliation?.check());
  expect(report).toMatchObject({ version: 2, dataEpoch: 1, pending: 0, findings: [] });

  // What happens from now on reaches it, and what it does reaches the server.
  await shop.owner.post('/customers', { name: 'After the rebuild' });
  // The new customer has to arrive without a manual sync, which shows that the rebuilt device is
  // following the server again.
  await page.waitForFunction(() => globalThis.D?.customers.some(({ n }) => n === 'After the rebuild'));
  expect(await device(shop.owner).pull(0, 1)).not.toEqual([]);
});

test('a rebuild that ends at any step can be begun again', { timeout: 240_000 }, async ({ shop }) => {
  shop.expectError(STALE);
  const page = await shop.open({ width: 360 });
  const { sold } = await restoreBehind(shop, page);
  // Holds the steps at which a run was already cut. Each round passes these and is cut at the next
  // one: with steps A, B and C the rounds end at A, B and C, and the fourth runs through.
  const cuts: string[] = [];
  for (;;) {
    // Awaited from before the run starts, because the reload may come at any moment after it.
    const load = page.waitForEvent('load').then(() => 'cut' as const);
    const run = page
      .evaluate((cuts) => {
        return ZarlenDeviceRebuild?.run((step) => {
          if (cuts.includes(step)) return;
          // Session storage outlives the reload, so the next document can still tell where the cut
          // was made.
          sessionStorage.setItem('cut at', step);
          location.reload();
          // Nothing more is done by this page.
          for (const end = performance.now() + 200; performance.now() < end; );
        });
      }, cuts)
      .catch(() => load);
    // A reload destroys the context of the running call, which then rejects and falls back to
    // `load`. Either way a cut gives 'cut', and a finished run gives its own result.
    const outcome = await Promise.race([load, run]);
    if (outcome !== 'cut') {
      expect(outcome).toMatchObject({ epoch: 1, kept: { canonical_outbox: 1, records: 2 } });
      break;
    }
    cuts.push((await page.evaluate(() => sessionStorage.getItem('cut at'))) ?? '');
    // `restoreBehind` set a PIN, so each reload locks the device, and the next attempt has to wait
    // for it to be entered.
    await page.getByRole('dialog', { name: 'Enter your PIN' }).getByLabel('PIN', { exact: true }).fill(PIN);
    await page.keyboard.press('Enter');
    await recovery(page).waitFor();
    // A cut can leave the local book in a state that does not open. Both ends are accepted, since
    // the rebuild must work from either.
    await page.waitForFunction(() => ['booted', 'failed'].includes(globalThis.__ZARLEN_CANONICAL_BOOT__?.state ?? ''));
  }
  // Shows that the loop really reached the step that compares balances, and did not finish without
  // having been cut there.
  expect(cuts).toContain('Checking every balance against the server…');
  await recovery(page).waitFor({ state: 'hidden' });
  const books = await page.evaluate(async () => ({
    sales: ZarlenDB?.db?.all('SELECT id FROM sales').map(({ id }) => id),
    kept: (await ZarlenDeviceRebuild?.keptRecords())?.map(({ record }) => record?.canonical_outbox.length),
  }));
  // The sale from before the backup is back from the server. In spite of all the attempts there is
  // one package with one unsent entry, so nothing was kept twice.
  expect(books).toEqual({ sales: [sold.id], kept: [1] });
});

test('a browser that keeps no books hands over what was never sent before it lets go of it', async ({ shop }) => {
  shop.expectError(STALE);
  const page = await shop.open();
  await opened(page);
  await page.waitForFunction(() => globalThis.__ZARLEN_CANONICAL_BOOT__?.state === 'booted');
  await page.context().setOffline(true);
  // No PIN is set in this test, unlike in `restoreBehind`. The customer exists in the page's list
  // and nowhere else.
  await page.evaluate(() => globalThis.D?.customers.push({ c: 'CUST-9', n: 'Only on this device' }));
  // The backup is taken and restored in one go, so the contents are the same. The restore itself
  // is enough to bring up the notice.
  await shop.owner.post('/backup/restore', { backup: await shop.owner.get('/backup'), confirm: true });
  await page.context().setOffline(false);

  // Nobody presses a download button here: the rebuild has to start the download itself, and the
  // listener must be waiting before the click.
  const download = page.waitForEvent('download');
  await recovery(page).getByRole('button', { name: 'Rebuild this device from the server' }).click();
  expect(JSON.stringify(await contentOf(await download))).toContain('Only on this device');
  await recovery(page).waitFor({ state: 'hidden' });
});

test('a device notices that the server’s folder was put back, also when others have written there since', async ({
  shop,
}) => {
  shop.expectError(/sync failed/i);
  shop.expectError(STALE);
  const { owner, server } = shop;
  const { sale } = await openShop(owner);
  const page = await shop.open();
  await opened(page);
  const putBack = await copyFolder(server);
  const { id } = await owner.post('/customers', { name: 'Came after noon' });
  // Runs in the page and looks in the local database as well as in the list, since one can be
  // ahead of the other.
  const isInBothBooks = (wanted: string) =>
    ZarlenDB?.db?.get('SELECT 1 FROM parties WHERE id = ?', [wanted]) && D?.customers.some(({ uid }) => uid === wanted);
  await page.waitForFunction(isInBothBooks, id);
  await page.context().setOffline(true);
  const unsent = sale('1', { tax_rate_ppm: 0 }) as Record<string, unknown>;
  await page.evaluate((body) => globalThis.__ZarlenWriteThrough?.writeThrough('/sales', body), unsent);

  await putBack();
  // One customer was lost with the folder and three are added, so the server ends up with more
  // customers than the device last saw. The device must notice all the same.
  for (const name of ['Asma', 'Bilal', 'Careem']) await owner.post('/customers', { name });
  await page.context().setOffline(false);

  await recovery(page).getByRole('button', { name: 'Rebuild this device from the server' }).click();
  await recovery(page).waitFor({ state: 'hidden' });
  // The offline sale must not slip into the changed books by itself; it has to be found among the
  // kept records below.
  expect(await owner.get('/sales')).toEqual([]);
  const names = await page.evaluate(() => globalThis.D?.customers.map(({ n }) => n).sort());
  expect(names).toEqual(['Asma', 'Ayesha Traders', 'Bilal', 'Careem']);
  const kept = await page.evaluate(async () => JSON.stringify(await ZarlenDeviceRebuild?.keptRecords()));
  // Two kinds of loss are kept: the sale that was never sent, and the customer that was sent but
  // vanished with the folder.
  for (const lost of [String(unsent.id), 'Came after noon']) expect(kept).toContain(lost);
});

test('a sale that was uploaded, but not downloaded again, is missed when the server’s folder is put back', async ({
  shop,
}) => {
  shop.expectError(/sync failed|ERR_FAILED/i);
  shop.expectError(STALE);
  const { owner, server } = shop;
  const { sale } = await openShop(owner);
  const page = await shop.open();
  await opened(page);
  await page.evaluate(() => ZarlenDB?.sync?.triggerManualSync());
  const putBack = await copyFolder(server);
  // The line breaks as soon as the sale is up.
  await page.route('**/api/sync/pull*', (route) => route.abort());
  const sold = sale('1', { tax_rate_ppm: 0 }) as Record<string, unknown>;
  await page.evaluate((body) => globalThis.__ZarlenWriteThrough?.writeThrough('/sales', body), sold);
  // The upload succeeds and the download after it is aborted. The sync therefore rejects, which is
  // expected and swallowed; the next line checks that the sale did arrive.
  await page.evaluate(() => ZarlenDB?.sync?.triggerManualSync().catch(() => {}));
  expect(await owner.get('/sales')).toMatchObject([{ id: sold.id }]);
  // The till has it in its list.
  await page.evaluate(() => {
    // Fills the list from the local database, since the sale did not come back by way of a
    // download.
    if (ZarlenDB?.db && D) ZarlenHydrate?.hydrate(ZarlenDB.db, D);
  });

  await putBack();
  await page.unroute('**/api/sync/pull*');
  await page.evaluate(() => ZarlenDB?.sync?.triggerManualSync().catch(() => {}));
  await recovery(page).getByRole('button', { name: 'Rebuild this device from the server' }).click();
  await recovery(page).waitFor({ state: 'hidden' });
  // Nothing was waiting to be sent, so the first number is 0. The sale had been uploaded and is
  // gone from the server, so it counts as the one missing document.
  expect(await page.locator('#keptStat').textContent()).toMatch(
    / 0 record\(s\) that never uploaded .* 1 document\(s\) that had been uploaded are no longer in the server books: INV-/,
  );
  await expect
    .poll(() => page.locator('#keptList li').allTextContents())
    .toEqual([expect.stringContaining('Ayesha Traders')]);
});

test('who has begun anew isn’t told on other devices that documents are missing', async ({ shop }) => {
  shop.expectError(STALE);
  const { id: product_id } = await shop.owner.post('/products', {
    name: 'Rice',
    opening_qty: '9',
    purchase_price: '5',
  });
  await shop.owner.post('/sales', { amount_received: '9', items: [{ product_id, qty: '1', unit_price: '9' }] });
  const page = await shop.open();
  // The device must know the sale before the reset, or there would be no document it could wrongly
  // report as missing.
  await page.waitForFunction(() => globalThis.__ZarlenCanonicalRead?.snapshotStatus().ready && D?.invoices.length);
  await shop.owner.post('/tenant/reset', { confirm: RESET_CONFIRMATION });
  await recovery(page).getByRole('button', { name: 'Rebuild this device from the server' }).click();
  await recovery(page).waitFor({ state: 'hidden' });
  // The pattern wants 'Sync has' directly after 'download.', so it fails if a sentence about
  // missing documents stands between them.
  expect(await page.locator('#keptStat').textContent()).toMatch(
    /0 record\(s\) that never uploaded .*download\. Sync has/,
  );
});

test('what an old copy lacks is listed whole on every device until somebody has entered it, and no number comes again', async ({
  shop,
}) => {
  shop.expectError(/sync failed/i);
  shop.expectError(STALE);
  const { owner, server } = shop;
  const { rice, buyer } = await openShop(owner);
  // Two units at 150 make the 300.00 that the list of missing entries shows further down.
  const sell = (customer_id: string) =>
    owner.post('/sales', { customer_id, items: [{ product_id: rice, qty: '2', unit_price: '150' }] });
  await sell(buyer);
  const cashier = await server.hire(owner, 'cashier');
  const devices = [await shop.open(), await shop.open({ width: 360 })];
  for (const device of devices) await opened(device);
  // It stays open all day.
  const till = await shop.open({ as: cashier });
  const putBack = await copyFolder(server);
  const { id: late } = await owner.post('/customers', { name: 'Came after the copy' });
  const { invoice_no } = await sell(late);
  // Both devices must have the late sale in the local database and in the list before the folder
  // goes back, as each has to report it afterwards.
  for (const device of devices) {
    await device.waitForFunction(
      (no) => ZarlenDB?.db?.get('SELECT 1 FROM sales WHERE invoice_no = ?', [no]),
      invoice_no,
    );
    await device.waitForFunction((no) => D?.invoices.some((sale) => sale.no === no), invoice_no);
  }

  await putBack();
  for (const device of devices) {
    await device.evaluate(() => ZarlenDB?.sync?.triggerManualSync().catch(() => {}));
    await recovery(device).getByRole('button', { name: 'Rebuild this device from the server' }).click();
    await recovery(device).waitFor({ state: 'hidden' });
    await device.evaluate(() => ZarlenOpeningBooks?.go?.('sync'));
    await expect
      .poll(() => device.locator('#keptList li').allInnerTexts())
      .toEqual([
        expect.stringContaining('Customer · Came after the copy'),
        expect.stringMatching(
          `Sale · ${invoice_no} · .* · Came after the copy · 2 × Rice @ PKR 150.00 · PKR 300.00 · Acc`,
        ),
      ]);
  }
  await till.getByText('ask there before you enter anything again').waitFor();
  // The name differs from the lost one in its first letter, which is small here, so the two can be
  // told apart in the checks.
  const again = await owner.post('/customers', { name: 'came after the copy' });
  // This is the third sale made, though the server's books hold just one before it. The number of
  // the lost sale is not given out again.
  expect((await sell(again.id)).invoice_no).toBe('INV-000003');
  const [first, second] = devices;
  await first?.waitForFunction(() => D?.invoices.some(({ no }) => no === 'INV-000003'));
  await first?.evaluate(() => ZarlenOpeningBooks?.go?.('dashboard'));
  // Leaving the screen and coming back has it drawn again with the sale that has just arrived.
  await first?.evaluate(() => ZarlenOpeningBooks?.go?.('sync'));
  await first?.getByText('Perhaps entered already: INV-000003').waitFor();
  // Only the sale is marked by hand, and on one device. The whole list must then disappear on
  // both, the line of the customer included.
  await first?.locator('#keptList li', { hasText: 'Sale' }).getByRole('button', { name: 'It’s entered' }).click();
  for (const device of [first, second]) {
    await device?.waitForFunction(() => D?.customers.some(({ n }) => n === 'came after the copy'));
    await device?.evaluate(() => ZarlenOpeningBooks?.go?.('dashboard'));
    await device?.evaluate(() => ZarlenOpeningBooks?.go?.('sync'));
    await device?.locator('#keptList').waitFor({ state: 'hidden' });
  }
});

test('a device whose book a later release has opened gets it anew once the server went back, and lists what was never sent', async ({
  shop,
}) => {
  shop.expectError(STALE);
  shop.expectError(/but this build understands|ERR_FAILED|sync failed/i);
  const { sale } = await openShop(shop.owner);
  const page = await shop.open({ width: 360 });
  await opened(page);
  // The lists may have the goods before this book.
  await page.evaluate(() => ZarlenDB?.sync?.triggerManualSync());
  await page.evaluate((pin) => ZarlenBookLock?.setPin(pin), PIN);
  await page.context().setOffline(true);
  const unsent = sale('1', { tax_rate_ppm: 0 }) as Record<string, unknown>;
  const posted = await page.evaluate((body) => globalThis.__ZarlenWriteThrough?.writeThrough('/sales', body), unsent);
  expect(posted).toMatchObject({ ok: true });
  const openByLater = () =>
    page.evaluate(async () => {
      const book = ZarlenDB?.db;
      // Adds a schema version one above the highest: where 7 is the last, a row with 8 is written.
      // Both stores are then saved, so the next load meets a book newer than its own code.
      book?.exec("INSERT INTO local_schema_version SELECT MAX(version) + 1, 'later', '' FROM local_schema_version");
      await Promise.all([book?.rewriteNow(), ZarlenOpeningBooks?.persistNow()]);
    });
  const reload = async () => {
    await page.reload();
    await page.getByRole('dialog', { name: 'Enter your PIN' }).getByLabel('PIN', { exact: true }).fill(PIN);
    await page.keyboard.press('Enter');
  };
  await openByLater();
  // Pushing stays blocked when the line comes back, so the unsent sale cannot reach the server
  // before the rebuild.
  await page.route('**/api/sync/push', (route) => route.abort());
  await page.context().setOffline(false);
  await reload();

  await recovery(page).getByRole('button', { name: 'Rebuild this device from the server' }).click();
  await recovery(page).waitFor({ state: 'hidden' });
  await expect
    .poll(() => page.locator('#keptList li').allTextContents())
    .toEqual([expect.stringContaining('1 × Rice')]);
  // The sale is in neither book now, neither on the device nor on the server. The list of kept
  // records is where it can still be found.
  expect(await page.evaluate(() => ZarlenDB?.db?.get('SELECT COUNT(*) AS sales FROM sales'))).toEqual({ sales: 0 });
  expect(await shop.owner.get('/sales')).toEqual([]);

  // Somebody rebuilt it in a page of the later release: that was decided once.
  await openByLater();
  await reload();
  // The notice must appear and go away without a click this time.
  await recovery(page).waitFor();
  await recovery(page).waitFor({ state: 'hidden' });
  // The second rebuild had nothing new to keep, and the entry from the first must not be listed
  // twice.
  expect(await page.locator('#keptList li').allTextContents()).toHaveLength(1);
});
