/*
 * Sells at the counter in real browser pages and checks that a sale is neither lost nor doubled,
 * whatever happens around it. The tests share one path: stockShop posts the tax rate, the goods
 * and the customers, openCounter waits until a page holds them, and ringUp puts a bag of rice on
 * the bill, which the tender and the Complete button then sell. The outcome is read from the
 * screen, from the database on the device and from the server's list of sales. In between, tests
 * cut the connection, abort uploads, break the storage or reload the page. The shop has to be
 * stocked first, since showCounter waits for goods, customers and rates.
 */
import type { Page } from 'playwright-core';
import { expect } from 'vitest';
import { receiptNote } from '../../public/shared/receipt-number.ts';
import type { Answer } from '../server/harness.ts';
import { type Shop, test } from './harness.ts';

/**
 * The server's clock decides the day, in UTC, so that rates and opening stock are dated as the
 * server itself would date them.
 */
const today = ({ server }: Shop) => server.now().toISOString().slice(0, 10);

/** A shop that sells rice with 18 percent of tax. Ahmed may owe it 2,000, and Bilal nothing. */
async function stockShop(shop: Shop) {
  const { owner } = shop;
  await owner.post('/tax/rates', { tax_code: 'STD', rate_percent: '18', valid_from: today(shop) });
  const rice = { sku: 'RICE5', name: 'Basmati rice 5 kg', selling_price: '1500', purchase_price: '1200' };
  await owner.post('/products', { ...rice, opening_qty: '40', opening_date: today(shop) });
  await owner.put('/settings', { address: '12 Mall Road', phone: '0300 1234567' });
  await owner.post('/customers', { name: 'Bilal' });
  const { id } = await owner.post('/customers', { name: 'Ahmed' });
  // The limit is set by a second request, with the id from the first. One bag on account, 1,770,
  // fits under 2,000, and two, 3,540, would not. Bilal is left without a limit on purpose: a test
  // below needs a customer who is refused.
  await owner.put(`/customers/${id}`, { name: 'Ahmed', credit_limit: '2000' });
}

/** The counter of a new device, ready to sell. */
async function openCounter(shop: Shop, view: Parameters<Shop['open']>[0] = {}): Promise<Page> {
  const page = await shop.open(view);
  await showCounter(page);
  return page;
}

/** The counter, once the goods, the customers and the tax rules are there. */
async function showCounter(page: Page): Promise<void> {
  const isReady = () =>
    page.evaluate(() => {
      // Rates alone are not enough: the local part must report itself ready too. An empty list has
      // length 0 and so counts as not ready.
      const rules = __ZarlenOfflineSales?.readyLocal && __ZarlenOfflineSales.context().rates.length;
      return Boolean(rules && globalThis.D?.items.length && globalThis.D.customers.length);
    });
  // The evaluation fails while the globals are undeclared or the page is still navigating, and a
  // test below calls this right after a reload. Such a failure counts as not ready yet.
  await expect.poll(() => isReady().catch(() => false), { timeout: 30_000 }).toBe(true);
  await page.locator('#dodevaVhell:not(.locked)').waitFor();
  // The counter is opened after the lock is gone, and the first tile shows that its goods are
  // drawn.
  await page.evaluate(() => ZarlenOpeningBooks?.go?.('pos'));
  await page.locator('#posGrid [data-add]').first().waitFor();
}

/** Rings up one bag of rice by its code. */
async function ringUp(page: Page) {
  // The keys go to the page and not to a chosen field, as a scanner would send them. The code is
  // stored as RICE5, so this also relies on the case being ignored.
  await page.keyboard.type('rice5');
  await page.keyboard.press('Enter');
  // 1,500 and 18 percent, which is 270, make 1,770. Waiting for the priced button keeps a caller
  // from paying before the bill has its total.
  await page.getByText('Complete Sale · 1,770.00').waitFor();
}

/**
 * Without an open database the count becomes NaN, which equals no expected number, so a closed
 * book can't pass for an empty one.
 */
const salesOnDevice = (page: Page) =>
  page.evaluate(() => Number(__ZARLEN_V6_LOCAL__?.raw().get('SELECT COUNT(*) AS n FROM sales')?.n));
/** Closing or reloading the page, as the browser announces it. */
const asksBeforeLeaving = (page: Page) =>
  page.evaluate(() => !window.dispatchEvent(new Event('beforeunload', { cancelable: true })));
/**
 * A sale is confirmed on the screen before it is uploaded, so what the server or another device
 * should have is polled with this limit and not read once.
 */
const UPLOAD = { timeout: 20_000 };
/**
 * Comparing this list checks the number of sales and their exact totals at once: a sale sent twice
 * would show as two entries.
 */
const salesOnServer = async ({ owner }: Shop): Promise<string[]> =>
  (await owner.get('/sales')).map((sale: Answer) => sale.total_exact);

const keepPrinted = (page: Page) =>
  page.evaluate(() => {
    globalThis.print = () => {
      document.body.dataset.printed = document.getElementById('print-area')?.textContent ?? '';
    };
  });
const printed = (page: Page) => page.evaluate(() => document.body.dataset.printed);

test('a bill is priced while the device book still opens, and sold once that is there', async ({ shop }) => {
  await stockShop(shop);
  const page = await openCounter(shop);
  // The PIN is set and the books are written out before the reload, so that the new page has
  // something to unlock and to open.
  await page.evaluate(async () => {
    await ZarlenBookLock?.setPin('482916');
    await Promise.all([ZarlenDB?.db?.rewriteNow(), ZarlenOpeningBooks?.persistNow()]);
  });
  await page.reload();
  const pin = page.getByRole('dialog', { name: 'Enter your PIN' }).getByLabel('PIN', { exact: true });
  await pin.fill('482916');
  // So it is with a large book.
  await page.evaluate(() => {
    // Each read of a Blob now waits for the test-opens event, which holds the opening of the book
    // for as long as the test likes. The patch goes in after the reload, which would have wiped
    // it, and before Enter, which starts the unlocking.
    const read = Blob.prototype.arrayBuffer;
    // All reads share this one promise. Once the event has come it stays resolved, and later reads
    // pass without a wait.
    const opens = new Promise((resolve) => addEventListener('test-opens', resolve, { once: true }));
    Blob.prototype.arrayBuffer = async function () {
      await opens;
      return read.call(this);
    };
  });
  await pin.press('Enter');
  await page.locator('#dodevaVhell:not(.locked)').waitFor();
  await page.evaluate(() => ZarlenOpeningBooks?.go?.('pos'));
  await page.locator('#posGrid [data-add="RICE5"]').click();
  // One bag, then two, then one again: the total must return to 1,770 while the book is still
  // closed, so pricing can't depend on it.
  await page.locator('#posCart [data-inc="RICE5"]').click();
  await page.locator('#posCart [data-dec="RICE5"]').click();
  await page.getByText('Complete Sale · 1,770.00').waitFor();
  await page.locator('#posTender').fill('2000');
  await page.keyboard.press('Control+Enter');
  await page.getByText('The sale is completed as soon as they are open.').waitFor();
  // The database is still null here, which proves that the message above came while the book was
  // closed and not after a quick opening.
  expect(await page.evaluate(() => __ZARLEN_V6_LOCAL__)).toBeNull();

  // Lets the reads go on. Nobody presses Complete again, so the sale that follows is the one asked
  // for before.
  await page.evaluate(() => dispatchEvent(new Event('test-opens')));
  await page.locator('#posSaleDone').waitFor();
  await expect.poll(() => salesOnServer(shop), UPLOAD).toEqual(['1770.00']);
});

test('a counter sale is priced, stored, printed and sent, and reaches another device', async ({ shop }) => {
  await stockShop(shop);
  const till = await openCounter(shop);
  // The second device is open before the sale is made, so what it shows later has to reach it
  // while it runs.
  const office = await openCounter(shop);
  await ringUp(till);
  await till.locator('#posTender').fill('2000');
  await till.keyboard.press('Control+Enter');

  const done = till.locator('#posSaleDone');
  await done.getByText('INV-1043').waitFor();
  // The change: 2,000 less 1,770.
  expect(await done.innerText()).toContain('230.00');
  expect(await till.locator('#posLines').textContent()).toBe('');
  await keepPrinted(till);
  await done.getByRole('button', { name: 'Print receipt' }).click();
  await expect.poll(() => printed(till)).toBeTruthy();
  const receipt = await printed(till);
  for (const text of [
    'Corner shop',
    '12 Mall Road',
    'Tel: 0300 1234567',
    'INV-1043',
    'Basmati rice 5 kg',
    '1,770.00',
    '230.00',
  ]) {
    expect(receipt).toContain(text);
  }

  await expect.poll(() => salesOnServer(shop), UPLOAD).toEqual(['1770.00']);
  const seen = () =>
    office.evaluate(() => [globalThis.D?.invoices.map(({ amt }) => Number(amt)), globalThis.D?.items[0]?.s]);
  // One invoice of 1,770, and 39 of the 40 bags left. The amount is turned into a number here,
  // while the stock is compared as text.
  await expect.poll(seen, UPLOAD).toEqual([[1770], '39']);
  // The till's own list has the sale once, also after the server's copy came back.
  expect(await till.evaluate(() => globalThis.D?.invoices.length)).toBe(1);

  // The server numbers it anew. The customer has the till's number on paper.
  await office.getByRole('combobox', { name: 'Search records' }).fill('INV-1043');
  // The search is for the till's number, and the hit carries the server's. Both lead to the same
  // invoice.
  await office.getByRole('option', { name: 'INV-000001' }).click();
  const found = office.getByRole('dialog', { name: 'Invoice INV-000001' });
  await found.getByText('Receipt INV-1043').waitFor();
  await keepPrinted(office);
  await found.getByLabel('Paper').selectOption('80 mm thermal');
  await found.getByRole('button', { name: 'Print', exact: true }).click();
  // The s flag lets the dots run across line breaks, so the number, the goods and the total must
  // appear in this order anywhere in the printed text.
  await expect.poll(() => printed(office)).toMatch(/INV-1043.*Basmati rice 5 kg.*1,770.00/s);
  // In lower case, so the server's search has to find the number whatever its case.
  expect(await shop.owner.get('/sales?q=inv-1043')).toHaveLength(1);
  expect(await office.evaluate(() => globalThis.D?.invoices[0]?.ref)).toBe('INV-1043');

  // Nothing is left of the sale that a Back would have to close first.
  await till.goBack({ waitUntil: 'commit' });
  await till.locator('#p-dashboard.on').waitFor();
});

// Runs once at the width of a phone and once on a wide screen. The second of two quick taps must
// not hit something that has just moved under the finger, so the place of the goods is measured
// before and after each sale.
test.for([360, 1280] as const)(
  '%d wide, two taps are never one for what comes to stand there, and after a sale they are two of the same',
  async (width, { shop }) => {
    await stockShop(shop);
    // Eight more products fill the grid, so that there is a fifth tile to tap. At 10 with 18
    // percent of tax, each costs 11.80.
    for (const sku of ['SALT', 'SOAP', 'TEA', 'OIL', 'GHEE', 'DAL', 'MILK', 'FLOUR']) {
      await shop.owner.post('/products', {
        sku,
        name: sku,
        selling_price: '10',
        purchase_price: '5',
        opening_qty: '9',
      });
    }
    const till = await openCounter(shop, { width });
    if (width === 360) {
      // Its words are the longest.
      await till.evaluate(() => ZarlenI18n?.setLanguage('sd'));
      // The place of the grid is measured after this, because a change of wording could move it.
      await expect.poll(() => till.evaluate(() => ZarlenI18n?.isPackLoaded('sd'))).toBe(true);
    }
    const tile = till.locator('#posGrid [data-add]').nth(4);
    // The distance of the grid from the top of its container. Anything above it that grows or
    // shrinks changes this number.
    const place = () => till.locator('#posGrid').evaluate(({ offsetTop }: HTMLElement) => offsetTop);
    const before = await place();
    await tile.click();
    await till.locator('#posTender').fill('2000');
    // The end of the page: from here the counter moves back to the goods.
    await till.locator('#posRecall').scrollIntoViewIfNeeded();
    // The second tap falls where the first one started the sale, and perhaps on whatever has
    // replaced the button by then.
    await till.locator('#posComplete').dblclick({ delay: 30 });
    await till.locator('#posSaleDone').waitFor();
    // Long enough for a tap that is meant for something else.
    await till.waitForTimeout(600);
    // The confirmation is still there, so the second tap has not closed it.
    expect(await till.locator('#posSaleDone').count()).toBe(1);
    expect(await place()).toBe(before);
    // Without a box the values fall back to 0, the taps miss the tile, and the check for two
    // pieces fails.
    const { x = 0, y = 0, width: across = 0, height = 0 } = (await tile.boundingBox()) ?? {};
    // The place is read once and both taps go there. If the first tap moved the grid, the second
    // would hit something else and the quantity would not reach 2.
    for (let tap = 0; tap < 2; tap += 1) await till.mouse.click(x + across / 2, y + height / 2);
    await expect.poll(() => till.locator('#posCart .stepper input').inputValue()).toBe('2');

    // Without a connection a sale says more, and one with change says most.
    await till.evaluate(() => ZarlenBookLock?.setPin('482913'));
    await till.context().setOffline(true);
    const places: number[] = [];
    // The first bill holds the two pieces tapped above, 23.60, so 2,000 leaves change. The next
    // two hold one piece each, and 11.8 pays them exactly.
    for (const cash of ['2000', '11.8', '11.8']) {
      await till.locator('#posTender').fill(cash);
      await till.locator('#posComplete').click();
      // The old row has to go first, or the measurement could still be of the bill before the
      // sale.
      await till.locator('#posCart .cart-row').waitFor({ state: 'detached' });
      await till.waitForTimeout(600);
      places.push(await place());
      await tile.click();
    }
    // All three places equal the first, so the length of the message about a sale does not move
    // the goods.
    expect(places).toEqual(Array(3).fill(places[0]));
  },
);

test('what stands against a sale is named in its order, and nothing is posted', async ({ shop }) => {
  const { owner } = shop;
  // A shop without a history gives undefined here, and the request below then names revision 0.
  const [location] = (await owner.get('/tax/location')).history;
  await owner.post('/tax/location', {
    country_code: 'PK',
    subdivision: 'Lahore, Punjab',
    registration_status: 'registered',
    effective_from: today(shop),
    reason: 'Registered',
    revision: location?.revision ?? 0,
  });
  await stockShop(shop);
  const [year] = await owner.get('/fiscal-periods');
  // The year is closed before the till opens, as one of several obstacles laid in advance. The
  // test clears them one after another and checks which one is named next: the cash, the credit
  // limit, the closed year, the tax review.
  await owner.post(`/fiscal-periods/${year.id}/close`, {});
  const till = await openCounter(shop);
  /** What was settled on another device is known here as soon as somebody comes back to the till. */
  const comeBack = () =>
    till.evaluate(() => void document.dispatchEvent(new Event('visibilitychange', { bubbles: true })));
  // Locators look their element up at each use, so these three stay right when the counter draws
  // itself anew.
  const complete = till.locator('#posComplete');
  const toast = till.locator('#toast');
  const warnings = till.locator('#posPayWarn');
  /** It stands beside the button already: said once more, it would cover itself. */
  const isPointedAt = async (reason: string) => {
    expect(await warnings.innerText()).toContain(reason);
    // A refused sale puts the focus on the warnings. The test uses this below as the sign that a
    // press was answered there.
    expect(await warnings.evaluate((area) => area === document.activeElement)).toBe(true);
    expect(await toast.innerText()).not.toContain(reason);
  };

  await ringUp(till);
  // Less than the 1,770 due, so the cash is the first thing to be named.
  await till.locator('#posTender').fill('1000');
  await complete.click();
  // What was learned of the tax meanwhile may have drawn it anew, in the words of a bill that nobody has tried to sell.
  expect(await warnings.innerText()).toMatch(/Enter all the cash that was given|Cash tendered is less than the total/);
  expect(await warnings.evaluate((area) => area === document.activeElement)).toBe(true);

  await till.getByRole('button', { name: 'Credit customer' }).click();
  // The form lies over the bill, which nobody is asked to leave.
  await till.getByRole('button', { name: 'Add customer' }).click();
  await till.locator('#formSheet').getByRole('button', { name: 'Cancel' }).click();
  const choose = (name: string) => till.locator('#posCust').selectOption({ label: name });
  await choose('Bilal');
  await till.getByRole('button', { name: 'On A/c' }).click();
  await complete.click();
  await isPointedAt('This customer has no credit limit set.');

  // His limit of 2,000 covers 1,770, so the credit no longer stands in the way and the closed year
  // comes up.
  await choose('Ahmed');
  await complete.click();
  await toast.getByText('closed or locked').waitFor();

  // With the year open again, the missing review of the tax rule is what remains.
  await owner.post(`/fiscal-periods/${year.id}/reopen`, { reason: 'Closed too early' });
  await comeBack();
  // The device book hears of it a moment later, and the person presses again.
  const press = async () => {
    // The poll may press many times. That sells nothing, since the tax review still stands against
    // the sale, and the counts below confirm it. Focus on the warnings shows that the reason is no
    // longer the closed year, which was told in the toast.
    await complete.click();
    return warnings.evaluate((area) => area === document.activeElement);
  };
  await expect.poll(press, UPLOAD).toBe(true);
  await isPointedAt('Record the STD tax rule review');
  expect(await warnings.innerText()).toContain('Sale cannot be posted yet.');
  // After all these refusals there is no sale on the device and none on the server.
  expect([await salesOnDevice(till), await salesOnServer(shop)]).toEqual([0, []]);

  // Each open row is confirmed as the server gave it. The order of the spreads matters: a row's
  // own values replace those of the proof, and the last two fields replace both.
  for (const row of (await owner.get(`/tax/rate-reviews?date=${today(shop)}`)).rows) {
    const proof = { source_type: 'authority', source_reference: 'Sales Tax Act', review_note: 'Checked' };
    await owner.post('/tax/rate-reviews', { ...proof, ...row, expected_review_id: null, confirmed: true });
  }
  await comeBack();
  // The button is pressed after the warnings are gone, so one press has to be enough.
  await expect.poll(() => warnings.innerText(), UPLOAD).toBe('');
  await complete.click();
  await till.getByText('Sale complete').waitFor();
  await expect.poll(() => salesOnServer(shop), UPLOAD).toEqual(['1770.00']);
});

test('who was added at the till a moment ago buys on account at once, once, with what they owed before', async ({
  shop,
}) => {
  await stockShop(shop);
  const till = await openCounter(shop);
  await ringUp(till);
  await till.getByRole('button', { name: 'Credit customer' }).click();
  await till.getByRole('button', { name: 'Add customer' }).click();
  const form = till.locator('#formSheet');
  await form.getByLabel('Customer name').fill('Sana');
  // It holds the bill, and the old debt is added to it.
  expect(Number(await form.getByLabel('Credit limit').inputValue())).toBeGreaterThan(0);
  await form.getByLabel('Owes you already').fill('500');
  await form.locator('#formSave').click();
  // The new customer must be chosen on the bill before the sale is pressed, or it would have
  // nobody to be charged to.
  await expect.poll(() => till.locator('#posCust').inputValue()).not.toBe('');
  const complete = till.locator('#posComplete');
  await complete.click();
  // A second press straight after the first must not make a second sale. The counts at the end
  // would show it.
  await complete.click();
  await till.getByText('Sale complete').waitFor();
  await expect.poll(() => salesOnServer(shop), UPLOAD).toEqual(['1770.00']);
  const owed = (await shop.owner.get('/customers')).find(({ name }: Answer) => name === 'Sana').balance;
  // The 500 owed before and the 1,770 of this sale. Charging the sale twice would give 4,040.
  expect(Number(owed)).toBe(2270);
  expect(await salesOnDevice(till)).toBe(1);
});

/** From now on the device can't store its book, until it is told otherwise. */
const setStorage = (page: Page, works: boolean) =>
  page.evaluate((isWhole) => {
    const { transaction } = IDBDatabase.prototype;
    const kept = globalThis as { wholeStorage?: typeof transaction };
    // Kept at the first call only. Without this, a second call would take the wrapper for the real
    // method, and storage could not be made to work again.
    kept.wholeStorage ??= transaction;
    const whole = kept.wholeStorage;
    IDBDatabase.prototype.transaction = function (...names) {
      const opened = whole.apply(this, names);
      // Only writing to this one database fails. Reading it and all other databases go on as
      // usual.
      const fails = !isWhole && this.name === 'dodevav-canonical' && names[1] === 'readwrite';
      // The count is the first request of the transaction, and its answer aborts everything queued
      // behind it. The page thus sees a transaction that opened normally and failed later, not a
      // call that throws.
      if (fails) opened.objectStore('database').count().onsuccess = () => opened.abort();
      return opened;
    };
  }, works);

test('what is scanned while a sale is being stored stands on the next bill, also where the sale ends amid a code', async ({
  shop,
}) => {
  await stockShop(shop);
  const till = await openCounter(shop);
  await ringUp(till);
  await till.locator('#posTender').fill('1770');
  await till.evaluate(() => {
    // Events made by a script write no text by themselves. So each key is announced first, and its
    // character is added by hand where an input has the focus and the page did not cancel the
    // event. The focus is read anew for each key, since an answer to one key may move it.
    const type = (keys: readonly string[]) => {
      for (const key of keys) {
        const field = document.activeElement;
        const isWritten = field?.dispatchEvent(new KeyboardEvent('keydown', { key, bubbles: true, cancelable: true }));
        if (isWritten && field instanceof HTMLInputElement && key !== 'Enter') field.value += key;
      }
    };
    const watching = new MutationObserver(() => {
      if (!document.getElementById('posSaleDone')) return;
      // Watching ends before the typing starts, because the typing changes the page and would
      // otherwise set this off again.
      watching.disconnect();
      type([...'CE5', 'Enter']);
    });
    // The watch begins before the click, so the end of the sale can't slip past it.
    watching.observe(document.body, { childList: true, subtree: true });
    document.querySelector<HTMLElement>('#posComplete')?.click();
    // One whole code comes right after the click, in the same task. Of a second code the first two
    // letters come now, and CE5 with Enter as the confirmation appears. Two bags on the next bill
    // make 3,540.
    type([...'RICE5', 'Enter', ...'RI']);
  });
  await till.getByText('Complete Sale · 3,540.00').waitFor();
  // Both fields are empty, so no part of a code was left in the search or went into the cash.
  expect([await till.locator('#posQ').inputValue(), await till.locator('#posTender').inputValue()]).toEqual(['', '']);
  expect(await salesOnDevice(till)).toBe(1);
});

test('who taps on Complete Sale and loses the page at once has sold, or has the bill again; who puts the phone away has sold it, once', async ({
  shop,
}) => {
  await stockShop(shop);
  const till = await openCounter(shop, { width: 360 });
  // The page may ask before it is left. Accepting lets the reload go through.
  till.on('dialog', (question) => question.accept());
  const lines = () => till.locator('#posLines').textContent();
  // The page is reloaded in the same task as the tap, and in the second round 30 milliseconds
  // later, when the sale may be partly done.
  for (const after of [0, 30]) {
    await ringUp(till);
    await till.locator('#posTender').fill('1770');
    // A moment after its last change, the bill is on disk.
    const kept = () => till.evaluate(() => ZarlenCommandDrafts?.loadCommandState('counter-held-bills'));
    // Exactly one held bill with one line. The tap comes after this, so there is something to come
    // back if the sale is cut off.
    await expect.poll(kept).toMatchObject([{ cart: [{}] }]);
    // A sale of the first round stays on the server, so the second round counts from here.
    const before = (await salesOnServer(shop)).length;
    const loaded = till.waitForEvent('load');
    await till.evaluate((ms) => {
      document.querySelector<HTMLElement>('#posComplete')?.click();
      if (ms === 0) location.reload();
      else setTimeout(() => location.reload(), ms);
    }, after);
    await loaded;
    await showCounter(till);
    const outcome = async () => [(await salesOnServer(shop)).length - before, await lines()];
    // No new sale and an empty bill is the one state to wait out, as the page may still be loading
    // or sending.
    await expect.poll(outcome, UPLOAD).not.toEqual([0, '']);
    // Gives a wrong outcome time to show, such as a sale that arrives although its bill came back
    // too.
    await till.waitForTimeout(1_000);
    expect([
      [1, ''],
      [0, '· 1 line'],
    ]).toContainEqual(await outcome());
    // A bill that came back is cleared, or the next ring-up would make it two bags and the wait
    // for 1,770.00 would fail.
    if (await lines()) await till.locator('#posClear').click();
  }

  await ringUp(till);
  await till.locator('#posTender').fill('1770');
  const before = (await salesOnServer(shop)).length;
  await till.evaluate(() => {
    // The tap is the last thing that the phone paints, and what waits long isn't woken.
    const { setTimeout } = window;
    // Work handed to an animation frame is dropped, and so are timers of a second or more. The
    // sale has to finish without either.
    globalThis.requestAnimationFrame = () => 0;
    Object.assign(window, { setTimeout: (work: () => void, ms = 0) => (ms < 1_000 ? setTimeout(work, ms) : 0) });
    // All in one task: Complete twice, then another product, Hold and Clear. None of them may
    // double the sale that the first tap began, or undo it.
    for (const control of ['#posComplete', '#posComplete', '[data-add]', '#posHoldBtn', '#posClear'])
      document.querySelector<HTMLElement>(control)?.click();
  });
  await expect.poll(async () => (await salesOnServer(shop)).length, UPLOAD).toBe(before + 1);
  expect(await salesOnDevice(till)).toBe(before + 1);
});

test('a sale that the device could not store keeps the till waiting, and ends as one sale', async ({ shop }) => {
  shop.expectError(/durable persistence failed|(Nothing|Not everything) was uploaded/);
  await stockShop(shop);
  const till = await openCounter(shop);
  await ringUp(till);
  await till.locator('#posTender').fill('1770');
  // Without a PIN the device keeps the book for the open page only.
  await till.evaluate(() => ZarlenBookLock?.setPin('482913'));
  await setStorage(till, false);
  await till.locator('#posComplete').click();

  const retry = till.getByRole('button', { name: 'Retry saving this sale' });
  await till.getByText('Device save is not confirmed.').waitFor();
  // These clicks are made inside the page, as Playwright's own would wait for a control that is
  // covered or disabled. Neither may start another sale or change the bill.
  await till.evaluate(() => {
    document.querySelector<HTMLElement>('#posComplete')?.click();
    document.querySelector<HTMLElement>('[data-add]')?.click();
  });
  // The storage still fails, so this retry has to end in the same message.
  await retry.click();
  await till.getByText('Device save is not confirmed.').waitFor();
  expect(await till.locator('#posLines').textContent()).toBe('· 1 line');
  // The sale is in the open database but not stored for good, and until it is, the server gets
  // nothing.
  expect([await salesOnDevice(till), await salesOnServer(shop)]).toEqual([1, []]);
  // Sent straight to the button, which need not be visible for this. An upload by hand must hold
  // the unstored sale back as well.
  await till.locator('#pushNow').dispatchEvent('click');
  await till.locator('#rcPass').fill(shop.owner.password);
  await till.locator('#rcGo').click();
  await till
    .getByText('Not everything was uploaded: the last document is not stored on this device yet.')
    .first()
    .waitFor();
  await till.keyboard.press('Escape');

  // The storage works again, and the same Retry button completes the sale that was waiting. The
  // last count shows that the attempts left one sale on the device.
  await setStorage(till, true);
  await retry.click();
  await till.getByText('Sale complete').waitFor();
  await expect.poll(() => salesOnServer(shop), UPLOAD).toEqual(['1770.00']);
  expect(await salesOnDevice(till)).toBe(1);
});

test('a sale whose page ends at once stands in the lists of the next one, with its stock, and once', async ({
  shop,
}) => {
  await stockShop(shop);
  const till = await openCounter(shop);
  await till.evaluate(() => ZarlenBookLock?.setPin('482913'));
  const lists = () => till.evaluate(() => [globalThis.D?.invoices.length, globalThis.D?.items[0]?.s]);
  // How many sales are listed and what is left of 40 bags after each round.
  for (const [sold, left] of [
    [1, '39'],
    [2, '38'],
  ]) {
    await ringUp(till);
    await till.locator('#posTender').fill('1770');
    await till.locator('#posComplete').click();
    await till.getByText('Sale complete').waitFor();
    // The page goes as soon as the sale is confirmed, without waiting for an upload or for the
    // lists to be written.
    await till.reload();
    await till.locator('#pinSheet.on #pinIn').fill('482913');
    await till.keyboard.press('Enter');
    await expect.poll(lists, UPLOAD).toEqual([sold, left]);
    await expect.poll(async () => (await salesOnServer(shop)).length, UPLOAD).toBe(sold);
    // One more sync, after the server has the sale, must not list it again or take its stock
    // twice. The lists are therefore read once and not polled.
    await till.evaluate(() => triggerSync?.());
    expect(await lists()).toEqual([sold, left]);
    // The next round types its code at the counter, so the page has to be there again.
    await till.evaluate(() => ZarlenOpeningBooks?.go?.('pos'));
    await till.locator('#posGrid [data-add]').first().waitFor();
  }
});

test('two tills that sell in the same moments never give one receipt number twice', async ({ shop }) => {
  await stockShop(shop);
  const tills = await Promise.all([openCounter(shop), openCounter(shop)]);
  // The tills take turns, first, second, first, second, so each gives two numbers while the other
  // is selling too.
  for (const till of [...tills, ...tills]) {
    await ringUp(till);
    await till.fill('#posTender', '1770');
    await till.click('#posComplete');
    await till.locator('#posSaleDone').waitFor();
    await till.keyboard.press('Escape');
  }
  const receipts = async () => (await shop.owner.get('/sales')).map(({ notes }: Answer) => notes).sort();
  // Each till counts in a series of its own, INV and INVB, both from 1043. The notes are sorted,
  // since uploads may arrive in any order.
  await expect.poll(receipts, UPLOAD).toEqual(['INV-1043', 'INV-1044', 'INVB-1043', 'INVB-1044'].map(receiptNote));
  expect(await shop.owner.get('/sales?q=invb-1044')).toHaveLength(1);
});

test('a sale of what others had sold already says so, and the till knows what is left', async ({ shop }) => {
  shop.expectError(/An unknown error occurred when fetching the script/);
  await stockShop(shop);
  const till = await openCounter(shop);
  // A device that never had all its books sells nothing without the server.
  const whole = "SELECT 1 AS n FROM settings WHERE key LIKE '%:completed-pull-v1'";
  // The connection is cut after this mark is in the database, or the till would refuse the sale.
  await expect.poll(() => till.evaluate((sql) => __ZARLEN_V6_LOCAL__?.raw().get(sql)?.n, whole), UPLOAD).toBe(1);
  await till.context().setOffline(true);
  await ringUp(till);
  await till.locator('#posTender').fill('1770');
  await till.locator('#posComplete').click();
  await till.getByText('Not now').click();
  const done = till.locator('#posSaleDone');
  await done.getByText('Keep this page open until the sale is uploaded').waitFor();

  const [{ id }] = await shop.owner.get('/products');
  // Takes all 40 bags on the server while the till, being offline, still believes in its own
  // stock.
  const items = [{ product_id: id, qty_delta: '-40' }];
  await shop.owner.post('/stock-adjustments', { reason: 'Sold at the other till', items });
  await till.context().setOffline(false);
  await done.getByText('INV-1043 was refused by the server').waitFor();
  // 40 less the 40 sold elsewhere and less the one sold here. The bag has left the shop although
  // the server refused the sale, so the till goes below zero.
  await expect.poll(() => till.evaluate(() => globalThis.D?.items[0]?.s), UPLOAD).toBe('-1');
});

test('the till sells without a connection, and sends the sales when it is back', async ({ shop }) => {
  shop.expectError(/An unknown error occurred when fetching the script/);
  await stockShop(shop);
  const till = await openCounter(shop);
  // The letterhead comes with the tax rules, without which nothing is sold. What writes a PDF comes in the first pause.
  const kept = await till.evaluate(() => Object.keys(localStorage));
  expect(kept).toContainEqual(expect.stringMatching(/^dodevav\.letterhead:/));
  // Loaded now and not in the first pause, so that the PDF further down does not depend on timing.
  await till.evaluate(() => globalThis.ZarlenAccountingPdf?.load());
  await till.context().setOffline(true);
  for (const number of ['INV-1043', 'INV-1044']) {
    await ringUp(till);
    await till.locator('#posTender').fill('1770');
    await till.locator('#posComplete').click();
    // The question comes with the first sale. The second has to go through without it.
    if (number === 'INV-1043') await till.getByText('Not now').click();
    await till.locator('#posSaleDone').getByText(number).waitFor();
  }
  await till.getByText('Keep this page open until the sale is uploaded').waitFor();
  expect(await asksBeforeLeaving(till)).toBe(true);
  const [file] = await Promise.all([
    till.waitForEvent('download'),
    till.getByRole('button', { name: 'Save PDF' }).click(),
  ]);
  expect(file.suggestedFilename()).toBe('receipt-INV-1044.pdf');
  // Nothing has arrived yet, so the two sales that follow come from the reconnection.
  expect(await salesOnServer(shop)).toEqual([]);

  await till.context().setOffline(false);
  await expect.poll(() => salesOnServer(shop), UPLOAD).toEqual(['1770.00', '1770.00']);
  // The page asks before it is left while sales are unsent, and stops once both are up.
  await expect.poll(() => asksBeforeLeaving(till)).toBe(false);
});

test('what was sold without a connection comes back as soon as there is one, also when the page was closed meanwhile', async ({
  shop,
}) => {
  shop.expectError(/ERR_FAILED/);
  await stockShop(shop);
  const till = await openCounter(shop);
  await till.evaluate(() => ZarlenBookLock?.setPin('482913'));
  await till.context().setOffline(true);
  await ringUp(till);
  await till.locator('#posTender').fill('1770');
  await till.keyboard.press('Control+Enter');
  await till.locator('#posSaleDone').waitFor();
  await till.evaluate(() => ZarlenOpeningBooks?.go?.('invoices'));
  // The return is begun and filled in offline. It can't be posted, but what was typed has to
  // survive the reload below.
  await till.locator('#invTable').getByRole('button', { name: 'Return' }).click();
  await till.getByText('You are offline. Note this down').waitFor();
  await till.getByLabel('Return quantity').fill('1');
  await till.getByLabel('Reason').fill('Damaged');
  await till.getByLabel('Can it be sold again?').selectOption('yes');
  const complete = till.getByRole('button', { name: 'Complete Return' });
  await complete.click();
  await till.getByText('Connect to the internet to post a return').waitFor();

  // True means that the book is stored, so the sale is still there after the reload.
  expect(await till.evaluate(() => ZarlenOpeningBooks?.persistNow())).toBe(true);
  // The connection comes back but uploads fail, so the server does not know the sale yet and a
  // return against it has to wait.
  await till.route('**/api/sync/push', (route) => route.abort());
  await till.context().setOffline(false);
  await till.reload();
  await till.getByRole('dialog', { name: 'Enter your PIN' }).getByLabel('PIN', { exact: true }).fill('482913');
  await till.keyboard.press('Enter');
  // Brings the return back as it was filled in before the reload. No field is typed again.
  await till.getByRole('button', { name: 'Continue' }).first().click();
  await complete.click();
  await till.getByText('INV-1043 can’t be taken back yet').waitFor();
  await till.unroute('**/api/sync/push');
  // With uploads working, the same button now succeeds, and the server ends with one sale and one
  // return.
  await complete.click();
  await till.getByText('Returned against INV-1043 · Give back 1,770.00 in cash').waitFor();
  expect(await salesOnServer(shop)).toEqual(['1770.00']);
  expect((await shop.owner.get('/returns')).total).toBe(1);
  const known = () =>
    till.evaluate(() => [globalThis.D?.items[0]?.s, __ZarlenCanonicalRead?.accountBalanceByCode('1000')]);
  // 40 less the bag sold and plus the one taken back. Selling and paying back 1,770 leaves the
  // account at 0.
  await expect.poll(known).toEqual(['40', 0]);
  await till.locator('#invTable').getByText('Returned', { exact: true }).waitFor();
});

test('a sale waits in the page when the session ends before it is sent, and goes up after the next sign-in', async ({
  shop,
}) => {
  shop.expectError(/status of 401|ERR_FAILED|sync failed/i);
  await stockShop(shop);
  const till = await openCounter(shop);
  // Keeps the sale unsent while the page stays online, so that the session can end in between.
  await till.route('**/api/sync/push', (route) => route.abort());
  await ringUp(till);
  await till.locator('#posTender').fill('1770');
  await till.locator('#posComplete').click();
  await till.locator('#posSaleDone').getByText('INV-1043').waitFor();
  // Ends the till's session but not the one that asks, so the owner can still read the server's
  // sales below.
  await shop.owner.post('/auth/sessions/end-others');
  await till.evaluate(() => ZarlenOpeningBooks?.go?.('sync'));
  await till.getByText('What you entered is kept').waitFor();
  await expect.poll(() => asksBeforeLeaving(till)).toBe(true);

  // Uploads are allowed again before the sign-in, after which the sale has to go up without
  // another press.
  await till.unroute('**/api/sync/push');
  await till.fill('#inEmail', shop.owner.email);
  await till.fill('#inPass', shop.owner.password);
  await till.press('#inPass', 'Enter');
  await expect.poll(() => salesOnServer(shop), UPLOAD).toEqual(['1770.00']);
  await expect.poll(() => asksBeforeLeaving(till)).toBe(false);
});
