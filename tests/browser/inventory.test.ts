/*
 * Works through the goods of a shop in the browser: finding, editing, adjusting, archiving,
 * importing and adding them. Several writes reach the server while their first answer is dropped,
 * and the page then has to offer the same request again, with the same key and body, so that
 * nothing is booked twice. What the page shows is compared with what the owner's client reads from
 * the server. Three tests enter as a manager through one helper; the last works as the owner from
 * the shell.
 */
import type { Page } from 'playwright-core';
import { expect } from 'vitest';
import { xlsxBytes } from '../../public/services/files/xlsx-writer.ts';
import type { Answer } from '../server/harness.ts';
import { goOffline, type Shop, test, type View } from './harness.ts';

/** A manager at the goods of a shop. */
async function openInventory(shop: Shop, view: View = {}): Promise<Page> {
  const manager = await shop.server.hire(shop.owner, 'manager');
  const page = await shop.open({ ...view, signedIn: false });
  await page.fill('#inEmail', manager.email);
  await page.fill('#inPass', manager.password);
  await page.press('#inPass', 'Enter');
  await page.locator('#meChip').waitFor();
  await page.evaluate(() => {
    location.hash = '#/inventory';
  });
  await page.getByRole('heading', { name: 'Inventory' }).waitFor();
  return page;
}

/** The server takes the first such write, and its answer never comes. */
async function cutFirstAnswer(page: Page, path: string | RegExp, method: string) {
  // Returned while still empty. The handler goes on adding to this same array, so a caller can
  // read it after the requests have gone out.
  const sent: { key: string | undefined; body: string | null }[] = [];
  await page.route(path, async (route) => {
    const request = route.request();
    if (request.method() !== method) return route.fallback();
    sent.push({ key: request.headers()['idempotency-key'], body: request.postData() });
    if (sent.length > 1) return route.continue();
    // Fetching first gives the server the write. With the abort alone the retry would be the first
    // to arrive, and a double booking couldn't show.
    await route.fetch();
    return route.abort();
  });
  return sent;
}

test('goods are found, changed and put right once, however often the answer is lost', async ({ shop }) => {
  shop.expectError(/net::ERR_FAILED|status of 409/);
  const { owner } = shop;
  const { id: food } = await owner.post('/categories', { name: 'Food' });
  // Item 10 to Item 36, priced from 100 down to 74. The first five are Food, and Item 13 alone has
  // 4 in stock with a minimum of 5.
  for (let at = 0; at < 27; at += 1) {
    const stock = at === 3 ? { opening_qty: '4', min_stock: '5' } : {};
    const terms = { name: `Item ${at + 10}`, purchase_price: '60', selling_price: String(100 - at), ...stock };
    await owner.post('/products', { ...terms, category_id: at < 5 ? food : '' });
  }
  const page = await openInventory(shop, { width: 360 });
  await page.getByText('27 products').waitFor();
  await page.getByRole('button', { name: 'Next' }).click();
  await page.getByText('Page 2 of 2').waitFor();
  await page.getByText('More filters').click();
  // From the lowest price up, a first page of 25 runs from Item 36 to Item 12. That leaves Item 11
  // at 99 and Item 10 at 100 for page 2.
  await page.getByLabel('Sort', { exact: true }).selectOption('Sort: Price');
  // Another order leaves the page as it is, another question begins anew.
  await expect.poll(() => page.locator('[data-record]').first().textContent()).toContain('Item 11');
  await page.getByLabel('Category', { exact: true }).selectOption('Food');
  await page.getByText('5 products').waitFor();
  await page.getByLabel('Stock level').selectOption('Low stock');
  await page.getByText('1 product', { exact: true }).waitFor();

  const row = page.locator('[data-record]');
  const edits = await cutFirstAnswer(page, '**/api/products/*', 'PUT');
  await row.getByRole('button', { name: 'Edit' }).click();
  const editor = page.getByRole('dialog', { name: 'Edit Product' });
  await editor.getByText('Created', { exact: true }).waitFor();
  await editor.getByLabel('Selling price (PKR)').fill('50');
  // Bought at 60 and sold at 50 loses 10, which is 20 percent of the selling price.
  await editor.getByText('Loss Warning (-20.0%)').waitFor();
  await editor.getByRole('button', { name: 'Save Changes' }).click();
  await editor
    .getByText('It isn’t known whether this was saved. Look at the item before you change it again.')
    .waitFor();
  await editor.getByRole('button', { name: 'Retry same changes' }).click();
  await row.getByText('PKR 50.00').waitFor();
  // Compares both with the first, so there must be two requests, equal in key and body.
  expect(edits).toEqual([edits[0], edits[0]]);

  const adjustments = await cutFirstAnswer(page, '**/api/products/*/adjust', 'POST');
  // Uses the dialog that is declared below it, which works because it isn't called before that.
  const adjust = async () => {
    await row.getByRole('button', { name: 'Adjust stock' }).click();
    await dialog.waitFor();
  };
  const dialog = page.getByRole('dialog', { name: 'Adjust Stock' });
  await adjust();
  await dialog.getByLabel('Stock Out (−)').check();
  await dialog.getByLabel('Quantity *').fill('1.50');
  await dialog.getByLabel('Reason / note *').fill('Broken');
  await dialog.getByRole('button', { name: 'Apply' }).click();
  const again = dialog.getByRole('button', { name: 'Retry same adjustment' });
  await again.waitFor();
  // Whoever comes back to the item finds the very same one.
  await page.keyboard.press('Escape');
  await page.getByRole('button', { name: 'Leave and keep recovery' }).click();
  await adjust();
  await again.click();
  // 4 in stock less 1.5 taken out once; twice would leave 1.
  await row.getByText('2.5', { exact: true }).waitFor();
  // A set of the written-out requests has one member if they were all the same, however many there
  // were.
  expect(new Set(adjustments.map((sent) => JSON.stringify(sent))).size).toBe(1);
  // The sign comes from the choice of Stock Out, and 1.50 loses its last zero.
  expect(JSON.parse(adjustments[0]?.body ?? '')).toMatchObject({ delta: '-1.5', note: 'Broken' });
  expect(await owner.get('/stock-adjustments')).toHaveLength(1);

  await row.getByText('More', { exact: true }).click();
  await row.getByRole('button', { name: 'Delete' }).click();
  await page.getByRole('button', { name: 'Delete', exact: true }).last().click();
  await page.getByText('Archive it instead?').waitFor();
  await page.getByRole('dialog').getByRole('button', { name: 'Archive' }).click();
  await page.getByText('No products found').waitFor();
  // Still at 50.00, so the edit whose answer was lost has held.
  expect(await owner.get('/products?status=archived')).toMatchObject([{ name: 'Item 13', selling_price: '50.00' }]);
});

test('a business without categories and stock places changes its goods, which keep the group that they had', async ({
  shop,
}) => {
  // What it has switched off is asked for and refused.
  shop.expectError(/status of 409/);
  const { owner } = shop;
  const { id: category_id } = await owner.post('/categories', { name: 'Food' });
  const { id } = await owner.post('/products', { name: 'Rice', category_id });
  const { policy } = await owner.get('/capabilities');
  await owner.put('/capabilities', { ...policy, disabled: ['catalog.categories', 'inventory.visibility'] });

  const page = await openInventory(shop);
  await page.getByRole('row', { name: 'Rice' }).getByRole('button', { name: 'Edit' }).click();
  const dialog = page.getByRole('dialog');
  await dialog.locator('[name="selling_price"]').fill('250');
  await dialog.getByRole('button', { name: 'Save Changes' }).click();
  await page.getByText('Product updated').waitFor();
  // The categories are switched off here, and the editor must not write an empty one over Food.
  expect(await owner.get(`/products/${id}`)).toMatchObject({ selling_price: '250.00', category_id });

  await page.getByRole('button', { name: 'Add Product' }).click();
  await dialog.locator('[name="name"]').fill('Sugar');
  await dialog.locator('[name="purchase_price"]').fill('90');
  await dialog.locator('[name="selling_price"]').fill('100');
  await dialog.getByRole('button', { name: 'Add Product' }).click();
  await page.getByRole('row', { name: 'Sugar' }).waitFor();
});

test('a spreadsheet is imported whole or not at all, and once', async ({ shop }) => {
  shop.expectError(/net::ERR_FAILED/);
  const page = await openInventory(shop);
  await page.getByText('No products found').waitFor();
  await page.getByRole('button', { name: 'Import CSV' }).click();
  const dialog = page.getByRole('dialog', { name: 'Bring in your price list' });
  const choose = (rows: readonly string[]) =>
    dialog.locator('[type=file]').setInputFiles({
      name: 'goods.csv',
      mimeType: 'text/csv',
      buffer: Buffer.from(['name,sku,cost,price,qty', ...rows].join('\n')),
    });
  // Found by its attribute, as its text changes between import and retry.
  const button = dialog.locator('[data-import]');
  // A cost of ten in letters is the one mistake, and it holds back the good row of Ghee as well.
  await choose(['Ghee,G-1,500,550,2', 'Salt,S-1,ten,20,1']);
  await dialog.getByText('1 mistake in this file. Correct it and choose the file again.').waitFor();
  expect(await button.isDisabled()).toBe(true);

  // Tea has stock but a cost of 0. The page lets that pass with a remark, and the server then
  // rejects the row.
  const rows = ['Ghee,G-1,500,550,2', 'Salt,S-1,10,20,1', 'Tea,T-1,0,20,1'];
  await choose(rows);
  await dialog.getByText('3 products ready to import').waitFor();
  await dialog.getByRole('listitem').getByText('Write what one of them cost you').waitFor();
  const sent = await cutFirstAnswer(page, '**/api/products/bulk-import', 'POST');
  await button.click();
  await expect.poll(() => button.textContent()).toBe('Retry same import');
  // The same file is the same import.
  await choose(rows);
  await expect.poll(() => button.textContent()).toBe('Retry same import');
  await button.click();
  await dialog.getByText('2 saved; 1 rejected').waitFor();
  expect(sent).toEqual([sent[0], sent[0]]);
  await dialog.getByRole('row', { name: '4 Tea Write what one of them cost you' }).waitFor();
  const goods: Answer[] = await shop.owner.get('/products');
  // An import booked twice would show 4 and 2.
  expect(goods.map(({ name, stock_qty }) => [name, stock_qty])).toEqual([
    ['Ghee', '2'],
    ['Salt', '1'],
  ]);

  // The rest comes in from the spreadsheet itself.
  const [picker] = await Promise.all([page.waitForEvent('filechooser'), button.click()]);
  // The columns have other names than in the CSV file, and both sheets hold goods, so the page has
  // to ask which one is meant.
  const [tea, oil] = ['Tea', 'Oil'].map((Item) => ({
    name: Item,
    rows: [{ Item, Rate: '20.00', 'Purchase Rate': '15.00', Stock: '1' }],
  }));
  // Oil comes first, so taking the first sheet without asking would bring in the wrong goods.
  const workbook = xlsxBytes([oil, tea].flatMap((sheet) => sheet ?? []));
  await picker.setFiles({ name: 'goods.xlsx', mimeType: '', buffer: Buffer.from(workbook) });
  await page.getByRole('radio', { name: 'Tea' }).check();
  await page.getByRole('button', { name: 'Continue' }).click();
  await dialog.getByText('1 product ready to import').waitFor();
  await button.click();
  await dialog.waitFor({ state: 'detached' });
  expect((await shop.owner.get('/products')).map(({ name }: Answer) => name)).toContain('Tea');

  // What a later list would like to change isn't shown as if it did.
  await page.getByRole('button', { name: 'Import CSV' }).click();
  await choose(['Salt,S-1,12,25,1']);
  await dialog.getByText('What was here before keeps its price').waitFor();
  // The row has to show the saved 10 and 20, and not the 12 and 25 of the new file. The s flag
  // lets the dot pass the line breaks between cells.
  expect(await dialog.getByRole('row', { name: 'Salt' }).innerText()).toMatch(/10\.00\s.*20\.00/s);
  // As other screens lead here.
  await page.evaluate(() => {
    location.hash = '#/inventory?stock=low&new=1';
  });
  await page.getByRole('dialog', { name: 'Add Product' }).getByRole('button', { name: 'Cancel' }).click();
  // The filter comes from the address and outlasts the dialog that the same address opened.
  expect(await page.getByLabel('Stock level').inputValue()).toBe('low');
});

test('an owner adds and edits an item of the server from the shell, and finds it without a connection too', async ({
  shop,
}) => {
  shop.expectError(/device is offline|when fetching the script|net::ERR_/);
  const page = await shop.open({ width: 360 });
  await expect.poll(() => page.evaluate(() => globalThis.D !== undefined)).toBe(true);
  await page.click('#zarlenFab');
  const tile = page.locator('#createSheet [data-sheet="item"]').first();
  // The tile may be folded away. Clicking the summary when it is already open would close it.
  if (!(await tile.isVisible())) await page.click('.more-actions summary');
  await tile.click();
  const dialog = page.getByRole('dialog', { name: 'Add Product' });
  await dialog.getByLabel('Product name *').fill('Ghee');
  await dialog.getByLabel('Purchase price (PKR)').fill('500');
  await dialog.getByLabel('Selling price (PKR)').fill('550');
  await dialog.getByLabel('Opening stock', { exact: true }).fill('50');
  await dialog.getByRole('button', { name: 'Add Product' }).click();
  await dialog.waitFor({ state: 'detached' });
  const item = () => page.evaluate(() => globalThis.D?.items.find(({ n }) => n === 'Ghee')?.c ?? '');
  await expect.poll(item, { timeout: 20_000 }).toBe('ITEM-000001');

  // The inner function runs in the page and can't see variables of the test, so the id is passed
  // along.
  const go = (id: string) => page.evaluate((id) => globalThis.ZarlenOpeningBooks?.go?.(id), id);
  await go('stock');
  await page.getByRole('button', { name: 'Edit Ghee' }).click();
  const editor = page.getByRole('dialog', { name: 'Edit Product' });
  await editor.getByLabel('Selling price (PKR)').fill('560');
  await editor.getByText('Opening stock typed wrongly?').click();
  await editor.getByLabel('Opening stock', { exact: true }).fill('5');
  await editor.getByRole('button', { name: 'Save Changes' }).click();
  const price = () => page.evaluate(() => globalThis.D?.items.find(({ n }) => n === 'Ghee')?.p ?? 0);
  await expect.poll(async () => Number(await price()), { timeout: 20_000 }).toBe(560);
  // The opening stock is corrected from 50 to 5. Added on top it would give 55.
  expect(await shop.owner.get('/products')).toMatchObject([{ name: 'Ghee', stock_qty: '5' }]);

  await go('inventoryregister');
  const register = page.locator('#p-inventoryregister');
  await register.getByText('1 product', { exact: true }).waitFor();
  // Goes offline after the register has loaded once. The answer marked LOCAL then has to show the
  // edited 560, and not the 550 that Ghee began with.
  await goOffline(page);
  await register.getByRole('searchbox').fill('ghee');
  await register.getByText('1 product (LOCAL)').waitFor();
  await register.getByText('PKR 560.00').waitFor();
});
