/*
 * Checks what hired staff see on their dashboard against sales booked through the server, then
 * against a falsified answer and a business without bank accounts. The second test measures where
 * controls stand before and after a request for approval arrives. Both get their staff from the
 * server and work with a narrow page, where a shift would matter most.
 */
import { expect } from 'vitest';
import { test } from './harness.ts';

test('staff begin with the month as the ledger has it, and see no figure that it does not prove', async ({ shop }) => {
  shop.expectError(/status of 401|financial-report/);
  const { owner, server, open } = shop;
  const { id: product_id } = await owner.post('/products', {
    name: 'Tea',
    opening_qty: '20',
    purchase_price: '50',
    selling_price: '120',
    min_stock: '30',
  });
  // Two at 120 that cost 50 each give 240 of revenue, 100 of cost and 140 of profit. Of 20 pieces
  // 18 remain, fewer than the minimum of 30, which makes the one product low on stock.
  await owner.post('/sales', { items: [{ product_id, qty: '2', unit_price: '120' }], payment_method: 'cash' });
  const { email, password } = await server.hire(owner, 'manager');
  const page = await open({ signedIn: false, width: 360 });
  await page.fill('#inEmail', email);
  await page.fill('#inPass', password);
  await page.press('#inPass', 'Enter');
  await page.getByText('From your books').waitFor();
  const tiles = () => page.locator('.kpi:visible').allInnerTexts();
  expect((await tiles()).map((text) => text.replace(/\s+/g, ' '))).toEqual([
    ...['Revenue PKR 240.00', 'Cost of sales PKR 100.00', 'Gross profit PKR 140.00'],
    ...['Expenses PKR 0.00', 'Net income PKR 140.00', 'Products 1', 'Sales 1', 'Low Stock 1'],
  ]);

  // The day so far: each bar has its name and amount.
  const bars = page.locator('.sales-charts__bars li');
  await bars.first().waitFor();
  // The sale was paid in cash, so all 240 count as received and nothing is due.
  expect((await bars.allInnerTexts()).map((text) => text.replace(/\s+/g, ' '))).toEqual([
    ...['PKR 240.00 Revenue', 'PKR 140.00 Profit', 'PKR 240.00 Received', 'PKR 0.00 Amount due'],
  ]);
  await page.getByRole('button', { name: 'Donut' }).click();
  expect(await page.locator('.sales-charts__ring li').allInnerTexts()).toEqual([
    'Received PKR 240.00',
    'Profit PKR 140.00',
  ]);
  expect(await page.locator('.sales-charts__products li').innerText()).toContain('Tea');

  // The real answer is kept except for one cost, which now has a decimal point in a field for
  // minor units. The page must reject the whole answer and not show the remaining figures beside a
  // doubtful one.
  await page.route('**/api/dashboard?*', async (route) => {
    const answer = await (await route.fetch()).json();
    await route.fulfill({ json: { ...answer, cogs_minor: '100.00' } });
  });
  await page.reload();
  await page.getByText('The dashboard ledger response is incomplete').waitFor();
  // Not a single tile may remain, not even those whose values were unharmed.
  expect(await tiles()).toEqual([]);
  await page.unroute('**/api/dashboard?*');
  await page.getByRole('button', { name: 'Retry' }).click();
  await page.getByText('PKR 140.00').first().waitFor();

  await page.getByRole('button', { name: 'Add Bank Account' }).click();
  await page.getByLabel('Account name').fill('Meezan');
  await page.getByLabel('Number in your books').fill('1015');
  await page.getByRole('button', { name: 'Create account' }).click();
  await page.getByText('GL: 1015').waitFor();

  // A business without bank accounts has its figures all the same.
  const { policy } = await owner.get('/capabilities');
  // The rest of the policy is sent back as it was; only the list of disabled capabilities is
  // replaced.
  await owner.put('/capabilities', { ...policy, disabled: ['money.bank'] });
  await page.reload();
  // The figures are awaited first, since the missing bank section would prove nothing on a page
  // that is still loading.
  await page.getByText('PKR 140.00').first().waitFor();
  expect(await page.getByText('Bank & Cash Accounts').count()).toBe(0);
});

test('a request for approval that comes in takes no place that a manager or an owner is about to tap', async ({
  shop,
}) => {
  const { owner, server, open } = shop;
  const product = { name: 'Tea', opening_qty: '20', purchase_price: '50', selling_price: '120' };
  const { id: product_id } = await owner.post('/products', product);
  const [manager, cashier] = [await server.hire(owner, 'manager'), await server.hire(owner, 'cashier')];
  const items = [{ product_id, qty: '1', unit_price: '120' }];
  const { id } = await cashier.post('/sales', { payment_method: 'cash', items });
  const staff = await open({ as: manager, width: 360 });
  const home = await open({ width: 360 });
  await staff.getByText('From your books').waitFor();
  await home.locator('.daily-actions .btn').first().waitFor();
  // Measures position and size of things that people tap or read near the top. The combined
  // selector takes whichever of its two buttons comes first in the document.
  const places = async () => [
    await staff.locator('#globalSearch').boundingBox(),
    await staff.locator('#instructionBtn, #lowStockBellBtn').first().boundingBox(),
    await staff.locator('.kpi').first().boundingBox(),
    await home.locator('.daily-note').first().boundingBox(),
  ];
  const before = await places();
  // The cashier's reversal isn't carried out at once but becomes a request that others have to
  // approve.
  await cashier.post(`/sales/${id}/reverse`, { reason: 'Wrong goods', with_payments: true });
  await staff.locator('#approvalsBtn').waitFor();
  // Both pages must show the request before the second measurement; otherwise equal places would
  // only mean that it hadn't arrived yet.
  await home.getByRole('button', { name: 'Waiting for approval' }).first().waitFor();
  expect(await places()).toEqual(before);
});
