/*
 * Plays a working day on several devices and one server, and compares their books again and again
 * with books kept from a plain list. Whatever has been done on a device is added to `day`, from
 * which `agree` works out what the server, the counter and the phone must say. The order matters:
 * the server's folder as copied at noon is what both the laptop's server and the loss at night
 * start from. One clock drives the server and the devices, so that the day can pass in minutes.
 */
import { cp, rm } from 'node:fs/promises';
import type { Page } from 'playwright-core';
import { expect, inject, onTestFinished } from 'vitest';
import { startTestServer } from '../server/harness.ts';
import { startClock } from './day/clock.ts';
import { deviceFigures, serverFigures } from './day/figures.ts';
import {
  AFTERNOON,
  AT_MIDNIGHT,
  BY_THE_CASHIER,
  CASHIER,
  COUNTED_CASH,
  FORENOON,
  type Happening,
  MORNING,
  OWNER,
  POWER_CUT,
  UNANSWERED,
  WITHOUT_CONNECTION,
} from './day/list-of-the-day.ts';
import { CASH, keepBooks, paisa } from './day/own-books.ts';
import {
  allSent,
  completeSale,
  fill,
  goTo,
  hire,
  importLists,
  live,
  openDevice,
  press,
  readKept,
  rebuild,
  receiptOf,
  restoreBackup,
  ringUp,
  saveBackup,
  sellOnline,
  setPin,
  signIn,
  signUp,
  speakUrdu,
  unlock,
} from './day/shopkeeper.ts';
import { kill, stallSaves } from './dead-page.ts';
import { test } from './harness.ts';

const TODAY = '2026-03-10';
const TOMORROW = '2026-03-11';

/** What pages report when the line, the server or its books go. */
const TROUBLE = [
  /net::ERR_|fetching the script|status of (401|403|409)/,
  /device is offline|sync failed|background sync/i,
  /DATA_EPOCH_CHANGED|restored? or reset|server were restored|previous session/,
  /The book did not open|open in another tab/,
  // A download was still storing when the idle lock took the key.
  /writes frozen: .*The books are locked on this device/,
];

/** Reading every balance of a large book takes its page from the work that is waited for. */
const SELDOM = { interval: 1_000, timeout: 60_000 };

// Four minutes on a busy machine.
test('a day at the shop', { timeout: 600_000 }, async ({ shop }) => {
  for (const trouble of TROUBLE) shop.expectError(trouble);
  const { server } = shop;
  const clock = startClock(`${TODAY}T09:00+05:00`);
  // Holds what the books must contain at this moment. A happening that is added too early or left
  // out makes the next `agree` fail.
  const day: Happening[] = [];

  async function happen(device: Page, happenings: readonly Happening[]) {
    for (const happening of happenings) await live(device, happening);
    day.push(...happenings);
  }

  // Morning

  let counter = await openDevice(shop, clock);
  await signUp(counter);
  await setPin(counter);
  await importLists(counter);
  await happen(counter, MORNING);

  const phone = await openDevice(shop, clock, { width: 360 });
  await signIn(phone);
  await setPin(phone);
  await phone.evaluate(() => ZarlenInterfaceMode?.set('professional'));
  await speakUrdu(phone);

  const owner = server.visitor();
  await owner.post('/auth/login', OWNER);

  /** All books say what the list of the day does. */
  async function agree(upTo = TODAY) {
    // Worked out once for each call, so all three are held against the same figures, even while
    // they are still catching up.
    const figures = keepBooks(day);
    await expect.poll(() => serverFigures(owner, upTo), SELDOM).toEqual(figures);
    // `counter` is read at each call, because the power cut puts a new page in its place.
    for (const device of [counter, phone])
      await expect.poll(() => deviceFigures(device, upTo), SELDOM).toEqual(figures);
  }
  await agree();

  const secondTab = await counter.context().newPage();
  await secondTab.goto('/app.html');
  await unlock(secondTab);
  await secondTab.getByRole('dialog').getByText('open in another tab or window').waitFor();
  await secondTab.close();

  // Day

  await phone.route('**/api/sync/push', (route) => route.fetch().then(() => route.abort()), { times: 1 });
  await happen(phone, [UNANSWERED]);
  await allSent(phone);

  await phone.context().setOffline(true);
  await happen(counter, FORENOON);
  // The copy below can only hold what the server has received, and it has to match the list in
  // `noon`.
  await allSent(counter);
  // A copy, as `day` goes on growing. It holds five happenings, and its length later tells where
  // the loss begins.
  const noon = [...day];
  const noonFolder = `${server.dataDir}-noon`;
  onTestFinished(() => rm(noonFolder, { recursive: true, force: true }));
  await server.restart(() => cp(server.dataDir, noonFolder, { recursive: true }));
  await happen(phone, WITHOUT_CONNECTION);
  await happen(counter, AFTERNOON);
  await phone.context().setOffline(false);
  await allSent(phone);

  // The power fails before the till has called the sale complete: there is none, and the customer waits.
  await ringUp(counter, POWER_CUT);
  // Saving has to be held up before the button is pressed; otherwise the sale might be stored
  // before the page is killed.
  await stallSaves(counter);
  await press(counter, 'Complete Sale', { exact: false });
  await counter.waitForFunction(() => document.body.dataset.saving !== undefined);
  // The context outlives the page, so the new page finds what the device had stored.
  const till = counter.context();
  await kill(counter);
  counter = await till.newPage();
  await counter.goto('/app.html');
  await unlock(counter);
  // `POWER_CUT` isn't in `day` yet, so a sale that had been half recorded would show here.
  await agree();
  await counter.getByText('nothing was sold').first().waitFor();
  await goTo(counter, 'Point of Sale');
  await fill(counter, { 'Cash tendered': '50000' });
  await completeSale(counter, POWER_CUT);
  day.push(POWER_CUT);

  await hire(counter, CASHIER);
  const cashier = await openDevice(shop, clock);
  await signIn(cashier, CASHIER);
  await sellOnline(cashier, BY_THE_CASHIER);
  day.push(BY_THE_CASHIER);
  expect(await cashier.getByRole('link', { name: 'Settings' }).count()).toBe(0);
  // The missing link isn't enough: the address itself has to be refused as well.
  await cashier.goto('/app.html#/settings');
  await cashier.getByRole('heading', { name: 'Not for your role' }).waitFor();

  // Evening

  await clock.moveTo(`${TODAY}T23:58+05:00`, [counter, phone]);
  // The hours that were skipped count as idle time, and the books have locked.
  for (const device of [counter, phone]) await unlock(device);
  await agree();
  const evening = keepBooks(day);
  // From 20000 - 6000 + 1850 + 7764.50 + 5251.50 + 5000.50 - 305 + 680 + 722.50 comes 34964.00.
  // The oil was sold on credit and brings no cash.
  expect(evening.accounts[CASH]).toBe(paisa(COUNTED_CASH));
  const backup = await saveBackup(counter);

  // Midnight passes while the customer looks for his money.
  await ringUp(counter, AT_MIDNIGHT);
  // Moved between ringing up and completing. In UTC it is still 19:01 on the tenth, so a day taken
  // from there would be wrong.
  await clock.moveTo(`${TOMORROW}T00:01+05:00`, [counter, phone]);
  await completeSale(counter, AT_MIDNIGHT);
  await allSent(counter);
  day.push(AT_MIDNIGHT);
  await agree(TOMORROW);
  // Only accounts and profit are compared, since `deviceFigures` gives stock as it is now, with
  // the flour already gone.
  expect(await deviceFigures(phone, TODAY)).toMatchObject({ accounts: evening.accounts, profit: evening.profit });

  // The backup of the evening, in another folder that has the books of noon.
  const spareFolder = `${noonFolder}-spare`;
  onTestFinished(() => rm(spareFolder, { recursive: true, force: true }));
  await cp(noonFolder, spareFolder, { recursive: true });
  // `Date` is the shop's clock here, so this server keeps the same hour as the devices.
  const spare = await startTestServer({ dataDir: spareFolder, webRoot: inject('webRoot'), now: () => Date.now() });
  onTestFinished(() => spare.close());
  const laptop = await openDevice(shop, clock, { path: `${spare.url}/app.html` });
  await signIn(laptop);
  await restoreBackup(laptop, backup);
  await rebuild(laptop);
  // The server had only the books of noon, so the afternoon can have come from nowhere but the
  // backup.
  await expect.poll(() => deviceFigures(laptop, TODAY), SELDOM).toEqual(evening);
  await laptop.context().close();

  // Night

  await server.restart(async () => {
    await rm(server.dataDir, { recursive: true });
    await cp(noonFolder, server.dataDir, { recursive: true });
  });
  // Takes the seven later happenings out of `day` as well, so `agree` now expects the books of
  // noon.
  const lost = day.splice(noon.length);
  await Promise.all([counter, phone].map(rebuild));
  await agree(TOMORROW);
  for (const device of [counter, phone]) {
    const kept = await readKept(device);
    // The books have gone back, yet the receipts of all five lost sales must still be found on
    // both devices, whichever one sold them.
    for (const happening of lost) if (happening.what === 'sale') expect(kept).toContain(receiptOf(happening));
  }
});
