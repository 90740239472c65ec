/*
 * Drives the pages for the stock, from counts, corrections and transfers to reordering and late
 * bills, and compares the screen with what the server holds afterwards. Most of it turns on two
 * dangers: a write whose answer is lost must count once, and stock that moves during a count must
 * not distort it. openPage signs in a hired manager, go switches pages by the hash, and
 * cutFirstAnswer loses an answer and records what was sent. Entries by the owner go straight to
 * the server, past the routes of the page, and so play the part of another device.
 */
import type { Page, Route } from 'playwright-core';
import { expect } from 'vitest';
import { calendarShift } from '../../packages/shared/calendar-day.ts';
import type { Answer } from '../server/harness.ts';
import { businessDay, goOffline, type Shop, test, type View } from './harness.ts';

/** A manager at one of the pages for the stock. */
async function openPage(shop: Shop, path: string, view: View = {}): Promise<Page> {
  // The manager is new in each shop and signs in through the form. The chip is awaited before the
  // hash is set, so the move happens in a page that is already signed in.
  const manager = await shop.server.hire(shop.owner, 'manager');
  const page = await shop.open({ ...view, signedIn: false });
  await page.fill('#inEmail', manager.email);
  await page.fill('#inPass', manager.password);
  await page.press('#inPass', 'Enter');
  await page.locator('#meChip').waitFor();
  await go(page, path);
  return page;
}

const go = (page: Page, path: string) =>
  page.evaluate((hash) => {
    location.hash = hash;
  }, `#${path}`);

/** The server takes the first such write, and its answer never comes. */
async function cutFirstAnswer(page: Page, path: string) {
  // The array is returned at once and fills as the page writes, so callers read it after the
  // retry. A set of size 1 then means that the retry carried the very same body as the first
  // attempt.
  const sent: (string | null)[] = [];
  await page.route(path, async (route) => {
    // Other methods are handed on to any route registered earlier, so that reading the same
    // address goes on working.
    if (route.request().method() !== 'POST') return route.fallback();
    sent.push(route.request().postData());
    if (sent.length > 1) return route.continue();
    // The request is really made here, which puts the entry into the books before the page is told
    // that the connection failed.
    await route.fetch();
    return route.abort();
  });
  return sent;
}

const ITEMS = 12;

test('a count by scanning goes on after a break and a reload, and every difference is posted once', {
  timeout: 280_000,
}, async ({ shop }) => {
  shop.expectError(/net::ERR_FAILED|status of 409/);
  const { owner } = shop;
  for (let at = 0; at < ITEMS; at += 1) {
    // Each item starts with 3 pieces at a cost of 10. An item scanned once is counted as 1 and
    // thus shows a difference of −2.
    const terms = { name: `Item ${at}`, sku: `S-${at}`, purchase_price: '10', selling_price: '15', opening_qty: '3' };
    await owner.post('/products', terms);
  }
  const page = await openPage(shop, '/stock-adjustments', { width: 360 });
  const dialog = page.getByRole('dialog', { name: 'Count stock' });
  const lines = dialog.locator('[data-lines] [role="group"]');
  /** Begins a sitting, or goes on with it. */
  const count = async (from: number, to: number) => {
    await page.getByRole('button', { name: 'Count stock' }).click();
    await expect.poll(() => lines.count()).toBe(from);
    await dialog.getByRole('button', { name: 'Scan' }).click();
    // A reader that is plugged in types as well.
    const scanner = page.getByRole('dialog', { name: 'Scan what you count' });
    await page.getByRole('button', { name: 'Not now' }).click();
    for (let at = from; at < to; at += 1) {
      await scanner.getByPlaceholder('Type or scan with USB scanner...').fill(`S-${at}`);
      await page.keyboard.press('Enter');
    }
    await expect.poll(() => lines.count()).toBe(to);
    await page.keyboard.press('Escape');
    await scanner.waitFor({ state: 'detached' });
  };
  // Reads the stored draft as text. The test waits on it before it closes or reloads, since a
  // change still on its way to the store would be lost.
  const kept = () =>
    page.evaluate(async () => JSON.stringify(await globalThis.ZarlenCommandDrafts?.loadCommandState('stock-count')));
  // With 12 items this gives 4 and 8, so the sittings cover the items 0 to 3, 4 to 7 and 8 to 11.
  const [first, second] = [Math.floor(ITEMS / 3), Math.floor((ITEMS * 2) / 3)];
  await count(0, first);
  // The first item is raised from the 1 that was scanned to 4, one more than the 3 in the books.
  // It is the one item with a surplus.
  await lines.first().getByLabel('Counted quantity').fill('4');
  await expect.poll(kept).toContain('"counted":"4"');
  await page.keyboard.press('Escape');
  await dialog.waitFor({ state: 'detached' });
  await count(first, second);
  await expect.poll(kept).toContain(`Item ${second - 1} `);
  await page.reload();
  await page.locator('#meChip').waitFor();
  await count(second, ITEMS);

  const breakOne = async (sku: string) => {
    const { id: product_id } = (await owner.get(`/products?q=${sku}&pageSize=1`))[0];
    await owner.post('/stock-adjustments', { reason: 'Broken', items: [{ product_id, qty_delta: '-1' }] });
  };
  // One piece of Item 1 breaks before the count is saved, one of Item 2 while the confirmation is
  // already open. Either way the count must be held back and name the item, and the user has to
  // save again.
  await breakOne('S-1');
  await dialog.getByLabel('Reason *').fill('Annual stock take');
  const post = dialog.getByRole('button', { name: 'Save count' });
  await post.click();
  await dialog.getByText('Something was sold or bought since you began to count: Item 1 (S-1).').waitFor();
  await post.click();
  const confirm = page.getByRole('button', { name: 'Yes, change the stock' });
  await confirm.waitFor();
  await breakOne('S-2');
  await confirm.click();
  await dialog.getByText('Something was sold or bought since you began to count: Item 2.').waitFor();
  // Item 2 had been counted as 1, and the piece that broke since is taken off that figure. With 2
  // left in the books and 0 counted, its difference is still −2.
  expect(await lines.nth(2).getByLabel('Counted quantity').inputValue()).toBe('0');

  // The route is added after the refusals, so the first write it sees is the one that the server
  // accepts.
  const sent = await cutFirstAnswer(page, '**/api/stock-adjustments');
  await post.click();
  await confirm.click();
  await dialog.getByRole('button', { name: 'Retry same stock change' }).click();
  await dialog.waitFor({ state: 'detached' });
  expect(new Set(sent).size).toBe(1);
  // The newest entry comes first. One count followed by two breakages shows that the retry did not
  // post a second count.
  const [counted, ...others]: Answer[] = await owner.get('/stock-adjustments');
  expect(others).toMatchObject([{ reason: 'Broken' }, { reason: 'Broken' }]);
  // One item turned up, and of all others two are gone: those that broke had been counted.
  const net = 1 - 2 * (ITEMS - 1);
  // Traced for 12 items: 1 − 2 × 11 = −21 pieces, and at a cost of 10 each that is −210.00.
  expect(counted).toMatchObject({ net_qty: String(net), value: `${net * 10}.00`, line_count: ITEMS });
  await page.getByText('Annual stock take').waitFor();
  // The posted count must leave no draft behind, so the next one begins without lines.
  await page.getByRole('button', { name: 'Count stock' }).click();
  await dialog.getByText('No lines yet').waitFor();
});

test('a count of an earlier day is compared with the stock of that day', async ({ shop }) => {
  const { owner } = shop;
  const yesterday = calendarShift(businessDay(), -1);
  // The goods come in a day before the day of the count, so that yesterday already has a stock of
  // 10. The sale of 4 is made today and leaves 6.
  const opened = { opening_qty: '10', opening_date: calendarShift(yesterday, -1), purchase_price: '10' };
  const { id: product_id } = await owner.post('/products', { name: 'Tea', selling_price: '15', ...opened });
  await owner.post('/sales', { items: [{ product_id, qty: '4', unit_price: '15' }] });
  const page = await openPage(shop, '/stock-adjustments', { width: 360 });
  await page.getByRole('button', { name: 'Count stock' }).click();
  const dialog = page.getByRole('dialog', { name: 'Count stock' });
  await dialog.getByLabel('Reason *').fill('Counted last night');
  await dialog.getByLabel('Add product').selectOption({ index: 1 });
  await dialog.getByLabel('Counted quantity').fill('9');
  const onHand = dialog.locator('[data-lines] [role="group"]');
  await onHand.getByText('6', { exact: true }).waitFor();
  // Changing the date has to replace the 6 of today by the 10 of yesterday; otherwise the counted
  // 9 would be taken as a surplus of 3.
  await dialog.locator('[name="date"]').fill(yesterday);
  await onHand.getByText('10', { exact: true }).waitFor();
  await dialog.getByRole('button', { name: 'Save count' }).click();
  await page.getByRole('button', { name: 'Yes, change the stock' }).click();
  await dialog.waitFor({ state: 'detached' });
  // Counting 9 against 10 gives −1 for yesterday. Today's stock follows as 10 − 1 − 4 = 5.
  expect(await owner.get('/stock-adjustments')).toMatchObject([{ net_qty: '-1', date: yesterday }]);
  expect(await owner.get(`/products/${product_id}`)).toMatchObject({ stock_qty: '5' });
});

test('what is sold before a product is counted isn’t taken off its count', async ({ shop }) => {
  const { owner } = shop;
  const teas: Answer[] = [];
  for (const name of ['Black tea', 'Green tea']) {
    const terms = { name, sku: name, purchase_price: '10', selling_price: '15', opening_qty: '83' };
    teas.push(await owner.post('/products', terms));
  }
  // Sells the same quantity of both teas, so after 5 pieces each stands at 78.
  const sell = (qty: string) =>
    owner.post('/sales', { items: teas.map(({ id }) => ({ product_id: id, qty, unit_price: '15' })) });
  const page = await openPage(shop, '/stock-adjustments');
  await page.getByRole('button', { name: 'Count stock' }).click();
  const dialog = page.getByRole('dialog', { name: 'Count stock' });
  await dialog.getByLabel('Add product').selectOption({ label: 'Black tea (Black tea)' });
  const counts = dialog.getByLabel('Counted quantity');
  await counts.waitFor();
  // The line was added while the stock was 83, but the sale comes before the quantity is entered.
  // The stock must therefore be read again on entering: 78 against 78 is no difference, whereas 78
  // against 83 would take the 5 off twice.
  await sell('5');
  // The wait begins before the entry that causes the request, so that a fast answer is not missed.
  const read = page.waitForResponse(/fields=stock/);
  await counts.fill('78');
  await read;
  await dialog.getByRole('button', { name: 'Scan' }).click();
  await page.getByRole('button', { name: 'Not now' }).click();
  const scanner = page.getByRole('dialog', { name: 'Scan what you count' });
  const readAgain = page.waitForResponse(/fields=stock/);
  await scanner.getByPlaceholder('Type or scan with USB scanner...').fill('Green tea');
  await page.keyboard.press('Enter');
  // The green tea is read when it is scanned, after the sale, at 78. Its count of 77 therefore
  // takes off 1 piece, and the final stock equals both counts.
  await readAgain;
  await page.keyboard.press('Escape');
  await counts.nth(1).fill('77');
  await dialog.getByLabel('Reason *').fill('Evening');
  await dialog.getByRole('button', { name: 'Save count' }).click();
  await page.getByRole('button', { name: 'Yes, change the stock' }).click();
  await dialog.waitFor({ state: 'detached' });
  const stock = Object.fromEntries(
    (await owner.get('/products')).map(({ name, stock_qty }: Answer) => [name, stock_qty]),
  );
  expect(stock).toEqual({ 'Black tea': '78', 'Green tea': '77' });
});

test('what runs out is ordered once, though the answer was lost, and then it is on order', async ({ shop }) => {
  shop.expectError(/net::ERR_FAILED/);
  const { owner } = shop;
  const [ali, bano] = [
    await owner.post('/suppliers', { name: 'Ali Traders' }),
    await owner.post('/suppliers', { name: 'Bano' }),
  ];
  // Two suppliers share three products, each with 2 in stock and a minimum of 5, so all three run
  // low and none is sold out.
  for (const [name, supplier] of [
    ['Ghee', ali],
    ['Salt', bano],
    ['Tea', ali],
  ] as const) {
    const terms = { purchase_price: '100', selling_price: '120', min_stock: '5' };
    const { id: product_id } = await owner.post('/products', { name, ...terms });
    const items = [{ product_id, qty: '2', unit_cost: '100' }];
    await owner.post('/purchases', { supplier_id: supplier.id, items });
  }
  const page = await openPage(shop, '/low-stock', { width: 360 });
  await page.getByText('3 items to buy again (0 sold out, 3 running low)').waitFor();
  await page.getByRole('searchbox').fill('ghe');
  await expect.poll(() => page.locator('[data-record]').count()).toBe(1);
  await page.getByRole('link', { name: 'Go to Reorder Desk' }).click();
  const order = page.locator('[data-act="order"]');
  await expect.poll(() => order.textContent()).toBe('Order 3 items');
  const tea = page.locator('[data-record]', { hasText: 'Tea' });
  // Leaving out the tea keeps one product for each supplier, so the order splits into two.
  await tea.getByRole('checkbox').uncheck();
  const ghee = page.getByLabel('Order quantity of Ghee');
  // The proposed 8 would bring the 2 in stock to 10. It is changed to 7.5 to show that a typed
  // fraction is ordered as it stands.
  expect(await ghee.inputValue()).toBe('8');
  await ghee.fill('7.5');

  const sent = await cutFirstAnswer(page, '**/api/purchase-orders');
  await order.click();
  await page.getByText('2 purchase orders created — receive them in Purchases to add stock').waitFor();
  await page.getByText('7.5 on order').waitFor();
  await expect.poll(() => order.textContent()).toBe('Order 1 item');
  // Two posts are seen and two orders exist, although the first answer was lost. The button was
  // pressed once, so nothing the page did to recover has ordered the ghee twice.
  expect(sent).toHaveLength(2);
  expect((await owner.get('/purchase-orders')).rows).toMatchObject([
    { supplier_name: 'Bano', total_ordered: '8' },
    { supplier_name: 'Ali Traders', total_ordered: '7.5' },
  ]);
  // The tea is the one item left to order. Its 8 is the second on the page beside that of the
  // salt, hence nth(1). With it ordered nothing remains, and the button is locked.
  await order.click();
  await page.getByText('8 on order').nth(1).waitFor();
  expect((await owner.get('/purchase-orders')).rows).toHaveLength(3);
  expect(await order.isDisabled()).toBe(true);
});

test('goods go to the godown and back, and their value stays', async ({ shop }) => {
  shop.expectError(/net::ERR_FAILED/);
  const { owner } = shop;
  await owner.post('/products', { name: 'Ghee', purchase_price: '100', selling_price: '120', opening_qty: '10' });
  const page = await openPage(shop, '/stock-transfers', { width: 360 });
  await page.getByText('Add a second location (a godown, a branch) to move stock between them.').waitFor();
  await page.getByRole('button', { name: 'Add location' }).click();
  const place = page.getByRole('dialog', { name: 'Add location' });
  await place.getByLabel('Name').fill('Gowdon');
  await place.getByLabel('Code').fill('GDN');
  await place.getByRole('button', { name: 'Add location' }).click();
  // The name was first entered with two letters swapped, and editing must correct the existing
  // row, which is then looked for under the new name.
  await page.getByRole('row', { name: 'Gowdon' }).getByRole('button', { name: 'Edit' }).click();
  const known = page.getByRole('dialog', { name: 'Edit location' });
  await known.getByLabel('Name').fill('Godown');
  await known.getByRole('button', { name: 'Save' }).click();
  await page.getByRole('row', { name: 'Godown' }).waitFor();
  await page.getByRole('button', { name: 'New transfer' }).click();
  const dialog = page.getByRole('dialog', { name: 'New transfer' });
  const [from, to] = [dialog.locator('[name=from]'), dialog.locator('[name=to]')];
  expect(await from.locator(':checked').textContent()).toBe('Godown');
  // The new godown is preselected as the source. Going back to the first location leaves source
  // and destination the same, which the form has to refuse before anything is sent.
  await from.selectOption({ index: 0 });
  await dialog.getByLabel('Reason').fill('Store');
  await dialog.getByLabel('Add product').selectOption({ index: 1 });
  // 2.750 pieces at 100 are worth 275.00. Of the 1,000.00 in stock 725.00 stays at the first
  // location, and the total must not change.
  await dialog.getByLabel('Quantity').fill('2.750');
  await dialog.getByRole('button', { name: 'Move goods' }).click();
  await dialog.getByText('Choose two different locations').waitFor();
  await to.selectOption('Godown');
  const sent = await cutFirstAnswer(page, '**/api/stock-transfers');
  await dialog.getByRole('button', { name: 'Move goods' }).click();
  await page.getByRole('button', { name: 'Yes, move them' }).click();
  await dialog.getByRole('button', { name: 'Retry same transfer' }).click();
  await page.getByText('goods for PKR 275.00 were moved').waitFor();
  expect(new Set(sent).size).toBe(1);
  await page.getByText('PKR 725.00').first().waitFor();
  await page.getByText('PKR 1,000.00').waitFor();
  await page.getByRole('button', { name: 'Reverse' }).click();
  await page.getByRole('button', { name: 'Reverse transfer' }).click();
  await page.getByText(/TRF-\S+ reversed by TRF-/).waitFor();
  await page.getByText('Reversal', { exact: true }).waitFor();
  // A single row with the full 10 pieces and 1000.00 is expected, so the reversal has brought back
  // quantity and value, and the godown is no longer listed.
  expect(await owner.get('/stock/by-location')).toMatchObject([{ qty: '10', value: '1000.00' }]);
});

test('a half-entered transfer or correction outlives the page, and is gone once posted', async ({ shop }) => {
  const { owner } = shop;
  const goods = { purchase_price: '100', selling_price: '120', opening_qty: '10' };
  const { id: ghee } = await owner.post('/products', { name: 'Ghee', ...goods });
  const { id: godown } = await owner.post('/locations', { name: 'Godown', code: 'GDN' });
  const page = await openPage(shop, '/stock-transfers');
  // Each form keeps its draft under its own name. The result is undefined if nothing is stored,
  // which the last check of this test relies on.
  const stored = (id: 'stock-transfer-form' | 'stock-change-form') =>
    page.evaluate(async (name) => JSON.stringify(await globalThis.ZarlenCommandDrafts?.loadCommandState(name)), id);
  const transfer = page.getByRole('dialog', { name: 'New transfer' });
  const open = (button: string) => page.getByRole('button', { name: button }).click();
  await open('New transfer');
  await transfer.getByLabel('Reason').fill('Shelf');
  await transfer.getByLabel('Add product').selectOption(ghee);
  await transfer.getByLabel('Quantity').fill('3.5');
  // The reload must wait until the quantity has reached the store, as it is the last field that
  // was typed.
  await expect.poll(() => stored('stock-transfer-form')).toContain('"3.5"');
  await page.reload();
  await open('New transfer');
  expect(await transfer.getByLabel('Quantity').inputValue()).toBe('3.5');
  expect(await transfer.getByLabel('Reason').inputValue()).toBe('Shelf');

  // Reloading also closes the open transfer dialog, so that the other page can be used without it
  // in the way.
  await page.reload();
  await page.locator('#meChip').waitFor();
  await go(page, '/stock-adjustments');
  const change = page.getByRole('dialog', { name: 'New Stock Adjustment' });
  await open('New Adjustment');
  await change.getByLabel('Location').selectOption(godown);
  await change.getByLabel('Reason *').fill('Found');
  await change.getByLabel('Add product').selectOption(ghee);
  await change.getByLabel('Change').fill('2');
  await expect.poll(() => stored('stock-change-form')).toContain('"change":"2"');
  await page.reload();
  await open('New Adjustment');
  // Nothing is typed again after the reload: location, reason, product and change all have to come
  // from the draft, and the entry read from the server proves it.
  await change.getByRole('button', { name: 'Save Adjustment' }).click();
  await page.getByRole('button', { name: 'Yes, change the stock' }).click();
  await page.getByText('ADJ-000001').waitFor();
  expect(await owner.get('/stock-adjustments')).toMatchObject([
    { reason: 'Found', warehouse_id: godown, net_qty: '2' },
  ]);
  expect(await stored('stock-change-form')).toBeUndefined();
});

test('goods are those of the location that was chosen last; if they can’t be read, the lines stay as they were', async ({
  shop,
}) => {
  shop.expectError(/status of 422/);
  const { owner } = shop;
  const { id: ghee } = await owner.post('/products', { name: 'Ghee', purchase_price: '100', opening_qty: '10' });
  const { id: godown } = await owner.post('/locations', { name: 'Godown', code: 'GDN' });
  const page = await openPage(shop, '/stock-adjustments');
  await page.getByRole('button', { name: 'New Adjustment' }).click();
  const form = page.getByRole('dialog', { name: 'New Stock Adjustment' });
  const place = form.getByLabel('Location');
  // The first location is remembered, so that the form can be checked for returning to it and
  // later be set back to it.
  const main = await place.inputValue();
  const goods = form.getByLabel('Add product');
  await goods.selectOption(ghee);
  await form.getByLabel('Change').fill('2');

  const asked: Route[] = [];
  const goodsThere = new RegExp(`/products.*location=${godown}`);
  // The requests for the godown's goods are caught and left hanging, and the test decides later
  // how and when each is answered.
  await page.route(goodsThere, (route) => void asked.push(route));
  const moveToGodown = async () => {
    await place.selectOption(godown);
    await page.getByRole('button', { name: 'Remove lines' }).click();
    await expect.poll(() => asked.length).toBe(1);
    expect(await goods.isDisabled()).toBe(true);
    // Taking the request out empties the list, so the next use of this helper can again wait for
    // exactly one.
    return asked.pop();
  };
  const refused = await moveToGodown();
  // With the goods refused, the form must go back as a whole: the old location together with the
  // line and its change of 2, even though removing the lines had been confirmed.
  await refused?.fulfill({ status: 422, json: { error: 'Not now' } });
  await page.getByText('Not now').waitFor();
  expect([await place.inputValue(), await form.getByLabel('Change').inputValue()]).toEqual([main, '2']);

  const late = await moveToGodown();
  // The location is set back while the godown's answer is still under way. That answer arrives
  // last but belongs to a choice that no longer holds.
  await place.selectOption(main);
  await Promise.all([page.waitForResponse(goodsThere), late?.continue()]);
  await goods.selectOption(ghee);
  // The 10 pieces are those of the first location. Had the late answer won, the ghee would show
  // the stock of the godown, which has none.
  await form.getByText('10', { exact: true }).first().waitFor();
});

test('an owner corrects stock without a connection, and it is posted once', async ({ shop }) => {
  // Any error text is accepted, as being offline makes many kinds of requests fail.
  shop.expectError(/./);
  const { owner } = shop;
  await owner.post('/products', { name: 'Ghee', purchase_price: '100', selling_price: '120', opening_qty: '10' });
  const page = await shop.open({ width: 360 });
  await page.locator('#dodevaVhell:not(.locked)').waitFor();
  await go(page, '/stock-adjustments');
  const shown = page.locator('.page.on');
  // One locator fits both dialogs, and the button further down is matched by its first word, so
  // the same steps serve the count and the correction.
  const form = page.getByRole('dialog', { name: /^(Count stock|New Stock Adjustment)$/ });
  const open = async (button: string) => {
    await shown.getByRole('button', { name: button }).click();
    await form.getByLabel('Reason *').fill('Broken');
    await form.getByLabel('Add product').selectOption({ index: 1 });
  };
  await open('Count stock');
  await form.getByLabel('Counted quantity').fill('9');
  // The book of a new device may come after the page.
  await page.waitForFunction(() => !!ZarlenDB?.db?.cursor());
  await goOffline(page);
  const post = form.getByRole('button', { name: /^Save / });
  await post.click();
  // A count is refused offline, while the correction below is accepted and kept. The two forms
  // differ in this, although they are filled in alike.
  await form.getByText('A count needs a connection').waitFor();
  await page.keyboard.press('Escape');
  await form.waitFor({ state: 'detached' });
  await open('New Adjustment');
  await form.getByLabel('Change').fill('-1');
  await post.click();
  await page.getByRole('button', { name: 'Yes, change the stock' }).click();
  await form.getByText('kept only by this page').waitFor();
  await form.getByRole('button', { name: 'Close' }).click();
  await shown.getByText('Waiting to upload', { exact: true }).waitFor();
  // Once the line is back the waiting entry goes up without a further click and gets its number.
  // The server must then hold it once: one piece less, worth 100.00.
  await page.context().setOffline(false);
  await shown.getByText('ADJ-000001').waitFor();
  expect(await owner.get('/stock-adjustments')).toMatchObject([{ net_qty: '-1', value: '-100.00' }]);
});

test('an instruction moves goods under its own review, once', async ({ shop }) => {
  // What a form changes of an instruction is reviewed anew.
  shop.expectError(/net::ERR_FAILED|status of 409/);
  const { owner } = shop;
  const goods = { purchase_price: '100', selling_price: '120', opening_qty: '10' };
  const { id: product_id } = await owner.post('/products', { name: 'Ghee', ...goods });
  const { id: destination_location_id } = await owner.post('/locations', { name: 'Godown', code: 'GDN' });
  const [{ id: source_location_id }] = await owner.get('/locations');
  const page = await shop.open();
  await page.locator('#dodevaVhell:not(.locked)').waitFor();
  const operation = 'inventory.transfer';
  // The review is made with an empty body, so what the form finally sends differs from what was
  // reviewed at first.
  const review = { operation, method: 'POST', path: '/stock-transfers', body: {} };
  const { id: command_review_id } = await owner.post('/ai-entry/commands/reviews', review);
  const places = { source_location_id, destination_location_id };
  const draft = { command_review_id, date: businessDay(), ...places, items: [{ product_id, quantity: '4' }] };
  await page.evaluate(
    async ([given, name]) => {
      const handoff = { operation: name, draft: given, route: '/stock-transfers' };
      // The draft is stored before the hash changes, because the page finds it by the id in its
      // address and would otherwise open with nothing to fill in.
      await ZarlenCommandDrafts?.saveCommandState(`handoff:${given.command_review_id}`, handoff);
      location.hash = `#/stock-transfers?command=${given.command_review_id}`;
    },
    [draft, operation] as const,
  );
  const dialog = page.getByRole('dialog', { name: 'New transfer' });
  expect(await dialog.getByLabel('Quantity').inputValue()).toBe('4');
  // The instruction brought no reason. Typing one is the change by the form that calls for a new
  // review.
  await dialog.getByLabel('Reason').fill('Told so');
  const sent = await cutFirstAnswer(page, '**/api/stock-transfers');
  await dialog.getByRole('button', { name: 'Move goods' }).click();
  await page.getByRole('button', { name: 'Yes, move them' }).click();
  await dialog.getByRole('button', { name: 'Retry same transfer' }).click();
  await dialog.waitFor({ state: 'detached' });
  expect(new Set(sent).size).toBe(1);
  await page.locator('.page.on').getByText('Told so').waitFor();
  // One transfer of 4 pieces at 100 makes 400.00. The retry after the lost answer has added no
  // second one.
  expect(await owner.get('/stock-transfers')).toMatchObject([{ to_name: 'Godown', value: '400.00' }]);
});

test('what is taken back or put right after a stock count asks nothing, and the stock stays as it was counted', async ({
  shop,
}) => {
  const { owner } = shop;
  const terms = { purchase_price: '10', selling_price: '15' };
  // Rice starts at 20 and rises to 28 with the purchase of 8. Sugar starts at 200, ten times what
  // the count will find.
  const rice = await owner.post('/products', { name: 'Rice', ...terms, opening_qty: '20' });
  const sugar = await owner.post('/products', { name: 'Sugar', ...terms, opening_qty: '200' });
  const { id: supplier_id } = await owner.post('/suppliers', { name: 'Karim Mills' });
  const bags = { product_id: rice.id, qty: '8', unit_cost: '10' };
  await owner.post('/purchases', { supplier_id, items: [bags] });
  const page = await shop.open();
  await page.locator('#dodevaVhell:not(.locked)').waitFor();
  const dialog = page.getByRole('dialog').last();

  await page.evaluate(() => ZarlenOpeningBooks?.go?.('bills'));
  await page.locator('#p-bills tbody tr').getByRole('button', { name: 'Reverse' }).click();
  await dialog.getByLabel('Written reason').fill('Entered twice');
  // Somebody else counts while the dialog is open.
  const items = [rice, sugar].map(({ id: product_id }) => ({ product_id, counted_qty: '20' }));
  // The count sets both to 20 after the dialog for the reversal was opened, so the dialog works
  // from a state that is already out of date.
  await owner.post('/stock-adjustments', { reason: 'Counted', items });
  // Taking the purchase back would normally remove 8 pieces and leave 12. As the count came later,
  // the rice has to stay at 20.
  await dialog.getByRole('button', { name: 'Reverse', exact: true }).click();
  await dialog.getByRole('button', { name: 'Done' }).click();

  // The opening stock of the sugar was typed wrongly, and staff put it right.
  const staff = await openPage(shop, '/inventory', { width: 360 });
  await staff.locator('[data-record]', { hasText: 'Sugar' }).getByRole('button', { name: 'Edit' }).click();
  const editor = staff.getByRole('dialog', { name: 'Edit Product' });
  await editor.getByText('Opening stock typed wrongly?').click();
  // Correcting the opening stock from 200 to 20 must not take another 180 off either, since the
  // count has already settled the sugar at 20.
  await editor.getByLabel('Opening stock', { exact: true }).fill('20');
  await editor.getByRole('button', { name: 'Save Changes' }).click();
  await staff.getByText('Product updated').waitFor();
  expect(await owner.get('/stock/by-location')).toMatchObject([{ qty: '20' }, { qty: '20' }]);
});

test('a bill that is typed only after its goods were counted asks when they came, at both doors', async ({ shop }) => {
  shop.expectError(/status of 409|ERR_INTERNET_DISCONNECTED/);
  const { owner } = shop;
  await owner.post('/suppliers', { name: 'Karim Mills' });
  const terms = { purchase_price: '10', selling_price: '15', opening_qty: '20' };
  for (const name of ['Rice', 'Sugar']) {
    const { id: product_id } = await owner.post('/products', { name, sku: name, ...terms });
    // The shelf holds 28 where the books say 20: the 8 pieces of a bill not yet entered have been
    // counted already. Adding that bill on top would give 36.
    await owner.post('/stock-adjustments', { reason: 'Counted', items: [{ product_id, counted_qty: '28' }] });
  }
  // The label consists of two texts without a space between them, and is matched here as it is
  // read.
  const before = 'Before the stock was countedStock afterwards: ';

  const staff = await openPage(shop, '/purchases', { width: 360 });
  await staff.getByRole('button', { name: 'New Purchase', exact: true }).click();
  const dialog = staff.getByRole('dialog', { name: 'New Purchase' });
  await dialog.getByLabel('Supplier', { exact: true }).selectOption({ label: 'Karim Mills' });
  await dialog.getByLabel('Add product').selectOption({ index: 1 });
  await dialog.getByLabel('Qty').fill('8');
  // The first attempt to save is answered with the question and saves nothing. The answer that the
  // goods came before the count keeps the rice at 28, and the same button then saves.
  await dialog.getByRole('button', { name: 'Save Purchase' }).click();
  await dialog.getByText('When did these goods come?').waitFor();
  await dialog.getByLabel(`${before}Rice: 28`).check();
  await dialog.getByRole('button', { name: 'Save Purchase' }).click();
  await dialog.getByText('Purchase saved').waitFor();

  // The owner's device knows of the count itself.
  const page = await shop.open({ width: 360 });
  await page.locator('#dodevaVhell:not(.locked)').waitFor();
  const counts = `SELECT 1 FROM stock_movements WHERE movement_type = 'count'`;
  // Asks the book on the device itself. Offline the question can be put only if the counts have
  // arrived there, so the test waits for them before it cuts the line.
  const known = () => page.evaluate((sql) => globalThis.__ZARLEN_V6_LOCAL__?.raw().all(sql).length, counts);
  // That of the rice has been corrected meanwhile, by a further one.
  await expect.poll(known).toBeGreaterThan(1);
  await goOffline(page);
  await page.click('#zarlenFab');
  await page.getByText('More actions').click();
  // This is the second way to enter a purchase, a form opened from the round button, and it must
  // ask the same question without the server's help.
  await page.click('#createSheet [data-sheet="grn"]');
  await page.getByLabel('Supplier', { exact: true }).selectOption({ index: 1 });
  await page.getByLabel('Product', { exact: true }).selectOption('Sugar');
  await page.getByLabel('Qty').fill('8');
  await page.getByLabel('Unit Cost').fill('10');
  await page.click('#formSave');
  await page.getByText('When did these goods come?').waitFor();
  await page.getByLabel(`${before}Sugar: 28`).check();
  await page.click('#formSave');
  await page.locator('#formSheet').waitFor({ state: 'hidden' });
  await page.context().setOffline(false);
  // The purchase made offline goes up after the line is back, which may take a while, hence the
  // longer limit.
  await expect.poll(async () => (await owner.get('/purchases')).length, { timeout: 20_000 }).toBe(2);
  // Both goods stay at the counted 28, whether the bill was entered online by staff or offline by
  // the owner.
  expect(await owner.get('/stock/by-location')).toMatchObject([{ qty: '28' }, { qty: '28' }]);
});
