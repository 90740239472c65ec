/*
 * Drives the application in a browser page step by step, as somebody in the shop would. Small
 * helpers press buttons, fill fields, choose options and wait for messages, and the longer steps
 * such as sign-up, list import, sales and backups are put together from them. `openDevice` must
 * come before any use of `told`, because it installs the recorder whose list `told` reads. `live`
 * turns one happening into its screen steps. Completed sales leave their receipt number in a map
 * shared by the module, where a later return looks it up.
 */
import { text } from 'node:stream/consumers';
import type { Locator, Page } from 'playwright-core';
import type { Shop, View } from '../harness.ts';
import type { ShopClock } from './clock.ts';
import { type CASHIER, CUSTOMERS, GOODS, type Happening, OWNER, PIN, type Sale, SHOP } from './list-of-the-day.ts';

/** What a person does at a device: only what the screens offer, found by the words that stand there. */

/** A text of the application, in the language of the device. */
const word = (page: Page, text: string) => page.evaluate((english) => ZarlenI18n?.translate(english) ?? english, text);

/**
 * Playwright refuses to click or fill when a locator matches several elements, so hidden ones with
 * the same name or label are dropped here.
 */
const seen = (found: Locator) => found.filter({ visible: true });

/**
 * The name is given in English and translated in the page, so one call works in either language.
 * With `exact: false` the name may be just part of what the button says.
 */
export async function press(page: Page, name: string, { exact = true } = {}): Promise<void> {
  await seen(page.getByRole('button', { name: await word(page, name), exact })).click();
}

/**
 * The translation is done at once, but the field itself is looked up when the returned locator is
 * used.
 */
export const field = async (page: Page, label: string) =>
  seen(page.getByLabel(await word(page, label), { exact: true }));

/**
 * Fills in the order of the keys, one after the other. Labels match whole, so 'Password' does not
 * also find 'Confirm password'.
 */
export async function fill(page: Page, entries: Readonly<Record<string, string>>): Promise<void> {
  for (const [label, text] of Object.entries(entries)) await (await field(page, label)).fill(text);
}

/** By the beginning of the choice: what stands behind it changes with the day. */
export async function choose(page: Page, label: string, choice: string): Promise<void> {
  // The label is translated but the choice is not, so the choice must be given as the list shows
  // it. The first option containing it wins, and it is selected by its value because its full text
  // may be longer.
  const list = await field(page, label);
  const option = list.locator('option', { hasText: choice }).first();
  await list.selectOption((await option.getAttribute('value')) ?? '');
}

/** Waits for a message. It may have gone again, or another one stands in its place. */
export async function told(page: Page, text: string): Promise<void> {
  // This function is sent to the page as source, so it can use its argument and the page's globals
  // but nothing from this module. A miss leaves the list as it is, and the wait asks again.
  const isTold = (wanted: string) => {
    const messages = (globalThis as WithMessages).messages ?? [];
    const at = messages.findIndex((message) => message.includes(wanted));
    // Takes out the match and whatever came before it, so one message cannot answer two calls.
    // With ['Saved', 'PIN set.', 'Sent'] and 'PIN set.' the index is 1, two entries go and
    // ['Sent'] stays.
    if (at >= 0) messages.splice(0, at + 1);
    return at >= 0;
  };
  // A list of 2,000 goods takes a busy machine longer than anything else.
  await page.waitForFunction(isTold, text, { timeout: 90_000 });
}

interface WithMessages {
  messages?: string[];
}

/** Runs in the page before its first script. */
function keepMessages() {
  // A new document starts with an empty list, so messages from before a reload are gone.
  const messages: string[] = [];
  (globalThis as WithMessages).messages = messages;
  // The message line does not exist yet when this runs. The outer observer watches the growing
  // document until it does, then stops and leaves the work to the inner one.
  new MutationObserver((_, whole) => {
    const line = document.getElementById('toast');
    if (!line) return;
    whole.disconnect();
    // Reacts when the content of the line is replaced, not when its classes change, so showing or
    // hiding it adds nothing.
    new MutationObserver(() => messages.push(line.textContent)).observe(line, { childList: true });
  }).observe(document, { childList: true, subtree: true });
}

/**
 * Gives no yes or no: it resolves once the shell has lost its `locked` class and rejects when that
 * takes too long.
 */
const isOpen = (page: Page) => page.locator('#dodevaVhell:not(.locked)').waitFor();

// The device

export async function openDevice(shop: Shop, clock: ShopClock, view: View = {}): Promise<Page> {
  const { path = '/app.html', ...look } = view;
  // An init script works from the next navigation on. The device therefore stops at another page
  // first, and the application loads after the clock and the recorder are in place. `look` may
  // replace the sign-in state and the time zone, but not this first path.
  const page = await shop.open({ signedIn: false, timeZone: 'Asia/Karachi', ...look, path: '/offline-fallback.html' });
  await clock.wind(page);
  await page.context().addInitScript(keepMessages);
  await page.goto(path);
  return page;
}

/**
 * Needs the screens in English, since the tax sentence and the two checkboxes are matched without
 * translation.
 */
export async function signUp(page: Page): Promise<void> {
  await press(page, 'Create account');
  await fill(page, {
    'Full name': OWNER.name,
    'Email address': OWNER.email,
    Phone: '+92 300 1234567',
    Password: OWNER.password,
    'Confirm password': OWNER.password,
  });
  await press(page, 'Continue');
  await fill(page, { 'Business name': SHOP });
  await choose(page, 'Tax country', 'Pakistan');
  await page.getByText('You charge no tax.').click();
  await press(page, 'Continue');
  await page.getByRole('checkbox', { name: 'I agree to the terms' }).click();
  await page.locator('#btnCreate').click();
  await page.getByRole('checkbox', { name: 'I have saved these codes' }).click();
  await press(page, 'Continue');
  await isOpen(page);
}

export async function signIn(page: Page, { email, password }: typeof CASHIER = OWNER): Promise<void> {
  // The form is left alone while the card is still marked `restoring`. The step ends when the card
  // is hidden, which does not yet say that the books are open.
  await page.locator('#authCard:not(.restoring)').waitFor();
  await fill(page, { 'Email address': email, Password: password });
  await page.keyboard.press('Enter');
  await page.locator('#authCard').waitFor({ state: 'hidden' });
}

export async function setPin(page: Page): Promise<void> {
  await press(page, 'Set a PIN for this device');
  // The shorthand makes the word PIN the label and the constant its value.
  await fill(page, { PIN, 'Enter the PIN again': PIN });
  await press(page, 'Set PIN');
  await told(page, 'PIN set.');
}

export async function unlock(page: Page): Promise<void> {
  // A device that was left alone reloads before it asks.
  await page.locator('#pinSheet.on').waitFor();
  await fill(page, { PIN });
  await page.keyboard.press('Enter');
  await isOpen(page);
}

export async function goTo(page: Page, screen: string): Promise<void> {
  const menu = page.getByRole('button', { name: await word(page, 'Open navigation') });
  // Pressed only when the menu does not report itself open, so that an open one is not closed
  // again.
  if ((await menu.getAttribute('aria-expanded')) !== 'true') await menu.click();
  // Looked for inside the navigation, because a page may have a button of the same name.
  const entry = page.getByRole('navigation').getByRole('button', { name: await word(page, screen), exact: true });
  await seen(entry).first().click();
}

export async function speakUrdu(page: Page): Promise<void> {
  await goTo(page, 'Settings');
  await choose(page, 'Language', 'اردو');
  // Waits for a button in Urdu itself, so the next step does not ask for translations while the
  // old language still stands.
  await page.getByRole('button', { name: 'ہوم', exact: true }).waitFor();
}

/**
 * Leaves the page on the sync screen, so a caller has to open its own screen afterwards.
 */
export async function allSent(page: Page): Promise<void> {
  await goTo(page, 'Sync & Backup');
  await seen(page.getByText(await word(page, 'nothing waiting'), { exact: true })).waitFor();
}

// Lists

export async function importLists(page: Page): Promise<void> {
  await goTo(page, 'Settings');
  // Each row becomes text through `String`, which joins its values with commas. Names of goods are
  // quoted and may hold a comma; names of customers below are not and may not.
  const goods = GOODS.map(({ sku, name, price, cost, stock }) => [`"${name}"`, sku, price, cost, stock]);
  await importList(page, 'Items', ['name,sku,sale_price,unit_cost,opening_qty', ...goods.map(String)]);
  const people = CUSTOMERS.map(({ name, owes, mayOwe }) => [name, owes, mayOwe]);
  await importList(page, 'Customers', ['name,opening_balance,credit_limit', ...people.map(String)]);
}

async function importList(page: Page, name: string, lines: readonly string[]): Promise<void> {
  // The menu has a page of the same name.
  const button = page.getByRole('main').getByRole('button', { name: await word(page, name), exact: true });
  // The wait for the file chooser starts before the click, or the event could pass unheard.
  const [picker] = await Promise.all([page.waitForEvent('filechooser'), seen(button).click()]);
  await picker.setFiles({ name: `${name}.csv`, mimeType: 'text/csv', buffer: Buffer.from(lines.join('\r\n')) });
  // The heading line is no row: four lines make 'Import 3 rows'. The message below then demands
  // that all of them were new, so a list can be imported this way once per shop.
  const rows = lines.length - 1;
  await press(page, `Import ${rows} rows`);
  await told(page, `${rows} added, 0 changed, 0 left as they were, 0 refused`);
}

// What happens in a day

const receipts = new Map<Sale, string>();

/** The number on the paper that the customer has. */
export const receiptOf = (sale: Sale): string => receipts.get(sale) ?? '';

/**
 * Each case ends with a sign that the entry was taken, or by closing the dialog that shows it, so
 * happenings can follow one another directly.
 */
export async function live(page: Page, happening: Happening): Promise<void> {
  switch (happening.what) {
    case 'owner brings cash':
      await openForm(page, 'Received money');
      await fill(page, { Amount: happening.amount });
      await choose(page, 'Received into', 'Cash in Hand');
      await choose(page, 'For', 'Owner Capital');
      await press(page, 'Save');
      return told(page, 'Entry saved.');
    case 'goods arrive': {
      // The happening knows the goods by sku while the form lists them by name, so the sku has to
      // be in `GOODS`.
      const { name = '' } = GOODS.find(({ sku }) => sku === happening.sku) ?? {};
      await openForm(page, 'Add supplier');
      await fill(page, { 'Supplier name': happening.from });
      await press(page, 'Save');
      await told(page, happening.from);
      // The purchase names this supplier, so nothing may be waiting to be sent before it is
      // entered.
      await allSent(page);
      await openForm(page, 'New Purchase');
      await choose(page, 'Supplier', happening.from);
      await choose(page, 'Product', name);
      await fill(page, { Qty: String(happening.qty), 'Unit Cost': happening.cost });
      await press(page, 'Save');
      return told(page, 'GRN-');
    }
    case 'supplier is paid':
      await openForm(page, 'Pay supplier');
      await choose(page, 'Pay', happening.name);
      await fill(page, { Amount: happening.amount });
      await press(page, 'Save');
      await page.getByRole('heading', { name: / paid to / }).waitFor();
      return press(page, 'Close');
    case 'sale':
      await ringUp(page, happening);
      return completeSale(page, happening);
    case 'customer pays':
      await openForm(page, 'Receive money');
      await choose(page, 'Customer', happening.name);
      await fill(page, { 'Amount received': happening.amount });
      await press(page, 'Save');
      return told(page, happening.name);
    case 'goods come back': {
      const { name = '' } = GOODS.find(({ sku }) => sku === happening.sku) ?? {};
      // The map compares objects, not contents: `of` must be the very sale that was completed
      // earlier in this run.
      const receipt = receiptOf(happening.of);
      await page.getByRole('combobox', { name: 'Search records' }).fill(receipt);
      await page.getByRole('option', { name: receipt }).click();
      await press(page, 'Return goods');
      const form = page.getByRole('dialog', { name: 'Process Return' });
      const goods = form.getByRole('group', { name: 'Line' });
      // `count()` does not wait. Without this line a form that is still empty would count 0 and
      // the loop below would remove nothing.
      await goods.first().waitFor();
      const kept = goods.filter({ hasNotText: name }).getByRole('button', { name: 'Remove item' });
      // The locator is evaluated anew each round. With two other goods on the bill the count goes
      // 2, 1, 0, and one line is left for the quantity.
      while ((await kept.count()) > 0) await kept.first().click();
      await goods.getByLabel('Return quantity').fill(String(happening.qty));
      await form.getByLabel('Reason').selectOption('Customer changed mind');
      await press(page, 'Complete Return');
      return page.getByRole('dialog', { name: 'Goods return' }).getByRole('button', { name: 'Close' }).click();
    }
  }
}

async function openForm(page: Page, name: string): Promise<void> {
  await press(page, 'Quick add');
  const form = seen(page.getByRole('button', { name: await word(page, name) }));
  // Some forms stand behind 'More actions', which is opened when the name is not visible yet. The
  // same locator then finds the button.
  if ((await form.count()) === 0) await page.getByText(await word(page, 'More actions')).click();
  await form.first().click();
}

/** Puts everything on the bill, and what the customer hands over. */
export async function ringUp(page: Page, { goods, owedBy }: Sale): Promise<void> {
  await goTo(page, 'Point of Sale');
  const search = page.getByRole('textbox', { name: await word(page, 'Search item or scan barcode…') });
  await scan(search, goods);
  if (owedBy) {
    await press(page, 'Credit customer', { exact: false });
    await choose(page, 'Select customer', owedBy);
    await press(page, 'On A/c');
  } else {
    await fill(page, { 'Cash tendered': '50000' });
  }
}

async function scan(search: Locator, goods: Sale['goods']): Promise<void> {
  // Every piece is scanned by itself: [['A', 2], ['B', 1]] gives A, A, B. Quantities must be whole
  // numbers, as they become array lengths.
  for (const sku of goods.flatMap(([code, qty]) => Array<string>(qty).fill(code))) {
    await search.fill(sku);
    await search.press('Enter');
  }
}

export async function completeSale(page: Page, sale: Sale): Promise<void> {
  await press(page, 'Complete Sale', { exact: false });
  const done = page
    .getByRole('alert')
    .filter({ hasText: /INV[A-Z]*-\d+/ })
    .first();
  // Read before 'New sale' is pressed, while the alert with the number still stands.
  const [receipt = ''] = /INV[A-Z]*-\d+/.exec(await done.innerText()) ?? [];
  receipts.set(sale, receipt);
  await press(page, 'New sale');
}

// The cashier

export async function hire(page: Page, { email, password }: typeof CASHIER): Promise<void> {
  await goTo(page, 'Users & Roles');
  await press(page, 'Add Staff Account');
  const form = page.getByRole('dialog', { name: 'Create Staff Account' });
  await form.getByLabel('Email address').fill(email);
  await form.getByLabel('Password').fill(password);
  await form.getByRole('button', { name: 'Create Account' }).click();
  await page.getByRole('row', { name: email }).waitFor();
}

/** At the till of those who work against the server. */
export async function sellOnline(page: Page, sale: Sale): Promise<void> {
  const search = page.getByLabel('Search products');
  await scan(search, sale.goods);
  await page.locator('[data-tender]').first().click();
  await press(page, 'Complete Sale', { exact: false });
  const done = page.getByRole('dialog').filter({ hasText: 'Sale complete' });
  // A dialog without a number stores an empty text instead of failing here.
  receipts.set(sale, /INV[A-Z]*-\d+/.exec(await done.innerText())?.[0] ?? '');
  await page.keyboard.press('Escape');
}

// Copies of the books

/** Saves a copy as a file, and gives what is in it. */
export async function saveBackup(page: Page): Promise<string> {
  await goTo(page, 'Sync & Backup');
  const [file] = await Promise.all([page.waitForEvent('download'), press(page, 'Export data')]);
  return text(await file.createReadStream());
}

export async function restoreBackup(page: Page, content: string): Promise<void> {
  await goTo(page, 'Sync & Backup');
  const [picker] = await Promise.all([page.waitForEvent('filechooser'), press(page, 'Import data')]);
  await picker.setFiles({ name: 'backup.json', mimeType: 'application/json', buffer: Buffer.from(content) });
  // Restoring asks for the name of the business. The function returns once the last button is
  // pressed, so the caller has to wait for the result.
  await fill(page, { 'Type the business name to confirm': SHOP });
  await press(page, 'Restore verified backup');
}

/** The server has other books than the device: it says so, keeps what only it has, and takes the server's. */
export async function rebuild(page: Page): Promise<void> {
  // Held as a locator, so the same notice can be awaited first as shown and later as gone.
  const notice = page.getByRole('alertdialog', { name: await word(page, 'This device needs the new books') });
  await notice.waitFor();
  await press(page, 'Rebuild this device from the server');
  // The whole book comes anew.
  await notice.waitFor({ state: 'hidden', timeout: 120_000 });
}

export async function readKept(page: Page): Promise<string> {
  await goTo(page, 'Sync & Backup');
  const [file] = await Promise.all([
    page.waitForEvent('download'),
    press(page, 'Download records kept from a rebuild'),
  ]);
  return text(await file.createReadStream());
}
