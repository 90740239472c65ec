/*
 * Saves the books of a shop to a file and brings them back through the settings page, comparing
 * every figure before and after. `openSettings` prepares a shop with one sale and joins it with
 * the helpers of `desk`, which also serve the tests that sign in by hand. In most tests the backup
 * is taken first, the books are changed next and the restore comes last, so a restore that did
 * nothing would be noticed. The other cases are wrong files, unsent work, lost answers and a
 * cancelled share sheet on a phone.
 */
import { buffer } from 'node:stream/consumers';
import type { Download, Page } from 'playwright-core';
import { expect } from 'vitest';
import type { Client } from '../server/harness.ts';
import { openShop } from '../server/ledger/device.ts';
import { type Shop, test } from './harness.ts';

/** What pages report when the books of their server were replaced. */
const REPLACED = /DATA_EPOCH_CHANGED|status of 409|restored? or reset|server were restored|previous session/;
const PASSPHRASE = 'a long passphrase for the file';

/** Every figure that people see of the books. */
const figuresOf = async (client: Client) => ({
  balance: await client.get('/ledger/trial-balance'),
  journal: await client.get('/journal?limit=500'),
  sales: await client.get('/sales'),
  products: await client.get('/products'),
  customers: await client.get('/customers'),
  stock: await client.get('/reports/inventory'),
});

async function openSettings(shop: Shop) {
  const { till, sale } = await openShop(shop.owner);
  await till.do(['sale', sale('2')]);
  const page = await shop.open({ width: 360 });
  await page.locator('#dodevaVhell:not(.locked)').waitFor();
  // Unlocked isn't yet booted. `toSettings` calls through optional chaining, so going there too
  // early could do nothing, without any error.
  await page.waitForFunction(() => globalThis.__ZARLEN_CANONICAL_BOOT__?.state === 'booted');
  await toSettings(page);
  return { page, till, sale, ...desk(page) };
}

const toSettings = (page: Page) => page.evaluate(() => ZarlenOpeningBooks?.go?.('systemsettings'));

/**
 * Bound to a page and not to a shop, so it works for whoever is signed in there.
 */
function desk(page: Page) {
  // Other pages of the app may hold a hidden button of the same name; without the filter the click
  // could be ambiguous or meant for the wrong one.
  const press = (name: string) => page.getByRole('button', { name, exact: true }).filter({ visible: true }).click();
  return {
    press,
    async openCard() {
      await page.locator('summary', { hasText: 'Data & Integrations' }).filter({ visible: true }).click();
      await page.getByRole('heading', { name: 'Backup & Restore' }).waitFor();
    },
    async save(name: string): Promise<Buffer> {
      // Waiting starts before the press and is awaited after it. The other way round, a quick
      // download could be missed. `choose` does the same with the file picker.
      const begun = page.waitForEvent('download');
      await press(name);
      return contentOf(await begun);
    },
    async choose(content: string | Buffer) {
      const picker = page.waitForEvent('filechooser');
      await press('Restore JSON');
      await (await picker).setFiles({
        name: 'backup.json',
        mimeType: 'application/json',
        buffer: Buffer.from(content),
      });
    },
    toast: (text: string) => page.getByText(text).first().waitFor(),
  };
}

const contentOf = async (download: Download) => buffer(await download.createReadStream());

test('books leave under a password and come back with every figure as it was', async ({ shop }) => {
  shop.expectError(REPLACED);
  const { page, till, sale, press, openCard, save, choose, toast } = await openSettings(shop);
  await openCard();
  await press('Encrypted Backup (JSON)');
  await page.getByLabel('Password for the backup').fill(PASSPHRASE);
  await page.getByLabel('Password again').fill('another one');
  await press('Download Backup');
  await page.getByRole('alert').getByText('Passwords do not match').waitFor();
  await page.getByLabel('Password again').fill(PASSPHRASE);
  const sealed = await save('Download Backup');
  // The customer's name can't be read in the file, so its content is really encrypted.
  expect(sealed.toString()).not.toContain('Ayesha');
  // Read before the next sale and customer, so these are the figures that the file holds.
  const then = await figuresOf(shop.owner);

  await till.do(['sale', sale('4')]);
  await shop.owner.post('/customers', { name: 'Bilal' });
  await choose(sealed);
  await page.getByLabel('Password of the backup').fill('a wrong one');
  await press('Bring Back');
  await page.getByRole('alert').getByText('Incorrect password or tampered').waitFor();
  await page.getByLabel('Password of the backup').fill(PASSPHRASE);
  await press('Bring Back');
  await page.getByText('posted journal entries of now will be gone').waitFor();
  // Differs from the real name by one capital letter, which must be enough to refuse.
  await page.getByLabel('Type the business name to confirm').fill('corner shop');
  await press('Restore');
  await toast('Type this business name exactly to confirm');
  // Ayesha Traders and Bilal are both still there: the refused attempts replaced nothing.
  expect(await shop.owner.get('/customers')).toHaveLength(2);
  await page.getByLabel('Type the business name to confirm').fill('Corner shop');
  const reloaded = page.waitForEvent('load');
  await press('Restore');
  await reloaded;
  expect(await figuresOf(shop.owner)).toEqual(then);
  const recovery = page.getByRole('alertdialog', { name: 'This device needs the new books' });
  // The restore replaced the server's books, while the device still holds its copy of the former
  // ones. That copy has to be rebuilt before its customers can be compared.
  await recovery.getByRole('button', { name: 'Rebuild this device from the server' }).click();
  await recovery.waitFor({ state: 'hidden' });
  expect(await page.evaluate(() => globalThis.D?.customers.map(({ n }) => n))).toEqual(['Ayesha Traders']);

  // The page where devices sync takes the same file.
  await page.evaluate(() => ZarlenOpeningBooks?.go?.('sync'));
  // Followed as far as the verified summary, which shows that this entrance reads the encrypted
  // file too; nothing is restored here.
  await page.setInputFiles('#impFile', { name: 'backup.json', mimeType: 'application/json', buffer: sealed });
  await page.getByLabel('Password of the backup').fill(PASSPHRASE);
  await press('Bring Back');
  await page.getByText('Verified backup for').waitFor();
});

test('a restore that can not be right, or would lose unsent work, changes nothing', async ({ shop }) => {
  const { page, press, openCard, save, choose, toast } = await openSettings(shop);
  await openCard();
  const plain = await save('Standard JSON');
  const other = await shop.server.signUp();
  const before = await figuresOf(shop.owner);
  // Three files that must be refused: no JSON at all, a proper backup of another business, and
  // this shop's own with one count altered. Putting a 1 before the first count turns 3 into 13,
  // for example, which no longer fits the content.
  for (const [content, problem] of [
    ['no file of ours', 'Restore failed: This file is no backup of Zarlen, or it is damaged.'],
    [JSON.stringify(await other.get('/backup')), 'Backup belongs to another business or has no business identity'],
    [plain.toString().replace('"row_count":', '"row_count":1'), 'changed or damaged'],
  ] as const) {
    await choose(content);
    await toast(problem);
  }

  await choose(plain);
  await page.getByLabel('Type the business name to confirm').fill('Corner shop');
  // The file and the name are right this time, so just the unsent work can stop the restore. It is
  // simulated by making the device's book report one pending item.
  await page.evaluate(() => {
    const book = globalThis.__ZARLEN_V6_LOCAL__;
    if (book) Object.assign(book, { pendingCount: () => 1 });
  });
  await press('Restore');
  await page.getByRole('alert').getByText('Something on this device isn’t uploaded yet').waitFor();
  expect(await figuresOf(shop.owner)).toEqual(before);
});

test('a restore whose answer is lost is found out from the server', async ({ shop }) => {
  shop.expectError(REPLACED);
  shop.expectError(/ERR_FAILED/);
  const { page, till, sale, press, openCard, save, choose, toast } = await openSettings(shop);
  await openCard();
  const plain = await save('Standard JSON');
  const then = await figuresOf(shop.owner);
  // Without a sale after the backup, the figures would be equal at the end even if nothing had
  // been restored.
  await till.do(['sale', sale('1')]);
  await choose(plain);
  await page.getByLabel('Type the business name to confirm').fill('Corner shop');
  await page.route('**/api/backup/restore', async (route) => {
    // The server carries out the restore in full; only then is the answer withheld from the page.
    await route.fetch();
    await route.abort();
  });
  await press('Restore');
  // The page's own request failed, so it can say this only after finding out from the server what
  // happened.
  await toast('Backup restored');
  await page.getByRole('alertdialog', { name: 'This device needs the new books' }).waitFor();
  expect(await figuresOf(shop.owner)).toEqual(then);
});

test('an administrator, who keeps no book on the device, restores one too, and once', async ({ shop }) => {
  shop.expectError(/status of 401|ERR_FAILED/);
  const { till, sale } = await openShop(shop.owner);
  await till.do(['sale', sale('2')]);
  const then = await figuresOf(shop.owner);
  const backup = await shop.owner.get('/backup');
  await till.do(['sale', sale('4')]);
  const { email, password } = await shop.server.hire(shop.owner, 'admin');
  const page = await shop.open({ signedIn: false });
  await page.fill('#inEmail', email);
  await page.fill('#inPass', password);
  await page.press('#inPass', 'Enter');
  await page.getByText('From your books').waitFor();
  await page.evaluate(() => {
    location.hash = '#/settings';
  });
  const { press, openCard, choose } = desk(page);
  await openCard();
  await choose(JSON.stringify(backup));
  await page.getByLabel('Type the business name to confirm').fill('Corner shop');
  await page.route('**/api/backup/restore', async (route) => {
    await route.fetch();
    // Set up before the restore's answer is dropped, so that the page can't ask the server about
    // the outcome either and must admit that it doesn't know.
    await page.route('**/api/**', (other) => other.abort());
    await route.abort();
  });
  await press('Restore');
  await page.getByRole('alert').getByText('No answer came').waitFor();
  // The restore has taken effect although the page couldn't tell, which is what makes the second
  // press below risky.
  expect(await figuresOf(shop.owner)).toEqual(then);
  await page.unrouteAll();
  // Others go on, and a second press takes nothing of it away.
  await shop.owner.post('/customers', { name: 'Came since' });
  const reloaded = page.waitForEvent('load');
  await press('Restore');
  await reloaded;
  // The restored customers and the one added since. Had the second press restored the file again,
  // 'Came since' would be gone and the count one less.
  expect(await shop.owner.get('/customers')).toHaveLength(then.customers.length + 1);
  await page.getByRole('heading', { name: 'Settings', exact: true }).waitFor();
});

test('on a phone, a backup whose share sheet was sent away is not called saved', async ({ shop }) => {
  const page = await shop.open({ phone: true, signedIn: false });
  await page.fill('#inEmail', shop.owner.email);
  await page.fill('#inPass', shop.owner.password);
  await page.press('#inPass', 'Enter');
  await page.locator('#dodevaVhell:not(.locked)').waitFor();
  await toSettings(page);
  const { press, openCard, toast } = desk(page);
  await openCard();
  // Makes sharing fail as if the person had sent the sheet away; it stays so until `heal` is
  // called.
  await page.evaluate(() => ZarlenPhoneTest?.fail('share cancelled'));
  await press('Standard JSON');
  await toast('The backup was not saved. Export it again.');
  await page.evaluate(() => ZarlenPhoneTest?.heal());
  await press('Standard JSON');
  await toast('Backup downloaded');
  const [shared] = await page.evaluate(() => ZarlenPhoneTest?.shared ?? []);
  // The shared content is Base64, so it is decoded before looking for the mark of the backup
  // format.
  expect(atob(String(shared?.contents[0]))).toContain('zarlen-backup-v1');
});
