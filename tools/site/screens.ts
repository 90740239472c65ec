/*
 * Builds the application, runs its server on a temporary folder, fills a sample shop through the
 * HTTP API and photographs it with Chromium. For each wanted entry of PICTURES, photograph opens
 * one browser context per language and theme, lets the entry's function prepare the page, waits
 * until it stands still, and writes a PNG that shrink compresses in place. The share previews come
 * last, because they embed phone pictures from the same folder. The looks share one server and one
 * shop, which main takes down at the end, also when a picture fails.
 */
import { type ChildProcess, execFile, spawn } from 'node:child_process';
import { randomUUID } from 'node:crypto';
import { once } from 'node:events';
import { mkdir, mkdtemp, readFile, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { createInterface } from 'node:readline';
import { promisify } from 'node:util';
import { type Browser, chromium, type Page } from 'playwright-core';
import { build } from '../build.ts';
import { chromiumPath } from '../chromium.ts';
import { PlainError } from '../plain-error.ts';

/**
 * Takes the pictures of the website anew, from the application as it is: `npm run screens`, or with the names of a few.
 * They show a sample shop that lives only as long as this runs. Look at them before you commit them.
 */

const FOLDER = 'public/assets/screens';

type Shown = (page: Page) => Promise<void>;

/** What is on each picture, and in which languages it is taken. */
const PICTURES: Readonly<Record<string, { languages: readonly string[]; show: Shown }>> = {
  'dashboard-phone': { languages: ['en', 'ur'], show: (page) => open(page, 'dashboard') },
  'pos-phone': { languages: ['en', 'ur'], show: fillBill },
  'khata-phone': { languages: ['en', 'ur'], show: (page) => open(page, 'parties') },
  'sold-phone': { languages: ['en', 'ur'], show: sell },
  'offline-phone': { languages: ['en', 'ur'], show: sellOffline },
  'signup-phone': { languages: ['en'], show: signUp },
  'reminder-phone': { languages: ['en', 'ur'], show: remind },
  'dashboard-desktop': { languages: ['en'], show: (page) => open(page, 'dashboard') },
  'pos-desktop': { languages: ['en'], show: fillBill },
  'trial-balance-phone': { languages: ['en', 'ur'], show: showTrialBalance },
  'trial-balance-desktop': { languages: ['en', 'ur'], show: showTrialBalance },
};

/**
 * Sizes in CSS pixels. photograph multiplies them by the device scale, so a phone file is 780 ×
 * 1688 pixels (factor 2) and a desktop file 1920 × 1200 (factor 1.5).
 */
const SCREENS = { phone: { width: 390, height: 844 }, desktop: { width: 1280, height: 800 } };

/**
 * An empty list takes every picture. The previews are redrawn either way, from whatever
 * dashboard-phone files the folder then holds.
 */
export default async function main(asked: string[]) {
  const folder = await mkdtemp(join(tmpdir(), 'zarlen-screens-'));
  const [executablePath] = await Promise.all([chromiumPath(), build(), mkdir(FOLDER, { recursive: true })]);
  const server = await start(folder);
  const browser = await chromium.launch({ executablePath });
  try {
    const shop = await openShop(server.url);
    for (const [name, { languages, show }] of Object.entries(PICTURES)) {
      if (asked.length > 0 && !asked.includes(name)) continue;
      // For dashboard-phone this gives the endings '', '-dark', '-ur' and '-ur-dark'. English and
      // light add nothing to the name, and drawPreview relies on that when it reads its pictures.
      const looks = languages.flatMap((language) => [
        { language, theme: 'light' as const, ending: language === 'en' ? '' : `-${language}` },
        { language, theme: 'dark' as const, ending: language === 'en' ? '-dark' : `-${language}-dark` },
      ]);
      await Promise.all(
        looks.map(({ ending, ...look }) =>
          photograph(browser, shop, { file: `${FOLDER}/${name}${ending}.png`, name, show, ...look }),
        ),
      );
    }
    for (const preview of PREVIEWS) await drawPreview(browser, preview);
  } finally {
    // The order matters: the server must have exited before its data folder is removed, or it
    // could still be writing there.
    await browser.close();
    server.process.kill();
    await once(server.process, 'exit');
    await rm(folder, { recursive: true, force: true });
  }
}

/**
 * One file to take. The ending of name picks the screen, so it must be the key in PICTURES,
 * without language or theme.
 */
interface Picture {
  file: string;
  name: string;
  language: string;
  theme: 'light' | 'dark';
  show: Shown;
}

async function photograph(browser: Browser, shop: Shop, { file, name, language, theme, show }: Picture) {
  const isPhone = name.endsWith('-phone');
  // A context has its own cookies and storage, so looks taken at the same time can't change each
  // other's language or login.
  const device = await browser.newContext({
    baseURL: shop.url,
    viewport: isPhone ? SCREENS.phone : SCREENS.desktop,
    deviceScaleFactor: isPhone ? 2 : 1.5,
    colorScheme: theme,
    reducedMotion: 'reduce',
    timezoneId: 'Asia/Karachi',
  });
  // Runs before the page's own scripts at every navigation, so the language is already there when
  // the application starts. With the property gone, a test such as 'serviceWorker' in navigator is
  // false.
  await device.addInitScript((chosen) => {
    Reflect.deleteProperty(Navigator.prototype, 'serviceWorker');
    localStorage.setItem('dodevav.language', chosen);
  }, language);
  // Requests of a context share its cookies with its pages, so the page opened next is logged in
  // without going through the form.
  await device.request.post('/api/auth/login', { data: shop.account });
  const page = await device.newPage();
  page.setDefaultTimeout(90_000);
  await page.goto('/app.html');
  await page.locator('#dodevaVhell:not(.locked)').waitFor();
  // Until the device has the whole book.
  await page.waitForFunction(() => {
    const status = globalThis.__ZarlenCanonicalRead?.snapshotStatus();
    return status?.ready && !status.partial;
  });
  // As a new owner finds it.
  if (isPhone) await page.evaluate(() => globalThis.ZarlenInterfaceMode?.set('simple'));
  await show(page);
  // Nobody's mouse lies over a phone.
  await page.mouse.move(0, 0);
  await standStill(page);
  await page.screenshot({ path: file });
  await device.close();
  await shrink(file);
}

/** Until every figure is there, passing messages are gone, and nothing has changed for a second and a half. */
async function standStill(page: Page) {
  // The loop runs inside the page. With the last change at 2000 ms it ends at the first look from
  // 3500 ms on, provided isComing finds nothing; any change in between starts the wait again.
  await page.evaluate(async () => {
    const isComing = () =>
      document.querySelector('#toast.on, #toasts > *, .page.on :is([aria-busy="true"], [data-coming])');
    let last = performance.now();
    const changes = new MutationObserver(() => {
      last = performance.now();
    });
    changes.observe(document.body, { subtree: true, childList: true, characterData: true, attributes: true });
    while (isComing() || performance.now() - last < 1500) await new Promise((done) => setTimeout(done, 100));
    changes.disconnect();
  });
}

async function open(page: Page, id: string) {
  // A dispatched event needs no visible target, unlike click, so this also works where the side
  // menu is hidden.
  await page.locator(`#side [data-go="${id}"]`).first().dispatchEvent('click');
  await page.locator(`#p-${id}.on`).waitFor();
  await standStill(page);
  await page.locator('.storage-advice-close').evaluateAll((all) => {
    for (const button of all) if (button instanceof HTMLElement) button.click();
  });
}

/** A bill in the making. */
async function fillBill(page: Page) {
  await open(page, 'pos');
  // The names must match GOODS, as the buttons are found by their text. At one piece per click the
  // bill comes to 1650 + 2 × 145 + 460 + 290 = 2690.
  for (const name of ['Basmati rice 5 kg', 'Sugar 1 kg', 'Sugar 1 kg', 'Tea 190 g', 'Milk 1 litre']) {
    await page.locator('.page.on button', { hasText: name }).first().click();
  }
}

const PREVIEWS = [
  { ending: '', look: 'letter-spacing: -0.03em', words: 'Sell.<br>Keep khata.<br>Know your profit.' },
  { ending: '-ur', look: 'direction: rtl; line-height: 1.5', words: 'بل بنائیں۔<br>کھاتہ لکھیں۔<br>منافع جانیں۔' },
];

/** What others see when somebody shares a link to the website. */
async function drawPreview(browser: Browser, { ending, look, words }: (typeof PREVIEWS)[number]) {
  const read = async (path: string) => `data:image/png;base64,${await readFile(`public/assets/${path}`, 'base64')}`;
  // The same 1200 × 630 that the head in template.ts declares for og:image.
  const page = await browser.newPage({ viewport: { width: 1200, height: 630 } });
  await page.setContent(`<style>
    body { position: relative; overflow: hidden; height: 630px; margin: 0; padding: 72px 80px; box-sizing: border-box;
      background: radial-gradient(60% 90% at 80% 40%, #cfe6d8, #f4f7f2); color: #14201a; font: 700 76px/1.1 system-ui; }
    header { display: flex; align-items: center; gap: 18px; margin-bottom: 74px; font-size: 40px; }
    header img { width: 64px; border-radius: 16px; }
    p { width: 600px; margin: 0; ${look}; }
    aside { position: absolute; right: 84px; top: 64px; width: 330px; overflow: hidden; border: 10px solid #14201a;
      border-radius: 46px; box-shadow: 0 30px 70px rgb(20 32 26 / 30%); }
    aside img { display: block; width: 100%; }</style>
    <header><img src="${await read('korvel-icon-512.png')}">Zarlen</header>
    <p>${words}</p>
    <aside><img src="${await read(`screens/dashboard-phone${ending}.png`)}"></aside>`);
  // previewOf in template.ts builds these same names, so change them together.
  const file = `public/assets/og-image${ending}.png`;
  await page.screenshot({ path: file });
  await shrink(file);
}

/** On a phone only the Professional view has it. */
async function showTrialBalance(page: Page) {
  // photograph has put phones into the simple view, so this must come before open looks for the
  // menu entry.
  await page.evaluate(() => globalThis.ZarlenInterfaceMode?.set('professional'));
  await open(page, 'trialbalance');
}

/** The message for a customer who owes something. */
async function remind(page: Page) {
  await open(page, 'parties');
  const buttons = page.locator('.page.on').getByRole('button', { name: /^(Remind|یاد دلائیں)$/ });
  await buttons.first().click();
}

/** What somebody sees who isn't known here yet. */
async function signUp(page: Page) {
  // photograph has logged in by now; without its cookies the page is a stranger's again. The
  // language is in local storage and stays.
  await page.context().clearCookies();
  await page.goto('/app.html?auth=signup');
  await page.locator('#authCard:not(.restoring) input:visible').first().waitFor();
}

/** The bill is paid, and the next one can begin. */
async function sell(page: Page) {
  await fillBill(page);
  // The same button is pressed twice, with the sum received filled in between. 3000 covers the
  // 2690 that fillBill puts together.
  await page.locator('#posComplete').click();
  await page.locator('#posTender').fill('3000');
  await page.locator('#posComplete').click();
}

async function sellOffline(page: Page) {
  // The PIN is set while there is still a connection, and standStill lets the page finish with it
  // before the network goes.
  await page.locator('#bookPinOffer .btn').click();
  for (const field of ['#pinIn', '#pinIn2']) await page.locator(field).fill('729146');
  await page.locator('#pinGo').click();
  await standStill(page);
  await page.context().setOffline(true);
  await sell(page);
}

/** Pages have few colours, so the files get a third of their size without a difference to the eye. */
async function shrink(file: string) {
  // --force lets pngquant write over its own input. If it can't reach a quality of 80 it saves
  // nothing and exits with an error, which ends the run.
  const options = ['--force', '--strip', '--speed=1', '--quality=80-98', '--output', file, file];
  await promisify(execFile)('pngquant', options).catch((error) => {
    throw error.code === 'ENOENT' ? new PlainError('The pictures need pngquant: install it.') : error;
  });
}

interface Shop {
  url: string;
  account: { email: string; password: string };
}

async function start(folder: string): Promise<{ url: string; process: ChildProcess }> {
  // Port 0 leaves the choice to the system, so the address is known only from what the server
  // prints. That is why stdout is piped, while errors go straight to the terminal.
  const process_ = spawn(process.execPath, ['dist/server/main.js'], {
    env: { ...process.env, ZARLEN_PORT: '0', ZARLEN_DATA: join(folder, 'data') },
    stdio: ['ignore', 'pipe', 'inherit'],
  });
  for await (const line of createInterface({ input: process_.stdout })) {
    // Takes the address up to, but without, /app.html; lines without one are passed over. If the
    // output ends first, the error below is thrown.
    const url = /http:\S+(?=\/app\.html)/.exec(line)?.[0];
    if (url) return { url, process: process_ };
  }
  throw new Error('The server did not start');
}

/** A grocery in Pakistan after five weeks. */
async function openShop(url: string): Promise<Shop> {
  const account = { email: 'owner@shop.example', password: 'a long password for the pictures' };
  // fetch in Node.js keeps no cookies, so the session from the signup is carried from call to call
  // by hand.
  let cookie = '';
  async function ask<Answer>(path: string, body?: object): Promise<Answer> {
    const answer = await fetch(`${url}/api${path}`, {
      method: body ? 'POST' : 'GET',
      headers: { cookie, ...(body && { 'content-type': 'application/json' }) },
      ...(body && { body: JSON.stringify(body) }),
    });
    cookie = answer.headers.get('set-cookie')?.split(';')[0] ?? cookie;
    if (!answer.ok) throw new Error(`${path}: ${await answer.text()}`);
    return (await answer.json()) as Answer;
  }
  const add = async (path: string, body: object) => (await ask<{ id: string }>(path, { id: randomUUID(), ...body })).id;
  // The en-CA form is YYYY-MM-DD, and the fixed time zone gives the shop's date wherever this
  // runs. day(0) is today, day(35) the opening.
  const day = (back: number) =>
    new Date(Date.now() - back * 86_400_000).toLocaleDateString('en-CA', { timeZone: 'Asia/Karachi' });
  const days = 35;

  await ask('/auth/signup', {
    ...account,
    shop_name: 'Madina General Store',
    timezone: 'Asia/Karachi',
    country_code: 'PK',
    registration_status: 'not_registered',
  });
  const bank = await add('/bank-accounts', { code: '1011', name: 'Current account', opening_balance: '40000' });
  const categories = new Map<string, string>();
  const goods: { id: string; price: number; cost: number }[] = [];
  for (const [category, name, cost, price, opening_qty] of GOODS) {
    const category_id = categories.get(category) ?? (await add('/categories', { name: category }));
    categories.set(category, category_id);
    const id = await add('/products', {
      name,
      category_id,
      opening_qty: String(opening_qty),
      opening_date: day(days),
      purchase_price: String(cost),
      selling_price: String(price),
      low_stock_threshold: '10',
    });
    goods.push({ id, cost, price });
  }
  const customers: string[] = [];
  for (const [name, phone] of CUSTOMERS) customers.push(await add('/customers', { name, phone }));
  const suppliers: string[] = [];
  for (const name of ['Karim Traders', 'Punjab Flour Mills']) suppliers.push(await add('/suppliers', { name }));

  // Wraps around the 14 goods: good(170) is number 170 % 14 = 2, the sugar. The empty product only
  // satisfies the type, as the list isn't empty.
  const good = (at: number) => goods[at % goods.length] ?? { id: '', price: 0, cost: 0 };
  for (let back = days - 1; back >= 0; back -= 1) {
    // More before the weekend, as in any shop.
    const sales = 5 + ((back * 3) % 4);
    for (let at = 0; at < sales; at += 1) {
      // The steps 0, 4 and 7 stay different modulo 14, so a bill never lists a product twice. The
      // first bill 34 days back starts at 170: sugar, tea and biscuits, in quantities 1, 2 and 3.
      const first = back * 5 + at * 3;
      const items = [first, first + 4, first + 7].map((one, line) => {
        const { id, price } = good(one);
        return { product_id: id, qty: String(1 + ((at + line) % 3)), unit_price: String(price) };
      });
      const customer = customers[(back + at) % customers.length];
      const onKhata = at === 1 && back % 2 === 0 ? { customer_id: customer, payment_method: 'credit' } : {};
      await add('/sales', { sale_date: day(back), items, ...onKhata });
    }
    // Every fifth day, with the customers in turn: 33 days back gives (33 - 3) / 5 = 6, and 6 % 5
    // = 1, the second one. Taking off 3 keeps the index whole.
    if (back % 5 === 3) {
      await add('/payments', {
        party_id: customers[((back - 3) / 5) % customers.length],
        amount: '1500',
        payment_date: day(back),
      });
    }
    // Weekly, from 32 days back to 4. Seven is odd, so the two suppliers alternate, and so do the
    // even and odd places in GOODS that are restocked.
    if (back % 7 === 4) {
      const items = [0, 1, 2, 3, 4, 5].map((at) => ({
        product_id: good(back + at * 2).id,
        qty: '24',
        unit_cost: String(good(back + at * 2).cost),
      }));
      const supplier_id = suppliers[back % suppliers.length];
      await add('/purchases', { supplier_id, purchase_date: day(back), items });
      // Paid a day later, which is never in the future because back is at least 4 here. The
      // direction marks money going out; customers' payments above give none.
      await add('/payments', {
        party_id: supplier_id,
        amount: '48000',
        direction: 'disbursement',
        payment_date: day(back - 1),
      });
    }
    if (back % 7 === 2) {
      await add('/cashbook/transaction', { type: 'deposit', bank_account_id: bank, amount: '45000', date: day(back) });
    }
    // From 33 days back to 1. Since 4 % 3 is 1, the three kinds take turns, three times each.
    if (back % 4 === 1) {
      const [notes, amount] = EXPENSES[back % EXPENSES.length] ?? ['', 0];
      await add('/expenses', { amount: String(amount), payment_method: 'cash', expense_date: day(back), notes });
    }
  }
  return { url, account };
}

/**
 * Sums are in rupees, and openShop sends them as strings. The cost stays below the price in each
 * row, so that sales bring a profit.
 */
const GOODS: readonly [string, string, cost: number, price: number, opening: number][] = [
  ['Grocery', 'Basmati rice 5 kg', 1480, 1650, 60],
  ['Grocery', 'Flour 10 kg', 1120, 1240, 70],
  ['Grocery', 'Sugar 1 kg', 132, 145, 220],
  ['Grocery', 'Cooking oil 1 litre', 485, 530, 140],
  ['Grocery', 'Red lentils 1 kg', 285, 320, 110],
  ['Grocery', 'Salt 800 g', 42, 55, 130],
  ['Drinks', 'Tea 190 g', 410, 460, 120],
  ['Drinks', 'Milk 1 litre', 265, 290, 180],
  ['Drinks', 'Cola 1.5 litre', 155, 180, 140],
  ['Snacks', 'Biscuits family pack', 96, 120, 160],
  ['Snacks', 'Chips', 42, 50, 200],
  ['Household', 'Soap', 118, 140, 150],
  ['Household', 'Washing powder 1 kg', 395, 440, 90],
  ['Household', 'Matches', 7, 10, 300],
];

const CUSTOMERS = [
  ['Ayesha Bibi', '0300 0000101'],
  ['Bilal Ahmed', '0300 0000102'],
  ['Imran Tailors', '0300 0000103'],
  ['Hafiz Sahib', '0300 0000104'],
  ['Rashida Begum', '0300 0000105'],
] as const;

const EXPENSES: readonly [string, number][] = [
  ['Electricity', 6400],
  ['Tea for the shop', 350],
  ['Delivery', 800],
];
