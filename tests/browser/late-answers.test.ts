/*
 * Plays a person who goes on typing and tapping while the app still waits for its answers, and
 * checks that the keys, taps and figures end up where that person meant them. The tests first
 * bring the server into a known state, then open a page, and only after that slow down the paths
 * they care about. Two means do the slowing: a fixed delay for answers that come late, and a gate
 * that the test itself opens when the order of events must be certain. Double taps are sent as raw
 * mouse events, and one function runs inside the page to watch whether its buttons move. Where the
 * server's records matter, they are read back through its API, so that a screen that merely looks
 * right isn't enough.
 */
import type { Locator, Page } from 'playwright-core';
import { expect } from 'vitest';
import { businessDay, type Shop, test } from './harness.ts';

/** As on the line of a village. */
const LATE_MS = 700;

/**
 * Each matching request waits by itself, so several that are sent together also come back
 * together. A route works from its registration on: what the page loaded before that was not
 * slowed.
 */
const answerLate = (page: Page, path: string) =>
  page.route(path, async (route) => {
    // The wait lies before the request goes on, so the server hears of it late as well. With
    // `fallback`, routes that were registered earlier for the same address still have their say.
    await new Promise((go) => setTimeout(go, LATE_MS));
    await route.fallback();
  });

/** At the speed of a hand. */
const type = ({ keyboard }: Page, text: string) => keyboard.type(text, { delay: 150 });

/**
 * The comparison runs in the page, where the focused element is known. It waits for the field to
 * exist, so it can be polled for one that is about to appear.
 */
const hasFocus = (field: Locator) => field.evaluate((at) => at === document.activeElement);

/**
 * A tax rate of 0 keeps a bill's total equal to the prices: one Brown sugar makes 120.00. Both
 * goods carry "sugar" in their names, so that a search for it finds more than one. The day comes
 * from the server's clock, since that may differ from the clock of the test.
 */
async function stock({ owner, server }: Shop) {
  const day = server.now().toISOString().slice(0, 10);
  await owner.post('/tax/rates', { tax_code: 'STD', rate_percent: '0', valid_from: day });
  const goods = { opening_qty: '20', purchase_price: '50' };
  await owner.post('/products', { name: 'Brown sugar', selling_price: '120', ...goods });
  await owner.post('/products', { name: 'White sugar', selling_price: '100', ...goods });
}

/**
 * Gives one pair of total and paid amount for each sale, so one comparison also tells how many
 * sales there are. A tender of 2000 for a bill of 500 is expected as 500.00 paid, since the change
 * isn't part of it.
 */
const paid = async ({ owner }: Shop) =>
  (await owner.get('/sales')).map((sale: { total_exact: string; paid: string }) => [sale.total_exact, sale.paid]);

// Three kinds of late answer are tried while cash is typed: the creation of an item, a search that
// finds several, and a search that finds nothing. The last part scans a code that is unknown.
test('the staff’s till: cash that is typed while a new item or a search is on its way is the cash', async ({
  shop,
}) => {
  await stock(shop);
  const till = await shop.open({ as: await shop.server.hire(shop.owner, 'manager') });
  await till.locator('#sideNav a').first().waitFor();
  await till.evaluate(() => location.assign('#/pos'));
  await till.locator('.till [data-product]').first().waitFor();
  // Slowed only now that the goods are on show, so that opening the till takes no longer. The
  // pattern covers both the search and the creation of a product, with or without a query.
  await answerLate(till, '**/api/products*');
  const [search, tender] = [till.locator('.till [name="search"]'), till.locator('.till [name="tender"]')];

  await search.click();
  // Four keys at 150 ms take about 600 ms, less than LATE_MS. Enter is thus pressed before an
  // answer to anything that these keys asked for can be there.
  await type(till, 'Lamp');
  await till.keyboard.press('Enter');
  // Nothing in stock is called Lamp, so the till asks for the price of a new item. Keys that were
  // sent before this field has the focus would land elsewhere.
  await expect.poll(() => hasFocus(till.locator('[name="newPrice"]'))).toBe(true);
  await type(till, '500');
  await till.keyboard.press('Enter');
  // The new item is still on its way to the server here, and the cash is typed during that wait.
  await tender.click();
  await type(till, '1000');
  await till.getByText('Complete Sale · 500.00').waitFor();
  // The item is on the bill by now. The pause leaves time for a late change of focus or a
  // redrawing to do its harm before the two fields are read.
  await till.waitForTimeout(500);
  expect([await tender.inputValue(), await search.inputValue()]).toEqual(['1000', '']);

  // Several have this in their names; nothing has the other.
  for (const [sought, told] of [
    ['sugar', 'Not on the bill: sugar'],
    ['soap', 'No active product matching "soap"'],
  ] as const) {
    // Empties the field of the word before, or the second round would search for both words in
    // one.
    await search.fill('');
    await type(till, sought);
    await till.keyboard.press('Enter');
    await tender.click();
    // The old amount is selected so that typing replaces it. Otherwise 2000 would be added to the
    // 1000 that stands there.
    await tender.selectText();
    await type(till, '2000');
    // The message proves that the late answer has arrived. Read any earlier, the cash would be
    // right without having been put to the test.
    await till.getByText(told).waitFor();
    expect(await tender.inputValue()).toBe('2000');
  }
  // The bill still holds the lamp alone, as neither search added anything: 2000 given less 500 due
  // leaves 1,500.00 to return.
  await till.keyboard.press('Control+Enter');
  await till.getByText('Change to return: PKR 1,500.00').waitFor();
  expect(await paid(shop)).toEqual([['500.00', '500.00']]);

  // A code that nothing has begins a new item, which the next scan finds.
  await till.getByRole('button', { name: 'New sale' }).click();
  const code = '8961006010010';
  // Thirteen digits and Enter, each pressed and let go, are sent without waiting for one another.
  // They go out in their order but far faster than a hand types, as from a scanner.
  await Promise.all([...code, 'Enter'].flatMap((key) => [till.keyboard.down(key), till.keyboard.up(key)]));
  await till.fill('[name="newName"]', 'Candle');
  await till.fill('[name="newPrice"]', '35');
  await till.keyboard.press('Enter');
  await till.getByText('Complete Sale · 35.00').waitFor();
  // Looked up by name, the product must bear the scanned code. The list has to hold exactly one,
  // so a second Candle would fail as well.
  expect(await shop.owner.get('/products?q=Candle')).toMatchObject([{ barcode: code }]);
});

// Brown sugar at 120 and a new lamp at 380 make 500. The sale is asked for before the lamp is
// there, and again once the cash is typed.
test('the owner’s till: a sale waits for the new item that is being entered, and cash that is typed meanwhile is the cash', async ({
  shop,
}) => {
  await stock(shop);
  const till = await shop.open();
  await till.locator('#dodevaVhell:not(.locked)').waitFor();
  await till.evaluate(() => ZarlenOpeningBooks?.go?.('pos'));
  await till.locator('#posGrid').getByRole('button', { name: 'Add Brown sugar' }).click();
  await till.getByText('Complete Sale · 120.00').waitFor();
  // Here it is the download of the book that is late, not the search as at the staff's till. It is
  // slowed only after the first item is on the bill.
  await answerLate(till, '**/api/sync/pull*');
  const tender = till.locator('#posTender');

  await till.locator('#posQ').click();
  await type(till, 'Lamp');
  // Until the device has the whole book, the same item may be on its way.
  await expect
    .poll(async () => {
      await till.keyboard.press('Enter');
      return hasFocus(till.locator('#form-newPrice'));
    })
    .toBe(true);
  await type(till, '380');
  await till.keyboard.press('Enter');
  // Who presses too soon types the cash while the press waits for the item.
  await till.locator('#posComplete').click();
  // The press on the line above is not followed by a wait for its result, so the cash is typed
  // while that press is still pending.
  await tender.click();
  // Four keys at 400 ms take about 1.6 seconds, more than twice LATE_MS, so late answers arrive
  // between the digits and not just before or after them.
  await till.keyboard.type('1000', { delay: 400 });
  expect(await tender.inputValue()).toBe('1000');
  await till.locator('#posComplete').click();
  await till.getByText('Sale complete').waitFor();
  // One pair means that two presses made one sale, and 500.00 that both items are in it. It is
  // polled because the till can say that the sale is complete before the server has it.
  await expect.poll(() => paid(shop)).toEqual([['500.00', '500.00']]);
});

// Covers two things on the list of bills: an answer that has been overtaken by a later request,
// and a second tap at the same spot as the first.
test('whoever asks for another record before the first has come gets that one alone, and a second tap closes nothing', async ({
  shop,
}) => {
  const { owner } = shop;
  const { id: party_id } = await owner.post('/suppliers', { name: 'Landlord' });
  const accounts = await owner.get('/accounts');
  const { id: account_id } = accounts.find(({ type }: { type: string }) => type === 'Expense');
  const items = [{ account_id, description: 'Rent', quantity: '1', unit_price: '1000' }];
  const dates = { issue_date: businessDay(), due_date: businessDay() };
  const first = await owner.post('/bills', { party_id, ...dates, items });
  // The same bill once more, so that the two differ in their numbers only, and the title of the
  // dialog tells which of them was opened.
  await owner.post('/bills', { party_id, ...dates, items });
  const page = await shop.open({ as: await shop.server.hire(owner, 'manager'), path: '/app.html#/bills' });
  const row = (number: string) => page.getByRole('row', { name: number }).getByRole('button', { name: 'Open bill' });
  const dialogs = page.locator('#overlay-root [role="dialog"] h2');

  // Just the first bill is slowed. The second overtakes it, though it is asked for later.
  await answerLate(page, `**/api/bills/${first.id}`);
  // The listener has to stand before the click, or a quick response could be missed. It is awaited
  // further down.
  const late = page.waitForResponse(`**/api/bills/${first.id}`);
  await row('SBILL-000001').click();
  await row('SBILL-000002').click();
  await page.getByRole('dialog', { name: 'Edit Bill SBILL-000002' }).waitFor();
  await (await late).finished();
  // The answer has come in full by now. This pause gives the page time to act on it, so that a
  // second dialog would be seen if there were one.
  await page.waitForTimeout(LATE_MS);
  expect(await dialogs.allInnerTexts()).toEqual(['Edit Bill SBILL-000002']);
  // The overtaken answer must not be reported as an error either.
  expect(await page.locator('#toasts').innerText()).toBe('');
  await page.keyboard.press('Escape');

  const post = page.getByRole('button', { name: 'Post bill' }).first();
  // Measured once, before any dialog lies above the button. The taps that follow hit this same
  // point, whatever is there by then. Without a box they would go to 5, 5, and the wait for the
  // question would fail.
  const { x, y } = (await post.boundingBox()) ?? { x: 0, y: 0 };
  const tap = () => page.mouse.click(x + 5, y + 5);
  await tap();
  await dialogs.getByText('Post this bill to GL?').waitFor();
  await tap();
  // The second tap falls beside the question that the first one opened. Coming so soon it belongs
  // to a double tap, and must not count as a wish to close the question.
  expect(await dialogs.count()).toBe(1);
  await page.waitForTimeout(LATE_MS);
  // After the pause the same tap at the same point is a deliberate one, and does close the
  // question.
  await tap();
  await dialogs.waitFor({ state: 'detached' });
});

/** One after the other, before a slow phone has heard the first. */
async function tapAtOnce(page: Page, first: Locator, second: Locator): Promise<void> {
  // It has stopped moving by then.
  await first.click({ trial: true });
  // The first click keeps the page's only thread busy for 300 ms. Nothing can be drawn in that
  // time, so the second tap is made on what the person still sees. Listening in the capture phase
  // on `window` puts this before handlers further down, and `once` leaves the second click
  // unhindered.
  await page.evaluate(() => {
    const halt = () => {
      for (const began = performance.now(); performance.now() - began < 300; );
    };
    window.addEventListener('click', halt, { capture: true, once: true });
  });
  // Raw events of the browser's protocol can be sent without waiting for the page to deal with the
  // one before. This needs a Chromium browser.
  const browser = await page.context().newCDPSession(page);
  const presses = [];
  for (const control of [first, second]) {
    // Both places are measured before anything is pressed. The second tap therefore goes to where
    // its control was, even if the first tap changes the page.
    const { x, y, width, height } = (await control.boundingBox()) ?? { x: 0, y: 0, width: 0, height: 0 };
    const place = { x: x + width / 2, y: y + height / 2, button: 'left', clickCount: 1 } as const;
    presses.push({ ...place, type: 'mousePressed' } as const, { ...place, type: 'mouseReleased' } as const);
  }
  // Sent together in the order press, release, press, release. Awaited one by one, the second tap
  // could come only after the halt was over.
  await Promise.all(presses.map((press) => browser.send('Input.dispatchMouseEvent', press)));
}

test('whoever closes a receipt and taps the next goods before a slow phone shows them has them on the bill', async ({
  shop,
}) => {
  await stock(shop);
  const manager = await shop.server.hire(shop.owner, 'manager');
  const till = await shop.open({ as: manager, path: '/app.html#/pos' });
  const goods = till.locator('.till [data-product]').first();
  await goods.click();
  await till.locator('[data-tender]').first().click();
  await till.locator('[data-complete]').click();
  // The goods lie behind the receipt, and the tap on them arrives before the receipt has visibly
  // gone. That tap is meant, unlike the second one of a double tap, and has to count.
  await tapAtOnce(till, till.getByRole('button', { name: 'New sale' }), goods);
  // Whichever sugar comes first fits, since 100.00 and 120.00 both begin with 1.
  await till.getByText(/^Complete Sale · 1/).waitFor();
});

test('whoever taps twice to close a dialog presses nothing in the one behind it', async ({ shop }) => {
  const manager = await shop.server.hire(shop.owner, 'manager');
  const page = await shop.open({ as: manager, path: '/app.html#/expenses' });
  await page.getByRole('button', { name: 'Add Expense' }).first().click();
  const form = page.getByRole('dialog', { name: 'Add Expense' });
  const cancel = form.getByRole('button', { name: 'Cancel' });
  await cancel.waitFor();
  // Opens a second dialog above the form. Its button is the one that gets both taps.
  await page.keyboard.press('F1');
  const close = page.getByRole('button', { name: 'Got it' });
  // Stretches the form's Cancel button out behind the upper dialog. A second tap that fell through
  // would then hit it and close the form, so the count at the end would show it.
  await cancel.evaluate((button) => {
    button.style.cssText = 'position: fixed; inset: 0';
  });
  await tapAtOnce(page, close, close);
  await close.waitFor({ state: 'detached' });
  expect(await form.count()).toBe(1);
});

test('who taps twice beside the menu of a phone closes it, and reaches nothing behind it', async ({ shop }) => {
  const manager = await shop.server.hire(shop.owner, 'manager');
  const page = await shop.open({ as: manager, width: 360, path: '/app.html#/expenses' });
  const add = page.getByRole('button', { name: 'Add Expense' }).first();
  // Hovering scrolls the button into view and waits until it stands still, so the box measured
  // next is the one that holds later.
  await add.hover();
  const { x, y, width, height } = (await add.boundingBox()) ?? { x: 0, y: 0, width: 0, height: 0 };
  // The list of clicks stays in the page and is reached through a handle, so it goes on filling
  // until its length is read at the end.
  const pressed = await add.evaluateHandle((button) => {
    const presses: Event[] = [];
    button.addEventListener('click', (press) => presses.push(press));
    return presses;
  });
  await page.locator('#app #menuBtn').click();
  // Six pixels inside the button's right edge and at half its height: a point that is beside the
  // menu and above the button at once. The click goes to the backdrop only if nothing covers it
  // there.
  await page.locator('#sidebarBackdrop').click({ position: { x: x + width - 6, y: y + height / 2 } });
  // The second click of a double click, once the page behind is there.
  await add.hover({ position: { x: width - 6, y: height / 2 } });
  // A click count of 2 marks this as the second half of a double click. The hover before it has
  // waited until the button itself would receive the pointer.
  await page.mouse.down({ clickCount: 2 });
  await page.mouse.up({ clickCount: 2 });
  expect(await pressed.evaluate(({ length }) => length)).toBe(0);
});

test('a browser that tells the time of a tap by another clock loses none', async ({ shop }) => {
  const manager = await shop.server.hire(shop.owner, 'manager');
  const page = await shop.open({ as: manager, path: '/app.html#/expenses' });
  // Each reading of `timeStamp` makes a new event, takes its time and subtracts 3,600,000 ms,
  // which is one hour. A tap compared with the page's own clock thus seems an hour old, and would
  // be lost if its age decided whether it counts.
  await page.evaluate((hour) => {
    const made = Object.getOwnPropertyDescriptor(Event.prototype, 'timeStamp')?.get;
    Object.defineProperty(Event.prototype, 'timeStamp', { get: () => made?.call(new Event('tap')) - hour });
  }, 3_600_000);
  const dialog = page.getByRole('dialog', { name: 'Add Expense' });
  await page.getByRole('button', { name: 'Add Expense' }).first().click();
  await dialog.getByRole('button', { name: 'Cancel' }).click();
  await dialog.waitFor({ state: 'detached' });
  // Opening the form once more shows that a tap still works right after a dialog has closed.
  await page.getByRole('button', { name: 'Add Expense' }).first().click();
  await dialog.waitFor();
});

test('what is typed before a form has come stands in its first field, whole', async ({ shop }) => {
  const manager = await shop.server.hire(shop.owner, 'manager');
  const page = await shop.open({ as: manager, path: '/app.html#/expenses' });
  await page.getByText('No expenses').first().waitFor();
  // Slowed only once the empty list is shown, so the form's own requests are the ones that wait.
  await answerLate(page, '**/api/**');
  await page.getByRole('button', { name: 'Add Expense' }).first().click();
  // Seven characters at 150 ms take about 1050 ms. An answer that is 700 ms late comes at about
  // the fifth, so the amount is typed partly before and partly after it.
  await type(page, '1250.75');
  const amount = page.getByRole('dialog', { name: 'Add Expense' }).getByLabel('Amount *');
  await expect.poll(() => amount.inputValue()).toBe('1250.75');
});

test('what is typed right after “New Item” names that item, and searches for nothing', async ({ shop }) => {
  await shop.owner.post('/products', { name: 'Tea', selling_price: '120' });
  const page = await shop.open({ as: shop.owner, path: '/app.html#/sales/new' });
  await page.locator('.new-sale [data-product]').first().waitFor();
  await answerLate(page, '**/api/**');
  await page.locator('#newSaleProduct').click();
  // About 600 ms of typing, which is over before a request that the click sent can be answered.
  await type(page, 'Lamp');
  const name = page.getByRole('dialog', { name: 'Add Product' }).getByLabel('Product name *');
  await expect.poll(() => name.inputValue()).toBe('Lamp');
  // The letters must not have gone to the search field in the meantime.
  expect(await page.locator('#prodSearch').inputValue()).toBe('');
});

test('who chooses one type of business after another has the last on the server, too', async ({ shop }) => {
  const page = await shop.open();
  await page.waitForFunction(() => globalThis.__ZARLEN_V6_LOCAL__ && globalThis.D?.accounts.length);
  await page.evaluate(() => ZarlenOpeningBooks?.go?.('settings'));
  await answerLate(page, '**/api/modules**');
  // Returns once the server has answered the request that carries this very type. The listener is
  // set up before the click, and requests without a body are passed over. The click is dispatched
  // directly, so the control needn't be in view.
  const choose = async (type: string) => {
    const stored = page.waitForResponse((answer) => answer.request().postDataJSON()?.business_type === type);
    await page.dispatchEvent(type === 'service' ? '#bizSvc' : '#bizMfg', 'click');
    await stored;
  };
  // Set up before the first choice, because the request it waits for may go out while that choice
  // is still being stored.
  const modules = page.waitForRequest('**/api/modules**');
  await choose('manufacturing');
  // Those of the first are still on their way.
  await modules;
  await choose('service');
  expect((await shop.owner.get('/settings')).business_type).toBe('service');
});

/** Ends when the figures are those of the ledger. Gives what lay elsewhere by then than when it could first be tapped. */
async function movedOnHome(): Promise<string[]> {
  // Keeps the last place of each control and the texts of those that were found elsewhere later.
  // The first sight of a control sets its place and can't count as a move.
  const places = new Map<unknown, number>();
  const moved = new Set<string>();
  for (let left = 20; left > 0; ) {
    await new Promise((done) => setTimeout(done, 50));
    // A page that hasn't been painted, or still slides in, stands nowhere yet.
    await new Promise((done) => requestAnimationFrame(() => setTimeout(done)));
    // Without such a page the left side is `undefined`, which isn't 0 either, so this also skips
    // the time before there is one. Skipped rounds don't count towards the 20.
    if (document.querySelector('.page.on')?.getAnimations().length !== 0) continue;
    // Only rounds with the ledger's figures on show count down. With 50 ms each, the watch goes on
    // for at least a second after they have come.
    if (document.querySelector('#dashSource.is-ledger')) left -= 1;
    for (const button of document.querySelectorAll<HTMLElement>('#zarlenRoot :is(button, a, [tabindex="0"])')) {
      const { x, y, width } = button.getBoundingClientRect();
      // What has no width, begins below the window or is invisible can't be tapped yet, so its
      // place isn't recorded.
      if (width === 0 || y > innerHeight || !button.checkVisibility({ visibilityProperty: true })) continue;
      // Those are drawn anew with what is known by then.
      const key = button.closest('#dailyHome') ? button.dataset.value : button;
      // Packs both coordinates into one number: x 16 and y 200 give 2,000,016. The tolerance of 3
      // thus allows three pixels sideways, while even one pixel up or down makes 10,000.
      const place = x + 10_000 * y;
      if (Math.abs((places.get(key) ?? place) - place) > 3) moved.add(button.textContent);
      places.set(key, place);
    }
  }
  return [...moved];
}

test.for([360, 1280] as const)(
  'at %i px nothing on Home moves while rights, notes and figures come',
  async (width, { shop }) => {
    const place = { country_code: 'PK', subdivision: 'Punjab', registration_status: 'unconfigured' };
    const owner = await shop.server.signUp(place);
    await owner.post('/customers', { name: 'Ayesha', opening_balance: '1250.50' });
    // A page other than the app comes first, so that the delay is in place before the app sends
    // its first request.
    const page = await shop.open({ as: owner, width, path: '/offline-fallback.html' });
    await answerLate(page, '**/api/**');
    await page.goto('/app.html');
    // The function is sent to the page as text, so it can use nothing from this module.
    expect(await page.evaluate(movedOnHome)).toEqual([]);
    await page.getByRole('button', { name: 'Answer now' }).waitFor();
    // Who comes back finds the note in its place among the others.
    await page.reload();
    expect(await page.evaluate(movedOnHome)).toEqual([]);
  },
);

test('goods that are found only once their price is typed keep that price', async ({ shop }) => {
  const { owner } = shop;
  await owner.post('/modules/enable', { modules: ['workshop', 'services', 'inventory'] });
  const add = (name: string) => owner.post('/products', { name, selling_price: '700' });
  // A list that is longer than this is searched.
  for (let at = 0; at <= 40; at += 1) await add(`Bolt ${at}`);
  // Bolt 0 to Bolt 40 are 41 goods, and this is the one that the form must search for.
  await add('Zinc sheet');
  const manager = await shop.server.hire(owner, 'manager');
  const page = await shop.open({ as: manager, path: '/app.html#/job-cards' });
  // In a large shop the form begins with the first thousand.
  await page.route('**/api/products?pageSize=1000*', async (route) => {
    // The real answer is taken and just this one product removed, so the form opens without
    // knowing it and finds it only through the search.
    const response = await route.fetch();
    const goods: { name: string }[] = await response.json();
    await route.fulfill({ response, json: goods.filter(({ name }) => name !== 'Zinc sheet') });
  });
  await answerLate(page, '**/api/products?*q=*');

  await page.getByRole('button', { name: 'New workshop work order' }).first().click();
  await page.getByRole('button', { name: 'Add part line' }).click();
  const part = page.getByRole('group', { name: 'Part 1' });
  await part.getByRole('searchbox').click();
  await page.keyboard.type('Zinc');
  const price = part.getByLabel('Unit price');
  await price.click();
  // Typed while the search is still under way. The product's own price is 700, which must not
  // replace this when the product arrives.
  await page.keyboard.type('655.5');
  await part.getByLabel('Quantity').click();
  // Waiting for the choice to show makes sure that the late answer has been applied before the
  // price is read.
  await expect.poll(() => part.locator('select').first().locator(':checked').textContent()).toBe('Zinc sheet');
  expect(await price.inputValue()).toBe('655.5');
});

/** Keeps the answers back until the function that it gives is called. */
async function hold(page: Page, path: string): Promise<() => void> {
  let release = () => {};
  // The function given to a promise runs at once, so `release` is already the real one when it is
  // returned. After its call, later requests pass without a wait.
  const released = new Promise<void>((done) => {
    release = done;
  });
  await page.route(path, async (route) => {
    await released;
    await route.fallback();
  });
  return release;
}

test('who chooses another bank account before the entries of the first have come sees those of the second', async ({
  shop,
}) => {
  const { owner } = shop;
  const open = (name: string, code: string) =>
    owner.post('/bank-accounts', { name, code, opening_balance: '500', opening_balance_date: businessDay() });
  // Opened one after the other, as each `await` ends before the next begins.
  const [first, second] = [await open('Meezan', '1015'), await open('Alfalah', '1016')];
  const manager = await shop.server.hire(owner, 'manager');
  const page = await shop.open({ as: manager, path: '/app.html#/reconciliation' });
  await page.locator('#recStmtBalance').fill('500');
  // Only the entries of the first account are held, so those of the second can overtake them.
  const release = await hold(page, `**/api/bank-accounts/${first.id}/register*`);
  for (const { id } of [first, second]) {
    await page.locator('#recBankSelect').selectOption(id);
    await page.getByRole('button', { name: 'Show Entries' }).click();
  }
  await page.getByText('Opening balance of Alfalah').waitFor();
  release();

  // The list of the second is refreshed meanwhile.
  const releaseAgain = await hold(page, `**/api/bank-accounts/${first.id}/register*`);
  await page.locator('#recBankSelect').selectOption(first.id);
  await page.getByRole('button', { name: 'Show Entries' }).click();
  await page.getByRole('button', { name: 'Refresh list' }).click();
  await page.getByText('The list is up to date').waitFor();
  releaseAgain();
  // Refreshing the list must not discard the entries that were asked for before it.
  await page.getByText('Opening balance of Meezan').waitFor();
});

test('returns can be tapped only once it is known whether requests stand above them', async ({ shop }) => {
  const { owner } = shop;
  const { id: product_id } = await owner.post('/products', { name: 'Tea', opening_qty: '9', purchase_price: '50' });
  const items = [{ product_id, qty: '1', unit_price: '90' }];
  const { id: sale_id } = await owner.post('/sales', { payment_method: 'cash', items });
  await owner.post('/returns', { sale_id, return_date: businessDay(), items: [{ product_id, qty: '1' }] });
  const page = await shop.open({ as: await shop.server.hire(owner, 'manager'), path: '/app.html#/expenses' });
  await page.getByText('No expenses').first().waitFor();
  // The gate stands before the page of returns is opened, so the list can be there while the
  // answer about requests is certainly missing.
  const release = await hold(page, '**/api/correction-approvals');
  await page.evaluate(() => location.assign('#/returns'));
  const reverse = page.locator('[data-returns]').getByText('Reverse', { exact: true });
  // Waits for the button to be in the document, whether visible or not. Otherwise the next check
  // would also pass with no button at all.
  await reverse.waitFor({ state: 'attached' });
  expect(await reverse.isVisible()).toBe(false);
  release();
  await reverse.waitFor();
});
