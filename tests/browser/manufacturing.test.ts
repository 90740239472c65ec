/*
 * Takes production orders through the manufacturing screen, from bill of materials to finished
 * goods, and compares the costs shown with the ledger on the server. The first test works by hand
 * across a month's end: openWorkshop signs in on a new device for each day of the shared clock,
 * and its post helper books labour, overhead and completion. The second lets instructions fill the
 * same forms: a review is made on the server, its draft is stored in the page, and the address
 * then opens it. Both finish with expectAgreement, after the balances of the accounts concerned
 * have been checked.
 */
import type { Locator, Page } from 'playwright-core';
import { expect } from 'vitest';
import type { Answer } from '../server/harness.ts';
import { balances, expectAgreement } from '../server/proved.ts';
import { openWorkshop as furnish } from '../server/workshop.ts';
import { startClock } from './day/clock.ts';
import { openDevice } from './day/shopkeeper.ts';
import { businessDay, type Shop, test } from './harness.ts';

type Entries = Readonly<Record<string, string>>;

/**
 * By default Playwright matches parts of a name, so "Issue" would also find "Issue material";
 * exact rules that out.
 */
const press = (place: Page | Locator, name: string) => place.getByRole('button', { name, exact: true }).click();

/** The workshop on another day: whoever was signed in has to sign in again. */
async function openWorkshop(shop: Shop, clock: ReturnType<typeof startClock>) {
  const page = await openDevice(shop, clock);
  await page.fill('#inEmail', shop.owner.email);
  await page.fill('#inPass', shop.owner.password);
  await page.press('#inPass', 'Enter');
  await page.locator('#dodevaVhell:not(.locked)').waitFor();
  await page.evaluate(() => {
    location.hash = '#/manufacturing';
  });
  // Locators are looked up at each use, so these may be made before there is an order or an open
  // dialog. Clicks through row need exactly one order in the list, as Playwright refuses a locator
  // that fits several.
  const row = page.locator('[data-part="orders"] [data-record]');
  const form = page.getByRole('dialog');
  return {
    page,
    row,
    form,
    async post(button: string, fields: Entries, said: string) {
      await row.getByRole('button', { name: button }).click();
      for (const [label, value] of Object.entries(fields)) await form.getByLabel(label).fill(value);
      await press(form, 'Post');
      await page.getByText(said).waitFor();
      // The dialog has to be gone before the next posting, or its fields could be filled in the
      // form that is just closing.
      await form.waitFor({ state: 'detached' });
    },
  };
}

test('tables of four materials, half of them finished at the end of the month, cost what went into them', async ({
  shop,
}) => {
  // More than the bill of materials says is refused at first.
  shop.expectError(/status of 409 .*material-issue/);
  const clock = startClock('2027-01-30T10:00:00+05:00');
  const owner = await shop.server.signIn(shop.owner);
  const goods = async (sku: string, opening_qty = '0', purchase_price = '0') =>
    owner.post('/products', { sku, name: sku, opening_qty, purchase_price, opening_date: '2027-01-01' });
  await goods('Table');
  // Name, opening stock, purchase price, quantity for one table, and scrap in percent.
  const MATERIALS = [
    ['Top', '20', '1250.50', '1', '0'],
    ['Leg', '60', '85.75', '4', '0'],
    ['Screw', '500', '1.35', '12', '0'],
    ['Varnish', '10', '480', '0.35', '5'],
  ] as const;
  for (const [name, stock, cost] of MATERIALS) await goods(name, stock, cost);

  const january = await openWorkshop(shop, clock);
  const { page, form, row } = january;
  await press(page, 'Enable Manufacturing');
  // Saving without accounts is refused and names the three that are needed. Once the usual ones
  // are created, the same button succeeds.
  await press(page, 'Save accounts');
  await page.getByText('Choose: Work in progress, Production wages payable, Overhead applied').waitFor();
  await press(page, 'Create the usual accounts');
  await page.getByText('Created 1250, 2210, 5900').waitFor();
  await press(page, 'Save accounts');
  await page.getByText('Ready', { exact: true }).waitFor();

  await press(page, 'New BOM');
  await form.getByLabel('Finished product').selectOption({ label: 'Table (Table)' });
  await form.getByLabel('Code').fill('TABLE');
  for (const [at, [name, , , quantity, scrap]] of MATERIALS.entries()) {
    // A new BOM already has its first line, so only the later materials need one added.
    if (at > 0) await press(form, 'Add component');
    const line = form.getByRole('group', { name: `Line ${at + 1}` });
    await line
      .locator('select')
      .first()
      .selectOption({ label: `${name} (${name})` });
    await line.getByLabel('Quantity').fill(quantity);
    await line.getByLabel('Scrap percent').fill(scrap);
  }
  await press(form, 'Save BOM');
  await press(page, 'New production order');
  expect(await form.getByLabel('Order number').inputValue()).toBe('MO-0001');
  await form.getByLabel('Quantity to make').fill('8');
  await press(form, 'Create order');
  await row.getByRole('button', { name: 'Release' }).click();

  // The form offers the next material by itself, with what eight tables need: 8 × 1, 8 × 4, 8 ×
  // 12, and for varnish 8 × 0.35 plus 5 percent scrap, which is 2.94.
  for (const quantity of ['8', '32', '96', '2.94']) {
    await row.getByRole('button', { name: 'Issue material' }).click();
    expect(await form.getByLabel('Quantity').inputValue()).toBe(quantity);
    await press(form, 'Issue');
    await form.waitFor({ state: 'detached' });
  }
  const OVERHEAD = 'Basis quantity (e.g. units or machine hours)';
  // 600 minutes are 10 hours, at 150 each 1,500.00. Overhead is 4 × 75.25 = 301.00.
  await january.post('Labour', { 'Minutes worked': '600', 'Rate per hour': '150' }, 'Posted PKR 1,500.00');
  await january.post('Overhead', { [OVERHEAD]: '4', 'Rate per unit of basis': '75.25' }, 'Posted PKR 301.00');
  // Materials for 14,288.80: half of them went into the first four, and all of the work.
  await january.post('Complete', { 'Quantity finished': '4' }, 'Completed at PKR 2,236.35 each');
  expect(await page.locator('[data-open]').textContent()).toBe('1');
  await page.close();

  await clock.moveTo('2027-02-02T10:00:00+05:00', []);
  const february = await openWorkshop(shop, clock);
  const { form: issue } = february;
  await february.row.getByRole('button', { name: 'Issue material' }).click();
  await issue.getByRole('combobox').selectOption({ index: 1 });
  await issue.getByLabel('Quantity').fill('1');
  // All 32 legs have been issued, so one more is refused until the box is ticked and a reason
  // given. The form stays open in between and keeps what was entered.
  await press(issue, 'Issue');
  await issue.getByText('The bill of materials leaves 0 of Leg to issue.').waitFor();
  await issue.getByLabel('Explicitly book above-BOM consumption').check();
  await issue.getByLabel('Material variance reason').fill('One split');
  await press(issue, 'Issue');
  await february.page.getByText('Issued, costing PKR 85.75').waitFor();
  await february.post('Labour', { 'Minutes worked': '480', 'Rate per hour': '160' }, 'Posted PKR 1,280.00');
  await february.post('Overhead', { [OVERHEAD]: '3.5', 'Rate per unit of basis': '75.25' }, 'Posted PKR 263.38');
  // The remaining 7,144.40, the extra leg for 85.75, labour of 1,280.00 and overhead of 263.38
  // (3.5 × 75.25, rounded) come to 8,773.53, or 2,193.38 each. With the 8,945.40 of January the
  // order has cost 17,718.93.
  await february.post('Complete', { 'Quantity finished': '4' }, 'Completed at PKR 2,193.38 each');
  await february.row.getByText('PKR 17,718.93').waitFor();

  const accountant = await shop.server.signIn(shop.owner);
  const balancesOn = async (day: string) => {
    const { rows } = await accountant.get(`/ledger/trial-balance?as_of=${day}`);
    return ['1250', '2210', '5900'].map((code) => {
      const { net_debit, net_credit } = rows.find((row: Answer) => row.code === code);
      // Debit balances come out positive and credit balances negative.
      return Number(net_debit) - Number(net_credit);
    });
  };
  // January must not change through what was posted in February. By 2 February work in progress is
  // used up to the last paisa, though the unit cost was rounded; wages are 1,500 + 1,280 and
  // overhead 301 + 263.38.
  expect(await balancesOn('2027-01-31')).toEqual([7144.4, -1500, -301]);
  expect(await balancesOn('2027-02-02')).toEqual([0, -2780, -564.38]);
  await expectAgreement(accountant);
});

test('instructions plan an order and post to it, each once, and wait for the one whose answer was lost', async ({
  shop,
}) => {
  // What a form changes of an instruction is reviewed anew.
  shop.expectError(/net::ERR_FAILED|status of 409/);
  const { owner } = shop;
  const { chair, leg, bom_id } = await furnish(owner);
  const [place] = await owner.get('/warehouses');
  const page = await shop.open();
  await page.locator('#dodevaVhell:not(.locked)').waitFor();
  const date = businessDay();
  // Stores the draft under the id of its review before the address changes, so that the screen
  // finds it when it opens. The terms are spread last and would replace a currency or date given
  // before them.
  const instruct = async (operation: string, path: string, terms: object) => {
    const { id } = await owner.post('/ai-entry/commands/reviews', { operation, method: 'POST', path, body: {} });
    const draft = { command_review_id: id, currency: 'PKR', date, ...terms };
    await page.evaluate(
      async ([given, name]) => {
        const handoff = { operation: name, draft: given, route: '/manufacturing' };
        await ZarlenCommandDrafts?.saveCommandState(`handoff:${given.command_review_id}`, handoff);
        location.hash = `#/manufacturing?command=${given.command_review_id}`;
      },
      [draft, operation] as const,
    );
  };
  const form = page.getByRole('dialog');
  const days = { planned_start: date, planned_end: date };
  const plan = { bom_id, product_id: chair, warehouse_id: place.id, planned_qty: '2', ...days };
  // The id of a product stands where a location belongs, so the draft can't be matched and no
  // order is planned from it.
  await instruct('manufacturing.produce', '/production-orders', { ...plan, warehouse_id: chair });
  await page.getByText('Reviewed BOM or location is no longer available.').waitFor();
  await instruct('manufacturing.produce', '/production-orders', plan);
  expect(await form.getByLabel('Quantity to make').inputValue()).toBe('2');
  await press(form, 'Create order');
  await page.getByText('Plan production without moving stock or posting WIP. Chair — CHAIR').waitFor();
  await press(page, 'Confirm planned order');
  await page.locator('.page.on').getByRole('button', { name: 'Release' }).click();
  await page.locator('.page.on').getByRole('button', { name: 'Issue material' }).waitFor();

  const [{ id: order_id }] = await owner.get('/production-orders');
  const order = { order_id, order_no: 'MO-0001' };
  const path = `/production-orders/${order_id}`;
  await instruct('manufacturing.issue', `${path}/material-issue`, { ...order, product_id: leg, quantity: '8' });
  await press(form, 'Review and post');
  await press(page, 'Confirm production posting');
  await form.waitFor({ state: 'detached' });

  const sent: (string | null)[] = [];
  // The first request reaches the server and is booked, but the page sees a network failure. Later
  // ones pass through, and their bodies are kept for comparison.
  await page.route(`**/api${path}/labor`, async (route) => {
    sent.push(route.request().postData());
    if (sent.length > 1) return route.continue();
    await route.fetch();
    return route.abort();
  });
  const labour = { ...order, minutes: '90', rate: '200' };
  await instruct('manufacturing.labor', `${path}/labor`, labour);
  await press(form, 'Review and post');
  await press(page, 'Confirm production posting');
  await form.getByRole('button', { name: 'Retry same production action' }).waitFor();
  // While the outcome is unknown the fields are locked, as a repeat with other values could book
  // something else.
  expect(await form.getByLabel('Minutes worked').isDisabled()).toBe(true);
  await page.keyboard.press('Escape');
  await press(page, 'Leave and keep recovery');
  // Another action on the order has to wait: completion isn't posted, and the new labour
  // instruction for 5 minutes brings back the unconfirmed one with its 90.
  await instruct('manufacturing.complete', `${path}/complete`, { ...order, quantity: '2' });
  await page.getByText('An earlier production action is unconfirmed.').waitFor();
  await instruct('manufacturing.labor', `${path}/labor`, { ...labour, minutes: '5' });
  expect(await form.getByLabel('Minutes worked').inputValue()).toBe('90');
  await press(form, 'Retry same production action');
  await form.waitFor({ state: 'detached' });
  // The repeat must carry exactly the same body as the first attempt.
  expect(new Set(sent).size).toBe(1);
  // 90 minutes at 200 an hour are 300.00, booked once; the eight legs account for the other 80.00
  // of work in progress. Had the repeat been booked as well, the balances would be 680.00 and
  // -600.00.
  expect(await balances(owner, '1250', '2210')).toEqual(['380.00', '-300.00']);
  await expectAgreement(owner);
});
