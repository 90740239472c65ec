/*
 * Checks the server's screens on a device that loses its connection: what they show from kept
 * copies, and how changes made meanwhile reach the server later. The modules under test are
 * bundled once and put into the returns page, where their panel lists the waiting changes. A test
 * then keeps changes offline, reconnects, and compares the panel with what the owner reads from
 * the server. The PIN is set before the panel is mounted, and a reload needs the PIN again, and
 * the panel too where a test uses it.
 */
import { build } from 'esbuild';
import type { Page } from 'playwright-core';
import { expect } from 'vitest';
import { businessDay, type Shop, test, type View } from './harness.ts';
import { cutFirstAnswer } from './lost-answers.ts';

declare global {
  /** What the page modules of the server's screens import. */
  var screens: typeof import('../../public/services/offline-commands.ts') &
    typeof import('../../public/services/offline-commands-panel.ts');
}

const PIN = '482913';

let script: Promise<string> | undefined;

function bundled(): Promise<string> {
  const files = ['offline-commands', 'offline-commands-panel'];
  const contents = files.map((file) => `export * from './public/services/${file}.ts';`).join('\n');
  const stdin = { contents, resolveDir: '.', loader: 'ts' } as const;
  // The promise is stored, not its text, so callers that come while the build is running share it.
  // Nothing is written to disk, and the exports end up on globalThis.screens in the page.
  script ??= build({ stdin, bundle: true, write: false, format: 'iife', globalName: 'globalThis.screens' }).then(
    ({ outputFiles }) => outputFiles[0]?.text ?? '',
  );
  return script;
}

/** The returns in the shell, with the book behind a PIN and the panel of changes on the page. */
async function openReturns(shop: Shop, view?: View): Promise<Page> {
  shop.expectError(/fetching the script|net::ERR_|sync failed|status of 503 /i);
  const page = await shop.open(view);
  await page.locator('#dodevaVhell:not(.locked)').waitFor();
  await page.evaluate((pin) => ZarlenBookLock?.setPin(pin), PIN);
  await mountPanel(page);
  return page;
}

/**
 * What was put into the page is gone after a reload, so a test that goes on using the panel has to
 * call this again.
 */
async function mountPanel(page: Page) {
  await page.evaluate(await bundled());
  await page.evaluate(() => {
    ZarlenOpeningBooks?.go?.('returns');
    const host = document.querySelector('#p-returns');
    // Nothing aborts this signal, so the panel stays for as long as the page does.
    if (host) globalThis.screens.mountOfflineCommands(host, { signal: new AbortController().signal });
  });
}

/** What the screen is told when it asks for this path. */
const read = (page: Page, path: string) =>
  page.evaluate((asked) => {
    // The shell goes to its dashboard a moment after it has opened.
    if (!document.querySelector('#p-returns.on')) ZarlenOpeningBooks?.go?.('returns');
    // A failed request gives its code in place of the data, so a test can compare either one
    // directly.
    return ZarlenHttpClient?.getFromServer(asked).catch(({ code }: { code: string }) => code);
  }, path);

async function unlock(page: Page) {
  const gate = page.getByRole('dialog', { name: 'Enter your PIN' });
  await gate.getByLabel('PIN', { exact: true }).fill(PIN);
  await page.keyboard.press('Enter');
  await gate.waitFor({ state: 'hidden' });
}

const panelOf = (page: Page) => page.locator('[data-offline-commands]');

async function buy({ owner, server }: Shop) {
  const day = server.now().toISOString().slice(0, 10);
  const { id: product_id } = await owner.post('/products', { name: 'Rice 5 kg', selling_price: '1500' });
  const { id: supplier_id } = await owner.post('/suppliers', { name: 'Ravi Mills' });
  // The number becomes the last digit of the id, the quantity and part of the label. It has to be
  // a single digit, or the id would grow too long for a UUID.
  return (n: number) => ({
    path: '/purchases',
    label: `purchase · Ravi Mills · ${n} bags`,
    body: {
      id: `0190c000-0000-7000-8000-00000000000${n}`,
      supplier_id,
      purchase_date: day,
      tax_rate_ppm: 0,
      items: [{ product_id, qty: String(n), unit_cost: '1200' }],
    },
  });
}

const keep = (page: Page, change: object) =>
  page.evaluate((made) => globalThis.screens.keepOfflineCommand(made as never).then(({ state }) => state), change);

test('a screen opens offline as a dated copy, also after the application was closed', async ({ shop }) => {
  await shop.owner.post('/suppliers', { name: 'Ravi Mills' });
  const page = await openReturns(shop, { keepsApplication: true });
  const online = await read(page, '/suppliers');
  expect(online).toMatchObject([{ name: 'Ravi Mills' }]);

  // The worker has the application itself.
  await page.evaluate(() => navigator.serviceWorker.ready);
  const label = page.locator('#p-returns > [data-offline-copy]');
  await page.context().setOffline(true);
  expect(await read(page, '/suppliers')).toEqual(online);
  await label.getByText('Offline copy · read only').waitFor();
  // A copy belongs to the exact path with its query. The plain list was read online, but this
  // search wasn't, so it has no copy even though the list would hold the answer.
  expect(await read(page, '/suppliers?q=ravi')).toBe('OFFLINE_COPY_MISSING');

  await page.context().setOffline(false);
  // A fresh answer from the server replaces the copy on the screen, and the label has to go with
  // it.
  await read(page, '/suppliers');
  await label.waitFor({ state: 'detached' });

  await page.context().setOffline(true);
  // The page is loaded without a connection, so the worker must supply the application, and the
  // copy can be read only after the PIN.
  await page.reload();
  await unlock(page);
  expect(await read(page, '/suppliers')).toEqual(online);
  await label.waitFor();
});

test('changes made offline are posted once, in order, though the first answer is lost', async ({ shop }) => {
  const purchase = await buy(shop);
  const page = await openReturns(shop);
  await page.context().setOffline(true);
  for (const n of [1, 2]) expect(await keep(page, purchase(n))).toBe('queued');
  const panel = panelOf(page);
  await panel.getByText('2 waiting to upload.').waitFor();
  expect(await panel.getByRole('button', { name: 'Upload now' }).isDisabled()).toBe(true);

  const sent: string[] = [];
  await page.route('**/api/purchases', async (route) => {
    const { id } = route.request().postDataJSON();
    sent.push(id);
    if (sent.length > 1) return route.continue();
    // The server carries out the first request, but the page sees a broken connection. It can't
    // know that the purchase was posted and has to send it again.
    await route.fetch();
    await route.abort();
  });
  await page.context().setOffline(false);
  // The first attempt starts by itself when the connection is back. Waiting for it makes sure that
  // the lost answer comes before the click.
  await expect.poll(() => sent.length, { timeout: 10_000 }).toBe(1);
  await panel.getByRole('button', { name: 'Upload now' }).click();
  await panel.getByText('Uploaded').nth(1).waitFor();
  const [one, two] = [purchase(1), purchase(2)].map(({ body }) => body.id);
  // The first purchase goes out twice under the same id and the second one waits for it. The
  // server still ends up with one of each.
  expect(sent).toEqual([one, one, two]);
  const held = await shop.owner.get('/purchases');
  expect(held.map(({ id }: { id: string }) => id).sort()).toEqual([one, two]);

  // Only what was never sent is said to be unposted.
  await page.context().setOffline(true);
  await keep(page, purchase(3));
  await panel.getByRole('button', { name: 'Discard' }).click();
  const question = page.getByRole('dialog', { name: 'Discard this change?' });
  await question.getByText('It was never posted, and it will not be sent.').waitFor();
  await question.getByRole('button', { name: 'Discard' }).click();
  // The discarded change leaves the list, and the two uploaded ones remain until they are cleared
  // one by one.
  await expect.poll(() => panel.getByRole('listitem').count()).toBe(2);
  for (const left of [1, 0]) {
    await panel.getByRole('button', { name: 'Clear' }).first().click();
    await expect.poll(() => panel.getByRole('listitem').count()).toBe(left);
  }
  expect(await panel.isVisible()).toBe(false);
});

test('a purchase that waited is in the stock once, though somebody counted: who entered it is asked only where nobody can know', async ({
  shop,
}) => {
  const { owner } = shop;
  shop.expectError(/status of 409/);
  const { id: supplier_id } = await owner.post('/suppliers', { name: 'Ravi Mills' });
  const rice = { name: 'Rice', purchase_price: '10', selling_price: '15', opening_qty: '20' };
  const goods: string[] = [];
  for (const sku of ['before', 'after']) goods.push((await owner.post('/products', { ...rice, name: sku, sku })).id);
  // Each product opens with 20 and each purchase brings 8, so a count of 28 is one that already
  // includes the delivery.
  const count = (product_id?: string) =>
    owner.post('/stock-adjustments', { reason: 'Counted', items: [{ product_id, counted_qty: '28' }] });
  const shelves = async () => (await owner.get('/stock/by-location')).map(({ qty }: { qty: string }) => qty);
  const page = await openReturns(shop, { width: 360 });
  // The second product is counted before its purchase is entered, the first one only afterwards.
  // That order decides which of the two purchases needs a question.
  await count(goods[1]);
  await page.context().setOffline(true);
  for (const [at, product_id] of goods.entries()) {
    const id = `0190c000-0000-7000-8000-00000000000${at}`;
    const items = [{ product_id, qty: '8', unit_cost: '10' }];
    const body = { id, supplier_id, purchase_date: businessDay(), tax_rate_ppm: 0, items, keeps_count: null };
    await keep(page, { path: '/purchases', label: 'purchase', body });
  }
  await count(goods[0]);
  await page.context().setOffline(false);
  const panel = panelOf(page);
  await panel.getByText('Say when they came.').waitFor({ timeout: 20_000 });
  // The first purchase was entered before its count, so it is posted and the stock stays at 28.
  // The second was entered after its count, and its goods may have come earlier or later, so it
  // waits for an answer.
  expect([await shelves(), (await owner.get('/purchases')).length]).toEqual([['28', '28'], 1]);

  await page.reload();
  await unlock(page);
  await mountPanel(page);
  await cutFirstAnswer(page, '**/api/purchases');
  // Saying that the goods came before the count means that the 28 already holds them. The purchase
  // is then posted without raising the stock to 36.
  await panel.getByRole('button', { name: 'Before the stock was counted Stock afterwards: after: 28' }).click();
  await panel.getByRole('button', { name: 'Upload now' }).click();
  await panel.getByText('Uploaded').nth(1).waitFor();
  expect([await shelves(), (await owner.get('/purchases')).length]).toEqual([['28', '28'], 2]);
});

test('another business on the same device sees and sends nothing of the first', async ({ shop }) => {
  // What the page still asks and opens for the first business.
  shop.expectError(/status of (401|409) |Session changed while opening the book/);
  const purchase = await buy(shop);
  const page = await openReturns(shop);
  // This leaves a copy of the suppliers on the device, so there is something that the other
  // business could wrongly be shown.
  await read(page, '/suppliers');
  await page.context().setOffline(true);
  await keep(page, purchase(1));
  await page.context().setOffline(false);
  const other = await shop.server.signUp({ shop_name: 'Other shop' });
  const signIn = ({ email, password }: typeof other) =>
    page.evaluate(([mail, secret]) => ZarlenUploader?.signIn(mail ?? '', secret ?? ''), [email, password]);
  await signIn(other);
  // The other business signs in on the same page, without a reload, so nothing of the first may
  // linger in memory either. The zeros show that its replay finds no change to send.
  expect(await page.evaluate(() => ZarlenOfflineCommands?.replay())).toEqual({ done: 0, review: 0, waiting: 0 });
  expect(await page.evaluate(() => ZarlenOfflineCommands?.list())).toEqual([]);
  expect(await page.evaluate(() => ZarlenOfflineCopies?.recallCopy('/suppliers'))).toBeNull();
  expect(await other.get('/purchases')).toEqual([]);
});
