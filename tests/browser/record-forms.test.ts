/*
 * Enters records through the forms of a phone-sized page and checks them in three places: the
 * messages on the screen, the data held by the page and the books on the server. A test opens a
 * device with one product and one tax rate, fills in forms by keyboard and then waits until the
 * server agrees. In between, the line is cut, storage is refused or an answer is dropped, to see
 * that nothing is lost or posted twice. Messages are gathered in a list on the page, which a
 * reload wipes out, so the recording has to be started again after one.
 */
import type { Page } from 'playwright-core';
import { expect } from 'vitest';
import type { Answer } from '../server/harness.ts';
import { goOffline, type Shop, test } from './harness.ts';

/**
 * For polls that wait until device and server have exchanged their data, which takes longer than a
 * change on the page.
 */
const UPLOAD = { timeout: 20_000 };
/**
 * Taken from the clock of the server, so that the tax rate and the opening stock are valid on the
 * day the server believes it is.
 */
const today = ({ server }: Shop) => server.now().toISOString().slice(0, 10);

/** A device of a shop that buys rice at 17 percent of tax. */
async function openDevice(shop: Shop): Promise<Page> {
  // What runs in the background says that it can't reach the server.
  shop.expectError(/device is offline|when fetching the script|net::ERR_/);
  const { owner } = shop;
  await owner.post('/tax/rates', { tax_code: 'STD', rate_percent: '17', valid_from: today(shop) });
  const rice = { sku: 'RICE5', name: 'Rice 5 kg', selling_price: '1500', purchase_price: '390' };
  await owner.post('/products', { ...rice, opening_qty: '10', opening_date: today(shop) });
  const page = await shop.open({ width: 360 });
  // Asking too early can throw, because optional chaining doesn't help with a global that was
  // never declared. The poll below takes such an error as not ready yet.
  const isReady = () =>
    page.evaluate(() => {
      const rules = __ZarlenOfflineSales?.readyLocal && __ZarlenOfflineSales.context().rates.length;
      return Boolean(rules && globalThis.D?.items.length);
    });
  // The forms work offline later on, so the tax rates and the product must have reached the device
  // before a test goes on.
  await expect.poll(() => isReady().catch(() => false), { timeout: 30_000 }).toBe(true);
  await noteToasts(page);
  return page;
}

/** What is said stands for a moment only, and the sync has a word to say too. */
const noteToasts = (page: Page) =>
  page.evaluate(() => {
    // Each change of the line is added to a list on the global object, from where the tests read
    // it. Without the element the list stays empty, and a wait for a message runs into its
    // timeout.
    const line = document.querySelector('#toast');
    const said: string[] = [];
    Object.assign(globalThis, { said });
    const note = () => said.push(line?.textContent ?? '');
    if (line) new MutationObserver(note).observe(line, { childList: true, characterData: true, subtree: true });
  });

/**
 * Some kinds are hidden behind a fold in the sheet, which is opened only if the tile can't be
 * seen.
 */
async function open(page: Page, kind: string): Promise<void> {
  await page.click('#zarlenFab');
  const tile = page.locator(`#createSheet [data-sheet="${kind}"]`).first();
  if (!(await tile.isVisible())) await page.click('.more-actions summary');
  await tile.click();
  await page.waitForSelector('#formSheet.on');
}

/** Fills the form and saves it by keyboard. */
async function enter(page: Page, kind: string, fields: Readonly<Record<string, string>>): Promise<void> {
  await open(page, kind);
  for (const [name, value] of Object.entries(fields)) {
    // The keys of the given fields are the ends of the element ids. A select needs a choice by
    // value or label, the others are typed into.
    const field = page.locator(`#form-${name}`);
    if (await field.evaluate((element) => element.tagName === 'SELECT')) await field.selectOption(value);
    else await field.fill(value);
  }
  // Enter leads from field to field, and from the last one to Save.
  await page.locator('#formBody :is(input, select)').first().focus();
  // The loop ends only when the focus has reached Save. A form that holds the focus back, say at a
  // field it refuses, lets the test run into its timeout.
  const isAtSave = () => page.evaluate(() => document.activeElement?.id === 'formSave');
  while (!(await isAtSave())) await page.keyboard.press('Enter');
  await page.keyboard.press('Enter');
}

/**
 * Looks through what was said since the recording began, so a message that has been replaced still
 * counts. An earlier message with the same words would count too.
 */
const toast = (page: Page, text: string) =>
  expect
    .poll(() => page.evaluate(() => (globalThis as { said?: string[] }).said), UPLOAD)
    .toContainEqual(expect.stringContaining(text));
/**
 * Read from the page, not the server, and in hundredths: 7,800.00 comes back as 780000. If the
 * function isn't there, the result is NaN, which equals no expected amount.
 */
const balance = (page: Page, code: string) =>
  page.evaluate((code) => Number(globalThis.__ZarlenCanonicalRead?.accountBalanceByCode?.(code)), code);

/**
 * Debit less credit for each account code, so a credit balance is negative: 4,563.00 owed to
 * suppliers reads -4563.
 */
async function ledger({ owner }: Shop): Promise<Record<string, number>> {
  const { rows } = await owner.get('/ledger/trial-balance');
  return Object.fromEntries(rows.map(({ code, d, c }: Answer) => [code, Number(d) - Number(c)]));
}

test('records are entered offline, and reach the server with what they post', async ({ shop }) => {
  // The line is cut while the device may still be asking for news.
  shop.expectError(/Failed to fetch/);
  const { owner } = shop;
  // Switched on before the device opens, since it is cut off from the server soon after and
  // couldn't learn of it then.
  await owner.post('/modules/enable', { modules: ['advanced-accounting', 'payroll'] });
  const page = await openDevice(shop);
  await goOffline(page);
  await enter(page, 'customer', { name: 'Bilal', opening: '250.50' });
  await toast(page, 'Bilal added — now in Debtors');
  await enter(page, 'supplier', { name: 'Ravi Mills' });
  await enter(page, 'item', { name: 'Salt', price: '50', cost: '20', quantity: '5' });
  await toast(page, 'Salt added with 5 in stock');
  await enter(page, 'asset', { name: 'Van', cost: '900000', life: '5' });
  await toast(page, 'Van added to the register');
  await enter(page, 'employee', { name: 'Sana', basic: '40000' });
  await toast(page, 'Sana added to payroll');
  await enter(page, 'account', { sub: 'Bank & Cash', name: 'Petty Cash' });
  await toast(page, 'Asset account 1020 created');

  await page.context().setOffline(false);
  // The last to go up.
  await expect.poll(() => owner.get('/employees'), UPLOAD).toMatchObject([{ employee_no: 'EMP-001', name: 'Sana' }]);
  expect((await owner.get('/fixed-assets')).rows).toMatchObject([{ asset_code: 'FA-001', cost: '900000.00' }]);
  // Stock is 10 × 390 for the rice and 5 × 20 for the salt, together 4000. With the 250.50 that
  // Bilal owes, the other side is -4250.50. The comparison is exact, so it also says that the van
  // and the new account without an opening balance have posted nothing.
  expect(await ledger(shop)).toEqual({ 1100: 250.5, 1200: 4000, 3900: -4250.5 });
});

/** From now on the device stores nothing, or everything again. */
const fillStorage = (page: Page, isFull: boolean) =>
  page.evaluate((isFull) => {
    // The first call keeps the real functions on the global object, and later calls find them
    // there. Without that, the second call would take the refusing ones for the originals.
    const { storage = [IDBObjectStore.prototype.put, Storage.prototype.setItem] } = globalThis as {
      storage?: unknown[];
    };
    const refuse = () => {
      throw new DOMException('The quota has been exceeded.', 'QuotaExceededError');
    };
    // Replacing the functions on the prototypes reaches stores that are already open as well.
    const [put, setItem] = isFull ? [refuse, refuse] : storage;
    Object.assign(globalThis, { storage });
    Object.assign(IDBObjectStore.prototype, { put });
    Object.assign(Storage.prototype, { setItem });
  }, isFull);

test('a record is called added only once the device has stored it', async ({ shop }) => {
  shop.expectError(/durable persistence failed/);
  const page = await openDevice(shop);
  // The PIN is set while storage still works. It is asked for after the reload below.
  await page.evaluate(() => ZarlenBookLock?.setPin('482916'));
  await goOffline(page);
  await fillStorage(page, true);
  await enter(page, 'customer', { name: 'Bilal' });
  await toast(page, 'Could not save — device storage is full · waiting to upload: keep this page open');
  expect(await page.evaluate(() => (globalThis as { said?: string[] }).said?.join())).not.toContain('Bilal added');
  // The event is cancelable, and dispatchEvent returns false when a listener has prevented it. The
  // result is therefore true if the page would ask before it closes.
  const asksBeforeClosing = () => !dispatchEvent(new Event('beforeunload', { cancelable: true }));
  expect(await page.evaluate(asksBeforeClosing)).toBe(true);

  await fillStorage(page, false);
  // Nothing that is stored later than these words counts.
  await page.evaluate(() => {
    const line = document.querySelector('#toast');
    // From the moment the message appears, every further put or setItem throws. If the words came
    // before the record was stored, the record would be missing after the reload.
    const end = () => {
      if (!line?.textContent?.startsWith('Ravi Mills added')) return;
      IDBObjectStore.prototype.put = Storage.prototype.setItem = () => {
        throw new Error('The page is closed');
      };
    };
    if (line) new MutationObserver(end).observe(line, { childList: true, characterData: true, subtree: true });
  });
  await enter(page, 'supplier', { name: 'Ravi Mills' });
  await toast(page, 'Ravi Mills added — now in Creditors');
  // The sync is cut before the line comes back, so the names found after the reload can't have
  // been fetched from the server through it.
  await page.route('**/api/sync/**', (route) => route.abort());
  await page.context().setOffline(false);
  // Records still wait for upload, so the page may ask whether to leave. The answer is yes, and
  // the reload goes on.
  page.on('dialog', (question) => question.accept());
  await page.reload();
  await page.getByLabel('PIN', { exact: true }).fill('482916');
  await page.keyboard.press('Enter');
  await page.waitForFunction(() => D?.items.length === 1);
  const names = () => [D?.customers, D?.suppliers].map((list) => list?.map(({ n }) => n));
  // Bilal, refused at first, has to be there too: he was stored once there was room again.
  expect(await page.evaluate(names)).toEqual([['Bilal'], ['Ravi Mills']]);
});

test('goods come in and go out, once, and the books follow at once', async ({ shop }) => {
  await shop.owner.post('/suppliers', { name: 'Ravi Mills' });
  const page = await openDevice(shop);
  // Goods come first on a new device.
  await page.waitForFunction(() => D?.suppliers.length === 1);
  const supplier = await page.evaluate(() => globalThis.D?.suppliers[0]?.c ?? '');
  await enter(page, 'grn', { supplier, item: 'RICE5', quantity: '10', price: '390' });
  await toast(page, 'GRN-43 · 10 × Rice 5 kg at 390.00 = 3,900.00 · owed 4,563.00 with tax');
  // Checked without waiting, since the device has to do the posting itself. Stock is 3,900.00 from
  // the opening and 3,900.00 from the receipt. The debt is 3,900.00 and 17 percent of it, 663.00,
  // which makes 4,563.00.
  expect([await balance(page, '1200'), await balance(page, '2000')]).toEqual([780_000, -456_300]);
  await expect.poll(() => ledger(shop), UPLOAD).toMatchObject({ 1200: 7800, 1300: 663, 2000: -4563 });

  // The server posts the dispatch, and its answer gets lost.
  await page.evaluate(() => {
    // The real request is awaited first, so the server has done its work before the error is
    // thrown. The original function is put back at the same time, and the retry gets through.
    const { fetch } = globalThis;
    globalThis.fetch = async (...request) => {
      const answer = await fetch(...request);
      if (!answer.url.endsWith('/delivery-challans')) return answer;
      globalThis.fetch = fetch;
      throw new TypeError('Failed to fetch');
    };
  });
  await enter(page, 'gdn', { item: 'RICE5', quantity: '2', reason: 'Samples' });
  await toast(page, 'Dispatch confirmation unavailable');
  const save = page.locator('#formSave');
  // The quantity is locked, because a retry must repeat the same dispatch and not become a new
  // one.
  expect([await save.textContent(), await page.locator('#form-quantity').isDisabled()]).toEqual([
    ...['Retry same dispatch', true],
  ]);
  // This browser keeps no book, and must know all the same what it sent.
  await page.reload();
  await page.waitForFunction(() => globalThis.D?.items.length && globalThis.D.unsettled?.length);
  // The reload has removed both the observer and the list it filled.
  await noteToasts(page);
  await open(page, 'gdn');
  expect(await save.textContent()).toBe('Retry same dispatch');
  await save.click();
  await toast(page, 'DC-000001 · 2 × Rice 5 kg dispatched at cost 780.00');
  // Two attempts, one dispatch: 2 × 390 = 780 leaves the stock once, from 7800 to 7020.
  expect((await shop.owner.get('/delivery-challans')).length).toBe(1);
  expect(await ledger(shop)).toMatchObject({ 1200: 7020, 5000: 780 });
  // 10 from the opening and 10 received, less 2, make 18. The device has to take the dispatch off
  // its own stock as well.
  await expect.poll(() => page.evaluate(() => globalThis.D?.items[0]?.s), UPLOAD).toBe('18');
});

test('two people enter goods and accounts at once, and each keeps what he entered', async ({ shop }) => {
  const phone = await openDevice(shop);
  const office = await shop.open({ width: 360 });
  await expect.poll(() => office.evaluate(() => globalThis.D?.items.length), UPLOAD).toBe(1);
  const people = [
    { page: phone, item: { name: 'Salt', price: '50', cost: '20', quantity: '5' }, account: 'Safe at home' },
    { page: office, item: { name: 'Oil', price: '500', cost: '400', quantity: '7' }, account: 'Loan to driver' },
  ];
  // Both stay offline until the two have finished, so neither can know which codes the other one
  // uses. A first new account under Bank & Cash gets 1020, as seen above, so the two can collide.
  for (const { page, item, account } of people) {
    await goOffline(page);
    await enter(page, 'item', item);
    // The rice and the person's own item. The other person's item must not be there yet.
    await expect.poll(() => page.evaluate(() => globalThis.D?.items.length)).toBe(2);
    await enter(page, 'account', { sub: 'Bank & Cash', name: account, opening: '1000' });
    await page.waitForSelector('#formSheet:not(.on)', { state: 'attached' });
  }
  for (const { page } of people) await page.context().setOffline(false);

  const told = (page: Page) =>
    page.evaluate(() => {
      // 1040 is asked for here but not on the server's side below, so a stray third account on a
      // device makes the two lists differ.
      const heads = globalThis.D?.accounts.filter(({ c }) => ['1020', '1030', '1040'].includes(c)) ?? [];
      const goods = globalThis.D?.items.map(({ c, n, s }) => `${c} ${n} ${s}`) ?? [];
      return [...goods, ...heads.map(({ c, n }) => `${c} ${n}`)].sort();
    });
  // Written in the same form as the lines from the device and sorted alike, so the two lists can
  // be compared as they are.
  const all = async () => {
    const goods = await shop.owner.get('/products');
    const heads = (await shop.owner.get('/accounts')).filter(({ code }: Answer) => ['1020', '1030'].includes(code));
    return [
      ...goods.map(({ sku, name, stock_qty }: Answer) => `${sku} ${name} ${stock_qty}`),
      ...heads.map(({ code, name }: Answer) => `${code} ${name}`),
    ].sort();
  };
  // Looks at the ends of the lines only, since it isn't settled who gets which code.
  const isWhole = (list: readonly string[]) =>
    ['Salt 5', 'Oil 7', 'Safe at home', 'Loan to driver'].every((end) => list.some((line) => line.endsWith(end)));
  await expect.poll(async () => isWhole(await all()), UPLOAD).toBe(true);
  // The server is complete by now, so its list is read once per device and the device is polled
  // until it shows the same.
  for (const { page } of people) await expect.poll(() => told(page), UPLOAD).toEqual(await all());
  // Both openings are 1000, so the check holds whichever account ended up with which code.
  expect(await ledger(shop)).toMatchObject({ 1020: 1000, 1030: 1000 });
});
