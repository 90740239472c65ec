/*
 * Compares the simple home with figures worked out by hand from entries booked through the server,
 * and checks what it shows while books or answers are missing. Tests that need entries make them
 * through the owner's API first and then open a narrow page in simple mode. The amounts are read
 * from top to bottom, so the expected lists depend on the order of the layout, and they are polled
 * because the page may still be reading its books. Other tests lose or falsify an answer and
 * expect the page to end up with what the server really holds.
 */
import type { Page } from 'playwright-core';
import { expect } from 'vitest';
import { balances } from '../server/proved.ts';
import { type Shop, test } from './harness.ts';
import { cutFirstAnswer } from './lost-answers.ts';

const openHome = async (shop: Shop) => showHome(await shop.open({ width: 360 }));

/**
 * The mode is set only once the shell is open. Handing the page back lets openHome pass on a page
 * that is ready.
 */
async function showHome(page: Page): Promise<Page> {
  await page.locator('#dodevaVhell:not(.locked)').waitFor();
  await page.evaluate(() => ZarlenInterfaceMode?.set('simple'));
  return page;
}

/** The amounts as they stand there, from above. */
const amounts = (page: Page) =>
  page
    .locator('#simpleHome .home-money:not([aria-busy="true"]) [dir="ltr"]')
    .allInnerTexts()
    .then((texts) => texts.map((text) => text.replace(/^PKR\s+/, '')));

test('the simple home says what was sold and who owes what, to the paisa as the server has it', async ({ shop }) => {
  const { owner } = shop;
  const { id: product_id } = await owner.post('/products', { name: 'Rice', opening_qty: '9', purchase_price: '5' });
  const { id: ayesha } = await owner.post('/customers', { name: 'Ayesha', opening_balance: '1250.50' });
  const { id: bilal } = await owner.post('/customers', { name: 'Bilal' });
  const { id: karim } = await owner.post('/suppliers', { name: 'Karim Mills', opening_balance: '90000' });
  const items = [{ product_id, qty: '1', unit_price: '420' }];
  await owner.post('/sales', { customer_id: ayesha, items });
  await owner.post('/sales', { amount_received: '420', items });
  // What Bilal pays ahead makes Ayesha's debt no less, though the server's control total does.
  await owner.post('/payments', { party_id: bilal, amount: '70.25' });
  await owner.post('/payments', { party_id: karim, amount: '100', direction: 'disbursement' });

  const page = await openHome(shop);
  // Sold: 2 × 420 = 840. Money in hand: 420 + 70.25 - 100 = 390.25, the same in the drawer as
  // nothing went through the bank. Earned: 840 less 2 × 5 of cost = 830. To receive: 1,250.50 +
  // 420 = 1,670.50. To pay: 90,000 - 100 = 89,900.
  await expect.poll(() => amounts(page)).toEqual(['840.00', '390.25', '830.00', '390.25', '1,670.50', '89,900.00']);
  const { total_receivable } = await owner.get('/reports/collections');
  const { total_payable } = await owner.get('/reports/supplier-collections');
  // The server's total sets the advance against the debts: 1,670.50 - 70.25 = 1,600.25. The home
  // must differ from it by exactly that advance, while the amounts to pay agree.
  expect([total_receivable, total_payable].map(Number)).toEqual([1600.25, 89900]);
  // A sheet of paper is no other screen, though it is wider.
  await page.emulateMedia({ media: 'print' });
  // The pattern below wants the last amount with no New sale anywhere after it: the figures belong
  // on the paper, the button doesn't. Its s flag lets the lookahead cross line breaks.
  await page.setViewportSize({ width: 794, height: 1123 });
  // Figures that are being read again don't show meanwhile.
  await expect.poll(() => page.locator('#simpleHome').innerText()).toMatch(/89,900\.00(?!.*New sale)/s);
  await page.setViewportSize({ width: 360, height: 740 });
  await page.emulateMedia({ media: 'screen' });

  // Other income is no sale.
  const accounts: { id: string; code: string }[] = await owner.get('/accounts');
  const idOf = (code: string) => accounts.find((account) => account.code === code)?.id;
  const lines = [
    { account_id: idOf('1000'), debit: '500', credit: '0' },
    { account_id: idOf('4900'), debit: '0', credit: '500' },
  ];
  await owner.post('/journal', { lines });
  // Only money and profit rise by 500: 390.25 becomes 890.25 in both places and 830.00 becomes
  // 1,330.00. The sales stay at 840.00.
  await expect.poll(() => amounts(page)).toEqual(['840.00', '890.25', '1,330.00', '890.25', '1,670.50', '89,900.00']);
});

test('a profit that lacks the cost of something says so, until its purchase price is entered where that leads', async ({
  shop,
}) => {
  // Without stock or a purchase price the product can be sold only because negative stock is
  // allowed, and the sale then has no known cost.
  const { id: product_id } = await shop.owner.post('/products', { name: 'Soap', negative_stock: 'allow' });
  await shop.owner.post('/sales', { amount_received: '165', items: [{ product_id, qty: '1', unit_price: '165' }] });
  const page = await openHome(shop);
  const earned = page.locator('#simpleHome [data-daily="earned-today"] [dir="ltr"]');
  // With the cost unknown, the whole price of 165 counts as earned, which is why the home must add
  // its warning.
  await expect.poll(() => earned.innerText()).toContain('165.00');
  await page.getByRole('link', { name: 'The cost of 1 thing sold isn’t known yet' }).click();
  await page.getByRole('button', { name: 'Edit' }).click();
  await page.getByLabel('Purchase price').fill('140');
  await page.getByRole('button', { name: 'Save' }).click();
  // The link had led to a list of products that lack a cost. Once the price is saved the list is
  // empty, and the profit becomes 165 - 140 = 25.
  await page.getByText('No products found').waitFor();
  await page.click('.botnav [data-go="dashboard"]');
  await expect.poll(() => earned.innerText()).toContain('25.00');
  expect(await page.locator('#simpleHome').getByText('isn’t known yet').count()).toBe(0);
});

test('as long as the book hasn’t come, the simple home says so and shows no zero', async ({ shop }) => {
  shop.expectError(/./);
  const page = await shop.open({ width: 360, signedIn: false });
  // Set up before the sign-in, so that not even the first pull of the books gets through.
  await page.route(/\/api\/sync\/pull/, (route) => route.abort());
  const { email, password } = shop.owner;
  await page.fill('#inEmail', email);
  await page.fill('#inPass', password);
  await page.press('#inPass', 'Enter');
  await page.locator('#dodevaVhell:not(.locked)').waitFor();
  await page.evaluate(() => ZarlenInterfaceMode?.set('simple'));
  const money = page.locator('#simpleHome .home-money');
  await money.getByText('Waiting for the books on this device.').waitFor();
  // A zero here would claim that nothing was sold, when in truth nothing is known yet.
  expect(await money.innerText()).not.toContain('0.00');
  // Until then nobody knows that there is nothing to begin with.
  const setup = page.locator('#simpleHome [data-value="setup"]');
  expect(await setup.count()).toBe(0);
  await page.unroute(/\/api\/sync\/pull/);
  // The event tells the page that the connection is back, so the test need not wait for the page
  // to try again by itself.
  await page.evaluate(() => window.dispatchEvent(new Event('online')));
  // The same zeros are right now: the books have arrived and are empty. Only then may the home
  // offer the setup.
  await expect.poll(() => amounts(page)).toEqual(Array(6).fill('0.00'));
  await setup.waitFor();
});

test('a tool that the owner switches off leaves the home, and a lost answer changes nothing about how it stands', async ({
  shop,
}) => {
  shop.expectError(/ERR_FAILED|status of 500/);
  const page = await openHome(shop);
  const home = page.locator('#simpleHome');
  const openCapabilities = () => page.evaluate(() => ZarlenOpeningBooks?.go?.('capabilities'));
  const pos = page.locator('[data-capability="pos"] button');
  await home.locator('[data-value="pos"]').waitFor();

  await openCapabilities();
  // The module is already switched off on the server when the page is told of a fault, so the
  // message and the real state contradict each other.
  await page.route('**/api/modules/pos/disable', async (route) => {
    await route.fetch();
    await route.fulfill({ status: 500, json: { error: 'The server had a fault.' } });
  });
  await pos.click();
  await page.locator('#toast', { hasText: 'Could not change capability: The server had a fault.' }).waitFor();
  // The button must follow the server's state and not the failed answer: the tool is off, so it
  // offers to enable it.
  await expect.poll(() => pos.innerText()).toBe('Enable');
  await page.click('.botnav [data-go="dashboard"]');
  await home.locator('[data-value="salesnew"]').waitFor();

  await openCapabilities();
  await pos.click();
  await expect.poll(() => pos.innerText()).toBe('Disable');
  await page.click('.botnav [data-go="dashboard"]');
  await home.locator('[data-value="pos"]').waitFor();
});

test('in the evening the home says what was earned, what lies in the drawer, who owes and what to order, each a tap away', async ({
  shop,
}) => {
  const { owner } = shop;
  // Taken by position: the cash drawer has to be the first payment source and the bank the second.
  const [{ id: till }, { id: bank }] = await owner.get('/payment-sources');
  const accounts = [
    { account_id: till, opening: '12000', seen: '0' },
    { account_id: bank, opening: '800', seen: '0' },
  ];
  await owner.post('/opening-balances/money', { id: crypto.randomUUID(), accounts });
  await owner.post('/customers', { name: 'Aslam', opening_balance: '5000' });
  // What one has paid ahead makes the debt of another no less.
  await owner.post('/customers', { name: 'Bilal', opening_balance: '-700' });
  // This supplier has been paid 50 too much, so nothing is owed to him: the last figure must be
  // 0.00 and not fall below it.
  await owner.post('/suppliers', { name: 'Karim Mills', opening_balance: '-50' });
  const rice = { name: 'Rice', opening_qty: '10', purchase_price: '80', selling_price: '120' };
  const { id: product_id } = await owner.post('/products', rice);
  const items = [{ product_id, qty: '3', unit_price: '120' }];
  const { id: sale_id } = await owner.post('/sales', { amount_received: '360', items });
  await owner.post('/returns', { sale_id, items: [{ product_id, qty: '1' }] });
  await owner.post('/expenses', { amount: '50', account_code: '6000', payment_method: 'cash' });

  const page = await openHome(shop);
  // 2 bags at 120, which had cost 80, and 50 for the rent; 12,000 + 360 - 120 - 50 in the drawer.
  const evening = ['240.00', '12,990.00', '30.00', '12,190.00', '5,000.00', '0.00'];
  // The second amount is the drawer's 12,190 together with the 800 in the bank.
  await expect.poll(() => amounts(page)).toEqual(evening);
  if (process.env.ZARLEN_SHOTS)
    await page.screenshot({ path: `${process.env.ZARLEN_SHOTS}/evening.png`, fullPage: true });

  const home = page.locator('#simpleHome');
  // Each answer leads away from the home, so every question starts by going back there.
  const ask = async (question: string) => {
    await page.click('.botnav [data-go="dashboard"]');
    await home.getByRole('button', { name: question }).click();
  };
  await ask('Earned today');
  await page.locator('[data-report="Summary"]').getByText('30.00').waitFor();
  await ask('In the drawer');
  await page.locator('#p-cashbook.on').getByText('12,190').first().waitFor();
  await ask('Money to receive');
  await page.locator('#dailyParties').getByText('Aslam').waitFor();
  await ask('What to order');
  await page.locator('#p-lowstock').waitFor();
});

test('what lies in the drawer is counted once, also after the first sales, and setup leaves the home once all is done or put aside', async ({
  shop,
}) => {
  shop.expectError(/net::ERR_FAILED/);
  const { owner } = shop;
  const { id: product_id } = await owner.post('/products', { name: 'Rice', opening_qty: '9', purchase_price: '5' });
  await owner.post('/sales', { amount_received: '360', items: [{ product_id, qty: '1', unit_price: '360' }] });
  const page = await openHome(shop);
  await page.locator('#simpleHome [data-value="setup"]').click();
  const step = (key: string) => page.locator(`#dailySetup [data-step="${key}"]`);
  // Gives one entry for each step in the order of the page; a step without a mark yields an empty
  // text, which stands for not done.
  const standing = () =>
    page
      .locator('#dailySetup [data-step]')
      .evaluateAll((steps) => steps.map((one) => one.querySelector('.pill')?.textContent?.trim() ?? ''));
  await expect.poll(standing).toEqual(['✓\u00a0Done', '', '✓\u00a0Done', '', '✓\u00a0Done']);

  await step('money').getByRole('button', { name: 'What do you have today?' }).click();
  const dialog = page.getByRole('dialog');
  await dialog.getByLabel(/Cash in Hand/).fill('12,360');
  // The 12,360 counted already include the 360 from the sale, so only 12,000 may be entered as
  // there from before. Taking the whole count would bring the drawer to 12,720.
  await dialog.getByText(/12,000\.00.* was there before/).waitFor();
  if (process.env.ZARLEN_SHOTS) await page.screenshot({ path: `${process.env.ZARLEN_SHOTS}/counted.png` });
  const sent = await cutFirstAnswer(page, '**/api/opening-balances/money');
  await dialog.getByRole('button', { name: 'Save', exact: true }).click();
  await dialog.getByRole('button', { name: 'Save again' }).click();
  await expect.poll(standing).toEqual(['✓\u00a0Done', '✓\u00a0Done', '✓\u00a0Done', '', '✓\u00a0Done']);
  // One member in the set means that the repeated attempt sent the same as the first. Together
  // with the balance of 12,360 below this shows that the money was booked once.
  expect(new Set(sent).size).toBe(1);
  expect(await balances(owner, '1000')).toEqual(['12360.00']);

  await step('people').getByRole('button', { name: 'Not needed' }).click();
  await page.getByRole('button', { name: 'Continue to Home' }).click();
  const setup = (device: Page) => device.locator('#simpleHome [data-value="setup"]');
  await expect.poll(() => amounts(page)).toContain('12,360.00');
  // One step was done and the other put aside; either is enough for the setup to leave the home.
  expect(await setup(page).count()).toBe(0);

  // What was put aside elsewhere comes with the person's other choices, here only once the home has been drawn without them.
  const other = await shop.open({ width: 360, path: 'about:blank' });
  // The page starts blank so that this route is in place before the app loads. The choices are
  // held back until the setup entry is visible, which proves that the page takes it away again and
  // hasn't merely never drawn it.
  await other.route('**/api/auth/choices', async (route) => {
    await setup(other).waitFor();
    await route.continue();
  });
  await other.goto('/app.html');
  await showHome(other);
  await expect.poll(() => amounts(other)).toContain('12,360.00');
  await expect.poll(() => setup(other).count()).toBe(0);
  // A device that stays open hears of it when somebody next comes there.
  await owner.post('/auth/choices', { setup_aside: '' });
  await page.evaluate(() => ZarlenOpeningBooks?.go?.('setup'));
  // Putting a step aside is not the same as doing it: the fourth mark is still empty, as it was
  // before.
  await expect.poll(standing).toEqual(['✓\u00a0Done', '✓\u00a0Done', '✓\u00a0Done', '', '✓\u00a0Done']);
});
