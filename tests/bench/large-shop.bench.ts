import { readFile } from 'node:fs/promises';
import type { CDPSession, Page } from 'playwright-core';
import { test } from 'vitest';
import { serveBuilt } from '../browser/built-server.ts';
import { openShop, type Shop } from '../browser/harness.ts';
import { slowToCheapPhone } from './cheap-phone.ts';
import { type Figure, median, mostAndAll } from './figures.ts';
import { barcodeOf, largeShop, SALES } from './large-shop.ts';
import { appears, longestWait, press, tap, timeToSee, typeAsScanner, waitsOf, watchPage } from './stopwatch.ts';

const PIN = '482913';
const TRIES = 7;
const SALES_IN_A_ROW = 200;
/** Nobody measures longer; what was sold by then tells enough. */
const LONGEST_ROW_MS = 180_000;
const MB = 2 ** 20;

/**
 * One device halts for a moment where another one doesn't: its browser tidies its memory, or the machine has something else to do.
 * What counts is the middle one of three.
 */
const DEVICES = 3;
const UNLOCKS = 3;

/** `phoneLimit` where the cheap phone has another one. */
type Note = (figure: string, value: number, limit: number, phoneLimit?: number) => void;

/** What grows with the years of a shop. All else has one limit for all. */
interface Limits {
  readonly whole: number;
  readonly download: number;
  readonly unlock: number;
  readonly tab: number;
}

const SHOPS = [
  ['a large shop', 1, { whole: 30, download: 40, unlock: 1, tab: 300 }],
  ['a shop of five years', 6, { whole: 60, download: 160, unlock: 1.5, tab: 600 }],
] as const;
const MACHINES = [
  ['laptop', 1280],
  ['phone', 360],
] as const;

/** What people do in a large shop, on a laptop and on a cheap phone. */
test.for(
  SHOPS.flatMap(([name, times, limits]) => MACHINES.map((machine) => [name, ...machine, times, limits] as const)),
)('%s on a %s', { timeout: 3_600_000 }, async ([name, machine, width, times, limits], ctx) => {
  const isPhone = machine === 'phone';
  const values = new Map<string, Omit<Figure, 'figure'> & { all: number[] }>();
  const note: Note = (what, value, limit, phoneLimit) => {
    const figure = times > 1 ? `${what} (${name})` : what;
    const known = values.get(figure)?.all ?? [];
    values.set(figure, { limit, ...(phoneLimit && { 'phone limit': phoneLimit }), all: [...known, value] });
    // It takes minutes: whoever waits sees how far it has come.
    console.log(`${machine}: ${figure}: ${Math.round(value * 10) / 10} (limit ${(isPhone && phoneLimit) || limit})`);
  };

  // As the server that people run: long reads of one page don't hold up what another asks for.
  const { shop, close } = await openShop(await largeShop(times), { serve: serveBuilt });
  ctx.onTestFinished(close);
  for (let device = 0; device < DEVICES; device += 1) {
    // People's devices keep the application, and the browser has it compiled when it is opened again.
    const look = { width, touch: isPhone, keepsApplication: true };
    const page = await shop.open({ signedIn: false, path: 'about:blank', ...look });
    page.setDefaultTimeout(600_000);
    const browser = await page.context().newCDPSession(page);
    if (isPhone) await slowToCheapPhone(page, browser);
    await watchPage(page);
    await page.goto('/app.html');
    const sold = device * SALES_IN_A_ROW;
    await measure(shop, page, browser, sold, { note, sales: SALES * times, limits });
    if (device === DEVICES - 1) await measureMemory(page, browser, sold + SALES_IN_A_ROW, { note, limits });
    await measureMorning(page, isPhone, { note, limits });
    await page.context().close();
  }
  ctx.task.meta.figures = [...values].map(([figure, { all, ...limits }]): Figure => {
    const value = median(all);
    console.log(`${machine}, the middle one: ${figure}: ${Math.round(value * 10) / 10}`);
    return { figure, [machine]: value, ...limits };
  });
});

/** `sold` counts the goods that are sold out. */
async function measure(
  shop: Shop,
  page: Page,
  browser: CDPSession,
  sold: number,
  { note, sales, limits }: { note: Note; sales: number; limits: Limits },
): Promise<void> {
  const downloaded = await countBytes(browser);
  const { goods, whole } = await signIn(shop, page, sales);
  note('First sign-in: first goods at the till, s', goods / 1000, 2, 3);
  note('… the whole book is there, s', whole / 1000, limits.whole);
  note('… longest wait of a tap meanwhile, ms', await longestWait(page), 100);
  note('… downloaded, MB', downloaded() / MB, limits.download);

  note('Setting a PIN, s', (await setPin(page)) / 1000, 1);
  await page.getByText('The books on this device are sealed.').waitFor();
  for (let at = 0; at < UNLOCKS; at += 1) {
    await page.reload();
    await type(page, '#pinSheet.on #pinIn', PIN);
    await longestWait(page);
    note('Unlock: the till takes a tap, s', (await unlock(page)) / 1000, limits.unlock, 2);
    note('… longest wait of a tap, ms', await longestWait(page), 50);
    // A second tap right behind the first one counts as the same.
    await page.waitForTimeout(500);
    await press(page.locator('#posClear'));
  }

  const scans: number[] = [];
  for (let at = 0; at < TRIES; at += 1) scans.push(await scan(page, browser, sold + at));
  note('A scan to the item on the bill, ms', median(scans), 50, 150);
  note('… at worst, ms', Math.max(...scans), 100, 500);
  note('A customer is chosen to what he owes, ms', await chooseCustomers(page), 100);

  const times = await sellInARow(page, browser, sold);
  note('A sale, from its item to its receipt: the first ten, ms', median(times.slice(0, 10)), 300, 500);
  note('… the last ten, ms', median(times.slice(-10)), 300, 500);
  note('… sales in a row, in three minutes at most', times.length, SALES_IN_A_ROW);

  for (const [what, act] of [
    ['Selling', sellByTaps],
    ['From page to page by the bottom bar', walkThroughPages],
  ] as const) {
    // A laptop has no bottom bar.
    if (act === walkThroughPages && !(await page.locator('.botnav').isVisible())) continue;
    const [most, all] = mostAndAll(await waitsOf(page, () => act(page)));
    note(`${what}: three taps of four are painted within, ms`, most, 200);
    note(`${what}: the slowest tap, ms`, all, 500);
  }

  const pages = [
    ['Dashboard', 'dashboard', '.kpis:not([aria-busy])'],
    ['Stock & Items', 'stock', '#stkTable tbody tr'],
    ['Sales Invoices', 'invoices', '#invTable tbody tr'],
    ['Journal Entries', 'journal', ':is(#jvTable tbody tr, .mobile-journal)'],
    ['Settings', 'settings', 'h1'],
    ['Point of Sale', 'pos', '#posGrid [data-add]'],
    ['Cash & Bank', 'cashbook', '#cashTable .total'],
    ['Chart of Accounts', 'coa', '#coaTable [data-led]'],
    ['Account Ledger', 'ledger', '#ledTable [data-entry]'],
    ['Debtors', 'debtors', '#debTable [data-led]'],
  ] as const;
  for (const [name, id, content] of pages) {
    note(`${name} opens, ms`, await open(page, id, content), 300);
    if (id !== 'stock') continue;
    await longestWait(page);
    await scroll(page);
    note('… longest wait while it scrolls, ms', await longestWait(page), 50);
  }
  for (const [name, key] of REPORTS) note(`${name} opens, ms`, await openReport(page, key), 500);
  note('The form "Receive money" opens, ms', await openForm(page), 300);
}

/** Behind all else: a browser that was made to tidy its memory does so again and again while the next pages open. */
async function measureMemory(
  page: Page,
  browser: CDPSession,
  sold: number,
  { note, limits }: { note: Note; limits: Limits },
): Promise<void> {
  const used = async () => {
    await browser.send('HeapProfiler.collectGarbage');
    return (await browser.send('Runtime.getHeapUsage')).usedSize;
  };
  await open(page, 'pos', '#posGrid [data-add]');
  const before = await used();
  await sellInARow(page, browser, sold);
  note('Memory that as many more sales have taken, MB', ((await used()) - before) / MB, 10);
  note('Memory of the tab then, MB', (await memoryOfTab(page)) / MB, limits.tab);
}

/** What the system counts for the page and its workers: a phone ends the largest first. Told on Linux alone. */
async function memoryOfTab(page: Page): Promise<number> {
  const browser = await page.context().browser()?.newBrowserCDPSession();
  const { processInfo = [] } = (await browser?.send('SystemInfo.getProcessInfo')) ?? {};
  const sizes = processInfo.map(async ({ id, type }) => {
    const told = type === 'renderer' ? await readFile(`/proc/${id}/smaps_rollup`, 'utf8').catch(() => '') : '';
    return 1024 * Number(/^Pss: +(\d+)/m.exec(told)?.[1] ?? 0);
  });
  return Math.max(...(await Promise.all(sizes)));
}

/** As most people come in: the browser was closed overnight, and has nothing ready that a reloaded page still has. */
async function measureMorning(before: Page, isPhone: boolean, { note, limits }: { note: Note; limits: Limits }) {
  const page = await before.context().newPage();
  await before.close();
  page.setDefaultTimeout(600_000);
  if (isPhone) await slowToCheapPhone(page, await page.context().newCDPSession(page));
  await watchPage(page);
  await page.goto('/app.html');
  await type(page, '#pinSheet.on #pinIn', PIN);
  await longestWait(page);
  note('Unlock in a browser that was closed: the till takes a tap, s', (await unlock(page)) / 1000, limits.unlock, 2);
  note('… longest wait of a tap then, ms', await longestWait(page), 50);
}

/** Counts what the server answers from now on, as it goes over the line. */
async function countBytes(browser: CDPSession): Promise<() => number> {
  let bytes = 0;
  browser.on('Network.loadingFinished', ({ encodedDataLength }) => {
    bytes += encodedDataLength;
  });
  await browser.send('Network.enable');
  return () => bytes;
}

/** As fast as people do. Meanwhile the page finishes its start. */
const type = (page: Page, field: string, text: string) => page.locator(field).pressSequentially(text, { delay: 80 });

async function signIn({ owner }: Shop, page: Page, sales: number) {
  const { server_seq: head } = await owner.get('/sync/status');
  await page.locator('#authCard:not(.restoring) #inEmail').fill(owner.email);
  // The driver's own script for this comes into the page now, not while the book does: that took a phone a third of a second.
  await page.waitForFunction(() => true);
  await type(page, '#inPass', owner.password);
  await longestWait(page);
  const began = performance.now();
  await page.locator('#inPass').press('Enter');
  await appears(page, '#dodevaVhell:not(.locked)');
  await page.evaluate(() => ZarlenOpeningBooks?.go?.('pos'));
  await appears(page, '#posGrid [data-add]:not([aria-disabled])');
  const goods = performance.now() - began;
  await page.waitForFunction(
    ([least, latest]) => (D?.invoices.length ?? 0) >= least && (ZarlenDB?.db?.cursor() ?? 0) >= latest,
    [sales, Number(head)] as const,
    { polling: 250 },
  );
  return { goods, whole: performance.now() - began };
}

async function setPin(page: Page): Promise<number> {
  await page.evaluate(() => ZarlenOpeningBooks?.go?.('sync'));
  await press(page.getByRole('button', { name: 'Set a PIN for this device' }).filter({ visible: true }));
  for (const field of ['#pinIn', '#pinIn2']) await page.locator(field).fill(PIN);
  return timeToSee(page, '#pinSheet:not(.on)', () => press(page.locator('#pinGo')));
}

/** To the item on the bill, tapped as soon as there is one. */
async function unlock(page: Page): Promise<number> {
  const began = performance.now();
  await page.keyboard.press('Enter');
  await appears(page, '#dodevaVhell:not(.locked)');
  // Behind the PIN stands the page that the person was on.
  await page.evaluate(() => document.querySelector('#p-pos.on') ?? ZarlenOpeningBooks?.go?.('pos'));
  await tap(page, '#posGrid [data-add]:not([aria-disabled])');
  await appears(page, '#posCart [data-inc]');
  return performance.now() - began;
}

/** Each is another item. */
function scan(page: Page, browser: CDPSession, at: number): Promise<number> {
  const { barcode, sku } = barcodeOf(at);
  return timeToSee(page, `#posCart [data-inc="${sku}"]`, async () => {
    await typeAsScanner(browser, barcode);
    await page.keyboard.press('Enter');
  });
}

async function chooseCustomers(page: Page): Promise<number> {
  await press(page.locator('[data-cmode="credit"]'));
  const times: number[] = [];
  for (let at = 1; at <= TRIES; at += 1) {
    const choose = () => page.locator('#posCust').selectOption({ index: at });
    times.push(await timeToSee(page, '#posCredit .totals__row', choose));
  }
  await press(page.locator('[data-cmode="walkin"]'));
  // Nobody leaves an open bill without being asked.
  await press(page.locator('#posClear'));
  return median(times);
}

const open = (page: Page, id: string, content: string) =>
  timeToSee(page, `#p-${id}.on:not([style*="opacity: 0"]) ${content}`, () =>
    page.locator(`#side [data-go="${id}"]`).first().dispatchEvent('click'),
  );

/** Each asks the device book another question. */
const REPORTS = [
  ['Trial Balance', 'tb'],
  ['Debtors Ageing', 'ar-age'],
  ['Sales Summary', 'sale-sum'],
  ['Sales by Item', 'sale-item'],
  ['General Ledger', 'gl'],
] as const;

async function openReport(page: Page, key: string): Promise<number> {
  await open(page, 'reports', '[data-rep]');
  return timeToSee(page, '#p-report.on #repTable tbody tr', () =>
    page.locator(`#repHub [data-rep="${key}"]`).dispatchEvent('click'),
  );
}

const scroll = (page: Page) =>
  page.evaluate(async () => {
    for (let at = 1; at <= 20; at += 1) {
      document.getElementById('main')?.scrollTo(0, at * 2000);
      await new Promise((resolve) => requestAnimationFrame(resolve));
    }
  });

async function openForm(page: Page): Promise<number> {
  await page.locator('#zarlenFab').dispatchEvent('click');
  const tile = page.locator('#createSheet').getByRole('button', { name: 'Receive money' });
  const time = await timeToSee(page, '#formSheet.on input', () => tile.dispatchEvent('click'));
  await press(page.locator('#formSheet').getByRole('button', { name: 'Cancel' }));
  await page.locator('#formSheet:not(.on)').waitFor({ state: 'attached' });
  return time;
}

/** Another item each time, since no stock lasts for all; for cash. */
async function sellInARow(page: Page, browser: CDPSession, first: number): Promise<number[]> {
  const end = performance.now() + LONGEST_ROW_MS;
  const times: number[] = [];
  while (times.length < SALES_IN_A_ROW && performance.now() < end) {
    const act = async () => {
      await scan(page, browser, first + times.length);
      // To the cash, and from there to the finished sale.
      await page.keyboard.press('Control+Enter');
      await page.keyboard.insertText('50000');
      await page.keyboard.press('Control+Enter');
    };
    times.push(await timeToSee(page, '#posSaleDone', act, 'first'));
    await tap(page, '#posSaleDone .btn--primary');
  }
  return times;
}

/** Nobody taps the next thing before they have seen what the last one did. */
const LOOK_MS = 500;
const ROUNDS = 8;

/** Sells as people without a scanner do: two goods, one of them twice, for cash. */
async function sellByTaps(page: Page): Promise<void> {
  const goods = '#posGrid [data-add]:not([aria-disabled])';
  const taps = [goods, `${goods}:not(.chosen)`, '#posCart [data-inc]', '#posQuickCash [data-tender]', '#posComplete'];
  await open(page, 'pos', goods);
  for (let sale = 0; sale < ROUNDS; sale += 1) {
    for (const next of [...taps, '#posSaleDone .btn--primary']) {
      await tap(page, next);
      await page.waitForTimeout(LOOK_MS);
    }
  }
}

async function walkThroughPages(page: Page): Promise<void> {
  const entries = await page.locator('.botnav [data-go]').evaluateAll((all) => all.map(({ dataset }) => dataset.go));
  for (let round = 0; round < ROUNDS; round += 1) {
    for (const id of entries) {
      await tap(page, `.botnav [data-go="${id}"]`);
      await page.waitForTimeout(2 * LOOK_MS);
    }
  }
}
