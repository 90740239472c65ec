/*
 * Follows shopkeepers through the tax cards in a browser, mostly until a sale or purchase comes to
 * the right total. The first two tests share a helper that puts one product on the bill, and both
 * must end in the same sale at 1,770.00, reached by different ways of settling the tax. The others
 * cover a purchase form left for a review, a change of location, and a rate chosen offline. Two
 * tests let a request reach the server and drop its answer, so that the repeat has to finish the
 * work without recording it twice.
 */
import { expect } from 'vitest';
import { reviewAll } from '../server/register.ts';
import { type Shop, test } from './harness.ts';

/** A new business with a bag of rice on the bill, whose taxes aren't settled. */
async function openNewShop(shop: Shop, registration_status: string) {
  const owner = await shop.server.signUp({ country_code: 'PK', registration_status });
  const page = await shop.open({ as: owner, width: 360 });
  // Playwright refuses to click when a name matches several elements, so hidden ones are dropped
  // and the first of the rest is taken.
  const press = (name: string | RegExp) => page.getByRole('button', { name }).filter({ visible: true }).first().click();
  await page.locator('#dodevaVhell:not(.locked)').waitFor();
  const rice = { sku: 'RICE5', name: 'Basmati rice 5 kg', selling_price: '1500', purchase_price: '1200' };
  await owner.post('/products', { ...rice, opening_qty: '40', opening_date: '2026-01-01' });
  // The product was posted straight to the server, so the page has to receive it before the till
  // can offer it.
  await expect.poll(() => page.evaluate(() => globalThis.D?.items.length)).toBe(1);
  await page.evaluate(() => ZarlenOpeningBooks?.go?.('pos'));
  // One of the 40 goes on the bill, which is why the first test then reads 39 left.
  await page.locator('#posGrid [data-add]').click();
  return {
    page,
    press,
    owner,
    // Goes by keyboard focus and not by scroll position: a card counts as reached once it is the
    // active element.
    isInSight: (id: string) => expect.poll(() => page.evaluate(() => document.activeElement?.id)).toBe(id),
    // Needs the 18% rate to be settled first: 1,500 plus 270 tax makes the 1,770.00 waited for. It
    // does not open the till itself, so it also proves that the app led back to the bill.
    async sell() {
      await page.getByText('Complete Sale · 1,770.00').waitFor();
      await page.fill('#posTender', '2000');
      await press(/^Complete Sale/);
      await page.getByText('Sale complete').waitFor();
      // Matching against a list of one also fails if the sale was recorded twice.
      await expect.poll(() => owner.get('/sales')).toMatchObject([{ total_exact: '1770.00' }]);
    },
  };
}

test('a new shop that is registered sells after one form, though an answer was lost on the way', async ({ shop }) => {
  shop.expectError(/ERR_FAILED/);
  const { page, press, owner, isInSight, sell } = await openNewShop(shop, 'registered');
  // No rule says how the rice is taxed, so neither does the till.
  expect(await page.locator('#posGrid small').first().textContent()).toBe('39 left');
  await press('Open tax settings');
  await isInSight('taxCountryHost');
  await press('Set up Sales tax');
  const province = page.getByLabel('Province for sales tax on services');
  // The first press saves nothing yet; it takes the user to the province that still has to be
  // chosen.
  expect(await province.evaluate((field) => field === document.activeElement)).toBe(true);
  await province.selectOption('Punjab');
  await page.getByLabel('I checked these rates').check();

  let posts = 0;
  await page.route('**/api/tax/rates', async (route) => {
    // The counter moves only for POSTs, because the method is tested first; reads of the same
    // address pass through uncounted.
    const isLost = route.request().method() === 'POST' && ++posts === 2;
    if (!isLost) return route.continue();
    // The request is really carried out before the abort, so the server has the rate while the
    // page sees a failure.
    await route.fetch();
    await route.abort();
  });
  await press('Set up Sales tax');
  await page.getByText('Nothing already saved is undone; save again to finish.').waitFor();
  await press('Set up Sales tax');
  await sell();
  const rates: { tax_code: string; rate_ppm: string; review_state: string }[] = await owner.get('/tax/rates');
  // Rates are in parts per million, so 180000 is 18%. The whole list is compared, so a rate saved
  // again by the repeated press would show up as an extra entry.
  expect(rates.map(({ tax_code, rate_ppm, review_state }) => `${tax_code} ${rate_ppm} ${review_state}`)).toEqual([
    'EXEMPT 0 recorded',
    'STD 180000 recorded',
    'STDP 180000 recorded',
    'SVC 160000 recorded',
    'ZERO 0 recorded',
  ]);
});

test('a shopkeeper who wasn’t sure is reminded on Home, led to the tax cards, and back to the bill', async ({
  shop,
}) => {
  const { page, press, isInSight, sell } = await openNewShop(shop, 'unconfigured');
  await page.getByText('Complete Sale · 1,500.00').waitFor();
  await page.evaluate(() => ZarlenOpeningBooks?.go?.('dashboard'));
  // The draft has to survive the detour, as sell() later finds the rice still on the bill.
  await press('Leave and keep draft');
  await press('Answer now');
  await isInSight('taxLocationHost');
  await page.getByLabel('Tax registration', { exact: true }).filter({ visible: true }).selectOption('Registered');
  await page.getByLabel('Reason for change').fill('Registered with the FBR');
  await page.getByLabel('I reviewed the location').check();
  await press('Save tax location');

  await isInSight('taxCountryHost');
  // A slip of the finger is no rate for the whole day.
  await press('16%');
  await page.getByText('STD · 16%').first().waitFor();
  // The second choice must replace the first for the same day: at 16% the bill would come to
  // 1,740.00, and sell() would wait in vain for 1,770.00.
  await press('18%');
  await page.getByText('STD · 18%').first().waitFor();
  await page.getByLabel('Source document / section').fill('Sales Tax Act 1990, section 3');
  await page.getByLabel('Tax treatment and review explanation').fill('Standard rate for groceries');
  await page.getByLabel('I checked the rate').check();
  await press('Record rule review');

  await sell();
});

test('a purchase waits with all that was typed while its tax rule is reviewed', async ({ shop }) => {
  const { owner } = shop;
  await owner.post('/suppliers', { name: 'Ravi Mills' });
  await owner.post('/products', { sku: 'TEA', name: 'Tea' });
  // Nothing has been recorded yet, so this first change is made against revision 0.
  const place = { country_code: 'PK', subdivision: 'Punjab', reason: 'Registered with the FBR', revision: 0 };
  await owner.post('/tax/location', { ...place, registration_status: 'registered', effective_from: '2026-01-01' });
  // Posted without a review, which is why the purchase form below sends the user to the tax
  // settings.
  await owner.post('/tax/rates', { tax_code: 'STD', rate_percent: '18', valid_from: '2026-01-01' });
  const page = await shop.open();
  await page.locator('#dodevaVhell:not(.locked)').waitFor();
  await expect.poll(() => page.evaluate(() => globalThis.D?.suppliers.length)).toBe(1);
  await page.click('#zarlenFab');
  await page.getByText('More actions').click();
  await page.locator('#createSheet [data-sheet="grn"]').click();
  await page.getByLabel('Supplier', { exact: true }).selectOption({ index: 1 });
  await page.getByLabel('Product', { exact: true }).selectOption('TEA');
  await page.getByLabel('Qty').fill('7');
  await page.getByLabel('Unit Cost').fill('100');
  await page.getByRole('button', { name: 'Open tax settings' }).click();
  await page.getByLabel('Source document / section').fill('Sales Tax Act 1990, section 3');
  await page.getByLabel('Tax treatment and review explanation').fill('Standard rate for groceries');
  await page.getByLabel('I checked the rate').check();
  await page.getByRole('button', { name: 'Record rule review' }).click();
  // 7 at 100 is 700, and 18% of that is 126.00, so the quantity and cost typed before the detour
  // are still there. The saved row then shows 700 + 126 = 826.00.
  await page.getByText('Tax at 18%: 126.00').waitFor();
  await page.click('#formSave');
  await page.getByRole('row', { name: /Ravi Mills .* 7 826\.00/ }).waitFor();
});

test('a change of the tax location is recorded once though its answer was lost, and can be corrected when refused', async ({
  shop,
}) => {
  shop.expectError(/ERR_FAILED|status of 422/);
  const page = await shop.open();
  await page.locator('#dodevaVhell:not(.locked)').waitFor();
  await page.evaluate(() => ZarlenOpeningBooks?.go?.('settings'));
  await page.locator('#p-settings summary', { hasText: 'Accounting & Taxes' }).click();
  const card = page.locator('#taxLocationHost');
  const press = (name: string) => card.getByRole('button', { name }).click();
  // Without a date the card's own value stands, as in the first change below.
  const fillIn = async (status: string, from?: string) => {
    await card.getByLabel('Tax country').selectOption('Pakistan');
    await card.getByLabel('Tax registration').selectOption(status);
    if (from) await card.getByLabel('Effective from').fill(from);
    await card.getByLabel('Reason for change').fill('Opened the shop');
    await card.getByLabel('I reviewed').check();
  };
  await card.getByText('No country has been selected for this business.').waitFor();
  // Pakistan is already filled in although nothing has been recorded: it is a suggestion until it
  // is saved.
  expect(await card.getByLabel('Tax country').inputValue()).toBe('PK');
  await fillIn('Registered');
  await page.route('**/api/tax/location', (route) => route.fetch().then(() => route.abort()));
  await press('Save tax location');
  await card.getByRole('button', { name: 'Retry same change' }).waitFor();
  // The fields stay locked while the outcome is unknown, so the retry can only send the same
  // change.
  expect(await card.getByLabel('Reason for change').isDisabled()).toBe(true);
  await page.unroute('**/api/tax/location');
  await press('Retry same change');
  // Still revision 1 after two submissions, so the retry was recognised as the change already
  // recorded.
  await card.getByText('revision 1').waitFor();

  const { owner } = shop;
  const day = (await owner.get('/tax/location')).history[0].effective_from;
  await owner.post('/tax/rates', { tax_code: 'STD', rate_percent: '18', valid_from: day });
  await reviewAll(owner, day);
  const { id: product_id } = await owner.post('/products', { name: 'Salt', opening_qty: '9', purchase_price: '8' });
  // This sale stands in the way of a change dated back to the same day, which is refused below.
  await owner.post('/sales', { items: [{ product_id, qty: '1', unit_price: '100' }] });
  await fillIn('Not registered', day);
  await press('Save tax location');
  await card.getByText('Take it back first').waitFor();
  // Only the date is altered; the rest of the refused form must still be filled in for the
  // corrected change to save.
  await card.getByLabel('Effective from').fill('2030-01-01');
  await press('Save corrected change');
  await card.getByText('revision 2').waitFor();
  expect((await shop.owner.get('/tax/location')).history).toHaveLength(2);
});

test('a bill comes to what the till said, though another tax rate waits for the connection', async ({ shop }) => {
  shop.expectError(/ERR_INTERNET_DISCONNECTED|fetching the script/);
  const { owner, server } = shop;
  // Taken from the server's clock, so that the rate and the opening stock begin on the day the
  // server goes by.
  const day = server.now().toISOString().slice(0, 10);
  await owner.post('/tax/rates', { tax_code: 'STD', rate_percent: '18', valid_from: day });
  // Taxed one by one, they would come to a paisa more.
  for (const name of ['Salt', 'Sugar']) {
    await owner.post('/products', {
      name,
      selling_price: '10.03',
      purchase_price: '8',
      opening_qty: '9',
      opening_date: day,
    });
  }
  const page = await shop.open();
  // Gives the number of products only once exactly one rate is known too. Both must be on the
  // device before the network goes, and an error while the page is still loading counts as not
  // ready.
  const isReady = () =>
    page.evaluate(() => __ZarlenOfflineSales?.context().rates.length === 1 && globalThis.D?.items.length);
  await expect.poll(() => isReady().catch(() => 0), { timeout: 30_000 }).toBe(2);
  await page.evaluate(() => ZarlenOpeningBooks?.go?.('settings'));
  await page.locator('#p-settings summary', { hasText: 'Accounting & Taxes' }).click();
  await page.locator('#gstChips').getByText('18%').waitFor();
  await page.context().setOffline(true);
  await page.locator('#gstChips').getByRole('button', { name: '16%' }).click();
  await page.getByText('The new tax rate is kept on this device').waitFor();

  await page.evaluate(() => ZarlenOpeningBooks?.go?.('pos'));
  for (const name of ['Salt', 'Sugar']) await page.locator('#posGrid [data-add]', { hasText: name }).click();
  // Tax is worked out on the sum: 18% of 20.06 is 3.61, which makes 23.67. Rounded for each
  // product it would be 1.81 twice and come to 23.68, and the waiting 16% would give 23.27.
  await page.getByText('Complete Sale · 23.67').waitFor();
  await page.fill('#posTender', '23.67');
  await page.getByRole('button', { name: /^Complete Sale/ }).click();
  await page.getByText('Not now').click();
  // Read from the device's own database, as the page is still offline; the total is kept in minor
  // units, so 23.67 is 2367.
  const sold = () => page.evaluate(() => __ZARLEN_V6_LOCAL__?.raw().get('SELECT total_minor FROM sales')?.total_minor);
  await expect.poll(sold).toBe(2367);
});
