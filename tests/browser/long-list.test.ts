/*
 * Drives long lists in a browser (stock, chart of accounts, till, customer choice, a register) and
 * checks that they behave as if whole while, except in print, only a part of them is in the
 * document. The stock tests start with openStock, which puts goods straight into the page's D and
 * has the page draw them; scrollTo then moves #main and tells which codes can be seen. A change
 * from elsewhere is played by altering D, sending zarlen:remote-change and calling go again, in
 * that order. Bounds on the number of elements are loose; codes, focus and places are compared
 * closely.
 */
import type { Page } from 'playwright-core';
import { expect } from 'vitest';
import { test } from './harness.ts';
import { openScreen } from './screen-kit.ts';

const ITEMS = 20_000;

/**
 * Shows the stock of a large shop, whose goods came in any order. Some of their names take two lines. The server is said to have
 * them and their opening stock: otherwise they would be sent, and come back as they were then.
 */
async function openStock(page: Page, items = ITEMS): Promise<void> {
  await page.locator('#dodevaVhell:not(.locked)').waitFor();
  await page.evaluate((count) => {
    for (let place = 0; place < count; place += 1) {
      // 7919 is a prime that divides neither 20,000 nor 1,000, so the codes from 1 to count come
      // up once each, out of order: with 20,000 goods the first are 1, 7920, 15839 and 3758. A
      // count that is a multiple of 7919 would repeat some codes and leave others out.
      const at = ((place * 7919) % count) + 1;
      const code = String(at).padStart(5, '0');
      const n = `Item ${code}${at % 7 === 0 ? ' with a name for which there is too little room on one line' : ''}`;
      D?.items.push({ c: code, n, s: at % 90, k: '12.50', p: '15', g: 'General', sy: 'now', so: 'now' });
    }
    ZarlenOpeningBooks?.go?.('stock');
  }, items);
  // The smallest code in the first row and the largest in the last show that the page has sorted
  // the goods and knows of all of them. Playwright also calls a row visible when it lies outside
  // the viewport, so neither wait needs scrolling.
  await page.locator('#stkTable tr:first-child [data-code="00001"]').waitFor();
  await page.locator(`#stkTable tr:last-child [data-code="${String(items).padStart(5, '0')}"]`).waitFor();
}

const elements = (page: Page) => page.evaluate(() => document.querySelectorAll('#stkTable *').length);

/** Scrolls to a part of the way, and gives the codes of the rows that are in sight then. */
const scrollTo = (page: Page, part: number) =>
  page.evaluate(async (share) => {
    const main = document.getElementById('main');
    // A share of 1 aims below the last possible position; the browser then stops at the end.
    main?.scrollTo(0, main.scrollHeight * share);
    // Rows for the new position may be drawn some frames after the scroll. Measured at once, the
    // list could still show the old ones.
    for (let frame = 0; frame < 6; frame += 1) await new Promise((resolve) => requestAnimationFrame(resolve));
    const { top = 0, bottom = 0 } = main?.getBoundingClientRect() ?? {};
    const rows = [...document.querySelectorAll<HTMLElement>('#stkTable [data-edit]')].filter((button) => {
      const place = button.getBoundingClientRect();
      // What is measured is the edit button of a row. It counts if just a part of it shows, but
      // not if it only touches the edge of #main.
      return place.bottom > top && place.top < bottom;
    });
    return rows.map(({ dataset }) => Number(dataset.code));
  }, part);

// 901: without columns, beside the menu.
test.for([1280, 901, 360] as const)('20,000 rows on a screen of %d pixels', async (width, { shop }) => {
  const page = await shop.open();
  await page.setViewportSize({ width, height: width === 360 ? 740 : 800 });
  await openStock(page);
  // The jumps go down, back up and then to the very end, so rows have to be drawn in both
  // directions. At 0.25 the first code in sight should be near 5,000: 4,901 to 5,099 will do.
  for (const [part, about] of [
    [0, 1],
    [0.5, ITEMS / 2],
    [0.25, ITEMS / 4],
    [1, ITEMS],
  ] as const) {
    const rows = await scrollTo(page, part);
    const first = rows[0] ?? 0;
    // The codes must run on without a gap, a repeat or a swap: if the first is 5003, the next are
    // 5004 and 5005. An empty list would pass here, which is why the number of rows is checked as
    // well.
    expect(rows).toEqual(rows.map((_, at) => first + at));
    expect(rows.length).toBeGreaterThan(4);
    expect(Math.abs(first - about)).toBeLessThan(100);
    // With all 20,000 rows drawn there would be at least 20,000 elements, so this bound fails as
    // soon as the list is drawn whole.
    expect(await elements(page)).toBeLessThan(5000);
  }
});

test('a phone shows the chart of accounts as far as it sees it, and a moment later whole; what is in sight doesn’t move', async ({
  shop,
}) => {
  const page = await shop.open({ width: 360 });
  await page.locator('#dodevaVhell:not(.locked)').waitFor();
  // The server's own follow those that every business has.
  await expect.poll(() => page.evaluate(() => D?.accounts.length)).toBeGreaterThan(40);
  const [drawn, height, accounts] = await page.evaluate(() => {
    // Counting within the same call as go sees what was drawn at once, before a later frame or
    // timer can add the rest.
    ZarlenOpeningBooks?.go?.('coa');
    const rows = document.querySelectorAll('#coaTable [data-acc] td:first-child').length;
    return [rows, document.getElementById('main')?.scrollHeight ?? 0, D?.accounts.length ?? 0];
  });
  expect(drawn).toBeLessThan(10);
  // Rows not yet drawn must already take up their room, about 40 pixels or more each. Otherwise
  // the scrollbar would jump as they arrive.
  expect(height).toBeGreaterThan(accounts * 40);
  await page.evaluate(() => document.getElementById('main')?.scrollTo(0, 1e6));
  const last = page.locator('#coaTable [data-acc]').last();
  await last.filter({ hasText: 'Suspense' }).waitFor();
  // The place is noted before the wait for the remaining rows. Those are filled in above the last
  // one, so wrongly reserved heights would push it away by more than the 5 pixels allowed.
  const place = (await last.boundingBox())?.y ?? 0;
  await expect.poll(() => page.locator('#coaTable [data-acc] td:first-child').count()).toBe(accounts);
  expect(Math.abs(((await last.boundingBox())?.y ?? 0) - place)).toBeLessThan(5);
});

test('who turns the phone reads on at the same row of a long list', async ({ shop }) => {
  const page = await shop.open({ width: 360 });
  await openStock(page);
  const [first = 0] = await scrollTo(page, 0.5);
  const look = () =>
    page.evaluate(() => {
      // The point (200, 150) lies within the screen both at 360 by 740 and at 880 by 360. If no
      // row is there the code becomes NaN, and the comparison below fails.
      const row = document.elementFromPoint(200, 150)?.closest('tr');
      const code = Number(row?.querySelector<HTMLElement>('[data-code]')?.dataset.code);
      return { code, height: document.getElementById('main')?.scrollHeight ?? 0 };
    });
  for (const [width, height] of [
    [880, 360],
    [360, 740],
  ] as const) {
    const before = await look();
    await page.setViewportSize({ width, height });
    // All rows have their new height.
    await expect.poll(async () => Math.abs((await look()).height / before.height - 1)).toBeGreaterThan(0.1);
    // Both turns are compared with the row from before the first, so small shifts may not add up
    // to 15 rows.
    expect(Math.abs((await look()).code - first)).toBeLessThan(15);
  }
});

test('who works in a long list by keyboard loses neither place nor focus, and finds any row', async ({ shop }) => {
  const page = await shop.open();
  await openStock(page);
  const focused = () => page.evaluate(() => (document.activeElement as HTMLElement)?.dataset.code);
  const [middle = 0] = await scrollTo(page, 0.5);
  await page.locator(`[data-edit][data-code="${middle + 3}"]`).focus();
  await page.evaluate((at) => {
    const item = D?.items.find(({ c }) => Number(c) === at);
    // Opening stocks are at most 89, so 4,321 can appear in no other row, and its cell proves that
    // the change was drawn.
    if (item) item.s = 4321;
    // Something has changed elsewhere.
    dispatchEvent(new CustomEvent('zarlen:remote-change'));
    ZarlenOpeningBooks?.go?.('stock');
  }, middle + 3);
  await page.getByRole('cell', { name: '4,321', exact: true }).waitFor();
  expect(await focused()).toBe(String(middle + 3));

  // The focused row is now far out of sight but has to stay in the document, or Tab would start
  // from somewhere else. One Tab goes one row on: 150 of them lead from middle + 3 to middle +
  // 153.
  await scrollTo(page, 0);
  for (let at = 0; at < 150; at += 1) await page.keyboard.press('Tab');
  expect(await focused()).toBe(String(middle + 153));

  await page.keyboard.press('Control+f');
  await page.keyboard.type('19873');
  await expect.poll(() => page.locator('#stkTable [data-edit]').count()).toBe(1);
  await page.keyboard.press('Control+a');
  await page.keyboard.press('Delete');
  await page.getByRole('row', { name: 'Item 00001' }).waitFor();
});

test('all rows of a long list are printed', async ({ shop }) => {
  const page = await shop.open();
  await openStock(page, 1000);
  await page.evaluate(() => {
    // Listeners on one target run in the order in which they were added, so this one counts after
    // those the page had already put on the window. The number is kept on the body to be read once
    // the PDF is done.
    addEventListener('beforeprint', () => {
      document.body.dataset.printed = String(document.querySelectorAll('#stkTable [data-edit]').length);
    });
  });
  await page.pdf();
  expect(await page.evaluate(() => document.body.dataset.printed)).toBe('1000');
  // After printing, the list must shrink again instead of keeping its 1,000 rows.
  await expect.poll(() => page.locator('#stkTable [data-edit]').count()).toBeLessThan(300);
});

test('when all goods have changed, those out of sight follow by themselves, and none is printed as it was', async ({
  shop,
}) => {
  const page = await shop.open();
  await openStock(page, 1000);
  const rows = page.locator('#stkTable [data-edit]');
  await expect.poll(() => rows.count()).toBeGreaterThan(20);
  const change = (isPrinted: boolean) =>
    page.evaluate((prints) => {
      for (const item of D?.items ?? []) item.n += '*';
      dispatchEvent(new CustomEvent('zarlen:remote-change'));
      ZarlenOpeningBooks?.go?.('stock');
      if (prints) dispatchEvent(new Event('beforeprint'));
      // Two stars mark a name changed twice. A row left over from the first change ends in one and
      // isn't counted, so 1,000 means that the print handler brought even rows out of sight up to
      // date within this same call.
      return [...document.querySelectorAll('#stkTable bdi')].filter(({ textContent: name }) => name?.endsWith('**'))
        .length;
    }, isPrinted);
  await change(false);
  await expect
    .poll(async () => (await rows.count()) - (await page.locator('#stkTable bdi', { hasText: /\*$/ }).count()))
    .toBe(0);
  expect(await change(true)).toBe(1000);
});

test('goods that move up at the till take neither the tap nor the Enter that was meant for their neighbour', async ({
  shop,
}) => {
  const page = await shop.open();
  await page.locator('#dodevaVhell:not(.locked)').waitFor();
  await page.evaluate(() => {
    for (let at = 1; at <= 1000; at += 1)
      D?.items.push({ c: `G${at}`, n: `Item ${at}`, s: 90, k: '12.50', p: '15', g: 'General', sy: 'now', so: 'now' });
    ZarlenOpeningBooks?.go?.('pos');
  });
  const third = page.locator('[data-add="G3"]');
  /** The first of the goods leaves the menu on another device. */
  const drop = () =>
    page.evaluate(() => {
      // Goods already dropped are passed over: the first call takes G1, the second G2.
      const first = D?.items.find(({ arch }) => !arch);
      if (first) first.arch = 1;
      dispatchEvent(new CustomEvent('zarlen:remote-change'));
      ZarlenOpeningBooks?.go?.('pos');
    });
  const bill = () =>
    page.locator('#posCart [data-inc]').evaluateAll((all) => all.map((one) => one.getAttribute('data-inc')));
  await third.hover();
  await page.mouse.down();
  await drop();
  // The mouse button is released only after the list has been redrawn. G4 has then moved to where
  // G3 was pressed; the bill may gain G3 or nothing, but not G4.
  await page.locator('[data-add="G1"]').waitFor({ state: 'detached' });
  await page.mouse.up();
  expect(await bill()).not.toContain('G4');
  await third.focus();
  await drop();
  await page.locator('[data-add="G2"]').waitFor({ state: 'detached' });
  await page.keyboard.press('Enter');
  await expect.poll(bill).toEqual(['G3']);
});

test('one of 5,000 customers is found, chosen and put back, on the bill and in a form', async ({ shop }) => {
  const page = await shop.open();
  await page.locator('#dodevaVhell:not(.locked)').waitFor();
  await page.evaluate(() => {
    for (let at = 1; at <= 5000; at += 1)
      D?.customers.push({ c: `CUST-${at}`, n: `Customer ${at}`, p: `0300 ${at + 10_000}`, sy: 'now' });
    ZarlenOpeningBooks?.go?.('pos');
  });
  await page.locator('[data-cmode="credit"]').click();
  const customer = page.locator('#posCust');
  expect(await customer.locator('option').count()).toBeLessThan(210);
  await page.locator('[data-narrows="posCust"]').fill('customer 4321');
  expect(await customer.inputValue()).toBe('CUST-4321');
  await page.locator('[data-narrows="posCust"]').fill('');
  expect(await customer.inputValue()).toBe('CUST-4321');
  // Who goes to the list finds more to look through; what was found lies open, and a tap takes what it hits.
  await customer.focus();
  expect(await customer.locator('option').count()).toBeGreaterThan(200);
  // This fits 1,111 customers (4, 40 to 49, 400 to 499 and 4000 to 4999), so the choice is made by
  // a click on one option and not by the search alone.
  await page.locator('[data-narrows="posCust"]').fill('customer 4');
  await customer.locator('option[value="CUST-41"]').click();
  expect(await customer.inputValue()).toBe('CUST-41');

  await page.locator('#zarlenFab').dispatchEvent('click');
  await page.locator('#createSheet').getByRole('button', { name: 'Receive money' }).dispatchEvent('click');
  const party = page.locator('#form-party');
  await party.waitFor();
  // Customer 4999 has the number 0300 14999; the dash typed here must not keep it from being
  // found.
  await page.locator('[data-narrows="form-party"]').fill('0300 14-999');
  expect(await party.inputValue()).toBe('CUST-4999');
  // As a draft, an undo or a spoken entry does it.
  const chosen = await party.evaluate((select: HTMLSelectElement) => {
    // A plain select has nothing selected once it is given a value that none of its options has.
    // The list was just narrowed to another customer, yet 3777 has to be chosen with its name.
    select.value = 'CUST-3777';
    return select.selectedOptions[0]?.text;
  });
  expect(chosen).toContain('Customer 3777');
});

test('a register of 3,000 records stays where it is when one of them has changed', async ({ shop }) => {
  const page = await openScreen(shop, '');
  await page.evaluate(async () => {
    const { definePage, openRegister, recordTable, rowAction, rowActions, unavailable } = kit;
    const rows = Array.from({ length: 3000 }, (_, at) => ({ id: String(at), name: `Bill ${at}` }));
    const table = recordTable<{ id: string; name: string }>('Bills', [
      { title: 'Bill', cell: ({ name }) => name },
      { title: 'Actions', cell: () => rowActions(rowAction('pay', 'Pay')) },
    ]);
    const bills = definePage(async (place) => {
      const list = openRegister(place, place.root, {
        // The same row objects are handed out at each read, so the name that pay changes is still
        // changed after the reload.
        read: async () => ({ rows }),
        draw: table.draw,
        empty: () => ({ icon: 'file', title: 'No bills' }),
        failure: unavailable('file', 'Bills unavailable'),
        actions: {
          async pay(bill) {
            bill.name += ' is paid';
            await list.reload();
          },
        },
      });
      await list.load();
    });
    const view = document.getElementById('view');
    if (view) await bills(view, new URLSearchParams());
  });
  await page.evaluate(() => window.scrollTo(0, document.documentElement.scrollHeight / 2));
  const bill = page.locator('[data-record="1502"]');
  // press focuses the button before it sends Enter. The reload redraws the row, and the focus must
  // still be in record 1502 afterwards.
  await bill.getByRole('button', { name: 'Pay' }).press('Enter');
  await bill.getByText('Bill 1502 is paid').waitFor();
  expect(await page.evaluate(() => document.activeElement?.closest('tr')?.dataset.record)).toBe('1502');
  const place = await bill.boundingBox();
  expect(place?.y).toBeGreaterThan(0);
  expect(place?.y).toBeLessThan(800);
  expect(await page.getByRole('row').count()).toBeLessThan(300);
});
