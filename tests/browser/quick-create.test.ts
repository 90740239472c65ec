/*
 * Drives the Create menu and the payment dialogs that open from it in a real browser, and compares
 * what they show with what the server holds. The first two tests open a bare screen and call `kit`
 * in the page; the last two open the whole app as a hired cashier or manager and go in through the
 * Create button. The payment tests first put a sale of 150 on the server as the owner or a device,
 * so the dialogs have a known debt to find. Within a test the steps build on each other: a stored
 * order, a reversal or an advance left by one step is what the next one checks.
 */
import { randomUUID } from 'node:crypto';
import type { Page } from 'playwright-core';
import { expect } from 'vitest';
import { openShop } from '../server/ledger/device.ts';
import { businessDay, test } from './harness.ts';
import { openScreen } from './screen-kit.ts';

const focused = (page: Page) => page.evaluate(() => document.activeElement?.textContent?.trim());
/**
 * Runs inside the page through `page.evaluate`, so it can't use anything from this module. A
 * missing key reads as the text 'null' and parses to null, which tells a removed order from an
 * empty list.
 */
const ORDER = () => JSON.parse(localStorage.getItem('qc_item_order') ?? 'null');

test('the actions are chosen by keys and keep the order that the person gives them', async ({ shop }) => {
  const page = await openScreen(shop, '<button>Create</button>');
  await page.evaluate(() => {
    // The stored order is spoilt on purpose with an unknown key, a duplicate and a number. The
    // menu has to put the one usable key first, show it once, and let the other actions follow in
    // their default order.
    localStorage.setItem('qc_item_order', '["pnl_balance", "gone", "pnl_balance", 7]');
    const draw = async () => {};
    const paths = ['/sales/new', '/journal', '/accounts', '/ledger'];
    const routes = Object.fromEntries(paths.map((path) => [path, draw]));
    Object.defineProperty(globalThis, 'ZarlenModules', { value: { routes } });
    kit.openQuickCreateModal();
  });
  const column = page.locator('.quick-create section', { hasText: 'Accounting & Tools' });
  const names = column.locator('.quick-create__open');
  // Polled, because focus may reach the first action a moment after the menu is drawn.
  await expect.poll(() => focused(page)).toBe('Create Invoice');
  expect(await names.allInnerTexts()).toEqual(['P&L / Balance Sheet', 'Journal Entry', 'Chart of Accounts']);
  expect(await page.getByRole('button', { name: 'Move Up: P&L / Balance Sheet' }).isDisabled()).toBe(true);

  await page.getByRole('button', { name: 'Move Up: Chart of Accounts' }).click();
  expect(await names.allInnerTexts()).toEqual(['P&L / Balance Sheet', 'Chart of Accounts', 'Journal Entry']);
  // The stored list can be longer than this column, so only its last two keys are compared.
  expect((await page.evaluate(ORDER)).slice(-2)).toEqual(['chart_accounts', 'journal_entry']);
  await page.getByRole('button', { name: 'Reset Default Order' }).click();
  await page.getByText('Quick menu order restored to default').waitFor();
  // A reset has to leave no stored order behind, not a written copy of the default one.
  expect(await page.evaluate(ORDER)).toBeNull();

  await expect.poll(() => focused(page)).toBe('Create Invoice');
  // Down and up come back to Create Invoice, and the second up wraps round to the last action.
  // That is P&L / Balance Sheet only in the default order; before the reset it headed its column,
  // so this also proves that the reset was drawn.
  for (const key of ['ArrowDown', 'ArrowUp', 'ArrowUp']) await page.keyboard.press(key);
  expect(await focused(page)).toBe('P&L / Balance Sheet');
  await page.keyboard.press('Enter');
  await expect.poll(() => page.url()).toMatch(/#\/ledger$/);
  // A closed overlay may stay in the DOM with its mark, so only the unmarked ones count as open.
  expect(await page.locator('.overlay:not([data-dialog-closed])').count()).toBe(0);
});

test('an unpaid sale is read again before it is paid', async ({ shop }) => {
  const { rice, buyer } = await openShop(shop.owner);
  // One unit at 150 with no tax and nothing received leaves 150 due. The id is chosen here so that
  // the sale can be reversed by it later.
  const sale = { id: randomUUID(), currency: 'PKR', customer_id: buyer, sale_date: '2026-03-05', amount_received: '0' };
  const items = [{ product_id: rice, qty: '1', unit_price: '150' }];
  const { invoice_no: number } = await shop.owner.post('/sales', { ...sale, items, tax_rate_ppm: 0 });
  const page = await openScreen(shop, '');
  // Neither call is awaited, so the second comes in the same turn, before anything the first one
  // waits for is done. Awaiting the first would only try a dialog that is already open.
  await page.evaluate(() => {
    // A second press changes nothing.
    void kit.openReceivePaymentModal();
    void kit.openReceivePaymentModal();
  });
  const dialog = page.getByRole('dialog', { name: 'Receive Customer Payment' });
  await dialog.waitFor();
  expect(await dialog.count()).toBe(1);
  // The whole list is compared, so the select may hold this one sale and no blank option beside
  // it.
  expect(await dialog.locator('option').allInnerTexts()).toEqual([
    expect.stringMatching(`^${number} — Ayesha Traders · .*150`),
  ]);

  await dialog.getByRole('button', { name: 'Review payment' }).click();
  await page.getByRole('dialog', { name: 'Record customer payment' }).getByRole('button', { name: 'Cancel' }).click();
  await page.evaluate(() => kit.openReceivePaymentModal());

  // The sale is reversed behind the open dialog, which still lists it. Pressing the button must
  // therefore ask for the sale again; going by the list would lead to a payment for a sale that no
  // longer stands.
  await shop.owner.post(`/sales/${sale.id}/reverse`, {});
  await dialog.getByRole('button', { name: 'Review payment' }).click();
  await dialog.getByText('The selected sale is unavailable. Review the customer screen.').waitFor();
  await page.keyboard.press('Escape');
  await dialog.waitFor({ state: 'hidden' });

  await page.evaluate(() => kit.openReceivePaymentModal());
  // `attached` asks only that the text is in the DOM, not that it can be seen.
  await dialog.getByText('No Invoices with Balance Due').waitFor({ state: 'attached' });
  expect(await dialog.getByRole('button', { name: 'Review payment' }).isDisabled()).toBe(true);
});

test('a cashier takes a payment from wherever they are, and asks for the reversal of a wrong one', async ({ shop }) => {
  const { till: device, sale, buyer } = await openShop(shop.owner);
  const owed = sale('1', { sale_date: businessDay() });
  // The sale goes up as a change from another device, so the cashier's app has to learn of it from
  // the server.
  await device.do(['sale', owed]);
  const till = await shop.open({ as: await shop.server.hire(shop.owner, 'cashier') });
  await till.getByRole('button', { name: 'Create' }).click();
  // Names match by part unless `exact` is set, and a longer name with these words in it would make
  // the click ambiguous.
  await till.getByRole('button', { name: 'Receive Payment', exact: true }).click();
  await till.getByRole('button', { name: 'Review payment' }).click();
  const payment = till.getByRole('dialog', { name: 'Record customer payment' });
  await payment.getByLabel('Amount').fill('50');
  await payment.getByRole('button', { name: 'Record payment' }).click();
  await till.getByText('Payment recorded').waitFor();
  // Read back as the owner, to check the server's own figure: 150 − 50 = 100.00.
  expect(await shop.owner.get(`/sales/${owed.id}`)).toMatchObject({ amount_due_exact: '100.00' });

  // Only the hash changes, so the app moves to the customer without loading again.
  await till.evaluate((id) => location.assign(`#/customers?id=${id}`), buyer);
  await till.getByRole('button', { name: 'Reverse payment' }).click();
  await till.getByLabel('Written reason').fill('It was 150');
  await till.getByRole('button', { name: 'Reverse', exact: true }).click();
  // For a cashier the reversal ends as a request, so the test waits for this message and not for a
  // changed balance.
  await till.getByText('Sent for approval').waitFor();
});

test('a customer who paid ahead is asked for the rest alone, and the advance settles the sale', async ({ shop }) => {
  const { rice, buyer } = await openShop(shop.owner);
  // On account, as the khata takes it.
  const money = { party_id: buyer, direction: 'receipt', amount: '100' };
  // Posted before the sale exists and without naming one, so the money lies on the customer's
  // account as an advance.
  await shop.owner.post('/payments', { id: randomUUID(), method: 'cash', payment_date: businessDay(), ...money });
  const sale = {
    id: randomUUID(),
    currency: 'PKR',
    customer_id: buyer,
    sale_date: businessDay(),
    amount_received: '0',
  };
  await shop.owner.post('/sales', {
    ...sale,
    tax_rate_ppm: 0,
    items: [{ product_id: rice, qty: '1', unit_price: '150' }],
  });
  const as = await shop.server.hire(shop.owner, 'manager');
  const page = await shop.open({ as, path: `/app.html#/customers?id=${buyer}` });
  const balance = page.locator('[data-balance]');
  // The customer owes 150 − 100 = 50, though the advance is not yet set against the sale.
  await balance.getByText('PKR 50.00').waitFor();
  await page.getByRole('button', { name: 'Create' }).click();
  await page.getByRole('button', { name: 'Receive Payment', exact: true }).click();
  await page.getByRole('button', { name: 'Review payment' }).click();
  const payment = page.getByRole('dialog', { name: 'Record customer payment' });
  // The amount offered follows the customer's balance of 50, not the 150 of the bill, or the
  // customer would pay the advance twice.
  expect(await payment.getByLabel('Amount').inputValue()).toBe('50.00');
  await payment.getByRole('button', { name: 'Record payment' }).click();
  // The page behind tells of the payment, too.
  await balance.getByText('Settled').waitFor();

  // The customer is settled, but the sale has received only the 50. Applying the advance brings it
  // to 150 − 50 − 100 = 0.00 without new cash.
  await page.getByRole('button', { name: 'Apply advance' }).click();
  await page.getByRole('dialog').getByRole('button', { name: 'Apply advance' }).click();
  await page.getByText('Advance applied; no new cash movement').waitFor();
  expect(await shop.owner.get(`/sales/${sale.id}`)).toMatchObject({ amount_due_exact: '0.00' });

  // It was for another sale, and the other money for another customer.
  const { id: other } = await shop.owner.post('/customers', { name: 'Bilal' });
  await page.getByRole('button', { name: 'Take it off a bill' }).first().click();
  const release = page.getByRole('dialog', { name: 'Take it off a bill' });
  await release.getByLabel('Reason for correction').fill('For another sale');
  await release.getByRole('button', { name: 'Release allocation' }).click();
  // The next button lies on the page behind, so the dialog has to be gone before it is pressed.
  await release.waitFor({ state: 'detached' });
  await page.getByRole('button', { name: 'Reverse payment' }).first().click();
  const wrong = page.getByRole('dialog', { name: 'Reverse this payment?' });
  // Naming another customer makes the reversal also post the money for Bilal, which the last check
  // finds.
  await wrong.getByLabel('Was it for somebody else?').selectOption({ label: 'Bilal' });
  await wrong.getByRole('button', { name: 'Reverse', exact: true }).click();
  await wrong.getByText('is taken back').waitFor();
  const paid = (await shop.owner.get(`/customers/${other}/payments`)).rows;
  expect(paid).toMatchObject([{ status: 'posted' }]);
});
